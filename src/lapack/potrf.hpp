#pragma once

// Cholesky factorisations of small Hermitian matrices: A = U^H * U or A = L * L^H, in the triangle
// that holds A. A pivot that is not positive ends the work; the result names its column, counted
// from 1.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/options.hpp"
#include "lapack/common.hpp"
#include "simd/parts.hpp"
#include "simd/transpose.hpp"

namespace qel::lapack {

// Terms of a complex sum that subtracts x * conj(y): real parts are fused in pairs, the products of
// the imaginary part enter one after the other.
template <class V>
struct ConjugateProduct {
  V x, y;
};
template <bool, class V>
inline V add_term(V sum, ConjugateProduct<V> f) {
  const V re = multiply_parts(f.x, real_parts(f.y)), x = swap_parts(f.x), im = imaginary_parts(f.y);
  return join_parts(sum - fma(x, im, re), multiply_parts(x, im) - (re - sum));
}

// Whether the diagonal element is reduced and tested ahead of its row or column, which a failure
// then leaves as it was, or together with it.
enum class PivotTest { first, with_the_rest };

// Works on panels as wide as a vector: columns of L, or rows of U, which is addressed as L. Every
// element takes the contributions of the columns before its own in their order.
template <class T, Uplo uplo, PivotTest test>
class Cholesky {
 public:
  Cholesky(int64_t n, T* a, int64_t lda) : n_(n), a_(a), lda_(lda) {}

  int64_t factor() {
    for (int64_t p = 0; p < n_; p += width) {
      const int64_t done = factor_block(p), failed = p + done < n_ && done < width;
      const int64_t columns = done + (failed && test == PivotTest::with_the_rest);
      int64_t i = columns > 0 ? p + width : n_;
      if constexpr (upper) {
        for (; i < n_; i += width) finish_rows<1, true>(i, p, columns);
      } else {
        for (; i + tiles * width <= n_; i += tiles * width) finish_rows<tiles, true>(i, p, columns);
        for (; i < n_; i += width) finish_rows<1, false>(i, p, columns);
      }
      if (failed) return p + done + 1;
    }
    return 0;
  }

  // The last rows, (n - j) mod 4 of them in column j, take four columns at a time in two halves.
  static constexpr bool last_rows_differ =
      std::same_as<T, double> && uplo == Uplo::lower && test == PivotTest::with_the_rest;

  // The order of those rows for four terms.
  static T subtract_four(T sum, const T* x, const T* y) {
    return -fma(x[0], y[0], fma(x[2], y[2], -sum)) - fma(x[1], y[1], x[3] * y[3]);
  }

  // The order of real pivots of L.
  static T subtract_eight_squares(T sum, const T* x) {
    T squares = x[1] * x[1];
    for (int s : {0, 2, 3, 4, 5, 6}) squares = fma(x[s], x[s], squares);
    return sum + fma(-x[7], x[7], -squares);
  }

  // sum - x * conj(y)
  template <class V>
  static V subtract(V sum, V x, T y) {
    if constexpr (!Complex<T> && !upper)
      return fnma(splat<V>(y), x, sum);
    else if constexpr (!Complex<T> || test == PivotTest::with_the_rest)
      return sum - mul(splat<V>(conj(y)), x);
    else if constexpr (upper)
      return add_term<false>(sum, ConjugateProduct<V>{x, splat<V>(y)});
    else
      return sum - conj(mul(splat<V>(T{y.im, -y.re}), swap_parts(x)));
  }

 private:
  using V = Vec<T>;
  using R = Real<T>;
  static constexpr bool upper = uplo == Uplo::upper;
  static constexpr int width = V::lanes;
  static constexpr int tiles = std::same_as<R, double> ? 2 : 1;  // of L at a time

  T* at(int64_t i, int64_t j) const { return upper ? a_ + i * lda_ + j : a_ + i + j * lda_; }

