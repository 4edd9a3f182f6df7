/*
 * Generates the exported float products for one-based arrays with column-ordered blocks.
 */
#include "spblas/bsr/product.hpp"

QEL_SPBLAS_WIDTHS(QEL_BSR_BY_COLUMNS, s, float)
