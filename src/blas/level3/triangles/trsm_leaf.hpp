#pragma once

// The solve in registers. A panel holds some lines of B (columns for a triangle on the left, rows
// for one on the right) position by position in the order of the solve, complex elements split into
// real and imaginary parts. Whatever the side, direction and transposition, the panel is solved by
// forward substitution with the packed triangle.

#include "base/options.hpp"
#include "blas/level3/blocked/panels.hpp"
#include "blas/level3/triangles/reciprocal.hpp"
#include "simd/transpose.hpp"

namespace qel {

// A matrix in the order of the solve; in a backward one the steps are negative. Goes by reference:
// a copy of one that was just made would wait for its stores, which shows in small solves.
template <class T>
struct View {
  T* first;
  int64_t down, across;
  T* operator()(int64_t i, int64_t j) const { return first + i * down + j * across; }
  View from(int64_t i, int64_t j) const { return {(*this)(i, j), down, across}; }
};

// ---- the triangle ----

enum class DiagonalStep { multiply, divide, none };  // by the packed reciprocal; by the element

// Positions are solved in groups, as many as fill the registers for so many vectors of lines; the
// last ones in smaller groups.
template <class T, int vectors>
inline constexpr int group_size = (Complex<T> ? 4 : 8) / vectors;

// Copies a lower triangle in the order in which solve_panel reads it.
template <int group, class T>
void pack_leaf(int64_t order, const View<const T>& a, bool conjugated, DiagonalStep step,
               T* packed) {
  for_each_panel<group>(order, [&](auto count, int64_t begin) {
    for (int64_t j = 0; j < begin; ++j)
      for (int i = 0; i < count; ++i) {
        const T x = *a(begin + i, j);
        *packed++ = conjugated ? conj(x) : x;
      }
    for (int j = 0; j < count; ++j) {
      if (step == DiagonalStep::multiply)
        *packed++ = reciprocal(*a(begin + j, begin + j), conjugated);
      if (step == DiagonalStep::divide) *packed++ = *a(begin + j, begin + j);
      for (int i = j + 1; i < count; ++i) {
        const T x = *a(begin + i, begin + j);
        *packed++ = conjugated ? conj(x) : x;
      }
    }
  });
}

// ---- the lines ----

// A vector of lines at one position.
template <class T>
struct Lines {
  static constexpr int count = Vec<T>::lanes;
  Vec<T> x;
};
template <Complex T>
struct Lines<T> {
  static constexpr int count = Vec<Real<T>>::lanes;
  Vec<Real<T>> re, im;
};

// Lines from their elements and back; complex ones take two vectors. Their order within a register
// does not matter, so the elements stay in its halves.
template <class T>
inline Lines<T> split(Vec<T> first, [[maybe_unused]] Vec<T> second) {
  const auto a = first.v, b = second.v;
  if constexpr (std::same_as<T, ComplexFloat>)
    return {{__builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14)},
            {__builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15)}};
  else if constexpr (Complex<T>)
    return {{__builtin_shufflevector(a, b, 0, 4, 2, 6)},
            {__builtin_shufflevector(a, b, 1, 5, 3, 7)}};
  else
    return {first};
}
template <class T>
inline void join(const Lines<T>& x, Vec<T>& first, [[maybe_unused]] Vec<T>& second) {
  if constexpr (std::same_as<T, ComplexFloat>) {
    first = {__builtin_shufflevector(x.re.v, x.im.v, 0, 8, 1, 9, 4, 12, 5, 13)};
    second = {__builtin_shufflevector(x.re.v, x.im.v, 2, 10, 3, 11, 6, 14, 7, 15)};
  } else if constexpr (Complex<T>) {
    first = {__builtin_shufflevector(x.re.v, x.im.v, 0, 4, 2, 6)};
    second = {__builtin_shufflevector(x.re.v, x.im.v, 1, 5, 3, 7)};
  } else {
    first = x.x;
  }
}

