#pragma once

// The last rows of C when they fill no register but lie in up to three panels. A panel of one or
// two rows alone would wait for its sums most of the time, so all are taken at once.

#include <array>

#include "blas/level3/blocked/tile.hpp"

namespace qel {

// The panels of the last `count` rows or columns of an operand, read as one.
template <class T, int count>
struct LastPanels {
  const T* first;
  int64_t depth, step;  // of the depth steps, the one that is read

  struct Place {
    int panel, width, index;
  };
  static constexpr auto places = [] {
    std::array<Place, count> all{};
    for (int width = std::bit_floor(unsigned(count)), panel = 0; width > 0; width /= 2)
      if (count & width) {
        for (int i = 0; i < width; ++i) all[panel + i] = {panel, width, i};
        panel += width;
      }
    return all;
  }();
  const T* at(int i) const {
    const Place p = places[i];
    return first + p.panel * depth + p.width * step + p.index;
  }
  // Of complex elements, the real or the imaginary part.
  Real<T> operator[](int part) const {
    constexpr int parts = sizeof(T) / sizeof(Real<T>);
    return reinterpret_cast<const Real<T>*>(at(part / parts))[part % parts];
  }

  // The elements from `begin` on, the last one repeated.
  template <class V, int begin = 0>
  [[gnu::always_inline]] V load_from() const {
    constexpr int left = count - begin, half = V::lanes / 2;
    if constexpr (left == 1) {
      return splat<V>(*at(begin));
    } else if constexpr (left >= V::lanes) {
      return load<V>(at(begin));
    } else {
      const auto low = load_from<Vec<T, half>, begin>();
      auto high = low;
      if constexpr (left > half) high = load_from<Vec<T, half>, begin + half>();
      return [&]<int... i>(std::integer_sequence<int, i...>) {
        return V{__builtin_shufflevector(low.v, high.v, i...)};
      }
      (std::make_integer_sequence<int, V::reals>{});
    }
  }
};
template <class V, class T, int count>
[[gnu::always_inline]] inline V load_rows(const LastPanels<T, count>& panels, int) {
  return {panels.template load_from<Vec<T>>().v};
}

// One depth step of the same columns in two tiles. Column by column: then all sums stay in
// registers.
template <class T, int h, int w, class Tile, int... j>
[[gnu::always_inline]] inline void step_both(const LastPanels<T, h>& a, const LastPanels<T, w>& b,
                                             Tile& x, Tile& y, std::integer_sequence<int, j...>) {
  (..., (x.template step<0, 1, j, j + 1>(a, b), y.template step<0, 1, j, j + 1>(a, b)));
}

// The product of the last h rows and w columns. In each element the steps are added as a tile of
// its own panels adds them, in one set or in two.
template <class T, int h, int w, bool strict>
[[gnu::noinline, gnu::flatten]] void multiply_last(int64_t k, LastPanels<T, h> a,
                                                   LastPanels<T, w> b, bool accumulate, T* c,
                                                   int64_t ldc) {
  using V = Vec<T>;
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  Tile<Real<T>, V::reals, w * parts> one{}, two[2]{};
  const auto take = [&](int set) __attribute__((always_inline)) {
    step_both(a, b, one, two[set], std::make_integer_sequence<int, w * parts>{});
    ++a.step, ++b.step;
  };
  for (; k >= 4; k -= 4)
    EACH(q, 4) take(q % 2);
  two[0].add(two[1]);
  for (; k > 0; --k) take(0);

  const auto column = [&]<int j, int... r>(Constant<j>, std::integer_sequence<int, r...>) {
    constexpr auto source = [](int i) {
      const bool in_two =
          !strict && sum_sets<T>(LastPanels<T, h>::places[std::min(i / parts, h - 1)].width,
                                 LastPanels<T, w>::places[j].width) == 2;
      return in_two ? V::reals + i : i;
    };
    const V x = one.template column<T>(j, 0), y = two[0].template column<T>(j, 0);
    return V{__builtin_shufflevector(x.v, y.v, Constant<source(r)>::value...)};
  };
  [&]<int... j>(std::integer_sequence<int, j...>) {
    const V sums[] = {column(Constant<j>{}, std::make_integer_sequence<int, V::reals>{})...};
    for (int i = 0; i < w; ++i, c += ldc)
      store_partial(c, accumulate ? load_partial<V>(c, h) + sums[i] : sums[i], h);
  }
  (std::make_integer_sequence<int, w>{});
}

// How many rows of m are taken this way. It pays for deep products of few columns: with many,
// groups of their panels keep the smallest tiles busy.
template <class T>
int64_t count_last_rows(int64_t m, int64_t n, int64_t k) {
  const int64_t rows = m % Vec<T>::lanes, few = 64 / sizeof(T), deep = 4 * sizeof(Real<T>);
  return !std::has_single_bit(uint64_t(rows)) && n < few && k >= deep ? rows : 0;
}

}  // namespace qel
