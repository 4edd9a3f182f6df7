#pragma once

// y := alpha * op(A) * x + beta * y for a general matrix.

#include <algorithm>

#include "blas/level1/map.hpp"
#include "blas/level2/columns.hpp"
#include "blas/level2/strided.hpp"
#include "simd/parts.hpp"

namespace qel {

// y := y * beta. Zero clears without reading, one leaves alone. Which factor leads shows in complex
// results only. (Inline, as complex numbers that a call passes in two registers are put together
// again through memory, which takes as long as a small product.)
template <class T>
[[gnu::always_inline]] inline void apply_beta(int64_t n, T beta, T* y, int64_t incy,
                                              bool beta_leads = false) {
  if (is_one(beta)) return;
  const bool clear = is_zero(beta);
  map(
      n,
      [=]<class V>(V& y) {
        const V factor = splat<V>(beta);
        y = clear ? V{} : beta_leads ? mul(factor, y) : mul(y, factor);
      },
      strided(y, n, incy));
}

namespace detail {

// Rows per pass when a vector along the columns is staged; each pass of a transposed product adds
// its own part to y.
template <class T>
inline constexpr int64_t row_block = Complex<T> ? 1000 : 512;

// y += A * t for one or two groups of rows, `apart` from each other, that stay in registers through
// all columns. With the parts of elements in registers of their own, a product takes four steps and
// not five.
template <int groups, Complex T>
[[gnu::always_inline]] inline void add_rows(int64_t n, const T* a, int64_t lda, const T* t, T* y,
                                            bool overwrite, int64_t apart = 0) {
  using V = Vec<Real<T>>;
  const auto load_group = [](const T* p) {
    return split_pair(load_factor<Vec<T>>(p), load_factor<Vec<T>>(p + V::lanes / 2));
  };
  Parts<V> sum[groups];
  EACH(g, groups) sum[g] = overwrite ? Parts<V>{} : load_group(y + g * apart);
  for (int64_t j = 0; j < n; ++j, a += lda) {
    const V re = splat<V>(t[j].re), im = splat<V>(t[j].im);
    EACH(g, groups) {
      __builtin_prefetch(a + (groups + g + 1) * V::lanes - 1);  // the rows that come next
      const Parts<V> element = load_group(a + g * apart);
      sum[g].re += fma(element.re, re, -(element.im * im));
      sum[g].im += fma(element.re, im, element.im * re);
    }
  }
  EACH(g, groups) store_pair(y + g * apart, sum[g]);
}

// Whether A stays in the nearer caches while its rows are taken a few at a time, and has enough
// columns for that. Columns multiples of 512 bytes apart push each other out of the first cache.
inline constexpr int64_t most_near_columns = 512;
template <class T>
constexpr bool is_near(int64_t m, int64_t n, int64_t lda) {
  constexpr int64_t size = sizeof(T), most = 192 * 1024;
  return n > 8 && n <= most_near_columns && m * n * size <= (lda * size % 512 ? most : most / 4);
}

// add_plain() for such a matrix. The last two groups of rows may share some.
template <Complex T>
void add_near(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
              T* y, bool overwrite) {
  constexpr int64_t group = 2 * Vec<T>::lanes;
  T t[most_near_columns];
  for (int64_t j = 0; j < n; ++j) t[j] = mul(x[j * incx], alpha);
  int64_t i = 0;
  if ((m - 1) % (2 * group) < group) add_rows<1>(n, a, lda, t, y, overwrite), i = group;
  for (; i < m; i += 2 * group)
    add_rows<2>(n, a + i, lda, t, y + i, overwrite, std::min(group, m - i - group));
}

// y += A * (alpha * x), y contiguous. `overwrite`: y counts as zero.
template <class T>
void add_plain(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
               T* y, bool overwrite) {
  using V = Vec<T>;
  if constexpr (Complex<T>)
    if (m >= 2 * V::lanes && is_near<T>(m, n, lda))
      return add_near(m, n, alpha, a, lda, x, incx, y, overwrite);
  in_groups<T>(
      n, [=]<int C>(Constant<C>, int64_t j) __attribute__((always_inline)) {
        V t[C];
        EACH(c, C) t[c] = mul(splat<V>(x[(j + c) * incx]), splat<V>(alpha));
        add_columns(m, a + j * lda, lda, t, y, overwrite && j == 0);
      });
}

// How complex columns are summed: in groups, and the last one of an odd number.
template <class T>
struct ColumnOrder;
template <>
struct ColumnOrder<ComplexFloat> {
  static constexpr SumPlan grouped = plan({.lanes = 4, .step = 8}), last = grouped,
                           last_of_block = plan({.lanes = 4, .step = 32}, {.lanes = 4});
};
template <>
struct ColumnOrder<ComplexDouble> {
  static constexpr SumPlan grouped = plan({.lanes = 2, .step = 4}),
                           last = plan({.accumulators = 2, .lanes = 2}),
                           last_of_block = plan({.accumulators = 2, .lanes = 2, .step = 8});
};

template <SumPlan order, bool conjugated, int C, class T>
void sum_by_plan(int64_t m, const T* a, int64_t lda, const T* x, T (&sums)[C]) {
  lane_sums<order>(m, sums, [&]<class V>(int64_t i, int c) {
    const V element = load_factor<V>(a + i + c * lda);
    return Factors<V>{load_factor<V>(x + i), conjugated ? conj(element) : element};
  });
}

// The last rows of four columns, which join their sums one by one: all four at once.
template <bool conjugated>
void sum_last_rows(int64_t rows, const ComplexFloat* a, int64_t lda, const ComplexFloat* x,
                   ComplexFloat (&sums)[4]) {
  using V = Vec<ComplexFloat>;
  V total = gathered<V>([&](int c) { return &sums[c]; });
  for (int64_t i = 0; i < rows; i += V::lanes) {
    V element[4];
    EACH(c, 4) element[c] = load_count<V>(a + i + c * lda, rows - i);
    transpose(element);
    EACH(l, V::lanes)
      if (i + l < rows)
        total = add_product<true>(total, splat<V>(x[i + l]),
                                  conjugated ? conj(element[l]) : element[l]);
  }
  store(sums, total);
}

// y += alpha * (op(A) * x), x contiguous. `whole`: these are all rows, and y is contiguous too.
template <bool conjugated, class T>
void add_transposed(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y,
                    int64_t incy, bool whole) {
  in_groups<T>(n, [&]<int C>(Constant<C>, int64_t j) {
    T sums[C] = {};
    const T* columns = a + j * lda;
    if constexpr (!Complex<T>)
      sum_columns(m, columns, lda, x, sums);
    else if constexpr (C == 4 && std::same_as<T, ComplexFloat>) {
      const int64_t rounds = m % 8 > 2 ? m / 8 * 8 : m;
      sum_by_plan<ColumnOrder<T>::grouped, conjugated>(rounds, columns, lda, x, sums);
      if (rounds < m)
        sum_last_rows<conjugated>(m - rounds, columns + rounds, lda, x + rounds, sums);
    } else if constexpr (C > 1)
      sum_by_plan<ColumnOrder<T>::grouped, conjugated>(m, columns, lda, x, sums);
    else if (whole)
      sum_by_plan<ColumnOrder<T>::last, conjugated>(m, columns, lda, x, sums);
    else
      sum_by_plan<ColumnOrder<T>::last_of_block, conjugated>(m, columns, lda, x, sums);
    const auto add = [&]<class V>(V& to, V sum) {
      const V by = splat<V>(alpha);
      to = whole ? add_product<true>(to, by, sum) : add_product<true>(to, sum, by);
    };
    constexpr int lanes = Vec<T>::lanes;
    if constexpr (Complex<T> && C % lanes == 0)
      if (incy == 1) {
        for (int c = 0; c < C; c += lanes) {
          auto to = load<Vec<T>>(y + j + c);
          add(to, gathered<Vec<T>>([&](int l) { return &sums[c + l]; }));
          store(y + j + c, to);
        }
        return;
      }
    for (int c = 0; c < C; ++c) add(y[(j + c) * incy], sums[c]);
  });
}

}  // namespace detail

template <class T>
[[gnu::always_inline]] inline void gemv(Op op, int64_t m, int64_t n, T alpha, const T* a,
                                        int64_t lda, const T* x, int64_t incx, T beta, T* y,
                                        int64_t incy) {
  if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
  const bool plain = op == Op::none, overwrite = plain && incy == 1 && is_zero(beta);
  if (!overwrite || is_zero(alpha)) apply_beta(plain ? m : n, beta, y, incy);
  if (is_zero(alpha)) return;
  x = start(x, plain ? n : m, incx);
  y = start(y, plain ? m : n, incy);

  const bool whole = plain ? incy == 1 : incx == 1 && (incy == 1 || !Complex<T>);
  const int64_t block = whole ? m : detail::row_block<T>;
  T staged[detail::row_block<T>];
  for (int64_t i = 0; i < m; i += block, a += block) {
    const int64_t rows = std::min(block, m - i);
    if (plain) {
      T* part = y + i * incy;
      if (incy != 1) gather(rows, part, incy, staged), part = staged;
      detail::add_plain(rows, n, alpha, a, lda, x, incx, part, overwrite);
      if (incy != 1) scatter(rows, staged, y + i * incy, incy);
    } else {
      const T* part = x + i * incx;
      if (incx != 1) gather(rows, part, incx, staged), part = staged;
      if (op == Op::conjugate_transpose)
        detail::add_transposed<Complex<T>>(rows, n, alpha, a, lda, part, y, incy, whole);
      else
        detail::add_transposed<false>(rows, n, alpha, a, lda, part, y, incy, whole);
    }
  }
}

}  // namespace qel
