#pragma once

// Products with rows of a few entries, for the kernels and for the driver, which would call them
// for longer than tiny matrices take. A single loop goes through each row: its end is all that the
// processor has to guess.

#include "spblas/walks.hpp"

namespace qel::sparse {

// p, so that its elements count from `first` on. The compiler would subtract that at every access.
template <class T>
inline T* counted_from(int64_t first, T* p) {
  p -= first;
  asm("" : "+r"(p));
  return p;
}

template <class T, class Int>
struct InTurn {
  const T* value;
  const Int* column;
  // The arrays begin with the entry at `origin`.
  InTurn(const T* values, const Int* columns, int64_t origin)
      : value(counted_from(origin, values)), column(counted_from(origin, columns)) {}
  explicit InTurn(const Csr<T, Int>& a) : InTurn(a.value, a.column, *a.origin) {}

  // Calls take(column, value) for the entries of a row, and gives its end. Rows of many entries
  // gain by some at a time.
  template <int some = 1, class Take>
  [[gnu::always_inline]] int64_t take_row(int64_t i, int64_t end, const Take& take) const {
    for (; some > 1 && i + some <= end; i += some)
      EACH(k, some) take(column[i + k], value[i + k]);
#pragma GCC unroll 1
    for (; i < end; ++i) take(column[i], value[i]);
    return end;
  }
};

// The loops below take rows that follow each other: ptr[r] is where row r begins and the one before
// it ends.

// Calls take(r, sum) with the products of the rows and x.
template <class T, class Int, class Take>
[[gnu::always_inline]] inline void sum_rows(const InTurn<T, Int>& entries, const Int* ptr,
                                            int64_t first, int64_t last, const T* x,
                                            const Take& take) {
  for (int64_t r = first, i = ptr[first]; r < last; ++r) {
    T sum{};
    i = entries.take_row(i, ptr[r + 1], [&](Int column, const T& value) {
      sum = add_product<true>(sum, x[column], value);
    });
    take(r, sum);
  }
}

// y(column) += alpha * x(r) * value
template <int some = 1, class T, class Int>
[[gnu::always_inline]] inline void add_rows(const InTurn<T, Int>& entries, const Int* ptr,
                                            int64_t first, int64_t last, T alpha, const T* x,
                                            T* y) {
  for (int64_t r = first, i = ptr[first]; r < last; ++r) {
    const T factor = scaled(x[r], alpha);
    i = entries.template take_row<some>(i, ptr[r + 1], [=](Int column, const T& value) {
      y[column] = add_product<true>(y[column], factor, value);
    });
  }
}

}  // namespace qel::sparse
