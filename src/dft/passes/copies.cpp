// Copies and scalings of strided vectors.

#include "dft/plan/data.hpp"
#include "kernel_api/dft_passes.hpp"

namespace qel::dft {
namespace {

// Takes the step as a type of its own: the callers below pass a Constant of 1 for adjacent
// elements, so that the multiplication by `step` drops out and the loop can be vectorized, and the
// plain increment otherwise. With n zero or negative nothing is touched.
template <class C, class Step>
void scale(int64_t n, Real<C> factor, C* x, Step step) {
  for (int64_t k = 0; k < n; ++k) x[k * step] = {x[k * step].re * factor, x[k * step].im * factor};
}

}  // namespace
}  // namespace qel::dft

using namespace qel;

// Nothing is copied unless n is positive and neither increment is zero. A negative increment goes
// down from the given pointer, which is the first element in either case: with n = 3 and an
// increment of -2, the elements at 0, -2 and -4. The const_cast is there as both sides of `move`
// are views of the same type; it reads `x` and does not write it.
#define COPY(p, T)                                                                              \
  QEL_EXPORT void qel_dft_avx2_dft_##p##copy(const int64_t* n, const T* x, const int64_t* incx, \
                                             T* y, const int64_t* incy) {                       \
    if (*n > 0 && *incx && *incy)                                                               \
      dft::move<T>(*n, 1, {const_cast<T*>(x), *incx, 0}, {y, *incy, 0});                        \
  }
QEL_FOR_SDCZ(COPY)

#define SCATTER(p, C)                                                                              \
  QEL_EXPORT void qel_dft_avx2_scatter_##p##_##p(int64_t m, int64_t n, const C* dense, int64_t ld, \
                                                 C* strided, int64_t step, int64_t distance) {     \
    if (m > 0 && n > 0)                                                                            \
      dft::move<C>(m, n, {const_cast<C*>(dense), 1, ld}, {strided, step, distance});               \
  }
QEL_FOR_CZ(SCATTER)

#define SCALE(name, R, C)                                                         \
  QEL_EXPORT void qel_dft_avx2_dft_##name(const int64_t* n, const R* alpha, C* x, \
                                          const int64_t* incx) {                  \
    if (*incx == 1)                                                               \
      dft::scale(*n, *alpha, x, Constant<int64_t{1}>{});                          \
    else                                                                          \
      dft::scale(*n, *alpha, x, *incx);                                           \
  }
SCALE(csscal, float, ComplexFloat)
SCALE(zdscal, double, ComplexDouble)
