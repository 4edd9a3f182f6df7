// Kernels for one small product each, and the cache in which the kernel library keeps them.

#include "core_api/jit.hpp"

#include <pthread.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <utility>

#include "base/complex.hpp"
#include "base/options.hpp"
#include "core_api/memory.hpp"
#include "simd/vec.hpp"

using namespace qel;

namespace {

// y := op(A) * x for a small matrix, without the detour of a full product. Several rows at a time
// keep the processor busy.
template <class T, bool by_rows>
void multiply_vector(JitGemmHandle<T>* h, const T* a, const T* x, T* y) {
  const int64_t m = h->m, k = h->k, down = by_rows ? h->lda : 1, across = by_rows ? 1 : h->lda;
  const auto multiply_rows = [&](auto rows, int64_t i) {
    constexpr int count = rows;
    T sum[count]{};
    for (int64_t l = 0; l < k; ++l)
      EACH(r, count) sum[r] = add_product<true>(sum[r], a[(i + r) * down + l * across], x[l]);
    for (int r = 0; r < count; ++r) y[i + r] = sum[r];
  };
  int64_t i = 0;
  for (; i + 4 <= m; i += 4) multiply_rows(Constant<4>{}, i);
  for (; i < m; ++i) multiply_rows(Constant<1>{}, i);
}

// C := alpha * op(A) * op(B) + beta * C
template <class T>
struct Product {
  char layout, transa, transb;
  int64_t m, n, k;
  T alpha;
  int64_t lda, ldb;
  T beta;
  int64_t ldc;
};

// No machine code is made: the kernel entry is the routine that the caller passes for the purpose,
// which computes the product from the fields of the handle, or the one above.
template <class T>
int32_t generate(uint32_t tag, JitGemmHandle<T>** out, const Product<T>& product,
                 typename JitGemmHandle<T>::Entry entry) {
  static constexpr JitRoutines routines{[](void* handle, int32_t) { qel_serv_deallocate(handle); }};
  *out = nullptr;
  void* block = qel_serv_allocate(sizeof(JitGemmHandle<T>), 64);
  if (!block) return 2;
  auto [layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc] = product;
  const bool row_major = layout == 'R' || layout == 'r';
  // Of larger matrices the full product is faster.
  if (n == 1 && m * k <= 256 && is_one(alpha) && is_zero(beta) && same_letter(transb, 'N') &&
      !same_letter(transa, 'C') && (!row_major || (ldb == 1 && ldc == 1))) {
    entry = row_major == same_letter(transa, 'N') ? multiply_vector<T, true>
                                                  : multiply_vector<T, false>;
  } else if (row_major) {
    // The entry exchanges the addresses of a and b for this layout; the rest of the exchange is
    // stored.
    std::swap(transa, transb);
    std::swap(m, n);
    std::swap(lda, ldb);
  }
  *out = new (block) JitGemmHandle<T>{&routines, {},  tag,   entry, m,      n,      k,     lda,
                                      ldb,       ldc, alpha, beta,  transa, transb, layout};
  return 0;
}

struct Cache {
  std::array<JitCacheEntry*, 4096> first{};
  std::atomic<int64_t> count{0};
  struct {
    std::array<std::shared_mutex, 64> buckets;
    std::mutex count;
  } locks;
  std::shared_mutex& lock(int64_t bucket) { return locks.buckets[bucket % 64]; }
} cache;
// The child of a fork has no other threads that would give a lock back.
const int forks = pthread_atfork(nullptr, nullptr, [] { std::construct_at(&cache.locks); });

}  // namespace

#define JIT(p, T, tag)                                                                            \
  QEL_EXPORT int32_t qel_blas_jit_##p##gemm_generate_internal(                                    \
      JitGemmHandle<T>** out, char layout, char transa, char transb, int64_t m, int64_t n,        \
      int64_t k, const T* alpha, int64_t lda, int64_t ldb, const T* beta, int64_t ldc, int32_t,   \
      JitGemmHandle<T>::Entry fallback) {                                                         \
    return generate<T>(tag, out, {layout, transa, transb, m, n, k, *alpha, lda, ldb, *beta, ldc}, \
                       fallback);                                                                 \
  }
JIT(s, float, 201)
JIT(d, double, 202)
JIT(c, ComplexFloat, 203)
JIT(z, ComplexDouble, 204)

QEL_EXPORT void qel__blas_read_lock_jit_hashtable(int64_t bucket) {
  cache.lock(bucket).lock_shared();
}
QEL_EXPORT void qel__blas_read_unlock_jit_hashtable(int64_t bucket) {
  cache.lock(bucket).unlock_shared();
}
QEL_EXPORT void qel__blas_write_lock_jit_hashtable(int64_t bucket) { cache.lock(bucket).lock(); }
QEL_EXPORT void qel__blas_write_unlock_jit_hashtable(int64_t bucket) {
  cache.lock(bucket).unlock();
}
QEL_EXPORT void qel__blas_read_no_lock_jit_hashtable(JitCacheEntry** first, int64_t bucket) {
  *first = cache.first[bucket];
}
QEL_EXPORT void qel__blas_read_with_lock_jit_hashtable(JitCacheEntry** first, int64_t bucket) {
  std::shared_lock hold(cache.lock(bucket));
  *first = cache.first[bucket];
}
QEL_EXPORT void qel__blas_write_jit_hashtable(JitCacheEntry* entry, int64_t bucket) {
  cache.first[bucket] = entry;
}
QEL_EXPORT void qel__blas_lock_total_jits() { cache.locks.count.lock(); }
QEL_EXPORT void qel__blas_unlock_total_jits() { cache.locks.count.unlock(); }
QEL_EXPORT int64_t qel__blas_get_total_jits() { return cache.count; }
QEL_EXPORT void qel__blas_incr_number_jits(int64_t) { ++cache.count; }
