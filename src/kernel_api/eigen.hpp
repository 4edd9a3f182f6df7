#pragma once

// Eigenvalues and singular values in the argument order of the LAPACK routines. Everything goes by
// address; matrices are column-major.

#include "kernel_api/function.hpp"

// lwork = -1 asks for the size of work, which is answered in work[0]. Vectors of a symmetric matrix
// need not be orthogonal; gesvd_square_small finds orthogonal ones if no eigenvalue is negative.
QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_dgeev_small, const char* jobvl, const char* jobvr,
                    const int64_t* n, double* a, const int64_t* lda, double* wr, double* wi,
                    double* vl, const int64_t* ldvl, double* vr, const int64_t* ldvr, double* work,
                    const int64_t* lwork, int64_t* info)

#define QEL_SECULAR(p, T)                                                                        \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##lasd4, const int64_t* n, const int64_t* i,   \
                      const T* d, const T* z, T* delta, const T* rho, T* sigma, T* work,         \
                      int64_t* info)                                                             \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##lasd3, const int64_t* nl, const int64_t* nr, \
                      const int64_t* sqre, const int64_t* k, T* d, T* q, const int64_t* ldq,     \
                      T* dsigma, T* u, const int64_t* ldu, const T* u2, const int64_t* ldu2,     \
                      T* vt, const int64_t* ldvt, T* vt2, const int64_t* ldvt2,                  \
                      const int64_t* idxc, const int64_t* ctot, T* z, int64_t* info)
QEL_FOR_SD(QEL_SECULAR)
#undef QEL_SECULAR
