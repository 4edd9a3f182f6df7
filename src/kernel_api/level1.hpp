/*
 * Declares the vector kernels of the library, from scaled sums and dot products to plane rotations
 * and the routines that gather, scatter and combine compressed vectors. A block defines a macro
 * that takes a name prefix and an element type, expands it for the types that have the routine,
 * and undefines it again. Real results and index results come back by value, while complex dot
 * products are written through a leading result pointer. The rotation kernels pair up: the rotg
 * and rotmg forms write the coefficients through pointers, and the rot and rotm forms read them
 * through const pointers and change both vectors in place.
 */
#pragma once

// Vectors, full and compressed ones, and plane rotations. Everything goes by address.

#include "kernel_api/function.hpp"

namespace qel {

// A modified rotation H = [h11 h12; h21 h22]. The flag says which entries count: -2 none, H is the
// identity; -1 all; 0 those beside a diagonal of ones; 1 those beside h12 = 1 and h21 = -1.
template <class T>
struct ModifiedRotation {
  // The four entries run down the columns of H, so h21 comes before h12; swapping these two
  // members would still compile and pass the size check below, but would transpose H. The flag has
  // type T and holds its code as a floating-point number. With flag 0, h21 = 0.5 and h12 = -0.5, H
  // is [1 -0.5; 0.5 1], and the pair x = 2, y = 4 becomes 0 and 5. With flag 1, h11 = 0.5 and h22
  // = 2, H is [0.5 1; -1 2], and the same pair becomes 5 and 6.
  T flag, h11, h21, h12, h22;
};
// Five members of 4 bytes make 20, and five of 8 bytes make 40, so there is no padding and the
// struct has the size of the five-element parameter array that BLAS uses for modified rotations. A
// member added here, or one of another type, would break that match for rotm and rotmg, which take
// the struct by address. The check covers the size alone; the order of the members has to be kept
// by hand.
static_assert(sizeof(ModifiedRotation<float>) == 20 && sizeof(ModifiedRotation<double>) == 40);

}  // namespace qel

// ---- one or two vectors, any increments ----

// amax and amin count from 1; they answer 0 to increments below 1.
#define QEL_VECTORS(p, T)                                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##axpy, const int64_t* n, const T* alpha,            \
                      const T* x, const int64_t* incx, T* y, const int64_t* incy)                  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##axpby, const int64_t* n, const T* alpha,           \
                      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy)   \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##copy, const int64_t* n, const T* x,                \
                      const int64_t* incx, T* y, const int64_t* incy)                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##swap, const int64_t* n, T* x, const int64_t* incx, \
                      T* y, const int64_t* incy)                                                   \
  QEL_KERNEL_FUNCTION(int64_t, qel_blas_avx2_xi##p##amax, const int64_t* n, const T* x,            \
                      const int64_t* incx)                                                         \
  QEL_KERNEL_FUNCTION(int64_t, qel_blas_avx2_xi##p##amin, const int64_t* n, const T* x,            \
                      const int64_t* incx)
// Six declarations for each of four element types make 24 functions. The prefix is pasted into the
// middle of the name, as in qel_blas_avx2_xsaxpy, and after the extra i in qel_blas_avx2_xisamax.
// No semicolon stands between the declarations, so QEL_KERNEL_FUNCTION has to end its own. amax
// and amin return a position as int64_t, not the element found, and the position counts elements
// rather than steps in memory: position 3 with an increment of 2 is at x[(3 - 1) * 2] = x[4].
QEL_FOR_SDCZ(QEL_VECTORS)
#undef QEL_VECTORS

#define QEL_SCAL(p, Factor, T)                                                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##scal, const int64_t* n, const Factor* alpha, T* x, \
                      const int64_t* incx)
QEL_SCAL(s, float, float)
QEL_SCAL(d, double, double)
QEL_SCAL(c, ComplexFloat, ComplexFloat)
QEL_SCAL(z, ComplexDouble, ComplexDouble)
QEL_SCAL(cs, float, ComplexFloat)
QEL_SCAL(zd, double, ComplexDouble)
#undef QEL_SCAL

