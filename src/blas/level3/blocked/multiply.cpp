#include "base/dispatch.hpp"
#include "blas/level3/blocked/last_panels.hpp"

namespace qel {
namespace {

// C comes from afar while the sums are formed: in deep products during the last steps. If it came
// earlier and its columns lay a multiple of 4096 bytes apart, the operands would drive it out of
// the first cache again.
constexpr int last_steps = 96;

template <class T, int h, int w, int sets, bool deep = false>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void multiply_tile(int64_t k, const Real<T>* a,
                                                                 const Real<T>* b, bool accumulate,
                                                                 T* c, int64_t ldc) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>), line = 64 / sizeof(T);
  Tile<Real<T>, h * parts, w * parts> tile{};
  const int64_t before = deep ? k - last_steps : 0;
  if constexpr (deep) tile.steps(before, a, b);
  for (int j = 0; j < w; ++j)
    for (int i = 0; i < h + line - 1; i += line)
      __builtin_prefetch(c + std::min(i, h - 1) + j * ldc);
  tile.template steps<sets>(k - before, a + before * h * parts, b + before * w * parts);

  constexpr int lanes = tile.lanes / parts;
  using V = Pack<T, lanes>;
  EACH(j, w)
#pragma GCC unroll 8
    for (int i = 0; i < h; i += lanes) {
      const V sum = tile.template column<T>(j, i / lanes);
      T* const out = c + i + j * ldc;
      store(out, accumulate ? load<V>(out) + sum : sum);
    }
}

// The same for few rows: the columns of B lie in the lanes.
template <class T, int h, int w, int sets, class Columns = const Real<T>*>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void multiply_low(int64_t k, const Real<T>* a,
                                                                Columns b, bool accumulate, T* c,
                                                                int64_t ldc) {
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  for (int j = 0; j < w; ++j) __builtin_prefetch(c + j * ldc);
  Tile<Real<T>, w * parts, h * parts> tile{};
  tile.template steps<sets>(k, b, a);

  constexpr int lanes = tile.lanes / parts;
  T sums[h][w];
  EACH(i, h)
#pragma GCC unroll 8
    for (int j = 0; j < w; j += lanes) store(sums[i] + j, tile.template column<T>(i, j / lanes));
  for (int j = 0; j < w; ++j)
    for (int i = 0; i < h; ++i) {
      T& out = c[i + j * ldc];
      out = accumulate ? out + sums[i][j] : sums[i][j];
    }
}

// The kernel for a tile of h by w elements and k depth steps.
template <class T, int h, int w>
[[gnu::always_inline]] inline auto tile_kernel(int64_t k, bool strict) {
  constexpr int sets = sum_sets<T>(h, w);
  if constexpr (h < w) {
    return strict ? multiply_low<T, h, w, 1> : multiply_low<T, h, w, sets>;
  } else {
    if constexpr (h == tile_rows<T> && w == tile_columns<T>)
      if (k > last_steps) return multiply_tile<T, h, w, sets, true>;
    return strict ? multiply_tile<T, h, w, 1> : multiply_tile<T, h, w, sets>;
  }
}

// How many panels of B a strip of h rows meets at once: the few sums of a single one would wait for
// each other.
template <class T, int h>
constexpr int panels_at_once() {
  constexpr int reals = h * sizeof(T) / sizeof(Real<T>), sets = sum_sets<T>(h, tile_columns<T>);
  if (reals * sizeof(Real<T>) > 16) return 1;
  return std::min(4, 8 / (reals * sets)) * (8 / sizeof(Real<T>));
}

// Takes panels of B as long as there are so many, and returns how many columns that were.
template <class T, int h, int panels>
[[gnu::noinline]] int64_t multiply_groups(int64_t n, const Steps& k, const Real<T>* a, const T* b,
                                          bool accumulate, bool strict, T* c, int64_t ldc) {
  constexpr int width = tile_columns<T>, w = panels * width, sets = sum_sets<T>(h, width),
                parts = sizeof(T) / sizeof(Real<T>);
  using Columns = Neighbours<Real<T>, width * parts, panels>;
  const auto tile =
      strict ? multiply_low<T, h, w, 1, Columns> : multiply_low<T, h, w, sets, Columns>;
  int64_t j = 0;
  for (; j + w <= n; j += w) {
    const T* const columns = b + j * k.depth + width * k.first;
    tile(k.count, a, {reinterpret_cast<const Real<T>*>(columns), width * parts * k.depth},
         accumulate, c + j * ldc, ldc);
  }
  return j;
}

template <class T>
[[gnu::noinline]] void multiply_last_rows(int64_t rows, int64_t n, const Steps& k, const T* a,
                                          const T* b, bool accumulate, bool strict, T* c,
                                          int64_t ldc) {
  constexpr int width = tile_columns<T>;
  with_constant<3, Vec<T>::lanes - 1>(rows, [&](auto h) {
    for (int64_t j = 0; j < n; j += width)
      with_constant<1, width>(std::min<int64_t>(width, n - j), [&](auto w) {
        const auto kernel = strict ? multiply_last<T, h, w, true> : multiply_last<T, h, w, false>;
        kernel(k.count, {a, k.depth, k.first}, {b + j * k.depth, k.depth, k.first}, accumulate,
               c + j * ldc, ldc);
      });
  });
}

// A panel of A stays in the first cache while the columns of B pass.
template <class T>
void multiply_panels(int64_t m, int64_t n, const Steps& k, const T* a, const T* b, bool accumulate,
                     bool strict, T* c, int64_t ldc) {
  using R = Real<T>;
  for_each_panel<tile_rows<T>>(m, [&](auto h, int64_t i) {
    const R* const rows = reinterpret_cast<const R*>(a + i * k.depth + h * k.first);
    constexpr int panels = panels_at_once<T, h>();
    int64_t done = 0;
    if constexpr (panels > 1)
      if (n >= panels * tile_columns<T>)
        done = multiply_groups<T, h, panels>(n, k, rows, b, accumulate, strict, c + i, ldc);
    for_each_panel<tile_columns<T>>(n - done, [&](auto w, int64_t j) {
      const T* const columns = b + (done + j) * k.depth + w * k.first;
      tile_kernel<T, h, w>(k.count, strict)(k.count, rows, reinterpret_cast<const R*>(columns),
                                            accumulate, c + i + (done + j) * ldc, ldc);
    });
  });
}

}  // namespace

template <class T>
void multiply(int64_t m, int64_t n, const Steps& k, const T* a, const T* b, bool accumulate,
              bool strict, T* c, int64_t ldc) {
  const int64_t last = count_last_rows<T>(m, n, k.count), whole = m - last;
  if (last > 0)
    multiply_last_rows(last, n, k, a + whole * k.depth, b, accumulate, strict, c + whole, ldc);
  const int64_t some = whole > tile_rows<T> ? columns_at_once<T>(n, k.count, ldc) : n;
  for (int64_t j = 0; j < n; j += some)
    multiply_panels(whole, std::min(some, n - j), k, a, b + j * k.depth, accumulate, strict,
                    c + j * ldc, ldc);
}

#define MULTIPLY(p, T)                                                                       \
  template void multiply(int64_t, int64_t, const Steps&, const T*, const T*, bool, bool, T*, \
                         int64_t);
QEL_FOR_SDCZ(MULTIPLY)

}  // namespace qel
