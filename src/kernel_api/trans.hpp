#pragma once

// Matrix copy, transposition and addition. Scalars and letters go by value, sizes and distances
// count elements. The ordering is 'C' for columns or 'R' for rows; the other letters take a matrix
// as it is
// ('N'), transposed ('T'), conjugated ('R') or both ('C').

#include "kernel_api/function.hpp"

#define TRANS(p, T)                                                                                \
  /* b = alpha * op(a), for a of rows by cols */                                                   \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy, char ordering, char trans,           \
                      size_t rows, size_t cols, T alpha, const T* a, size_t lda, T* b, size_t ldb) \
  /* with a distance between the elements of a line; _seq stays on the calling thread */           \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy2, char ordering, char trans,          \
                      size_t rows, size_t cols, T alpha, const T* a, size_t lda, size_t stridea,   \
                      T* b, size_t ldb, size_t strideb)                                            \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy2_seq, char ordering, char trans,      \
                      size_t rows, size_t cols, T alpha, const T* a, size_t lda, size_t stridea,   \
                      T* b, size_t ldb, size_t strideb)                                            \
  /* ab = alpha * op(ab), which gets the leading dimension ldb */                                  \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy, char ordering, char trans,           \
                      size_t rows, size_t cols, T alpha, T* ab, size_t lda, size_t ldb)            \
  /* c = alpha * op(a) + beta * op(b), for c of rows by cols; c may be a, b or both */             \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd, char ordering, char transa,           \
                      char transb, size_t rows, size_t cols, T alpha, const T* a, size_t lda,      \
                      T beta, const T* b, size_t ldb, T* c, size_t ldc)                            \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd_seq, char ordering, char transa,       \
                      char transb, size_t rows, size_t cols, T alpha, const T* a, size_t lda,      \
                      T beta, const T* b, size_t ldb, T* c, size_t ldc)                            \
  /* batches of equal matrices, with the distances between their first elements */                 \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy_batch_strided, char ordering,         \
                      char trans, size_t rows, size_t cols, T alpha, T* ab, size_t lda,            \
                      size_t ldb, size_t matrix_stride, size_t batch_size)                         \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy_batch_strided, char ordering,         \
                      char trans, size_t rows, size_t cols, T alpha, const T* a, size_t lda,       \
                      size_t matrix_stride_a, T* b, size_t ldb, size_t matrix_stride_b,            \
                      size_t batch_size)                                                           \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd_batch_strided, char ordering,          \
                      char transa, char transb, size_t rows, size_t cols, T alpha, const T* a,     \
                      size_t lda, size_t matrix_stride_a, T beta, const T* b, size_t ldb,          \
                      size_t matrix_stride_b, T* c, size_t ldc, size_t matrix_stride_c,            \
                      size_t batch_size)                                                           \
  /* batches in groups: one entry per group in each array, but one pointer per matrix */           \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy_batch, char ordering,                 \
                      const char* trans, const size_t* rows, const size_t* cols, const T* alpha,   \
                      T* const* ab, const size_t* lda, const size_t* ldb, size_t group_count,      \
                      const size_t* group_size)                                                    \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy_batch, char ordering,                 \
                      const char* trans, const size_t* rows, const size_t* cols, const T* alpha,   \
                      const T* const* a, const size_t* lda, T* const* b, const size_t* ldb,        \
                      size_t group_count, const size_t* group_size)
QEL_FOR_SDCZ(TRANS)
#undef TRANS
