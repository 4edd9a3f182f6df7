// Products of complex batches: multiply_batch in gemm.hpp hands runs of lanes to the `gemm` here,
// whose terms go through the tiles of tile.hpp.

#include "blas/compact/gemm.hpp"
#include "kernel_api/compact.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// Which factors a term conjugates; `x_apart` rounds all four partial products.
enum class Conjugate { none, x, y, both, x_apart };

// Both `x` and `x_apart` give conj(x) * y and differ in rounding alone: for x = 1 + 2i and y = 3 +
// 4i the last line forms 3 + 8 = 11 and 4 - 6 = -2. `both` needs one change of sign, since conj(x)
// * conj(y) is conj(x * y).
template <Conjugate which, class E>
E term(E x, E y) {
  if constexpr (which == Conjugate::none) return product(x, y);
  if constexpr (which == Conjugate::x) return product<Re::ii, Im::ri>(conj(x), y);
  if constexpr (which == Conjugate::y) return product<Re::ii, Im::ir>(x, conj(y));
  if constexpr (which == Conjugate::both) return conj(product(x, y));
  if constexpr (which == Conjugate::x_apart)
    return {x.re * y.re + x.im * y.im, x.re * y.im - x.im * y.re};
}

// t + alpha * term, four fused steps. In whole registers the two of the imaginary part change
// places in every other lane.
template <Conjugate which, class E>
struct FusedTerm {
  E alpha;
  E operator()(E t, E x, E y) const {
    const E p = term<which>(x, y);
    auto first = p.re, second = p.im, by_first = alpha.im, by_second = alpha.re;
    if constexpr (sizeof(Part<E>) == 32) {
      // Odd lanes add alpha.im * p.re before alpha.re * p.im, as narrower registers do in all
      // lanes; even lanes add them the other way round. So the last bit of an imaginary part can
      // depend on a matrix's lane in its group.
      first = even_odd(p.im, p.re), second = even_odd(p.re, p.im);
      by_first = even_odd(alpha.re, alpha.im), by_second = even_odd(alpha.im, alpha.re);
    }
    return {fnma(alpha.im, p.im, fma(alpha.re, p.re, t.re)),
            fma(by_second, second, fma(by_first, first, t.im))};
  }

 private:
  static Part<E> even_odd(Part<E> even, Part<E> odd) {
    // A set bit of the mask takes that lane from `odd`: lanes 1, 3, 5 and 7 of eight floats, or 1
    // and 3 of four doubles.
    if constexpr (sizeof(RealIn<E>) == 4)
      return {(typename Part<E>::Native)_mm256_blend_ps(even.v, odd.v, 0xaa)};
    else
      return {(typename Part<E>::Native)_mm256_blend_pd(even.v, odd.v, 0xa)};
  }
};
// The same, every product and sum rounded.
template <Conjugate which, class E>
struct PlainTerm {
  E alpha;
  E operator()(E t, E x, E y) const {
    const E p = term<which>(x, y);
    return {(t.re + alpha.re * p.re) - alpha.im * p.im, (t.im + alpha.im * p.re) + alpha.re * p.im};
  }
};
template <Conjugate which, class E>
struct TwoTerms {
  static constexpr int terms = 2;
  E alpha;
  E operator()(E t, const View<E>& x, const View<E>& y) const {
    const E p = term<which>(x(0, 0), y(0, 0)), q = term<which>(x(0, 1), y(1, 0));
    return {((t.re + alpha.re * p.re) + alpha.re * q.re) - alpha.im * (p.im + q.im),
            (((t.im + alpha.im * p.re) + alpha.re * p.im) + alpha.im * q.re) + alpha.re * q.im};
  }
};

template <Conjugate which, class E>
void add_pairs(const Product<E>& p, E alpha, const Multiple<E>& start) {
  // For k = 5 the pairs cover terms 0 to 3 and term 4 goes alone. The pairs run even when there
  // are none, because `start` brings in beta; the odd term must not be given it again.
  const int64_t even = p.k & -2;
  p.with_terms(0, even).add(TwoTerms<which, E>{alpha}, start);
  if (p.k > even) p.with_terms(even, 1).add(FusedTerm<which, E>{alpha});
}

