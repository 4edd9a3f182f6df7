#pragma once

// A matrix and vectors: products, solutions and updates. Band and packed matrices are in
// level2_band.hpp. Everything goes by address.

#include "kernel_api/function.hpp"

// ---- products and solutions ----

#define QEL_GENERAL(p, A, T)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemv, const char* trans, const int64_t* m, \
                      const int64_t* n, const T* alpha, const A* a, const int64_t* lda,   \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
QEL_GENERAL(xs, float, float)
QEL_GENERAL(xd, double, double)
QEL_GENERAL(xc, ComplexFloat, ComplexFloat)
QEL_GENERAL(xz, ComplexDouble, ComplexDouble)
QEL_GENERAL(sc, float, ComplexFloat)
QEL_GENERAL(dz, double, ComplexDouble)
#undef QEL_GENERAL

// y1 := alpha * A * x1 + beta * y1 and y2 := alpha * A' * x2 + beta * y2, conjugated if complex.
#define QEL_TWO_PRODUCTS(name, T)                                                             \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const int64_t* m, const int64_t* n,         \
                      const T* alpha, const T* a, const int64_t* lda, const T* x1,            \
                      const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, \
                      T* y1, const int64_t* incy1, T* y2, const int64_t* incy2)
QEL_TWO_PRODUCTS(sgem2vu, float)
QEL_TWO_PRODUCTS(dgem2vu, double)
QEL_TWO_PRODUCTS(cgem2vc, ComplexFloat)
QEL_TWO_PRODUCTS(zgem2vc, ComplexDouble)
#undef QEL_TWO_PRODUCTS

#define QEL_SYMMETRIC(name, T)                                                        \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const T* alpha, const T* a, const int64_t* lda, const T* x,     \
                      const int64_t* incx, const T* beta, T* y, const int64_t* incy)
QEL_SYMMETRIC(xssymv, float)
QEL_SYMMETRIC(xdsymv, double)
QEL_SYMMETRIC(chemv, ComplexFloat)
QEL_SYMMETRIC(zhemv, ComplexDouble)
#undef QEL_SYMMETRIC

// One thread's part of SYMV: the columns `first` to `last`, counted from 1, on contiguous vectors.
// It adds to the rows of y up to `last` (upper) or from `first` on (lower), or sets them if
// `overwrite` is not 0.
#define QEL_SYMMETRIC_PART(p, T)                                                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##symv_kernel, const char* uplo, const int64_t* n, \
                      const int64_t* first, const int64_t* last, const T* alpha, const T* a,     \
                      const int64_t* lda, const T* x, const int64_t* overwrite, T* y)
QEL_FOR_SD(QEL_SYMMETRIC_PART)
#undef QEL_SYMMETRIC_PART

// The in_thread form computes k of the n elements, the first ones if op(A) is upper, else the last.
// x begins with these, a with their rows of op(A); xs is a contiguous copy of all n.
#define QEL_TRIANGULAR(p, T)                                                                    \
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
QEL_FOR_SDCZ(QEL_TRIANGULAR)
#undef QEL_TRIANGULAR

// ---- updates of rank 1 and 2; those in a thread see `offset` more rows than columns ----

#define QEL_GER(name, T)                                                                          \
  QEL_KERNEL_FUNCTION(void, name, const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy, T* a,                 \
                      const int64_t* lda)
#define QEL_REAL_GER(p, T) QEL_GER(qel_blas_avx2_x##p##ger, T)
#define QEL_COMPLEX_GER(p, T) \
  QEL_GER(qel_blas_avx2_x##p##geru, T) QEL_GER(qel_blas_avx2_x##p##gerc, T)
QEL_FOR_SD(QEL_REAL_GER)
QEL_FOR_CZ(QEL_COMPLEX_GER)
#undef QEL_GER
#undef QEL_REAL_GER
#undef QEL_COMPLEX_GER

#define QEL_RANK_1(name, T, ...)                                                                 \
  QEL_KERNEL_FUNCTION(void, name, const char* uplo, const int64_t* n, const qel::Real<T>* alpha, \
                      const T* x, const int64_t* incx, T* a,                                     \
                      const int64_t* lda __VA_OPT__(, ) __VA_ARGS__)
#define QEL_RANK_2(name, T, ...)                                                                  \
  QEL_KERNEL_FUNCTION(void, name, const char* uplo, const int64_t* n, const T* alpha, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy, T* a,                 \
                      const int64_t* lda __VA_OPT__(, ) __VA_ARGS__)
#define QEL_SYMMETRIC(p, T)                                               \
  QEL_RANK_1(qel_blas_avx2_x##p##syr, T)                                  \
  QEL_RANK_1(qel_blas_avx2_x##p##syr_in_thread, T, const int64_t* offset) \
  QEL_RANK_2(qel_blas_avx2_x##p##syr2, T)                                 \
  QEL_RANK_2(qel_blas_avx2_x##p##syr2_in_thread, T, const int64_t* offset)
#define QEL_HERMITIAN(p, T) \
  QEL_RANK_1(qel_blas_avx2_##p##her, T) QEL_RANK_2(qel_blas_avx2_##p##her2, T)
QEL_FOR_SD(QEL_SYMMETRIC)
QEL_FOR_CZ(QEL_HERMITIAN)
#undef QEL_RANK_1
#undef QEL_RANK_2
#undef QEL_SYMMETRIC
#undef QEL_HERMITIAN
