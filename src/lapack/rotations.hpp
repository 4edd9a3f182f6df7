#pragma once

// Plane rotations in great numbers: each replaces a pair X and Y by c * X + s * Y and
// c * Y - conj(s) * X, with a real c. First sequences of them, with real s too, that run down the
// rows of a matrix.

#include "blas/rows.hpp"
#include "lapack/common.hpp"
#include "simd/columns.hpp"

namespace qel::lapack {

// The rows that rotation k combines: k and k + 1, the first and k + 1, or k and the last.
enum class Pivot { variable, top, bottom };
enum class Direction { forward, backward };

// The product of a sum that is not rounded before it is added, for the new X and the new Y.
enum class Fused { cosine, sine, none };
struct Rounding {
  Fused x, y;
};

namespace detail {

template <Fused fused, class V>
inline V sum(V c, V x, V s, V y) {
  if constexpr (fused == Fused::cosine) return fma(c, x, multiply_parts(s, y));
  if constexpr (fused == Fused::sine) return fma(s, y, multiply_parts(c, x));
  return multiply_parts(c, x) + multiply_parts(s, y);
}
template <Fused fused, class V>
inline V difference(V c, V y, V s, V x) {
  if constexpr (fused == Fused::cosine) return fma(c, y, -multiply_parts(s, x));
  if constexpr (fused == Fused::sine) return fma(-s, x, multiply_parts(c, y));
  return multiply_parts(c, y) - multiply_parts(s, x);
}

// The row that a rotation shares with the next one stays in registers: the one that the pivot
// names, or the one between two neighbouring pairs. The other comes from memory, and what is done
// with goes back there.
template <Pivot pivot, Direction direction, class T>
struct Sweep {
  static constexpr bool forward = direction == Direction::forward;
  static constexpr bool keeps_x = pivot == Pivot::top || (pivot == Pivot::variable && forward);
  static constexpr bool changes_row = pivot == Pivot::variable;

  int64_t rotations;
  const Real<T>*c, *s;
  T* a;
  int64_t lda;

  // The rotations from k on, as many as there are rows, on lanes<V> columns.
  template <Rounding rounding, int rows, class V>
  [[gnu::always_inline]] void rotate(T* column, int64_t k, V& kept) const {
    V row[rows];
    load_columns(column + k + keeps_x, lda, row);
    EACH(r, rows) {
      const int i = forward ? r : rows - 1 - r;
      const V cosine = splat_parts<V, T>(c[k + i]), sine = splat_parts<V, T>(s[k + i]);
      const V x = keeps_x ? kept : row[i], y = keeps_x ? row[i] : kept;
      const V new_x = sum<rounding.x>(cosine, x, sine, y);
      const V new_y = difference<rounding.y>(cosine, y, sine, x);
      kept = keeps_x != changes_row ? new_x : new_y;
      row[i] = keeps_x != changes_row ? new_y : new_x;
    }
    store_columns(column + k + (keeps_x != changes_row), lda, row);
  }

