// Triangular solves of batches: solve_batch turns every case into forward substitution from the
// left, `solve` picks the rule that rounds, and solve_rows in solve.hpp finishes the unknowns.

#include "blas/compact/options.hpp"
#include "blas/compact/solve.hpp"
#include "kernel_api/compact.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// What finishes an unknown: nothing, the reciprocal of the pivot, or a division by it.
enum class Diagonal { unit, multiply, divide };

// ---- real ----

template <class E>
struct RealRule {
  View<E> pivots;
  Diagonal diagonal;

  void prepare(int i, int64_t group, E pivot, bool) const {
    pivots.set(i, 0, diagonal == Diagonal::divide ? pivot : one<E>() / pivot, group);
  }
  E operator()(E t, E x, E y) const { return fnma(x, y, t); }
  template <int W>
  void finish(E (&t)[W], int i, int64_t group) const {
    const E pivot = pivots(i, 0, group);
    if (diagonal == Diagonal::divide)
      EACH(j, W) t[j] = t[j] / pivot;
    else
      EACH(j, W) t[j] = t[j] * pivot;
  }
};

// Sources are summed apart, in fours and the rest of them as a pair and a single one. Each sum
// starts from zero and is subtracted once.
template <class E>
struct RealSumRule : RealRule<E> {
  static constexpr int terms = 4;
  E operator()(E t, const View<E>& x, const View<E>& y) const {
    E sum{};
    EACH(q, 4) sum = fma(x(0, q), y(q, 0), sum);
    return t - sum;
  }
  template <class Factor, class Source>
  E subtract(E t, int sources, const Factor& factor, const Source& source) const {
    if (sources >= 2) t = t - fma(factor(1), source(1), fma(factor(0), source(0), E{}));
    if (sources % 2) t = t - fma(factor(sources - 1), source(sources - 1), E{});
    return t;
  }
};

// ---- complex ----

// A division is a product with conj(d) and then with 1 / |d|^2, a reciprocal is both in one.
template <class E, bool conjugated>
struct ComplexRule {
  static constexpr bool whole = sizeof(Part<E>) == 32;
  static constexpr Im right = whole ? Im::ir : Im::ri;  // in a product with a reciprocal
  View<E> pivots;
  Diagonal diagonal;
  bool upper_right;

  void prepare(int i, int64_t group, E pivot, bool first) const {
    const NormDivisor<Re::ii, Part<E>> by(pivot);
    const E d = conjugated ? by.d : conj(by.d);
    const auto r = one<Part<E>>() / by.square;
    if (diagonal == Diagonal::divide) {
      pivots.set(i, 0, d, group);
      return pivots.set(i, 1, {r * by.scale, Part<E>{}}, group);
    }
    const E inverse = odd_quotients({d.re * r, d.im * r}, d, by.square, first);
    pivots.set(i, 0, {inverse.re * by.scale, inverse.im * by.scale}, group);
  }
  E operator()(E t, E x, E y) const {
    return t + (conjugated ? minus_product<Re::ii, Im::ir>(conj(x), y)
                           : minus_product<Re::ii, Im::ri>(x, y));
  }
  template <int W>
  void finish(E (&t)[W], int i, int64_t group) const {
    if (diagonal == Diagonal::unit) return;
    const E d = pivots(i, 0, group);
    if (diagonal == Diagonal::multiply) {
      EACH(j, W) t[j] = product<Re::rr, right>(d, t[j]);
      return;
    }
    const auto r = pivots(i, 1, group).re;
    EACH(j, W) {
      const E x = conjugated ? product<Re::rr, Im::ir>(d, t[j]) : product<Re::ii, Im::ri>(d, t[j]);
      t[j] = {x.re * r, x.im * r};
    }
  }

 private:
  // Registers of double precision have quotients in place of the products with r: for the real part
  // in the outer lanes, for both in the later columns of an upper triangle on the right.
  E odd_quotients(E inverse, E d, Part<E> square, bool first) const {
    if constexpr (whole && sizeof(RealIn<E>) == 8) {
      const auto re = d.re / square;
      if (upper_right && !first) return {re, d.im / square};
      inverse.re = {_mm256_blend_pd(inverse.re.v, re.v, 0b1001)};
    }
    return inverse;
  }
};

// ---- all ----

// Forward substitution for n unknowns of all systems; b(u, s) starts as its multiple. Sources count
// from the first one on, or from the nearest one back.
template <class E, class Rule>
void substitute(const Systems<E>& systems, int64_t n, const Rule& rule, bool nearest_first,
                const Multiple<E>& start) {
  const auto& [groups, count, a, b] = systems;
  const auto prepare = [&](int count, int64_t first) {
    for (int64_t group = 0; group < groups; ++group)
      for (int i = 0; i < count; ++i)
        if (rule.diagonal == Diagonal::unit)
          rule.pivots.set(i, 0, one<E>(), group);
        else
          rule.prepare(i, group, a(first + i, first + i, group), first + i == 0);
  };
  if (!nearest_first)
    return in_blocks<solve_rows_most<E, Rule>>(n, [&](auto h, int64_t first) {
      prepare(h, first);
      solve_rows<h>(systems, first, rule, start);
    });
  if constexpr (terms<Rule> == 1)
    for (int64_t u = 0; u < n; ++u) {
      prepare(1, u);
      in_runs<is_scalar<E> ? 1 : 4>(count, [&](auto w, int64_t s) {
        tile<1, w>(groups, b.from(u, s), a.from(u, u - 1).spaced(1, -1),
                   b.from(u - 1, s).spaced(-1, 1), u, rule, start,
                   [&](auto& t, int64_t group) { rule.finish(t[0], 0, group); });
      });
    }
}

