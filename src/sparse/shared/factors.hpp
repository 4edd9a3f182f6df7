#pragma once

// Compressed rows as operations on sparse matrices read and write them.

#include "base/compressed.hpp"

namespace qel::sparse {

// Rows whose entries are `scale` elements each, one or a block. One that ends before it begins is
// empty.
template <class T, class Int>
struct Entries {
  Csr<T, Int> csr;
  int64_t scale = 1;
  Row<T, Int> operator[](int64_t r) const {
    const Row<T, Int> row = csr[r];
    return {csr.value + (row.column - csr.column) * scale, row.column,
            std::max<int64_t>(row.count, 0)};
  }
};

// A matrix whose columns and positions count from `base`.
template <class T, class Int>
struct Factor {
  Int base;
  const T* value;
  const Int *column, *start, *end;
  // Its rows, asked for by numbers that count from `named`, as the columns of another factor do.
  Entries<T, Int> rows(Int named, int64_t scale) const {
    return {{value - base * scale, column - base, start - named, end - named, &zero<Int>}, scale};
  }
};

// Rows to be filled, which have their sizes.
template <class T, class Int>
struct Result {
  Int base;
  T* value;  // null: columns alone
  Int* column;
  const Int* start;
};

}  // namespace qel::sparse
