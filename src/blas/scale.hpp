#pragma once

#include <algorithm>

#include "simd/vec.hpp"

namespace qel {

// C := beta * C for an m by n block. A zero beta writes +0 without reading C; beta = 1 still
// multiplies.
template <class T>
void scale(int64_t m, int64_t n, T beta, T* c, int64_t ldc) {
  using V = Vec<T>;
  const bool clear = is_zero(beta);
  const V factor = splat<V>(beta);
  if (ldc == m) m *= n, n = 1;  // few rows would leave registers in part empty
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    int64_t i = 0;
    if (clear) {
      for (; i + V::lanes <= m; i += V::lanes) store(c + i, V{});
      if (i < m) store_partial(c + i, V{}, m - i);
    } else {
#pragma GCC unroll 4
      for (; i + V::lanes <= m; i += V::lanes) store(c + i, scaled(load<V>(c + i), factor));
      if (i < m) store_partial(c + i, scaled(load_repeated<V>(c + i, m - i), factor), m - i);
    }
  }
}

// Whether a product of depth k has no terms. C is then beta * C.
template <class T>
inline bool has_no_terms(int64_t m, int64_t n, int64_t k, T alpha, T beta, T* c, int64_t ldc) {
  if (k > 0 && !is_zero(alpha)) return false;
  if (!is_one(beta)) scale(m, n, beta, c, ldc);
  return true;
}

// scale() for one triangle of C with its diagonal, where element (r, j) lies on the diagonal when
// j - r = d. A Hermitian C has a real beta and a real diagonal.
template <class T>
void scale_triangle(bool upper, bool hermitian, int64_t m, int64_t n, int64_t d, T beta, T* c,
                    int64_t ldc) {
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    const int64_t diagonal = j - d;
    const int64_t begin = upper ? 0 : std::clamp<int64_t>(diagonal, 0, m);
    const int64_t end = upper ? std::clamp<int64_t>(diagonal + 1, 0, m) : m;
    if constexpr (Complex<T>) {
      if (hermitian) {
        using R = Real<T>;
        scale<R>(2 * (end - begin), 1, beta.re, reinterpret_cast<R*>(c + begin), 2 * ldc);
        if (0 <= diagonal && diagonal < m) c[diagonal].im = 0;
        continue;
      }
    }
    scale(end - begin, 1, beta, c + begin, ldc);
  }
}

}  // namespace qel
