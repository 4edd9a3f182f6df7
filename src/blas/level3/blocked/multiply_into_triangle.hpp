#pragma once

#include "blas/level3/blocked/panels.hpp"

namespace qel {

// What `multiply` does, on one triangle of C with its diagonal: element (r, j) lies on the diagonal
// when j - r = d. A Hermitian C gets a real diagonal.
template <class T>
void multiply_into_triangle(bool upper, bool hermitian, int64_t m, int64_t n, int64_t k, const T* a,
                            const T* b, bool accumulate, bool strict, T* c, int64_t ldc,
                            int64_t d) {
  constexpr int height = tile_rows<T>, width = tile_columns<T>;
  const auto column = [n](int64_t j) { return std::clamp<int64_t>(j, 0, n); };
  for (int64_t i = 0; i < m; i += height) {
    const int64_t h = std::min<int64_t>(height, m - i), first = i + d, past = first + h;
    const T* const strip = a + i * k;

    // The diagonal crosses the columns from c0 to c1; one side of them is whole.
    const int64_t c0 = column(first - (first % width + width) % width);
    const int64_t c1 = column(past + (width - past % width) % width);
    const int64_t whole = upper ? c1 : 0, whole_end = upper ? n : c0;
    if (whole < whole_end)
      multiply(h, whole_end - whole, k, strip, b + whole * k, accumulate, strict,
               c + i + whole * ldc, ldc);

    for (int64_t j0 = c0; j0 < c1; j0 += width) {
      T tile[height * width];
      const int64_t w = std::min<int64_t>(width, c1 - j0);
      multiply(h, w, k, strip, b + j0 * k, false, strict, tile, h);
      for (int64_t j = 0; j < w; ++j) {
        const int64_t diagonal = j0 + j - first;
        const int64_t begin = upper ? 0 : std::max<int64_t>(diagonal, 0);
        const int64_t end = upper ? std::min(diagonal + 1, h) : h;
        T* const out = c + i + (j0 + j) * ldc;
        for (int64_t r = begin; r < end; ++r)
          out[r] = accumulate ? out[r] + tile[r + j * h] : tile[r + j * h];
        if constexpr (Complex<T>)
          if (hermitian && 0 <= diagonal && diagonal < h) out[diagonal].im = 0;
      }
    }
  }
}

}  // namespace qel
