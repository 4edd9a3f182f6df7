// The product of a real matrix and complex vectors. gemv_mixed() multiplies the real and the
// imaginary parts by gemv(), or few rows directly.

#include "blas/level2/gemv_mixed.hpp"

#include "kernel_api/level2.hpp"

#define GEMV(name, R, T)                                                                        \
  QEL_EXPORT void name(const char* trans, const int64_t* m, const int64_t* n, const T* alpha,   \
                       const R* a, const int64_t* lda, const T* x, const int64_t* incx,         \
                       const T* beta, T* y, const int64_t* incy) {                              \
    using namespace qel;                                                                        \
    if (*m > 0 && *n > 0)                                                                       \
      gemv_mixed(decode_op(*trans, Op::transpose), *m, *n, *alpha, a, *lda, x, *incx, *beta, y, \
                 *incy);                                                                        \
  }
GEMV(qel_blas_avx2_scgemv, float, ComplexFloat)
GEMV(qel_blas_avx2_dzgemv, double, ComplexDouble)
