#pragma once

// Sums and dense products of sparse matrices behind handles, shared among the threads. The first
// check that fails decides the status, and nothing has changed then. Products whose result is
// sparse are in kernel_api/sparse_products.hpp.

#include "core_api/function.hpp"
#include "kernel_api/sparse.hpp"

// C := alpha * op(A) + B in a new handle, in the format of both.
#define QEL_SPARSE_ADD(T, Int)                                                            \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, \
      const qel::sparse::SparseMatrixHandle<Int>*b, qel::sparse::SparseMatrixHandle<Int>**out
// The upper triangle of a dense C := beta * C + alpha * op(A) * op(A)', conjugated if complex.
#define QEL_SPARSE_SYRKD(T, Int)                                                                  \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, T beta, \
      T *c, qel::sparse::MatrixLayout layout, Int ldc
// That of beta * C + alpha * op(A) * B * op(A)' for a dense B of which the upper triangle is read.
// B and C have one layout.
#define QEL_SPARSE_SYPRD(T, Int)                                                             \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixHandle<Int>*a, const T *b, \
      qel::sparse::MatrixLayout layout_b, Int ldb, T alpha, T beta, T *c,                    \
      qel::sparse::MatrixLayout layout, Int ldc

#define QEL_PRODUCTS(w, Int, p, T)                                                               \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_add_##w, QEL_SPARSE_ADD(T, Int)) \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_syrkd_##w,                       \
                    QEL_SPARSE_SYRKD(T, Int))                                                    \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_syprd_##w, QEL_SPARSE_SYPRD(T, Int))
QEL_SPARSE_SDCZ(QEL_PRODUCTS)
#undef QEL_PRODUCTS
