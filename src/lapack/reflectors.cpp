// Elementary reflectors of small orders: one in reflectors.hpp, two at once in reflector_pair.hpp.

#include "lapack/reflectors.hpp"

#include "kernel_api/lapack_auxiliary.hpp"
#include "lapack/reflector_pair.hpp"

using namespace qel;
using namespace qel::lapack;

// Defines two entry points for one element type, for v = (1, u2) and v = (1, u2, u3). The unnamed
// pointers between the arrays are not read, so the elements of each array must be adjacent. If n
// is not positive, tau and the u are not read either. With x = 1, y = 2, u2 = 3 and tau = 0.5 the
// sum is 7, so x becomes 1 - 3.5 = -2.5 and y becomes 2 - 3 * 3.5 = -8.5.
#define REFLECT(p, T)                                                                              \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##rot2(const int64_t* n, T* x, const int64_t*, T* y,       \
                                               const int64_t*, const T* tau, const T* u2) {        \
    if (*n > 0) reflect_columns<T, 1>(*n, x, *tau, {*u2}, {y});                                    \
  }                                                                                                \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##rot3(const int64_t* n, T* x, const int64_t*, T* y,       \
                                               const int64_t*, T* w, const int64_t*, const T* tau, \
                                               const T* u2, const T* u3) {                         \
    if (*n > 0) reflect_columns<T, 2>(*n, x, *tau, {*u2, *u3}, {y, w});                            \
  }
// The list supplies letter and type here, while the macros below are expanded by hand. There the
// complex case takes gerc instead of ger, because the second vector has to enter the update
// conjugated.
QEL_FOR_SDCZ(REFLECT)

#define APPLY_REFLECTOR(p, T, update)                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##larfx(const char* side, const int64_t* m,               \
                                                const int64_t* n, const T* v, const T* tau, T* c, \
                                                const int64_t* ldc, T* work) {                    \
    apply_reflector(decode_side(*side), *m, *n, v, *tau, c, *ldc, work, core::qel_blas_##p##gemv, \
                    core::qel_blas_##p##update);                                                  \
  }
APPLY_REFLECTOR(d, double, ger)
APPLY_REFLECTOR(c, ComplexFloat, gerc)

#define REFLECT_PAIRWISE(p, T)                                                            \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##apply_2hv(T* a, const T* v, const int64_t* n,   \
                                                    const int64_t* m, const int64_t* lda, \
                                                    const int64_t* ldv) {                 \
    reflect_pairwise(*m, *n, v, *ldv, a, *lda);                                           \
  }
REFLECT_PAIRWISE(d, double)
REFLECT_PAIRWISE(z, ComplexDouble)
