#pragma once

// The general matrix-vector product of a real matrix and complex vectors.

#include "blas/level2/gemv.hpp"
#include "core_api/memory.hpp"

namespace qel {

namespace detail {

// The real and the imaginary parts by a real product each, on contiguous copies. False if there is
// no memory for them. x and y are logical elements 0.
template <Complex T, class R = Real<T>>
bool multiply_parts(Op op, int64_t m, int64_t n, T alpha, const R* a, int64_t lda, const T* x,
                    int64_t incx, T* y, int64_t incy) {
  const char* const routine = std::same_as<R, double> ? "DZGEMV" : "SCGEMV";
  const bool plain = op == Op::none;
  const int64_t lenx = plain ? n : m, leny = plain ? m : n;
  const core::Work<R> from(2 * lenx, 128, routine);
  if (from.refused()) return false;
  const core::Work<R> to(2 * leny, 128, routine);
  if (to.refused()) return false;

  for (int64_t i = 0; i < lenx; ++i) {
    const T scaled = is_one(alpha) ? x[i * incx] : mul(alpha, x[i * incx]);
    from.data[i] = scaled.re, from.data[lenx + i] = scaled.im;
  }
  for (int64_t i = 0; i < leny; ++i)
    to.data[i] = y[i * incy].re, to.data[leny + i] = y[i * incy].im;

  // As many columns at a time as stay in the cache between the two products.
  const int64_t columns = std::max<int64_t>((256 << 10) / sizeof(R) / m / 8 * 8, 8);
  for (int64_t j = 0; j < n; j += columns)
    for (int part = 0; part < 2; ++part)
      gemv<R>(op, m, std::min(columns, n - j), 1, a + j * lda, lda,
              from.data + part * lenx + (plain ? j : 0), 1, 1,
              to.data + part * leny + (plain ? 0 : j), 1);

  for (int64_t i = 0; i < leny; ++i) y[i * incy] = {to.data[i], to.data[leny + i]};
  return true;
}

// One column against a complex vector: a plain product for the first row, the others by plan.
template <SumPlan order, class R, Complex T>
T sum_column(int64_t m, const R* a, const T* x, int64_t incx) {
  const auto sum = [&](const R* part) {
    return lane_sum<order>(m - 1, a[0] * part[0], [&]<class V>(int64_t i) {
      const Strided<const R> parts{part, 2 * incx};
      return Factors<V>{load<V>(a + i + 1), rows<V>(parts, i + 1)};
    });
  };
  return {sum(&x->re), sum(&x->im)};
}

// Without copies, for a few rows or columns and when there is no memory. How sums are formed, and
// which factor leads, depends on the place of the column.
template <Complex T, class R = Real<T>>
void multiply_directly(Op op, int64_t m, int64_t n, T alpha, const R* a, int64_t lda, const T* x,
                       int64_t incx, T* y, int64_t incy) {
  constexpr bool is_single = std::same_as<R, float>;
  const bool unit = incx == 1 && incy == 1;
  const int64_t fours = n / 4 * 4;
  for (int64_t j = 0; j < n; ++j, a += lda) {
    if (op == Op::none) {
      const bool in_eight = j < n / 8 * 8, in_pair = j >= fours && n - fours >= 2 && j < fours + 2;
      const T element = x[j * incx];
      const T t =
          is_single && unit && (in_eight || in_pair) ? mul(alpha, element) : mul(element, alpha);
      for (int64_t i = 0; i < m; ++i) {
        T& to = y[i * incy];
        to = {fma(a[i], t.re, to.re), fma(a[i], t.im, to.im)};
      }
    } else {
      T sum;
      if (is_single && unit)
        sum = j < fours ? sum_column<plan({.lanes = 8, .fused = fused}, Rest::fused)>(m, a, x, incx)
                        : sum_column<plan({.lanes = 8, .fused = fused})>(m, a, x, incx);
      else if (j < fours)
        sum = sum_column<plan({.lanes = 4, .fused = fused}, Rest::fused)>(m, a, x, incx);
      else if (is_single)
        sum = sum_column<plan({.accumulators = 2, .lanes = 1, .step = 8},
                              {.accumulators = 2, .lanes = 1})>(m, a, x, incx);
      else
        sum = sum_column<plan({.lanes = 4, .fused = fused})>(m, a, x, incx);
      y[j * incy] += is_single ? mul(alpha, sum) : mul(sum, alpha);
    }
  }
}

}  // namespace detail

template <Complex T>
void gemv_mixed(Op op, int64_t m, int64_t n, T alpha, const Real<T>* a, int64_t lda, const T* x,
                int64_t incx, T beta, T* y, int64_t incy) {
  if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
  const bool plain = op == Op::none;
  apply_beta(plain ? m : n, beta, y, incy, true);
  if (is_zero(alpha)) return;
  x = start(x, plain ? n : m, incx);
  y = start(y, plain ? m : n, incy);
  if (m < 4 || n < 4 || !detail::multiply_parts(op, m, n, alpha, a, lda, x, incx, y, incy))
    detail::multiply_directly(op, m, n, alpha, a, lda, x, incx, y, incy);
}

}  // namespace qel
