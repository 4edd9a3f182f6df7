#pragma once

// Matrix copy, transposition and addition. Scalars and letters go by value, sizes and distances
// count elements. The ordering is 'C' for columns or 'R' for rows; the other letters take a matrix
// as it is ('N'), transposed ('T'), conjugated ('R') or both ('C').

#include "kernel_api/function.hpp"

// ---- what the routines take, and those of the core library that share their work ----

#define QEL_IMATCOPY(T) \
  char ordering, char trans, size_t rows, size_t cols, T alpha, T *ab, size_t lda, size_t ldb
#define QEL_OMATCOPY(T)                                                                       \
  char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, T *b, \
      size_t ldb
#define QEL_OMATCOPY2(T)                                                                \
  char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, \
      size_t stridea, T *b, size_t ldb, size_t strideb
#define QEL_OMATADD(T)                                                                    \
  char ordering, char transa, char transb, size_t rows, size_t cols, T alpha, const T *a, \
      size_t lda, T beta, const T *b, size_t ldb, T *c, size_t ldc
// Batches of equal matrices, with the distances between their first elements.
#define QEL_IMATCOPY_STRIDED(T) QEL_IMATCOPY(T), size_t matrix_stride, size_t batch_size
#define QEL_OMATCOPY_STRIDED(T)                                                         \
  char ordering, char trans, size_t rows, size_t cols, T alpha, const T *a, size_t lda, \
      size_t matrix_stride_a, T *b, size_t ldb, size_t matrix_stride_b, size_t batch_size
#define QEL_OMATADD_STRIDED(T)                                                                    \
  char ordering, char transa, char transb, size_t rows, size_t cols, T alpha, const T *a,         \
      size_t lda, size_t matrix_stride_a, T beta, const T *b, size_t ldb, size_t matrix_stride_b, \
      T *c, size_t ldc, size_t matrix_stride_c, size_t batch_size
// Batches in groups: one entry per group in each array, but one pointer per matrix.
#define QEL_IMATCOPY_GROUPS(T)                                                              \
  char ordering, const char *trans, const size_t *rows, const size_t *cols, const T *alpha, \
      T *const *ab, const size_t *lda, const size_t *ldb, size_t group_count,               \
      const size_t *group_size
#define QEL_OMATCOPY_GROUPS(T)                                                                  \
  char ordering, const char *trans, const size_t *rows, const size_t *cols, const T *alpha,     \
      const T *const *a, const size_t *lda, T *const *b, const size_t *ldb, size_t group_count, \
      const size_t *group_size

#define QEL_TRANS(p, T)                                                                            \
  /* b = alpha * op(a), for a of rows by cols */                                                   \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy, QEL_OMATCOPY(T))                     \
  /* with a distance between the elements of a line; _seq stays on the calling thread */           \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy2, QEL_OMATCOPY2(T))                   \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy2_seq, QEL_OMATCOPY2(T))               \
  /* ab = alpha * op(ab), which gets the leading dimension ldb */                                  \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy, QEL_IMATCOPY(T))                     \
  /* c = alpha * op(a) + beta * op(b), for c of rows by cols; c may be a, b or both */             \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd, QEL_OMATADD(T))                       \
  /* here c may be a or b only where that is not transposed and has the leading dimension ldc */   \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd_seq, QEL_OMATADD(T))                   \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy_batch_strided,                        \
                      QEL_IMATCOPY_STRIDED(T))                                                     \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy_batch_strided,                        \
                      QEL_OMATCOPY_STRIDED(T))                                                     \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatadd_batch_strided, QEL_OMATADD_STRIDED(T)) \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##imatcopy_batch, QEL_IMATCOPY_GROUPS(T))        \
  QEL_KERNEL_FUNCTION(void, qel_trans_avx2_qel_##p##omatcopy_batch, QEL_OMATCOPY_GROUPS(T))
QEL_FOR_SDCZ(QEL_TRANS)
#undef QEL_TRANS
