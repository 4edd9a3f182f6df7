#pragma once

// Matrix copies on several threads. Each call returns when the whole operation is complete, and
// reads its letters as the kernel library's routine of the same name does.

#include "core_api/function.hpp"

namespace qel {

// Transposes the share of one thread in the whole blocks of a square matrix.
template <class T>
using SquareWorker = void (*)(size_t n, T* ab, size_t lda, int32_t thread, int32_t threads);

}  // namespace qel

// The square transposition answers 0 when it left the matrix as it was.
#define TRANS(p, T)                                                                                \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy2_par, char ordering, char trans,             \
                    size_t rows, size_t cols, T alpha, const T* a, size_t lda, size_t stridea,     \
                    T* b, size_t ldb, size_t strideb)                                              \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatadd_par, char ordering, char transa, char transb, \
                    size_t rows, size_t cols, T alpha, const T* a, size_t lda, T beta, const T* b, \
                    size_t ldb, T* c, size_t ldc)                                                  \
  QEL_CORE_FUNCTION(int32_t, qel_trans_qel_##p##imatcopy_square_t_par, size_t n, T* ab,            \
                    size_t lda, qel::SquareWorker<T> worker)                                       \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##imatcopy_batch_strided_par, char ordering,            \
                    char trans, size_t rows, size_t cols, T alpha, T* ab, size_t lda, size_t ldb,  \
                    size_t matrix_stride, size_t batch_size)                                       \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy_batch_strided_par, char ordering,            \
                    char trans, size_t rows, size_t cols, T alpha, const T* a, size_t lda,         \
                    size_t matrix_stride_a, T* b, size_t ldb, size_t matrix_stride_b,              \
                    size_t batch_size)                                                             \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatadd_batch_strided_par, char ordering,             \
                    char transa, char transb, size_t rows, size_t cols, T alpha, const T* a,       \
                    size_t lda, size_t matrix_stride_a, T beta, const T* b, size_t ldb,            \
                    size_t matrix_stride_b, T* c, size_t ldc, size_t matrix_stride_c,              \
                    size_t batch_size)                                                             \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##imatcopy_batch_par, char ordering, const char* trans, \
                    const size_t* rows, const size_t* cols, const T* alpha, T* const* ab,          \
                    const size_t* lda, const size_t* ldb, size_t group_count,                      \
                    const size_t* group_size)                                                      \
  QEL_CORE_FUNCTION(void, qel_trans_qel_##p##omatcopy_batch_par, char ordering, const char* trans, \
                    const size_t* rows, const size_t* cols, const T* alpha, const T* const* a,     \
                    const size_t* lda, T* const* b, const size_t* ldb, size_t group_count,         \
                    const size_t* group_size)
QEL_FOR_SDCZ(TRANS)
#undef TRANS
