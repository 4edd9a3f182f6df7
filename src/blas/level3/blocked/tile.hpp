#pragma once

// The register tile, in which products of packed panels are summed.

#include "blas/level3/blocked/panels.hpp"
#include "simd/vec.hpp"

namespace qel {

// Vector v of a depth step of a panel.
template <class V, class R>
[[gnu::always_inline]] inline V load_rows(const R* panel, int v) {
  return load<V>(panel + v * lanes<V>);
}

// Neighbouring panels of `width` rows, read as one that is `count` times as wide.
template <class R, int width, int count>
struct Neighbours {
  const R* first;
  int64_t apart;
  Neighbours operator+(int64_t elements) const { return {first + elements / count, apart}; }
  void operator+=(int64_t elements) { *this = *this + elements; }
};
template <class V, class R, int width, int count>
[[gnu::always_inline]] inline V load_rows(Neighbours<R, width, count> panels, int v) {
  constexpr int together = lanes<V> / width;
  const R* const panel = panels.first + v * together * panels.apart;
  if constexpr (together == 1) {
    return load<V>(panel);
  } else {
    static_assert(together == 2 && sizeof(V) == 32 && std::same_as<R, float>);
    return {(typename V::Native)_mm256_loadu2_m128(panel + panels.apart, panel)};
  }
}

// Sums of products for H rows by W columns, in registers. All is real here: a packed complex panel
// read as reals is a real one with twice the rows or columns, so the complex tiles are these too.
template <std::floating_point R, int H, int W>
struct Tile {
  static constexpr int lanes = std::min<int>(H, 32 / sizeof(R)), vectors = H / lanes;
  using V = Pack<R, lanes>;
  V sum[W][vectors];

  // One depth step, on the vectors [v0, v1) and columns [c0, c1) only.
  template <int v0 = 0, int v1 = vectors, int c0 = 0, int c1 = W, class Panel = const R*,
            class Columns = const R*>
  [[gnu::always_inline]] void step(Panel a, Columns b) {
    V rows[vectors];
#pragma GCC unroll 8
    for (int v = v0; v < v1; ++v) rows[v] = load_rows<V>(a, v);
#pragma GCC unroll 8
    for (int j = c0; j < c1; ++j) {
      const V column = splat<V>(b[j]);
#pragma GCC unroll 8
      for (int v = v0; v < v1; ++v) {
        V next = fma(rows[v], column, sum[j][v]);
        // Keeps each sum in a register of its own. Else the compiler trades registers for loads,
        // and the kernel drops from 99 to between 37 and 87 % of the peak.
        if constexpr (lanes > 1) asm("" : "+x"(next.v));
        sum[j][v] = next;
      }
    }
  }

  // k depth steps. With several sets of sums, the steps of each whole group of four go to them in
  // turn; the sets are then added in pairs and take the last steps together.
  template <int sets = 1, class Panel = const R*>
  [[gnu::always_inline]] void steps(int64_t k, Panel a, const R* b) {
    if constexpr (sets == 1 && W == 2 && sizeof(V) == 8 && lanes == 2) return steps_in_one(k, a, b);
    Tile part[sets] = {*this};  // local, or the compiler keeps them in memory
    int64_t p = 0;
    for (; sets > 1 && p + 4 <= k; p += 4, a += 4 * H, b += 4 * W)
      EACH(q, 4) part[q % sets].step(a + q * H, b + q * W);
#pragma GCC unroll 2
    for (int gap = 1; gap < sets; gap *= 2)
#pragma GCC unroll 2
      for (int s = 0; s < sets; s += 2 * gap) part[s].add(part[s + gap]);
    for (; p < k; ++p, a += H, b += W) part[0].step(a, b);
    *this = part[0];
  }

  [[gnu::always_inline]] void fill(R start) {
    EACH(j, W)
      EACH(v, vectors) sum[j][v] = splat<V>(start);
  }

  // The elements of column j of C, for C of T = R or of its complex type: there the products with
  // the real and with the imaginary part of B stand in columns of their own.
  template <class T>
  [[gnu::always_inline]] auto column(int j, int v) const {
    if constexpr (Complex<T>) {
      const auto result =
          as_complex<T>(sum[2 * j][v]) + swap_parts(conj(as_complex<T>(sum[2 * j + 1][v])));
      if constexpr (sizeof(V) == 8)
        return result[0];
      else
        return result;
    } else {
      return sum[j][v];
    }
  }

  [[gnu::always_inline]] void add(const Tile& other) {
    EACH(j, W)
      EACH(v, vectors) sum[j][v] = sum[j][v] + other.sum[j][v];
  }

 private:
  // Two by two floats in one register; halves would be taken apart for every step.
  [[gnu::always_inline]] void steps_in_one(int64_t k, const R* a, const R* b) {
    using All = Vec<R, 4>;
    All all{__builtin_shufflevector(sum[0][0].v, sum[1][0].v, 0, 1, 2, 3)};
    for (; k > 0; --k, a += 2, b += 2) {
      const auto rows = load<V>(a).v, columns = load<V>(b).v;
      all = fma(All{__builtin_shufflevector(rows, rows, 0, 1, 0, 1)},
                All{__builtin_shufflevector(columns, columns, 0, 0, 1, 1)}, all);
    }
    sum[0][0] = half_of<0>(all);
    sum[1][0] = half_of<1>(all);
  }

  template <class T>
  static auto as_complex(V x) {
    // Two floats, with zeros behind them: the compiler would add whatever else the register holds.
    if constexpr (sizeof(V) == 8)
      return Vec<T, 2>{__builtin_shufflevector(x.v, V{}.v, 0, 1, 2, 3)};
    else if constexpr (lanes == 2)
      return T{x[0], x[1]};
    else
      return Vec<T, lanes / 2>{x.v};
  }
};

// How many sets of sums a tile of h by w elements uses when the order of additions may depend on
// the place in C. Part of the results.
template <class T>
constexpr int sum_sets(int h, int w) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  const auto is = [=](int rows, int columns) { return h * parts == rows && w * parts == columns; };
  if (std::same_as<Real<T>, float>) {
    const bool two = is(8, 4) || is(8, 1) || is(4, 4) || is(4, 1) || is(2, 4) || is(2, 1);
    return two || is(1, 1) ? 2 : 1;
  }
  if (is(8, 1) || is(4, 1)) return 4;
  const bool two = is(4, 4) || is(2, 1) || is(1, 4) || is(1, 2) || is(1, 1);
  return two || (Complex<T> && is(2, 4)) ? 2 : 1;
}

}  // namespace qel
