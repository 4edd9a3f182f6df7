#pragma once

// Rows in slices of a fixed height, each padded to the longest of its slice and stored column by
// column: one step takes an entry of every row. The last slice is stored in full height.

#include "kernel_api/sparse_slices.hpp"
#include "spblas/walks.hpp"

namespace qel::sparse {

// Fetches entries ahead of the next ones of a slice: a solve reads none while it waits for its
// rows. Inline always: the compiler drops calls that do nothing but prefetch.
template <class T, class Int>
[[gnu::always_inline]] inline void fetch_ahead(const T* value, const Int* column) {
  __builtin_prefetch(reinterpret_cast<const char*>(value + 256) + 512);
  __builtin_prefetch(reinterpret_cast<const char*>(column + 256) + 512);
}

// Adds the products of the rows of a slice with x, `width` entries each, to registers of rows or to
// single ones: a chain of terms for every row. Its entries lie `height` apart.
template <template <class> class Terms = Factors, class V, int count, class T, class Int>
inline void add_slice(V (&sum)[count], int64_t width, int64_t height, const T* value,
                      const Int* column, const T* x) {
  for (int64_t j = 0; j < width; ++j, value += height, column += height) {
    if constexpr (lanes<V> != 1) fetch_ahead(value, column);
    EACH(r, count) {
      const int at = r * lanes<V>;
      sum[r] =
          add_term<true>(sum[r], Terms<V>{spblas::gather<V>(x, column + at), load<V>(value + at)});
    }
  }
}

// The slices of one call. One of them, at the end of the matrix, may have fewer rows.
struct Run {
  int64_t height, slices, partial_rows;
  int64_t count() const { return std::max<int64_t>(slices, partial_rows > 0); }
  int64_t rows(bool at_end) const { return at_end && partial_rows > 0 ? partial_rows : height; }
};

template <class T, class Int>
int64_t first_width(const SlicedPart<T, Int>& part) {
  return std::max<int64_t>(int64_t{part.begin[1]} - part.begin[0], 0);
}
// `part` from its next slice on.
template <class T, class Int>
SlicedPart<T, Int> behind_first(const SlicedPart<T, Int>& part, int64_t height) {
  const int64_t stored = first_width(part) * height;
  return {part.column + stored, part.value + stored, part.begin + 1};
}

// Calls take(row, zeros) for the rows of a slice, from the first or from the last on: eight at a
// time, which are as many zeros in registers, then a register and single ones.
template <class T, bool backward = false, class Take>
[[gnu::always_inline]] inline void for_rows(int64_t rows, const Take& take) {
  constexpr int L = 32 / sizeof(T);
  for (int64_t left = rows; left > 0;) {
    const auto some = [&]<class V, int count>(V(&&sum)[count]) __attribute__((always_inline)) {
      constexpr int size = count * lanes<V>;
      take(backward ? left - size : rows - left, sum);
      left -= size;
    };
    if (left >= 8)
      some((Vec<T>[8 / L]){});
    else if (left >= L)
      some((Vec<T>[1]){});
    else
      some((T[1]){});
  }
}

}  // namespace qel::sparse
