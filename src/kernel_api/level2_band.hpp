#pragma once

// Products, solutions and updates with vectors for matrices in band and packed storage. Everything
// goes by address.

#include "kernel_api/function.hpp"

#define GBMV(p, T)                                                                            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gbmv, const char* trans, const int64_t* m,     \
                      const int64_t* n, const int64_t* kl, const int64_t* ku, const T* alpha, \
                      const T* a, const int64_t* lda, const T* x, const int64_t* incx,        \
                      const T* beta, T* y, const int64_t* incy)
#define BAND_MV(name, T)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n,   \
                      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
#define PACKED_MV(name, T)                                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n,              \
                      const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, \
                      T* y, const int64_t* incy)
#define PACKED_RANK1(name, T)                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const qel::Real<T>* alpha, const T* x, const int64_t* incx, T* ap)
#define PACKED_RANK2(name, T)                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const T* alpha, const T* x, const int64_t* incx, const T* y,    \
                      const int64_t* incy, T* ap)
#define BAND_TRIANGLE(name, T)                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans,  \
                      const char* diag, const int64_t* n, const int64_t* k, const T* a, \
                      const int64_t* lda, T* x, const int64_t* incx)
#define PACKED_TRIANGLE(name, T)                                                       \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans, \
                      const char* diag, const int64_t* n, const T* ap, T* x, const int64_t* incx)

#define SYMMETRIC(p, T)   \
  BAND_MV(p##sbmv, T)     \
  PACKED_MV(p##spmv, T)   \
  PACKED_RANK1(p##spr, T) \
  PACKED_RANK2(p##spr2, T)
#define HERMITIAN(p, T)   \
  BAND_MV(p##hbmv, T)     \
  PACKED_MV(p##hpmv, T)   \
  PACKED_RANK1(p##hpr, T) \
  PACKED_RANK2(p##hpr2, T)
#define TRIANGULAR(p, T)      \
  BAND_TRIANGLE(p##tbmv, T)   \
  BAND_TRIANGLE(p##tbsv, T)   \
  PACKED_TRIANGLE(p##tpmv, T) \
  PACKED_TRIANGLE(p##tpsv, T)
QEL_FOR_SDCZ(GBMV)
QEL_FOR_SD(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)
QEL_FOR_SDCZ(TRIANGULAR)
#undef GBMV
#undef BAND_MV
#undef PACKED_MV
#undef PACKED_RANK1
#undef PACKED_RANK2
#undef BAND_TRIANGLE
#undef PACKED_TRIANGLE
#undef SYMMETRIC
#undef HERMITIAN
#undef TRIANGULAR
