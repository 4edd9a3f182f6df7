#include "blas/level3/blocked/panels.hpp"
#include "simd/transpose.hpp"

namespace qel {
namespace {

// What packing does to an element: flips the signs of parts, then multiplies if it must.
template <class T>
struct FlipSigns {
  T signs;  // of a zero
  template <class V>
  V operator()(V x) const {
    typedef std::conditional_t<sizeof(Real<T>) == 4, int32_t, int64_t> Bits
        __attribute__((vector_size(sizeof(V))));
    const V mask = splat<V>(signs);
    const Bits flipped = std::bit_cast<Bits>(x) ^ std::bit_cast<Bits>(mask);
    return std::bit_cast<V>(flipped);
  }
};

// Products are rounded before they are added.
template <class T>
struct Multiply {
  FlipSigns<T> flip;
  T factor;
  template <class V>
  V operator()(V x) const {
    if constexpr (!Complex<T>) {
      return x * splat<V>(factor);
    } else {
      x = flip(x);
      const V re = splat<V>(T{factor.re, factor.re}), im = splat<V>(T{-factor.im, factor.im});
      const V nothing = splat<V>(T{-0.f, -0.f});  // +0 would change the sign of a zero product
      return fma(x, re, nothing) + fma(swap_parts(x), im, nothing);
    }
  }
};

// The first `steps` of the k steps of neighbouring panels, from the elements source[r + p * ld].
template <int width, int panels, class T, class Change>
void pack_along(int64_t k, int64_t steps, const T* source, int64_t ld, T* panel,
                const Change& change) {
  constexpr int lanes = std::min<int>(width, 32 / sizeof(T));
  using V = Vec<T, lanes>;
  const int64_t apart = width * k;
  for (int64_t p = 0; p < steps; ++p, source += ld, panel += width)
    EACH(x, panels)
#pragma GCC unroll 8
      for (int r = 0; r < width; r += lanes)
        store(panel + x * apart + r, change(load<V>(source + x * width + r)));
}

template <int width, class T, class Change>
void pack_across(int64_t k, const T* source, int64_t ld, T* panel, const Change& change) {
  constexpr int lanes = std::min<int>(width, 32 / sizeof(T));
  int64_t p = 0;
  if constexpr (lanes > 1 && lanes * sizeof(T) >= 16) {
    using V = Vec<T, lanes>;
    for (; p + lanes <= k; p += lanes)
#pragma GCC unroll 8
      for (int r = 0; r < width; r += lanes) {
        V block[lanes];
        EACH(i, lanes) block[i] = change(load<V>(source + (r + i) * ld + p));
        transpose(block);
        EACH(i, lanes) store(panel + (p + i) * width + r, block[i]);
      }
  }
  // In registers: complex elements that are stored part by part take long to load.
  for (; p < k; ++p)
    for (int r = 0; r < width; ++r)
      store(panel + p * width + r, change(load<Vec<T, 1>>(source + r * ld + p)));
}

}  // namespace

template <class T, int full>
void pack(int64_t k, int64_t count, const T* source, int64_t ld, T factor, T* panel, bool across,
          bool conjugate) {
  const auto pack_all = [&](const auto& change) {
    if (across)
      return for_each_panel<full>(count, [&](auto width, int64_t x) {
        pack_across<width>(k, source + x * ld, ld, panel + x * k, change);
      });
    // Columns a multiple of 1 KiB apart drive each other out of the cache: few at a time.
    const int64_t some = ld * sizeof(T) % 1024 ? k : 16;
    for (int64_t p = 0; p < k; p += some) {
      const int64_t steps = std::min(some, k - p);
      const T* const from = source + p * ld;
      constexpr int panels = 64 / (full * sizeof(T));
      int64_t done = 0;
      if constexpr (panels > 1)
        for (; done + panels * full <= count; done += panels * full)
          pack_along<full, panels>(k, steps, from + done, ld, panel + done * k + p * full, change);
      for_each_panel<full>(count - done, [&](auto width, int64_t x) {
        x += done;
        pack_along<width, 1>(k, steps, from + x, ld, panel + x * k + p * width, change);
      });
    }
  };
  const bool minus = factor == -T{1};
  FlipSigns<T> flip;
  if constexpr (Complex<T>)
    flip.signs = {minus ? -0.f : 0.f, minus != conjugate ? -0.f : 0.f};
  else
    flip.signs = minus ? -0.f : 0.f;
  if (minus || is_one(factor))
    pack_all(flip);
  else
    pack_all(Multiply<T>{flip, factor});
}

#define PACK(p, T)                                                                             \
  template void pack<T, tile_rows<T>>(int64_t, int64_t, const T*, int64_t, T, T*, bool, bool); \
  template void pack<T, tile_columns<T>>(int64_t, int64_t, const T*, int64_t, T, T*, bool, bool);
QEL_FOR_SDCZ(PACK)

}  // namespace qel
