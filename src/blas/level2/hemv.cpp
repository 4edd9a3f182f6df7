#include "blas/level2/hemv.hpp"

#include "kernel_api/level2.hpp"

#define HEMV(p, T)                                                                        \
  QEL_EXPORT void qel_blas_avx2_##p##hemv(                                                \
      const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {        \
    if (*n > 0)                                                                           \
      qel::hemv(qel::decode_uplo(*uplo), *n, *alpha, a, *lda, x, *incx, *beta, y, *incy); \
  }
QEL_FOR_CZ(HEMV)
