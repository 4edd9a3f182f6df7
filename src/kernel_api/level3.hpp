/*
 * Declares the kernels in which all operands are matrices: general, symmetric, Hermitian and
 * triangular products, rank-k and rank-2k updates, and triangular solutions. Macros for argument
 * lists take a routine name and its types, and grouping macros hand them out to all four types,
 * the complex ones or the real ones. A separate Scalar type lets herk take alpha and beta as real
 * numbers and her2k only beta. The list for SYRK leaves the x in a name to its user, because the
 * _pst and _4k names go without it. Triangular routines have no C: they overwrite B.
 */
#pragma once

// Products, updates and solutions with whole matrices; gemm.hpp has the relatives of GEMM.
// Everything goes by address.

#include "kernel_api/function.hpp"

// The second form is C := beta * C.
#define QEL_GEMM(p, T)                                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm, const char* transa, const char* transb,   \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,     \
                      const T* a, const int64_t* lda, const T* b, const int64_t* ldb,           \
                      const T* beta, T* c, const int64_t* ldc)                                  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_mscale, const int64_t* m, const int64_t* n, \
                      const T* beta, T* c, const int64_t* ldc)
// The leading dimensions belong to the matrices as stored, not to op(A) and op(B). For m = 2, n =
// 3 and k = 4 without transposition, A is 2 by 4, B is 4 by 3 and C is 2 by 3, so lda, ldb and ldc
// must be at least 2, 4 and 2. If A is transposed it is stored as 4 by 2, and lda must be at least
// 4. The mscale form needs only the shape of C.
QEL_FOR_SDCZ(QEL_GEMM)
#undef QEL_GEMM

// ---- symmetric, Hermitian and triangular operations; the names with _pst do not pack ----

#define QEL_SYMM(name, T)                                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* side, const char* uplo,         \
                      const int64_t* m, const int64_t* n, const T* alpha, const T* a,          \
                      const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                      const int64_t* ldc)
#define QEL_SYRK(name, T, Scalar)                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans,     \
                      const int64_t* n, const int64_t* k, const Scalar* alpha, const T* a, \
                      const int64_t* lda, const Scalar* beta, T* c, const int64_t* ldc)
#define QEL_SYR2K(name, T, Scalar)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* uplo, const char* trans,       \
                      const int64_t* n, const int64_t* k, const T* alpha, const T* a,         \
                      const int64_t* lda, const T* b, const int64_t* ldb, const Scalar* beta, \
                      T* c, const int64_t* ldc)
#define QEL_TRIANGULAR(name, T)                                                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* side, const char* uplo,          \
                      const char* transa, const char* diag, const int64_t* m, const int64_t* n, \
                      const T* alpha, const T* a, const int64_t* lda, T* b, const int64_t* ldb)
#define QEL_ALL(p, T)         \
  QEL_SYMM(p##symm, T)        \
  QEL_SYRK(x##p##syrk, T, T)  \
  QEL_SYRK(p##syrk_pst, T, T) \
  QEL_SYR2K(p##syr2k, T, T) QEL_TRIANGULAR(p##trmm, T) QEL_TRIANGULAR(p##trsm, T)
#define QEL_HERMITIAN(p, T)             \
  QEL_SYMM(p##hemm, T)                  \
  QEL_SYRK(x##p##herk, T, qel::Real<T>) \
  QEL_SYRK(p##herk_pst, T, qel::Real<T>) QEL_SYR2K(p##her2k, T, qel::Real<T>)
// SYRK of order 4, and TRMM with a triangle in packed storage.
#define QEL_REAL(p, T)                                                                          \
  QEL_SYRK(p##syrk_4k, T, T)                                                                    \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##ptrmm, const char* side, const char* uplo,      \
                      const char* transa, const char* diag, const int64_t* m, const int64_t* n, \
                      const T* alpha, const T* ap, T* b, const int64_t* ldb)
QEL_FOR_SDCZ(QEL_ALL)
QEL_FOR_CZ(QEL_HERMITIAN)
QEL_FOR_SD(QEL_REAL)
#undef QEL_SYMM
#undef QEL_SYRK
#undef QEL_SYR2K
#undef QEL_TRIANGULAR
#undef QEL_ALL
#undef QEL_HERMITIAN
#undef QEL_REAL
