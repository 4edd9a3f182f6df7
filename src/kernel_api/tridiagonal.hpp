#pragma once

// Tridiagonal systems. A matrix is its diagonals: dl below the main one, d, and du above.
// Everything goes by address; right-hand sides are the columns of B, which the solution overwrites.

#include "kernel_api/function.hpp"

// A = L * U * L' without exchanges, from both ends to the middle row: the reciprocal pivots go to
// d, the multipliers to dl. info names the row of a pivot that is zero or not a number. dtsvb
// solves with them at once, dttrsb later. dttrsb wants dl and du exchanged for every operation but
// 'N'.
#define QEL_TWO_SIDED(p, T)                                                                       \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##dttrfb, const int64_t* n, T* dl, T* d,        \
                      const T* du, int64_t* info)                                                 \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##dtsvb, const int64_t* n, const int64_t* nrhs, \
                      T* dl, T* d, const T* du, T* b, const int64_t* ldb, int64_t* info)          \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_x##p##dttrsb, const char* trans, const int64_t* n, \
                      const int64_t* nrhs, const T* dl, const T* d, const T* du, T* b,            \
                      const int64_t* ldb, int64_t* info)
QEL_FOR_SDCZ(QEL_TWO_SIDED)
#undef QEL_TWO_SIDED

// Solutions with factors from elsewhere. gtts2: P * L * U with partial pivoting, the multipliers in
// dl, ipiv[i] = i + 1 where row i stayed; itrans is 0 for A, 1 for its transpose, else the
// conjugate transpose.
#define QEL_PIVOTED(p, T)                                                                          \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##gtts2, const int64_t* itrans,                  \
                      const int64_t* n, const int64_t* nrhs, const T* dl, const T* d, const T* du, \
                      const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb)
QEL_FOR_SDCZ(QEL_PIVOTED)
#undef QEL_PIVOTED

// L * D * L' with e below the diagonal of L; for complex elements also U' * D * U with e above that
// of U, when iuplo is 1.
#define QEL_POSITIVE_DEFINITE(p, T)                                                               \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##ptts2, const int64_t* n, const int64_t* nrhs, \
                      const T* d, const T* e, T* b, const int64_t* ldb)
QEL_FOR_SD(QEL_POSITIVE_DEFINITE)
#undef QEL_POSITIVE_DEFINITE
#define QEL_POSITIVE_DEFINITE(p, T)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##ptts2, const int64_t* iuplo, const int64_t* n, \
                      const int64_t* nrhs, const qel::Real<T>* d, const T* e, T* b,                \
                      const int64_t* ldb)
QEL_FOR_CZ(QEL_POSITIVE_DEFINITE)
#undef QEL_POSITIVE_DEFINITE

// Factors with partial pivoting and solves in one call. dl, d and du become the diagonals of U,
// from the outermost one inwards; info names a pivot that is zero.
#define QEL_PIVOTING(p, T)                                                               \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##gtsv_small, const int64_t* n,        \
                      const int64_t* nrhs, T* dl, T* d, T* du, T* b, const int64_t* ldb, \
                      int64_t* info)
QEL_FOR_SD(QEL_PIVOTING)
#undef QEL_PIVOTING
