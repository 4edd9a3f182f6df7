#pragma once

// C := alpha * A * B + beta * C for rows first to last - 1 of a sparse matrix, which count from 0,
// and n columns of dense matrices. All arrays are whole. The kernels check nothing and return 0.

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

// Dense matrices by rows (`c`): a row ends where the next one begins, and `end` is not read; or by
// columns (`f`): columns of A address b as they are.
#define QEL_SPARSE_CSR_MM(T, Int)                                                            \
  Int first, Int last, Int n, T alpha, const T *values, const Int *column, const Int *begin, \
      [[maybe_unused]] const Int *end, const T *b, Int ldb, T *c, Int ldc, T beta, Int base
// Blocks of `size` by `size` elements, of which `first` and `last` count the rows; both flags are 0
// for "by rows".
#define QEL_SPARSE_BSR_MM(T, Int)                                                             \
  Int first, Int last, Int /* rows */, Int n, Int size, Int by_columns, const Int *begin,     \
      const Int *column, const T *values, T alpha, Int dense_by_columns, const T *b, Int ldb, \
      T beta, T *c, Int ldc, Int base
