#pragma once

// Sparse matrix handles: codes, and the kernels and front ends behind them.

#include "base/types.hpp"

namespace qel::sparse {

enum class SparseStatus : int32_t {
  success,
  null_pointer,
  no_memory,
  invalid_value,
  internal_error = 5,
  not_supported
};
enum class SparseOp : uint32_t { none = 10, transpose, conjugate_transpose };
enum class SparseMatrixKind : uint32_t {
  general = 20,
  symmetric,
  hermitian,
  triangular,
  diagonal,
  block_triangular,
  block_diagonal
};
enum class SparseFill : uint32_t { lower = 40, upper, full };
enum class SparseDiag : uint32_t { non_unit = 50, unit };
enum class MatrixLayout : uint32_t { row_major = 101, column_major };

// What an operation takes of the stored entries. General matrices count as they are. Of others it
// is the diagonal or the triangle that `fill` names, which stands for both triangles if the matrix
// is symmetric or Hermitian; the unit diagonal is one of ones, whatever is stored there. In kinds
// of blocks, and in symmetric or Hermitian ones with `full`, it is one of identity blocks. All
// kinds but the general one need a `diag`, and a `fill` unless they are diagonal.
struct SparseMatrixDescriptor {
  SparseMatrixKind matrix_kind;
  SparseFill fill{};
  SparseDiag diag{};
  bool operator==(const SparseMatrixDescriptor&) const = default;
};

template <class Int>
struct SparseMatrixHandle;

}  // namespace qel::sparse

// Stamp M(width, index type, letter, type), or M(width, index type).
#define QEL_SPARSE_WIDTHS(M, ...) \
  M(i4, int32_t __VA_OPT__(, ) __VA_ARGS__) M(i8, int64_t __VA_OPT__(, ) __VA_ARGS__)
#define QEL_SPARSE_SDCZ(M)        \
  QEL_SPARSE_WIDTHS(M, s, float)  \
  QEL_SPARSE_WIDTHS(M, d, double) \
  QEL_SPARSE_WIDTHS(M, c, ComplexFloat) QEL_SPARSE_WIDTHS(M, z, ComplexDouble)
