#pragma once

// As gemm.hpp has them for float and double: operand 'A' or 'B' of a product of narrow elements for
// a caller to keep. Only halves are multiplied by alpha; elsewhere it is not read.

#include "kernel_api/function.hpp"

#define QEL_PACKED(size_name, pack_name, T, Factor)                                               \
  QEL_KERNEL_FUNCTION(int64_t, qel_blas_avx2_##size_name##_pack_get_size, const char* identifier, \
                      const int64_t* m, const int64_t* n, const int64_t* k)                       \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##pack_name##_pack, const char* identifier,             \
                      const char* trans, const int64_t* m, const int64_t* n, const int64_t* k,    \
                      const Factor* alpha, const T* source, const int64_t* ld, T* out,            \
                      const int64_t* ldd)
QEL_PACKED(hgemm, xhgemm, uint16_t, uint16_t)
QEL_PACKED(gemm_f16f16f32, xgemm_f16f16f32, uint16_t, void)
QEL_PACKED(gemm_bf16bf16f32, xgemm_bf16bf16f32, uint16_t, void)
QEL_PACKED(gemm_s16s16s32, xgemm_s16s16s32, uint16_t, void)
QEL_PACKED(gemm_e4m3e4m3f32, xgemm_e4m3e4m3f32, uint8_t, void)
QEL_PACKED(gemm_e5m2e5m2f32, xgemm_e5m2e5m2f32, uint8_t, void)
QEL_PACKED(gemm_s8u8s32, xgemm_s8u8s32, uint8_t, void)
#undef QEL_PACKED
