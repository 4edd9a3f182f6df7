#pragma once

#include "base/storage.hpp"

namespace qel {

// B := alpha * op(A) * B or alpha * B * op(A) for a real triangle in packed storage, without a work
// buffer.
template <class T>
void trmm_unbuffered(Side side, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                     PackedTriangle<const T> a, T* b, int64_t ldb);

// Copies the rows from `row` and the columns from `column` of a packed triangle into full storage,
// with zeros where nothing is stored and ones on a unit diagonal.
template <class T>
void unpack_block(PackedTriangle<const T> a, Diag diag, int64_t row, int64_t rows, int64_t column,
                  int64_t columns, T* block, int64_t ld);

}  // namespace qel
