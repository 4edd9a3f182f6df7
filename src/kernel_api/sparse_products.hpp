#pragma once

// Products of sparse handles, at the end, and before them the argument lists of the kernels behind
// these and behind sums. Scalars and single integers go by value. A kernel takes the rows from
// `first` to `last` - 1, which count from 0; arrays with a base are passed as they are, the others
// so that every stored index is right as it stands. Work memory belongs to the thread: `marker` has
// a place for every index that may be stored, -1 before a call and after it, but counts leave other
// values, which only counts of later rows may find there; `passed` is 0 for all rows of the last
// factor, or as a call on earlier rows left it.

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

#define QEL_SPARSE_FACTOR(T, Int, a)                                              \
  [[maybe_unused]] Int a##_base, [[maybe_unused]] const T *a, const Int *a##_col, \
      const Int *a##_start, const Int *a##_end
// Each row of the result fills its room, as the kernels count it: the next one begins where it
// ends, so that c_start has an entry behind the last row, too.
#define QEL_SPARSE_RESULT(T, Int) Int c_base, [[maybe_unused]] T *c, Int *c_col, const Int *c_start

// ---- sparse results: sizes of the rows, and the rows themselves. Blocks bring their size. ----

// C := A * B. `fused` chooses how real terms are added.
#define QEL_SPMM_STRUCT(Int)                                                            \
  Int first, Int last, Int *marker, const Int *a_start, const Int *a_end, const void *, \
      const Int *a_col, const Int *b_start, const Int *b_end, const Int *b_col, Int *c_start
#define QEL_SPMM_ROW(T, Int)                                                                 \
  int64_t, [[maybe_unused]] Int fused, Int first, Int last, Int *marker, const Int *a_start, \
      const Int *a_end, const T *a, const Int *a_col, const Int *b_start, const Int *b_end,  \
      const Int *b_col, const T *b, Int b_base, Int c_base, const Int *c_start,              \
      [[maybe_unused]] T *c, Int *c_col
// The upper triangle of A * B * T. row_col and row hold a row of A * B.
#define QEL_SYPR_STRUCT(Int)                                                                    \
  Int *marker, Int *row_col, Int *passed, Int first, Int last, QEL_SPARSE_FACTOR(void, Int, a), \
      QEL_SPARSE_FACTOR(void, Int, b), QEL_SPARSE_FACTOR(void, Int, t), Int *c_start,           \
      int64_t *c_work
#define QEL_SYPR_ROWS(T, Int) \
  Int *marker, Int *row_col, [[maybe_unused]] T *row, Int *passed, Int first, Int last
#define QEL_SYPR_MATRICES(T, Int)                                                           \
  QEL_SPARSE_FACTOR(T, Int, a), QEL_SPARSE_FACTOR(T, Int, b), QEL_SPARSE_FACTOR(T, Int, t), \
      QEL_SPARSE_RESULT(T, Int)
// The upper triangle of A * T.
#define QEL_SYRK_STRUCT(Int)                                                      \
  Int *marker, Int *passed, Int first, Int last, QEL_SPARSE_FACTOR(void, Int, a), \
      QEL_SPARSE_FACTOR(void, Int, t), Int *c_start, int64_t *c_work
#define QEL_SYRK_ROW(T, Int)                                                   \
  Int *marker, Int *passed, Int first, Int last, QEL_SPARSE_FACTOR(T, Int, a), \
      QEL_SPARSE_FACTOR(T, Int, t), QEL_SPARSE_RESULT(T, Int)

// ---- dense results ----

// One row of A * B onto a row of C by columns, or by rows, of which n elements from `offset` on are
// scaled by beta first. Kernels with `alf` take alpha at the end.
#define QEL_SPMMD_F(T, Int)                                                                  \
  Int count, const Int *a_col, const T *a, const T *b, const Int *b_start, const Int *b_end, \
      const Int *b_col, T *c, Int ldc
#define QEL_SPMMD_C(T, Int)                                                                   \
  Int count, const Int *a_col, const T *a, Int n, Int offset, const T *b, const Int *b_start, \
      const Int *b_end, const Int *b_col, T *c, T beta
#define QEL_BSR_SPMMD_F(T, Int) QEL_SPMMD_F(T, Int), T alpha, Int a_columns, Int b_columns, Int size
#define QEL_BSR_SPMMD_C(T, Int) \
  QEL_SPMMD_C(T, Int), T alpha, Int a_columns, Int b_columns, Int size, Int ldc
// The upper triangles of beta * C + alpha * A * T and of beta * C + alpha * A' * A. alpha stands
// before beta where there is one.
#define QEL_SYRKD_N(T, Int)                                                               \
  Int first, Int last, Int n, QEL_SPARSE_FACTOR(T, Int, a), QEL_SPARSE_FACTOR(T, Int, t), \
      Int *passed