  // The panel from column j on, in the rows from i on: a vector for each column. Rows behind the
  // last are copies of another.
  template <bool whole, int columns>
  void load_tile(int64_t i, int64_t j, V (&x)[columns]) const {
    const int64_t rows = n_ - i;
    for (int s = 0; s < columns; ++s)
      if constexpr (upper)
        x[s] = load<V>(at(std::min(i + s, n_ - 1), j));
      else
        x[s] = whole ? load<V>(at(i, j + s)) : load_repeated<V>(at(i, j + s), rows);
    if constexpr (upper) transpose(x);
  }
  void store_tile(int64_t i, int64_t j, V (&x)[width], int64_t columns) const {
    const int64_t rows = std::min<int64_t>(width, n_ - i);
    if constexpr (upper) transpose(x);
    for (int s = 0; s < (upper ? rows : columns); ++s)
      store_partial(upper ? at(i + s, j) : at(i, j + s), x[s], upper ? columns : rows);
  }

  template <int tiles, bool whole>
  void finish_rows(int64_t i, int64_t p, int64_t columns) const {
    V x[tiles][width];
    for (int t = 0; t < tiles; ++t) load_tile<whole>(i + t * width, p, x[t]);
    reduce<whole>(i, p, x);
    for (int t = 0; t < tiles; ++t) {
      EACH(j, width) finish_column(j, x[t]);
      store_tile(i + t * width, p, x[t], columns);
    }
  }

  // Subtracts from tiles of panel p what the columns before the panel contribute.
  template <bool whole, int tiles>
  void reduce(int64_t i, int64_t p, V (&x)[tiles][width]) const {
    int64_t k = 0;
    if constexpr (upper && test == PivotTest::first)
      for (int t = 0; t < tiles; ++t) k = reduce_by_dots(i + t * width, p, x[t]);
    const T* row[width];
    for (int r = 0; r < width; ++r) row[r] = at(std::min(p + r, n_ - 1), 0);
    V sum[tiles][width];  // a reference would keep it in memory
    std::memcpy(&sum, &x, sizeof x);
    constexpr int step = upper ? width : 1;
    for (; k < p; k += step) {
      V other[tiles][step];
      for (int t = 0; t < tiles; ++t) load_tile<whole>(i + t * width, k, other[t]);
      EACH(s, step)
        EACH(r, width)
          EACH(t, tiles)
            sum[t][r] = subtract(sum[t][r], other[t][s], row[r][(k + s) * (upper ? 1 : lda_)]);
    }
    std::memcpy(&x, &sum, sizeof x);
    if constexpr (last_rows_differ)
      for (int r = 0; r < width && i + tiles * width > n_ - 3; ++r)
        for (int64_t last = p + r < n_ ? (n_ - p - r) % 4 : 0; last > 0; --last)
          if (const int64_t l = n_ - last - i; 0 <= l && l < tiles * width)
            x[l / width][r].v[l % width] = reduced_last(n_ - last, p + r);
  }

  // Rows of U are dot products of its columns, summed by lanes as far as these go. Complex ones
  // have the parts of two registers of terms apart.
  int64_t reduce_by_dots(int64_t i, int64_t p, V (&x)[width]) const {
    constexpr int step = Vec<R>::lanes;
    const int64_t terms = p / step * step;
    if (terms == 0) return 0;
    const T* row[width];
    for (int r = 0; r < width; ++r) row[r] = at(std::min(p + r, n_ - 1), 0);
    V total[width];
    EACH(s, width) {
      const T* const column = at(std::min(i + s, n_ - 1), 0);
      Vec<R> sum[step] = {};  // for each row, or for the parts of each
      for (int64_t k = 0; k < terms; k += step)
        if constexpr (Complex<T>) {
          const auto pair = [k](const T* a) {
            return split_pair(load<V>(a + k), load<V>(a + k + width));
          };
          const auto y = pair(column);
          EACH(r, width) {
            const auto z = pair(row[r]);
            sum[2 * r] = sum[2 * r] - fma(y.im, z.im, y.re * z.re);
            sum[2 * r + 1] = y.re * z.im - (y.im * z.re - sum[2 * r + 1]);
          }
        } else {
          const V y = load<V>(column + k);
          EACH(r, width) sum[r] = sum[r] - y * load<V>(row[r] + k);
        }
      transpose(sum);
      if constexpr (Complex<T>) {  // terms that are `width` apart come first
        constexpr int half = width / 2;
        EACH(l, width) {
          const int first = l % half + l / half * width;
          sum[l] = sum[first] + sum[first + half];
        }
      }
#pragma GCC unroll 4
      for (int half = width / 2; half > 0; half /= 2)
        EACH(l, half) sum[l] += sum[l + half];
      total[s] = V{sum[0].v};
    }
    transpose(total);
    for (int r = 0; r < width; ++r) x[r] += total[r];
    return terms;
  }

