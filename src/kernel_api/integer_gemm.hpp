#pragma once

// Products of 16-bit integers, and of signed with unsigned 8-bit integers, with 32-bit results; and
// how the core library prepares blocked calls of its own.

#include "kernel_api/function.hpp"
#include "kernel_api/integer_records.hpp"

// C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co; offsetc says what co holds: 'F' one
// value, 'R' one for each column, 'C' one for each row. None of the offsets may be null.
// Sums of two 8-bit products are clamped to 16 bits, but not by GEMM on processors with dot-product
// instructions. Sums over k, before alpha scales them, and results have to fit 32 bits.
#define QEL_INTEGER_GEMM(name, A, B)                                                               \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_xgemm_##name, const char* transa, const char* transb,    \
                      const char* offsetc, const int64_t* m, const int64_t* n, const int64_t* k,   \
                      const float* alpha, const A* a, const int64_t* lda, const A* ao, const B* b, \
                      const int64_t* ldb, const std::make_signed_t<B>* bo, const float* beta,      \
                      int32_t* c, const int64_t* ldc, const int32_t* co)                           \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_gemm_##name##_initialize_kernel_info,                    \
                      const qel::IntegerOpDesc* op, const qel::IntegerMatDesc* a,                  \
                      const qel::IntegerMatDesc* b, const qel::IntegerMatDesc* c,                  \
                      const qel::blk_info* blocking, qel::IntegerKernelInfo* info)                 \
  QEL_KERNEL_FUNCTION(uint64_t, qel_blas_avx2_gemm_##name##_map_thread_to_kernel,                  \
                      const void* thread, qel::blk_info* blocking)                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_gemm_##name##_initialize_buffers,                        \
                      const qel::IntegerMatDesc* a, const qel::IntegerMatDesc* b,                  \
                      const qel::blk_info* blocking, qel::IntegerBufs* bufs)
QEL_INTEGER_GEMM(s16s16s32, int16_t, int16_t)
QEL_INTEGER_GEMM(s8u8s32, int8_t, uint8_t)
#undef QEL_INTEGER_GEMM

// y := alpha * A * x + beta * y. Row i of A begins lda bytes behind the one before. A is of signed
// bytes and x of unsigned ones, or the other way round. With a negative incy, too, y names element
// 0. Unnamed arguments are not read.
QEL_KERNEL_FUNCTION(void, qel_blas_avx2_xgemv_s8u8s32, const void*, const void*, const int64_t* m,
                    const int64_t* n, const float* alpha, const void* a, const int64_t* lda,
                    const void*, const void* x, const void*, const void*, const float* beta,
                    int32_t* y, const int64_t* incy, const void*, int64_t a_is_unsigned)
