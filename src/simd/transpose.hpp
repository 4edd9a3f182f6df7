#pragma once

#include "simd/vec.hpp"

namespace qel {

// Transposes N vectors of N elements in registers: element j of row i goes to element i of row j.
// A call would move them all through memory.
template <class T, int N>
[[gnu::always_inline]] inline void transpose(Vec<T, N> (&r)[N]) {
  using Row = Vec<T, N>;
  using Native = typename Row::Native;
  if constexpr (sizeof(T) == 4 && N == 8) {
    __m256 pairs[8], fours[8];
#pragma GCC unroll 8
    for (int i = 0; i < 8; i += 2) {
      pairs[i] = _mm256_unpacklo_ps(r[i].v, r[i + 1].v);
      pairs[i + 1] = _mm256_unpackhi_ps(r[i].v, r[i + 1].v);
    }
    // Column i of the rows 0 to 3 (i < 4) or 4 to 7, and column i + 4.
    EACH(i, 8) {
      const __m256 a = pairs[i / 4 * 4 + i % 4 / 2], b = pairs[i / 4 * 4 + i % 4 / 2 + 2];
      fours[i] = i % 2 ? _mm256_shuffle_ps(a, b, 0xee) : _mm256_shuffle_ps(a, b, 0x44);
    }
    EACH(i, 4) {
      r[i].v = (Native)_mm256_permute2f128_ps(fours[i], fours[i + 4], 0x20);
      r[i + 4].v = (Native)_mm256_permute2f128_ps(fours[i], fours[i + 4], 0x31);
    }
  } else if constexpr (sizeof(T) == 8 && N == 4) {  // double and ComplexFloat
    __m256d pairs[4];
    EACH(i, 4) {
      const __m256d a = (__m256d)r[i / 2 * 2].v, b = (__m256d)r[i / 2 * 2 + 1].v;
      pairs[i] = i % 2 ? _mm256_unpackhi_pd(a, b) : _mm256_unpacklo_pd(a, b);
    }
    EACH(i, 2) {
      r[i].v = (Native)_mm256_permute2f128_pd(pairs[i], pairs[i + 2], 0x20);
      r[i + 2].v = (Native)_mm256_permute2f128_pd(pairs[i], pairs[i + 2], 0x31);
    }
  } else if constexpr (sizeof(T) == 16 && N == 2) {
    const __m256d a = (__m256d)r[0].v, b = (__m256d)r[1].v;
    r[0].v = (Native)_mm256_permute2f128_pd(a, b, 0x20);
    r[1].v = (Native)_mm256_permute2f128_pd(a, b, 0x31);
  } else if constexpr (sizeof(T) == 8 && N == 2) {
    const __m128d a = (__m128d)r[0].v, b = (__m128d)r[1].v;
    r[0].v = (Native)_mm_unpacklo_pd(a, b);
    r[1].v = (Native)_mm_unpackhi_pd(a, b);
  } else if constexpr (sizeof(T) < 4) {
    static_assert(N * sizeof(T) == 16);
#pragma GCC unroll 4
    for (int round = 1; round < N; round *= 2) {  // moves one bit of the row number to the column's
      __m128i next[N];
      EACH(i, N / 2) {
        const __m128i a = (__m128i)r[i].v, b = (__m128i)r[i + N / 2].v;
        next[2 * i] = sizeof(T) == 1 ? _mm_unpacklo_epi8(a, b) : _mm_unpacklo_epi16(a, b);
        next[2 * i + 1] = sizeof(T) == 1 ? _mm_unpackhi_epi8(a, b) : _mm_unpackhi_epi16(a, b);
      }
      EACH(i, N) r[i].v = (Native)next[i];
    }
  } else {
    static_assert(sizeof(T) == 4 && N == 4);
    _MM_TRANSPOSE4_PS(r[0].v, r[1].v, r[2].v, r[3].v);
  }
}

// Column i of N rows in memory to r[i].
template <class T, int N>
[[gnu::always_inline]] inline void load_transposed(const T* a, int64_t ld, Vec<T, N> (&r)[N]) {
  EACH(i, N) r[i] = load<Vec<T, N>>(a + i * ld);
  transpose(r);
}
// Halves of whole registers go to their places as they are loaded, which saves a third of the
// shuffles or more.
template <class T, int N>
requires(N * sizeof(T) == 32)
    [[gnu::always_inline]] inline void load_transposed(const T* a, int64_t ld, Vec<T, N> (&r)[N]) {
  using Native = typename Vec<T, N>::Native;
  constexpr int half = N / 2;
  // Both halves of row i, each above the same half of row i + N / 2.
  __m256d halves[2][half];
  EACH(i, half)
    EACH(side, 2) {
      const double* const low = reinterpret_cast<const double*>(a + i * ld + side * half);
      const double* const high = reinterpret_cast<const double*>(a + (i + half) * ld + side * half);
      halves[side][i] =
          _mm256_insertf128_pd(_mm256_castpd128_pd256(_mm_loadu_pd(low)), _mm_loadu_pd(high), 1);
    }
  EACH(side, 2) {
    const __m256d* const x = halves[side];
    Vec<T, N>* const to = r + side * half;
    if constexpr (N == 2) {
      to[0].v = (Native)x[0];
    } else if constexpr (N == 4) {
      to[0].v = (Native)_mm256_unpacklo_pd(x[0], x[1]);
      to[1].v = (Native)_mm256_unpackhi_pd(x[0], x[1]);
    } else {
      EACH(i, 2) {
        const __m256 a = (__m256)x[0], b = (__m256)x[1], c = (__m256)x[2], d = (__m256)x[3];
        const __m256d ab = (__m256d)(i ? _mm256_unpackhi_ps(a, b) : _mm256_unpacklo_ps(a, b));
        const __m256d cd = (__m256d)(i ? _mm256_unpackhi_ps(c, d) : _mm256_unpacklo_ps(c, d));
        to[2 * i].v = (Native)_mm256_unpacklo_pd(ab, cd);
        to[2 * i + 1].v = (Native)_mm256_unpackhi_pd(ab, cd);
      }
    }
  }
}

// r[i] to column i of N rows in memory.
template <class T, int N>
[[gnu::always_inline]] inline void store_transposed(T* a, int64_t ld, Vec<T, N> (&r)[N]) {
  transpose(r);
  EACH(i, N) store(a + i * ld, r[i]);
}

}  // namespace qel
