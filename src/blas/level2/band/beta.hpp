#pragma once

// y := beta * y before a product in band or packed storage adds to it.

#include "blas/rows.hpp"

namespace qel {
namespace detail {

// y * beta^n, rounded as in n steps whose factors are dealt out to the lanes of a register.
template <class T>
T repeatedly_scaled(int64_t n, T beta, T y) {
  if constexpr (!std::same_as<T, ComplexDouble>) {
    using V = Vec<T>;
    constexpr int round = Complex<T> ? 8 : 16;
    if (n >= round) {
      T lane[V::lanes];
      std::fill_n(lane, V::lanes, T{1});
      lane[0] = y;
      V product = load<V>(lane);
      for (int64_t i = 0; i < n / round * (round / V::lanes); ++i)
        product = mul(splat<V>(beta), product);
      store(lane, product);
      for (int half = V::lanes / 2; half > 0; half /= 2)
        for (int l = 0; l < half; ++l) lane[l] = mul(lane[l + half], lane[l]);
      y = lane[0], n %= round;
    }
  }
  for (int64_t i = 0; i < n; ++i) y = std::same_as<T, ComplexFloat> ? mul(y, beta) : mul(beta, y);
  return y;
}

}  // namespace detail

// Zero clears without reading. In single precision beta leads in whole rounds of eight adjacent
// elements, else the element.
template <class T, class Y>
void apply_band_beta(int64_t n, T beta, Y y) {
  if (is_one(beta)) return;
  if (is_zero(beta)) return in_rows(y, 0, n, [&]<class V>(int64_t i) { store(&y[i], V{}); });
  if constexpr (!std::is_pointer_v<Y>) {
    if (y.inc == 0) return void(y[0] = detail::repeatedly_scaled(n, beta, y[0]));
    if (y.inc == 1) return apply_band_beta(n, beta, y.first);
  }
  const int64_t led = std::is_pointer_v<Y> && std::same_as<T, ComplexFloat> ? n / 8 * 8 : 0;
  in_rows(y, 0, led, [&]<class V>(int64_t i) { store(&y[i], mul(splat<V>(beta), rows<V>(y, i))); });
  in_rows(y, led, n, [&]<class V>(int64_t i) { store(&y[i], mul(rows<V>(y, i), splat<V>(beta))); });
}

}  // namespace qel
