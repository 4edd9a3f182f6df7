// LU factorisations of batches: `factor` picks the roundings, `lu` goes down the diagonal, and
// solve_panel in blas/compact/solve.hpp finishes the rows and columns beside it.

#include "blas/compact/solve.hpp"
#include "kernel_api/compact_lapack.hpp"
#include "lapack/compact/frame.hpp"
#include "lapack/compact/rules.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

template <class Rounding, int n, class E>
[[gnu::always_inline]] inline void factor_square(E (&t)[n][n], int64_t group,
                                                 const View<E>& reciprocals) {
  EACH(p, n) {
    const E r = Rounding::reciprocal(t[p][p]);
    reciprocals.set(p, 0, r, group);
    EACH(i, n)
      if (i > p) {
        t[i][p] = Rounding::multiplier(t[i][p], r);
        EACH(j, n)
          if (j > p) t[i][j] = Rounding::subtract(t[i][j], t[i][p], t[p][j]);
      }
  }
}

// The block on the diagonal is factored in registers when its sources are subtracted; then follow
// its rows of U and its columns of L.
template <class Rounding, class E>
void lu(int64_t groups, int64_t m, int64_t n, View<E> a) {
  constexpr int block = is_split<E> ? 2 : 4;
  Scratch<E, block, 1, most_groups> scratch;
  const View<E> reciprocals = scratch.view(), turned = a.turned();
  const LeadingRule<E, Rounding> upper;
  const auto factor = [&](auto& t, int64_t group) {
    factor_square<Rounding>(t, group, reciprocals);
  };
  in_blocks<block>(std::min(m, n), [&](auto h, int64_t k) {
    const View<E> corner = a.from(k, k);
    if (k) multiply(groups, h, h, k, corner, a.from(k, 0), a.from(0, k), upper);
    tile<h, h>(groups, corner, corner, corner, NoTerms{}, upper, AsStored{}, factor);
    solve_panel(Systems<E>{groups, n - k - h, a, a.from(0, k + h)}, k, h, upper);
    solve_panel(Systems<E>{groups, m - k - h, turned, turned.from(0, k + h)}, k, h,
                PivotRule<E, Rounding>{reciprocals});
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
  constexpr bool whole = sizeof(Part<E>) == 32, single = std::same_as<RealIn<E>, float>;
  if constexpr (whole && !single) {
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
