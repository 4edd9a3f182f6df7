#pragma once

#include "blas/level1/map.hpp"

namespace qel {

// y + alpha * x; the products of complex parts are fused onto y one after the other.
template <class V>
inline V chained(V y, V alpha, V x) {
  if constexpr (requires { swap_parts(x); })
    return fma(-conj(imaginary_parts(alpha)), swap_parts(x), fma(real_parts(alpha), x, y));
  else
    return fma(alpha, x, y);
}

// y := alpha * x + y. A zero alpha returns at once in all precisions but double, where it meets the
// elements of x: 0 * infinity gives NaN.
template <class T>
[[gnu::always_inline]] inline void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y,
                                        int64_t incy) {
  if (!std::same_as<T, double> && is_zero(alpha)) return;
  map(
      n, [=]<class V>(V& y, V x) { y = chained(y, splat<V>(alpha), x); }, strided(y, n, incy),
      strided(x, n, incx));
}

// y := alpha * x + beta * y; a zero beta does not read y.
template <class T>
inline void axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  const auto to = strided(y, n, incy);
  const auto from = strided(x, n, incx);
  if (is_zero(beta))
    map(
        n, [=]<class V>(V& y, V x) { y = mul(splat<V>(alpha), x); }, to, from);
  else
    map(
        n, [=]<class V>(V& y, V x) { y = chained(mul(splat<V>(beta), y), splat<V>(alpha), x); }, to,
        from);
}

}  // namespace qel
