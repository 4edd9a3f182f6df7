#include "blas/compact/lanes.hpp"
#include "kernel_api/compact.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// Copies one line of `count` matrices into its slots or back. A complex matrix is a real one with
// twice the reals in a line: each part has lanes of its own.
template <int w, bool packing, class R>
void copy_line(int64_t reals, R* const* lines, int64_t count, R* slots) {
  const auto copy = [&](int64_t lanes) {
    for (int64_t i = 0; i < reals; ++i)
      for (int64_t lane = 0; lane < lanes; ++lane)
        if constexpr (packing)
          slots[i * w + lane] = lines[lane][i];
        else
          lines[lane][i] = slots[i * w + lane];
  };
  if (count == w)
    copy(w);
  else
    copy(count);
}

// Lanes that no matrix occupies hold the identity, so that every routine can compute on them.
template <class T>
void fill_spare_lanes(int64_t line, int64_t length, int64_t w, int64_t used, Real<T>* slots) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  for (int64_t i = 0; i < length * parts; ++i)
    std::fill(slots + i * w + used, slots + (i + 1) * w, Real<T>(i == line * parts));
}

template <int w, bool packing, class T>
void copy_batch(int64_t lines, int64_t length, T* const* a, int64_t lda, Real<T>* ap, int64_t ldap,
                int64_t matrices) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  for (; matrices > 0; matrices -= w, a += w) {
    const int64_t used = std::min<int64_t>(matrices, w);
    for (int64_t line = 0; line < lines; ++line, ap += ldap * w * parts) {
      Real<T>* from[w];
      for (int64_t lane = 0; lane < used; ++lane)
        from[lane] = reinterpret_cast<Real<T>*>(a[lane] + line * lda);
      copy_line<w, packing>(length * parts, from, used, ap);
      if (packing && used < w) fill_spare_lanes<T>(line, length, w, used, ap);
    }
  }
}

template <bool packing, class T>
void copy(int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda, Real<T>* ap, int64_t ldap,
          int32_t format, int64_t matrices) {
  if (m < 1 || n < 1) return;
  if (layout != column_major) std::swap(m, n);
  constexpr int half = 16 / sizeof(Real<T>);
  if (format == 181) copy_batch<half, packing>(n, m, a, lda, ap, ldap, matrices);
  if (format == 182) copy_batch<2 * half, packing>(n, m, a, lda, ap, ldap, matrices);
  if (format == 183) copy_batch<4 * half, packing>(n, m, a, lda, ap, ldap, matrices);
}

}  // namespace

#define PACK(p, T)                                                                       \
  QEL_EXPORT void qel_blas_avx2_x##p##gepack_compact(                                    \
      int32_t layout, int64_t m, int64_t n, const T* const* a, int64_t lda, Real<T>* ap, \
      int64_t ldap, int32_t format, int64_t matrices) {                                  \
    copy<true>(layout, m, n, const_cast<T* const*>(a), lda, ap, ldap, format, matrices); \
  }                                                                                      \
  QEL_EXPORT void qel_blas_avx2_x##p##geunpack_compact(                                  \
      int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda, const Real<T>* ap, \
      int64_t ldap, int32_t format, int64_t matrices) {                                  \
    copy<false>(layout, m, n, a, lda, const_cast<Real<T>*>(ap), ldap, format, matrices); \
  }
QEL_FOR_SDCZ(PACK)
