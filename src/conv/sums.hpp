#pragma once

// Direct sums of products, with neighbouring results in the lanes.

#include <algorithm>

#include "base/dispatch.hpp"
#include "base/export.hpp"
#include "simd/vec.hpp"

namespace qel::conv {

// The lanes at `first`, first + 1, ... of a row of n elements that has them.
template <class V>
[[gnu::always_inline]] inline auto present(int64_t first, int64_t n) {
  using I = detail::IntOf<typename V::Element>;
  constexpr int parts = V::reals / V::lanes;
  typedef I Ints __attribute__((vector_size(sizeof(V))));
  constexpr Ints lane = []<int... i>(std::integer_sequence<int, i...>) {
    return Ints{i / parts...};
  }
  (std::make_integer_sequence<int, V::reals>{});
  const I from = std::clamp<int64_t>(-first, 0, V::lanes),
          to = std::clamp<int64_t>(n - first, 0, V::lanes);
  return (lane >= from) & (lane < to);
}
// Elements first, first + 1, ... of a row of n; other elements of it where it has none. A masked
// load would do, but takes hundreds of cycles when idle lanes lie on a page that is not mapped.
template <class V, class T>
[[gnu::always_inline]] inline V load_between(const T* row, int64_t first, int64_t n) {
  if (n >= V::lanes) {
    const int64_t from = std::clamp<int64_t>(first, 0, n - V::lanes);
    const __m256i lane =
        _mm256_add_epi32(_mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7),
                         _mm256_set1_epi32(int(first - from) * int(sizeof(T) / 4)));
    return {(typename V::Native)_mm256_permutevar8x32_epi32((__m256i)load<V>(row + from).v, lane)};
  }
  T x[V::lanes] = {};
  for (int64_t i = std::max<int64_t>(0, -first); i < std::min<int64_t>(V::lanes, n - first); ++i)
    x[i] = row[first + i];
  return load<V>(x);
}
// Calls add(x, keep) for the vector at `first` unless it has nothing of the row; keep(sum, old)
// leaves idle lanes as they were.
template <class V, class T, class Add>
[[gnu::always_inline]] inline void at_border(const T* row, int64_t first, int64_t n,
                                             const Add& add) {
  if (first <= -V::lanes || first >= n) return;
  if (first >= 0 && first + V::lanes <= n)
    return add(load<V>(row + first), [](V sum, V) { return sum; });
  const auto here = present<V>(first, n);
  add(load_between<V>(row, first, n), [=](V sum, V old) { return select(here, sum, old); });
}

// Complex taps are kept with the same times i.
template <class T>
struct Turned {
  T u, turned;
};
template <class T>
using Tap = std::conditional_t<Complex<T>, Turned<T>, T>;
template <class T>
[[gnu::always_inline]] inline auto spread(const Tap<T>& a) {
  if constexpr (Complex<T>)
    return Turned<Vec<T>>{splat<Vec<T>>(a.u), splat<Vec<T>>(a.turned)};
  else
    return splat<Vec<T>>(a);
}
// Real products are rounded first, complex ones fused part by part.
template <class T, int N>
[[gnu::always_inline]] inline Vec<T, N> add_term(Vec<T, N> sum, Vec<T, N> u, Vec<T, N> x) {
  return sum + u * x;
}
template <class T, int N>
[[gnu::always_inline]] inline Vec<T, N> add_term(Vec<T, N> sum, const Turned<Vec<T, N>>& t,
                                                 Vec<T, N> x) {
  return fma(imaginary_parts(x), t.turned, fma(real_parts(x), t.u, sum));
}

// Taps u meet the elements v from p on: result k gets the sum of u[j] * v[p + k + j] over what
// there is.
template <class T>
struct Row {
  const Tap<T>* u;
  const T* v;
  int64_t n, m, p;
};

// The taps that meet an element in one of `width` results, and in all of them.
struct Reach {
  int64_t some, all, all_end, some_end;
  template <class T>
  [[gnu::always_inline]] inline Reach(const Row<T>& a, int64_t k, int width) {
    const int64_t p = a.p + k;
    some = std::max<int64_t>(0, 1 - p - width);
    some_end = std::max(some, std::min(a.n, a.m - p));
    all = std::clamp(-p, some, some_end);
    all_end = std::clamp(a.m - p - width + 1, all, some_end);
  }
};

