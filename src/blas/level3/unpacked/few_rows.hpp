#pragma once

// Products that have fewer rows than a register has lanes: neighbouring columns of B and C take
// their place, and an element takes the same steps as in a product of any size.

#include "blas/level3/unpacked/product_column.hpp"
#include "simd/columns.hpp"

namespace qel {

// ---- how a real element of C takes in several products at once ----

// start + a[first] * b[first] + ..., one fma after the other.
template <int... terms, class V>
inline V chain_on(V start, const V* a, const V* b) {
  ((start = fma(a[terms], b[terms], start)), ...);
  return start;
}
template <int first, int... terms, class V>
inline V chain(const V* a, const V* b) {
  return chain_on<terms...>(a[first] * b[first], a, b);
}

// Rows beyond the last whole vector and the last column of an odd number have forms of their own.
constexpr auto take_eight = []<class V>(V c, const V* a, const V* b) {
  return (chain_on<6, 4>(c, a, b) + chain<7, 5>(a, b)) + (chain<2, 0>(a, b) + chain<3, 1>(a, b));
};
constexpr auto take_four_and_four = []<class V>(V c, const V* a, const V* b) {
  c = chain_on<2, 0>(c, a, b) + chain<3, 1>(a, b);
  return chain_on<6, 4>(c, a, b) + chain<7, 5>(a, b);
};
constexpr auto take_eight_in_last_column = []<class V>(V c, const V* a, const V* b) {
  return (chain_on<5, 7>(c, a, b) + chain<4, 6>(a, b)) + (chain<1, 3>(a, b) + chain<0, 2>(a, b));
};
constexpr auto take_four = []<class V>(V c, const V* a, const V* b) {
  return chain_on<0, 1, 2, 3>(c, a, b);
};
constexpr auto take_four_in_halves = []<class V>(V c, const V* a, const V* b) {
  return chain_on<2, 0>(c, a, b) + chain<3, 1>(a, b);
};
constexpr auto take_one = []<class V>(V c, const V* a, const V* b) { return chain_on<0>(c, a, b); };

// ---- the columns in lanes ----

// One row of C gains the products of a row of A with the rows x of B.
template <std::floating_point T>
[[gnu::always_inline]] inline Vec<T> add_row(int64_t k, Vec<T> sum, Line<T> row, const Vec<T>* x) {
  int64_t l = 0;
  const auto take = [&]<int depth>(Constant<depth>, auto form) {
    Vec<T> factor[depth];
    EACH(t, depth) factor[t] = splat<Vec<T>>(row[l + t]);
    sum = form(sum, factor, x + l);
    l += depth;
  };
  while (k - l >= 8) take(Constant<8>{}, take_four_and_four);
  if (k - l >= 4) take(Constant<4>{}, take_four_in_halves);
  while (l < k) take(Constant<1>{}, take_one);
  return sum;
}
template <Complex T>
[[gnu::always_inline]] inline Vec<T> add_row(int64_t k, Vec<T> sum, Line<T> row, const Vec<T>* x) {
  for (int64_t l = 0; l < k; ++l) {
    const Vec<T> element = row.template repeated<Vec<T>>(l);
    sum = led_rows<T>(1) ? add_product<true>(sum, x[l], element)
                         : add_product<true>(sum, element, x[l]);
  }
  return sum;
}

// The most terms for which the columns of a pair take the same steps.
template <class T>
constexpr int64_t most_terms_in_lanes(Op opa) {
  return Complex<T> || !is_transposed(opa) ? 256 : std::same_as<T, float> ? 23 : 15;
}

// rows := alpha * op(A) * x + beta * rows; without a transposition beta is 1, and x is overwritten.
template <class T>
[[gnu::always_inline]] inline void multiply_rows(Op opa, int m, int64_t k, T alpha, const T* a,
                                                 int64_t lda, Vec<T>* x, T beta, Vec<T>* rows) {
  using V = Vec<T>;
  if (!is_transposed(opa)) {
    for (int64_t l = 0; l < k; ++l) x[l] = scaled(x[l], splat<V>(alpha));
    for (int i = 0; i < m; ++i) rows[i] = add_row(k, rows[i], {a + i, lda}, x);
    return;
  }
  constexpr int step = Complex<T> ? row_sums<T>(false).lone.stages[0].step : V::lanes;
  const auto dot = [&]<int parts>(Constant<parts>, Line<T> row) {
    return sum_across<parts, V, Complex<T>>(k / step * step, k, [&](int64_t l) {
      return Factors<V>{x[l], row.template repeated<V>(l)};
    });
  };
  constexpr int parts = Complex<T> ? 4 : V::lanes;
  constexpr int in_pair = std::same_as<T, ComplexDouble> ? 2 : parts;
  for (int i = 0; i < m; ++i) {
    const Line<T> row{a + i * lda, 1, is_conjugated(opa)};
    const bool alone = i == m - 1 && m % 2 == 1;
    write_sum(alone ? dot(Constant<parts>{}, row) : dot(Constant<in_pair>{}, row), alpha, beta,
              rows[i]);
  }
}

}  // namespace qel
