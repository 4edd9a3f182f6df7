#pragma once

// One unknown of a triangular system by rows, for the kernels that find one in each call and for
// the driver that goes through them all.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// The positions of a row on its side of the diagonal, from its end in the arrays and the first
// entry that is not left of the diagonal. Whether that is the diagonal is known if every row has
// it.
struct Range {
  int64_t from, to;
};
template <bool upper, bool complete = false, class Int>
[[gnu::always_inline]] inline Range range_of(int64_t row, int64_t end, int64_t at,
                                             const Int* columns, Int base) {
  if (!upper) return {end, at};
  return {at + (complete || (at < end && columns[at] - base == row)), end};
}

// Rows are short: their products reach the sum sooner as single numbers than through a register,
// and the last three without a loop.
template <bool backwards, class Take>
[[gnu::always_inline]] inline void take_few(int64_t count, const Take& take) {
  if (backwards && count > 2) take(2);
  if (backwards && count > 1) take(1);
  if (count > 0) take(0);
  if (!backwards && count > 1) take(1);
  if (!backwards && count > 2) take(2);
}
// Groups of four are added up by themselves.
template <bool backwards, std::floating_point T, class Int>
[[gnu::always_inline]] inline T subtract_fours(Row<T, Int> row, const T* x, T left) {
  const auto product = [&](int i) __attribute__((always_inline)) {
    return row.value[i] * x[row.column[i]];
  };
  for (; row.count >= 4; row.value += 4, row.column += 4, row.count -= 4)
    left -= (product(0) + product(2)) + (product(1) + product(3));
  take_few<backwards>(
      row.count, [&](int i) __attribute__((always_inline)) {
        left = fnma(row.value[i], x[row.column[i]], left);
      });
  return left;
}
// in_lanes<T>(8)
template <bool from_end, std::floating_point T, class Int>
[[gnu::always_inline]] inline T subtract_eights(Row<T, Int> row, const T* x, T left) {
  if (row.count >= 8) return subtract<in_lanes<T>(8), from_end>(row, x, left);
  const auto take = [&](int64_t i) __attribute__((always_inline)) {
    left -= row.value[i] * x[row.column[i]];
  };
  for (; row.count > 3; --row.count)
    from_end ? take(row.count - 1) : (take(0), void(++row.value), void(++row.column));
  take_few<from_end>(row.count, take);
  return left;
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

// (alpha * b less the products of `row` with x) / diagonal, which is 1 where there is none.
template <bool upper, class T, class Int>
[[gnu::always_inline]] inline T find_unknown(const Row<T, Int>& row, const T* diagonal, T alpha,
                                             T b, const T* x) {
  T left = std::same_as<T, ComplexDouble> ? rounded_product(alpha, b) : mul(alpha, b);
  if constexpr (Complex<T>)
    left = subtract_in_four(row, x, left);
  else if constexpr (std::same_as<T, double>)
    left = subtract_fours<upper>(row, x, left);
  else
    left = subtract_eights<upper>(row, x, left);
  return diagonal ? quotient(left, *diagonal) : left;
}

}  // namespace qel::sparse
