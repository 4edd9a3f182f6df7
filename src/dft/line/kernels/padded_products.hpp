#pragma once

// The functions behind PaddedProduct: transforms down the columns of the matrix, along its rows and
// back, times the kernel in between, and once more down the columns.

#include "dft/line/padded_product.hpp"
#include "dft/line/stage.hpp"

namespace qel::dft {

struct PaddedProducts {
  // The same for both sequences, and for all parts.
  template <int folds, class V, class C>
  static V weight(const C* w) {
    if constexpr (folds * sizeof(C) == 8) return splat<V>(*w);
    return {(typename V::Native)_mm256_broadcast_pd(reinterpret_cast<const __m128d*>(w))};
  }
  // A real in all lanes, or the parts of a complex element in one lane each, twice.
  template <int parts, class V>
  static V spread(const Real<typename V::Element>* x) {
    if constexpr (parts == 1) return splat_parts<V>(*x);
    return splat<V>(typename V::Element{x[0], x[1]});
  }

  template <int rows, int parts, class V, class C>
  [[gnu::flatten]] static void begin(int64_t columns, const Real<C>* x, const Opposites* places,
                                     V* values, const C* weights) {
    constexpr int folds = V::lanes / 2 / parts;
    V signs;  // of sums and of differences
    for (int i = 0; i < V::reals; ++i) signs.v[i] = 2 * i < V::reals ? 1 : -1;
    Legs<V, rows, group_written(rows)> target(columns);
    const auto element = [&](int k) {
      V sum{};
      EACH(f, folds) {
        const int at = k * folds + f;
        const V w = weight<folds, V>(weights + at * folds);
        V a = fma(signs, spread<parts, V>(x + places[at].second),
                  spread<parts, V>(x + places[at].first));
        if constexpr (parts == 2) a = {_mm256_unpacklo_ps(a.v, a.v)};
        sum = f ? fma(w, a, sum) : multiply_parts(w, a);
      }
      return sum;
    };
    for (int64_t j = 0; j < columns; ++j) {
      target.begin(values + j);
      dft<rows, V>(element, [&](int k, V value) { *target[k] = value; });
      places += rows * folds, weights += rows * folds * folds;
    }
  }

  template <int outer, int inner, class V>
  [[gnu::flatten]] static void multiply(int64_t rows, V* values, const V* kernel) {
    const auto cross = [](V* row) {
#pragma GCC unroll 1
      for (int j = 0; outer > 1 && j < inner; ++j)
        dft<outer, V>([=](int i) { return row[i * inner + j]; },
                      [=](int i, V x) { row[i * inner + j] = x; });
    };
    for (int64_t k = 0; k < rows; ++k, values += outer * inner) {
      cross(values);
#pragma GCC unroll 1
      for (V* z = values; z < values + outer * inner; z += inner, kernel += inner) {
        V x[inner];
        dft<inner, V>([=](int j) { return z[j]; },
                      [&](int j, V value) { x[j] = mul(kernel[j], value); });
        dft<inner, V>([&](int j) { return x[j]; }, [=](int j, V value) { z[j] = value; });
      }
      cross(values);
    }
  }

  // The real parts of all values times their weights, summed over the folds.
  template <int rows, int parts, class V, class C>
  [[gnu::flatten]] static void finish(int64_t columns, const V* values, Vec<Real<C>, V::reals>* y,
                                      const C* weights) {
    constexpr int folds = V::lanes / 2 / parts, together = 2 * folds;
    Legs<const V, rows, group_read(rows)> source(columns);
    for (int64_t j = 0; j < columns; ++j) {
      source.begin(values + j);
      V x[rows];
      dft<rows, V>([&](int k) { return *source[k]; }, [&](int k, V value) { x[k] = value; });
#pragma GCC unroll 64
      for (int k = 0; k < rows; k += 2, ++y, weights += together * folds) {
        V each[together];
        EACH(i, together)
          each[i] = multiply_parts(weight<folds, V>(weights + i * folds), x[k + i / folds]);
        *y = {real_sums(each).v};
      }
    }
  }
  template <class V, int together>
  static V real_sums(const V (&x)[together]) {
    if constexpr (V::lanes == 2) {
      return {_mm256_unpacklo_pd(x[0].v, x[1].v) - _mm256_unpackhi_pd(x[0].v, x[1].v)};
    } else {
      const auto pair = [](V a, V b) {
        return _mm256_shuffle_ps(a.v, b.v, 0x88) - _mm256_shuffle_ps(a.v, b.v, 0xdd);
      };
      if constexpr (together == 2) return {pair(x[0], x[1])};
      return {_mm256_hadd_ps(pair(x[0], x[1]), pair(x[together - 2], x[together - 1]))};
    }
  }
};

// The lengths of columns and of rows, and nanoseconds for each register, beside what elements and
// results take. Long rows are matrices themselves: as one function, they would be too large for the
// processor to keep them decoded.
struct ColumnsOfMatrix {
  int length;
  double time;
};
struct RowsOfMatrix {
  int outer, inner;
  double time;
};
inline constexpr ColumnsOfMatrix padded_columns[] = {
    {4, .8}, {8, 1}, {10, 1.25}, {16, 1.4}, {32, 1.9}};
inline constexpr RowsOfMatrix padded_rows[] = {{1, 3, .8},  {1, 5, 1},    {1, 7, 1.4},
                                               {1, 9, 1.6}, {1, 15, 1.5}, {1, 21, 1.7},
                                               {7, 5, 2},   {9, 5, 2.2},  {21, 5, 2.4}};

template <class C, int parts>
auto PaddedProduct<C, parts>::find(int64_t size) -> Matrix {
  using Products = PaddedProducts;
  Matrix found{};
  double least = std::numeric_limits<double>::infinity();
  const auto look_at = [&](auto column, auto row) {
    constexpr int rows = column.value.length, outer = row.value.outer, inner = row.value.inner;
    if constexpr (std::gcd(rows, outer * inner) == 1) {
      constexpr int room = rows * outer * inner * folds;
      const double time = room * ((column.value.time + row.value.time) / folds + .6);
      if (room < size || 2 * room > 3 * size || time > least) return;
      least = time;
      found = {rows,
               outer,
               inner,
               Products::begin<rows, parts, V, C>,
               Products::multiply<outer, inner, V>,
               Products::finish<rows, parts, V, C>};
    }
  };
  repeat<std::size(padded_columns)>([&](auto i) {
    repeat<std::size(padded_rows)>(
        [&](auto j) { look_at(Constant<padded_columns[i]>{}, Constant<padded_rows[j]>{}); });
  });
  return found;
}

}  // namespace qel::dft
