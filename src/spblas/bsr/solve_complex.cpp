/*
 * Expands QEL_BSR_SOLVES through QEL_SPBLAS_CZ into exported block solves and diagonal divisions.
 */
#include "spblas/bsr/solve.hpp"

QEL_SPBLAS_CZ(QEL_BSR_SOLVES)
