#pragma once

// Kernels that multiply a vector by a sparse matrix, a part of its rows in each call. Callers share
// the rows among their threads. Ranges count from 0 and end before `last` or `end`. The kernels
// check nothing. They are many and alike, so whoever needs one declares it:
// QEL_KERNEL_FUNCTION(void, NAME, QEL_SPARSE_MERGE(double, int64_t))

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

// Rows from `first` to `last` of a matrix as its descriptor tells it; for CSC, columns. All arrays
// are those of the whole matrix. Where an operation needs sums over the columns, and where one
// triangle stands for both, the products are added to y wherever they belong, without alpha and
// beta.
#define QEL_SPARSE_MV_DEFAULT(T, Int)                                                      \
  Int first, Int last, Int base, const Int *begin, const Int *end, const Int *index,       \
      const T *values, T alpha, T beta, const T *x, T *y, qel::sparse::SparseOp operation, \
      const qel::sparse::SparseMatrixDescriptor *descriptor

// Here `y`, `values`, `ptr` and `column` begin with the rows of the call. Columns address x as they
// are. Without beta y is not read; with it always.
#define QEL_SPARSE_MV_ROWS(T, Int)                                                         \
  Int first, Int last, Int /* base */, T beta, T alpha, T *y, const T *x, const T *values, \
      const Int *ptr, const Int *column
#define QEL_SPARSE_DOTMV_ROWS(T, Int)                                                        \
  Int first, Int last, Int base, T beta, T alpha, T *y, T *dot, const T *x, const T *values, \
      const Int *ptr, const Int *column
// All values are 1 (ker_b); `y` and `ptr` are whole.
#define QEL_SPARSE_MV_PATTERN(T, Int)                                                     \
  Int first, Int last, Int /* base */, T beta, T alpha, T *y, const T *x, const Int *ptr, \
      const Int *column
// y := beta * y + alpha * A' * x for `rows` rows and a whole y.
#define QEL_SPARSE_MV_TRANSPOSED(T, Int)                                              \
  Int rows, Int length, Int base, T beta, T alpha, T *y, const T *x, const T *values, \
      const Int *ptr, const Int *column

// y := beta * y + alpha * the sum of `count` vectors that lie `stride` apart.
#define QEL_SPARSE_MERGE(T, Int) \
  Int first, Int last, Int stride, Int count, T alpha, T beta, const T *vectors, T *y
#define QEL_SPARSE_MERGE1(T, Int) Int first, Int last, Int stride, Int count, const T *vectors, T *y

// Slices from `first` to `end` of a matrix in slices; `last_rows` is 0 when the last one is full.
// `y` and the arrays begin with the slices of the call. Slice s has slice_end[s] - slice_begin[s]
// elements, column by column in full height: 4 or 8 rows in names with MV_4 or MV_8; others take
// the height as first argument. Short rows are padded with zeros in any column of x.
#define QEL_SPARSE_MV_SLICES(T, Int)                                                         \
  Int first, Int end, Int last_rows, const void *, const T *values, const Int *column,       \
      const Int *slice_begin, const Int *slice_end, const T *x, T *y, const void *, T alpha, \
      T beta
#define QEL_SPARSE_DOTMV_SLICES(T, Int)                                                     \
  Int first, Int end, Int last_rows, const void *, const T *values, const Int *column,      \
      const Int *slice_begin, const Int *slice_end, const T *x, T *y, T *dot, const void *, \
      T alpha, T beta

// Rows in blocks of eight: `blocks` full ones, and `last_rows` more rows. Block b has ptr[b + 1] -
// ptr[b] diagonals, each with the column in which its first row meets it and eight values.
#define QEL_SPARSE_MV_DIAGONALS(T, Int)                                                      \
  Int blocks, Int last_rows, Int columns, const Int *ptr, const Int *start, const T *values, \
      T alpha, T beta, const T *x, T *y
// y += r - D * x for dense blocks on the diagonal, by rows.
#define QEL_SPARSE_MV_BLOCK_DIAGONAL(T, Int) \
  Int first, Int end, Int size, const T *blocks, const T *x, const T *r, T *y

// Blocks of size by size elements, by rows (bsr0) or by columns (bsr1), for a range of block rows
// of a whole matrix: general ones, and with a descriptor behind them triangles and diagonals.
#define QEL_SPARSE_BSR_MV(T, Int)                                                              \
  Int first, Int last, Int size, Int base, T beta, T alpha, T *y, const T *x, const T *values, \
      const Int *begin, const Int *column
#define QEL_SPARSE_BSR_SP_MV(T, Int)                                                        \
  Int rows, Int /* cols */, Int size, const Int *begin, const Int *column, const T *values, \
      T alpha, const T *x, T beta, T *y, Int base, Int by_columns
// As the descriptor tells it.
#define QEL_SPARSE_BSR_MV_DEFAULT(T, Int) QEL_SPARSE_MV_DEFAULT(T, Int), Int by_columns, Int size
