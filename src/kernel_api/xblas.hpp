#pragma once

// Matrix-vector products whose sums are kept in a precision of the caller's choice: `prec` is 211
// for single, 212 for double and 214 for twice double, which makes NaN of infinities. The forms
// with a 2 take x as the sum of two vectors. Everything goes by address; matrices are column-major.
// All but gemv may read y even where beta is 0: it has to be set.
//
// trans is 111 for A, 112 for its transpose, 113 for the conjugate transpose; uplo is 121 for the
// upper triangle, 122 for the lower one. Messages count a storage order in front of the arguments.

#include "kernel_api/function.hpp"

#define QEL_XBLAS_X(T) const T* x
#define QEL_XBLAS_X2(T) const T *head_x, const T *tail_x
#define QEL_XBLAS_REST(T, X)                                                                      \
  const T *alpha, const T *a, const int64_t *lda, X(T), const int64_t *incx, const T *beta, T *y, \
      const int64_t *incy, const int32_t *prec
#define QEL_XBLAS_GEMV(T, X) \
  const int32_t *trans, const int64_t *m, const int64_t *n, QEL_XBLAS_REST(T, X)
#define QEL_XBLAS_GBMV(T, X)                                                                      \
  const int32_t *trans, const int64_t *m, const int64_t *n, const int64_t *kl, const int64_t *ku, \
      QEL_XBLAS_REST(T, X)
#define QEL_XBLAS_SYMV(T, X) const int32_t *uplo, const int64_t *n, QEL_XBLAS_REST(T, X)

#define QEL_XBLAS_ROUTINE(p, T, name, ARGUMENTS)                                          \
  QEL_KERNEL_FUNCTION(void, qel_xblas_avx2_blas_##p##name##_x, ARGUMENTS(T, QEL_XBLAS_X)) \
  QEL_KERNEL_FUNCTION(void, qel_xblas_avx2_blas_##p##name##2_x, ARGUMENTS(T, QEL_XBLAS_X2))
#define QEL_ALL(p, T)                           \
  QEL_XBLAS_ROUTINE(p, T, gemv, QEL_XBLAS_GEMV) \
  QEL_XBLAS_ROUTINE(p, T, gbmv, QEL_XBLAS_GBMV) \
  QEL_XBLAS_ROUTINE(p, T, symv, QEL_XBLAS_SYMV)
#define QEL_HEMV(p, T) QEL_XBLAS_ROUTINE(p, T, hemv, QEL_XBLAS_SYMV)
QEL_FOR_SDCZ(QEL_ALL)
QEL_FOR_CZ(QEL_HEMV)
#undef QEL_XBLAS_ROUTINE
#undef QEL_ALL
#undef QEL_HEMV
