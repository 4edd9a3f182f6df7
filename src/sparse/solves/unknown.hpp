#pragma once

// One unknown of a triangular system by rows, for the kernels that find one in each call and for
// the driver that goes through them all.

#include "sparse/orders.hpp"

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
