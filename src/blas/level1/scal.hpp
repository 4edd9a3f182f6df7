#pragma once

#include "blas/level1/map.hpp"

namespace qel {

// x := alpha * x, whatever alpha is: a zero keeps NaN and infinities visible.
template <class T>
inline void scal(int64_t n, T alpha, T* x, int64_t incx) {
  map(
      n, [=]<class V>(V& x) { x = mul(splat<V>(alpha), x); }, strided(x, n, incx));
}

// Complex x, real alpha.
template <Complex T>
inline void scal(int64_t n, Real<T> alpha, T* x, int64_t incx) {
  if (incx == 1) return scal(2 * n, alpha, &x->re, 1);
  const auto walk = strided(x, n, incx);
  for (int64_t i = 0; i < n; ++i) walk[i] = {alpha * walk[i].re, alpha * walk[i].im};
}

}  // namespace qel
