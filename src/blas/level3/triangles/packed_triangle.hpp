#pragma once

#include "blas/level3/operations.hpp"

namespace qel {

template <class T>
using PackedCall = TriangularCall<T, PackedTriangle<const T>>;

// TRMM with a real triangle in packed storage, without a work buffer.
template <class T>
void trmm_unbuffered(const PackedCall<T>& x);

// Copies the rows from `row` and the columns from `column` of a packed triangle into full storage,
// with zeros where nothing is stored and ones on a unit diagonal.
template <class T>
void unpack_block(PackedTriangle<const T> a, Diag diag, int64_t row, int64_t rows, int64_t column,
                  int64_t columns, T* block, int64_t ld);

}  // namespace qel
