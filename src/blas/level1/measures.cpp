// What a vector is reduced to: asum() and nrm2() are sums of sum.hpp, extreme_position() finds the
// largest and the smallest element.

#include "blas/level1/extreme.hpp"
#include "blas/level1/norm.hpp"
#include "kernel_api/level1.hpp"

using qel::Extreme;

// p is pasted into the exported name, so sc makes qel_blas_avx2_xscasum, which returns a real
// number for complex elements. A count of zero or less gives 0 before x or incx is read; the
// kernels behind it do not repeat that test.
#define NORMS(p, T)                                                              \
  QEL_EXPORT qel::Real<T> qel_blas_avx2_x##p##asum(const int64_t* n, const T* x, \
                                                   const int64_t* incx) {        \
    return *n > 0 ? qel::asum(*n, x, *incx) : 0;                                 \
  }                                                                              \
  QEL_EXPORT qel::Real<T> qel_blas_avx2_x##p##nrm2(const int64_t* n, const T* x, \
                                                   const int64_t* incx) {        \
    return *n > 0 ? qel::nrm2(*n, x, *incx) : 0;                                 \
  }
// The complex names carry two letters, one for the real result and one for the elements, so they
// are listed by hand.
QEL_FOR_SD(NORMS)
NORMS(sc, ComplexFloat)
NORMS(dz, ComplexDouble)

#define EXTREMES(p, T)                                                          \
  QEL_EXPORT int64_t qel_blas_avx2_xi##p##amax(const int64_t* n, const T* x,    \
                                               const int64_t* incx) {           \
    return *n > 0 ? qel::extreme_position<Extreme::largest>(*n, x, *incx) : 0;  \
  }                                                                             \
  QEL_EXPORT int64_t qel_blas_avx2_xi##p##amin(const int64_t* n, const T* x,    \
                                               const int64_t* incx) {           \
    return *n > 0 ? qel::extreme_position<Extreme::smallest>(*n, x, *incx) : 0; \
  }
QEL_FOR_SDCZ(EXTREMES)

QEL_EXPORT float qel_blas_avx2_scabs1(const ComplexFloat* z) { return qel::magnitude(*z); }
// This is |re| + |im|, not the Euclidean length: 3 - 4i gives 7, not 5. The position exports above
// rank complex elements by the same measure.
QEL_EXPORT double qel_blas_avx2_dcabs1(const ComplexDouble* z) { return qel::magnitude(*z); }
