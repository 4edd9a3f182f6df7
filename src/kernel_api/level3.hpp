#pragma once

#include "kernel_api/function.hpp"

#define GEMM(p, T)                                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm, const char* transa, const char* transb,   \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,     \
                      const T* a, const int64_t* lda, const T* b, const int64_t* ldb,           \
                      const T* beta, T* c, const int64_t* ldc)                                  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_mscale, const int64_t* m, const int64_t* n, \
                      const T* beta, T* c, const int64_t* ldc)
QEL_FOR_SDCZ(GEMM)
#undef GEMM
