#pragma once

#include "blas/level3/operations.hpp"

namespace qel {

// TRSM with a triangle that is cut into blocks: small ones are solved in registers, the rest of the
// work is GEMM.
template <class T>
void trsm_recursive(const TriangularCall<T>& x);

}  // namespace qel
