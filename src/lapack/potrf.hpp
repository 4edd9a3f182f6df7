#pragma once

// Cholesky factorisations of small Hermitian matrices: A = U^H * U or A = L * L^H, in the triangle
// that holds A. A pivot that is not positive ends the work; the result names its column, counted
// from 1.

#include <algorithm>
#include <cmath>

#include "base/options.hpp"
#include "lapack/common.hpp"
#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"

namespace qel::lapack {

template <class T>
inline Real<T> real_part(T x) {
  if constexpr (Complex<T>)
    return x.re;
  else
    return x;
}

// Puts the root of a pivot in its place and gives the factor for the rest of its row or column.
template <class T>
inline bool take_root(Real<T> pivot, T& diagonal, Real<T>& factor) {
  const bool positive = pivot > 0;
  if (positive) pivot = std::sqrt(pivot), factor = 1 / pivot;
  diagonal = T{pivot};
  return positive;
}

template <class T>
inline void scale(int64_t n, Real<T> factor, T* x, int64_t stride) {
  for (int64_t i = 0; i < n; ++i)
    if constexpr (Complex<T>)
      x[i * stride] = {x[i * stride].re * factor, x[i * stride].im * factor};
    else
      x[i * stride] *= factor;
}

// Whether the diagonal element is reduced and tested ahead of its row or column, which a failure
// then leaves as it was, or together with it.
enum class Pivot { first, with_the_rest };

// sum - x * conj(y)
template <Pivot pivot, class V, class T>
inline V subtract_product(V sum, V x, T y) {
  if constexpr (Complex<T> && pivot == Pivot::first)  // here the real parts are rounded first
    return sum - conj(mul(splat<V>(T{y.im, -y.re}), swap_parts(x)));
  else
    return add_product<true>(sum, splat<V>(-conj(y)), x);
}
// sum - |x|^2
template <class T>
inline Real<T> subtract_square(Real<T> sum, T x) {
  if constexpr (Complex<T>)
    return sum - fma(x.im, x.im, x.re * x.re);
  else
    return fma(-x, x, sum);
}

// ---- lower triangle, column by column ----

// Subtracts what the columns before column j contribute to `rows` elements of it, one column after
// the other. The rows begin at `a`, that of the diagonal element at `pivot_row`.
template <Pivot pivot, int tiles, class T>
inline void reduce_rows(int64_t rows, int64_t j, const T* pivot_row, T* a, int64_t lda) {
  using V = Vec<T>;
  const bool whole = tiles > 1 || rows >= V::lanes;
  const auto part = [&](const T* column, int i) {
    return whole ? load<V>(column + i * V::lanes) : load_repeated<V>(column, rows);
  };
  V sum[tiles];
  for (int i = 0; i < tiles; ++i) sum[i] = part(a + j * lda, i);
  for (int64_t k = 0; k < j; ++k)
#pragma GCC unroll 4
    for (int i = 0; i < tiles; ++i)
      sum[i] = subtract_product<pivot>(sum[i], part(a + k * lda, i), pivot_row[k * lda]);
  for (int i = 0; i < tiles; ++i)
    store_partial(a + j * lda + i * V::lanes, sum[i], whole ? V::lanes : rows);
}
template <Pivot pivot, class T>
void reduce_column(int64_t rows, int64_t j, const T* pivot_row, T* a, int64_t lda) {
  constexpr int lanes = Vec<T>::lanes;
  int64_t i = 0;
  for (; i + 4 * lanes <= rows; i += 4 * lanes)
    reduce_rows<pivot, 4>(4 * lanes, j, pivot_row, a + i, lda);
  for (; i < rows; i += lanes) reduce_rows<pivot, 1>(rows - i, j, pivot_row, a + i, lda);
}

// What is left of a pivot after the squares of its row: eight at a time in a tree of their own, the
// others from the last one back.
template <class T>
Real<T> reduced_pivot(int64_t j, const T* row, int64_t lda) {
  Real<T> sum = real_part(row[j * lda]);
  int64_t k = 0;
  for (; k + 8 <= j; k += 8) {
    T x[8];
    for (int i = 0; i < 8; ++i) x[i] = row[(k + i) * lda];
    if constexpr (Complex<T>) {
      const auto pair = [](auto a, auto b) { return fma(a, a, b * b); };
      Real<T> squares = ((pair(x[2].re, x[6].im) + x[4].im * x[4].im) +
                         (pair(x[1].re, x[5].re) + x[3].re * x[3].re)) +
                        ((pair(x[1].im, x[5].im) + x[3].im * x[3].im) +
                         (pair(x[0].re, x[4].re) + x[2].im * x[2].im));
      for (const auto part : {x[0].im, x[7].im, x[6].re}) squares = fma(part, part, squares);
      sum = sum + fma(-x[7].re, x[7].re, -squares);
    } else {
      T squares = x[1] * x[1];
      for (int i : {0, 2, 3, 4, 5, 6}) squares = fma(x[i], x[i], squares);
      sum = sum + fma(-x[7], x[7], -squares);
    }
  }
  for (int64_t i = j - 1; i >= k; --i) sum = subtract_square(sum, row[i * lda]);
  return sum;
}

// The last rows of a real column take four columns at a time, in two halves.
template <std::floating_point T>
T reduced_last(int64_t j, const T* pivot_row, const T* row, int64_t lda) {
  T sum = row[j * lda];
  int64_t k = 0;
  for (; k + 4 <= j; k += 4) {
    const T *x = row + k * lda, *y = pivot_row + k * lda;
    const T even = fma(x[0], y[0], fma(x[2 * lda], y[2 * lda], -sum));
    const T odd = fma(x[lda], y[lda], x[3 * lda] * y[3 * lda]);
    sum = -even - odd;
  }
  for (; k < j; ++k) sum = fma(-pivot_row[k * lda], row[k * lda], sum);
  return sum;
}

template <Pivot pivot, class T>
int64_t factor_lower(int64_t n, T* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    T *const row = a + j, *const diagonal = row + j * lda;
    Real<T> factor;
    if constexpr (pivot == Pivot::first) {
      if (!take_root(reduced_pivot(j, row, lda), *diagonal, factor)) return j + 1;
      reduce_column<pivot>(n - j - 1, j, row, row + 1, lda);
    } else {
      int64_t last = 0;
      if constexpr (!Complex<T>)
        for (last = (n - j) % 4; int64_t i : {1, 2, 3})
          if (i <= last) diagonal[n - j - i] = reduced_last(j, row, a + n - i, lda);
      reduce_column<pivot>(n - j - last, j, row, row, lda);
      if (!take_root(real_part(*diagonal), *diagonal, factor)) return j + 1;
    }
    scale(n - j - 1, factor, diagonal + 1, 1);
  }
  return 0;
}

