#include "blas/compact/gemm.hpp"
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
  static constexpr int terms = 1;
  Diagonal diagonal;
  View<E> pivots;

  RealRule(const View<E>& pivots, Diagonal diagonal, auto...)
      : diagonal(diagonal), pivots(pivots) {}
  void prepare(int i, int64_t group, E pivot, auto...) const {
    pivots.set(i, 0, diagonal == Diagonal::divide ? pivot : one<E>() / pivot, group);
  }
  E operator()(E t, E x, E y) const { return fnma(x, y, t); }
  template <int W>
  void finish(E (&t)[W], int i, int64_t group) const {
    const E pivot = pivots(i, 0, group);
    if (diagonal == Diagonal::divide)
      for_each_of<1, W>([&](int, int j) { t[j] = t[j] / pivot; });
    else
      for_each_of<1, W>([&](int, int j) { t[j] = t[j] * pivot; });
  }
};

// Sources are summed apart, in fours and the rest of them as a pair and a single one. Each sum
// starts from zero and is subtracted once.
template <class E>
struct RealSumRule : RealRule<E> {
  static constexpr int terms = 4;
  using RealRule<E>::RealRule;
  E operator()(E t, const View<E>& x, const View<E>& y) const {
    E sum{};
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) sum = fma(x(0, q), y(q, 0), sum);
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
  static constexpr int terms = 1;
  static constexpr bool whole = sizeof(Part<E>) == 32;
  static constexpr Im right = whole ? Im::ir : Im::ri;  // in a product with a reciprocal
  Diagonal diagonal;
  View<E> pivots;
  bool upper_right;

  ComplexRule(const View<E>& pivots, Diagonal diagonal, bool upper_right)
      : diagonal(diagonal), pivots(pivots), upper_right(upper_right) {}

  void prepare(int i, int64_t group, E pivot, bool first) const {
    const Divisor<Re::ii, Part<E>> by(pivot);
    const E d = conjugated ? by.d : conj(by.d);
    const auto r = one<Part<E>>() / by.square;
    if (diagonal == Diagonal::divide) {
      pivots.set(i, 0, d, group);
      return pivots.set(i, 1, {r * by.scale, Part<E>{}}, group);
    }
    E inverse{d.re * r, d.im * r};
    if constexpr (whole && sizeof(RealIn<E>) == 8) {
      // Double precision divides instead in the outer lanes, and in all of them for the later
      // columns of an upper triangle on the right.
      const auto quotient = d.re / by.square;
      inverse.re = {_mm256_blend_pd(inverse.re.v, quotient.v, 0b1001)};
      if (upper_right && !first) inverse = {quotient, d.im / by.square};
    }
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
    if (diagonal == Diagonal::multiply)
      return for_each_of<1, W>([&](int, int j) { t[j] = product<Re::rr, right>(d, t[j]); });
    const auto r = pivots(i, 1, group).re;
    for_each_of<1, W>([&](int, int j) {
      const E x = conjugated ? product<Re::rr, Im::ir>(d, t[j]) : product<Re::ii, Im::ri>(d, t[j]);
      t[j] = {x.re * r, x.im * r};
    });
  }
};

// ---- all ----

