#include "blas/level3/tile.hpp"
#include "blas/level3/triangular.hpp"

namespace qel {
namespace {

// One tile whose depth steps go up to its diagonal (forward) or from it on. Across the diagonal a
// step reaches only the rows (triangle on the left) or columns (on the right) that have it; the
// others may not even see a zero, since 0 * infinity is none.
template <class T, Side side, int h, int w, int sets>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void triangular_tile(bool forward, int64_t k,
                                                                   const T* a, const T* b, T* c,
                                                                   int64_t ldc) {
  using R = Real<T>;
  constexpr int parts = sizeof(T) / sizeof(R), H = h * parts, W = w * parts;
  constexpr int across = side == Side::left ? h : w;
  const R *x = reinterpret_cast<const R*>(a), *y = reinterpret_cast<const R*>(b);
  Tile<R, H, W> tile;
  tile.fill(forward ? R{0} : -R{0});  // a sum that begins on the diagonal begins with a product
  const auto cross = [&]<bool from_diagonal>() {
    if constexpr (side == Side::left)
      tile.template cross_rows<from_diagonal, parts>(x, y);
    else
      tile.template cross_columns<from_diagonal, parts>(x, y);
  };
  if (!forward) {
    cross.template operator()<false>();
    x += across * H, y += across * W;
  }
  tile.template steps<sets>(k, x, y);
  if (forward) {
    x += k * H, y += k * W;
    cross.template operator()<true>();
  }
  constexpr int lanes = tile.lanes / parts;
#pragma GCC unroll 8
  for (int j = 0; j < w; ++j)
#pragma GCC unroll 8
    for (int i = 0; i < h; i += lanes)
      store(c + i + j * ldc, tile.template column<T>(j, i / lanes));
}

}  // namespace

template <class T, Side side>
void multiply_triangular(bool forward, int64_t m, int64_t n, int64_t depth, T* a, T* b, bool strict,
                         T* c, int64_t ldc, int64_t d) {
  for_each_panel<tile_rows<T>>(m, [&](auto h, int64_t i) {
    for_each_panel<tile_columns<T>>(n, [&](auto w, int64_t j) {
      constexpr int across = side == Side::left ? h : w, sets = sum_sets<T, h, w>();
      const int64_t diagonal = d + (side == Side::left ? i : j);
      const int64_t first = forward ? 0 : diagonal;
      const auto tile =
          strict ? triangular_tile<T, side, h, w, 1> : triangular_tile<T, side, h, w, sets>;
      tile(forward, forward ? diagonal : depth - diagonal - across, a + i * depth + h * first,
           b + j * depth + w * first, c + i + j * ldc, ldc);
    });
  });
}

#define MULTIPLY_SIDE(T, side)                                                                  \
  template void multiply_triangular<T, side>(bool, int64_t, int64_t, int64_t, T*, T*, bool, T*, \
                                             int64_t, int64_t);
#define MULTIPLY(p, T) MULTIPLY_SIDE(T, Side::left) MULTIPLY_SIDE(T, Side::right)
QEL_FOR_SDCZ(MULTIPLY)

}  // namespace qel
