#pragma once

// Columns of a matrix side by side in registers, a lane to each: what is computed for one column
// runs on all of them with the same roundings.

#include <algorithm>

#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"

namespace qel {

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
    EACH(l, V::lanes) x.v[l] = load<typename Wholes<V>::Element>(a + l * lda);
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
    EACH(l, V::lanes) store(a + l * lda, wholes[l]);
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
      EACH(l, width) row[i + l] = tile[l];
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
      EACH(l, width) tile[l] = row[i + l];
      store_transposed(a + i, lda, tile);
    }
#pragma GCC unroll 16
  for (int i = whole; i < rows; ++i) store_row(a + i, lda, row[i]);
}

// The same for any number of rows, and for fewer columns: idle lanes repeat the last one.
template <class V, class T>
[[gnu::always_inline]] inline void load_columns(int rows, const T* b, int64_t ldb, int columns,
                                                V* x) {
  constexpr int lanes = V::lanes;
#pragma GCC unroll 10
  for (int p = 0; p < rows; p += lanes) {
    V each[lanes];
    const int left = std::min(lanes, rows - p);
    EACH(i, lanes) {
      const T* const at = b + p + std::min(i, columns - 1) * ldb;
      each[i] = left == lanes ? load<V>(at) : load_partial<V>(at, left);
    }
    transpose(each);
    EACH(i, lanes)
      if (i < left) x[p + i] = each[i];
  }
}
template <class V, class T>
[[gnu::always_inline]] inline void store_columns(int rows, T* b, int64_t ldb, int columns,
                                                 const V* x) {
  constexpr int lanes = V::lanes;
#pragma GCC unroll 10
  for (int p = 0; p < rows; p += lanes) {
    V each[lanes];
    const int left = std::min(lanes, rows - p);
    EACH(i, lanes) {
      each[i] = x[p + std::min(i, left - 1)];
      // Else the loop becomes a copy of memory in halves of registers, for which whole ones wait.
      asm("" : "+x"(each[i].v));
    }
    transpose(each);
#pragma GCC unroll 8
    for (int i = lanes - 1; i >= 0; --i)  // the last column comes after the idle lanes
      store_partial(b + p + std::min(i, columns - 1) * ldb, each[i], left);
  }
}

// start and n terms as lane_sum adds them with one accumulator: the first `whole` terms go to
// `parts` partial sums in turn, the others follow one by one.
template <int parts, class V, bool fused = true, class Term>
inline V sum_across(int64_t whole, int64_t n, const Term& term, V start = V{}) {
  V sum = start;
  if (whole > 0) {
    V part[parts] = {start};
    for (int64_t i = 0; i < whole; i += parts)
      EACH(p, parts) {
        const Factors<V> f = term(i + p);
        part[p] = add_product<fused>(part[p], f.lead, f.other);
      }
#pragma GCC unroll 3
    for (int half = parts / 2; half > 0; half /= 2)
      EACH(p, half) part[p] = part[p] + part[p + half];
    sum = part[0];
  }
  for (int64_t i = whole; i < n; ++i) {
    const Factors<V> f = term(i);
    sum = add_product<false>(sum, f.lead, f.other);
  }
  return sum;
}

}  // namespace qel
