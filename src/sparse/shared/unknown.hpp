#pragma once

// One unknown of a triangular system by rows, for the kernels that find one in each call and for
// the driver that goes through them all.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// The positions of a row on its side of the diagonal, from its end in the arrays and the first
// entry that is not left of the diagonal. Whether that is the diagonal is known in a complete
// matrix.
struct Range {
  int64_t from, to;
};
template <bool upper, bool complete = false, class Int>
[[gnu::always_inline]] inline Range range_of(int64_t row, int64_t end, int64_t at,
                                             const Int* columns, Int base) {
  if (!upper) return {end, at};
  return {at + (complete || (at < end && columns[at] - base == row)), end};
}

// Unknowns that were found before, by column. A row that takes the newest one waits for it: where
// most rows do, it stays at hand, for memory takes a while to give back what it has just got.
template <class T>
struct Found {
  const T* x;
  T operator[](int64_t column) const { return x[column]; }
  T newest(int64_t column) const { return x[column]; }
  void add(int64_t, T) {}
};
template <class T>
struct FoundInChain : Found<T> {
  int64_t last = -1;
  T at_hand{};
  T newest(int64_t column) const { return column == last ? at_hand : this->x[column]; }
  void add(int64_t column, T x) { last = column, at_hand = x; }
};

// Rows are short: their products reach the sum sooner as single numbers than through a register,
// and the last three without a loop. Groups of four are added up by themselves. The newest unknown
// belongs to the entry beside the diagonal, the first one of an upper row.
template <bool upper, std::floating_point T, class Int, class Unknowns>
[[gnu::always_inline]] inline T subtract_fours(Row<T, Int> row, const Unknowns& x, T left) {
  const auto at = [&](int i) __attribute__((always_inline)) { return x[row.column[i]]; };
  const auto newest = [&](int i) __attribute__((always_inline)) { return x.newest(row.column[i]); };
  const auto take = [&](int i, T x) __attribute__((always_inline)) {
    left = fnma(row.value[i], x, left);
  };
  const auto take_four = [&](T first, T last) __attribute__((always_inline)) {
    left -= (row.value[0] * first + row.value[2] * at(2)) +
            (row.value[1] * at(1) + row.value[3] * last);
    row.value += 4, row.column += 4, row.count -= 4;
  };
  if (row.count <= 0) return left;
  if (upper) {
    T first = newest(0);
    if (row.count >= 4) {
      take_four(first, at(3));
      while (row.count >= 4) take_four(at(0), at(3));
      if (row.count == 0) return left;
      first = at(0);
    }
    if (row.count > 2) take(2, at(2));
    if (row.count > 1) take(1, at(1));
    take(0, first);
  } else {
    while (row.count > 4) take_four(at(0), at(3));
    if (row.count == 4) {
      take_four(at(0), newest(3));
      return left;
    }
    if (row.count > 1) take(0, at(0));
    if (row.count > 2) take(1, at(1));
    take(row.count - 1, newest(row.count - 1));
  }
  return left;
}
// in_lanes<T>(8), from the end of an upper row on
template <bool upper, std::floating_point T, class Int, class Unknowns>
[[gnu::always_inline]] inline T subtract_eights(Row<T, Int> row, const Unknowns& x, T left) {
  if (row.count <= 0) return left;
  if (row.count % 8 == 0) return subtract<in_lanes<T>(8), upper>(row, x.x, left);
  const int64_t beside = upper ? 0 : row.count - 1;
  const T value = row.value[beside], newest = x.newest(row.column[beside]);
  row = {row.value + upper, row.column + upper, row.count - 1};
  if (row.count >= 8) {
    left = subtract<in_lanes<T>(8), upper>(row, x.x, left);
  } else {
    for (int64_t k = 0; k < row.count; ++k) {
      const int64_t i = upper ? row.count - 1 - k : k;
      left -= row.value[i] * x[row.column[i]];
    }
  }
  return left - value * newest;
}

// The same as in_lanes<T>(4) for complex rows: four sums side by side, then the rest in turn.
template <Complex T, class Int>
[[gnu::always_inline]] inline T subtract_in_four(const Row<T, Int>& row, const T* x, T left) {
  const auto take = [&](T & sum, int64_t i) __attribute__((always_inline)) {
    sum = add_term<false>(sum, Leaving<T>{row.value[i], x[row.column[i]]});
  };
  int64_t i = 0;
  if (row.count >= 4) {
    T sum[4] = {};
    for (; i + 4 <= row.count; i += 4)
      EACH(k, 4) take(sum[k], i + k);
    left = left + ((sum[0] + sum[2]) + (sum[1] + sum[3]));
  }
  for (; i < row.count; ++i) take(left, i);
  return left;
}

// alpha * b less the products of `row` with x: the diagonal is still to divide it.
template <bool upper, class T, class Int, class Unknowns>
[[gnu::always_inline]] inline T subtract_entries(const Row<T, Int>& row, T alpha, T b,
                                                 const Unknowns& x) {
  const T left = std::same_as<T, ComplexDouble> ? rounded_product(alpha, b) : mul(alpha, b);
  if constexpr (Complex<T>)
    return subtract_in_four(row, x.x, left);
  else if constexpr (std::same_as<T, double>)
    return subtract_fours<upper>(row, x, left);
  else
    return subtract_eights<upper>(row, x, left);
}

}  // namespace qel::sparse
