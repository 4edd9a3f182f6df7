#include "blas/level3/tile.hpp"

namespace qel {
namespace {

// C comes from afar while the sums are formed: in deep products during the last steps. If it came
// earlier and its columns lay a multiple of 4096 bytes apart, the operands would drive it out of
// the first cache again.
constexpr int last_steps = 96;

template <class T, int h, int w, int sets, bool deep = false>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void multiply_tile(int64_t k, const T* a, const T* b,
                                                                 bool accumulate, T* c,
                                                                 int64_t ldc) {
  using R = Real<T>;
  constexpr int parts = sizeof(T) / sizeof(R), line = 64 / sizeof(T);
  const R* const rows = reinterpret_cast<const R*>(a);
  const R* const columns = reinterpret_cast<const R*>(b);
  Tile<R, h * parts, w * parts> tile{};
  const int64_t before = deep ? k - last_steps : 0;
  if constexpr (deep) tile.steps(before, rows, columns);
  for (int j = 0; j < w; ++j)
    for (int i = 0; i < h + line - 1; i += line)
      __builtin_prefetch(c + std::min(i, h - 1) + j * ldc);
  tile.template steps<sets>(k - before, rows + before * h * parts, columns + before * w * parts);

  constexpr int lanes = tile.lanes / parts;
  using V = Pack<T, lanes>;
#pragma GCC unroll 8
  for (int j = 0; j < w; ++j)
#pragma GCC unroll 8
    for (int i = 0; i < h; i += lanes) {
      const V sum = tile.template column<T>(j, i / lanes);
      T* const out = c + i + j * ldc;
      store(out, accumulate ? load<V>(out) + sum : sum);
    }
}

// Few rows against panels of B whose columns lie in the lanes: against several at once, since the
// sums of one alone would wait for each other.
template <class T, int h, int w, int sets, int panels = 1>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void multiply_low(int64_t k, int64_t depth,
                                                                const T* a, const T* b,
                                                                bool accumulate, T* c,
                                                                int64_t ldc) {
  using R = Real<T>;
  constexpr int parts = sizeof(T) / sizeof(R), columns = w * panels;
  for (int j = 0; j < columns; ++j) __builtin_prefetch(c + j * ldc);
  Tile<R, columns * parts, h * parts> tile{};
  const Neighbours<R, w * parts, panels> wide{reinterpret_cast<const R*>(b), w * parts * depth};
  tile.template steps<sets>(k, wide, reinterpret_cast<const R*>(a));

  constexpr int lanes = tile.lanes / parts;
  T sums[h][columns];
#pragma GCC unroll 8
  for (int i = 0; i < h; ++i)
#pragma GCC unroll 8
    for (int j = 0; j < columns; j += lanes)
      store(sums[i] + j, tile.template column<T>(i, j / lanes));
  for (int j = 0; j < columns; ++j)
    for (int i = 0; i < h; ++i) {
      T& out = c[i + j * ldc];
      out = accumulate ? out + sums[i][j] : sums[i][j];
    }
}

// How many panels of B a strip of h rows meets at once.
template <class T, int h, int sets>
constexpr int panels_at_once() {
  constexpr int reals = h * sizeof(T) / sizeof(Real<T>);
  if (reals * sizeof(Real<T>) > 16) return 1;
  return std::min(4, 8 / (reals * sets)) * (8 / sizeof(Real<T>));
}

// Takes panels of B as long as there are so many, and returns how many columns that were.
template <class T, int h, int panels, int sets>
[[gnu::noinline]] int64_t multiply_groups(int64_t n, const Steps& k, const T* a, const T* b,
                                          bool accumulate, bool strict, T* c, int64_t ldc) {
  constexpr int w = tile_columns<T>;
  const auto tile = strict ? multiply_low<T, h, w, 1, panels> : multiply_low<T, h, w, sets, panels>;
  int64_t j = 0;
  for (; j + panels * w <= n; j += panels * w)
    tile(k.count, k.depth, a, b + j * k.depth + w * k.first, accumulate, c + j * ldc, ldc);
  return j;
}

}  // namespace

// A panel of A stays in the first cache while the columns of B pass.
template <class T>
void multiply(int64_t m, int64_t n, const Steps& k, const T* a, const T* b, bool accumulate,
              bool strict, T* c, int64_t ldc) {
  for_each_panel<tile_rows<T>>(m, [&](auto h, int64_t i) {
    const int64_t first = k.first, count = k.count, depth = k.depth;
    const T* const rows = a + i * depth + h * first;
    constexpr int sets = sum_sets<T, h, tile_columns<T>>(), panels = panels_at_once<T, h, sets>();
    int64_t done = 0;
    if constexpr (panels > 1)
      if (n >= panels * tile_columns<T>)
        done = multiply_groups<T, h, panels, sets>(n, k, rows, b, accumulate, strict, c + i, ldc);
    for_each_panel<tile_columns<T>>(n - done, [&](auto w, int64_t j) {
      constexpr int sets = sum_sets<T, h, w>();
      const T* const columns = b + (done + j) * depth + w * first;
      T* const block = c + i + (done + j) * ldc;
      if constexpr (h < w) {
        const auto tile = strict ? multiply_low<T, h, w, 1> : multiply_low<T, h, w, sets>;
        tile(count, depth, rows, columns, accumulate, block, ldc);
      } else {
        const auto run = [&](auto tile) __attribute__((always_inline)) {
          tile(count, rows, columns, accumulate, block, ldc);
        };
        if constexpr (h == tile_rows<T> && w == tile_columns<T>)
          if (count > last_steps) return run(multiply_tile<T, h, w, sets, true>);
        run(strict ? multiply_tile<T, h, w, 1> : multiply_tile<T, h, w, sets>);
      }
    });
  });
}

#define MULTIPLY(p, T)                                                                       \
  template void multiply(int64_t, int64_t, const Steps&, const T*, const T*, bool, bool, T*, \
                         int64_t);
QEL_FOR_SDCZ(MULTIPLY)

}  // namespace qel
