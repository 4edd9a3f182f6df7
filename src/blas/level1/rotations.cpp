// Plane rotations: rotg() and rotmg() set them up, rot() and rotm() apply them through map().

#include "blas/level1/rotation.hpp"

// T is the type of the elements and S that of s, while c is real in each variant. c and s are
// handed on by value, so they are read once before the first element changes. A count of zero or
// less leaves both vectors untouched.
#define ROT(p, T, S)                                                                         \
  QEL_EXPORT void qel_blas_avx2_x##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                          const int64_t* incy, const qel::Real<T>* c,        \
                                          const S* s) {                                      \
    if (*n > 0) qel::rot(*n, x, *incx, y, *incy, *c, *s);                                    \
  }
// The type of s picks the overload of rot(). The variants cs and zd have a real s, which turns
// real and imaginary parts alike, so adjacent vectors run as reals of twice the length. The
// variants c and z have a complex s, which enters the new y conjugated. With c = 0 and s = 1, the
// pair x = 2, y = 3 becomes 3 and -2.
ROT(s, float, float)
ROT(d, double, double)
ROT(cs, ComplexFloat, float)
ROT(zd, ComplexDouble, double)
ROT(c, ComplexFloat, ComplexFloat)
ROT(z, ComplexDouble, ComplexDouble)

#define ROTG(p, T)                                                             \
  QEL_EXPORT void qel_blas_avx2_##p##rotg(T* a, T* b, qel::Real<T>* c, T* s) { \
    qel::rotg(*a, *b, *c, *s);                                                 \
  }
QEL_FOR_SDCZ(ROTG)

#define MODIFIED_ROTATION(p, T)                                                               \
  QEL_EXPORT void qel_blas_avx2_x##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                           const int64_t* incy,                               \
                                           const qel::ModifiedRotation<T>* param) {           \
    if (*n > 0 && param->flag != -2) qel::rotm(*n, x, *incx, y, *incy, *param);               \
  }                                                                                           \
  QEL_EXPORT void qel_blas_avx2_##p##rotmg(T* d1, T* d2, T* x1, const T* y1,                  \
                                           qel::ModifiedRotation<T>* param) {                 \
    qel::rotmg(*d1, *d2, *x1, *y1, *param);                                                   \
  }
QEL_FOR_SD(MODIFIED_ROTATION)
