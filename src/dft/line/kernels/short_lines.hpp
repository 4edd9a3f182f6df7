/*
 * Looks up, for a length, two functions that transform a complex line: one for adjacent elements
 * and one for elements a step apart. find compares the length with the tables, kernel picks the
 * register width for the match, and whole does both passes through a local matrix, with
 * DenseColumns or SteppingColumns as its way into the line. The factors given to whole must be
 * laid out for the rows and lanes that the Kernel holds.
 */
#pragma once

// Short lines as matrices: transforms down the columns, whose results are multiplied by roots and
// become rows of a second matrix, then down the columns of that one. Where a register does not
// divide the number of columns, the last ones overlap those before. Each direction and precision
// has a file of its own, as they take the compiler long.

#include "dft/line/short_line.hpp"
#include "simd/columns.hpp"

namespace qel::dft {

// The fastest for each length, and those that differ in single and double precision.
inline constexpr MatrixSize matrices[] = {
    {4, 4},   {2, 9},   {3, 7},   {2, 11},  {4, 6},   {5, 5},   {2, 13},  {9, 3},   {4, 7},
    {8, 4},   {3, 11},  {5, 7},   {3, 13},  {4, 10},  {6, 7},   {4, 11},  {5, 9},   {4, 12},
    {7, 7},   {5, 10},  {4, 13},  {6, 9},   {5, 11},  {4, 14},  {4, 15},  {9, 7},   {8, 8},
    {5, 13},  {6, 11},  {10, 7},  {6, 12},  {5, 15},  {7, 11},  {20, 4},  {9, 9},   {12, 7},
    {8, 11},  {6, 15},  {7, 13},  {8, 12},  {14, 7},  {9, 11},  {10, 10}, {8, 13},  {15, 7},
    {9, 12},  {10, 11}, {8, 14},  {9, 13},  {10, 12}, {11, 11}, {5, 25},  {14, 9},  {8, 16},
    {9, 15},  {10, 14}, {12, 12}, {10, 15}, {20, 8},  {12, 14}, {12, 15}, {16, 12}, {20, 10},
    {15, 15}, {20, 12}, {10, 25}, {16, 16}, {20, 16}, {20, 20}, {20, 25}, {32, 16}, {32, 32},
    {6, 13},  {10, 13}, {12, 11}, {13, 11}, {7, 21},  {14, 11}, {12, 13}, {9, 18},  {15, 11},
    {13, 13}, {25, 7},  {16, 11}, {14, 13}, {9, 21},  {15, 13}, {14, 14}, {18, 11}, {21, 11},
    {18, 13}, {22, 11}, {9, 27},  {7, 35},  {13, 21}, {22, 13}, {26, 13}, {27, 15}, {13, 39}};
inline constexpr MatrixSize single_matrices[] = {{4, 5},   {4, 9},  {6, 5},  {4, 17}, {4, 19},
                                                 {4, 23},  {5, 19}, {6, 19}, {7, 19}, {7, 23},
                                                 {8, 17},  {8, 19}, {8, 23}, {9, 17}, {9, 19},
                                                 {10, 17}, {10, 19}},
                            double_matrices[] = {{2, 10}, {6, 6}, {5, 6}, {2, 19}};

// Where column `begin` of the matrix stands in a line: its rows are `columns` elements apart.
template <class T, int rows, int columns>
class DenseColumns {
 public:
  // The step goes unused; it is taken so that whole can construct either kind of access alike.
  DenseColumns(T* line, int64_t) : line_(line) {}
  void begin(int column) { first_ = line_ + column; }
  template <class V>
  V get(int row) const {
    return load<V>(first_ + row * columns);
  }
  template <class V>
  void put(int row, V x, int count) const {
    store_partial(first_ + row * columns, x, count);
  }

