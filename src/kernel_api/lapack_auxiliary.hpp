#pragma once

// The inner steps of the LAPACK routines. Everything goes by address; matrices are column-major.

#include "kernel_api/function.hpp"

// A := P * A for a sequence of m - 1 plane rotations. The last letters of a name are those of the
// routine's pivot and direction.
#define QEL_SEQUENCE(name, T)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##name, const int64_t* m, const int64_t* n, \
                      const qel::Real<T>* c, const qel::Real<T>* s, T* a, const int64_t* lda)
#define QEL_SEQUENCES(p, T)    \
  QEL_SEQUENCE(p##lasr_lvf, T) \
  QEL_SEQUENCE(p##lasr_lvb, T) \
  QEL_SEQUENCE(p##lasr_ltf, T) \
  QEL_SEQUENCE(p##lasr_ltb, T) QEL_SEQUENCE(p##lasr_lbf, T) QEL_SEQUENCE(p##lasr_lbb, T)
QEL_FOR_SDCZ(QEL_SEQUENCES)
#undef QEL_SEQUENCES
#undef QEL_SEQUENCE

// Rotation i is for the i-th elements of x and y; c and s share an increment. Increments are
// positive.
#define QEL_PAIRS(p, T)                                                                      \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##lartv, const int64_t* n, T* x,           \
                      const int64_t* incx, T* y, const int64_t* incy, const qel::Real<T>* c, \
                      const T* s, const int64_t* incc)
QEL_FOR_SDCZ(QEL_PAIRS)
#undef QEL_PAIRS

// The reflector I - tau * u * conj(u)', u = (1, u2) or (1, u2, u3), on two or three adjacent
// columns from the right. The addresses without a name are not read.
#define QEL_REFLECT(p, T)                                                                         \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##rot2, const int64_t* n, T* x, const int64_t*, \
                      T* y, const int64_t*, const T* tau, const T* u2)                            \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##rot3, const int64_t* n, T* x, const int64_t*, \
                      T* y, const int64_t*, T* w, const int64_t*, const T* tau, const T* u2,      \
                      const T* u3)
QEL_FOR_SDCZ(QEL_REFLECT)
#undef QEL_REFLECT

// B := beta * B + alpha * A for one triangle of m x n matrices; lacpy3 packs that of B.
#define QEL_ADD_TRIANGLE(p, T)                                                                  \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##lacpy2, const char* uplo, const int64_t* m, \
                      const int64_t* n, const T* a, const int64_t* lda, const T* alpha, T* b,   \
                      const int64_t* ldb, const T* beta)                                        \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##lacpy3, const char* uplo, const int64_t* m, \
                      const int64_t* n, const T* a, const int64_t* lda, const T* alpha, T* bp,  \
                      const T* beta)
QEL_FOR_SDCZ(QEL_ADD_TRIANGLE)
#undef QEL_ADD_TRIANGLE

// A := alpha * x * x' + A for a packed symmetric matrix.
QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_cspr, const char* uplo, const int64_t* n,
                    const ComplexFloat* alpha, const ComplexFloat* x, const int64_t* incx,
                    ComplexFloat* ap)

// Norms by the letters M, O or 1, I, and F or E. work has an element for each row that only the
// infinity norm needs, and the one norm of symmetric matrices.
#define QEL_GENERAL(p, T)                                                                 \
  QEL_KERNEL_FUNCTION(qel::Real<T>, qel_lapack_ps_avx2_x##p##lange, const char* norm,     \
                      const int64_t* m, const int64_t* n, const T* a, const int64_t* lda, \
                      qel::Real<T>* work)
#define QEL_SYMMETRIC(name, T)                                                            \
  QEL_KERNEL_FUNCTION(qel::Real<T>, qel_lapack_ps_avx2_x##name, const char* norm,         \
                      const char* uplo, const int64_t* n, const T* a, const int64_t* lda, \
                      qel::Real<T>* work)
QEL_FOR_SDCZ(QEL_GENERAL)
QEL_SYMMETRIC(slansy, float)
QEL_SYMMETRIC(dlansy, double)
QEL_SYMMETRIC(clansy, ComplexFloat)
QEL_SYMMETRIC(zlansy, ComplexDouble)
QEL_SYMMETRIC(clanhe, ComplexFloat)
QEL_SYMMETRIC(zlanhe, ComplexDouble)
#undef QEL_SYMMETRIC
#undef QEL_GENERAL

// C := H * C or, with another side than L, C * H for H = I - tau * v * conj(v)'. work has an
// element for each column, or each row.
#define QEL_APPLY_REFLECTOR(p, T)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##larfx, const char* side, const int64_t* m, \
                      const int64_t* n, const T* v, const T* tau, T* c, const int64_t* ldc,    \
                      T* work)
QEL_APPLY_REFLECTOR(d, double)
QEL_APPLY_REFLECTOR(c, ComplexFloat)
#undef QEL_APPLY_REFLECTOR

// Applies the reflectors of both columns of V, (tau, the rest of a vector that begins with one), to
// the rows of n + 1 columns: the first, of columns 1 to n, then the second, of columns 0 to n - 1.
#define QEL_REFLECT_PAIRWISE(p, T)                                                                 \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##apply_2hv, T* a, const T* v, const int64_t* n, \
                      const int64_t* m, const int64_t* lda, const int64_t* ldv)
QEL_REFLECT_PAIRWISE(d, double)
QEL_REFLECT_PAIRWISE(z, ComplexDouble)
#undef QEL_REFLECT_PAIRWISE
