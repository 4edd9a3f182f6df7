#pragma once

#include "kernel_api/function.hpp"

#define AXPY(p, T)                                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##axpy, const int64_t* n, const T* alpha, \
                      const T* x, const int64_t* incx, T* y, const int64_t* incy)
#define DOT(p, T)                                                               \
  QEL_KERNEL_FUNCTION(T, qel_blas_avx2_x##p##dot, const int64_t* n, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy)
#define DOTU(p, T)                                                                             \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##dotu, T* result, const int64_t* n, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy)
QEL_FOR_SDCZ(AXPY)
QEL_FOR_SD(DOT)
QEL_FOR_CZ(DOTU)
#undef AXPY
#undef DOT
#undef DOTU
