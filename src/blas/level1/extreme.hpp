#pragma once

// The largest or smallest magnitude of a vector, and where it stands.

#include <algorithm>
#include <bit>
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

// All bits of a lane set where neither is NaN.
template <std::floating_point R>
inline auto both_ordered(Vec<R> a, Vec<R> b) {
  typedef detail::IntOf<R> Mask __attribute__((vector_size(32)));
  if constexpr (sizeof(R) == 4)
    return (Mask)_mm256_cmp_ps(a.v, b.v, _CMP_ORD_Q);
  else
    return (Mask)_mm256_cmp_pd(a.v, b.v, _CMP_ORD_Q);
}

// The extreme magnitude of n > 0 adjacent elements; NaN if there is one among them.
template <Extreme wanted, class T>
inline Real<T> extreme_magnitude(int64_t n, const T* x) {
  using V = Vec<T>;
  using Reals = Vec<Real<T>>;
  constexpr int64_t width = V::lanes;
  Real<T> best = magnitude(x[0]);
  if (n < width) {
    for (int64_t i = 0; i < n; ++i) {
      const Real<T> m = magnitude(x[i]);
      if (beats<wanted>(m, best)) best = m;
      if (!(m == m)) return invalid(m);
    }
    return best;
  }
  Reals lane[4];
  for (Reals& l : lane) l = splat<Reals>(best);
  auto ordered = both_ordered(lane[0], lane[0]);
  const auto take = [&](int chain, int64_t i, int64_t j) {
    const Reals m[] = {magnitude(load<V>(x + i)), magnitude(load<V>(x + j))};
    EACH(k, 2)
      lane[chain + k] = select(beats<wanted>(m[k], lane[chain + k]), m[k], lane[chain + k]);
    ordered &= both_ordered(m[0], m[1]);
  };
  int64_t i = 0;
  for (; n - i >= 4 * width; i += 4 * width) {
    take(0, i, i + width);
    take(2, i + 2 * width, i + 3 * width);
  }
  for (; n - i >= 2 * width; i += 2 * width) take(0, i, i + width);
  take(0, std::min(i, n - width), n - width);
  if (any(~ordered)) return invalid(std::numeric_limits<Real<T>>::quiet_NaN());
  const auto better = [](auto a, auto b) { return select(beats<wanted>(b, a), b, a); };
  const Reals all = better(better(lane[0], lane[1]), better(lane[2], lane[3]));
  const auto half = better(half_of<0>(all), half_of<1>(all));
  for (int k = 0; k < half.lanes; ++k)
    if (beats<wanted>(half[k], best)) best = half[k];
  return best;
}

// The first of n elements whose magnitude is `wanted`, or is NaN if that is; there is one.
template <class T>
inline int64_t position_of(Real<T> wanted, int64_t n, const T* x) {
  using V = Vec<T>;
  int64_t i = 0;
  const auto seek = [&](auto is_it) {
    const auto is_there = [&](int64_t k) {
      return is_it(magnitude(load<V>(x + i + k * V::lanes)));
    };
    while (n - i >= 4 * V::lanes && !any((is_there(0) | is_there(1)) | (is_there(2) | is_there(3))))
      i += 4 * V::lanes;
    while (n - i >= V::lanes && !any(is_it(magnitude(load<V>(x + i))))) i += V::lanes;
    while (!is_it(magnitude(x[i]))) ++i;
    return i;
  };
  if (wanted == wanted) return seek([=]<class M>(M m) { return m == splat<M>(wanted); });
  return seek([]<class M>(M m) { return !(m == m); });
}

