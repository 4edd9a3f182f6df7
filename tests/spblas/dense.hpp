#pragma once

#include "tests/support/arrays.hpp"

namespace qel::test {

// Rows and columns of a dense matrix that is stored by columns or by rows.
template <class T>
struct Dense {
  Matrix<T> stored;
  bool by_columns;
  Dense(int64_t rows, int64_t columns, bool by_columns, T value = poison<T>(), int64_t gap = 3)
      : stored(by_columns ? rows : columns, by_columns ? columns : rows,
               (by_columns ? rows : columns) + gap, value),
        by_columns(by_columns) {}
  Dense(int64_t rows, int64_t columns, bool by_columns, Random& random, int64_t gap = 3)
      : Dense(rows, columns, by_columns, poison<T>(), gap) {
    for (int64_t r = 0; r < rows; ++r)  // the same numbers in both layouts
      for (int64_t c = 0; c < columns; ++c) (*this)(r, c) = random.value<T>();
  }
  int64_t rows() const { return by_columns ? stored.rows : stored.cols; }
  int64_t columns() const { return by_columns ? stored.cols : stored.rows; }
  T& operator()(int64_t r, int64_t c) { return by_columns ? stored(r, c) : stored(c, r); }
};

}  // namespace qel::test
