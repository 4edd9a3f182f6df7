#pragma once

// LU factorisations of small matrices, column by column. A zero pivot does not end the work; info
// names its column, counted from 1.

#include <algorithm>
#include <cmath>

#include "base/divided.hpp"
#include "lapack/common.hpp"

namespace qel::lapack {

// The first of the largest elements from row j on. NaN is never larger than another.
template <class T>
inline int64_t largest_row(int64_t j, int64_t m, const T* column) {
  int64_t row = j;
  auto largest = magnitude(column[j]);
  for (int64_t i = j + 1; i < m; ++i) {
    const auto size = magnitude(column[i]);
    row = size > largest ? i : row;
    largest = size > largest ? size : largest;
  }
  return row;
}

// Divides x by the pivot, by way of its reciprocal where that is finite. Single complex precision
// forms it in double.
template <class T>
[[gnu::always_inline]] inline void divide_column(int64_t n, T pivot, T* x, bool exactly) {
  using V = Vec<T>;
  if (n == 0) return;
  const SmithDivisor<T> divisor(pivot, Tie::imaginary);
  if (!exactly && magnitude(pivot) > lamch<Real<T>>::safmin) {
    T factor;
    if constexpr (std::same_as<T, ComplexFloat>) {
      const double re = pivot.re, im = pivot.im, scale = 1 / (re * re + im * im);
      factor = {static_cast<float>(re * scale), static_cast<float>(-im * scale)};
    } else {
      factor = divisor.reciprocal();
    }
    int64_t i = 0;
    for (; i + V::lanes <= n; i += V::lanes) store(x + i, mul(splat<V>(factor), load<V>(x + i)));
#pragma GCC unroll 8
    for (; i < n; ++i) {
      if constexpr (sizeof(T) == 4) one_by_one();
      x[i] = mul(factor, x[i]);
    }
  } else if (Complex<T> && 2 * magnitude(pivot) < lamch<Real<T>>::safmin) {
    // The quotients take the inverse of a sum, which is no number here unless all is scaled.
    constexpr Real<T> scale = 1 / lamch<Real<T>>::safmin;
    const SmithDivisor<T> scaled(scaled_by(pivot, scale), Tie::imaginary);
    for (int64_t i = 0; i < n; ++i) x[i] = scaled.quotient(scaled_by(x[i], scale));
  } else {
    for (int64_t i = 0; i < n; ++i) x[i] = divisor.quotient(x[i]);
  }
}

// A = P * L * U with the largest element of each column as pivot. Returns info.
template <class T, class Rows, class Columns>
[[gnu::always_inline]] inline int64_t lu(Rows m, Columns n, T* a, int64_t lda, int64_t* ipiv) {
  constexpr int64_t order = constant_size<Columns>;
  int64_t info = 0;
  const int64_t steps = std::min<int64_t>(m, n);
  int64_t next = -1;
#pragma GCC unroll 8
  for (int64_t j = 0; j < steps; ++j) {
    T* const column = a + j * lda;
    const int64_t p = order == 0 && j > 0 ? next : largest_row(j, m, column);
    ipiv[j] = p + 1;
    if (is_zero(column[p])) {
      if (info == 0) info = j + 1;
    } else {
      if (p != j)
        for (int64_t k = 0; k < n; ++k) std::swap(a[k * lda + j], a[k * lda + p]);
      // One element below the pivot is not worth a reciprocal.
      const bool exactly = !Complex<T> && 2 <= order && order <= 4 && j == order - 2;
      divide_column(m - j - 1, column[j], column + j + 1, exactly);
    }
    const auto update = [&](int64_t k) __attribute__((always_inline)) {
      subtract_scaled(m - j - 1, a[k * lda + j], column + j + 1, a + k * lda + j + 1);
    };
    int64_t k = j + 1;
    if (order == 0 && k < steps) {  // the next pivot is found while the other columns are updated
      update(k);
      next = largest_row(k, m, a + k * lda);
      ++k;
    }
    for (; k < n; ++k) update(k);
  }
  return info;
}

// A = L * U without exchanges, in place column by column. info, which the caller has cleared, keeps
// an earlier finding.
template <class T>
void lu_without_pivots(int64_t m, int64_t n, T* a, int64_t lda, int64_t& info) {
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    T* const column = a + j * lda;
    if (!is_zero(column[j])) {
      const SmithDivisor<T> divisor(column[j], Tie::real);
      for (int64_t i = j + 1; i < m; ++i) column[i] = divisor.quotient(column[i]);
    } else if (info == 0) {
      info = j + 1;
    }
    for (int64_t k = j + 1; k < n; ++k)
      subtract_scaled(m - j - 1, a[k * lda + j], column + j + 1, a + k * lda + j + 1);
  }
}

