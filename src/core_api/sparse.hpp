#pragma once

// Products and solves with sparse matrices behind handles, shared among the threads, and what the
// core library prepares for them.

#include "core_api/function.hpp"
#include "kernel_api/sparse.hpp"

namespace qel::sparse {
struct HintRecord;
}

// ---- plans for the hints of a handle ----

// M(format, task, ...) for each routine. It may leave the hint without a plan, and does so where it
// fails.
#define QEL_SPARSE_OPTIMIZE(M, ...)                                                     \
  M(csr, mv, __VA_ARGS__)                                                               \
  M(csr, dotmv, __VA_ARGS__)                                                            \
  M(csr, mm, __VA_ARGS__)                                                               \
  M(csr, trsv, __VA_ARGS__) M(csr, symgs, __VA_ARGS__) M(csr, lu_smoother, __VA_ARGS__) \
      M(csr, sorv, __VA_ARGS__) M(bsr, mv, __VA_ARGS__) M(bsr, mm, __VA_ARGS__)         \
          M(bsr, trsv, __VA_ARGS__) M(bsr, trsm, __VA_ARGS__) M(bsr, lu_smoother, __VA_ARGS__)

#define OPTIMIZE(format, task, w, Int)                                                      \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_optimize_##format##_##task##_##w, \
                    qel::sparse::SparseMatrixHandle<Int>* a, qel::sparse::HintRecord* hint)
QEL_SPARSE_OPTIMIZE(OPTIMIZE, i4, int32_t)
QEL_SPARSE_OPTIMIZE(OPTIMIZE, i8, int64_t)
#undef OPTIMIZE

// ---- products with a vector ----

// y := alpha * op(A) * x + beta * y; `dotmv` also gives the sum of x * y.
#define QEL_SPARSE_MV(T, Int)                                                             \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, const T *x, T beta, T *y
#define PRODUCTS(w, Int, p, T)                                                                    \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_mv_##w, QEL_SPARSE_MV(T, Int))    \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_dotmv_##w, QEL_SPARSE_MV(T, Int), \
                    T* dot)
QEL_SPARSE_SDCZ(PRODUCTS)
#undef PRODUCTS

// ---- products with a dense matrix ----

// C := alpha * op(A) * B + beta * C, where B and C have `columns` columns and one layout.
#define QEL_SPARSE_MM(T, Int)                                                                  \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor,      \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, qel::sparse::MatrixLayout layout, \
      const T *b, Int columns, Int ldb, T beta, T *c, Int ldc
#define PRODUCT(w, Int, p, T) \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_mm_##w, QEL_SPARSE_MM(T, Int))
QEL_SPARSE_SDCZ(PRODUCT)
#undef PRODUCT

// ---- triangular solves ----

// Solves op(A) * x = alpha * b with the triangle or the diagonal that the descriptor tells, for one
// vector or for the columns of dense matrices of one layout. x may be b. A diagonal that is not
// stored is an invalid value, unless it counts as 1.
#define QEL_SPARSE_TRSV(T, Int)                                                           \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, const T *b, T *x
#define QEL_SPARSE_TRSM(T, Int)                                                                \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor,      \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, qel::sparse::MatrixLayout layout, \
      const T *b, Int columns, Int ldb, T *x, Int ldx
#define SOLVES(w, Int, p, T)                                                                       \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_trsv_##w, QEL_SPARSE_TRSV(T, Int)) \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_trsm_##w, QEL_SPARSE_TRSM(T, Int))
QEL_SPARSE_SDCZ(SOLVES)
#undef SOLVES
