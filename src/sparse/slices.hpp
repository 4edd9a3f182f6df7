#pragma once

// Rows in slices of a fixed height, each padded to the longest of its slice and stored column by
// column: one step takes an entry of every row. The last slice is stored in full height.

#include "spblas/walks.hpp"

namespace qel::sparse {

// Adds the products of the rows of a slice with x, `width` entries each, to registers of rows or to
// single ones: a chain of terms for every row. Its entries lie `height` apart.
template <class V, int count, class T, class Int>
inline void add_slice(V (&sum)[count], int64_t width, int64_t height, const T* value,
                      const Int* column, const T* x) {
  for (int64_t j = 0; j < width; ++j, value += height, column += height) {
    if constexpr (lanes<V> != 1) spblas::fetch_ahead(Row<T, Int>{value, column, 0}, 0);
#pragma GCC unroll 8
    for (int r = 0; r < count; ++r) {
      const int at = r * lanes<V>;
      sum[r] = add_product<true>(sum[r], spblas::gather<V>(x, column + at), load<V>(value + at));
    }
  }
}

}  // namespace qel::sparse
