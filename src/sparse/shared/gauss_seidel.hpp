#pragma once

// A step of symmetric Gauss-Seidel with one triangle of a symmetric matrix. A sweep by rows gathers
// what it needs, one by columns hands on what it finds. Half of the products that the second sweep
// asks for are at hand from the first one.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// In double precision complex products are rounded part by part before they leave a sum, and half
// fused where they join one.
template <class T>
T subtract_product(T sum, T a, T x) {
  if constexpr (std::same_as<T, ComplexDouble>)
    return sum - rounded_product(a, x);
  else
    return add_product<true>(sum, -a, x);
}
template <class T>
T add_half(T sum, T a, T x) {
  if constexpr (std::same_as<T, ComplexDouble>)
    return {fma(a.re, x.re, sum.re) - rounded(a.im * x.im),
            fma(a.im, x.re, rounded(a.re * x.im)) + sum.im};
  else
    return add_product<true>(sum, a, x);
}

// The rows of the matrix, and of each the place of its diagonal: the complement where that does not
// part the row, which only matrices in disorder have.
template <class T, class Int>
struct PlacedRows {
  const T* value;
  const Int *column, *begin, *end, *at;
  Int base;
  static constexpr bool in_order = true;
  using Element = T;
  using Index = Int;
  // Called for each row before the rest. False when it has no diagonal.
  bool find(int64_t) const { return true; }
};

// One side of them.
template <class Rows, bool lower>
struct Triangle : Rows {
  using T = typename Rows::Element;
  using Int = typename Rows::Index;
  using Rows::value, Rows::column, Rows::begin, Rows::end, Rows::at, Rows::base;

  bool parted(int64_t i) const { return Rows::in_order || at[i] >= 0; }
  T diagonal(int64_t i) const { return value[parted(i) ? at[i] : ~at[i]]; }
  // take(value, column) for the entries of row i beside the diagonal.
  template <bool backwards = false, class Take>
  void visit(int64_t i, const Take& take) const {
    const auto take_range = [&](int64_t from, int64_t to, const auto& counts) {
      for (int64_t k = from; k < to; ++k) {
        const int64_t p = backwards ? from + to - 1 - k : k;
        if (counts(column[p])) take(value[p], int64_t{column[p]} - base);
      }
    };
    const int64_t from = int64_t{begin[i]} - base, to = int64_t{end[i]} - base;
    if (parted(i))
      take_range(lower ? from : at[i] + 1, lower ? at[i] : to, spblas::EveryColumn{});
    else
      take_range(from, to, spblas::Side<Int>(!lower, i + base, false));
  }
};

// `w` has n zeros. With alpha = 0 x may not be set yet. Nothing of x is written before all of the
// diagonal has been found; false when it is not all there.
template <class A, class T>
[[gnu::flatten]] bool smooth_lower(const A& a, int64_t n, T alpha, const T* b, T* x, T* w) {
  for (int64_t i = 0; i < n; ++i) {
    if (!a.find(i)) return false;
    if (is_zero(alpha)) continue;
    const T old = mul(alpha, x[i]);
    a.visit(i, [&](T value, int64_t c) { w[c] = add_half(w[c], value, old); });
  }
  for (int64_t i = 0; i < n; ++i) {
    T left = b[i] - w[i], sum{};
    a.visit(i, [&](T value, int64_t c) {
      left = subtract_product(left, value, x[c]);
      sum = add_term<true>(sum, Joining<T>{x[c], value});
    });
    store_whole(x + i, quotient(left, a.diagonal(i)));
    w[i] = b[i] - sum;
  }
  for (int64_t i = n; --i >= 0;) {
    const T found = quotient(w[i], a.diagonal(i));
    store_whole(x + i, found);
    a.visit(i, [&](T value, int64_t c) { w[c] = subtract_product(w[c], value, found); });
  }
  return true;
}

template <class A, class T>
[[gnu::flatten]] bool smooth_upper(const A& a, int64_t n, T alpha, const T* b, T* x, T* w) {
  const bool starts = !is_zero(alpha);
  for (int64_t i = 0; i < n; ++i) {
    if (!a.find(i)) return false;
    T sum{};
    if (starts) a.visit(i, [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    const T found = quotient(b[i] - mul(alpha, sum) - w[i], a.diagonal(i));
    a.visit(i, [&](T value, int64_t c) { w[c] = add_half(w[c], value, found); });
  }
  for (int64_t i = n; --i >= 0;) {
    T sum{};  // the unknown found last comes last
    a.template visit<true>(i, [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    store_whole(x + i, quotient(b[i] - w[i] - sum, a.diagonal(i)));
  }
  return true;
}

// y := A * x. Real products of a row reach y as a sum.
template <class A, class T>
[[gnu::flatten]] void multiply(const A& a, int64_t n, const T* x, T* y) {
  std::fill_n(y, n, T{});
  for (int64_t i = 0; i < n; ++i) {
    T sum = Complex<T> ? y[i] : T{};
    a.visit(i, [&](T value, int64_t c) {
      sum = add_half(sum, value, x[c]);
      y[c] = add_half(y[c], value, x[i]);
    });
    y[i] = add_half(Complex<T> ? sum : y[i] + sum, a.diagonal(i), x[i]);
  }
}

// The product may be left out.
template <class Rows, class T>
bool smooth(const Rows& rows, bool lower, int64_t n, T alpha, const T* b, T* x, T* y, T* w) {
  std::fill_n(w, n, T{});
  const Triangle<Rows, true> left{rows};
  const Triangle<Rows, false> right{rows};
  if (!(lower ? smooth_lower(left, n, alpha, b, x, w) : smooth_upper(right, n, alpha, b, x, w)))
    return false;
  if (y) lower ? multiply(left, n, x, y) : multiply(right, n, x, y);
  return true;
}

}  // namespace qel::sparse
