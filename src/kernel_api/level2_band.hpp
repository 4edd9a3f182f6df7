/*
 * Declares the matrix-vector kernels that store only part of a matrix: the diagonals of a band, or
 * one triangle packed without gaps. The first macros each fix one argument list, and the grouping
 * macros after them apply these lists to the routine names of a family. Symmetric names go to the
 * real types and Hermitian names to the complex ones, while general band products and triangular
 * routines exist for all four.
 */
#pragma once

// Products, solutions and updates with vectors for matrices in band and packed storage. Everything
// goes by address.

#include "kernel_api/function.hpp"

// A(i,j) is kept in row ku + 1 + i - j of column j, so lda must be at least kl + ku + 1. With kl =
// 1 and ku = 2 that is 4, and A(3,2) is in row 4.
#define QEL_GBMV(p, T)                                                                        \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gbmv, const char* trans, const int64_t* m,     \
                      const int64_t* n, const int64_t* kl, const int64_t* ku, const T* alpha, \
                      const T* a, const int64_t* lda, const T* x, const int64_t* incx,        \
                      const T* beta, T* y, const int64_t* incy)
#define QEL_BAND_MV(name, T)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n,   \
                      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)
// Packed storage has no lda: ap holds n * (n + 1) / 2 elements, 10 for n = 4.
#define QEL_PACKED_MV(name, T)                                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n,              \
                      const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, \
                      T* y, const int64_t* incy)
// Real<T> keeps alpha real for hpr, as a Hermitian result needs; for spr it is T itself.
#define QEL_PACKED_RANK1(name, T)                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const qel::Real<T>* alpha, const T* x, const int64_t* incx, T* ap)
#define QEL_PACKED_RANK2(name, T)                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const int64_t* n, \
                      const T* alpha, const T* x, const int64_t* incx, const T* y,    \
                      const int64_t* incy, T* ap)
// Products and solutions share this list, and both overwrite x with the result.
#define QEL_BAND_TRIANGLE(name, T)                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans,  \
                      const char* diag, const int64_t* n, const int64_t* k, const T* a, \
                      const int64_t* lda, T* x, const int64_t* incx)
#define QEL_PACKED_TRIANGULAR(name, T)                                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans, \
                      const char* diag, const int64_t* n, const T* ap, T* x, const int64_t* incx)

#define QEL_SYMMETRIC(p, T)   \
  QEL_BAND_MV(p##sbmv, T)     \
  QEL_PACKED_MV(p##spmv, T)   \
  QEL_PACKED_RANK1(p##spr, T) \
  QEL_PACKED_RANK2(p##spr2, T)
#define QEL_HERMITIAN(p, T)   \
  QEL_BAND_MV(p##hbmv, T)     \
  QEL_PACKED_MV(p##hpmv, T)   \
  QEL_PACKED_RANK1(p##hpr, T) \
  QEL_PACKED_RANK2(p##hpr2, T)
#define QEL_TRIANGULAR(p, T)        \
  QEL_BAND_TRIANGLE(p##tbmv, T)     \
  QEL_BAND_TRIANGLE(p##tbsv, T)     \
  QEL_PACKED_TRIANGULAR(p##tpmv, T) \
  QEL_PACKED_TRIANGULAR(p##tpsv, T)
// The neighbouring headers define macros such as QEL_SYMMETRIC and QEL_TRIANGULAR with other
// bodies, so the #undef lines must follow these expansions.
QEL_FOR_SDCZ(QEL_GBMV)
QEL_FOR_SD(QEL_SYMMETRIC)
QEL_FOR_CZ(QEL_HERMITIAN)
QEL_FOR_SDCZ(QEL_TRIANGULAR)
#undef QEL_GBMV
#undef QEL_BAND_MV
#undef QEL_PACKED_MV
#undef QEL_PACKED_RANK1
#undef QEL_PACKED_RANK2
#undef QEL_BAND_TRIANGLE
#undef QEL_PACKED_TRIANGULAR
#undef QEL_SYMMETRIC
#undef QEL_HERMITIAN
#undef QEL_TRIANGULAR
