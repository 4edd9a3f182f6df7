#pragma once

#include "kernel_api/function.hpp"

#define GEMV(p, T)                                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemv, const char* trans, const int64_t* m, \
                      const int64_t* n, const T* alpha, const T* a, const int64_t* lda,    \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
QEL_FOR_SDCZ(GEMV)
#undef GEMV
