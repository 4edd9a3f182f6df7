#include "blas/compact/solve.hpp"
#include "kernel_api/compact_lapack.hpp"
#include "lapack/compact/frame.hpp"
#include "lapack/compact/rounding.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// Rows of U: x is L.
template <class E, class Rounding>
struct UpperRule {
  static constexpr int terms = 1;
  E operator()(E t, E x, E y) const { return Rounding::subtract(t, x, y); }
  template <int W>
  void finish(E (&)[W], int, int64_t) const {}
  UpperRule from(int64_t) const { return *this; }
};
// Columns of L: x is U. Multipliers are products with the reciprocals of the pivots.
template <class E, class Rounding>
struct LowerRule {
  static constexpr int terms = 1;
  View<E> reciprocals;
  E operator()(E t, E x, E y) const { return Rounding::subtract(t, y, x); }
  template <int W>
  void finish(E (&t)[W], int i, int64_t group) const {
    const E r = reciprocals(i, 0, group);
    for_each_of<1, W>([&](int, int j) { t[j] = Rounding::multiplier(t[j], r); });
  }
  LowerRule from(int64_t i) const { return {reciprocals.from(i, 0)}; }
};

// The n x n block at the head of a, in registers.
template <int n, class Rounding, class E>
void factor_block(int64_t groups, View<E> a, View<E> reciprocals) {
  for (int64_t group = 0; group < groups;
       ++group, a.p += a.next, reciprocals.p += reciprocals.next) {
    E t[n][n];
    for_each_of<n, n>([&](int i, int j) { t[i][j] = a(i, j); });
    for_each_of<n, 1>([&](int k, int) {
      const E r = Rounding::reciprocal(t[k][k]);
      reciprocals.set(k, 0, r);
      for_each_of<n, 1>([&](int i, int) {
        if (i <= k) return;
        t[i][k] = Rounding::multiplier(t[i][k], r);
        for_each_of<1, n>([&](int, int j) {
          if (j > k) t[i][j] = Rounding::subtract(t[i][j], t[i][k], t[k][j]);
        });
      });
    });
    for_each_of<n, n>([&](int i, int j) { a.set(i, j, t[i][j]); });
  }
}

template <class Rounding, class E>
void lu(int64_t groups, int64_t m, int64_t n, View<E> a) {
  constexpr int block = is_split<E> ? 2 : 4;
  Scratch<E, block, 1, most_groups> scratch;
  const View<E> reciprocals = scratch.view(), turned = a.turned();
  in_blocks<block>(std::min(m, n), [&](auto h, int64_t k) {
    const UpperRule<E, Rounding> upper;
    if (k) multiply(groups, h, h, k, a.from(k, k), a.from(k, 0), a.from(0, k), upper);
    factor_block<h, Rounding>(groups, a.from(k, k), reciprocals);
    solve_panel(groups, k, h, n - k - h, a, a.from(0, k + h), upper);
    solve_panel(groups, k, h, m - k - h, turned, turned.from(0, k + h),
                LowerRule<E, Rounding>{reciprocals});
  });
}

// ---- odd cases of double precision ----

// Row-major groups of eight fuse the other product in the multipliers of their first two lanes.
struct FirstLanesRounding : GenericRounding {
  template <class E>
  static E multiplier(E a, E r) {
    const auto usual = product(a, r), other = product<Re::rr, Im::ir>(a, r);
    return {usual.re, {_mm256_blend_pd(usual.im.v, other.im.v, 0b0011)}};
  }
};

// Square matrices of order 3 to 5 fuse the other product in their first step, but for one element.
template <class E>
void first_step(int64_t groups, int64_t n, View<E> a) {
  for (int64_t group = 0; group < groups; ++group, a.p += a.next) {
    const E r = NativeRounding::reciprocal(a(0, 0));
    for (int64_t i = 1; i < n; ++i) a.set(i, 0, product(a(i, 0), r));
    for (int64_t j = 1; j < n; ++j)
      for (int64_t i = 1; i < n; ++i) {
        const E l = a(i, 0), u = a(0, j);
        a.set(i, j,
              a(i, j) - (i == n - 1 && j == 1 ? product(l, u) : product<Re::rr, Im::ir>(l, u)));
      }
  }
}

template <class E>
void lu_complex(int64_t groups, int64_t m, int64_t n, View<E> a, bool native, bool first_lanes) {
  constexpr bool whole = sizeof(Part<E>) == 32, wide = sizeof(RealIn<E>) == 8;
  if constexpr (whole && wide) {
    if (first_lanes) return lu<FirstLanesRounding>(groups, m, n, a);
    if (native && m == n && n >= 3 && n <= 5) {
      first_step(groups, n, a);
      return lu<NativeRounding>(groups, n - 1, n - 1, a.from(1, 1));
    }
  }
  if constexpr (whole)
    if (native) return lu<NativeRounding>(groups, m, n, a);
  lu<GenericRounding>(groups, m, n, a);
}

// ---- the batch ----

template <class T>
void factor(int32_t layout, int64_t m, int64_t n, Real<T>* a, int64_t lda, int64_t* info,
            int32_t format, int64_t matrices) {
  const auto work = [&]<class E>(View<E> view, int64_t, int64_t lane, int64_t groups, bool native) {
    if (m < 1 || n < 1) return;
    if constexpr (Complex<T>)
      lu_complex(groups, m, n, view, native, format == 183 && layout != column_major && lane == 0);
    else
      lu<RealRounding>(groups, m, n, view);
  };
  const int64_t lines = layout == column_major ? n : m;
  *info = for_each_matrix<T>(layout, lines, a, lda, format, matrices, work) ? 0 : -7;
}

}  // namespace

#define LU(p, T)                                                                                 \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrfnp_compact_ps(                                    \
      const int32_t* layout, const int64_t* m, const int64_t* n, Real<T>* a, const int64_t* lda, \
      int64_t* info, const int32_t* format, const int64_t* matrices) {                           \
    factor<T>(*layout, *m, *n, a, *lda, info, *format, *matrices);                               \
  }
QEL_FOR_SDCZ(LU)
