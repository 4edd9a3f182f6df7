#pragma once

// What the drivers of sparse matrices share.

#include <algorithm>
#include <initializer_list>

#include "sparse/handle.hpp"

namespace qel::sparse {

// The checks that every driver begins with, in their order. `operands` are the vectors and results
// of the call; `matrix` becomes the descriptor, without what its kind does not read.
template <class T, class Int>
SparseStatus check(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                   const SparseMatrixHandle<Int>* a, std::initializer_list<const void*> operands,
                   std::initializer_list<SparseFormat> formats, SparseMatrixDescriptor& matrix) {
  using enum SparseStatus;
  if (!descriptor || !a || std::ranges::count(operands, nullptr)) return null_pointer;
  if (!known(operation)) return invalid_value;
  matrix = *descriptor;
  if (const SparseStatus status = check(matrix); status != success) return status;
  if (a->value_type != value_type_of<T>) return invalid_value;
  if (!a->matrix) return internal_error;
  if (!std::ranges::count(formats, a->format)) return not_supported;
  const bool square = a->matrix->rows == a->matrix->cols;
  return square || matrix.matrix_kind == SparseMatrixKind::general ? success : invalid_value;
}

}  // namespace qel::sparse
