// Cholesky factorisations of small matrices: `cholesky` in potrf.hpp takes small orders element by
// element, larger ones by panels.

#include "lapack/potrf.hpp"

#include "kernel_api/factorizations.hpp"

using namespace qel;
using namespace qel::lapack;

// Defines three entry points for one element type, which differ in how they pick the triangle and
// report the result. The first decodes uplo, takes whatever is not upper as lower, and stores the
// result in info even when it is 0. The other two ignore their first argument, have the triangle
// fixed by name, and write info only for a nonzero result. So a result of 3 reaches info through
// all three, but after a 0 the last two leave the caller's earlier value standing.
#define POTRF(p, T)                                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##potrf_small(const char* uplo, const int64_t* n, T* a, \
                                                      const int64_t* lda, int64_t* info) {      \
    *info = decode_uplo(*uplo) == Uplo::upper                                                   \
                ? cholesky<Uplo::upper, PivotTest::first>(*n, a, *lda)                          \
                : cholesky<Uplo::lower, PivotTest::first>(*n, a, *lda);                         \
  }                                                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##potrf_u_small(const char*, const int64_t* n, T* a,    \
                                                        const int64_t* lda, int64_t* info) {    \
    if (const auto column = cholesky<Uplo::upper, PivotTest::with_the_rest>(*n, a, *lda))       \
      *info = column;                                                                           \
  }                                                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##potrf_l_small(const char*, const int64_t* n, T* a,    \
                                                        const int64_t* lda, int64_t* info) {    \
    if (const auto column = cholesky<Uplo::lower, PivotTest::with_the_rest>(*n, a, *lda))       \
      *info = column;                                                                           \
  }
QEL_FOR_SDCZ(POTRF)
