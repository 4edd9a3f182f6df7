// Solves with a triangular matrix. trsv() goes along the diagonal: detail::solve_columns() or
// detail::solve_rows() take the blocks on it, the core library's gemv what lies beside.

#include "blas/level2/trsv.hpp"

#include "kernel_api/level2.hpp"

#define TRSV(p, T)                                                                                 \
  QEL_EXPORT void qel_blas_avx2_x##p##trsv(const char* uplo, const char* trans, const char* diag,  \
                                           const int64_t* n, const T* a, const int64_t* lda, T* x, \
                                           const int64_t* incx) {                                  \
    using namespace qel;                                                                           \
    if (*n > 0)                                                                                    \
      trsv(decode_uplo(*uplo), decode_op(*trans, Op::conjugate_transpose), decode_diag(*diag), *n, \
           a, *lda, x, *incx);                                                                     \
  }
QEL_FOR_SDCZ(TRSV)