  // All rotations on `vectors` times lanes<V> columns from j on.
  template <Rounding rounding, class V, int vectors>
  void columns(int64_t j) const {
    constexpr int width = lanes<V>;
    const Sweep own = *this;  // no store can change it: it stays in registers
    T* const first = a + j * lda;
    const int64_t from = keeps_x ? 0 : rotations;
    const int64_t to = changes_row ? rotations - from : from;
    V kept[vectors][1];
    EACH(v, vectors) load_columns(first + v * width * lda + from, lda, kept[v]);
    int64_t done = 0;
    const auto rotate_all = [&]<int rows>(Constant<rows>) {
      for (; own.rotations - done >= rows; done += rows)
        EACH(v, vectors)
          own.template rotate<rounding, rows>(first + v * width * own.lda,
                                              forward ? done : own.rotations - done - rows,
                                              kept[v][0]);
    };
    rotate_all(Constant<width>{});
    if constexpr (width > 1) rotate_all(Constant<1>{});
    EACH(v, vectors) store_columns(first + v * width * lda + to, lda, kept[v]);
  }
};

}  // namespace detail

// A := P * A for the product P of the m - 1 rotations in the order of the direction. Whole blocks
// of columns are rounded alike; the columns behind them depend on how many are left.
template <Pivot pivot, Direction direction, class T>
void rotate_rows(int64_t m, int64_t n, const Real<T>* c, const Real<T>* s, T* a, int64_t lda) {
  constexpr int width = Vec<T>::lanes, half = width < 4 ? width : 4;
  constexpr bool variable = pivot == Pivot::variable;
  constexpr bool sine_in_y = variable && direction == Direction::forward;
  constexpr Rounding block = {Fused::cosine, Fused::cosine};
  constexpr Rounding group = pivot == Pivot::top        ? block
                             : sine_in_y && !Complex<T> ? Rounding{Fused::cosine, Fused::sine}
                                                        : Rounding{Fused::sine, Fused::cosine};
  constexpr Rounding last = sine_in_y && Complex<T> ? Rounding{Fused::sine, Fused::none} : group;
  constexpr Rounding pair = variable && !std::same_as<T, float> ? block : group;

  const detail::Sweep<pivot, direction, T> sweep{m - 1, c, s, a, lda};
  int64_t j = 0;
  for (; n - j >= 4 * width; j += 4 * width) sweep.template columns<block, Vec<T>, 4>(j);
  for (; n - j >= 4; j += 4) sweep.template columns<group, Vec<T, half>, 4 / half>(j);
  for (; n - j >= 2; j += 2) sweep.template columns<pair, T, 2>(j);
  if (j < n) sweep.template columns<last, T, 1>(j);
}

// ---- vectors of rotations: the i-th is for the i-th elements of x and y alone ----

namespace detail {

// Complex products are led by the vectors' elements where these have to be fetched one by one, else
// by s and x; but an odd last ComplexFloat takes both from s.
template <bool adjacent, class V>
inline void rotate_pair(V c, V s, V& x, V& y) {
  constexpr bool s_leads = std::same_as<V, ComplexFloat> && adjacent;
  const V from_y = adjacent ? mul(s, y) : mul(y, s);
  const V from_x = s_leads ? mul(conj(s), x) : mul(x, conj(s));
  x = fma(c, x, from_y);
  y = fma(c, y, -from_x);
}

// lanes<V> reals, each in both parts of a complex element.
template <class V, class R>
inline V load_twice(const R* c) {
  if constexpr (V::lanes == V::reals) {
    return load<V>(c);
  } else {
    const auto reals = load<Vec<R, V::lanes>>(c).v;
    if constexpr (V::lanes == 2)
      return {__builtin_shufflevector(reals, reals, 0, 0, 1, 1)};
    else
      return {__builtin_shufflevector(reals, reals, 0, 0, 1, 1, 2, 2, 3, 3)};
  }
}

}  // namespace detail

template <class T>
void rotate_pairs(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const Real<T>* c, const T* s,
                  int64_t incc) {
  if (incx == 1 && incy == 1 && incc == 1)
    return in_rows(x, 0, n, [=]<class V>(int64_t i) {
      V cosine, a = load<V>(x + i), b = load<V>(y + i);
      if constexpr (lanes<V> == 1)
        cosine = splat_parts<V, T>(c[i]);
      else
        cosine = detail::load_twice<V>(c + i);
      detail::rotate_pair<true>(cosine, load<V>(s + i), a, b);
      store(x + i, a);
      store(y + i, b);
    });
  for (int64_t i = 0; i < n; ++i)
    detail::rotate_pair<false>(splat_parts<T, T>(c[i * incc]), s[i * incc], x[i * incx],
                               y[i * incy]);
}

}  // namespace qel::lapack
