// Updates, copies and dot products. Each export calls the template of its name. What is elementwise
// goes through map(), which knows strides, ends and overlaps; the dots are sums of sum.hpp.

#include "blas/level1/axpy.hpp"
#include "blas/level1/copy.hpp"
#include "blas/level1/dot.hpp"
#include "blas/level1/scal.hpp"
#include "kernel_api/level1.hpp"

// Gives the vector templates of qel a flat interface in which scalars, lengths and strides all
// arrive by pointer. The wrappers test the length first and pass the rest on by value, so the
// templates can rely on n being at least 1. For a length of zero or less an update leaves its
// vectors as they are, and a dot still delivers a value: zero, or the addend where there is one.
// Real dots return their result, while complex ones write it through a leading pointer.
#define UPDATES(p, T)                                                                         \
  QEL_EXPORT void qel_blas_avx2_x##p##axpy(const int64_t* n, const T* alpha, const T* x,      \
                                           const int64_t* incx, T* y, const int64_t* incy) {  \
    if (*n > 0) qel::axpy(*n, *alpha, x, *incx, y, *incy);                                    \
  }                                                                                           \
  QEL_EXPORT void qel_blas_avx2_x##p##axpby(const int64_t* n, const T* alpha, const T* x,     \
                                            const int64_t* incx, const T* beta, T* y,         \
                                            const int64_t* incy) {                            \
    if (*n > 0) qel::axpby(*n, *alpha, x, *incx, *beta, y, *incy);                            \
  }                                                                                           \
  QEL_EXPORT void qel_blas_avx2_x##p##copy(const int64_t* n, const T* x, const int64_t* incx, \
                                           T* y, const int64_t* incy) {                       \
    if (*n > 0) qel::copy(*n, x, *incx, y, *incy);                                            \
  }                                                                                           \
  QEL_EXPORT void qel_blas_avx2_x##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                           const int64_t* incy) {                             \
    if (*n > 0) qel::swap(*n, x, *incx, y, *incy);                                            \
  }
// The type letter is pasted into the symbol, so renaming p in the list renames the exports. With n
// of zero or less the other pointers are not even dereferenced, which is why the test stands
// before the call and not inside the templates.
QEL_FOR_SDCZ(UPDATES)

#define SCAL(p, Factor, T)                                                              \
  QEL_EXPORT void qel_blas_avx2_x##p##scal(const int64_t* n, const Factor* alpha, T* x, \
                                           const int64_t* incx) {                       \
    if (*n > 0) qel::scal(*n, *alpha, x, *incx);                                        \
  }
SCAL(s, float, float)
SCAL(d, double, double)
SCAL(c, ComplexFloat, ComplexFloat)
SCAL(z, ComplexDouble, ComplexDouble)
SCAL(cs, float, ComplexFloat)
SCAL(zd, double, ComplexDouble)

#define DOT(p, T)                                                                         \
  QEL_EXPORT T qel_blas_avx2_x##p##dot(const int64_t* n, const T* x, const int64_t* incx, \
                                       const T* y, const int64_t* incy) {                 \
    return *n > 0 ? qel::dot(*n, x, *incx, y, *incy) : T{};                               \
  }
QEL_FOR_SD(DOT)

#define COMPLEX_DOT(name, dot, T)                                                                \
  QEL_EXPORT void name(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                       const int64_t* incy) {                                                    \
    *result = *n > 0 ? qel::dot(*n, x, *incx, y, *incy) : T{};                                   \
  }
#define COMPLEX_DOTS(p, T)                      \
  COMPLEX_DOT(qel_blas_avx2_x##p##dotu, dot, T) \
  COMPLEX_DOT(qel_blas_avx2_x##p##dotc, dotc, T)
QEL_FOR_CZ(COMPLEX_DOTS)

QEL_EXPORT double qel_blas_avx2_xdsdot(const int64_t* n, const float* x, const int64_t* incx,
                                       const float* y, const int64_t* incy) {
  // The result stays a double although both vectors are float. A product of two floats has at most
  // 48 significant bits, so a double with its 53 can hold it exactly.
  return *n > 0 ? qel::wide_dot(*n, x, *incx, y, *incy) : 0;
}
// The addend goes into wide_dot() with the vectors instead of being added to its result here,
// where the sum may already have been rounded.
QEL_EXPORT float qel_blas_avx2_xsdsdot(const int64_t* n, const float* sb, const float* x,
                                       const int64_t* incx, const float* y, const int64_t* incy) {
  // An empty product leaves the addend alone, so sb must be readable even when n is 0; x and y are
  // not touched then.
  return *n > 0 ? qel::wide_dot(*n, *sb, x, *incx, y, *incy) : *sb;
}
