#pragma once

// Factorisations of single matrices of any size, made for small ones, in the argument order of the
// LAPACK routines. Everything goes by address; matrices are column-major.

#include "kernel_api/function.hpp"

// The names with a triangle do not read uplo, and write info only when they fail.
#define QEL_CHOLESKY(name, T)                                                                    \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##name, const char* uplo, const int64_t* n, T* a, \
                      const int64_t* lda, int64_t* info)
#define QEL_POTRF(p, T)           \
  QEL_CHOLESKY(p##potrf_small, T) \
  QEL_CHOLESKY(p##potrf_u_small, T) QEL_CHOLESKY(p##potrf_l_small, T)
QEL_FOR_SDCZ(QEL_POTRF)
#undef QEL_POTRF
#undef QEL_CHOLESKY

// Neither reads uplo; info is to be 0 before the call.
#define QEL_SYTRF(name, R)                                                                       \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##name, const char* uplo, const int64_t* n, R* a, \
                      const int64_t* lda, int64_t* ipiv, int64_t* info)
QEL_SYTRF(ssytrf_u_small, float)
QEL_SYTRF(ssytrf_l_small, float)
QEL_SYTRF(dsytrf_u_small, double)
QEL_SYTRF(dsytrf_l_small, double)
#undef QEL_SYTRF

// lwork = -1 asks for the size of work, which is answered in work[0].
#define QEL_GEQRF(p, T)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##geqrf_small, const int64_t* m, \
                      const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                      const int64_t* lwork, int64_t* info)
QEL_FOR_SDCZ(QEL_GEQRF)
#undef QEL_GEQRF

// Singular values and vectors of a square matrix: U and VT are n by n, ncu = nrvt = n. jobu and
// jobvt: 'Y' sets them, 'N' wants none, any other letter, even 'y' or 'n', multiplies what is
// there. work, rwork and lwork are not read: there is no size to ask for, and such a call computes,
// too. info is -4 for a matrix that is not square, and n if there is no result, as with a NaN.
#define QEL_GESVD(p, T, ...)                                                               \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##gesvd_square_small, const char* jobu,  \
                      const char* jobvt, const int64_t* m, const int64_t* n, T* a,         \
                      const int64_t* lda, qel::Real<T>* s, const int64_t* ncu, T* u,       \
                      const int64_t* ldu, const int64_t* nrvt, T* vt, const int64_t* ldvt, \
                      T* work, const int64_t* lwork, __VA_ARGS__ int64_t* info)
QEL_GESVD(s, float)
QEL_GESVD(d, double)
QEL_GESVD(c, ComplexFloat, float* rwork, )
QEL_GESVD(z, ComplexDouble, double* rwork, )
#undef QEL_GESVD
