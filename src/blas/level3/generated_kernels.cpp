// GEMM kernels that the core library makes for one problem each: for callers who keep them, and for
// those who come back with the same problem and find theirs in its cache.

#include <utility>

#include "base/complex.hpp"
#include "base/options.hpp"
#include "core_api/blas.hpp"
#include "core_api/jit.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/jit.hpp"

namespace qel {
namespace {

// What differs between the precisions in the core library.
template <class T>
struct Routines;
// The type number separates the precisions in the cache key, and the routine name goes along when
// the memory for a cache entry is checked.
#define CORE(p, T, number, name)                                                     \
  template <>                                                                        \
  struct Routines<T> {                                                               \
    static constexpr uint64_t type = number;                                         \
    static constexpr const char* routine = name;                                     \
    static constexpr auto generate = core::qel_blas_jit_##p##gemm_generate_internal; \
    static constexpr auto gemm = core::qel_blas_##p##gemm;                           \
  };
CORE(s, float, 0, "SGEMM")
CORE(d, double, 1, "DGEMM")
CORE(c, ComplexFloat, 2, "CGEMM")
CORE(z, ComplexDouble, 3, "ZGEMM")

// What a kernel is made for, and looked up by.
template <class T>
struct Problem {
  // The letters are kept as the caller gave them. Their two low bits go into the key: N gives 2, T
  // gives 0 and C gives 3, in upper and lower case alike.
  char transa, transb;
  int64_t m, n, k;
  T alpha;
  int64_t lda, ldb;
  T beta;
  int64_t ldc;

