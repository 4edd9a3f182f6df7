#pragma once

#include "blas/level3/blocked/panels.hpp"
#include "blas/rows.hpp"
#include "blas/scale.hpp"

namespace qel {

// C := A * B + beta * C on one triangle of C with its diagonal: element (r, j) lies on the diagonal
// when j - r = d. A Hermitian C gets a real diagonal; its beta is 0 or 1.
template <class T>
void multiply_into_triangle(bool upper, bool hermitian, int64_t m, int64_t n, int64_t k, const T* a,
                            const T* b, T beta, bool strict, T* c, int64_t ldc, int64_t d) {
  constexpr int height = tile_rows<T>, width = tile_columns<T>;
  if (const int64_t some = columns_at_once<T>(n, k, ldc); some < n) {
    for (int64_t j = 0; j < n; j += some)
      multiply_into_triangle(upper, hermitian, m, std::min(some, n - j), k, a, b + j * k, beta,
                             strict, c + j * ldc, ldc, d - j);
    return;
  }
  const bool accumulate = !is_zero(beta), scaled_first = accumulate && !is_one(beta);
  const auto column = [n](int64_t j) { return std::clamp<int64_t>(j, 0, n); };
  for (int64_t i = 0; i < m; i += height) {
    const int64_t h = std::min<int64_t>(height, m - i), first = i + d, past = first + h;
    const T* const strip = a + i * k;

    // The diagonal crosses the columns from c0 to c1; one side of them is whole.
    const int64_t c0 = column(first - (first % width + width) % width);
    const int64_t c1 = column(past + (width - past % width) % width);
    const int64_t whole = upper ? c1 : 0, whole_end = upper ? n : c0;
    if (whole < whole_end) {
      T* const out = c + i + whole * ldc;
      if (scaled_first) scale(h, whole_end - whole, beta, out, ldc);
      multiply(h, whole_end - whole, k, strip, b + whole * k, accumulate, strict, out, ldc);
    }

    for (int64_t j0 = c0; j0 < c1; j0 += width) {
      T tile[height * width];
      const int64_t w = std::min<int64_t>(width, c1 - j0);
      multiply(h, w, k, strip, b + j0 * k, false, strict, tile, h);
      for (int64_t j = 0; j < w; ++j) {
        const int64_t diagonal = j0 + j - first;
        const int64_t begin = upper ? 0 : std::max<int64_t>(diagonal, 0);
        const int64_t end = upper ? std::min(diagonal + 1, h) : h;
        T* const out = c + i + (j0 + j) * ldc;
        in_rows(out, begin, end, [&]<class V>(int64_t r) {
          V sum = load<V>(tile + r + j * h);
          if (scaled_first)
            sum = scaled(load<V>(out + r), splat<V>(beta)) + sum;
          else if (accumulate)
            sum = load<V>(out + r) + sum;
          store(out + r, sum);
        });
        if constexpr (Complex<T>)
          if (hermitian && 0 <= diagonal && diagonal < h) out[diagonal].im = 0;
      }
    }
  }
}

}  // namespace qel
