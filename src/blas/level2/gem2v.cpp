// Two products with one matrix. gem2v() forms both in one pass over a few columns at a time, or
// each by itself.

#include "blas/level2/gem2v.hpp"

#include "kernel_api/level2.hpp"

#define GEM2V(name, T)                                                                            \
  QEL_EXPORT void name(const int64_t* m, const int64_t* n, const T* alpha, const T* a,            \
                       const int64_t* lda, const T* x1, const int64_t* incx1, const T* x2,        \
                       const int64_t* incx2, const T* beta, T* y1, const int64_t* incy1, T* y2,   \
                       const int64_t* incy2) {                                                    \
    if (*m > 0 && *n > 0)                                                                         \
      qel::gem2v(*m, *n, *alpha, a, *lda, x1, *incx1, x2, *incx2, *beta, y1, *incy1, y2, *incy2); \
  }
GEM2V(qel_blas_avx2_sgem2vu, float)
GEM2V(qel_blas_avx2_dgem2vu, double)
GEM2V(qel_blas_avx2_cgem2vc, ComplexFloat)
GEM2V(qel_blas_avx2_zgem2vc, ComplexDouble)
