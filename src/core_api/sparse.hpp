#pragma once

// Products, solves and smoothers for sparse matrices behind handles, and what is prepared for them.
// Threads share the products, while solves and the sweeps of smoothers stay on one. These are
// functions of libqel_core, while handles are made by libqel_avx2 (kernel_api/sparse_handles.hpp):
// programs link both. None takes a matrix in coordinates (status 6): convert it first. The first
// solve or smoother looks for the diagonal of the matrix, and the handle keeps the places for all
// others. Several threads may compute with one handle at a time.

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
  M(csr, trsv, __VA_ARGS__)                                                             \
  M(csr, symgs, __VA_ARGS__) M(csr, lu_smoother, __VA_ARGS__) M(csr, sorv, __VA_ARGS__) \
      M(bsr, mv, __VA_ARGS__) M(bsr, mm, __VA_ARGS__) M(bsr, trsv, __VA_ARGS__)         \
          M(bsr, trsm, __VA_ARGS__) M(bsr, lu_smoother, __VA_ARGS__)

#define QEL_OPTIMIZE(format, task, w, Int)                                                  \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_optimize_##format##_##task##_##w, \
                    qel::sparse::SparseMatrixHandle<Int>* a, qel::sparse::HintRecord* hint)
QEL_SPARSE_OPTIMIZE(QEL_OPTIMIZE, i4, int32_t)
QEL_SPARSE_OPTIMIZE(QEL_OPTIMIZE, i8, int64_t)
#undef QEL_OPTIMIZE

// ---- products with a vector ----

// y := alpha * op(A) * x + beta * y; `dotmv` also gives the sum of x * y.
#define QEL_SPARSE_MV(T, Int)                                                             \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, const T *x, T beta, T *y
#define QEL_PRODUCTS(w, Int, p, T)                                                                \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_mv_##w, QEL_SPARSE_MV(T, Int))    \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_dotmv_##w, QEL_SPARSE_MV(T, Int), \
                    T* dot)
QEL_SPARSE_SDCZ(QEL_PRODUCTS)
#undef QEL_PRODUCTS

// ---- products with a dense matrix ----

// C := alpha * op(A) * B + beta * C, where B and C have `columns` columns and one layout.
#define QEL_SPARSE_MM(T, Int)                                                                  \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor,      \
      const qel::sparse::SparseMatrixHandle<Int>*a, T alpha, qel::sparse::MatrixLayout layout, \
      const T *b, Int columns, Int ldb, T beta, T *c, Int ldc
#define QEL_PRODUCT(w, Int, p, T) \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_mm_##w, QEL_SPARSE_MM(T, Int))
QEL_SPARSE_SDCZ(QEL_PRODUCT)
#undef QEL_PRODUCT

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
#define QEL_SOLVES(w, Int, p, T)                                                                   \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_trsv_##w, QEL_SPARSE_TRSV(T, Int)) \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_trsm_##w, QEL_SPARSE_TRSM(T, Int))
QEL_SPARSE_SDCZ(QEL_SOLVES)
#undef QEL_SOLVES

// ---- smoothers ----

// Each brings x closer to the solution of A * x = b by one step, on square matrices. A diagonal
// that is not stored is an invalid value, unless it counts as 1; x is untouched then.

// Symmetric Gauss-Seidel from alpha * x on: a sweep down and one up. The second form also gives
// y := A * x.
#define QEL_SPARSE_SMOOTH(T, Int) QEL_SPARSE_TRSV(T, Int)
// x += inverse(U + D) * D * inverse(L + D) * (b - A * x), D being the diagonal or its blocks.
#define QEL_SPARSE_LU_SMOOTHER(T, Int)                                                    \
  qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      const qel::sparse::SparseMatrixHandle<Int>*a, const T *b, T *x
// Successive over-relaxation from alpha * x on. 110 is a sweep down, the only kind there is; 111
// and 112 are not supported.
#define QEL_SPARSE_SORV(T, Int)                                         \
  uint32_t kind, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      const qel::sparse::SparseMatrixHandle<Int>*a, T omega, T alpha, const T *b, T *x
#define QEL_SMOOTHERS(w, Int, p, T)                                              \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_symgs_##w,       \
                    QEL_SPARSE_SMOOTH(T, Int))                                   \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_symgs_mv_##w,    \
                    QEL_SPARSE_SMOOTH(T, Int), T* y)                             \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_lu_smoother_##w, \
                    QEL_SPARSE_LU_SMOOTHER(T, Int))                              \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_sorv_##w, QEL_SPARSE_SORV(T, Int))
QEL_SPARSE_SDCZ(QEL_SMOOTHERS)
#undef QEL_SMOOTHERS