 private:
  T *line_, *first_;
};
template <class T, int rows, int columns>
class SteppingColumns {
 public:
  SteppingColumns(T* line, int64_t step) : line_(line), step_(step), rows_(columns * step) {}
  void begin(int column) { rows_.begin(line_ + column * step_); }
  template <class V>
  V get(int row) const {
    return load_row<V>(rows_[row], step_);
  }
  template <class V>
  void put(int row, V x, int count) const {
    if (count == V::lanes) return store_row(rows_[row], step_, x);
    // A partial register is written one by one: further elements would land on the start of the
    // next row or, after the last row, beyond the line.
    EACH(l, V::lanes)
      if (l < count) rows_[row][l * step_] = x[l];
  }

 private:
  T* line_;
  int64_t step_;
  Legs<T, rows, 4> rows_;
};

// The whole line is in mid before the first result goes out, so in and out may be the same line.
// With 9 rows, 7 columns and 4 lanes, mid has 7 rows of 12 elements; the first pass starts at
// columns 0 and 3, the second at 0, 4 and 8, where just one lane counts.
template <template <class, int, int> class Access, class V, MatrixSize m, Dir dir,
          class C = typename V::Element>
[[gnu::flatten]] void whole(const C* in, int64_t is, C* out, int64_t os, const C* factors) {
  constexpr int L = V::lanes;
  constexpr int pitch = (m.rows + L - 1) / L * L;
  alignas(32) C mid[m.columns * pitch];
  Access<const C, m.rows, m.columns> from(in, is);
  // Holds factors by reference, so the loop below moves it on with each group of columns. Result 0
  // has the root 1 and stays as it is, but the table keeps room for it.
  const auto turned = [&](int k, V x) {
    if (k == 0) return x;
    const C* const parts = factors + 2 * k * L;
    return product<dir>(Parts<V>{load<V>(parts), load<V>(parts + L)}, x);
  };
  for (int j = 0; j < m.columns; j += L, factors += 2 * m.rows * L) {
    // The last group starts early rather than run past the matrix. It does some columns twice, and
    // its factors must be those of the shifted columns.
    const int column = std::min(j, m.columns - L);
    from.begin(column);
    crossed_butterfly<V, m.rows, dir, true>([&](int i) { return from.template get<V>(i); },
                                            mid + column * pitch, pitch, turned);
  }
  Access<C, m.columns, m.rows> to(out, os);
  const auto finish = [&](int column, auto count) {
    to.begin(column);
    // dft is given no direction; place<dir> chooses the row for result k instead.
    dft<m.columns, V>([&](int i) { return load<V>(mid + i * pitch + column); },
                      [&](int k, V x) { to.put(place<dir, m.columns>(k), x, count); });
  };
  constexpr int full = m.rows / L * L;
  for (int j = 0; j < full; j += L) finish(j, Constant<L>{});
  if constexpr (full < m.rows) finish(full, Constant<m.rows - full>{});
}

struct ShortLines {
  template <class C, MatrixSize m, Dir dir>
  static typename ShortLine<C>::Kernel kernel() {
    static_assert(m.rows * m.columns <= ShortLine<C>::longest);
    // The step back in whole needs at least as many columns as lanes. {3, 7} has a side shorter
    // than a register of four, so it takes two.
    constexpr int lanes = std::min(m.rows, m.columns) < Vec<C>::lanes ? 2 : Vec<C>::lanes;
    using V = Vec<C, lanes>;
    return {m.rows, lanes, whole<DenseColumns, V, m, dir>, whole<SteppingColumns, V, m, dir>};
  }
};

// Without a match, the Kernel comes back value-initialized. The tables are compared to their end,
// so a length listed twice would take its last entry.
template <class C>
template <Dir dir>
auto ShortLine<C>::find(int64_t n) -> Kernel {
  Kernel found{};
  const auto look_at = [&](auto matrix) {
    constexpr MatrixSize m = matrix;
    if (m.rows * m.columns == n) found = ShortLines::kernel<C, m, dir>();
  };
  repeat<std::size(matrices)>([&](auto i) { look_at(Constant<matrices[i]>{}); });
  if constexpr (sizeof(C) == 8)
    repeat<std::size(single_matrices)>([&](auto i) { look_at(Constant<single_matrices[i]>{}); });
  else
    repeat<std::size(double_matrices)>([&](auto i) { look_at(Constant<double_matrices[i]>{}); });
  return found;
}

}  // namespace qel::dft
