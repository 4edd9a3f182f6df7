#pragma once

// A row of a smoother, which takes the unknowns on both sides of the diagonal.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// The entries of a row beside its diagonal: so many on the left, and the others from `right` on.
struct Gap {
  int64_t left, right;
};
// Rows without their diagonal had it here, if they are in order.
template <class T, class Int>
inline Gap middle(const Row<T, Int>& row) {
  return {row.count / 2, row.count / 2};
}

// The side that was solved earlier goes first, then the other one towards the diagonal: the newest
// unknown comes last. Calls take(first, end, step) for each side.
template <class Take>
[[gnu::always_inline]] inline void for_sides(int64_t count, Gap gap, bool backward,
                                             const Take& take) {
  if (backward) {
    take(0, gap.left, 1);
    take(count - 1, gap.right - 1, -1);
  } else {
    take(count - 1, gap.right - 1, -1);
    take(0, gap.left, 1);
  }
}
template <class T, class Int>
[[gnu::always_inline]] inline T subtract_entry(const Row<T, Int>& row, int64_t i, const T* x,
                                               T left) {
  return add_product<true>(left, -row.value[i], x[row.column[i]]);
}

// Many entries would wait for one sum, so each side has four, but for the last few.
template <class T, class Int>
[[gnu::noinline]] T subtract_many(const Row<T, Int>& row, Gap gap, bool backward, const T* x,
                                  T left) {
  for_sides(row.count, gap, backward, [&](int64_t i, int64_t end, int step) {
    T sum[4] = {};
    for (; step * (end - i) >= 8; i += 4 * step)
      for (int s = 0; s < 4; ++s) sum[s] = subtract_entry(row, i + s * step, x, sum[s]);
    left = left + ((sum[0] + sum[2]) + (sum[1] + sum[3]));
    for (; i != end; i += step) left = subtract_entry(row, i, x, left);
  });
  return left;
}

// left less the row's products with x.
template <class T, class Int>
[[gnu::always_inline]] inline T subtract_sides(const Row<T, Int>& row, Gap gap, bool backward,
                                               const T* x, T left) {
  fetch_next(row, backward);
  if (row.count >= 24) return subtract_many(row, gap, backward, x, left);
  for_sides(row.count, gap, backward, [&](int64_t i, int64_t end, int step) {
    for (; i != end; i += step) left = subtract_entry(row, i, x, left);
  });
  return left;
}

}  // namespace qel::sparse