#define QEL_SYRKD_T(T, Int) Int first, Int last, Int n, QEL_SPARSE_FACTOR(T, Int, a)
// That of beta * C + alpha * A * B * A' for a dense B with k rows, of which the upper triangle is
// read. `row` is work memory for k elements.
#define QEL_SYPRD(T, Int)                                                                        \
  Int first, Int last, Int n, Int k, QEL_SPARSE_FACTOR(T, Int, a), const T *b, Int ldb, T alpha, \
      T beta, T *c, Int ldc, T *row

// ---- sums: one row of C := alpha * A + B, blocks in any storage ----

#define QEL_ADD_SORTED(T, Int)                                                                    \
  Int size, Int /* end_column */, Int a_base, Int b_base, Int c_base, Int a_columns,              \
      Int b_columns, Int c_columns, const Int *a_start, const Int *a_end, const Int *a_col,       \
      const T *a, const Int *b_start, const Int *b_end, const Int *b_col, const T *b, Int *c_col, \
      T *c, T alpha
// `marker` is 0 for all columns before and after.
#define QEL_ADD_UNSORTED(T, Int) QEL_ADD_SORTED(T, Int), Int* marker

// ---- products of handles ----

namespace qel::sparse {

// A product comes in one call or in stages, which go on with the result of the one before.
enum class SparseProductStage : uint32_t {
  whole = 90,
  count,             // only where rows begin
  finish,            // what is missing, and all values anew
  structure,         // all but values
  finish_structure,  // what is missing but values
};

}  // namespace qel::sparse

// C := op(A) * op(B) in the format of A. Its rows are not sorted. Stages that finish take the
// handle in `c`, the others put a new one there.
#define QEL_SPARSE_SP2M(Int)                                                               \
  qel::sparse::SparseOp op_a [[maybe_unused]],                                             \
      [[maybe_unused]] const qel::sparse::SparseMatrixDescriptor *descriptor_a,            \
      qel::sparse::SparseMatrixHandle<Int>*a, [[maybe_unused]] qel::sparse::SparseOp op_b, \
      [[maybe_unused]] const qel::sparse::SparseMatrixDescriptor *descriptor_b,            \
      [[maybe_unused]] qel::sparse::SparseMatrixHandle<Int>*b
#define QEL_SPARSE_SPMM(Int)                                               \
  qel::sparse::SparseOp operation, qel::sparse::SparseMatrixHandle<Int>*a, \
      qel::sparse::SparseMatrixHandle<Int>*b, qel::sparse::SparseMatrixHandle<Int>**c
// The upper triangles of op(A) * op(A)' and of op(A) * B * op(A)', conjugated if complex. Of B the
// triangle that its descriptor names is read; kind `diagonal` with `unit` leaves B out.
#define QEL_SPARSE_SYRK(Int)                                               \
  qel::sparse::SparseOp operation, qel::sparse::SparseMatrixHandle<Int>*a, \
      qel::sparse::SparseMatrixHandle<Int>**c
#define QEL_SPARSE_SYPR(Int)                                               \
  qel::sparse::SparseOp operation, qel::sparse::SparseMatrixHandle<Int>*a, \
      qel::sparse::SparseMatrixHandle<Int>*b,                              \
      const qel::sparse::SparseMatrixDescriptor *descriptor,               \
      qel::sparse::SparseMatrixHandle<Int>**c, qel::sparse::SparseProductStage stage
// C := op(A) * B, a dense matrix. Blocks by rows have to count from 0 and blocks by columns from 1
// (else status 6).
#define QEL_SPARSE_SPMMD(T, Int)                                           \
  qel::sparse::SparseOp operation, qel::sparse::SparseMatrixHandle<Int>*a, \
      qel::sparse::SparseMatrixHandle<Int>*b, qel::sparse::MatrixLayout layout, T *c, Int ldc

#define QEL_PRODUCTS(w, Int)                                                                       \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_sp2m_##w##_avx2, QEL_SPARSE_SP2M(Int), \
                      qel::sparse::SparseProductStage stage,                                       \
                      qel::sparse::SparseMatrixHandle<Int>** c)                                    \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_spmm_##w##_avx2, QEL_SPARSE_SPMM(Int)) \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_syrk_##w##_avx2, QEL_SPARSE_SYRK(Int)) \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_sypr_##w##_avx2, QEL_SPARSE_SYPR(Int))
QEL_SPARSE_WIDTHS(QEL_PRODUCTS)
#undef QEL_PRODUCTS
#define QEL_DENSE_PRODUCT(w, Int, p, T)                                             \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##p##_spmmd_##w##_avx2, \
                      QEL_SPARSE_SPMMD(T, Int))
QEL_SPARSE_SDCZ(QEL_DENSE_PRODUCT)
#undef QEL_DENSE_PRODUCT
