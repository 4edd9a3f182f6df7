#pragma once

// Generated GEMM kernels (jit_records.hpp): made for one problem, fetched from their handle, and
// called with the three matrices. The last form is GEMM through the cache of such kernels. The core
// library makes no machine code, so they take as long as GEMM; only products of a small matrix with
// a vector are faster.

#include "kernel_api/function.hpp"
#include "kernel_api/jit_records.hpp"

// Creating returns 0, or 2 without memory. The first character of transa may be 'O', 'U' or 'V' for
// 'N', 'T' or 'C' with row-major matrices; the second form has the layout, 'C' or 'R', apart.
#define QEL_JIT(p, T)                                                                            \
  QEL_KERNEL_FUNCTION(int32_t, qel_blas_avx2_qel_jit_create_##p##gemm,                           \
                      qel::JitGemmHandle<T>** out, const char* transa, const char* transb,       \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,      \
                      const int64_t* lda, const int64_t* ldb, const T* beta, const int64_t* ldc) \
  QEL_KERNEL_FUNCTION(int32_t, qel_blas_avx2_jit_create_x##p##gemm, qel::JitGemmHandle<T>** out, \
                      const char* layout, const char* transa, const char* transb,                \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,      \
                      const int64_t* lda, const int64_t* ldb, const T* beta, const int64_t* ldc) \
  QEL_KERNEL_FUNCTION(qel::JitGemmHandle<T>::Entry, qel_blas_avx2_qel_jit_get_##p##gemm_ptr,     \
                      const qel::JitGemmHandle<T>* handle)                                       \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_qel_##p##gemm_jit, const char* transa,                 \
                      const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,  \
                      const T* alpha, const T* a, const int64_t* lda, const T* b,                \
                      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc)
QEL_FOR_SDCZ(QEL_JIT)
#undef QEL_JIT

// 0 when the handle is gone or null, 2 when it is none.
QEL_KERNEL_FUNCTION(int32_t, qel_blas_avx2_qel_jit_destroy, void* handle)
