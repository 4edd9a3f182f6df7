#pragma once

// A square matrix of small order in registers.

#include <algorithm>

#include "lapack/common.hpp"

namespace qel::lapack {

// Every column is `parts` vectors. A step works on whole vectors and drops what lies beyond its
// rows.
template <class T, int n>
class SmallSquare {
 public:
  using V = Vec<T>;
  static constexpr int lanes = V::lanes, parts = (n + lanes - 1) / lanes;

  // The rows before `row` in a part, as a mask.
  [[gnu::always_inline]] static auto before(int row, int part) {
    return detail::first_lanes<T, lanes>(row - part * lanes);
  }

  [[gnu::always_inline]] SmallSquare(const T* a, int64_t lda) {
    EACH(j, n)
      EACH(p, parts)
        x_[j][p] = load_partial<V>(a + j * lda + p * lanes, std::min(lanes, n - p * lanes));
  }
  [[gnu::always_inline]] void store_to(T* a, int64_t lda) const {
    EACH(j, n)
      EACH(p, parts) store_partial(a + j * lda + p * lanes, x_[j][p], n - p * lanes);
  }

  V* operator[](int column) { return x_[column]; }
  T operator()(int row, int column) const { return x_[column][row / lanes][row % lanes]; }

 private:
  V x_[n][parts];
};

}  // namespace qel::lapack