// ---- upper triangle, row by row ----

// Terms of a complex sum: conj(y) * x is subtracted. Real parts are fused in pairs; the products of
// the imaginary part enter one after the other.
template <class V>
struct ConjugateProduct {
  V x, y;
};
template <bool, Complex T>
inline T add_term(T sum, ConjugateProduct<T> f) {
  return {sum.re - fma(f.x.im, f.y.im, f.x.re * f.y.re),
          f.x.re * f.y.im - (f.x.im * f.y.re - sum.im)};
}
template <bool, Complex T, int N>
inline Vec<T, N> add_term(Vec<T, N> sum, ConjugateProduct<Vec<T, N>> f) {
  using V = Vec<T, N>;
  const V re = {f.x.v * real_parts(f.y).v}, x = swap_parts(f.x), im = imaginary_parts(f.y);
  const auto real_lanes = splat<V>(T{1, 0}).v == 1;
  return {real_lanes ? (sum - fma(x, im, re)).v : x.v * im.v - (re - sum).v};
}

// Elements of row j, less what the rows above contribute: dot products of column j with each of
// these columns.
template <int columns, class T>
inline void reduce_dots(int64_t j, const T* column_j, T* a, int64_t lda, T (&sums)[columns]) {
  constexpr int lanes = Vec<T>::lanes, step = Complex<T> ? 2 * lanes : lanes;
  const auto from = [&](int64_t first) {
    return [=]<class V>(int64_t k, int s) {
      const V x = load<V>(a + s * lda + first + k), y = load<V>(column_j + first + k);
      if constexpr (Complex<T>)
        return ConjugateProduct<V>{x, y};
      else
        return Factors<V>{-y, x};
    };
  };
  const int64_t whole = j / step * step;
  T total[columns] = {};
  lane_sums<plan({step / lanes, lanes, step, separate})>(whole, total, from(0));
  for (int s = 0; s < columns; ++s) sums[s] = whole ? a[s * lda + j] + total[s] : a[s * lda + j];
  lane_sums<SumPlan{}>(j - whole, sums, from(whole));
}