#define QEL_DOT(p, R, T)                                                        \
  QEL_KERNEL_FUNCTION(R, qel_blas_avx2_x##p##dot, const int64_t* n, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy)
QEL_DOT(s, float, float)
QEL_DOT(d, double, double)
QEL_DOT(ds, double, float)
#undef QEL_DOT
QEL_KERNEL_FUNCTION(float, qel_blas_avx2_xsdsdot, const int64_t* n, const float* sb, const float* x,
                    const int64_t* incx, const float* y, const int64_t* incy)

#define QEL_COMPLEX_DOTS(p, T)                                                                 \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##dotc, T* result, const int64_t* n, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy)                    \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##dotu, T* result, const int64_t* n, const T* x, \
                      const int64_t* incx, const T* y, const int64_t* incy)
QEL_FOR_CZ(QEL_COMPLEX_DOTS)
#undef QEL_COMPLEX_DOTS

#define QEL_NORMS(p, T)                                                                     \
  QEL_KERNEL_FUNCTION(qel::Real<T>, qel_blas_avx2_x##p##asum, const int64_t* n, const T* x, \
                      const int64_t* incx)                                                  \
  QEL_KERNEL_FUNCTION(qel::Real<T>, qel_blas_avx2_x##p##nrm2, const int64_t* n, const T* x, \
                      const int64_t* incx)
QEL_FOR_SD(QEL_NORMS)
QEL_NORMS(sc, ComplexFloat)
QEL_NORMS(dz, ComplexDouble)
#undef QEL_NORMS

// ---- rotations ----

#define QEL_ROT(p, T, S)                                                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##rot, const int64_t* n, T* x, const int64_t* incx, \
                      T* y, const int64_t* incy, const qel::Real<T>* c, const S* s)
QEL_ROT(s, float, float)
QEL_ROT(d, double, double)
QEL_ROT(cs, ComplexFloat, float)
QEL_ROT(zd, ComplexDouble, double)
QEL_ROT(c, ComplexFloat, ComplexFloat)
QEL_ROT(z, ComplexDouble, ComplexDouble)
#undef QEL_ROT

#define QEL_ROTG(p, T) \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##rotg, T* a, T* b, qel::Real<T>* c, T* s)
QEL_FOR_SDCZ(QEL_ROTG)
#undef QEL_ROTG

#define QEL_MODIFIED_ROTATION(p, T)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##rotm, const int64_t* n, T* x, const int64_t* incx, \
                      T* y, const int64_t* incy, const qel::ModifiedRotation<T>* param)            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##rotmg, T* d1, T* d2, T* x1, const T* y1,            \
                      qel::ModifiedRotation<T>* param)
QEL_FOR_SD(QEL_MODIFIED_ROTATION)
#undef QEL_MODIFIED_ROTATION

QEL_KERNEL_FUNCTION(float, qel_blas_avx2_scabs1, const ComplexFloat* z)
QEL_KERNEL_FUNCTION(double, qel_blas_avx2_dcabs1, const ComplexDouble* z)

// ---- a compressed vector x beside a full vector y; the indices count from 1 ----

#define QEL_COMPRESSED(p, T)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##axpyi, const int64_t* nz, const T* alpha,  \
                      const T* x, const int64_t* indx, T* y)                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gthr, const int64_t* nz, const T* y, T* x, \
                      const int64_t* indx)                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##gthrz, const int64_t* nz, T* y, T* x,      \
                      const int64_t* indx)                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##sctr, const int64_t* nz, const T* x,       \
                      const int64_t* indx, T* y)
QEL_FOR_SDCZ(QEL_COMPRESSED)
#undef QEL_COMPRESSED

#define QEL_REAL_COMPRESSED(p, T)                                                                  \
  QEL_KERNEL_FUNCTION(T, qel_blas_avx2_##p##doti, const int64_t* nz, const T* x,                   \
                      const int64_t* indx, const T* y)                                             \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##roti, const int64_t* nz, T* x, const int64_t* indx, \
                      T* y, const T* c, const T* s)
QEL_FOR_SD(QEL_REAL_COMPRESSED)
#undef QEL_REAL_COMPRESSED

#define QEL_COMPLEX_COMPRESSED(p, T)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##dotci, T* result, const int64_t* nz, const T* x, \
                      const int64_t* indx, const T* y)                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##p##dotui, T* result, const int64_t* nz, const T* x, \
                      const int64_t* indx, const T* y)
QEL_FOR_CZ(QEL_COMPLEX_COMPRESSED)
#undef QEL_COMPLEX_COMPRESSED
