#pragma once

// What the reduction of a symmetric or Hermitian matrix to tridiagonal form does to a panel: the
// last columns of an upper triangle, the first ones of a lower triangle. The arguments are those of
// the BLAS routine of the same name with the width of the panel behind the order, or behind the
// rank. Strides and options are not read, and may be null: vectors lie side by side.

#include "kernel_api/function.hpp"

// y := alpha * S * x + beta * y, where S has the rows and columns of the panel and zeros elsewhere.
#define QEL_MULTIPLY(p, T, name)                                                                   \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##name##_nb, const char* uplo, const int64_t* n, \
                      const int64_t* width, const T* alpha, const T* a, const int64_t* lda,        \
                      const T* x, const int64_t* incx, const T* beta, T* y)
// A := alpha * x * y' + conj(alpha) * y * x' + A in the panel.
#define QEL_RANK_2(p, T, name)                                                                     \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##name##_nb, const char* uplo, const int64_t* n, \
                      const int64_t* width, const T* alpha, const T* x, const int64_t* incx,       \
                      const T* y, const int64_t* incy, T* a, const int64_t* lda)
// C := C - A * B' - B * A' in the panel, with k columns in A and B.
#define QEL_RANK_2K(p, T, name)                                                                    \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##name##_nb, const char* uplo,                   \
                      const char* trans, const int64_t* n, const int64_t* k, const int64_t* width, \
                      const T* alpha, const T* a, const int64_t* lda, const T* b,                  \
                      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc)
#define QEL_SYMMETRIC(p, T) QEL_MULTIPLY(p, T, symv) QEL_RANK_2(p, T, syr2) QEL_RANK_2K(p, T, syr2k)
#define QEL_HERMITIAN(p, T) QEL_MULTIPLY(p, T, hemv) QEL_RANK_2(p, T, her2) QEL_RANK_2K(p, T, her2k)
QEL_FOR_SD(QEL_SYMMETRIC)
QEL_FOR_CZ(QEL_HERMITIAN)
#undef QEL_MULTIPLY
#undef QEL_RANK_2
#undef QEL_RANK_2K
#undef QEL_SYMMETRIC
#undef QEL_HERMITIAN
