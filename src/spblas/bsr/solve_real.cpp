/*
 * Expands QEL_BSR_SOLVES through QEL_SPBLAS_SD into exported block solves and diagonal divisions.
 */
#include "spblas/bsr/solve.hpp"

QEL_SPBLAS_SD(QEL_BSR_SOLVES)