// ---- one dimension ----
// The order of additions: taps j with equal j mod lanes add up; then the lanes in pairs,
// (0+4)+(2+6) + ...; the taps behind the last whole group follow singly.
template <class T>
inline constexpr int order_lanes = sizeof(Real<T>) == 4 ? 8 : 4;

template <class T, int G, bool inner>
struct Line {
  using V = Vec<T>;
  static constexpr int L = V::lanes, lanes = order_lanes<T>, width = G * L;
  struct Sums {
    V s[G];
    [[gnu::always_inline]] inline void clear() {
      EACH(g, G) s[g] = V{};
    }
    [[gnu::always_inline]] inline void add(const Sums& o) {
      EACH(g, G) s[g] = s[g] + o.s[g];
    }
  };
  const Row<T>& a;
  const T* v;
  int64_t k;
  Reach reach;
  [[gnu::always_inline]] inline Line(const Row<T>& a, int64_t k)
      : a(a), v(a.v + a.p + k), k(k), reach(a, k, width) {}

  // `count` taps, `lanes` apart: what one of them loads serves the next one too
  template <int count>
  [[gnu::always_inline]] inline void apart(Sums& r, int64_t j) const {
    constexpr int vectors = lanes / L;
    decltype(spread<T>(a.u[0])) t[count];
    EACH(i, count) t[i] = spread<T>(a.u[j + i * lanes]);
    EACH(at, G + vectors * (count - 1)) {
      const V x = load<V>(v + j + at * L);
      EACH(i, count)
        if (const int g = at - vectors * i; g >= 0 && g < G) r.s[g] = add_term(r.s[g], t[i], x);
    }
  }
  template <int step>
  [[gnu::noinline]] void border(Sums& r, int64_t& j, int64_t to) const {
    for (; j < to; j += step) {
      const auto t = spread<T>(a.u[j]);
      EACH(g, G)
        at_border<V>(
            a.v, a.p + k + j + g * L, a.m, [&](V x, auto keep) __attribute__((always_inline)) {
              r.s[g] = keep(add_term(r.s[g], t, x), r.s[g]);
            });
    }
  }
  // taps from, from + step, ... below `to`
  template <int step>
  [[gnu::always_inline]] inline void chain(Sums& r, int64_t from, int64_t to) const {
    constexpr int together = step == 1 ? 1 : Complex<T> ? 2 : 4;
    int64_t j = from;
    int64_t end = to;
    if constexpr (!inner) {
      j += (std::max<int64_t>(reach.some - from, 0) + step - 1) / step * step;
      end = std::min(to, reach.all_end);
      border<step>(r, j, std::min(to, reach.all));
    }
    if constexpr (step > 1)
      for (; j + (together - 1) * step < end; j += together * step) apart<together>(r, j);
    for (; j < end; j += step) apart<1>(r, j);
    if constexpr (!inner) border<step>(r, j, std::min(to, reach.some_end));
  }
  template <int gap>
  [[gnu::always_inline]] inline void sum(Sums& r, int lane, int64_t whole) const {
    if constexpr (gap == lanes) {
      r.clear();
      chain<lanes>(r, lane, whole);
    } else {
      sum<2 * gap>(r, lane, whole);
      Sums o;
      sum<2 * gap>(o, lane + gap, whole);
      r.add(o);
    }
  }
  [[gnu::always_inline]] inline void write(T* z) const {
    Sums r;
    const int64_t whole = a.n / lanes * lanes;
    if (whole)
      sum<1>(r, 0, whole);
    else
      r.clear();
    chain<1>(r, whole, a.n);
    EACH(g, G) store(z + g * L, r.s[g]);
  }
};
template <int G, bool inner, class T>
[[gnu::noinline]] void write_part(const Row<T>& a, int64_t k, T* z) {
  Line<T, G, inner>(a, k).write(z);
}
template <int G, class T>
void write_line(const Row<T>& a, int64_t k, T* z) {
  const Reach reach(a, k, G * Vec<T>::lanes);
  reach.all == 0 && reach.all_end == a.n ? write_part<G, true>(a, k, z)
                                         : write_part<G, false>(a, k, z);
}
template <class T>
void line(const Row<T>& a, int64_t nz, T* z) {
  constexpr int wide = Complex<T> ? 8 : 4, W = wide * Vec<T>::lanes, L = Vec<T>::lanes;
  int64_t k = 0;
  for (; k + W <= nz; k += W) write_line<wide>(a, k, z + k);
  for (; k < nz; k += L) {
    T t[L];
    write_line<1>(a, k, t);
    std::copy_n(t, std::min<int64_t>(L, nz - k), z + k);
  }
}

