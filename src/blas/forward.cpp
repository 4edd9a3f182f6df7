// Names that belong to the core library and are asked for here as well. Each hands its call on; a
// plain call by name would find the function itself.

#include "core_api/blas.hpp"
#include "core_api/jit.hpp"

using qel::JitCacheEntry;

// The macro puts one name on both sides, so the exported symbol and the core function it calls
// cannot drift apart. The bucket goes through unchecked, and nothing is kept here between calls.
#define FORWARD_BUCKET(name) \
  QEL_EXPORT void name(int64_t bucket) { qel::core::name(bucket); }
// Lock and unlock are separate calls, with no guard object here to pair them: a caller that leaves
// early must still release the bucket itself.
FORWARD_BUCKET(qel__blas_read_lock_jit_hashtable)
FORWARD_BUCKET(qel__blas_read_unlock_jit_hashtable)
FORWARD_BUCKET(qel__blas_write_lock_jit_hashtable)
FORWARD_BUCKET(qel__blas_write_unlock_jit_hashtable)
FORWARD_BUCKET(qel__blas_incr_number_jits)

#define FORWARD_FIRST(name) \
  QEL_EXPORT void name(JitCacheEntry** first, int64_t bucket) { qel::core::name(first, bucket); }
FORWARD_FIRST(qel__blas_read_no_lock_jit_hashtable)
FORWARD_FIRST(qel__blas_read_with_lock_jit_hashtable)

QEL_EXPORT void qel__blas_write_jit_hashtable(JitCacheEntry* entry, int64_t bucket) {
  // The pointer is handed on as it came, without a copy of the entry and without a lock taken at
  // this level.
  qel::core::qel__blas_write_jit_hashtable(entry, bucket);
}
QEL_EXPORT void qel__blas_lock_total_jits() { qel::core::qel__blas_lock_total_jits(); }
QEL_EXPORT void qel__blas_unlock_total_jits() { qel::core::qel__blas_unlock_total_jits(); }
// The count is returned as the core gives it; this wrapper does not call the lock functions above
// around the read.
QEL_EXPORT int64_t qel__blas_get_total_jits() { return qel::core::qel__blas_get_total_jits(); }

// The arguments stay pointers and are not read here, so a zero count or a negative increment
// reaches the core untouched. The letter p is pasted into both names: s gives qel_blas_lp64_saxpy
// on either side.
#define AXPY(p, T)                                                                          \
  QEL_EXPORT void qel_blas_lp64_##p##axpy(const int32_t* n, const T* alpha, const T* x,     \
                                          const int32_t* incx, T* y, const int32_t* incy) { \
    qel::core::qel_blas_lp64_##p##axpy(n, alpha, x, incx, y, incy);                         \
  }
// One signature serves real and complex elements here, as the result goes to y. The dot products
// below need two macros: real ones return their value, complex ones write it through a pointer.
QEL_FOR_SDCZ(AXPY)

#define DOT(p, T)                                                                        \
  QEL_EXPORT T qel_blas_lp64_##p##dot(const int32_t* n, const T* x, const int32_t* incx, \
                                      const T* y, const int32_t* incy) {                 \
    return qel::core::qel_blas_lp64_##p##dot(n, x, incx, y, incy);                       \
  }
QEL_FOR_SD(DOT)

#define DOTU(p, T)                                                                                \
  QEL_EXPORT void qel_blas_lp64_##p##dotu(T* result, const int32_t* n, const T* x,                \
                                          const int32_t* incx, const T* y, const int32_t* incy) { \
    qel::core::qel_blas_lp64_##p##dotu(result, n, x, incx, y, incy);                              \
  }
QEL_FOR_CZ(DOTU)
