#pragma once

#include "blas/level3/operations.hpp"

namespace qel {

// TRMM for real triangles up to this order, which stay in registers and the first cache. Larger
// ones leave B as it is.
inline constexpr int largest_small_triangle = 10;
template <class T>
void trmm_small(const TriangularCall<T>& x);

}  // namespace qel
