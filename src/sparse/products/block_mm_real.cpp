// The exports for real values of what block_mm.hpp has.

#include "sparse/products/block_mm.hpp"

QEL_SPARSE_WIDTHS(BSR_MM, s, float)
QEL_SPARSE_WIDTHS(BSR_MM, d, double)
