#pragma once

// y := alpha * A * x + beta * y for a Hermitian matrix of which one triangle is stored.

#include "blas/level2/gemv.hpp"

namespace qel {

namespace detail {

// Both halves of the C columns from j on, in one pass: what they add to the rows beside the
// diagonal block, and the sums that those rows add to the block's own. x and y are logical elements
// 0.
template <bool unit, int C, Complex T>
void add_hermitian_columns(Uplo uplo, int64_t n, int64_t j, T alpha, const T* a, int64_t lda,
                           const T* x, int64_t incx, T* y, int64_t incy) {
  const bool upper = uplo == Uplo::upper;
  const T* const columns = a + j * lda;
  const auto block = [&](int r, int c) { return columns[j + r + c * lda]; };
  T t[C], sum[C] = {};
  for (int c = 0; c < C; ++c) {
    t[c] = mul(x[(j + c) * incx], alpha);
    for (int r = upper ? 0 : c + 1; r < (upper ? c : C); ++r)
      sum[c] += mul(x[(j + r) * incx], conj(block(r, c)));
  }

  const auto update = [=]<class V>(V y, const V(&column)[C]) {
#pragma GCC unroll 4
    for (int k = 0; k < C; ++k) {
      const int c = unit ? k : C - 1 - k;
      y = y + mul(column[c], splat<V>(t[c]));
    }
    return y;
  };
  const auto add_rows = [&](int64_t begin, int64_t end) {
    const auto rows = [=](int64_t i, auto& sum) {
      i += begin;
      both_products<C>(columns + i, lda, x + i * incx, y + i * incy, sum, update);
    };
    if constexpr (unit)
      sum_in_lanes(end - begin, sum, rows);
    else
      for (int64_t i = 0; i < end - begin; ++i) rows(i, sum);
  };

  if (upper) add_rows(0, j);
  T* const own = y + j * incy;
  for (int r = 0; r < C; ++r) {
    const auto add_diagonal = [&](T to) {
      const Real<T> real = block(r, r).re;
      return fma(T{real, real}, t[r], to);
    };
    const bool diagonal_last = !upper || (unit && r == 0);
    T sum_of_row = own[r * incy];
    if (!diagonal_last) sum_of_row = add_diagonal(sum_of_row);
    for (int c = upper ? r + 1 : 0; c < (upper ? C : r); ++c) sum_of_row += mul(block(r, c), t[c]);
    if (diagonal_last) sum_of_row = add_diagonal(sum_of_row);
    own[r * incy] = upper ? sum_of_row + mul(alpha, sum[r]) : sum_of_row;
  }
  if (upper) return;
  add_rows(j + C, n);
  for (int r = 0; r < C; ++r) own[r * incy] += mul(alpha, sum[r]);
}

}  // namespace detail

template <Complex T>
void hemv(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
          T* y, int64_t incy) {
  if (n <= 0 || (is_zero(alpha) && is_one(beta))) return;
  apply_beta(n, beta, y, incy);
  if (is_zero(alpha)) return;
  x = start(x, n, incx);
  y = start(y, n, incy);
  const auto add = [&]<int C>(int64_t j) {
    if (incx == 1 && incy == 1)
      detail::add_hermitian_columns<true, C>(uplo, n, j, alpha, a, lda, x, 1, y, 1);
    else
      detail::add_hermitian_columns<false, C>(uplo, n, j, alpha, a, lda, x, incx, y, incy);
  };
  int64_t j = 0;
  for (; n - j >= 4; j += 4) add.template operator()<4>(j);
  for (; j < n; ++j) add.template operator()<1>(j);
}

}  // namespace qel
