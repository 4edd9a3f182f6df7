#pragma once

// Where the rows of a matrix cross its diagonal.

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstdint>

#include "sparse/shared/handle.hpp"

namespace qel::sparse {

struct Crossing {
  int64_t left;                                 // entries that lie left of the diagonal
  enum { stored, missing, disorder } diagonal;  // disorder: the others do not all lie behind it
};

// A bit for each column in a register that lies left of the diagonal, or right of it.
struct SideBits {
  uint64_t left, right;
};
template <class Int>
[[gnu::always_inline]] inline SideBits side_bits(const Int* column, Int own) {
  typedef Int Columns __attribute__((vector_size(32)));
  const auto bits = [](Columns mask) -> uint64_t {
    if constexpr (sizeof(Int) == 4)
      return _mm256_movemask_ps((__m256)mask);
    else
      return _mm256_movemask_pd((__m256d)mask);
  };
  Columns c;
  __builtin_memcpy(&c, column, sizeof c);
  return {bits(c < own), bits(c > own)};
}

// Reads whole registers, of up to 8 columns. For 1 to 55 entries.
template <class Int>
[[gnu::always_inline]] inline Crossing cross_short(const Int* column, int64_t count, Int own) {
  constexpr int64_t lanes = 32 / sizeof(Int);
  SideBits all = side_bits(column, own);
  for (int64_t i = lanes; i < count; i += lanes) {
    const SideBits more = side_bits(column + i, own);
    all.left |= more.left << i, all.right |= more.right << i;
  }
  const uint64_t row = (uint64_t{1} << count) - 1, left = all.left & row,
                 on = (row & ~all.right) ^ left, behind_left = left + 1;
  const int64_t before = std::popcount(left);
  if ((left & behind_left) != 0) return {before, Crossing::disorder};
  if (on == behind_left) return {before, Crossing::stored};
  return {before, on ? Crossing::disorder : Crossing::missing};
}
template <class Int>
Crossing cross_long(const Int* column, int64_t count, Int own) {
  int64_t i = 0;
  while (i < count && column[i] < own) ++i;
  const int64_t left = i;
  const bool stored = i < count && column[i] == own;
  for (i += stored; i < count; ++i)
    if (column[i] <= own) return {left, Crossing::disorder};
  return {left, stored ? Crossing::stored : Crossing::missing};
}

// Rows of a matrix as a search for its diagonal sees them.
template <class Int>
struct Crossings {
  const Int *begin, *end, *column;
  int64_t base, readable;  // positions from 0 on that surely are in the arrays

  Crossings(int64_t n, const Int* begin, const Int* end, const Int* column, Int base)
      : begin(begin), end(end), column(column), base(base), readable(0) {
    if (n > 0 && begin[n - 1] < end[n - 1]) readable = int64_t{end[n - 1]} - base;
  }
  int64_t from(int64_t r) const { return int64_t{begin[r]} - base; }
  int64_t to(int64_t r) const { return int64_t{end[r]} - base; }
  [[gnu::always_inline]] Crossing operator[](int64_t r) const {
    const int64_t from = this->from(r), to = this->to(r), count = to - from;
    const Int own = r + base;
    return uint64_t(count - 1) < 55 && to + 8 <= readable ? cross_short(column + from, count, own)
                                                          : cross_long(column + from, count, own);
  }
  // The position of the last diagonal element of a row in any order, or -1.
  int64_t find_last(int64_t r) const {
    for (int64_t p = to(r); --p >= from(r);)
      if (column[p] == Int(r + base)) return p;
    return -1;
  }
  // The same if it stands there once.
  int64_t find_only(int64_t r) const {
    const int64_t last = find_last(r);
    return last >= 0 && std::count(column + from(r), column + last, Int(r + base)) == 0 ? last : -1;
  }
};

template <class Int>
Crossings<Int> crossings(const MatrixRecord<Int>& m) {
  return {m.rows, m.row_begin.data, m.ends(), m.col_index.data, m.index_base};
}

// Finds the diagonal of each row, until a row is in disorder.
template <class Int>
void find_diagonals(const MatrixRecord<Int>& m, Diagonals<Int>& found) {
  const Crossings<Int> rows = crossings(m);
  bool complete = true;
  for (int64_t r = 0; r < m.rows; ++r) {
    const Crossing c = rows[r];
    if (c.diagonal == Crossing::disorder) return;
    found.at.data[r] = rows.from(r) + c.left;
    complete &= c.diagonal == Crossing::stored;
  }
  found.in_order = true, found.complete = complete;
}
// Whether most rows have the entry before their diagonal. Some 256 of them tell.
template <class Int>
bool chained(const MatrixRecord<Int>& m, const Int* at) {
  const int64_t step = m.rows / 256 + 1;
  int64_t seen = 0, count = 0;
  for (int64_t r = 0; r < m.rows; r += step, ++seen)
    count += at[r] > m.row_begin.data[r] - m.index_base &&
             m.col_index.data[at[r] - 1] - m.index_base == r - 1;
  return 2 * count >= seen;
}

// Null when memory is refused.
template <class Int>
const Diagonals<Int>* diagonals_of(const MatrixRecord<Int>& m) {
  return m.diagonals.get([&]() -> std::unique_ptr<Diagonals<Int>> {
    std::unique_ptr<Diagonals<Int>> found(new (std::nothrow) Diagonals<Int>);
    if (!found || !found->at.make(m.rows * sizeof(Int))) return nullptr;
    if (m.col_index.data) find_diagonals(m, *found);
    if (found->in_order)
      found->chained = chained(m, found->at.data);
    else
      found->at = {};
    return found;
  });
}

}  // namespace qel::sparse
