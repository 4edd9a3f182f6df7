#pragma once

#include "base/types.hpp"

namespace qel::sparse {

// What a call asks for: y := beta * y + alpha * op(A) * x, of the stored rows from `first` to
// `last`, or the rows of blocks.
template <class T>
struct Update {
  int64_t first, last;
  T alpha;
  const T* x;
  T beta;
  T* y;
};

}  // namespace qel::sparse