// Moves one vector of lines between B and the panel, whose positions lie `stride` apart. Either the
// lines or the positions are neighbours in memory; there are whole vectors of the latter.
template <bool into_panel, class T>
void copy_lines(int64_t order, const View<T>& b, Lines<T>* panel, int64_t stride) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes, last = Lines<T>::count / lanes - 1;
  if (b.across == 1) {
    for (int64_t p = 0; p < order; ++p, panel += stride) {
      T *const first = b(p, 0), *const second = first + last * lanes;
      if constexpr (into_panel) {
        *panel = split(load<V>(first), load<V>(second));
      } else {
        V x[last + 1];
        join(*panel, x[0], x[last]);
        store(first, x[0]);
        store(second, x[last]);
      }
    }
    return;
  }
  const bool backward = b.down < 0;
  for (int64_t p = 0; p < order; p += lanes, panel += lanes * stride) {
    T* const at = b(backward ? p + lanes - 1 : p, 0);
    V x[last + 1][lanes];
    if constexpr (into_panel)
      for (int part = 0; part <= last; ++part) {
        for (int i = 0; i < lanes; ++i) x[part][i] = load<V>(at + (part * lanes + i) * b.across);
        transpose(x[part]);
      }
    EACH(i, lanes) {
      Lines<T>& lines = panel[(backward ? lanes - 1 - i : i) * stride];
      if constexpr (into_panel)
        lines = split(x[0][i], x[last][i]);
      else
        join(lines, x[0][i], x[last][i]);
    }
    if constexpr (!into_panel)
      for (int part = 0; part <= last; ++part) {
        transpose(x[part]);
        for (int i = 0; i < lanes; ++i) store(at + (part * lanes + i) * b.across, x[part][i]);
      }
  }
}

// b -= c * x, one rounding per term.
template <class T>
inline void subtract(Lines<T>& b, T c, const Lines<T>& x) {
  using V = Vec<Real<T>>;
  if constexpr (Complex<T>) {
    const V re = splat<V>(c.re), im = splat<V>(c.im);
    b.re = fnma(re, x.re, b.re);
    b.im = fnma(re, x.im, b.im);
    b.re = fma(im, x.im, b.re);
    b.im = fnma(im, x.re, b.im);
  } else {
    b.x = fnma(splat<V>(c), x.x, b.x);
  }
}

template <class T>
inline void apply_diagonal(DiagonalStep step, T d, Lines<T>& b) {
  using V = Vec<Real<T>>;
  if constexpr (Complex<T>) {
    const V re = splat<V>(d.re), im = splat<V>(d.im);
    b = {b.re * re - b.im * im, b.im * re + b.re * im};
  } else {
    b.x = step == DiagonalStep::multiply ? b.x * splat<V>(d) : b.x / splat<V>(d);
  }
}

// `count` positions after `solved` ones, for `vectors` vectors of lines. Every element loses its
// terms one by one in the order of the solve; the diagonal comes last.
template <int count, int vectors, class T>
inline const T* solve_group(int64_t solved, DiagonalStep step, const T* packed, Lines<T>* panel) {
  Lines<T> b[count][vectors];
  Lines<T>* const group = panel + solved * vectors;
  EACH(i, count)
    EACH(v, vectors) b[i][v] = group[i * vectors + v];
  for (const Lines<T>* x = panel; x < group; x += vectors, packed += count)
    EACH(i, count)
      EACH(v, vectors) subtract(b[i][v], packed[i], x[v]);
  EACH(j, count) {
    if (step != DiagonalStep::none) {
      EACH(v, vectors) apply_diagonal(step, *packed, b[j][v]);
      ++packed;
    }
#pragma GCC unroll 8
    for (int i = j + 1; i < count; ++i, ++packed)
      EACH(v, vectors) subtract(b[i][v], *packed, b[j][v]);
    EACH(v, vectors) group[j * vectors + v] = b[j][v];
  }
  return packed;
}

template <int group, int vectors, class T>
void solve_panel(int64_t order, DiagonalStep step, const T* packed, Lines<T>* panel) {
  for_each_panel<group>(order, [&](auto count, int64_t solved) {
    packed = solve_group<count, vectors>(solved, step, packed, panel);
  });
}

}  // namespace qel
