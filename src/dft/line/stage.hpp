#pragma once

// One stage of a transform: butterflies of one radix over adjacent lines. A plan finds its stages
// by radix (find_stage); they are instantiated in kernels/.

#include <algorithm>

#include "dft/line/line.hpp"
#include "dft/line/small.hpp"
#include "simd/transpose.hpp"

namespace qel::dft {

inline constexpr int64_t largest_radix = 89;

struct Walk {
  int64_t leg, step;  // elements between the legs of a butterfly, and between butterflies
};
enum class Mode {
  plain,
  turned,  // results 1, 2 ... of butterfly j are multiplied by w[j * (R - 1)] ...
  // Lane l of vector v goes to line v * lanes + l, `to.step` apart, with result k as its element k.
  // Each lane has factors of its own: those of vector v and result k are w[(v * R + k) * lanes] ...
  crossed,
  joined,  // with the same factors, but for elements instead of results; result k goes to row k
};

// `count` butterflies of R legs, each on `vectors` vectors of adjacent lines.
template <class C>
using Stage = void (*)(int64_t count, int64_t vectors, const C* in, Walk from, C* out, Walk to,
                       const C* w);

// Null if there is none. Instantiated by a file each, as that takes the compiler long.
template <class C, Mode mode>
Stage<C> find_stage(Dir dir, int64_t radix);

// w * x, or conj(w) * x
template <Dir dir, class V>
V product(V w, V x) {
  if constexpr (dir == Dir::forward) return mul(w, x);
  return fmsubadd(real_parts(w), x, multiply_parts(imaginary_parts(w), swap_parts(x)));
}

// The same with the parts of w in registers of their own: (re, re) and (-im, im).
template <Dir dir, class V>
V product(Parts<V> w, V x) {
  const V crossed = multiply_parts(w.im, swap_parts(x));
  return dir == Dir::forward ? fma(w.re, x, crossed) : fma(w.re, x, -crossed);
}

// A backward transform is the forward one with the results k and R - k exchanged.
template <Dir dir, int R>
constexpr int place(int k) {
  return dir == Dir::backward && k ? R - k : k;
}

// Where the legs of a butterfly lie: in groups, each at a base that is computed for every
// butterfly, plus an offset that is computed once for a call. The empty asm hides from the compiler
// what these are: it would multiply anew for each leg and spill the products.
template <class C, int R, int group>
class Legs {
  static constexpr int groups = (R + group - 1) / group;
  static void hide(auto& x) {
    if constexpr (R > 8) asm("" : "+r"(x));
  }
  static C* moved(C* p, int64_t bytes) { return (C*)((char*)p + bytes); }

 public:
  explicit Legs(int64_t leg) {
    const int64_t bytes = leg * sizeof(C);
#pragma GCC unroll 64
    for (int i = 1; i < groups; ++i) hide(to_group_[i] = i * group * bytes);
#pragma GCC unroll 64
    for (int i = 1; i < group; ++i) hide(in_group_[i] = i * bytes);
  }
  void begin(C* first) {
    base_[0] = first;
#pragma GCC unroll 64
    for (int i = 1; i < groups; ++i) hide(base_[i] = moved(first, to_group_[i]));
  }
  C* operator[](int i) const {
    return i % group ? moved(base_[i / group], in_group_[i % group]) : base_[i / group];
  }

 private:
  int64_t to_group_[groups], in_group_[group];
  C* base_[groups];
};

// Groups as dft<R> reads its elements and as it hands out its results.
constexpr int group_read(int R) { return factor_of(R) ? R / factor_of(R) : 8; }
constexpr int group_written(int R) { return factor_of(R) ? factor_of(R) : 8; }

// turned(k, x) is what becomes of result k. Where there is room behind the last ones for whole
// registers, these do not overlap: who reads some of two stores waits until they have left for the
// caches.
template <class V, int R, Dir dir, bool has_room = false, class C, class In, class Turned>
void crossed_butterfly(const In& in, C* out, int64_t step, const Turned& turned) {
  constexpr int L = V::lanes;
  // Halves straight to their places save registers. Whoever reads them at once waits, though.
  if constexpr (sizeof(C) == 16 && R > (has_room ? 9 : 8)) {
    dft<R, V>(in, [=](int k0, V x) {
      const int k = place<dir, R>(k0);
      x = turned(k, x);
      store(out + k, x[0]), store(out + step + k, x[1]);
      // Readers take whole registers.
      if (has_room && R % L && k == R - 1) store(out + R, x[0]), store(out + step + R, x[1]);
    });
  } else {
    V x[R];
    dft<R, V>(in, [&](int k, V y) { x[place<dir, R>(k)] = turned(place<dir, R>(k), y); });
#pragma GCC unroll 64
    for (int k0 = 0; k0 < R; k0 += L) {
      const int k = has_room ? k0 : std::min(k0, R - L);
      V square[L];
      EACH(l, L) square[l] = x[std::min(k + l, R - 1)];
      store_transposed(out + k, step, square);
    }
  }
}

template <class V, int R, Mode mode, Dir dir, class C>
void butterflies(int64_t count, int64_t vectors, const C* in, Walk from, C* out, Walk to,
                 const C* w) {
  constexpr int L = V::lanes;
  Legs<const C, R, group_read(R)> source(from.leg);
  Legs<C, R, group_written(R)> target(to.leg);
  for (int64_t j = 0; j < count; ++j, in += from.step, out += to.step) {
    for (int64_t v = 0; v < vectors; ++v) {
      source.begin(in + v * L);
      const auto element = [&](int i) {
        const V x = load<V>(source[i]);
        return mode == Mode::joined && i ? product<dir>(load<V>(w + i * L), x) : x;
      };
      if constexpr (mode == Mode::crossed) {
        const auto turned = [=](int k, V x) { return k ? product<dir>(load<V>(w + k * L), x) : x; };
        crossed_butterfly<V, R, dir>(element, out + v * L * to.step, to.step, turned);
        w += R * L;
      } else {
        target.begin(out + v * L);
        dft<R, V>(element, [&](int k0, V x) {
          const int k = place<dir, R>(k0);
          if (mode == Mode::turned && k) x = product<dir>(splat<V>(w[k - 1]), x);
          store(target[k], x);
        });
        if (mode == Mode::joined) w += R * L;
      }
    }
    if (mode == Mode::turned) w += R - 1;
  }
}

template <class C, int R, Mode mode, Dir dir>
[[gnu::flatten]] void stage(int64_t count, int64_t vectors, const C* in, Walk from, C* out, Walk to,
                            const C* w) {
  butterflies<Vec<C>, R, mode, dir>(count, vectors, in, from, out, to, w);
}

}  // namespace qel::dft
