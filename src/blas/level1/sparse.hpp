#pragma once

// A compressed vector x beside a full vector y: x[i] belongs to y[at[i] - 1]. Positions may repeat;
// each element sees what became of those before it.

#include "simd/lane_sum.hpp"

namespace qel {

template <class T>
inline void axpyi(int64_t nz, T alpha, const T* x, const int64_t* at, T* y) {
  if (is_zero(alpha)) return;
  for (int64_t i = 0; i < nz; ++i) {
    T& element = y[at[i] - 1];
    if constexpr (Complex<T>)
      element = element + scaled(x[i], alpha);
    else
      element = fma(alpha, x[i], element);
  }
}

// The sum of x * y, or of conj(x) * y. x leads in the products of whole rounds, y in all others.
template <class T>
inline T doti(int64_t nz, const T* x, const int64_t* at, const T* y, bool conjugated = false) {
  constexpr int width = Vec<T>::lanes;
  constexpr int step = Complex<T> ? 2 * width : 16;
  return lane_sum<plan({.accumulators = 2, .lanes = width, .step = step, .fused = fused})>(
      nz, T{}, [=]<class V>(int64_t i) {
        const V a = load<V>(x + i), b = gathered<V>([=](int k) { return y + at[i + k] - 1; });
        if (conjugated) return Factors<V>{b, conj(a)};
        return lanes<V> == 1 ? Factors<V>{b, a} : Factors<V>{a, b};
      });
}

template <class T>
inline void gthr(int64_t nz, const T* y, T* x, const int64_t* at) {
  for (int64_t i = 0; i < nz; ++i) x[i] = y[at[i] - 1];
}
template <class T>
inline void gthrz(int64_t nz, T* y, T* x, const int64_t* at) {
  for (int64_t i = 0; i < nz; ++i) x[i] = std::exchange(y[at[i] - 1], T{});
}
template <class T>
inline void sctr(int64_t nz, const T* x, const int64_t* at, T* y) {
  for (int64_t i = 0; i < nz; ++i) y[at[i] - 1] = x[i];
}

template <class T>
inline void roti(int64_t nz, T* x, const int64_t* at, T* y, T c, T s) {
  if (is_one(c) && is_zero(s)) return;
  for (int64_t i = 0; i < nz; ++i) {
    T& element = y[at[i] - 1];
    const T a = x[i], b = element;
    x[i] = fma(c, a, s * b);
    element = fma(-s, a, c * b);
  }
}

}  // namespace qel
