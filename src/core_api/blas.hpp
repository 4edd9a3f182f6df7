/*
 * Declares matrix, vector and dot-product routines by expanding one parameter list per routine
 * shape over element types, so that the types cannot drift apart. Matrix products and rank-one
 * updates come with 64-bit sizes alone, while axpy and the dot products come in both widths from
 * one macro with the integer type as a parameter. Real dot products return their value; the
 * complex ones write it through a leading result pointer. The helper macros are undefined after
 * use, which leaves just the functions to includers.
 */
#pragma once

// The core library's full BLAS, for sub-steps. Everything goes by address; the lp64 forms take
// 32-bit sizes.

#include "core_api/function.hpp"

// For gemm, m and n are the sizes of C and k is the inner size that op(A) and op(B) share. For
// gemv, m and n describe A as stored, not op(A): with m = 3, n = 2 and a transposed A, x has 3
// elements and y has 2.
#define QEL_GEMM_GEMV(p, T)                                                                        \
  QEL_CORE_FUNCTION(void, qel_blas_##p##gemm, const char* transa, const char* transb,              \
                    const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,          \
                    const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
                    T* c, const int64_t* ldc)                                                      \
  QEL_CORE_FUNCTION(void, qel_blas_##p##gemv, const char* trans, const int64_t* m,                 \
                    const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x,  \
                    const int64_t* incx, const T* beta, T* y, const int64_t* incy)
// The prefix is pasted into the name that is looked up, so p = d declares qel_blas_dgemm and
// qel_blas_dgemv.
QEL_FOR_SDCZ(QEL_GEMM_GEMV)
#undef QEL_GEMM_GEMV

// A := A + alpha * x * y' and, with complex elements, conj(y)'.
#define QEL_GER(name, T)                                                                        \
  QEL_CORE_FUNCTION(void, name, const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                    const int64_t* incx, const T* y, const int64_t* incy, T* a,                 \
                    const int64_t* lda)
QEL_GER(qel_blas_dger, double)
QEL_GER(qel_blas_cgerc, ComplexFloat)
#undef QEL_GER

#define QEL_AXPY(name, T, Int)                                                                   \
  QEL_CORE_FUNCTION(void, name, const Int* n, const T* alpha, const T* x, const Int* incx, T* y, \
                    const Int* incy)
#define QEL_DOT(name, T, Int) \
  QEL_CORE_FUNCTION(T, name, const Int* n, const T* x, const Int* incx, const T* y, const Int* incy)
#define QEL_DOTU(name, T, Int)                                                                    \
  QEL_CORE_FUNCTION(void, name, T* result, const Int* n, const T* x, const Int* incx, const T* y, \
                    const Int* incy)
#define QEL_BOTH_WIDTHS_AXPY(p, T) \
  QEL_AXPY(qel_blas_##p##axpy, T, int64_t) QEL_AXPY(qel_blas_lp64_##p##axpy, T, int32_t)
#define QEL_BOTH_WIDTHS_DOT(p, T) \
  QEL_DOT(qel_blas_##p##dot, T, int64_t) QEL_DOT(qel_blas_lp64_##p##dot, T, int32_t)
#define QEL_BOTH_WIDTHS_DOTU(p, T) \
  QEL_DOTU(qel_blas_##p##dotu, T, int64_t) QEL_DOTU(qel_blas_lp64_##p##dotu, T, int32_t)
QEL_FOR_SDCZ(QEL_BOTH_WIDTHS_AXPY)
QEL_FOR_SD(QEL_BOTH_WIDTHS_DOT)
QEL_FOR_CZ(QEL_BOTH_WIDTHS_DOTU)
#undef QEL_AXPY
#undef QEL_DOT
#undef QEL_DOTU
#undef QEL_BOTH_WIDTHS_AXPY
#undef QEL_BOTH_WIDTHS_DOT
#undef QEL_BOTH_WIDTHS_DOTU
