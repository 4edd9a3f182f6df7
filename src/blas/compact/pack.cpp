// Batches of matrices from the caller's arrays into compact storage and back.

#include "blas/compact/lanes.hpp"
#include "blas/compact/options.hpp"
#include "kernel_api/compact.hpp"
#include "simd/transpose.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// The same line of each matrix of a group.
template <class T>
struct Lines {
  T* const* a;
  int64_t offset;
  Real<T>* operator[](int64_t lane) const { return reinterpret_cast<Real<T>*>(a[lane] + offset); }
};

// Moves element i of the first `lanes` lines to lane after lane of slot i, or back.
template <int w, bool packing, class T, class R>
void copy_singly(int64_t i, int64_t reals, Lines<T> lines, int64_t lanes, R* slots) {
  for (; i < reals; ++i)
    for (int64_t lane = 0; lane < lanes; ++lane)
      if constexpr (packing)
        slots[i * w + lane] = lines[lane][i];
      else
        lines[lane][i] = slots[i * w + lane];
}

// All lanes, N by N elements at a time while the line has as many; returns where it stopped.
template <int N, int w, bool packing, class T, class R>
int64_t copy_blocks(int64_t i, int64_t reals, Lines<T> lines, R* slots) {
  using V = Vec<R, N>;
  for (; i + N <= reals; i += N)
    for (int lane = 0; lane < w; lane += N) {
      const auto line = [&](int q) { return lines[lane + q] + i; };
      const auto slot = [&](int q) { return slots + (i + q) * w + lane; };
      V block[N];
      EACH(q, N) block[q] = load<V>(packing ? line(q) : slot(q));
      transpose(block);
      EACH(q, N) store(packing ? slot(q) : line(q), block[q]);
    }
  return i;
}

// Lanes that no matrix occupies hold the identity, so that every routine can compute on them.
template <class T>
void fill_spare_lanes(int64_t line, int64_t length, int64_t w, int64_t used, Real<T>* slots) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  for (int64_t i = 0; i < length * parts; ++i)
    std::fill(slots + i * w + used, slots + (i + 1) * w, Real<T>(i == line * parts));
}

// A complex matrix is a real one with twice the reals in a line: each part has lanes of its own.
template <int w, bool packing, class T>
void copy_batch(int64_t lines, int64_t length, T* const* a, int64_t lda, Real<T>* ap, int64_t ldap,
                int64_t matrices) {
  using R = Real<T>;
  constexpr int parts = sizeof(T) / sizeof(R), whole = std::min<int>(w, 32 / sizeof(R));
  for (; matrices > 0; matrices -= w, a += w) {
    const int64_t used = std::min<int64_t>(matrices, w);
    // Without gaps a matrix is a single line.
    const bool dense = used == w && lda == length && ldap == length;
    const int64_t runs = dense ? 1 : lines, reals = (dense ? lines : 1) * length * parts;
    for (int64_t line = 0; line < runs; ++line) {
      R* const slots = ap + line * ldap * w * parts;
      const Lines<T> from{a, line * lda};
      int64_t done = 0;
      if (used == w) {
        done = copy_blocks<whole, w, packing>(0, reals, from, slots);
        if constexpr (whole * sizeof(R) == 32)
          done = copy_blocks<whole / 2, w, packing>(done, reals, from, slots);
      }
      copy_singly<w, packing>(done, reals, from, used, slots);
      if (packing && used < w) fill_spare_lanes<T>(line, length, w, used, slots);
    }
    ap += lines * ldap * w * parts;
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
