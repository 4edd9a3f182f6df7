// The product of a triangular matrix. trmv() goes along the diagonal: detail::multiply_group()
// takes a few columns of a block on it, gemv() what lies beside.

#include "blas/level2/trmv.hpp"

#include "kernel_api/level2.hpp"

// The second entry computes only k of the n elements. Its x holds just those k, so a negative
// increment is resolved with k: for k = 3 and incx = -2, logical element 0 lies at x + 4. `xs`
// must hold all n elements as they were before the call, with increment 1, because x is
// overwritten while old values are still needed for the rectangles beside the diagonal blocks.
#define TRMV(p, T)                                                                                 \
  QEL_EXPORT void qel_blas_avx2_x##p##trmv(const char* uplo, const char* trans, const char* diag,  \
                                           const int64_t* n, const T* a, const int64_t* lda, T* x, \
                                           const int64_t* incx) {                                  \
    using namespace qel;                                                                           \
    if (*n > 0)                                                                                    \
      trmv(decode_uplo(*uplo), decode_op(*trans, Op::conjugate_transpose), decode_diag(*diag), *n, \
           a, *lda, x, *incx);                                                                     \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_x##p##trmv_in_thread(                                              \
      const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a,         \
      const int64_t* lda, T* x, const int64_t* incx, const int64_t* k, const T* xs) {              \
    using namespace qel;                                                                           \
    if (*n > 0)                                                                                    \
      trmv_part(decode_uplo(*uplo), decode_op(*trans, Op::conjugate_transpose),                    \
                decode_diag(*diag), *n, a, *lda, start(x, *k, *incx), *incx, *k, xs, 1);           \
  }
// Real and complex types share these entries. In the diagonal blocks a conjugate transpose
// conjugates only if T is complex; for real types it runs as a plain transpose.
QEL_FOR_SDCZ(TRMV)
