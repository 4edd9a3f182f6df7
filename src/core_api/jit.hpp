#pragma once

// The core library's side of generated GEMM kernels.

#include "core_api/function.hpp"
#include "kernel_api/jit_records.hpp"

// 0: `out` holds a handle. 2: nothing to release. Anything else: `out` is null or a handle to
// destroy.
#define QEL_JIT(p, T)                                                                              \
  QEL_CORE_FUNCTION(int32_t, qel_blas_jit_##p##gemm_generate_internal,                             \
                    qel::JitGemmHandle<T>** out, char layout, char transa, char transb, int64_t m, \
                    int64_t n, int64_t k, const T* alpha, int64_t lda, int64_t ldb, const T* beta, \
                    int64_t ldc, int32_t one, qel::JitGemmHandle<T>::Entry fallback)
QEL_FOR_SDCZ(QEL_JIT)
#undef QEL_JIT

// The cache of kernels: 4096 buckets, each a list under a lock of its own, and one count. The write
// form makes an entry the first of its bucket; its `next` already holds the old one.
QEL_CORE_FUNCTION(void, qel__blas_read_lock_jit_hashtable, int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_read_unlock_jit_hashtable, int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_write_lock_jit_hashtable, int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_write_unlock_jit_hashtable, int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_read_no_lock_jit_hashtable, qel::JitCacheEntry** first,
                  int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_read_with_lock_jit_hashtable, qel::JitCacheEntry** first,
                  int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_write_jit_hashtable, qel::JitCacheEntry* entry, int64_t bucket)
QEL_CORE_FUNCTION(void, qel__blas_lock_total_jits)
QEL_CORE_FUNCTION(void, qel__blas_unlock_total_jits)
QEL_CORE_FUNCTION(int64_t, qel__blas_get_total_jits)
QEL_CORE_FUNCTION(void, qel__blas_incr_number_jits, int64_t bucket)
