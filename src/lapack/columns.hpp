#pragma once

// Columns side by side in registers, a lane to each, for recurrences that run down every column by
// itself.

#include "simd/transpose.hpp"

namespace qel::lapack {

// One element of each of lanes<V> columns. A single complex one moves as one number.
template <class V>
using Wholes = Vec<std::conditional_t<sizeof(V) / lanes<V> == 8, double, float>, lanes<V>>;
template <class V, class T>
[[gnu::always_inline]] inline V load_row(const T* a, int64_t lda) {
  if constexpr (lanes<V> == 1) {
    return *a;
  } else if constexpr (sizeof(T) == 16) {
    const auto first = load<Vec<T, 1>>(a).v, second = load<Vec<T, 1>>(a + lda).v;
    return {__builtin_shufflevector(first, second, 0, 1, 2, 3)};
  } else {
    Wholes<V> x;
#pragma GCC unroll 8
    for (int l = 0; l < V::lanes; ++l) x.v[l] = load<typename Wholes<V>::Element>(a + l * lda);
    return {(typename V::Native)x.v};
  }
}
template <class V, class T>
[[gnu::always_inline]] inline void store_row(T* a, int64_t lda, V x) {
  if constexpr (lanes<V> == 1) {
    *a = x;
  } else if constexpr (sizeof(T) == 16) {
    a[0] = x[0], a[lda] = x[1];
  } else {
    const Wholes<V> wholes{(typename Wholes<V>::Native)x.v};
#pragma GCC unroll 8
    for (int l = 0; l < V::lanes; ++l) store(a + l * lda, wholes[l]);
  }
}

// The first rows of lanes<V> columns, each row in a vector of its own. Square tiles are transposed
// in registers.
template <int rows, class V, class T>
[[gnu::always_inline]] inline void load_columns(const T* a, int64_t lda, V (&row)[rows]) {
  constexpr int width = lanes<V>, whole = width == 1 ? 0 : rows - rows % width;
#pragma GCC unroll 16
  for (int i = 0; i < whole; i += width)
    if constexpr (whole > 0) {
      V tile[width];
      load_transposed(a + i, lda, tile);
#pragma GCC unroll 8
      for (int l = 0; l < width; ++l) row[i + l] = tile[l];
    }
#pragma GCC unroll 16
  for (int i = whole; i < rows; ++i) row[i] = load_row<V>(a + i, lda);
}
template <int rows, class V, class T>
[[gnu::always_inline]] inline void store_columns(T* a, int64_t lda, const V (&row)[rows]) {
  constexpr int width = lanes<V>, whole = width == 1 ? 0 : rows - rows % width;
#pragma GCC unroll 16
  for (int i = 0; i < whole; i += width)
    if constexpr (whole > 0) {
      V tile[width];
#pragma GCC unroll 8
      for (int l = 0; l < width; ++l) tile[l] = row[i + l];
      transpose(tile);
#pragma GCC unroll 8
      for (int l = 0; l < width; ++l) store(a + l * lda + i, tile[l]);
    }
#pragma GCC unroll 16
  for (int i = whole; i < rows; ++i) store_row(a + i, lda, row[i]);
}

}  // namespace qel::lapack
