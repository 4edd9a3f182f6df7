// Cholesky factorisations of batches: `factor` picks the roundings, `cholesky` goes down the
// diagonal, and solve_panel in blas/compact/solve.hpp finishes the rows beside it.

#include "blas/compact/solve.hpp"
#include "kernel_api/compact_lapack.hpp"
#include "lapack/compact/frame.hpp"
#include "lapack/compact/rules.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// The factor is f(k, j) for k <= j: an element of U, or of L at its mirrored place. Row k of it
// comes from the rows before.

// The square on the diagonal in registers, when the sources before it are subtracted.
template <int n, class E>
[[gnu::always_inline]] inline void factor_square(E (&t)[n][n], int64_t group,
                                                 const View<E>& reciprocals) {
  EACH(p, n) {
    t[p][p] = sqrt(t[p][p]);
    const E r = RealRounding::reciprocal(t[p][p]);
    reciprocals.set(p, 0, r, group);
    EACH(j, n)
      if (j > p) t[p][j] = t[p][j] * r;
    EACH(i, n)
      EACH(j, n)
        if (j >= i && i > p) t[i][j] = RealRounding::subtract(t[i][j], t[p][i], t[p][j]);
  }
}

template <class E>
void cholesky(int64_t groups, int64_t n, View<E> f) {
  constexpr int block = 4;
  Scratch<E, block, 1, most_groups> scratch;
  const View<E> reciprocals = scratch.view(), turned = f.turned();
  const PivotRule<E, RealRounding> rule{reciprocals};
  const auto factor = [&](auto& t, int64_t group) { factor_square(t, group, reciprocals); };
  in_blocks<block>(n, [&](auto h, int64_t k) {
    const View<E> corner = f.from(k, k);
    if (k) tile<h, h, Shape::upper>(groups, corner, turned.from(k, 0), f.from(0, k), k, rule);
    tile<h, h, Shape::upper>(groups, corner, corner, corner, NoTerms{}, rule, AsStored{}, factor);
    solve_panel(Systems<E>{groups, n - k - h, turned, f.from(0, k + h)}, k, h, rule);
  });
}

// ---- complex ----

// In the processor's own format. The imaginary part fuses another product in large lower triangles.
template <Im im>
struct NativeCholesky {
  template <class E>
  static E subtract(E t, E x, E pivot_line) {
    return t - product<Re::rr, im>(conj(pivot_line), x);
  }
  template <class E>
  static E multiplier(E t, E r) {
    return product(t, r);
  }
  template <class V>
  static Split<V> reciprocal(V root) {
    const V square = root * root, zero{};
    return {(root + zero) / square, root * zero / square};
  }
  template <class E>
  static Part<E> pivot(const View<E>& line, int64_t terms, int64_t group, Part<E> d) {
    for (int64_t k = 0; k < terms; ++k) {
      const E x = line(k, 0, group);
      d = d - fma(x.re, x.re, x.im * x.im);
    }
    return d;
  }
};

// In the others. The terms of a pivot are summed in eights, and the rest singly; or all together,
// as groups of eight in double precision do it.
template <bool together>
struct GenericCholesky {
  template <class E>
  static E subtract(E t, E x, E pivot_line) {
    const E p = conj(pivot_line), minus = minus_product<Re::ii, Im::ir>(p, x);
    // The two precisions differ in the sign of a zero.
    return {sizeof(RealIn<E>) == 4 ? t.re - product<Re::ii>(p, x).re : t.re + minus.re,
            t.im + minus.im};
  }
  template <class E>
  static E multiplier(E t, E r) {
    return product(t, r);
  }
  template <class V>
  static Split<V> reciprocal(V root) {
    return smith_reciprocal(Split<V>{root, V{}});
  }
  template <class E>
  static Part<E> pivot(View<E> line, int64_t terms, int64_t group, Part<E> d) {
    const auto next = [&] {
      const E x = line(0, 0, group);
      line = line.from(1, 0);
      return x;
    };
    const int64_t block = together ? terms : 8;
    for (; terms > 0 && terms >= block; terms -= block) {
      Part<E> sum{};
      for (int64_t q = 0; q < block; ++q) {
        const E x = next();
        sum = fma(x.im, x.im, fma(x.re, x.re, sum));
      }
      d = d - sum;
    }
    for (; terms > 0; --terms) {
      const E x = next();
      d = d - fma(x.im, x.im, x.re * x.re);
    }
    return d;
  }
};

// Only the real part of the diagonal counts.
template <class Rounding, class E>
void cholesky(int64_t groups, int64_t n, View<E> f) {
  Scratch<E, 1, 1, most_groups> scratch;
  const View<E> reciprocals = scratch.view();
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t group = 0; group < groups; ++group) {
      const auto root = sqrt(Rounding::pivot(f.from(0, j), j, group, f(j, j, group).re));
      f.set(j, j, {root, Part<E>{}}, group);
      reciprocals.set(0, 0, Rounding::reciprocal(root), group);
    }
    solve_panel(Systems<E>{groups, n - j - 1, f.turned(), f.from(0, j + 1)}, j, 1,
                PivotRule<E, Rounding>{reciprocals});
  }
}

// ---- the batch ----

template <class T>
void factor(int32_t layout, Uplo uplo, int64_t n, Real<T>* a, int64_t lda, int64_t* info,
            int32_t format, int64_t matrices) {
  const bool upper = uplo == Uplo::upper;
  const auto work = [&]<class E>(View<E> view, int64_t, int64_t, int64_t groups, bool native) {
    const View<E> f = upper ? view : view.turned();
    if constexpr (!Complex<T>)
      return cholesky(groups, n, f);
    else {
      if constexpr (sizeof(Part<E>) == 32) {
        if (native && !upper && n >= 6) return cholesky<NativeCholesky<Im::ir>>(groups, n, f);
        if (native) return cholesky<NativeCholesky<Im::ri>>(groups, n, f);
        if constexpr (std::same_as<T, ComplexDouble>)
          if (format == 183) return cholesky<GenericCholesky<true>>(groups, n, f);
      }
      cholesky<GenericCholesky<false>>(groups, n, f);
    }
  };
  *info = for_each_matrix<T>(layout, n, a, lda, format, matrices, work) ? 0 : -7;
}

}  // namespace

#define CHOLESKY(p, T)                                                                     \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##potrf_compact_ps(                                \
      const int32_t* layout, const int32_t* uplo, const int64_t* n, Real<T>* a,            \
      const int64_t* lda, int64_t* info, const int32_t* format, const int64_t* matrices) { \
    factor<T>(*layout, decode_uplo(*uplo), *n, a, *lda, info, *format, *matrices);         \
  }
QEL_FOR_SDCZ(CHOLESKY)
