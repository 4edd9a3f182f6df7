#pragma once

// Recurrences that run along every column of a matrix by itself, in many columns at once: the same
// row of all of them is one vector, through transposes in registers. So the steps of one column,
// which wait for each other, share their time with those of the others.

#include <algorithm>

#include "simd/transpose.hpp"

namespace qel::lapack {

template <class E>
concept HasParts = requires(E x) {
  x.im;
};

// One coefficient beside a row.
template <class Row, class T>
inline Row spread(T a) {
  if constexpr (std::same_as<Row, T>)
    return a;
  else if constexpr (HasParts<Row>)
    return {splat<decltype(Row::re)>(a.re), splat<decltype(Row::im)>(a.im)};
  else
    return splat<Row>(a);
}

// x * e. The products with the real part of a complex x are fused last, or those with its imaginary
// part.
template <bool imaginary_last = false, class E>
inline E times(E x, E e) {
  if constexpr (!HasParts<E>)
    return x * e;
  else if constexpr (imaginary_last)
    return {fnma(x.im, e.im, x.re * e.re), fma(x.im, e.re, x.re * e.im)};
  else
    return {fma(x.re, e.re, x.im * -e.im), fma(x.re, e.im, x.im * e.re)};
}

// c - x * e: a real product is fused, a complex one finished first.
template <bool imaginary_last = false, class E>
inline E minus_product(E c, E x, E e) {
  if constexpr (HasParts<E>) {
    const E product = times<imaginary_last>(x, e);
    return {c.re - product.re, c.im - product.im};
  } else {
    return fnma(x, e, c);
  }
}

template <class T, int width, int tiles>
class ColumnTiles {
  // Rows that are read and written together. Two lanes are as fast one by one, and need not wait
  // for a row that was just stored alone.
  static constexpr int rows = width <= 2 ? 1 : width * sizeof(Real<T>) / sizeof(T);

 public:
  using V = Pack<Real<T>, width>;
  static constexpr int count = tiles;
  using Row = std::conditional_t<Complex<T> && (width > 1), Parts<V>, Pack<T, width>>;

  // When there are fewer columns, the last one fills up its tile: it is then computed more than
  // once, with the same result. Every tile has a column of its own.
  ColumnTiles(T* b, int64_t ldb, int64_t count) {
    for (int64_t c = 0; c < width * tiles; ++c) column_[c] = b + std::min(c, count - 1) * ldb;
  }

  // Row i of every tile.
  void get(int64_t i, Row (&row)[tiles]) const {
    for (int t = 0; t < tiles; ++t) row[t] = element(t, i);
  }
  void set(int64_t i, const Row (&row)[tiles]) const {
    for (int t = 0; t < tiles; ++t) put(t, i, row[t]);
  }

  // For `count` rows from `first` on, forwards (way = 1) or backwards (-1):
  // b(i + shift) = step(coefficients(i), b(i), memory of the tile).
  template <int way, int shift = 0, class Memory, class Coefficients, class Step>
  [[gnu::always_inline]] void sweep(int64_t first, int64_t count, Memory (&memory)[tiles],
                                    Coefficients coefficients, Step step) const {
    int64_t i = first;
    if constexpr (rows > 1)
      for (; count >= rows; count -= rows, i += way * rows) {
        decltype(coefficients(i)) c[rows];
        EACH(r, rows) c[r] = coefficients(i + way * r);
        const int64_t low = way > 0 ? i : i - rows + 1;
        EACH(t, tiles) {
          Row x[rows];
          load_tile(t, low, x);
          EACH(r, rows) {
            Row& row = x[way > 0 ? r : rows - 1 - r];
            row = step(c[r], row, memory[t]);
          }
          store_tile(t, low + shift, x);
        }
      }
    const int64_t end = i + way * count;
    for (; way > 0 ? i < end : i > end; i += way) {
      const auto c = coefficients(i);
      EACH(t, tiles) put(t, i + shift, step(c, element(t, i), memory[t]));
    }
  }

 private:
  Row element(int t, int64_t i) const {
    T* const* column = column_ + t * width;
    if constexpr (width == 1) {
      return column[0][i];
    } else {
      Row row{};
      EACH(c, width) {
        const T x = column[c][i];
        if constexpr (Complex<T>)
          row.re.v[c] = x.re, row.im.v[c] = x.im;
        else
          row.v[c] = x;
      }
      return row;
    }
  }
  void put(int t, int64_t i, Row row) const {
    T* const* column = column_ + t * width;
    if constexpr (width == 1) {
      column[0][i] = row;
    } else {
      EACH(c, width)
        if constexpr (Complex<T>)
          column[c][i] = {row.re[c], row.im[c]};
        else
          column[c][i] = row[c];
    }
  }

  // The parts of a complex column are as good as rows of their own.
  [[gnu::always_inline]] void load_tile(int t, int64_t i, Row (&x)[rows]) const {
    T* const* column = column_ + t * width;
    V tile[width];
    EACH(c, width) tile[c] = load<V>(column[c] + i);
    transpose(tile);
    EACH(r, rows)
      if constexpr (Complex<T>)
        x[r] = {tile[2 * r], tile[2 * r + 1]};
      else
        x[r] = tile[r];
  }
  [[gnu::always_inline]] void store_tile(int t, int64_t i, const Row (&x)[rows]) const {
    T* const* column = column_ + t * width;
    V tile[width];
    EACH(r, rows)
      if constexpr (Complex<T>)
        tile[2 * r] = x[r].re, tile[2 * r + 1] = x[r].im;
      else
        tile[r] = x[r];
    transpose(tile);
    EACH(c, width) store(column[c] + i, tile[c]);
  }

  T* column_[width * tiles];
};

// Calls work with all columns of B, in groups; the last few share half a register where they fit.
template <class T, class Work>
void for_column_groups(int64_t columns, T* b, int64_t ldb, const Work& work) {
  constexpr int width = Vec<Real<T>>::lanes, tiles = 2;
  for (; columns > width; columns -= tiles * width, b += tiles * width * ldb)
    work(ColumnTiles<T, width, tiles>(b, ldb, std::min<int64_t>(columns, tiles * width)));
  if (columns > width / 2)
    work(ColumnTiles<T, width, 1>(b, ldb, columns));
  else if (columns > 0)
    work(ColumnTiles<T, width / 2, 1>(b, ldb, columns));
}

// The same where a single column has no code of its own.
template <class T, class Work>
void for_columns(int64_t columns, T* b, int64_t ldb, const Work& work) {
  if (columns == 1)
    work(ColumnTiles<T, 1, 1>(b, ldb, 1));
  else
    for_column_groups(columns, b, ldb, work);
}

}  // namespace qel::lapack
