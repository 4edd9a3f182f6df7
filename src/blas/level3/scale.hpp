#pragma once

#include "simd/vec.hpp"

namespace qel {

// C := beta * C for an m by n block. A zero beta writes +0 without reading C; beta = 1 still
// multiplies.
template <class T>
void scale(int64_t m, int64_t n, T beta, T* c, int64_t ldc) {
  using V = Vec<T>;
  const bool clear = is_zero(beta);
  const V factor = splat<V>(beta);
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    int64_t i = 0;
    if (clear) {
      for (; i + V::lanes <= m; i += V::lanes) store(c + i, V{});
      for (; i < m; ++i) c[i] = T{};
    } else {
      for (; i + V::lanes <= m; i += V::lanes) store(c + i, scaled(load<V>(c + i), factor));
      for (; i < m; ++i) c[i] = scaled(c[i], beta);
    }
  }
}

}  // namespace qel
