// QR factorisations of small matrices: `factor` picks code for a fixed order or for any, from
// geqrf.hpp.

#include "lapack/geqrf.hpp"

#include "kernel_api/factorizations.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// work(0) answers with the workspace that a caller needs to give, though none is used. An empty
// square leaves it alone.
template <class T>
void factor(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork) {
  if (lwork != -1) {
    if (m == n && n <= 0) return;
    if (m != n || n > 5)
      qr(m, n, a, lda, tau);
    else
      with_size<1, 5>(n, [&](auto order) { qr(order, order, a, lda, tau); });
  }
  *work = T{static_cast<Real<T>>(std::max<int64_t>(n, 1))};
}

}  // namespace

#define GEQRF(p, T)                                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##geqrf_small(const int64_t* m, const int64_t* n, T* a, \
                                                      const int64_t* lda, T* tau, T* work,      \
                                                      const int64_t* lwork, int64_t* info) {    \
    *info = 0;                                                                                  \
    factor(*m, *n, a, *lda, tau, work, *lwork);                                                 \
  }
QEL_FOR_SDCZ(GEQRF)
