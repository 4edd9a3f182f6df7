#pragma once

// A few columns of a matrix at a time, so that each pass over a vector serves all of them.

#include <algorithm>

#include "blas/level1/sum.hpp"
#include "simd/lane_sum.hpp"

namespace qel {

// Calls body<C>(j) for groups of C columns of T. Several at once keep enough of the memory system
// busy; more than four complex ones do not fit the registers.
template <class T, class Body>
inline void in_groups(int64_t n, const Body& body) {
  int64_t j = 0;
  if constexpr (!Complex<T>)
    for (; n - j >= 8; j += 8) body.template operator()<8>(j);
  for (; n - j >= 4; j += 4) body.template operator()<4>(j);
  if (n - j >= 2) body.template operator()<2>(j), j += 2;
  if (n > j) body.template operator()<1>(j);
}

// Calls body<V>(i) for rows 0 to m: whole registers, then half a register, then single rows.
template <class T, class Body>
inline void in_registers(int64_t m, const Body& body) {
  constexpr int whole = Vec<T>::lanes, half = whole / 2;
  int64_t i = 0;
  for (; m - i >= whole; i += whole) body.template operator()<Vec<T>>(i);
  if (half > 1 && m - i >= half) body.template operator()<Pack<T, half>>(i), i += half;
  for (; i < m; ++i) body.template operator()<T>(i);
}

// y += A * t for C columns, added to every y_i in ascending order.
template <int C, class T>
inline void add_columns(int64_t m, const T* a, int64_t lda, const T (&t)[C], T* y) {
  T factor[C];  // a copy that y cannot overlap stays in registers
  std::copy(t, t + C, factor);
  in_registers<T>(m, [&]<class V>(int64_t i) {
    V sum = load<V>(y + i);
#pragma GCC unroll 8
    for (int c = 0; c < C; ++c)
      sum = add_product<true>(sum, load<V>(a + i + c * lda), splat<V>(factor[c]));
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
#pragma GCC unroll 8
    for (int c = 0; c < C; ++c) sum[c] = fma(load_rows(x + i), load_rows(a + i + c * lda), sum[c]);
  };
  for (; m - i >= V::lanes; i += V::lanes) add([](const T* p) { return load<V>(p); });
  if (i < m) add([&](const T* p) { return load_partial<V>(p, m - i); });
#pragma GCC unroll 8
  for (int c = 0; c < C; ++c) sums[c] = sum_neighbours(sum[c]);
}

}  // namespace qel