template <class T>
int64_t factor_upper(int64_t n, T* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda;
    T pivot[1];
    reduce_dots(j, column, column, lda, pivot);
    Real<T> factor;
    if (!take_root(real_part(*pivot), column[j], factor)) return j + 1;
    int64_t i = j + 1;
    const auto reduce = [&]<int columns>(std::integral_constant<int, columns>) {
      for (; i + columns <= n; i += columns) {
        T sums[columns];
        reduce_dots(j, column, a + i * lda, lda, sums);
        for (int s = 0; s < columns; ++s) a[(i + s) * lda + j] = sums[s];
      }
    };
    reduce(std::integral_constant<int, 4>{});
    reduce(std::integral_constant<int, 1>{});
    scale(n - j - 1, factor, column + lda + j, lda);
  }
  return 0;
}

// The same with the pivot among its row: the rows above are taken in order, for several columns at
// once.
template <class T>
int64_t factor_upper_merged(int64_t n, T* a, int64_t lda) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes;
  for (int64_t j = 0; j < n; ++j) {
    T* const column_j = a + j * lda;
    for (int64_t i = j; i < n; i += lanes) {
      T* column[lanes];
      for (int l = 0; l < lanes; ++l) column[l] = a + std::min(i + l, n - 1) * lda;
      const auto row = [&](int64_t k) {
        T x[lanes];
        for (int l = 0; l < lanes; ++l) x[l] = column[l][k];
        return load<V>(x);
      };
      V sum = row(j);
      const auto subtract = [&](int64_t k, V x) {
        sum = add_product<false>(sum, splat<V>(-conj(column_j[k])), x);
      };
      int64_t k = 0;
      for (; k + lanes <= j; k += lanes) {
        V x[lanes];
        for (int l = 0; l < lanes; ++l) x[l] = load<V>(column[l] + k);
        transpose(x);
        for (int l = 0; l < lanes; ++l) subtract(k + l, x[l]);
      }
      for (; k < j; ++k) subtract(k, row(k));
      for (int l = 0; l < lanes && i + l < n; ++l) column[l][j] = sum[l];
    }
    Real<T> factor;
    if (!take_root(real_part(column_j[j]), column_j[j], factor)) return j + 1;
    scale(n - j - 1, factor, column_j + lda + j, lda);
  }
  return 0;
}

// ---- orders up to 5 ----

// Element (i, j) of the lower triangle lies at a[i * down + j * right]. With the steps exchanged it
// is the upper triangle, whose elements take part in the same products. A single element beside a
// real pivot in double precision is divided.
template <class T, int64_t n>
int64_t factor_fixed(std::integral_constant<int64_t, n>, T* a, int64_t down, int64_t right) {
  T x[n][n];
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j <= i; ++j) x[i][j] = a[i * down + j * right];
#pragma GCC unroll 5
  for (int64_t j = 0; j < n; ++j) {
    Real<T> pivot = real_part(x[j][j]), factor;
    for (int64_t k = 0; k < j; ++k) pivot = subtract_square(pivot, x[j][k]);
    if (!take_root(pivot, a[j * (down + right)], factor)) return j + 1;
    for (int64_t i = j + 1; i < n; ++i) {
      for (int64_t k = 0; k < j; ++k)
        x[i][j] = subtract_product<Pivot::first>(x[i][j], x[i][k], x[j][k]);
      if constexpr (std::same_as<T, double>)
        x[i][j] = j == n - 2 ? x[i][j] / a[j * (down + right)] : x[i][j] * factor;
      else
        scale(1, factor, &x[i][j], 1);
      a[i * down + j * right] = x[i][j];
    }
  }
  return 0;
}

template <class T>
int64_t potrf(Uplo uplo, int64_t n, T* a, int64_t lda) {
  const bool upper = uplo == Uplo::upper;
  int64_t info = 0;
  if (n > 5)
    info = upper ? factor_upper(n, a, lda) : factor_lower<Pivot::first>(n, a, lda);
  else if (n > 0)
    with_order<1, 5>(n, [&](auto order) {
      if constexpr (fixed_order < decltype(order) >> 0)
        info = factor_fixed(order, a, upper ? lda : 1, upper ? 1 : lda);
    });
  return info;
}

}  // namespace qel::lapack
