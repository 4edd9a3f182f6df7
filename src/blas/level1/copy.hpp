#pragma once

#include <cstring>
#include <utility>

#include "blas/level1/map.hpp"

namespace qel {

// The same as memmove for elements that fill one to `count` registers, without the call.
template <int count, class T>
inline void copy_registers(int64_t n, const T* x, T* y) {
  using V = Vec<T>;
  const auto place = [=](int64_t k) { return std::min(k * V::lanes, n - V::lanes); };
  V all[count];
  EACH(k, count) all[k] = load<V>(x + place(k));
  EACH(k, count) store(y + place(k), all[k]);
}

// y := x, bit for bit.
template <class T>
inline void copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  if (incx == 1 && incy == 1) {
    constexpr int width = Vec<T>::lanes;
    if (n >= width && n <= 2 * width) return copy_registers<2>(n, x, y);
    if (n >= width && n <= 4 * width) return copy_registers<4>(n, x, y);
    std::memmove(y, x, n * sizeof(T));
    return;
  }
  const auto from = strided(x, n, incx);
  const auto to = strided(y, n, incy);
  for (int64_t i = 0; i < n; ++i) to[i] = from[i];
}

template <class T>
inline void swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  map(
      n, [](auto& y, auto& x) { std::swap(x, y); }, strided(y, n, incy), strided(x, n, incx));
}

}  // namespace qel
