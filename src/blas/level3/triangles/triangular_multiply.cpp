#include "blas/level3/blocked/tile.hpp"
#include "blas/level3/triangles/triangular.hpp"

namespace qel {
namespace {

// x in the lanes that step q reaches, `idle` in the others.
template <bool from_diagonal, int parts, int q, class R, int N>
[[gnu::always_inline]] inline Vec<R, N> busy_lanes(Vec<R, N> x, R idle) {
  constexpr int before = (1 << (q + !from_diagonal) * parts) - 1,
                others = from_diagonal ? before : ((1 << N) - 1) & ~before;
  const auto fill = splat<Vec<R, N>>(idle).v;
  if constexpr (sizeof x == 32 && sizeof idle == 4)
    x.v = _mm256_blend_ps(x.v, fill, others);
  else if constexpr (sizeof x == 32)
    x.v = _mm256_blend_pd(x.v, fill, others);
  else if constexpr (sizeof x == 16 && sizeof idle == 4)
    x.v = _mm_blend_ps(x.v, fill, others);
  else if constexpr (sizeof x == 16)
    x.v = _mm_blend_pd(x.v, fill, others);
  else if constexpr (others != 0)
    x.v[others / 2] = idle;
  return x;
}

// Step q of those in which the diagonal crosses vector v of a tile: for its rows from the q-th on,
// or for those up to it. The vectors on the far side of the diagonal take all of the steps. Idle
// lanes add 1 * -0, which changes nothing and raises no exception.
template <bool from_diagonal, int parts, int v, int q, class R, int H, int W>
[[gnu::always_inline]] inline void cross_vector(Tile<R, H, W>& tile, const R* a, const R* b) {
  using V = typename Tile<R, H, W>::V;
  constexpr int v0 = from_diagonal ? v : 0, v1 = from_diagonal ? tile.vectors : v + 1;
  if constexpr (tile.lanes == parts) {
    tile.template step<v0, v1>(a, b);
  } else {
    V rows[tile.vectors];
    EACH(u, tile.vectors)
      if (v0 <= u && u < v1) rows[u] = load_rows<V>(a, u);
    rows[v] = busy_lanes<from_diagonal, parts, q>(rows[v], R{1});
    EACH(j, W) {
      const V column = splat<V>(b[j]);
      const auto add = [&](int u, V factor) {
        V next = fma(rows[u], factor, tile.sum[j][u]);
        asm volatile("" : "+x"(next.v));  // as in Tile::step()
        tile.sum[j][u] = next;
      };
      EACH(u, tile.vectors)
        if (v0 <= u && u < v1 && u != v) add(u, column);
      add(v, busy_lanes<from_diagonal, parts, q>(column, -R{0}));
    }
  }
}

// The steps in which the diagonal crosses the rows of a tile. An element has `parts` of them.
template <bool from_diagonal, int parts, class R, int H, int W>
[[gnu::always_inline]] inline void cross_rows(Tile<R, H, W>& tile, const R* a, const R* b) {
  Tile part = tile;  // local, or the compiler keeps it in memory
  [&]<int... p>(std::integer_sequence<int, p...>) {
    constexpr int steps = part.lanes / parts;  // for each vector
    (..., cross_vector<from_diagonal, parts, p / steps, p % steps>(part, a + p * H, b + p * W));
  }
  (std::make_integer_sequence<int, H / parts>{});
  tile = part;
}

// The same for its columns.
template <bool from_diagonal, int parts, class R, int H, int W>
[[gnu::always_inline]] inline void cross_columns(Tile<R, H, W>& tile, const R* a, const R* b) {
  constexpr auto first = [](int q) { return from_diagonal ? q * parts : 0; };
  constexpr auto end = [](int q) { return from_diagonal ? W : (q + 1) * parts; };
  [&]<int... q>(std::integer_sequence<int, q...>) {
    (..., tile.template step<0, Tile<R, H, W>::vectors, first(q), end(q)>(a + q * H, b + q * W));
  }
  (std::make_integer_sequence<int, W / parts>{});
}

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
  const auto cross = [&]<bool from_diagonal>(Constant<from_diagonal>) {
    if constexpr (side == Side::left)
      cross_rows<from_diagonal, parts>(tile, x, y);
    else
      cross_columns<from_diagonal, parts>(tile, x, y);
  };
  if (!forward) {
    cross(Constant<false>{});
    x += across * H, y += across * W;
  }
  tile.template steps<sets>(k, x, y);
  if (forward) {
    x += k * H, y += k * W;
    cross(Constant<true>{});
  }
  constexpr int lanes = tile.lanes / parts;
  EACH(j, w)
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
      constexpr int across = side == Side::left ? h : w, sets = sum_sets<T>(h, w);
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
