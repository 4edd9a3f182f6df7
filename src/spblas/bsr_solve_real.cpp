/*
 * Hands QEL_BSR_SOLVES to QEL_SPBLAS_SD, taking the header from spblas itself.
 */
#include "spblas/bsr_solve.hpp"

QEL_SPBLAS_SD(QEL_BSR_SOLVES)
