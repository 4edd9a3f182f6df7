/*
 * Exports the LU factorisation and the solve that uses it, each handed straight to a kernel. getrf
 * overwrites a with the factors and notes the row exchanges in ipiv; getrs needs both as they were
 * left, so it comes second, and only after an info of 0.
 */
#include "core_api/lapack.hpp"

#include "kernel_api/lu.hpp"

using namespace qel;

#define LU(p, T)                                                                                   \
  QEL_EXPORT void qel_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a,                  \
                                        const int64_t* lda, int64_t* ipiv, int64_t* info) {        \
    kernel::qel_lapack_ps_avx2_##p##getrf_small(m, n, a, lda, ipiv, info);                         \
  }                                                                                                \
  QEL_EXPORT void qel_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs,  \
                                        const T* a, const int64_t* lda, const int64_t* ipiv, T* b, \
                                        const int64_t* ldb, int64_t* info) {                       \
    kernel::qel_lapack_ps_avx2_##p##getrs_small(trans, n, nrhs, a, lda, ipiv, b, ldb, info);       \
  }
// One pair for each type; both routines report through info, not through a return value.
QEL_FOR_SDCZ(LU)
