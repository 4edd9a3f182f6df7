/*
 * Generates the exported ComplexFloat products for zero-based, row-ordered blocks, Hermitian ones
 * included.
 */
#include "spblas/bsr/product.hpp"

QEL_SPBLAS_WIDTHS(QEL_BSR_COMPLEX_BY_ROWS, c, ComplexFloat)