  int64_t bucket() const {
    // The shift folds high bits back in that the remainder would drop. With m = 4, n = 5 and k =
    // 20, sizes is 5204, the shift adds 2, and 5206 % 4096 = 1110. Leading dimensions and scalars
    // play no part, so problems that differ only there share a bucket. Unsigned arithmetic keeps
    // the result within 0 to 4095.
    const uint32_t sizes = uint32_t(k) * 256 + uint32_t(n) * 16 + uint32_t(m);
    return (sizes + (sizes >> 11)) % 4096;
  }
  uint64_t key() const {
    // The bucket fills bits 0 to 11, transa bits 12 and 13, transb bits 14 and 15, and the type
    // starts at bit 24. DGEMM with N, T and bucket 1620 gives 16777216 + 0 + 8192 + 1620 =
    // 16787028.
    return Routines<T>::type << 24 | (transb & 3) << 14 | (transa & 3) << 12 | bucket();
  }
  bool matches(const JitCacheEntry& e) const {
    // The entry holds its scalars as raw bytes, so they are copied out before they are compared.
    // This happens ahead of the key test, so an entry of another precision must also have
    // sizeof(T) bytes to read.
    T of_product, of_c;
    __builtin_memcpy(&of_product, e.alpha, sizeof(T));
    __builtin_memcpy(&of_c, e.beta, sizeof(T));
    // The key alone is not enough, since different sizes can fall into one bucket. All sizes,
    // leading dimensions and scalars are therefore compared too.
    return m == e.m && n == e.n && k == e.k && lda == e.lda && ldb == e.ldb && ldc == e.ldc &&
           key() == e.key && alpha == of_product && beta == of_c;
  }
};

// The kernel of a handle for which no other was made.
template <class T>
void multiply(JitGemmHandle<T>* h, const T* a, const T* b, T* c) {
  // A row-major product is the column-major product of the transposes in reverse order, hence the
  // exchange. Only the pointers change places here; letters, sizes and leading dimensions are
  // passed as the handle holds them.
  if (same_letter(h->layout, 'R')) std::swap(a, b);
  Routines<T>::gemm(&h->transa, &h->transb, &h->m, &h->n, &h->k, &h->alpha, a, &h->lda, b, &h->ldb,
                    &h->beta, c, &h->ldc);
}

template <class T>
int32_t create(JitGemmHandle<T>** out, char layout, const Problem<T>& x) {
  // The generator gets multiply<T> as the function to fall back on. Its status goes back to the
  // caller unchanged.
  return Routines<T>::generate(out, layout, x.transa, x.transb, x.m, x.n, x.k, &x.alpha, x.lda,
                               x.ldb, &x.beta, x.ldc, 1, multiply<T>);
}

// Letters of their own say that the matrices are row-major.
struct Layout {
  char layout, transa;
};
// Only these three capitals mean row-major. Every other letter, lower case included, passes
// through unchanged as column-major.
constexpr Layout decode_layout(char transa) {
  if (transa == 'O') return {'R', 'N'};
  if (transa == 'U') return {'R', 'T'};
  if (transa == 'V') return {'R', 'C'};
  return {'C', transa};
}

int32_t destroy(void* handle) {
  if (!handle) return 0;
  // The precision is unknown here. Reading through the float type relies on tag and routines lying
  // at the same place in the handles of all precisions.
  const auto* const h = static_cast<JitGemmHandle<float>*>(handle);
  // The tag is tested before the routines are used. A handle with another tag is left alone and
  // reported as 2, while null counts as success.
  if (h->tag < 201 || h->tag > 204) return 2;
  h->routines->destroy(handle, 1);
  return 0;
}

// ---- the cache ----

constexpr int64_t most_kernels = 4096;

// The caller holds the lock of the bucket.
template <class T>
const JitCacheEntry* find(const Problem<T>& problem) {
  JitCacheEntry* entry;
  // The read yields the head of the chain; a null head means an empty bucket and ends the search
  // at once.
  core::qel__blas_read_no_lock_jit_hashtable(&entry, problem.bucket());
  while (entry && !problem.matches(*entry)) entry = entry->next;
  return entry;
}

// The answer can be outdated as soon as the lock is released. It only spares useless work; insert
// decides under the lock.
bool is_full() {
  core::qel__blas_lock_total_jits();
  const bool full = core::qel__blas_get_total_jits() >= most_kernels;
  core::qel__blas_unlock_total_jits();
  return full;
}

// Makes the entry the first of its bucket, unless others have filled the cache meanwhile.
bool insert(JitCacheEntry* entry, int64_t bucket) {
  // The entry is linked to the old head before it is published, so the rest of the chain stays
  // reachable. The write lock on the bucket keeps that head from changing in between.
  core::qel__blas_read_no_lock_jit_hashtable(&entry->next, bucket);
  // Test and increment share one hold of this lock. Otherwise two threads working on different
  // buckets could both see 4095 kernels and both add one.
  core::qel__blas_lock_total_jits();
  const bool fits = core::qel__blas_get_total_jits() < most_kernels;
  if (fits) {
    core::qel__blas_write_jit_hashtable(entry, bucket);
    core::qel__blas_incr_number_jits(bucket);
  }
  core::qel__blas_unlock_total_jits();
  return fits;
}

// Null when there is no kernel to be had or no room for it. The caller holds the lock of the bucket
// for writing.
template <class T>
const JitCacheEntry* add(const Problem<T>& x) {
  // This comes first because generating a kernel for a full cache would be wasted.
  if (is_full()) return nullptr;
  JitGemmHandle<T>* handle = nullptr;
  const int32_t status = create(&handle, 'C', x);
  // Status 2 returns without a look at the handle. After any other nonzero status nothing is
  // cached, and a handle that did come back is destroyed at the end.
  if (status == 2) return nullptr;
  if (status == 0) {
    void* const block = core::qel_serv_malloc(sizeof(JitCacheEntry), 64);
    if (core::usable(block, Routines<T>::routine)) {
      auto* const entry =
          new (block) JitCacheEntry{.key = x.key(),
                                    .m = x.m,
                                    .n = x.n,
                                    .k = x.k,
                                    .lda = x.lda,
                                    .ldc = x.ldc,
                                    .ldb = x.ldb,
                                    .kernel = reinterpret_cast<void*>(handle->entry),
                                    .handle = handle};
      __builtin_memcpy(entry->alpha, &x.alpha, sizeof(T));
      __builtin_memcpy(entry->beta, &x.beta, sizeof(T));
      // Inserting comes last, because from then on other threads can find the entry and it must be
      // complete. On success the table keeps both the entry and its handle; on failure the entry
      // is freed here and the handle below.
      if (insert(entry, x.bucket())) return entry;
      core::qel_serv_free(block);
    }
  }
  // Reached when generation failed, when there was no memory for the entry, or when the cache
  // filled up meanwhile.
  if (handle) handle->routines->destroy(handle, 1);
  return nullptr;
}

template <class T>
const JitCacheEntry* find_or_add(const Problem<T>& problem) {
  const int64_t bucket = problem.bucket();
  // Known problems need only this shared lock, so threads that repeat them do not hold each other
  // up.
  core::qel__blas_read_lock_jit_hashtable(bucket);
  const JitCacheEntry* entry = find(problem);
  core::qel__blas_read_unlock_jit_hashtable(bucket);
  // A NaN is equal to nothing, so its kernel would never be found again.
  if (entry || !(problem.alpha == problem.alpha && problem.beta == problem.beta)) return entry;
  core::qel__blas_write_lock_jit_hashtable(bucket);
  // Another thread may have added the same problem between the two locks, so the search is
  // repeated. The write lock is held while the kernel is made, which lets one thread make it while
  // the others wait and then find it.
  entry = find(problem);
  if (!entry) entry = add(problem);
  core::qel__blas_write_unlock_jit_hashtable(bucket);
  return entry;
}

// Without an entry the ordinary routine computes the same product, so a full cache, a failed
// generation or a NaN scalar costs speed but not the result.
template <class T>
void gemm_cached(const Problem<T>& x, const T* a, const T* b, T* c) {
  // Entries are never removed, so none needs a lock while its kernel runs.
  if (const JitCacheEntry* entry = find_or_add(x))
    reinterpret_cast<typename JitGemmHandle<T>::Entry>(entry->kernel)(
        static_cast<JitGemmHandle<T>*>(entry->handle), a, b, c);
  else
    Routines<T>::gemm(&x.transa, &x.transb, &x.m, &x.n, &x.k, &x.alpha, a, &x.lda, b, &x.ldb,
                      &x.beta, c, &x.ldc);
}

}  // namespace
}  // namespace qel

