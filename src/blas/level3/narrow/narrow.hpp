#pragma once

// Narrow floating-point formats. Every element is a single-precision number, and so widened
// exactly; eight move at a time.

#include <algorithm>

#include "simd/vec.hpp"

namespace qel {

struct Half {  // binary16
  using Bits = uint16_t;
  static Vec<float> widen(const Bits* p) {
    return {_mm256_cvtph_ps(_mm_loadu_si128((const __m128i*)p))};
  }
  static void narrow(Vec<float> x, Bits* p) {  // to nearest even in every mode
    _mm_storeu_si128((__m128i*)p, _mm256_cvtps_ph(x.v, _MM_FROUND_TO_NEAREST_INT));
  }
};

struct Bfloat16 {  // the upper half of binary32
  using Bits = uint16_t;
  static Vec<float> widen(const Bits* p) {
    // One shuffle: -1 clears a byte.
    const __m256i upper =
        _mm256_setr_epi8(-1, -1, 0, 1, -1, -1, 2, 3, -1, -1, 4, 5, -1, -1, 6, 7,  //
                         -1, -1, 8, 9, -1, -1, 10, 11, -1, -1, 12, 13, -1, -1, 14, 15);
    const __m256i both = _mm256_broadcastsi128_si256(_mm_loadu_si128((const __m128i*)p));
    return {(Vec<float>::Native)_mm256_shuffle_epi8(both, upper)};
  }
};

struct E5M2 {  // the upper half of binary16
  using Bits = uint8_t;
  static Vec<float> widen(const Bits* p) {
    const __m128i bits = _mm_loadl_epi64((const __m128i*)p);
    return {_mm256_cvtph_ps(_mm_unpacklo_epi8(_mm_setzero_si128(), bits))};
  }
};

// No infinities; only a magnitude of all ones is NaN: the one that a last bit more carries into the
// top of binary16's exponent. Read as binary16 the others are 256 times too small.
struct E4M3 {
  using Bits = uint8_t;
  static Vec<float> widen(const Bits* p) {
    const __m128i bits = _mm_cvtepi8_epi16(_mm_loadl_epi64((const __m128i*)p));  // sign on top
    const __m128i half = _mm_and_si128(_mm_slli_epi16(bits, 7), _mm_set1_epi16(int16_t(0xbf80)));
    const __m128i carry = _mm_add_epi16(half, _mm_set1_epi16(0x80));
    const __m128i nan = _mm_and_si128(carry, _mm_set1_epi16(0x4000));
    return {_mm256_mul_ps(_mm256_cvtph_ps(_mm_or_si128(half, nan)), _mm256_set1_ps(256))};
  }
};

struct Single {
  using Bits = float;
  static Vec<float> widen(const Bits* p) { return load<Vec<float>>(p); }
  static void narrow(Vec<float> x, Bits* p) { store(p, x); }
};

// `count` elements, one to eight, `step` apart; nothing else is read. Idle lanes repeat the last
// one, as a zero could meet an infinity.
template <class Format>
inline Vec<float> widen(const typename Format::Bits* p, int64_t count, int64_t step = 1) {
  if (count == 8 && step == 1) return Format::widen(p);
  typedef typename Format::Bits Eight __attribute__((vector_size(8 * sizeof(*p))));
  Eight some;
  EACH(i, 8) some[i] = p[std::min<int64_t>(i, count - 1) * step];
  return Format::widen(reinterpret_cast<const typename Format::Bits*>(&some));
}

// One element in all lanes.
template <class Format>
inline Vec<float> widen_all(typename Format::Bits x) {
  typedef typename Format::Bits Eight __attribute__((vector_size(8 * sizeof(x))));
  const Eight all = x - Eight{};
  return Format::widen(reinterpret_cast<const typename Format::Bits*>(&all));
}
template <class Format>
inline float widen(typename Format::Bits x) {
  return widen_all<Format>(x)[0];
}

template <class Format>
inline void narrow(Vec<float> x, typename Format::Bits* p, int64_t count, int64_t step = 1) {
  if (count == 8 && step == 1) return Format::narrow(x, p);
  typename Format::Bits some[8];
  Format::narrow(x, some);
  for (int64_t i = 0; i < count; ++i) p[i * step] = some[i];
}
inline uint16_t to_half(float x) {
  uint16_t some[8];
  Half::narrow(splat<Vec<float>>(x), some);
  return some[0];
}

}  // namespace qel
