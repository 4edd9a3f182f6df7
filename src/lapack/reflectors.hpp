#pragma once

// Elementary reflectors I - tau * v * conj(v)' of small orders.

#include "blas/level2/rows.hpp"
#include "lapack/common.hpp"

namespace qel::lapack {

// (x, y, ...) := (x, y, ...) * H for adjacent columns and v = (1, u...). Real x is fused with
// tau * sum in full registers, the rest subtracts the rounded product.
template <class T, int others>
void reflect_columns(int64_t n, T* x, T tau, const T (&u)[others], T* const (&y)[others]) {
  in_rows(x, 0, n, [&]<class V>(int64_t i) {
    const V a = load<V>(x + i), factor = splat<V>(tau);
    V b[others], sum = a;
    for (int k = 0; k < others; ++k) {
      b[k] = load<V>(y[k] + i);
      if constexpr (Complex<T>)
        sum = sum + scaled(b[k], splat<V>(u[k]));
      else
        sum = fma(splat<V>(u[k]), b[k], sum);
    }
    const V t = scaled(sum, factor);
    store(x + i, !Complex<T> && lanes<V> == Vec<T>::lanes ? fma(-factor, sum, a) : a - t);
    for (int k = 0; k < others; ++k)
      if constexpr (Complex<T>)
        store(y[k] + i, b[k] - scaled(t, splat<V>(conj(u[k]))));
      else
        store(y[k] + i, fma(splat<V>(-u[k]), t, b[k]));
  });
}

}  // namespace qel::lapack
