#include "blas/level3/triangles/triangular.hpp"
#include "simd/columns.hpp"

namespace qel {
namespace {

// ---- arithmetic inside the triangle of a tile ----

// A factor of complex products beside i times it.
template <class V>
struct Factor {
  V x, turned;
};
template <class T, class V>
Factor<V> factor(V x) {
  if constexpr (Complex<T>)
    return {x, swap_parts(conj(x))};
  else
    return {x, x};
}

// The parts of complex products are rounded before they are added.
template <class T, class V>
V times_diagonal(const Factor<V>& f, T d) {
  const V q = splat<V>(d);
  if constexpr (!Complex<T>) {
    return f.x * q;
  } else {
    const V none = splat<V>(T{-0.f, -0.f});
    return fma(f.x, real_parts(q), none) + fma(f.turned, imaginary_parts(q), none);
  }
}
template <class T, class V>
V add_product(V sum, const Factor<V>& f, T element) {
  const V q = splat<V>(element);
  if constexpr (!Complex<T>) {
    return fma(q, f.x, sum);
  } else {
    const V none = splat<V>(T{-0.f, -0.f});
    return sum + fma(f.x, real_parts(q), none) + fma(f.turned, imaginary_parts(q), none);
  }
}

// ---- the triangle of a tile, for several vectors of lines ----

// Elements in the order of the solve: position i after position j meets at(i, j).
template <class T>
struct Triangle {
  const T* first;
  int64_t down, across;
  T operator()(int64_t i, int64_t j) const { return first[i * down + j * across]; }
};

// `count` positions after p solved ones; x holds the positions of vector v from x[v * distance] on,
// `step` apart.
template <int count, int vectors, class T, class V>
inline void solve_group(int64_t p, const Triangle<T>& a, V* x, int64_t step, int64_t distance) {
  V b[count][vectors];
  EACH(i, count)
    EACH(v, vectors) b[i][v] = x[(p + i) * step + v * distance];
  for (int64_t j = 0; j < p; ++j)
    EACH(v, vectors) {
      const auto solved = factor<T>(x[j * step + v * distance]);
      EACH(i, count) b[i][v] = add_product(b[i][v], solved, a(p + i, j));
    }
  EACH(j, count)
    EACH(v, vectors) {
      const V result = times_diagonal(factor<T>(b[j][v]), a(p + j, p + j));
      const auto solved = factor<T>(result);
#pragma GCC unroll 4
      for (int i = j + 1; i < count; ++i) b[i][v] = add_product(b[i][v], solved, a(p + i, p + j));
      x[(p + j) * step + v * distance] = result;
    }
}

// `panel` holds the triangle of `order` positions of a tile; x holds them as they lie in C.
template <int order, int vectors, class T, class V>
inline void substitute(bool forward, const T* panel, V* x) {
  constexpr int last = order - 1, group = order < 4 ? order : 4;
  const Triangle<T> a =
      forward ? Triangle<T>{panel, 1, order} : Triangle<T>{panel + last * (order + 1), -1, -order};
  V* const first = forward ? x : x + last;
  const int64_t step = forward ? 1 : -1;
  constexpr int rest = order % group, whole = order - rest;
  for (int p = 0; p < whole; p += group) solve_group<group, vectors>(p, a, first, step, order);
  if constexpr (rest > 0) solve_group<rest, vectors>(whole, a, first, step, order);
}

// ---- one tile, of which C already lacks what was solved before ----

// Puts h solved rows at depth step s of the panels of B.
template <int h, class T>
inline void store_panels(const Vec<T>* x, T* b, int64_t depth, int64_t s) {
  constexpr int width = tile_columns<T>;
  for (int j = 0; j < Vec<T>::lanes; j += width)
    for (int i = 0; i < h; ++i)
      store(b + j * depth + (s + i) * width,
            load<Vec<T, width>>(reinterpret_cast<const T*>(x + i) + j));
}

// The columns of C are the lines; their solution also goes to depth step s of the panels of B.
template <bool forward, int h, class T>
[[gnu::noinline, gnu::flatten]] void solve_rows(const T* panel, T* c, int64_t ldc, T* b,
                                                int64_t depth, int64_t s) {
  using V = Vec<T>;
  constexpr int vectors = 2;
  V x[vectors][h];
  for (int v = 0; v < vectors; ++v) load_columns(c + v * V::lanes * ldc, ldc, x[v]);
  substitute<h, vectors>(forward, panel, x[0]);
  for (int v = 0; v < vectors; ++v) {
    store_columns(c + v * V::lanes * ldc, ldc, x[v]);
    store_panels<h>(x[v], b + v * V::lanes * depth, depth, s);
  }
}
// The same for up to V::lanes columns, or for fewer rows than a vector has.
template <int h, class T>
[[gnu::noinline]] void solve_few(bool forward, const T* panel, int64_t n, T* c, int64_t ldc, T* b,
                                 int64_t depth, int64_t s) {
  Vec<T> x[h];
  load_columns(h, c, ldc, int(n), x);
  substitute<h, 1>(forward, panel, x);
  store_columns(h, c, ldc, int(n), x);
  if (n == Vec<T>::lanes) return store_panels<h>(x, b, depth, s);
  for_each_panel<tile_columns<T>>(n, [&](auto w, int64_t j) {
    pack<T, tile_columns<T>>(h, w, c + j * ldc, ldc, T{1}, b + j * depth + s * w, true, false);
  });
}

// The rows of C are the lines; `a` is where the solution goes in the panel of A.
template <bool forward, int h, int w, class T>
[[gnu::noinline, gnu::flatten]] void solve_columns(const T* panel, T* c, int64_t ldc, T* a) {
  constexpr int lanes = std::min<int>(h, 32 / sizeof(T)), vectors = h / lanes;
  using V = Pack<T, lanes>;
  V x[vectors * w];
  EACH(v, vectors)
    EACH(j, w) x[v * w + j] = load<V>(c + v * lanes + j * ldc);
  substitute<w, vectors>(forward, panel, x);
  EACH(v, vectors)
    EACH(j, w) {
      store(a + v * lanes + j * h, x[v * w + j]);
      store(c + v * lanes + j * ldc, x[v * w + j]);
    }
}

// Depth steps that are solved when the diagonal of a tile spans [s, s + order).
Steps steps_before(bool forward, int64_t s, int order, int64_t depth) {
  return forward ? Steps(0, s, depth) : Steps(s + order, depth - s - order, depth);
}

template <int full, class Visit>
void for_each_panel(bool forward, int64_t count, const Visit& visit) {
  forward ? for_each_panel<full>(count, visit) : for_each_panel_backward<full>(count, visit);
}

}  // namespace

template <class T, Side side>
void solve_triangular(bool forward, int64_t m, int64_t n, int64_t depth, T* a, T* b, bool strict,
                      T* c, int64_t ldc, int64_t d) {
  const int64_t first = forward ? d : depth - d - (side == Side::left ? m : n);
  if constexpr (side == Side::left) {
    for_each_panel<tile_rows<T>>(forward, m, [&](auto h, int64_t i) {
      const int64_t s = first + i;
      const T* const panel = a + i * depth;
      multiply(h, n, steps_before(forward, s, h, depth), panel, b, true, strict, c + i, ldc);
      constexpr int lanes = Vec<T>::lanes;
      int64_t j = 0;
      if constexpr (h % lanes == 0) {
        const auto solve = forward ? solve_rows<true, h, T> : solve_rows<false, h, T>;
        for (; j + 2 * lanes <= n; j += 2 * lanes)
          solve(panel + s * h, c + i + j * ldc, ldc, b + j * depth, depth, s);
      }
      for (; j < n; j += lanes)
        solve_few<h>(forward, panel + s * h, std::min<int64_t>(lanes, n - j), c + i + j * ldc, ldc,
                     b + j * depth, depth, s);
    });
  } else {
    for_each_panel<tile_rows<T>>(m, [&](auto h, int64_t i) {
      for_each_panel<tile_columns<T>>(forward, n, [&](auto w, int64_t j) {
        const int64_t s = first + j;
        const T* const panel = b + j * depth;
        T *const solution = a + i * depth, *const target = c + i + j * ldc;
        multiply(h, w, steps_before(forward, s, w, depth), solution, panel, true, strict, target,
                 ldc);
        const auto solve = forward ? solve_columns<true, h, w, T> : solve_columns<false, h, w, T>;
        solve(panel + s * w, target, ldc, solution + s * h);
      });
    });
  }
}

#define SOLVE_SIDE(T, side)                                                                  \
  template void solve_triangular<T, side>(bool, int64_t, int64_t, int64_t, T*, T*, bool, T*, \
                                          int64_t, int64_t);
#define SOLVE(p, T) SOLVE_SIDE(T, Side::left) SOLVE_SIDE(T, Side::right)
QEL_FOR_SDCZ(SOLVE)

}  // namespace qel
