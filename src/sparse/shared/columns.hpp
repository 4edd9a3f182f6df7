#pragma once

// Dense matrices beside a sparse one, some registers of their columns at a time.

#include "spblas/bsr/block.hpp"

namespace qel::sparse {

using spblas::Dense, spblas::for_strips;

}  // namespace qel::sparse
