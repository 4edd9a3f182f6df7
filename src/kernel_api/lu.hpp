#pragma once

// LU factorisations, solutions and inverses from them, in the argument order of the LAPACK
// routines: made for small matrices, but right for any. Everything goes by address; matrices are
// column-major, pivot indices count from 1. info is to be 0 before a call: not every one writes it.

#include "kernel_api/function.hpp"

#define QEL_LU(p, T)                                                                            \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrf_small, const int64_t* m,              \
                      const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info) \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrfnp_small, const int64_t* m,            \
                      const int64_t* n, T* a, const int64_t* lda, int64_t* info)                \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getc2, const int64_t* n, T* a,              \
                      const int64_t* lda, int64_t* ipiv, int64_t* jpiv, int64_t* info)          \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrs_small, const char* trans,             \
                      const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,    \
                      const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info)             \
  /* lwork = -1 asks for the size of work, which is answered in work[0] */                      \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getri_small, const int64_t* n, T* a,        \
                      const int64_t* lda, const int64_t* ipiv, T* work, const int64_t* lwork,   \
                      int64_t* info)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrinp_small, const int64_t* n, T* a,      \
                      const int64_t* lda, T* work, const int64_t* lwork, int64_t* info)
QEL_FOR_SDCZ(QEL_LU)
#undef QEL_LU