// ---- several dimensions: term by term, rows and taps ascending ----

// Results along dimension 0 fill the lanes; four along dimension 1 share what is loaded.
constexpr int block_rows = 4, block_vectors = 2, block_bytes = 2048;
template <class T>
constexpr int block_width = block_bytes / sizeof(T);
template <class T>
using Block = T[block_rows][block_width<T>];

// Taps and elements along dimensions 0 and 1.
template <class T>
struct Plane : Row<T> {
  int64_t n1, m1, p1, q1;  // rows, position and step along dimension 1
  int64_t taps, elements;  // distances of the rows
};

// `count` rows of results, `rows` rows of elements; u are the taps of the first of each
template <int count, class T>
[[gnu::always_inline]] inline void add_tile(T* sums, const Plane<T>& a, const Tap<T>* u, const T* v,
                                            int64_t rows, int64_t k) {
  using V = Vec<T>;
  constexpr int L = V::lanes, G = block_vectors;
  const int64_t up = a.q1 * a.taps;
  const Reach reach(a, k, G * L);
  v += a.p + k;
  V s[count][G];
  EACH(r, count)
    EACH(g, G) s[r][g] = load<V>(sums + r * block_width<T> + g * L);
  for (; rows > 0; --rows, u += a.taps, v += a.elements) {
    int64_t j = reach.some;
    const auto border = [&](int64_t to) __attribute__((always_inline)) {
      for (; j < to; ++j)
        EACH(g, G)
          at_border<V>(
              v - a.p - k, a.p + k + j + g * L,
              a.m, [&](V x, auto keep) __attribute__((always_inline)) {
                EACH(r, count)
                  s[r][g] = keep(add_term(s[r][g], spread<T>(u[j - r * up]), x), s[r][g]);
              });
    };
    border(reach.all);
    for (; j < reach.all_end; ++j) {
      V x[G];
      EACH(g, G) x[g] = load<V>(v + j + g * L);
      EACH(r, count) {
        const auto t = spread<T>(u[j - r * up]);
        EACH(g, G) s[r][g] = add_term(s[r][g], t, x[g]);
      }
    }
    border(reach.some_end);
  }
  EACH(r, count)
    EACH(g, G) store(sums + r * block_width<T> + g * L, s[r][g]);
}
template <int count, class T>
void add_rows(T* sums, const Plane<T>& a, const Tap<T>* u, const T* v, int64_t rows, int64_t k,
              int64_t end) {
  constexpr int W = block_vectors * Vec<T>::lanes;
  for (; k < end; k += W, sums += W) add_tile<count>(sums, a, u, v, rows, k);
}
// Results k to k_end along dimension 0, `results` from k1 on along dimension 1. Each row of
// elements serves those that it has taps for.
template <class T>
void add_plane(Block<T>& sums, const Plane<T>& a, int64_t k1, int results, int64_t k,
               int64_t k_end) {
  const int64_t p = a.p1 + a.q1 * k1, stop = std::min(a.m1, p + a.q1 * (results - 1) + a.n1);
  const auto first = [&](int64_t t) { return std::max<int64_t>(0, t - p - a.n1 + a.q1) / a.q1; };
  const auto last = [&](int64_t t) { return std::min<int64_t>(results - 1, (t - p) / a.q1); };
  for (int64_t t = std::max<int64_t>(0, p), end; t < stop; t = end) {
    const int64_t from = first(t), to = last(t);
    for (end = t + 1; end < stop && first(end) == from && last(end) == to;) ++end;
    with_constant<1, block_rows>(to - from + 1, [&](auto count) {
      add_rows<count>(sums[from], a, a.u + (t - p - from * a.q1) * a.taps, a.v + t * a.elements,
                      end - t, k, k_end);
    });
  }
}

// Compiled once for each type, in files of their own.
#define QEL_CONV_SUMS(T)                               \
  template void line(const Row<T>&, int64_t nz, T* z); \
  template void add_plane(Block<T>&, const Plane<T>&, int64_t, int, int64_t, int64_t);
#define DECLARE(p, T)                                         \
  extern template void line(const Row<T>&, int64_t nz, T* z); \
  extern template void add_plane(Block<T>&, const Plane<T>&, int64_t, int, int64_t, int64_t);
QEL_FOR_SDCZ(DECLARE)
#undef DECLARE

}  // namespace qel::conv
