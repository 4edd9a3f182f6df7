// The exports for complex values of what block_mm.hpp has.

#include "sparse/products/block_mm.hpp"

QEL_SPARSE_WIDTHS(BSR_MM, c, ComplexFloat)
QEL_SPARSE_WIDTHS(BSR_MM, z, ComplexDouble)
