#pragma once

// Rows of sparse products: A * B, and the upper triangles of A * T and A * B * T, where T is the
// transpose of A. Every result is built row by row, from one row on the left and the rows that its
// columns name on the right.

#include <limits>
#include <utility>

#include "sparse/results/block_product.hpp"
#include "sparse/shared/factors.hpp"

namespace qel::sparse {

// The part of each row that lies at or behind column `own`; their columns ascend. `passed` has how
// many entries lie before it, and goes on from there: rows of a result come in ascending order.
template <class T, class Int>
struct FromDiagonal {
  const Entries<T, Int>& rows;
  Int *passed, own;
  Row<T, Int> operator[](int64_t r) const {
    const Row<T, Int> row = rows[r];
    Int& at = passed[r];
    while (at < row.count && row.column[at] < own) ++at;
    return {row.value + at * rows.scale, row.column + at, row.count - at};
  }
};

// Adds up how many products a row takes.
template <class Rows>
struct Counted {
  const Rows& rows;
  int64_t& products;
  auto operator[](int64_t r) const {
    const auto row = rows[r];
    products += std::max<int64_t>(row.count, 0);
    return row;
  }
};

// ---- what fills the places of a row: nothing, elements or blocks ----

struct Nothing {
  static constexpr int64_t scale = 0;
  bool until_full = false;
  NoTerms operator()(const void*) const { return {until_full}; }
};

// Of real products the term is fused or rounded first. Complex ones are finished in both cases; in
// single precision `fused` says how.
template <bool fused>
struct ElementSum {
  template <class T>
  static T add(T sum, T a, T b) {
    if constexpr (std::same_as<T, ComplexFloat> && !fused)
      return sum +
             (multiply_parts(real_parts(a), b) + multiply_parts(T{-a.im, a.im}, swap_parts(b)));
    else if constexpr (fused || Complex<T>)
      return add_product<true>(sum, a, b);
    else
      return sum + rounded(a * b);
  }
  template <class T>
  static T first(T a, T b) {
    return add(-T{}, a, b);
  }
};
template <class T, bool fused>
struct Elements {
  static constexpr int64_t scale = 1;
  ElementTerms<ElementSum<fused>, T> operator()(T* value) const { return {value}; }
};

template <class T>
struct Blocks {
  BlockProduct<T> product;
  int64_t scale = product.size * product.size;
  struct Terms {
    const Blocks& blocks;
    T* value;
    const T* factor(const T* a, int64_t i) const { return a + i * blocks.scale; }
    void add(int64_t at, bool first, const T* x, const T* b, int64_t j) const {
      blocks.product(x, b + j * blocks.scale, value + at * blocks.scale, first);
    }
  };
  Terms operator()(T* value) const { return {*this, value}; }
};

// For A * B and then for its product with T. A and T have blocks in one storage, B and C in one.
template <class T>
std::pair<Blocks<T>, Blocks<T>> triple_blocks(int64_t size, bool a_by_columns, bool c_by_columns) {
  const bool row = a_by_columns && c_by_columns;
  return {{{Pass::values, size, a_by_columns, c_by_columns, row}},
          {{Pass::all, size, row, a_by_columns, c_by_columns}}};
}

// ---- rows of a result ----

// Rows of C from the row that left(r) gives and the rows that its columns name in right(r). `place`
// is negative before and -1 after. Where the structure stands only values are written, anew. False
// when C has been counted for other rows.
template <bool structure_stands, class T, class Int, class Cells, class Left, class Right>
inline bool write_rows(Int first, Int last, Int* place, Int shift, const Result<T, Int>& c,
                       const Cells& cells, const Left& left, const Right& right) {
  bool fits = true;
  for (int64_t r = first; r < last; ++r) {
    const int64_t at = int64_t{c.start[r]} - c.base, room = int64_t{c.start[r + 1]} - c.start[r];
    T* const value = c.value + at * cells.scale;
    Int* const column = c.column + at;
    const Row<T, Int> row = left(r);
    if constexpr (structure_stands) {  // its columns may have been sorted since
      for (int64_t i = 0; i < room; ++i) place[column[i] - shift] = i;
      std::fill_n(value, room * cells.scale, -T{});  // a sum from -0 is its first term
      fits &= multiply_row(row, right(r), place, 0, 0, column, cells(value)) == 0;
      for (int64_t i = 0; i < room; ++i) place[column[i] - shift] = -1;
    } else {
      const int64_t found = multiply_row(row, right(r), place, 0, room, column, cells(value));
      fits &= found == room;
      for (int64_t i = 0; i < std::min(found, room); ++i) place[column[i]] = -1, column[i] += shift;
    }
  }
  return fits;
}

template <bool stands, class T, class Int, class Cells>
bool multiply(Int first, Int last, Int* place, const Factor<T, Int>& a, const Factor<T, Int>& b,
              const Result<T, Int>& c, Int shift, const Cells& cells) {
  const Entries left = a.rows(0, cells.scale), right = b.rows(a.base, cells.scale);
  return write_rows<stands>(
      first, last, place, shift, c, cells,
      [&](int64_t r) { return left[r]; }, [&](int64_t) -> const auto& { return right; });
}

// What triangles take of work memory.
template <class T, class Int>
struct Memory {
  Int* place;             // for each column of C, where a row has it
  Int* passed;            // for each row of T, as in FromDiagonal
  Int* column = nullptr;  // of a row of A * B,
  T* value = nullptr;     // and its values
};

// A * T from the diagonal on.
template <bool stands, class T, class Int, class Cells>
bool multiply_upper(Int first, Int last, const Memory<T, Int>& memory, const Factor<T, Int>& a,
                    const Factor<T, Int>& t, const Result<T, Int>& c, const Cells& cells) {
  const Entries left = a.rows(0, cells.scale), right = t.rows(a.base, cells.scale);
  return write_rows<stands>(
      first, last, memory.place - t.base, Int(c.base - t.base), c, cells,
      [&](int64_t r) { return left[r]; },
      [&](int64_t r) {
        return FromDiagonal<T, Int>{right, memory.passed - a.base, Int(r + t.base)};
      });
}

// One row of A * B in work memory that all rows share.
template <class T, class Int, class Cells>
struct WorkRow {
  Int *place, *column;
  T* value;
  const Cells& cells;
  template <class Rows>
  Row<T, Int> operator()(const Row<T, Int>& a, const Rows& b, int64_t before = 0) const {
    const int64_t count = multiply_row(a, b, place, before, std::numeric_limits<int64_t>::max() - 1,
                                       column, cells(value));
    for (int64_t i = 0; i < count; ++i) place[column[i]] = -1;
    return {value, column, count};
  }
};

// A * B * T from the diagonal on.
template <bool stands, class T, class Int, class Cells>
bool multiply_triple(Int first, Int last, const Memory<T, Int>& memory, const Factor<T, Int>& a,
                     const Factor<T, Int>& b, const Factor<T, Int>& t, const Result<T, Int>& c,
                     const Cells& inner, const Cells& outer) {
  const Entries left = a.rows(0, inner.scale), middle = b.rows(a.base, inner.scale),
                right = t.rows(b.base, inner.scale);
  const WorkRow<T, Int, Cells> product{memory.place - b.base, memory.column, memory.value, inner};
  return write_rows<stands>(
      first, last, memory.place - t.base, Int(c.base - t.base), c, outer,
      [&](int64_t r) { return product(left[r], middle); },
      [&](int64_t r) {
        return FromDiagonal<T, Int>{right, memory.passed - b.base, Int(r + t.base)};
      });
}

// ---- sizes of rows; of triangles also how many products each row takes ----

template <class Int>
void count(Int first, Int last, Int* place, const Factor<char, Int>& a, const Factor<char, Int>& b,
           Int* size) {
  const Entries left = a.rows(0, 0), right = b.rows(a.base, 0);
  for (int64_t r = first; r < last; ++r)
    size[r + 1] = count_columns(left[r], right, place, Int(-2 - r));
}
// For callers who do not ask how many.
struct Uncounted {
  int64_t& operator[](int64_t) { return number; }
  int64_t number = 0;
};

template <class Int, class Work>
void count_upper(Int first, Int last, const Memory<char, Int>& memory, const Factor<char, Int>& a,
                 const Factor<char, Int>& t, Int* size, Work&& work) {
  const auto [place, passed, column, value] = memory;
  const Entries left = a.rows(0, 0), right = t.rows(a.base, 0);
  for (int64_t r = first; r < last; ++r) {
    const FromDiagonal<char, Int> rest{right, passed - a.base, Int(r + t.base)};
    size[r + 1] += count_columns(left[r], Counted{rest, work[r + 1]}, place - t.base, Int(r));
  }
}
template <class Int, class Work>
void count_triple(Int first, Int last, const Memory<char, Int>& memory, const Factor<char, Int>& a,
                  const Factor<char, Int>& b, const Factor<char, Int>& t, Int* size, Work&& work) {
  const auto [place, passed, column, value] = memory;
  const Entries left = a.rows(0, 0), middle = b.rows(a.base, 0), right = t.rows(b.base, 0);
  const WorkRow<char, Int, Nothing> product{place - b.base, column, value, {}};
  for (int64_t r = first; r < last; ++r) {
    // The row takes places from r up, above all marks of the rows before it.
    const auto row = product(left[r], Counted{middle, work[r + 1]}, r);
    const FromDiagonal<char, Int> rest{right, passed - b.base, Int(r + t.base)};
    size[r + 1] += count_columns(row, Counted{rest, work[r + 1]}, place - t.base, Int(r));
  }
}

}  // namespace qel::sparse
