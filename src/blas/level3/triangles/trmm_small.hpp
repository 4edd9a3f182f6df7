#pragma once

#include "blas/level3/operations.hpp"

namespace qel {

// TRMM for real triangles of order 1 to 10, which stay in registers and the first cache. Other
// orders leave B as it is.
template <class T>
void trmm_small(const TriangularCall<T>& x);

}  // namespace qel