  T reduced_last(int64_t i, int64_t j) const {
    T sum = *at(i, j);
    for (int64_t k = 0; k < j / 4 * 4; k += 4) {
      const T x[] = {*at(i, k), *at(i, k + 1), *at(i, k + 2), *at(i, k + 3)};
      const T y[] = {*at(j, k), *at(j, k + 1), *at(j, k + 2), *at(j, k + 3)};
      sum = subtract_four(sum, x, y);
    }
    return sum;
  }

  // What is left of a pivot of L after the squares of its row: eight at a time in a tree of their
  // own, the others from the last one back.
  R reduced_pivot(int64_t j) const {
    R sum = real_part(*at(j, j));
    int64_t k = 0;
    for (; k + 8 <= j; k += 8) {
      T x[8];
      for (int s = 0; s < 8; ++s) x[s] = *at(j, k + s);
      if constexpr (Complex<T>) {
        const auto pair = [](R a, R b) { return fma(a, a, b * b); };
        R squares = ((pair(x[2].re, x[6].im) + x[4].im * x[4].im) +
                     (pair(x[1].re, x[5].re) + x[3].re * x[3].re)) +
                    ((pair(x[1].im, x[5].im) + x[3].im * x[3].im) +
                     (pair(x[0].re, x[4].re) + x[2].im * x[2].im));
        for (const R part : {x[0].im, x[7].im, x[6].re}) squares = fma(part, part, squares);
        sum = sum + fma(-x[7].re, x[7].re, -squares);
      } else {
        sum = subtract_eight_squares(sum, x);
      }
    }
    for (int64_t i = j - 1; i >= k; --i) sum = real_part(subtract(T{sum}, *at(j, i), *at(j, i)));
    return sum;
  }

  // Scales column j of a tile of the current panel and subtracts its part from the later ones.
  void finish_column(int j, V (&x)[width]) const {
    x[j].v *= factor_[j];
#pragma GCC unroll 8
    for (int r = j + 1; r < width; ++r) x[r] = subtract(x[r], x[j], block_[j][r]);
  }

  // The square of panel p on the diagonal. Returns the number of columns with a positive pivot.
  int64_t factor_block(int64_t p) {
    const int64_t columns = std::min<int64_t>(width, n_ - p);
    T square[width][width];  // by columns
    EACH(j, width)
      EACH(i, width) square[j][i] = j <= i && i < columns ? *at(p + i, p + j) : T{};
    if (p > 0) {
      V x[1][width];
      for (int j = 0; j < width; ++j) x[0][j] = load<V>(square[j]);
      upper ? reduce<true>(p, p, x) : reduce<false>(p, p, x);
      for (int j = 0; j < width; ++j) store(square[j], x[0][j]);
    }
    EACH(j, width) {
      if (j == columns) break;
      factor_[j] = 1;
      R size = real_part(square[j][j]);
      if constexpr (!upper && test == PivotTest::first) size = reduced_pivot(p + j);
      const bool positive = size > 0;
      if (positive) size = std::sqrt(size), factor_[j] = 1 / size;
      *at(p + j, p + j) = T{size};
#pragma GCC unroll 8
      for (int i = j + 1; i < width; ++i) {
        square[j][i] = scaled_by(square[j][i], factor_[j]);
        if (i < columns && (positive || test == PivotTest::with_the_rest))
          *at(p + i, p + j) = square[j][i];
      }
      if (!positive) return j;
#pragma GCC unroll 8
      for (int i = j + 1; i < width; ++i)
#pragma GCC unroll 8
        for (int k = j + 1; k <= i; ++k)
          square[k][i] = subtract(square[k][i], square[j][i], square[j][k]);
#pragma GCC unroll 8
      for (int i = j + 1; i < width; ++i) block_[j][i] = square[j][i];
    }
    return columns;
  }

