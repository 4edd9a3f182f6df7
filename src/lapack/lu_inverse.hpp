#pragma once

// Inverses from the factors of P * L * U or L * U.

#include <algorithm>

#include "lapack/common.hpp"

namespace qel::lapack {

// How the elements of an inverse are rounded. With pivots no product is fused with its sum, and
// both parts of a complex reciprocal are quotients.
template <class T>
struct SeparateProducts {
  static T product(T a, T b) {
    if constexpr (Complex<T>)
      return {rounded(a.re * b.re) - rounded(a.im * b.im),
              rounded(a.re * b.im) + rounded(a.im * b.re)};
    else
      return a * b;
  }
  static T reciprocal(T a) {
    if constexpr (Complex<T>) {
      if (__builtin_fabs(a.re) >= __builtin_fabs(a.im)) {
        const auto ratio = a.im / a.re, size = a.re + a.im * ratio;
        return {(1 + 0 * ratio) / size, (0 - ratio) / size};
      }
      const auto ratio = a.re / a.im, size = a.im + a.re * ratio;
      return {(ratio + 0) / size, (0 * ratio - 1) / size};
    } else {
      return 1 / a;
    }
  }
  static T negated_product(T a, T b) { return product(a, -b); }
  static T add(T sum, T a, T b) { return sum + product(a, b); }
  static T subtract(T sum, T a, T b) { return sum + product(-a, b); }
};

// Without pivots they are fused, in an order that differs between the complex precisions.
template <class T>
struct FusedProducts {
  static constexpr bool single = std::same_as<Real<T>, float>;
  static T reciprocal(T a) { return Divisor<T>(a, Tie::real).reciprocal(); }
  static T product(T a, T b) {
    if constexpr (Complex<T>)
      return {fma(b.re, a.re, -(b.im * a.im)), fma(b.im, a.re, b.re * a.im)};
    else
      return a * b;
  }
  static T negated_product(T a, T b) {
    if constexpr (Complex<T>)
      return {fma(a.im, b.im, -(a.re * b.re)), fma(-b.re, a.im, -(a.re * b.im))};
    else
      return a * -b;
  }
  static T add(T sum, T a, T b) {
    if constexpr (!Complex<T>)
      return fma(a, b, sum);
    else if constexpr (single)
      return {fma(-a.im, b.im, fma(a.re, b.re, sum.re)), fma(b.im, a.re, fma(b.re, a.im, sum.im))};
    else
      return {fma(a.re, b.re, sum.re) - rounded(b.im * a.im),
              fma(a.im, b.re, b.im * a.re) + sum.im};
  }
  static T subtract(T sum, T a, T b) {
    if constexpr (!Complex<T>)
      return fma(-a, b, sum);
    else if constexpr (single)
      return {sum.re + fma(b.im, a.im, -(a.re * b.re)), sum.im + fma(-a.re, b.im, -(b.re * a.im))};
    else
      return {sum.re + (rounded(b.im * a.im) - rounded(b.re * a.re)),
              sum.im - (rounded(b.im * a.re) + rounded(b.re * a.im))};
  }
};

// Returns info: the first column, counted from 1, whose pivot is zero; then A stays as it is.
// `multipliers` holds n elements. ipiv is null when there were no exchanges.
template <class Rounding, class T, class Order>
[[gnu::always_inline]] inline int64_t invert(Order n, T* a, int64_t lda, const int64_t* ipiv,
                                             T* multipliers) {
  for (int64_t j = 0; j < n; ++j)
    if (is_zero(a[j * lda + j])) return j + 1;
  // inv(U), column by column from the left.
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda;
    column[j] = Rounding::reciprocal(column[j]);
    for (int64_t k = 0; k < j; ++k) {
      const T factor = column[k];
      for (int64_t i = 0; i < k; ++i) column[i] = Rounding::add(column[i], factor, a[k * lda + i]);
      column[k] = Rounding::product(factor, a[k * lda + k]);
    }
    for (int64_t i = 0; i < j; ++i) column[i] = Rounding::negated_product(column[i], column[j]);
  }
  // inv(U) * inv(L), from the right.
  for (int64_t j = n - 2; j >= 0; --j) {
    T* const column = a + j * lda;
    for (int64_t i = j + 1; i < n; ++i) multipliers[i] = std::exchange(column[i], T{});
    for (int64_t k = j + 1; k < n; ++k)
      for (int64_t i = 0; i < n; ++i)
        column[i] = Rounding::subtract(column[i], multipliers[k], a[k * lda + i]);
  }
  if (ipiv)
    for (int64_t j = n - 2; j >= 0; --j)
      if (const int64_t p = ipiv[j] - 1; p != j)
        std::swap_ranges(a + j * lda, a + j * lda + n, a + p * lda);
  return 0;
}

}  // namespace qel::lapack
