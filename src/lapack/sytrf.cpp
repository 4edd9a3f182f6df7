// Factorisations of small symmetric matrices, by the SymmetricPivoting of sytrf.hpp.

#include "lapack/sytrf.hpp"

#include "kernel_api/factorizations.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// info keeps an earlier finding, and is not cleared.
template <Uplo uplo, class R>
void factor(int64_t n, R* a, int64_t lda, int64_t* ipiv, int64_t& info) {
  // A column without a pivot does not stop the factorisation. The result is the first such column
  // in the order of elimination: if columns 1 and 3 of an upper triangle of order 3 have none, it
  // is 3, as that order starts at the last column.
  const int64_t column = SymmetricPivoting<R, uplo>(n, a, lda).factor(ipiv);
  // Success writes nothing, so the caller must have set info before the call.
  if (column != 0 && info == 0) info = column;
}

}  // namespace

// The triangle is fixed by the name, and the character argument is ignored.
#define SYTRF(p, R)                                                                            \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##sytrf_u_small(                                       \
      const char*, const int64_t* n, R* a, const int64_t* lda, int64_t* ipiv, int64_t* info) { \
    factor<Uplo::upper>(*n, a, *lda, ipiv, *info);                                             \
  }                                                                                            \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##sytrf_l_small(                                       \
      const char*, const int64_t* n, R* a, const int64_t* lda, int64_t* ipiv, int64_t* info) { \
    factor<Uplo::lower>(*n, a, *lda, ipiv, *info);                                             \
  }
QEL_FOR_SD(SYTRF)
