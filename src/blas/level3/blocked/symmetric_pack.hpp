#pragma once

#include "blas/level3/blocked/panels.hpp"

namespace qel {

// Packs factor * A, of which one triangle is stored, as the panels of its side. The result is that
// of a plain packing of the whole matrix.
template <class T, Side side, bool hermitian>
void pack_symmetric(const GemmMatDesc* source, GemmMatDesc* panel, const T* factor,
                    const int64_t* d);

}  // namespace qel
