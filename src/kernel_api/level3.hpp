#pragma once

// Products, updates and solutions with whole matrices; gemm.hpp has the relatives of GEMM.
// Everything goes by address.

#include "kernel_api/function.hpp"

// The second form is C := beta * C.
#define GEMM(p, T)                                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm, const char* transa, const char* transb,   \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,     \
                      const T* a, const int64_t* lda, const T* b, const int64_t* ldb,           \
                      const T* beta, T* c, const int64_t* ldc)                                  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_mscale, const int64_t* m, const int64_t* n, \
                      const T* beta, T* c, const int64_t* ldc)
QEL_FOR_SDCZ(GEMM)
#undef GEMM

// ---- symmetric, Hermitian and triangular operations; the names with _pst do not pack ----

#define SYMM(name, T)                                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* side, const char* uplo,         \
                      const int64_t* m, const int64_t* n, const T* alpha, const T* a,          \
                      const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                      const int64_t* ldc)
#define SYRK(name, T, Scalar)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* uplo, const char* trans,     \
                      const int64_t* n, const int64_t* k, const Scalar* alpha, const T* a, \
                      const int64_t* lda, const Scalar* beta, T* c, const int64_t* ldc)
#define SYR2K(name, T, Scalar)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* uplo, const char* trans,       \
                      const int64_t* n, const int64_t* k, const T* alpha, const T* a,         \
                      const int64_t* lda, const T* b, const int64_t* ldb, const Scalar* beta, \
                      T* c, const int64_t* ldc)
#define TRIANGULAR(name, T)                                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* side, const char* uplo,          \
                      const char* transa, const char* diag, const int64_t* m, const int64_t* n, \
                      const T* alpha, const T* a, const int64_t* lda, T* b, const int64_t* ldb)
#define ALL(p, T)        \
  SYMM(p##symm, T)       \
  SYRK(x##p##syrk, T, T) \
  SYRK(p##syrk_pst, T, T) SYR2K(p##syr2k, T, T) TRIANGULAR(p##trmm, T) TRIANGULAR(p##trsm, T)
#define HERMITIAN(p, T)             \
  SYMM(p##hemm, T)                  \
  SYRK(x##p##herk, T, qel::Real<T>) \
  SYRK(p##herk_pst, T, qel::Real<T>) SYR2K(p##her2k, T, qel::Real<T>)
// SYRK of order 4, and TRMM with a triangle in packed storage.
#define REAL(p, T)                                                                              \
  SYRK(p##syrk_4k, T, T)                                                                        \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##ptrmm, const char* side, const char* uplo,      \
                      const char* transa, const char* diag, const int64_t* m, const int64_t* n, \
                      const T* alpha, const T* ap, T* b, const int64_t* ldb)
QEL_FOR_SDCZ(ALL)
QEL_FOR_CZ(HERMITIAN)
QEL_FOR_SD(REAL)
#undef SYMM
#undef SYRK
#undef SYR2K
#undef TRIANGULAR
#undef ALL
#undef HERMITIAN
#undef REAL
