// Batches. One matrix is done here; the core library shares more of them among threads.

#include "core_api/trans.hpp"
#include "kernel_api/trans.hpp"

using namespace qel;

// Batched copies and additions choose between the unbatched routine and the core library by the
// size of the batch. With batch_size 1 the matrix goes straight to the unbatched function of the
// same type, which may still share a large matrix among threads; the distances between matrices
// play no part then. With 2 or more the whole argument list, distances included, goes to the _par
// routine, and with 0 nothing is touched. The group forms take no such shortcut: a single group of
// one matrix is handed over as well, and group_count 0 does nothing. Letters and dimensions are
// passed on unchecked.
#define BATCH(p, T)                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##imatcopy_batch_strided(QEL_IMATCOPY_STRIDED(T)) {       \
    if (batch_size == 1)                                                                          \
      qel_trans_avx2_qel_##p##imatcopy(ordering, trans, rows, cols, alpha, ab, lda, ldb);         \
    else if (batch_size > 1)                                                                      \
      core::qel_trans_qel_##p##imatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, ab, \
                                                          lda, ldb, matrix_stride, batch_size);   \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatcopy_batch_strided(QEL_OMATCOPY_STRIDED(T)) {       \
    if (batch_size == 1)                                                                          \
      qel_trans_avx2_qel_##p##omatcopy(ordering, trans, rows, cols, alpha, a, lda, b, ldb);       \
    else if (batch_size > 1)                                                                      \
      core::qel_trans_qel_##p##omatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, a,  \
                                                          lda, matrix_stride_a, b, ldb,           \
                                                          matrix_stride_b, batch_size);           \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatadd_batch_strided(QEL_OMATADD_STRIDED(T)) {         \
    if (batch_size == 1)                                                                          \
      qel_trans_avx2_qel_##p##omatadd(ordering, transa, transb, rows, cols, alpha, a, lda, beta,  \
                                      b, ldb, c, ldc);                                            \
    else if (batch_size > 1)                                                                      \
      core::qel_trans_qel_##p##omatadd_batch_strided_par(                                         \
          ordering, transa, transb, rows, cols, alpha, a, lda, matrix_stride_a, beta, b, ldb,     \
          matrix_stride_b, c, ldc, matrix_stride_c, batch_size);                                  \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##imatcopy_batch(QEL_IMATCOPY_GROUPS(T)) {                \
    if (group_count > 0)                                                                          \
      core::qel_trans_qel_##p##imatcopy_batch_par(ordering, trans, rows, cols, alpha, ab, lda,    \
                                                  ldb, group_count, group_size);                  \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatcopy_batch(QEL_OMATCOPY_GROUPS(T)) {                \
    if (group_count > 0)                                                                          \
      core::qel_trans_qel_##p##omatcopy_batch_par(ordering, trans, rows, cols, alpha, a, lda, b,  \
                                                  ldb, group_count, group_size);                  \
  }
// The macro runs once per element type, and p is pasted into the names on both sides, so a type
// needs its unbatched routines here and its _par routines in the core library under the same
// letter. T goes to the parameter lists alone; these have to declare the names that the bodies
// use, such as alpha, ab or matrix_stride, because the bodies pass them on by name.
QEL_FOR_SDCZ(BATCH)
