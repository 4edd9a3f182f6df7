#include "blas/level3/tile.hpp"

namespace qel {
namespace {

template <class T, int h, int w, int sets>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void multiply_tile(int64_t k, const T* a, const T* b,
                                                                 bool accumulate, T* c,
                                                                 int64_t ldc) {
  using R = Real<T>;
  constexpr int parts = sizeof(T) / sizeof(R), line = 64 / sizeof(T);
  for (int j = 0; j < w; ++j)  // C comes from afar while the sums are formed
    for (int i = 0; i < h + line - 1; i += line)
      __builtin_prefetch(c + std::min(i, h - 1) + j * ldc);
  // The registers of a low tile hold its rows, those of others its columns.
  constexpr bool low = h < w;
  constexpr int height = low ? w : h, width = low ? h : w;
  Tile<R, height * parts, width * parts> tile{};
  tile.template steps<sets>(k, reinterpret_cast<const R*>(low ? b : a),
                            reinterpret_cast<const R*>(low ? a : b));
  constexpr int lanes = tile.lanes / parts;
  using V = Pack<T, lanes>;
#pragma GCC unroll 8
  for (int j = 0; j < width; ++j)
#pragma GCC unroll 8
    for (int i = 0; i < height; i += lanes) {
      const V sum = tile.template column<T>(j, i / lanes);
      if constexpr (low) {
        T row[lanes];
        store(row, sum);
        for (int l = 0; l < lanes; ++l) {
          T& out = c[j + (i + l) * ldc];
          out = accumulate ? out + row[l] : row[l];
        }
      } else {
        T* const out = c + i + j * ldc;
        store(out, accumulate ? load<V>(out) + sum : sum);
      }
    }
}

}  // namespace

// A panel of A stays in the first cache while the columns of B pass.
template <class T>
void multiply(int64_t m, int64_t n, const Steps& k, const T* a, const T* b, bool accumulate,
              bool strict, T* c, int64_t ldc) {
  for_each_panel<tile_rows<T>>(m, [&](auto h, int64_t i) {
    for_each_panel<tile_columns<T>>(n, [&](auto w, int64_t j) {
      constexpr int sets = sum_sets<T, h, w>();
      const auto tile = strict ? multiply_tile<T, h, w, 1> : multiply_tile<T, h, w, sets>;
      tile(k.count, a + i * k.depth + h * k.first, b + j * k.depth + w * k.first, accumulate,
           c + i + j * ldc, ldc);
    });
  });
}

#define MULTIPLY(p, T)                                                                       \
  template void multiply(int64_t, int64_t, const Steps&, const T*, const T*, bool, bool, T*, \
                         int64_t);
QEL_FOR_SDCZ(MULTIPLY)

}  // namespace qel
