// Compressed vectors. Each export is the loop of its name.

#include "blas/level1/sparse.hpp"

#include "kernel_api/level1.hpp"

// x holds nz elements side by side, and indx tells for each which place of y it belongs to. If
// indx names places 3 and 1, sctr writes the first element of x to place 3 and the second to place
// 1, and gthr brings them back in that order. gthrz also clears the places it has read, which is
// why its y is not const. No length of y is passed, so the caller must keep the indices within it.
// Only axpyi tests nz here; the other three pass it on as it is.
#define COMPRESSED(p, T)                                                                         \
  QEL_EXPORT void qel_blas_avx2_##p##axpyi(const int64_t* nz, const T* alpha, const T* x,        \
                                           const int64_t* indx, T* y) {                          \
    if (*nz > 0) qel::axpyi(*nz, *alpha, x, indx, y);                                            \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_##p##gthr(const int64_t* nz, const T* y, T* x,                   \
                                          const int64_t* indx) {                                 \
    qel::gthr(*nz, y, x, indx);                                                                  \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_##p##gthrz(const int64_t* nz, T* y, T* x, const int64_t* indx) { \
    qel::gthrz(*nz, y, x, indx);                                                                 \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_##p##sctr(const int64_t* nz, const T* x, const int64_t* indx,    \
                                          T* y) {                                                \
    qel::sctr(*nz, x, indx, y);                                                                  \
  }
// These four operations have the same signature for real and complex elements, so one macro serves
// both. The dot products below are split because the real ones return their value, while the
// complex ones write it through result and choose conjugation by a flag. roti is made for real
// elements only and tests nz as axpyi does; the dot products leave an empty vector to doti.
QEL_FOR_SDCZ(COMPRESSED)

#define REAL_COMPRESSED(p, T)                                                                 \
  QEL_EXPORT T qel_blas_avx2_##p##doti(const int64_t* nz, const T* x, const int64_t* indx,    \
                                       const T* y) {                                          \
    return qel::doti(*nz, x, indx, y);                                                        \
  }                                                                                           \
  QEL_EXPORT void qel_blas_avx2_##p##roti(const int64_t* nz, T* x, const int64_t* indx, T* y, \
                                          const T* c, const T* s) {                           \
    if (*nz > 0) qel::roti(*nz, x, indx, y, *c, *s);                                          \
  }
QEL_FOR_SD(REAL_COMPRESSED)

#define COMPLEX_DOT(name, T, conjugated)                                              \
  QEL_EXPORT void name(T* result, const int64_t* nz, const T* x, const int64_t* indx, \
                       const T* y) {                                                  \
    *result = qel::doti(*nz, x, indx, y, conjugated);                                 \
  }
#define COMPLEX_DOTS(p, T)                       \
  COMPLEX_DOT(qel_blas_avx2_##p##dotci, T, true) \
  COMPLEX_DOT(qel_blas_avx2_##p##dotui, T, false)
QEL_FOR_CZ(COMPLEX_DOTS)
