#pragma once

// A matrix and vectors: products, solutions and updates. Band and packed matrices are in
// level2_band.hpp. Everything goes by address.

#include "kernel_api/function.hpp"

// ---- products and solutions ----

#define GENERAL(p, A, T)                                                                  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemv, const char* trans, const int64_t* m, \
                      const int64_t* n, const T* alpha, const A* a, const int64_t* lda,   \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
GENERAL(xs, float, float)
GENERAL(xd, double, double)
GENERAL(xc, ComplexFloat, ComplexFloat)
GENERAL(xz, ComplexDouble, ComplexDouble)
GENERAL(sc, float, ComplexFloat)
GENERAL(dz, double, ComplexDouble)
#undef GENERAL

// y1 := alpha * A * x1 + beta * y1 and y2 := alpha * A' * x2 + beta * y2, conjugated if complex.
#define TWO_PRODUCTS(name, T)                                                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const int64_t* m, const int64_t* n,         \
                      const T* alpha, const T* a, const int64_t* lda, const T* x1,            \
                      const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, \
                      T* y1, const int64_t* incy1, T* y2, const int64_t* incy2)
TWO_PRODUCTS(sgem2vu, float)
TWO_PRODUCTS(dgem2vu, double)
TWO_PRODUCTS(cgem2vc, ComplexFloat)
TWO_PRODUCTS(zgem2vc, ComplexDouble)
#undef TWO_PRODUCTS

#define SYMMETRIC(name, T)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const T* alpha, const T* a, const int64_t* lda, const T* x,     \
                      const int64_t* incx, const T* beta, T* y, const int64_t* incy)
SYMMETRIC(xssymv, float)
SYMMETRIC(xdsymv, double)
SYMMETRIC(chemv, ComplexFloat)
SYMMETRIC(zhemv, ComplexDouble)
#undef SYMMETRIC

// One thread's part of SYMV: the columns `first` to `last`, counted from 1, on contiguous vectors.
// It adds to the rows of y up to `last` (upper) or from `first` on (lower), or sets them if
// `overwrite` is not 0.
#define SYMMETRIC_PART(p, T)                                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##symv_kernel, const char* uplo, const int64_t* n, \
                      const int64_t* first, const int64_t* last, const T* alpha, const T* a,     \
                      const int64_t* lda, const T* x, const int64_t* overwrite, T* y)
QEL_FOR_SD(SYMMETRIC_PART)
#undef SYMMETRIC_PART

// The in_thread form computes k of the n elements, the first ones if op(A) is upper, else the last.
// x begins with these, a with their rows of op(A); xs is a contiguous copy of all n.
#define TRIANGULAR(p, T)                                                                        \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##trmv, const char* uplo, const char* trans,      \
                      const char* diag, const int64_t* n, const T* a, const int64_t* lda, T* x, \
                      const int64_t* incx)                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##trmv_in_thread, const char* uplo,               \
                      const char* trans, const char* diag, const int64_t* n, const T* a,        \
                      const int64_t* lda, T* x, const int64_t* incx, const int64_t* k,          \
                      const T* xs)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##trsv, const char* uplo, const char* trans,      \
                      const char* diag, const int64_t* n, const T* a, const int64_t* lda, T* x, \
                      const int64_t* incx)
QEL_FOR_SDCZ(TRIANGULAR)
#undef TRIANGULAR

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
