#pragma once

#include <algorithm>
#include <cfenv>
#include <limits>

#include "blas/level1/copy.hpp"
#include "blas/level1/magnitude.hpp"

namespace qel {

enum class Extreme { largest, smallest };

// Whether a beats b; a comparison with NaN is false, and raises the flag for invalid operations.
template <Extreme wanted, class A>
inline auto beats(A a, A b) {
  return wanted == Extreme::largest ? b < a : a < b;
}

// The compiler may drop the comparison that raises the flag.
template <class R>
[[gnu::cold, gnu::noinline]] R invalid(R nan) {
  std::feraiseexcept(FE_INVALID);
  return nan;
}

// The extreme magnitude of n > 0 adjacent elements; NaN if there is one among them.
template <Extreme wanted, class T>
inline Real<T> extreme_magnitude(int64_t n, const T* x) {
  using V = Vec<T>;
  using Reals = Vec<Real<T>>;
  constexpr int64_t width = V::lanes;
  constexpr int chains = 4;
  Real<T> best = magnitude(x[0]);
  if (n < width) {
    for (int64_t i = 0; i < n; ++i) {
      const Real<T> m = magnitude(x[i]);
      if (beats<wanted>(m, best)) best = m;
      if (!(m == m)) return invalid(m);
    }
    return best;
  }
  Reals lane[chains];
  for (Reals& l : lane) l = splat<Reals>(best);
  auto ordered = lane[0] == lane[0];
  const auto take = [&](int chain, int64_t i) {
    const Reals m = magnitude(load<V>(x + i));
    lane[chain] = select(beats<wanted>(m, lane[chain]), m, lane[chain]);
    ordered &= m == m;
  };
  int64_t i = 0;
  for (; n - i >= chains * width; i += chains * width)
#pragma GCC unroll 4
    for (int c = 0; c < chains; ++c) take(c, i + c * width);
  for (; n - i >= width; i += width) take(0, i);
  take(0, n - width);
  if (any(~ordered)) return invalid(std::numeric_limits<Real<T>>::quiet_NaN());
  for (const Reals& l : lane)
    for (int k = 0; k < Reals::lanes; ++k)
      if (beats<wanted>(l[k], best)) best = l[k];
  return best;
}

// The position, from 1, of the first NaN, else of the first element of extreme magnitude among n >
// 0. Only the block that holds it is looked at again.
template <Extreme wanted, class T>
inline int64_t extreme_position(int64_t n, const T* x, int64_t incx) {
  constexpr int64_t block = 256;
  if (incx < 1) return 0;
  if (n == 1) return 1;
  Real<T> best{};
  int64_t found = 0;
  for (int64_t i = 0; i < n; i += block) {
    const int64_t count = std::min(block, n - i);
    T gathered[block];
    if (incx != 1) copy(count, x + i * incx, incx, gathered, 1);
    const auto m = extreme_magnitude<wanted>(count, incx == 1 ? x + i : gathered);
    const bool is_nan = !(m == m);
    if (i == 0 || is_nan || beats<wanted>(m, best)) best = m, found = i;
    if (is_nan) break;
  }
  const auto is_it = [=](T a) {
    const auto m = magnitude(a);
    return best == best ? m == best : !(m == m);
  };
  while (!is_it(x[found * incx])) ++found;
  return found + 1;
}

}  // namespace qel
