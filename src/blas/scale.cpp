// Scales a matrix before products add to it.

#include "blas/scale.hpp"

#include "kernel_api/level3.hpp"

// Exports scale() with its arguments passed by pointer. If m or n is not positive, C stays
// untouched and beta and ldc are not read.
#define MSCALE(p, T)                                                                        \
  QEL_EXPORT void qel_blas_avx2_##p##gemm_mscale(const int64_t* m, const int64_t* n,        \
                                                 const T* beta, T* c, const int64_t* ldc) { \
    if (*m > 0 && *n > 0) qel::scale(*m, *n, *beta, c, *ldc);                               \
  }
QEL_FOR_SDCZ(MSCALE)
