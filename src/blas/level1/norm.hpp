/*
 * Reduces a vector to the sum of its magnitudes or to the root of the sum of its squares. Adjacent
 * elements go through the folds of sum.hpp, while other increments are walked by the loops written
 * out here. Adjacent complex elements are taken as twice as many reals, since both measures treat
 * the two parts alike. nrm2() stays in the wider type until after the root, so it needs no
 * scaling.
 */
#pragma once

// Sums of magnitudes and Euclidean norms.

#include <cmath>

#include "blas/level1/magnitude.hpp"
#include "blas/level1/map.hpp"
#include "blas/level1/sum.hpp"

namespace qel {

// The sum of |x|, or of |re| + |im|.
template <std::floating_point T>
inline T asum(int64_t n, const T* x, int64_t incx) {
  using V = Vec<T>;
  if (incx == 1)
    return restart_sum<V>(n, [=](V sum, int64_t i, int64_t count) {
      return sum + magnitude(load_count<V>(x + i, count));
    });
  const auto walk = strided(x, n, incx);
  T sum = 0, group[8];
  int64_t i = 0;
  for (; n - i >= 8; i += 8) {
    for (int k = 0; k < 8; ++k) group[k] = magnitude(walk[i + k]);
    sum += sum_halves(load<Vec<T, 4>>(group) + load<Vec<T, 4>>(group + 4));
  }
  // What is left after the groups of eight is added from the end backwards: for n = 10, element 9
  // and then element 8.
  for (int64_t last = n - 1; last >= i; --last) sum += magnitude(walk[last]);
  return sum;
}
template <Complex T>
inline Real<T> asum(int64_t n, const T* x, int64_t incx) {
  if (incx == 1) return asum(2 * n, &x->re, 1);
  const auto walk = strided(x, n, incx);
  const auto add = [](Real<T>& sum, T x) { sum = sum + magnitude(x.re) + magnitude(x.im); };
  Real<T> lane[4] = {};
  int64_t i = 0;
  for (; n - i >= 4; i += 4)
    for (int k = 0; k < 4; ++k) add(lane[k], walk[i + k]);
  Real<T> sum = sum_halves(load<Vec<Real<T>, 4>>(lane));
  for (; i < n; ++i) add(sum, walk[i]);
  return sum;
}

// Squares are formed and added in the next wider type, where they neither overflow nor underflow.
inline double sum_of_squares(int64_t n, const float* x) {
  return fold_sum<Vec<double>, 4>(n, [=]<class V>(V sum, int64_t i) {
    const V a = widened(load<Pack<float, lanes<V>>>(x + i));
    return fma(a, a, sum);
  });
}
inline long double sum_of_squares(int64_t n, const double* x) {
  return fold_sum<long double, 4>(n, [=](long double sum, int64_t i) {
    const long double a = x[i];
    return sum + a * a;
  });
}

// The Euclidean norm.
template <class T>
inline Real<T> nrm2(int64_t n, const T* x, int64_t incx) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  const auto* real = reinterpret_cast<const Real<T>*>(x);
  // The order does not matter to a norm, so a negative increment is walked forwards. The step
  // counts reals: an increment of -2 on complex elements gives 4.
  const int64_t step = std::abs(incx) * parts;
  // The root is taken before narrowing: floats 3e30 and 4e30 have squares too large for float, yet
  // their norm of 5e30 fits.
  if (step == parts) return std::sqrt(sum_of_squares(n * parts, real));
  using Wide = decltype(sum_of_squares(n, real));
  Wide sum[parts] = {};
  for (int64_t i = 0; i < n; ++i)
    for (int part = 0; part < parts; ++part) {
      const Wide a = real[i * step + part];
      sum[part] += a * a;
    }
  // With one part, sum[parts - 1] is sum[0] itself and would be counted twice.
  return std::sqrt(parts == 1 ? sum[0] : sum[0] + sum[parts - 1]);
}

}  // namespace qel
