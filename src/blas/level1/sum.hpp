#pragma once

// The two orders in which dots, sums of magnitudes and norms add their terms. `add` puts the terms
// from i on into the lanes of an accumulator.

#include "simd/vec.hpp"

namespace qel {

// The upper half of the lanes onto the lower half.
template <class T, int N>
inline Pack<T, N / 2> halved(Vec<T, N> a) {
  if constexpr (N == 2)
    return sum_halves(a);
  else
    return half_of<0>(a) + half_of<1>(a);
}

// Neighbouring lanes first: (0+1)+(2+3), and ((0+1)+(4+5))+((2+3)+(6+7)).
template <class T, int N>
inline T sum_neighbours(Vec<T, N> a) {
  if constexpr (N == 4)
    return (a[0] + a[1]) + (a[2] + a[3]);
  else
    return ((a[0] + a[1]) + (a[4] + a[5])) + ((a[2] + a[3]) + (a[6] + a[7]));
}
template <std::floating_point T>
inline T sum_neighbours(T a) {
  return a;
}

// Four accumulators take vectors in turn; what is less than four vectors starts again at the first.
// add(sum, i, count) may find fewer terms than lanes at the end.
template <class V, class Add>
inline auto restart_sum(int64_t n, const Add& add) {
  constexpr int64_t width = lanes<V>;
  V sum[4] = {};
  int64_t i = 0;
  const auto take = [&](int vectors) {
    EACH(a, vectors) sum[a] = add(sum[a], i + a * width, width);
    i += vectors * width;
  };
  while (n - i >= 4 * width) take(4);
  if (n - i >= 2 * width) take(2);
  if (n - i >= width) take(1);
  if (i < n) sum[0] = add(sum[0], i, n - i);
  return sum_neighbours((sum[0] + sum[1]) + (sum[2] + sum[3]));
}

namespace detail {
template <int count, class V, class Add>
inline auto fold(V (&sum)[count], int64_t i, int64_t n, const Add& add) {
  constexpr int64_t round = count * lanes<V>;
  for (; n - i >= round; i += round)
    EACH(a, count) sum[a] = add(sum[a], i + a * lanes<V>);
  if constexpr (count > 1) {
    V half[count / 2];
    for (int a = 0; a < count / 2; ++a) half[a] = sum[a] + sum[a + count / 2];
    return fold(half, i, n, add);
  } else if constexpr (lanes<V> > 1) {
    decltype(halved(sum[0])) half[1] = {halved(sum[0])};
    return fold(half, i, n, add);
  } else {
    return sum[0];
  }
}
}  // namespace detail

// `count` accumulators take vectors in turn. Then the upper half of the accumulators, and at last
// of the lanes, goes onto the lower half, which takes what it can of the terms left; and so on.
template <class V, int count, class Add>
inline auto fold_sum(int64_t n, const Add& add) {
  V sum[count] = {};
  return detail::fold(sum, 0, n, add);
}

}  // namespace qel
