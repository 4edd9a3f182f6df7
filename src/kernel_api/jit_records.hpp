#pragma once

// Generated GEMM kernels: the handle of one kernel, and the entry of the cache that keeps it. The
// layouts are shared between the libraries.

#include <cstddef>

#include "base/types.hpp"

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
