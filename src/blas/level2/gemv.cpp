// The general product. gemv() walks through blocks of rows; detail::add_plain() and
// detail::add_transposed() take a few columns of them at a time.

#include "blas/level2/gemv.hpp"

#include "kernel_api/level2.hpp"

#define GEMV(p, T)                                                                                \
  QEL_EXPORT void qel_blas_avx2_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, \
                                           const T* alpha, const T* a, const int64_t* lda,        \
                                           const T* x, const int64_t* incx, const T* beta, T* y,  \
                                           const int64_t* incy) {                                 \
    using namespace qel;                                                                          \
    if (*m > 0 && *n > 0)                                                                         \
      gemv(decode_op(*trans, Op::conjugate_transpose), *m, *n, *alpha, a, *lda, x, *incx, *beta,  \
           y, *incy);                                                                             \
  }
QEL_FOR_SDCZ(GEMV)
