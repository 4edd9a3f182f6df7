#pragma once

// Kernels that solve with a triangle or the diagonal of a sparse matrix, a row or a row of blocks
// in each call. Callers choose the order: a row comes after those that it reads from x. b may be x.
// The kernels check nothing, and a zero on the diagonal gives what IEEE arithmetic makes of it.
// They are many and alike, so whoever needs one declares it, as with products.

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

namespace qel::sparse {
struct DiagBlockFactors;
}

// x[r] := (alpha * b[r] - the row's entries on their side of the diagonal times x) / the diagonal
// for row r = order[k]. `ends` tells where the rows of a lower triangle begin, and where those of
// an upper one end. at[r] is the position, from 0 on, of the first entry that is not left of the
// diagonal. With `unit` the diagonal is 1 and is not read.
#define QEL_SPARSE_SV_ROW(T, Int)                                                 \
  Int unit, Int k, T alpha, const T *values, const Int *columns, const Int *ends, \
      const Int *order, const Int *at, const T *b, T *x, Int base
// The diagonal alone, for row `row`.
#define QEL_SPARSE_SV_DIAGONAL(T, Int)                                                    \
  Int unit, Int row, T alpha, const T *values, const void *, const void *, const Int *at, \
      const T *b, T *x

// The same for rows of blocks. For the kinds of blocks the whole diagonal block counts, by its
// factors, and with `unit` none; `turned` stands for its transpose. For all others its triangle
// does, which has to be stored, with reciprocals of the diagonal.
#define QEL_SPARSE_BSR_SV_ROW(T, Int)                                                      \
  Int unit, Int k, Int size, Int by_columns, T alpha, const T *values, const Int *columns, \
      const Int *ends, const Int *order, const Int *at, const T *b, T *x, Int base,        \
      const qel::sparse::DiagBlockFactors *factors, qel::sparse::SparseMatrixKind kind, Int turned
// The diagonal block alone, by its factors; `trans` is that of LAPACK.
#define QEL_SPARSE_BSR_SV_DIAGONAL(T, Int)                                \
  char trans, Int row, Int size, T alpha, const void *, const T *b, T *x, \
      const qel::sparse::DiagBlockFactors *factors
// For `count` columns of dense matrices without gaps. Those by rows take work memory: 2 and nothing
// done when it is refused.
#define QEL_SPARSE_BSR_SM_DIAGONAL(T, Int)                                                       \
  Int row, Int rows, Int size, qel::sparse::MatrixLayout layout, Int count, T alpha, const T *b, \
      T *x, const qel::sparse::DiagBlockFactors *factors

// A whole solve with nothing prepared. `fill` is L or U, or anything else for the diagonal blocks
// alone, which are taken whole; one that is not stored counts as 1. 2 when memory is refused.
#define QEL_SPARSE_BSR_SV(T, Int)                                                                 \
  Int rows, Int size, Int by_columns, T alpha, const T *values, const Int *columns,               \
      const Int *begin, const Int *end, const T *b, T *x, qel::sparse::SparseDiag diag, Int base, \
      char fill

// A triangle of a dense matrix by columns; the diagonal is given by its reciprocals alone.
#define QEL_SPARSE_DENSE_SV(T) const T *a, const T *b, T *x, const T *reciprocals
