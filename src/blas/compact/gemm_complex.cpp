#include "blas/compact/gemm.hpp"
#include "kernel_api/compact.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// Which factors a term conjugates; `x_apart` rounds all four partial products.
enum class Conjugate { none, x, y, both, x_apart };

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
      first = even_odd(p.im, p.re), second = even_odd(p.re, p.im);
      by_first = even_odd(alpha.re, alpha.im), by_second = even_odd(alpha.im, alpha.re);
    }
    return {fnma(alpha.im, p.im, fma(alpha.re, p.re, t.re)),
            fma(by_second, second, fma(by_first, first, t.im))};
  }

 private:
  static Part<E> even_odd(Part<E> even, Part<E> odd) {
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
void add_pairs(int64_t groups, int64_t m, int64_t n, int64_t k, E alpha, View<E> c, View<E> x,
               View<E> y, const Multiple<E>& start) {
  const int64_t even = k & -2;
  multiply(groups, m, n, even, c, x, y, TwoTerms<which, E>{alpha}, start);
  if (k > even)
    multiply(groups, m, n, 1, c, x.from(0, even), y.from(even, 0), FusedTerm<which, E>{alpha});
}

// Every ways-th term goes to a sum of its own; the last terms follow singly.
template <int ways, class Step, class LastStep, class E>
void add_split(int64_t groups, int64_t m, int64_t n, int64_t k, View<E> c, View<E> x, View<E> y,
               const Step& step, const LastStep& last, const Multiple<E>& start) {
  const int64_t whole = k / ways;
  Scratch<E, 1, ways, most_groups> scratch;
  const View<E> sums = scratch.view();
  const auto add_sums = [&](E(&t)[1][1], int64_t group) {
    if (!whole) return;
    const auto pair = [&](int q) { return sums(0, q, group) + sums(0, q + ways / 2, group); };
    if constexpr (ways == 2)
      t[0][0] = t[0][0] + pair(0);
    else
      t[0][0] = t[0][0] + (pair(0) + pair(1));
  };
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      const View<E> row = x.from(i, 0), column = y.from(0, j), element = c.from(i, j);
      for (int q = 0; q < ways; ++q)
        tile<1, 1>(groups, sums.from(0, q), row.from(0, q).spaced(1, ways),
                   column.from(q, 0).spaced(ways, 1), whole, step, Zeros{});
      tile<1, 1>(groups, element, row, column, 0, step, start, add_sums);
      tile<1, 1>(groups, element, row.from(0, whole * ways), column.from(whole * ways, 0), k % ways,
                 last);
    }
}

template <class E, class T>
void gemm(int64_t groups, int64_t m, int64_t n, int64_t k, T factor, View<E> x, int32_t op_x,
          View<E> y, int32_t op_y, const Multiple<E>& start, View<E> c) {
  const E alpha = splat_lanes<E>(factor);
  const bool conj_x = op_x == conjugate_transposed, conj_y = op_y == conjugate_transposed;
  if constexpr (sizeof(Part<E>) == 32) {
    const auto add = [&]<Conjugate which>() {
      multiply(groups, m, n, k, c, x, y, FusedTerm<which, E>{alpha}, start);
    };
    if (conj_x && conj_y) return add.template operator()<Conjugate::both>();
    if (conj_x && op_y == transposed) return add.template operator()<Conjugate::x_apart>();
    if (conj_x) return add.template operator()<Conjugate::x>();
    if (conj_y) return add.template operator()<Conjugate::y>();
    add.template operator()<Conjugate::none>();
  } else {
    if (conj_x && conj_y) {
      const PlainTerm<Conjugate::both, E> step{alpha};
      return add_split<4>(groups, m, n, k, c, x, y, step, step, start);
    }
    if (is_transposed(op_x) && !is_transposed(op_y)) {
      const auto add = [&]<Conjugate which>() {
        using Step = std::conditional_t<std::same_as<T, ComplexFloat>, FusedTerm<which, E>,
                                        PlainTerm<which, E>>;
        add_split<2>(groups, m, n, k, c, x, y, Step{alpha}, PlainTerm<which, E>{alpha}, start);
      };
      return conj_x ? add.template operator()<Conjugate::x>()
                    : add.template operator()<Conjugate::none>();
    }
    if (conj_x) return add_pairs<Conjugate::x>(groups, m, n, k, alpha, c, x, y, start);
    if (conj_y) return add_pairs<Conjugate::y>(groups, m, n, k, alpha, c, x, y, start);
    add_pairs<Conjugate::none>(groups, m, n, k, alpha, c, x, y, start);
  }
}

}  // namespace

QEL_FOR_CZ(QEL_GEMM_COMPACT)