// Every ways-th term goes to a sum of its own; the last terms follow singly.
template <int ways, class Step, class LastStep, class E>
void add_split(const Product<E>& p, const Step& step, const LastStep& last,
               const Multiple<E>& start) {
  const int64_t whole = p.k / ways;
  // The scratch has room for `most_groups` groups, which is the most that for_each_run hands over
  // at once.
  Scratch<E, 1, ways, most_groups> scratch;
  const View<E> sums = scratch.view();
  const auto add_sums = [&](E(&t)[1][1], int64_t group) {
    if (!whole) return;
    // Four sums are joined as (0 + 2) + (1 + 3), two as 0 + 1; the order is part of the rounding.
    const auto pair = [&](int q) { return sums(0, q, group) + sums(0, q + ways / 2, group); };
    if constexpr (ways == 2)
      t[0][0] = t[0][0] + pair(0);
    else
      t[0][0] = t[0][0] + (pair(0) + pair(1));
  };
  for (int64_t j = 0; j < p.n; ++j)
    for (int64_t i = 0; i < p.m; ++i) {
      const View<E> row = p.x.from(i, 0), column = p.y.from(0, j), element = p.c.from(i, j);
      // With ways = 4 and k = 10, sum 0 takes terms 0 and 4, sum 1 takes 1 and 5, and so on; terms
      // 8 and 9 are left for the last call.
      for (int q = 0; q < ways; ++q)
        tile<1, 1>(p.groups, sums.from(0, q), row.from(0, q).spaced(1, ways),
                   column.from(q, 0).spaced(ways, 1), whole, step, Zeros{});
      // No terms here: this call applies `start` to the element and adds the sums. It has to come
      // before the leftover terms, which build on the stored result.
      tile<1, 1>(p.groups, element, row, column, 0, step, start, add_sums);
      tile<1, 1>(p.groups, element, row.from(0, whole * ways), column.from(whole * ways, 0),
                 p.k % ways, last);
    }
}

// For row-major calls multiply_batch has already exchanged the factors, so op_x then belongs to B.
// The width of the register selects the rounding as well as the speed.
template <class E, class T>
void gemm(const Product<E>& p, T factor, Op op_x, Op op_y, const Multiple<E>& start) {
  const E alpha = splat_lanes<E>(factor);
  const bool conj_x = is_conjugated(op_x), conj_y = is_conjugated(op_y);
  if constexpr (sizeof(Part<E>) == 32) {
    // `which` is an empty object whose type holds the enumerator, so it can serve as a template
    // argument.
    const auto add = [&](auto which) { p.add(FusedTerm<which, E>{alpha}, start); };
    if (conj_x && conj_y) return add(Constant<Conjugate::both>{});
    if (conj_x && op_y == Op::transpose) return add(Constant<Conjugate::x_apart>{});
    if (conj_x) return add(Constant<Conjugate::x>{});
    if (conj_y) return add(Constant<Conjugate::y>{});
    add(Constant<Conjugate::none>{});
  } else {
    if (conj_x && conj_y) {
      const PlainTerm<Conjugate::both, E> step{alpha};
      return add_split<4>(p, step, step, start);
    }
    // Here single precision fuses the terms in the two sums but rounds the leftover one step by
    // step; double precision rounds every step in both.
    if (is_transposed(op_x) && !is_transposed(op_y)) {
      const auto add = [&](auto which) {
        using Step = std::conditional_t<std::same_as<T, ComplexFloat>, FusedTerm<which, E>,
                                        PlainTerm<which, E>>;
        add_split<2>(p, Step{alpha}, PlainTerm<which, E>{alpha}, start);
      };
      return conj_x ? add(Constant<Conjugate::x>{}) : add(Constant<Conjugate::none>{});
    }
    if (conj_x) return add_pairs<Conjugate::x>(p, alpha, start);
    if (conj_y) return add_pairs<Conjugate::y>(p, alpha, start);
    add_pairs<Conjugate::none>(p, alpha, start);
  }
}

}  // namespace

// Has to stand below `gemm`: the exported functions call it by its plain name, and its namespace
// is not one that the argument types would lead to.
QEL_FOR_CZ(QEL_GEMM_COMPACT)
