#pragma once

// Tridiagonal systems. A matrix is its diagonals: dl below the main one, d, and du above. Everything
// goes by address; right-hand sides are the columns of B, which the solution overwrites.

#include "kernel_api/function.hpp"

// A = L * U * L' without exchanges, from both ends to the middle row: the reciprocal pivots go to d,
// the multipliers to dl. info names the row of a pivot that is zero or not a number. dtsvb solves
// with them at once, dttrsb later. dttrsb wants dl and du exchanged for every operation but 'N'.
#define TWO_SIDED(p, T)                                                                           \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##dttrfb, const int64_t* n, T* dl, T* d,        \
                      const T* du, int64_t* info)                                                 \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##dtsvb, const int64_t* n, const int64_t* nrhs, \
                      T* dl, T* d, const T* du, T* b, const int64_t* ldb, int64_t* info)          \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_x##p##dttrsb, const char* trans, const int64_t* n, \
                      const int64_t* nrhs, const T* dl, const T* d, const T* du, T* b,            \
                      const int64_t* ldb, int64_t* info)
QEL_FOR_SDCZ(TWO_SIDED)
#undef TWO_SIDED