  int64_t n_;
  T* a_;
  int64_t lda_;
  T block_[width][width] = {};  // columns of the square that was factored last
  R factor_[width] = {};        // reciprocals of its diagonal
};

// What the columns before j leave of element (i, j) of a small matrix, from order 6 on with
// the roundings of the panels above.
template <class T, Uplo uplo, PivotTest test, int64_t n>
[[gnu::always_inline]] inline T reduced(const T (&x)[n][n], int64_t i, int64_t j) {
  using Panels = Cholesky<T, uplo, test>;
  constexpr bool by_dots = n > 5 && uplo == Uplo::upper && test == PivotTest::first;
  constexpr bool backwards = n > 5 && uplo == Uplo::lower && test == PivotTest::first;
  constexpr int64_t lanes = Vec<T>::lanes * (Complex<T> ? 2 : 1);
  T sum = x[i][j];
  int64_t k = 0;
  if constexpr (by_dots)
    if (j >= lanes) {
      T lane[lanes] = {};
#pragma GCC unroll 12
      for (; k < j / lanes * lanes; ++k)
        lane[k % lanes] = Panels::subtract(lane[k % lanes], x[i][k], x[j][k]);
#pragma GCC unroll 3
      for (int64_t half = lanes / 2; half > 0; half /= 2)
#pragma GCC unroll 4
        for (int64_t l = 0; l < half; ++l) lane[l] += lane[l + half];
      sum += lane[0];
    }
  if constexpr (Panels::last_rows_differ)
    if (n - i <= (n - j) % 4)
#pragma GCC unroll 2
      for (; k + 4 <= j; k += 4) sum = Panels::subtract_four(sum, x[i] + k, x[j] + k);
  if constexpr (backwards && !Complex<T>)
    if (i == j && j >= 8) sum = Panels::subtract_eight_squares(sum, x[j]), k = 8;
#pragma GCC unroll 12
  for (int64_t s = k; s < j; ++s) {
    const int64_t from = backwards && i == j ? j - 1 - s + k : s;
    sum = Panels::subtract(sum, x[i][from], x[j][from]);
  }
  return sum;
}

// Small orders, element by element. Element (i, j) of the lower triangle lies at
// a[i * down + j * right]; with the steps exchanged it is the upper one, whose elements take part
// in the same products.
template <class T, Uplo uplo, PivotTest test, int n>
int64_t factor_fixed(Constant<n>, T* a, int64_t down, int64_t right) {
  T x[n][n];
#pragma GCC unroll 12
  for (int64_t i = 0; i < n; ++i)
#pragma GCC unroll 12
    for (int64_t j = 0; j <= i; ++j) x[i][j] = a[i * down + j * right];
#pragma GCC unroll 12
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * right;
#pragma GCC unroll 12
    for (int64_t i = j; i < n; ++i) x[i][j] = reduced<T, uplo, test>(x, i, j);
    Real<T> root = real_part(x[j][j]), factor = 1;
    const bool positive = root > 0;
    if (positive) root = std::sqrt(root), factor = 1 / root;
    column[j * down] = T{root};
    if (!positive && test == PivotTest::first) return j + 1;
    // In double precision a single element beside its pivot is divided.
    const bool divide = std::same_as<T, double> && test == PivotTest::first && n <= 5 && j == n - 2;
#pragma GCC unroll 12
    for (int64_t i = j + 1; i < n; ++i) {
      if constexpr (std::same_as<T, double>)
        if (divide) x[i][j] = x[i][j] / root;
      if (positive && !divide) x[i][j] = scaled_by(x[i][j], factor);
      column[i * down] = x[i][j];
    }
    if (!positive) return j + 1;
  }
  return 0;
}

template <Uplo uplo, PivotTest test, class T>
int64_t cholesky(int64_t n, T* a, int64_t lda) {
  constexpr bool upper = uplo == Uplo::upper;
  constexpr int most = Complex<T> ? 8 : 12;  // more would crowd the instruction cache
  if (n > most) return Cholesky<T, uplo, test>(n, a, lda).factor();
  int64_t info = 0;
  if (n > 0)
    with_size<1, most>(n, [&](auto order) {
      constexpr int64_t fixed = constant_size<decltype(order)>;
      // Up to order 5 both triangles are rounded alike where the pivot is tested first.
      constexpr Uplo rounding = test == PivotTest::first && fixed <= 5 ? Uplo::lower : uplo;
      // When the compiler knows a step, it moves elements in pairs, and few ones wait for that.
      int64_t step = 1;
      if (fixed <= 5) asm("" : "+r"(step));
      if constexpr (fixed > 0)
        info = factor_fixed<T, rounding, test>(order, a, upper ? lda : step, upper ? step : lda);
    });
  return info;
}

}  // namespace qel::lapack
