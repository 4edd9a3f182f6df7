/*
 * For each group of columns, one pass over the rows updates y1 and gathers the sums for y2, so
 * that a matrix element is loaded once for both products. gem2v() applies both betas first, and
 * whatever follows only adds to y1 and y2. It then hands the matrix to multiply_twice(), which
 * splits the columns into groups for multiply_columns_twice(), or takes each column through axpy()
 * and dotc().
 */
#pragma once

// Two products with one matrix: y1 := alpha * A * x1 + beta * y1 and
// y2 := alpha * op(A) * x2 + beta * y2, op being the transpose, for complex A the conjugate one.

#include "blas/level1/axpy.hpp"
#include "blas/level1/dot.hpp"
#include "blas/level2/gemv.hpp"

namespace qel {

namespace detail {

// C columns, every element of which is loaded once. All vectors are contiguous.
template <int C, std::floating_point T>
void multiply_columns_twice(int64_t m, T alpha, const T* a, int64_t lda, const T* x1, const T* x2,
                            T* y1, T* y2) {
  T t[C];
  for (int c = 0; c < C; ++c) t[c] = alpha * x1[c];
  Vec<T> sum[C] = {};
  sum_in_lanes(m, sum, [=](int64_t i, auto& sum, int64_t count) {
    const auto update = [=](Vec<T> y, const auto& column) {
      EACH(c, C) y = fma(splat_count<Vec<T>>(t[c], count), column[c], y);
      return y;
    };
    both_products<C, 0>(a + i, lda, x2 + i, y1 + i, sum, update, count);
  });
  // alpha enters y2 only here, in the same rounding as the addition. The order in which the lanes
  // are added up depends on C and affects the last bits.
  for (int c = 0; c < C; ++c)
    y2[c] = fma(alpha, C == 1 ? sum_pairs(sum[c]) : sum_neighbours(sum[c]), y2[c]);
}
template <std::floating_point T>
[[gnu::flatten]] void multiply_twice(int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                     const T* x1, const T* x2, T* y1, T* y2) {
  int64_t j = 0;
  // For n = 7, one group takes columns 0 to 3, then 4, 5 and 6 go singly. x1 and y2 advance with j
  // because columns index them; x2 and y1 belong to the rows.
  for (; n - j >= 4; j += 4)
    multiply_columns_twice<4>(m, alpha, a + j * lda, lda, x1 + j, x2, y1, y2 + j);
  for (; j < n; ++j) multiply_columns_twice<1>(m, alpha, a + j * lda, lda, x1 + j, x2, y1, y2 + j);
}

// Any increments; which factor leads depends on them.
template <bool unit, int C, Complex T>
void multiply_columns_twice(int64_t m, T alpha, const T* a, int64_t lda, Strided<const T> x1,
                            Strided<const T> x2, Strided<T> y1, Strided<T> y2) {
  T t[C], sum[C] = {};
  for (int c = 0; c < C; ++c) t[c] = mul(x1[c], alpha);
  // V is a register in the whole steps and T itself for the rows left over, so update must work
  // for both.
  sum_in_lanes(m, sum, [=]<class V>(int64_t i, V(&sum)[C]) {
    const auto update = [=](V y, const V(&column)[C]) {
      EACH(c, C) y = y + mul(splat<V>(t[c]), column[c]);
      return y;
    };
    if constexpr (unit)
      both_products<C, 0>(a + i, lda, &x2[i], &y1[i], sum, update);
    else
      both_products<C, 0, false>(a + i, lda, from(x2, i), from(y1, i), sum, update);
  });
  for (int c = 0; c < C; ++c) y2[c] += unit ? mul(sum[c], alpha) : mul(alpha, sum[c]);
}
template <bool unit, Complex T>
void multiply_twice(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, Strided<const T> x1,
                    Strided<const T> x2, Strided<T> y1, Strided<T> y2) {
  in_groups<T>(n, [&]<int C>(Constant<C>, int64_t j) {
    multiply_columns_twice<unit, C>(m, alpha, a + j * lda, lda, from(x1, j), x2, y1, from(y2, j));
  });
}

}  // namespace detail

template <class T>
void gem2v(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x1, int64_t incx1,
           const T* x2, int64_t incx2, T beta, T* y1, int64_t incy1, T* y2, int64_t incy2) {
  // An empty matrix leaves both vectors unscaled: with m = 0 and n = 3, y2 is not multiplied by
  // beta.
  if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
  const bool unit = incx1 == 1 && incx2 == 1 && incy1 == 1 && incy2 == 1;
  // With incy1 = 0 all rows share one element, and storing a register of them would keep only the
  // last lane's update.
  const bool one_pass = Complex<T> ? std::same_as<T, ComplexFloat> && n < 200 && incy1 != 0 : unit;
  apply_beta(m, beta, y1, incy1, !one_pass);
  apply_beta(n, beta, y2, incy2, !one_pass);
  if (is_zero(alpha)) return;

  const T* const x = start(x1, n, incx1);
  T* const y = start(y2, n, incy2);
  if (!one_pass) {
    for (int64_t j = 0; j < n; ++j, a += lda) {
      axpy(m, mul(alpha, x[j * incx1]), a, 1, y1, incy1);
      y[j * incy2] = add_product<true>(y[j * incy2], alpha, dotc(m, a, 1, x2, incx2));
    }
  } else if constexpr (!Complex<T>) {
    detail::multiply_twice(m, n, alpha, a, lda, x1, x2, y1, y2);
  } else {
    const auto multiply = unit ? detail::multiply_twice<true, T> : detail::multiply_twice<false, T>;
    multiply(m, n, alpha, a, lda, {x, incx1}, strided(x2, m, incx2), strided(y1, m, incy1),
             {y, incy2});
  }
}

}  // namespace qel
