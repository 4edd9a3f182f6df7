#pragma once

// GEMM and its relatives beyond what level3.hpp declares, with the routines through which the core
// library prepares blocked calls of its own.

#include "kernel_api/function.hpp"
#include "kernel_api/gemm_records.hpp"

// GEMMT computes one triangle of C, GEMMGER the product of a column and a row with increments: with
// negative ones, too, a and b name element 0. Of the others map_thread_to_kernel comes first: it
// fills the blocking record that they read.
#define QEL_GEMM_FAMILY(p, T)                                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemmt, const char* uplo, const char* transa,       \
                      const char* transb, const int64_t* n, const int64_t* k, const T* alpha,      \
                      const T* a, const int64_t* lda, const T* b, const int64_t* ldb,              \
                      const T* beta, T* c, const int64_t* ldc)                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemmger, const char* transa, const char* transb,   \
                      const int64_t* m, const int64_t* n, const T* alpha, const T* a,              \
                      const int64_t* inca, const T* b, const int64_t* incb, const T* beta, T* c,   \
                      const int64_t* ldc)                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_initialize_kernel_info,                        \
                      const qel::GemmOpDesc<T>* op, const qel::GemmMatDesc* a,                     \
                      const qel::GemmMatDesc* b, const qel::GemmMatDesc* c,                        \
                      const qel::blk_info* blocking, qel::kernel_info<T>* info)                    \
  QEL_KERNEL_FUNCTION(uint64_t, qel_blas_avx2_##p##gemm_map_thread_to_kernel, const void* thread,  \
                      qel::blk_info* blocking)                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_initialize_buffers, const qel::GemmMatDesc* a, \
                      const qel::GemmMatDesc* b, const qel::blk_info* blocking,                    \
                      qel::gemm_bufs* bufs)                                                        \
  QEL_KERNEL_FUNCTION(int32_t, qel_blas_avx2_##p##gemm_get_bufs, qel::gemm_bufs* bufs)             \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gemm_free_bufs, qel::gemm_bufs* bufs)
QEL_FOR_SDCZ(QEL_GEMM_FAMILY)
#undef QEL_GEMM_FAMILY

// Pack one block of op(A) or op(B). The core library leaves out the last argument, which is for
// operands with a diagonal.
#define QEL_PACK(name, T)                                                         \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, const qel::GemmMatDesc* source, \
                      qel::GemmMatDesc* panel, const T* factor, const int64_t* diagonal)
QEL_PACK(dgemm_copyan, double)
QEL_PACK(dgemm_copyat, double)
QEL_PACK(dgemm_copybn, double)
QEL_PACK(dgemm_copybt, double)
QEL_PACK(zgemm_copyan, ComplexDouble)
QEL_PACK(zgemm_copyat, ComplexDouble)
QEL_PACK(zgemm_copyac, ComplexDouble)
QEL_PACK(zgemm_copybn, ComplexDouble)
QEL_PACK(zgemm_copybt, ComplexDouble)
QEL_PACK(zgemm_copybc, ComplexDouble)
#undef QEL_PACK

// Operand 'A', m by k, or 'B', k by n, for a caller to keep: the size of its buffer in bytes, and
// alpha * op(X) written there column by column, as a matrix that GEMM takes with 'N' and 1. The
// size leaves megabytes free: ldd elements for each column would do.
#define QEL_PACKED_GEMM(p, T)                                                                  \
  QEL_KERNEL_FUNCTION(int64_t, qel_blas_avx2_##p##gemm_pack_get_size, const char* identifier,  \
                      const int64_t* m, const int64_t* n, const int64_t* k)                    \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm_pack, const char* identifier,             \
                      const char* trans, const int64_t* m, const int64_t* n, const int64_t* k, \
                      const T* alpha, const T* source, const int64_t* ld, T* out,              \
                      const int64_t* ldd)
QEL_FOR_SD(QEL_PACKED_GEMM)
#undef QEL_PACKED_GEMM