// Forward substitution for n unknowns of all systems; b(u, s) starts as its multiple. Sources count
// from the first one on, or from the nearest one back.
template <class Rule, class E>
void solve(int64_t groups, int64_t n, int64_t systems, View<E> a, View<E> b, Diagonal diagonal,
           bool nearest_first, bool upper_right, const Multiple<E>& start) {
  constexpr int rows = solve_rows_most<E, Rule>;
  Scratch<E, rows, 2, most_groups> scratch;
  const Rule rule(scratch.view(), diagonal, upper_right);
  const auto prepare = [&](int count, int64_t first) {
    for (int64_t group = 0; group < groups; ++group)
      for (int i = 0; i < count; ++i)
        if (diagonal == Diagonal::unit)
          rule.pivots.set(i, 0, one<E>(), group);
        else
          rule.prepare(i, group, a(first + i, first + i, group), first + i == 0);
  };
  if (!nearest_first)
    return in_blocks<rows>(n, [&](auto h, int64_t first) {
      prepare(h, first);
      solve_rows<h>(groups, first, systems, a, b, rule, start);
    });
  if constexpr (Rule::terms == 1)
    for (int64_t u = 0; u < n; ++u) {
      prepare(1, u);
      in_runs<is_single<E>  ? 1
              : is_split<E> ? 3
                            : 6>(systems, [&](auto w, int64_t s) {
        tile<1, w>(groups, b.from(u, s), a.from(u, u - 1).spaced(1, -1),
                   b.from(u - 1, s).spaced(-1, 1), u, rule, start,
                   [&](E(&t)[1][w], int64_t group) { rule.finish(t[0], 0, group); });
      });
    }
}

template <class T>
void solve_batch(int32_t layout, int32_t side, int32_t uplo, int32_t op, int32_t diag, int64_t m,
                 int64_t n, T alpha, const Real<T>* a, int64_t lda, Real<T>* b, int64_t ldb,
                 int32_t format, int64_t matrices) {
  const bool row = layout == row_major, right = side != 141 + row, lower = uplo == 122 - row,
             trans = op != as_stored;
  if (row) std::swap(m, n);  // the same memory, column by column: the transposed problem
  const bool known = op >= as_stored && op <= conjugate_transposed && (diag == 131 || diag == 132);
  if (m < 1 || n < 1 || (!known && !is_zero(alpha))) return;

  const int64_t w = std::max<int64_t>(width<T>(format), 1), order = right ? n : m,
                systems = right ? m : n;
  const bool turn = trans != right, backward = lower == turn;
  const Batch<T> triangle = read_only<T>(a, lda, order, w), unknowns{b, ldb, n, w};
  for_each_run<T>(
      w, matrices / w, triangle.bytes() + unknowns.bytes(),
      [&]<class E>(E, int64_t group, int64_t lane, int64_t groups) {
        View<E> x = unknowns.template view<E>(group, lane);
        if (right) x = x.turned();
        const Multiple<E> start(alpha);
        if (is_zero(alpha)) {
          for (int64_t g = 0; g < groups; ++g)
            for (int64_t j = 0; j < systems; ++j)
              for (int64_t i = 0; i < order; ++i) x.set(i, j, E{}, g);
          return;
        }
        View<E> l = triangle.template view<E>(group, lane);
        if (turn) l = l.turned();
        if (backward) l = l.rows_back(order).cols_back(order), x = x.rows_back(order);
        const bool nearest_first = right && lower && !trans,
                   upper_right = right && !lower && !trans;
        const Diagonal diagonal = diag == 132 ? Diagonal::unit
                                  : right     ? Diagonal::multiply
                                              : Diagonal::divide;
        const auto solve_all = [&]<class Rule>(int64_t from, int64_t count, Diagonal diagonal) {
          solve<Rule>(groups, order, count, l, x.from(0, from), diagonal, nearest_first,
                      upper_right, start);
        };
        if constexpr (Complex<T>) {
          if (op == conjugate_transposed)
            return solve_all.template operator()<ComplexRule<E, true>>(0, systems, diagonal);
          solve_all.template operator()<ComplexRule<E, false>>(0, systems, diagonal);
        } else if constexpr (sizeof(E) == 32) {
          if (upper_right)
            return solve_all.template operator()<RealSumRule<E>>(0, systems, diagonal);
          solve_all.template operator()<RealRule<E>>(0, systems, diagonal);
        } else {
          // Narrow lanes on the left divide in an odd last column only.
          const int64_t last = diagonal == Diagonal::divide ? systems % 2 : 0;
          solve_all.template operator()<RealRule<E>>(
              0, systems - last, diagonal == Diagonal::divide ? Diagonal::multiply : diagonal);
          solve_all.template operator()<RealRule<E>>(systems - last, last, diagonal);
        }
      });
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