struct Options {
  Side side;
  Uplo uplo;
  Op op;
  Diag diag;
};

// Which rule rounds, and for which of the systems.
template <class E, class T>
void solve(const Options& options, int64_t n, const Systems<E>& systems, T alpha) {
  const auto [side, uplo, op, diag] = options;
  const bool right = side == Side::right, right_as_stored = right && op == Op::none;
  const bool nearest_first = right_as_stored && uplo == Uplo::lower;
  const bool upper_right = right_as_stored && uplo == Uplo::upper;
  const Diagonal diagonal = diag == Diag::unit ? Diagonal::unit
                            : right            ? Diagonal::multiply
                                               : Diagonal::divide;
  Scratch<E, 4, 2, most_groups> scratch;
  const View<E> pivots = scratch.view();
  const auto solve_with = [&](const auto& rule, int64_t first, int64_t count) {
    substitute(Systems<E>{systems.groups, count, systems.a, systems.b.from(0, first)}, n, rule,
               nearest_first, Multiple<E>(alpha));
  };
  if constexpr (Complex<T>) {
    if (is_conjugated(op))
      solve_with(ComplexRule<E, true>{pivots, diagonal, upper_right}, 0, systems.count);
    else
      solve_with(ComplexRule<E, false>{pivots, diagonal, upper_right}, 0, systems.count);
  } else if constexpr (sizeof(E) == 32) {
    if (upper_right)
      solve_with(RealSumRule<E>{{pivots, diagonal}}, 0, systems.count);
    else
      solve_with(RealRule<E>{pivots, diagonal}, 0, systems.count);
  } else if (diagonal == Diagonal::divide) {  // narrow lanes do so in an odd last column only
    const int64_t pairs = systems.count & -2;
    solve_with(RealRule<E>{pivots, Diagonal::multiply}, 0, pairs);
    solve_with(RealRule<E>{pivots, Diagonal::divide}, pairs, systems.count - pairs);
  } else {
    solve_with(RealRule<E>{pivots, diagonal}, 0, systems.count);
  }
}

template <class E>
void scale(int64_t groups, int64_t m, int64_t n, const View<E>& b, const Multiple<E>& alpha) {
  for (int64_t group = 0; group < groups; ++group)
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        E t[1][1];
        alpha(t, b.from(i, j).from_group(group));
        b.set(i, j, t[0][0], group);
      }
}

// An operation or a diagonal of any other code asks for no solve: B is scaled, and that is all.
template <class T>
void solve_batch(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag,
                 int64_t m, int64_t n, T alpha, const Real<T>* a, int64_t lda, Real<T>* b,
                 int64_t ldb, int32_t format, int64_t matrices) {
  if (layout == row_major) std::swap(m, n);
  const auto op = decode_op(transa);
  const auto diagonal = decode_diag(diag);
  const bool only_scaled = is_zero(alpha) || !op || !diagonal;
  if (m < 1 || n < 1) return;
  const Options options{decode_side(side, layout), decode_uplo(uplo, layout), op.value_or(Op::none),
                        diagonal.value_or(Diag::unit)};

  // Every case is forward substitution from the left, with the matrices turned or read backwards.
  const bool right = options.side == Side::right, turn = is_transposed(options.op) != right,
             backwards = (options.uplo == Uplo::lower) == turn;
  const int64_t order = right ? n : m, systems = right ? m : n;
  const int64_t w = std::max<int64_t>(width<T>(format), 1);
  const Batch<T> triangle = read_only<T>(a, lda, order, w), unknowns{b, ldb, n, w};
  const auto work = [&]<class E>(E, int64_t group, int64_t lane, int64_t groups) {
    View<E> x = unknowns.template view<E>(group, lane), l = triangle.template view<E>(group, lane);
    if (only_scaled) return scale(groups, m, n, x, Multiple<E>(alpha));
    if (right) x = x.turned();
    if (turn) l = l.turned();
    if (backwards) l = l.rows_back(order).cols_back(order), x = x.rows_back(order);
    solve(options, order, Systems<E>{groups, systems, l, x}, alpha);
  };
  for_each_run<T>(w, matrices / w, triangle.bytes() + unknowns.bytes(), work);
}

}  // namespace

#define TRSM(p, T)                                                                                \
  QEL_EXPORT void qel_blas_avx2_x##p##trsm_compact(                                               \
      int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m,        \
      int64_t n, T alpha, const Real<T>* a, int64_t lda, Real<T>* b, int64_t ldb, int32_t format, \
      int64_t matrices) {                                                                         \
    solve_batch(layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, matrices); \
  }
QEL_FOR_SDCZ(TRSM)