// The first function takes the layout as an argument, the second reads it from transa. The last
// goes through the cache, skips an empty C and does not decode the row-major letters.
#define JIT(p, T)                                                                                 \
  QEL_EXPORT int32_t qel_blas_avx2_jit_create_x##p##gemm(                                         \
      qel::JitGemmHandle<T>** out, const char* layout, const char* transa, const char* transb,    \
      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha, const int64_t* lda,   \
      const int64_t* ldb, const T* beta, const int64_t* ldc) {                                    \
    return qel::create<T>(out, *layout,                                                           \
                          {*transa, *transb, *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc});       \
  }                                                                                               \
  QEL_EXPORT int32_t qel_blas_avx2_qel_jit_create_##p##gemm(                                      \
      qel::JitGemmHandle<T>** out, const char* transa, const char* transb, const int64_t* m,      \
      const int64_t* n, const int64_t* k, const T* alpha, const int64_t* lda, const int64_t* ldb, \
      const T* beta, const int64_t* ldc) {                                                        \
    const qel::Layout given = qel::decode_layout(*transa);                                        \
    return qel::create<T>(out, given.layout,                                                      \
                          {given.transa, *transb, *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc});  \
  }                                                                                               \
  QEL_EXPORT qel::JitGemmHandle<T>::Entry qel_blas_avx2_qel_jit_get_##p##gemm_ptr(                \
      const qel::JitGemmHandle<T>* handle) {                                                      \
    return handle ? handle->entry : nullptr;                                                      \
  }                                                                                               \
  QEL_EXPORT void qel_blas_avx2_qel_##p##gemm_jit(                                                \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                 \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,               \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                              \
    if (*m > 0 && *n > 0)                                                                         \
      qel::gemm_cached<T>({*transa, *transb, *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc}, a, b,  \
                          c);                                                                     \
  }
QEL_FOR_SDCZ(JIT)

QEL_EXPORT int32_t qel_blas_avx2_qel_jit_destroy(void* handle) { return qel::destroy(handle); }
