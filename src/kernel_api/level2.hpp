#pragma once

#include "kernel_api/function.hpp"

#define GEMV(p, T)                                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemv, const char* trans, const int64_t* m, \
                      const int64_t* n, const T* alpha, const T* a, const int64_t* lda,    \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
QEL_FOR_SDCZ(GEMV)
#undef GEMV

// ---- updates of rank 1 and 2; those in a thread see `offset` more rows than columns ----

#define GER(name, T)                                                                              \
  QEL_KERNEL_FUNCTION(void, name, const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy, T* a,                 \
                      const int64_t* lda)
#define REAL_GER(p, T) GER(qel_blas_avx2_x##p##ger, T)
#define COMPLEX_GER(p, T) GER(qel_blas_avx2_x##p##geru, T) GER(qel_blas_avx2_x##p##gerc, T)
QEL_FOR_SD(REAL_GER)
QEL_FOR_CZ(COMPLEX_GER)
#undef GER
#undef REAL_GER
#undef COMPLEX_GER

#define RANK_1(name, T, ...)                                                                     \
  QEL_KERNEL_FUNCTION(void, name, const char* uplo, const int64_t* n, const qel::Real<T>* alpha, \
                      const T* x, const int64_t* incx, T* a,                                     \
                      const int64_t* lda __VA_OPT__(, ) __VA_ARGS__)
#define RANK_2(name, T, ...)                                                                      \
  QEL_KERNEL_FUNCTION(void, name, const char* uplo, const int64_t* n, const T* alpha, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy, T* a,                 \
                      const int64_t* lda __VA_OPT__(, ) __VA_ARGS__)
#define SYMMETRIC(p, T)                                               \
  RANK_1(qel_blas_avx2_x##p##syr, T)                                  \
  RANK_1(qel_blas_avx2_x##p##syr_in_thread, T, const int64_t* offset) \
  RANK_2(qel_blas_avx2_x##p##syr2, T)                                 \
  RANK_2(qel_blas_avx2_x##p##syr2_in_thread, T, const int64_t* offset)
#define HERMITIAN(p, T) RANK_1(qel_blas_avx2_##p##her, T) RANK_2(qel_blas_avx2_##p##her2, T)
QEL_FOR_SD(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)
#undef RANK_1
#undef RANK_2
#undef SYMMETRIC
#undef HERMITIAN
