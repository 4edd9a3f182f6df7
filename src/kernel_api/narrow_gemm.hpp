#pragma once

// Products of narrow floating-point operands: binary16 (f16, h), bfloat16 and the 8-bit formats
// E4M3 and E5M2, all passed as their bits.

#include "kernel_api/function.hpp"

// C := alpha * op(A) * op(B) + beta * C. Unnamed arguments are not read; they are where the
// products of integers take their offsets.
#define QEL_NARROW_GEMM(name, Bits)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_xgemm_##name, const char* transa, const char* transb,    \
                      const void*, const int64_t* m, const int64_t* n, const int64_t* k,           \
                      const float* alpha, const Bits* a, const int64_t* lda, const void*,          \
                      const Bits* b, const int64_t* ldb, const void*, const float* beta, float* c, \
                      const int64_t* ldc)
QEL_NARROW_GEMM(f16f16f32, uint16_t)
QEL_NARROW_GEMM(bf16bf16f32, uint16_t)
QEL_NARROW_GEMM(e4m3e4m3f32, uint8_t)
QEL_NARROW_GEMM(e5m2e5m2f32, uint8_t)
#undef QEL_NARROW_GEMM

QEL_KERNEL_FUNCTION(void, qel_blas_avx2_xhgemm, const char* transa, const char* transb,
                    const int64_t* m, const int64_t* n, const int64_t* k, const uint16_t* alpha,
                    const uint16_t* a, const int64_t* lda, const uint16_t* b, const int64_t* ldb,
                    const uint16_t* beta, uint16_t* c, const int64_t* ldc)

// y := alpha * op(A) * x + beta * y.
#define QEL_NARROW_GEMV(name, T)                                                               \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const char* trans, const int64_t* m,         \
                      const int64_t* n, const T* alpha, const uint16_t* a, const int64_t* lda, \
                      const uint16_t* x, const int64_t* incx, const T* beta, T* y,             \
                      const int64_t* incy)
QEL_NARROW_GEMV(xhgemv, uint16_t)
QEL_NARROW_GEMV(xgemv_bf16bf16f32, float)
#undef QEL_NARROW_GEMV
