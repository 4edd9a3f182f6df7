#pragma once

// Matrix copies on several threads. Each call returns when the whole operation is complete, and
// reads its letters as the kernel library's routine of the same name does.

#include "core_api/function.hpp"
#include "kernel_api/trans.hpp"

namespace qel {

// Transposes the share of one thread in the whole blocks of a square matrix.
template <class T>
using SquareWorker = void (*)(size_t n, T* ab, size_t lda, int32_t thread, int32_t threads);

}  // namespace qel

// The square transposition answers 0 when it left the matrix as it was.
#define QEL_TRANS(p, T)                                                                           \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy2_par, QEL_OMATCOPY2(T))                     \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatadd_par, QEL_OMATADD(T))                         \
  QEL_CORE_FUNCTION(int32_t, qel_trans_qel_##p##imatcopy_square_t_par, size_t n, T* ab,           \
                    size_t lda, qel::SquareWorker<T> worker)                                      \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##imatcopy_batch_strided_par, QEL_IMATCOPY_STRIDED(T)) \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy_batch_strided_par, QEL_OMATCOPY_STRIDED(T)) \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatadd_batch_strided_par, QEL_OMATADD_STRIDED(T))   \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##imatcopy_batch_par, QEL_IMATCOPY_GROUPS(T))          \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy_batch_par, QEL_OMATCOPY_GROUPS(T))
QEL_FOR_SDCZ(QEL_TRANS)
#undef QEL_TRANS