// The position, from 1, of the first NaN, else of the first element of extreme magnitude among n >
// 0. Only the block that holds it is looked at again.
template <Extreme wanted, class T>
[[gnu::noinline]] int64_t position_in_blocks(int64_t n, const T* x, int64_t incx) {
  constexpr int64_t buffered = 256;
  // Beyond the caches a long block keeps memory busy; within them a short one is found again
  // sooner.
  const int64_t block = incx != 1 ? buffered : n > 4 * 4096 ? 4096 : 1024;
  if (incx < 1) return 0;
  if (n == 1) return 1;
  Real<T> best{};
  int64_t found = 0;
  for (int64_t i = 0; i < n; i += block) {
    const int64_t count = std::min(block, n - i);
    T copied[buffered];
    if (incx != 1) copy(count, x + i * incx, incx, copied, 1);
    const auto m = extreme_magnitude<wanted>(count, incx == 1 ? x + i : copied);
    const bool is_nan = !(m == m);
    if (i == 0 || is_nan || beats<wanted>(m, best)) best = m, found = i;
    if (is_nan) break;
  }
  if (incx == 1) return found + 1 + position_of(best, n - found, x + found);
  const auto is_it = [=](T a) {
    const auto m = magnitude(a);
    return best == best ? m == best : !(m == m);
  };
  while (!is_it(x[found * incx])) ++found;
  return found + 1;
}

// Gives every lane the best of those that lie `gap`, half of that, and so on down to `last` apart.
template <int gap, int last, class V, class Better>
inline V in_all_lanes(V x, const Better& better) {
  if constexpr (gap < last) {
    return x;
  } else {
    typedef detail::IntOf<typename V::Element> Ints __attribute__((vector_size(sizeof x)));
    Ints from;
    for (int l = 0; l < V::lanes; ++l) from[l] = l ^ gap;
    return in_all_lanes<gap / 2, last>(better(x, V{__builtin_shuffle(x.v, from)}), better);
  }
}

// The same position among elements that fill up to `count` registers, and stay there.
template <Extreme wanted, int count, class T>
inline int64_t position_in_registers(int64_t n, const T* x) {
  using Reals = Vec<Real<T>>;
  constexpr int width = Vec<T>::lanes;
  const auto place = [=](int64_t k) { return std::min(k * width, n - width); };
  const auto better = [](Reals a, Reals b) { return select(beats<wanted>(b, a), b, a); };
  Reals size[count], best[count];
  EACH(k, count)
    best[k] = size[k] =
        magnitude(count == 1 ? load_repeated<Vec<T>>(x, n) : load<Vec<T>>(x + place(k)));
  auto ordered = both_ordered(size[0], size[count - 1]);
  for (int k = 1; k < count - 1; k += 2) ordered &= both_ordered(size[k], size[k + 1]);
#pragma GCC unroll 4
  for (int left = count; left > 1; left = (left + 1) / 2)
    EACH(k, left / 2) best[k] = better(best[k], best[k + (left + 1) / 2]);
  const Reals extreme =
      in_all_lanes<Reals::lanes / 2, int(sizeof(T) / sizeof(Real<T>))>(best[0], better);
  if (any(~ordered)) return position_in_blocks<wanted>(n, x, 1);
  constexpr int bits_each = sizeof(T) == 16 ? 2 : 1;
  uint64_t bits = 0;
  EACH(k, count) {
    const auto found = size[k] == extreme;
    const uint32_t own =
        sizeof(T) == 4 ? _mm256_movemask_ps((__m256)found) : _mm256_movemask_pd((__m256d)found);
    bits |= uint64_t{own} << k * width * bits_each;
  }
  const int first = std::countr_zero(bits) / bits_each;
  return (count == 1 ? first : place(first / width) + first % width) + 1;
}

template <Extreme wanted, class T>
inline int64_t extreme_position(int64_t n, const T* x, int64_t incx) {
  constexpr int width = Vec<T>::lanes;
  if (incx != 1 || n == 1 || n > 8 * width) return position_in_blocks<wanted>(n, x, incx);
  if (n > 4 * width) return position_in_registers<wanted, 8>(n, x);
  if (n > 3 * width) return position_in_registers<wanted, 4>(n, x);
  if (n > 2 * width) return position_in_registers<wanted, 3>(n, x);
  if (n > width) return position_in_registers<wanted, 2>(n, x);
  return position_in_registers<wanted, 1>(n, x);
}

}  // namespace qel
