#pragma once

// Generated GEMM kernels: the handle of one kernel, the entry of the cache that keeps it, and the
// core library's side of both. The layouts are shared between the libraries.

#include "core_api/function.hpp"

namespace qel {

struct JitRoutines {
  void (*destroy)(void* handle, int32_t);  // called with 1
};

template <class T>
struct JitGemmHandle {
  using Entry = void (*)(JitGemmHandle*, const T* a, const T* b, T* c);

  const JitRoutines* routines;
  char reserved[1912];
  uint32_t tag;  // 201 to 204 for s, d, c, z
  Entry entry;
  int64_t m, n, k, lda, ldb, ldc;
  T alpha, beta;
  char transa, transb, layout;
};
static_assert(offsetof(JitGemmHandle<double>, tag) == 1920);
static_assert(offsetof(JitGemmHandle<double>, entry) == 1928);
static_assert(offsetof(JitGemmHandle<double>, m) == 1936);
static_assert(offsetof(JitGemmHandle<float>, alpha) == 1984);
static_assert(offsetof(JitGemmHandle<float>, transa) == 1992);
static_assert(offsetof(JitGemmHandle<ComplexDouble>, transa) == 2016);

// Scalars take their own size from the first byte of their field.
struct JitCacheEntry {
  uint64_t key;
  int64_t m, n, k, lda, ldc, ldb;
  alignas(8) char alpha[16], beta[16];
  void* kernel;
  JitCacheEntry* next;
  void* handle;
};
static_assert(sizeof(JitCacheEntry) == 112 && offsetof(JitCacheEntry, beta) == 72);
static_assert(offsetof(JitCacheEntry, next) == 96 && offsetof(JitCacheEntry, handle) == 104);

}  // namespace qel

// 0: `out` holds a handle. 2: nothing to release. Anything else: `out` is null or a handle to
// destroy.
#define JIT(p, T)                                                                                  \
  QEL_CORE_FUNCTION(int32_t, qel_blas_jit_##p##gemm_generate_internal,                             \
                    qel::JitGemmHandle<T>** out, char layout, char transa, char transb, int64_t m, \
                    int64_t n, int64_t k, const T* alpha, int64_t lda, int64_t ldb, const T* beta, \
                    int64_t ldc, int32_t one, qel::JitGemmHandle<T>::Entry fallback)
QEL_FOR_SDCZ(JIT)
#undef JIT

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