// The same for squares of orders 2 to 5, where every element is formed once: the products that it
// gathers are summed first.
template <class T, int n>
void lu_without_pivots(Constant<n>, T* a, int64_t lda, int64_t& info) {
  if (is_zero(a[0])) {
    info = 1;
    if (n == 2) return;
  }
  T x[n][n];  // by columns
  for (int64_t k = 0; k < n; ++k)
    for (int64_t i = 0; i < n; ++i) x[k][i] = a[k * lda + i];
#pragma GCC unroll 5
  for (int64_t k = 0; k < n; ++k) {
#pragma GCC unroll 5
    for (int64_t i = 0; i < n; ++i) {
      one_by_one();
      const int64_t products = std::min(i, k);
      if (products == 1) {
        x[k][i] = add_product<true>(x[k][i], -x[0][i], x[k][0]);
      } else if (products > 1) {
        T sum = mul(x[0][i], x[k][0]);
        for (int64_t j = 1; j < products; ++j) sum = add_product<true>(sum, x[j][i], x[k][j]);
        x[k][i] = x[k][i] - sum;
      }
      if (i > k && !is_zero(x[k][k]))
        x[k][i] = SmithDivisor<T>(x[k][k], Tie::real).quotient(x[k][i]);
    }
    if (is_zero(x[k][k]) && info == 0) info = k + 1;
  }
  for (int64_t k = 0; k < n; ++k)
    for (int64_t i = 0; i < n; ++i) a[k * lda + i] = x[k][i];
}

// The same for larger ones, where the order of the loops above holds.
// Columns are in registers; a step works on whole ones and drops what lies beyond its rows.
template <int n, class T>
void lu_small(T* a, int64_t lda, int64_t& info) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes, parts = (n + lanes - 1) / lanes;
  V x[n][parts];
  EACH(j, n)
    EACH(p, parts)
      x[j][p] = load_partial<V>(a + j * lda + p * lanes, std::min(lanes, n - p * lanes));
  EACH(j, n) {
    const auto row = [&](int k) { return x[k][j / lanes][j % lanes]; };
    const T pivot = row(j);
    const SmithDivisor<T> divisor(is_zero(pivot) ? T{1} : pivot, Tie::real);
    if (is_zero(pivot) && info == 0) info = j + 1;
#pragma GCC unroll 4
    for (int p = j / lanes; p < parts; ++p) {
      const auto done = qel::detail::first_lanes<T, lanes>(j + 1 - p * lanes);
      V below = select(done, V{}, x[j][p]);
      if (!is_zero(pivot)) below = divisor.quotient(below);
      x[j][p] = select(done, x[j][p], below);
#pragma GCC unroll 8
      for (int k = j + 1; k < n; ++k)
        x[k][p] = select(done, x[k][p], add_product<true>(x[k][p], splat<V>(-row(k)), below));
    }
  }
  EACH(j, n)
    EACH(p, parts) store_partial(a + j * lda + p * lanes, x[j][p], n - p * lanes);
}

// A = P * L * U * Q with the largest element that is left as pivot, the last one in the order of
// the columns when there are several. Pivots below a floor are raised to it, and info names the
// last.
template <class T>
int64_t lu_complete(int64_t n, T* a, int64_t lda, int64_t* ipiv, int64_t* jpiv) {
  using R = Real<T>;
  constexpr R precision = 2 * lamch<R>::eps, smallest = lamch<R>::safmin / precision;
  if (n < 1) return 0;
  int64_t info = 0;
  const auto raise = [&](int64_t i, R size, R floor) {
    if (size < floor) a[i * lda + i] = T{floor}, info = i + 1;
  };
  if (n == 1) {
    R size = magnitude(*a);
    if constexpr (Complex<T>) {
      // A type that holds every square.
      const std::conditional_t<std::same_as<R, float>, double, long double> re = a->re, im = a->im;
      size = static_cast<R>(std::sqrt(re * re + im * im));
    }
    raise(0, size, smallest);
  }
  R floor = 0;
  for (int64_t i = 0; i < n - 1; ++i) {
    int64_t p = i, q = i;  // stays when there is nothing but NaN
    R largest = 0;
    for (int64_t k = i; k < n; ++k)
      for (int64_t r = i; r < n; ++r)
        if (const R size = magnitude(a[k * lda + r]); size >= largest) largest = size, p = r, q = k;
    if (i == 0) floor = std::max(precision * largest, smallest);
    if (p != i)
      for (int64_t k = 0; k < n; ++k) std::swap(a[k * lda + i], a[k * lda + p]);
    if (q != i) std::swap_ranges(a + i * lda, a + i * lda + n, a + q * lda);
    ipiv[i] = p + 1;
    jpiv[i] = q + 1;
    T* const column = a + i * lda;
    raise(i, magnitude(column[i]), floor);
    for (int64_t r = i + 1; r < n; ++r) column[r] = divided(column[r], column[i]);
    for (int64_t k = i + 1; k < n; ++k)
      subtract_scaled(n - i - 1, a[k * lda + i], column + i + 1, a + k * lda + i + 1);
  }
  if (n > 1) raise(n - 1, magnitude(a[(n - 1) * (lda + 1)]), floor);
  ipiv[n - 1] = jpiv[n - 1] = n;
  return info;
}

}  // namespace qel::lapack
