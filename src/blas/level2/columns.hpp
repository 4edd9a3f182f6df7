#pragma once

// A few columns of a matrix at a time, so that each pass over a vector serves all of them.

#include <algorithm>

#include "blas/level1/sum.hpp"
#include "blas/rows.hpp"
#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"

namespace qel {

// The lanes of a register that V has, or its first element.
template <class V, class T, int N>
inline V first_lanes_of(Vec<T, N> x) {
  if constexpr (lanes<V> == 1)
    return x[0];
  else if constexpr (lanes<V> == N)
    return x;
  else
    return half_of<0>(x);
}

// Calls body<C>(j) for groups of C columns of T. Several at once keep enough of the memory system
// busy; more than four complex ones do not fit the registers.
template <class T, class Body>
inline void in_groups(int64_t n, const Body& body) {
  int64_t j = 0;
  if constexpr (!Complex<T>)
    for (; n - j >= 8; j += 8) body(Constant<8>{}, j);
  for (; n - j >= 4; j += 4) body(Constant<4>{}, j);
  if (n - j >= 2) body(Constant<2>{}, j), j += 2;
  if (n > j) body(Constant<1>{}, j);
}

// y += A * t for C columns, added to every y_i in ascending order; each t fills a register.
// `overwrite`: y counts as zero.
template <int C, class T>
inline void add_columns(int64_t m, const T* a, int64_t lda, const Vec<T> (&t)[C], T* y,
                        bool overwrite) {
  in_rows(y, 0, m, [&]<class V>(int64_t i) {
    V sum = overwrite ? V{} : load<V>(y + i);
    EACH(c, C)
      sum = add_product<true>(sum, load_factor<V>(a + i + c * lda), first_lanes_of<V>(t[c]));
    store(y + i, sum);
  });
}

// sums[c] = the sum of a(i, c) * x_i. Lane l takes the rows i with i mod lanes = l, the last ones
// too.
template <int C, std::floating_point T>
inline void sum_columns(int64_t m, const T* a, int64_t lda, const T* x, T (&sums)[C]) {
  using V = Vec<T>;
  V sum[C] = {};
  int64_t i = 0;
  const auto add = [&](auto load_rows) {
    EACH(c, C) sum[c] = fma(load_rows(x + i), load_rows(a + i + c * lda), sum[c]);
  };
  for (; m - i >= V::lanes; i += V::lanes) add([](const T* p) { return load<V>(p); });
  if (i < m) add([&](const T* p) { return load_partial<V>(p, m - i); });
  EACH(c, C) sums[c] = sum_neighbours(sum[c]);
}

namespace detail {
template <class V, class T>
inline V load_rows(const T* p, int64_t rows) {
  if constexpr (lanes<V> == 1)
    return *p;
  else
    return load_count<V>(p, rows);
}
template <class V, class T>
inline V load_rows(Strided<T> x, int64_t) {
  return rows<V>(x, 0);
}
template <class V, class T>
inline void store_rows(T* p, V x, int64_t rows) {
  if constexpr (lanes<V> == 1)
    *p = x;
  else
    store_partial(p, x, rows);
}
template <class V, class T>
inline void store_rows(Strided<T> to, V x, int64_t) {
  if constexpr (lanes<V> == 1)
    to[0] = x;
  else
    EACH(i, V::lanes) to[i] = x[i];
}
}  // namespace detail

// One register of rows serves two products with C columns: y := update(y, their elements), and
// sum[c] += the conjugate of a(i, c) times x_i. The `ahead` columns of the next pass are fetched
// meanwhile: with two products to form, the processor does not look far enough ahead by itself.
template <int C, int ahead = C, bool x_leads = true, class V, class T, class X, class Y,
          class Update>
inline void both_products(const T* a, int64_t lda, X x, Y y, V* sum, Update update,
                          int64_t rows = lanes<V>) {
  V column[C];
  EACH(c, C) {
    column[c] = detail::load_rows<V>(a + c * lda, rows);
    if constexpr (ahead > 0) __builtin_prefetch(a + (ahead + c) * lda, 0, 2);
  }
  const V element = detail::load_rows<V>(x, rows);
  detail::store_rows(y, update(detail::load_rows<V>(y, rows), column), rows);
  EACH(c, C)
    sum[c] = x_leads ? add_product<true>(sum[c], element, conj(column[c]))
                     : add_product<true>(sum[c], conj(column[c]), element);
}

// A factor of the first `count` lanes. The others, where the rows end, hold zeros: these would
// raise an exception if they met an infinite one.
template <class V, class T>
inline V splat_count(T factor, int64_t count) {
  const V all = splat<V>(factor);
  return count < V::lanes ? select(detail::first_lanes<T, V::lanes>(count), all, V{}) : all;
}

// Calls rows(i, sum, count) for m rows of a real matrix, the last ones in the first lanes.
template <int C, std::floating_point T, class Rows>
inline void sum_in_lanes(int64_t m, Vec<T> (&sum)[C], Rows rows) {
  constexpr int width = Vec<T>::lanes;
  Vec<T> own[C];  // what no store of `rows` can reach stays in registers
  EACH(c, C) own[c] = sum[c];
  int64_t i = 0;
  for (; m - i >= width; i += width) rows(i, own, width);
  if (i < m) rows(i, own, m - i);
  EACH(c, C) sum[c] = own[c];
}

// Calls rows(i, sum) for m rows of a complex matrix: whole steps in lanes that are then added up,
// the others one by one. A step is a register, for a single column two.
template <int C, Complex T, class Rows>
inline void sum_in_lanes(int64_t m, T (&sum)[C], Rows rows) {
  constexpr int width = Vec<T>::lanes, step = C == 1 ? 2 * width : width;
  int64_t i = 0;
  if (m >= step) {
    Vec<T> lane_sum[C];
    EACH(c, C) lane_sum[c] = first_lane<Vec<T>>(sum[c]);
    for (; i < m / step * step; i += width) rows(i, lane_sum);
    EACH(c, C) sum[c] = sum_halves(lane_sum[c]);
  }
  for (; i < m; ++i) rows(i, sum);
}

// ((0+1)+(2+3)) + ((4+5)+(6+7))
template <std::floating_point T, int N>
inline T sum_pairs(Vec<T, N> a) {
  if constexpr (N == 4)
    return (a[0] + a[1]) + (a[2] + a[3]);
  else
    return ((a[0] + a[1]) + (a[2] + a[3])) + ((a[4] + a[5]) + (a[6] + a[7]));
}
// The same for four at once. A call would move them all through memory.
template <std::floating_point T, int N>
[[gnu::always_inline]] inline Vec<T, 4> sum_pairs(const Vec<T, N> (&a)[4]) {
  Vec<T, 4> sum[N / 4], x[4];
  EACH(part, N / 4) {
    EACH(i, 4)
      if constexpr (N == 4)
        x[i] = a[i];
      else
        x[i] = part ? half_of<1>(a[i]) : half_of<0>(a[i]);
    transpose(x);
    sum[part] = (x[0] + x[1]) + (x[2] + x[3]);
  }
  return N == 4 ? sum[0] : sum[0] + sum[N / 4 - 1];
}

}  // namespace qel
