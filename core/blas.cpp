// The full BLAS of the core library: each routine goes to the kernel that does the work, and never
// to one that could hand the call back.

#include "core_api/blas.hpp"

#include "kernel_api/level1.hpp"
#include "kernel_api/level2.hpp"
#include "kernel_api/level3.hpp"

using namespace qel;

// The letter p is pasted into both names: with d, qel_blas_dgemm calls
// kernel::qel_blas_avx2_xdgemm. Arguments go on as the very pointers that the caller gave, with
// nothing read, checked or copied here, so whatever holds for sizes, steps and overlap is up to
// the kernel. This works because both sides use 64-bit integers and the same order of arguments. A
// parameter added or moved on one side has to follow on the other; two neighbours of the same
// type, such as m and n, could be exchanged without an error from the compiler.
#define GEMM_GEMV(p, T)                                                                          \
  QEL_EXPORT void qel_blas_##p##gemm(                                                            \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,              \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                             \
    kernel::qel_blas_avx2_x##p##gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c,    \
                                     ldc);                                                       \
  }                                                                                              \
  QEL_EXPORT void qel_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n,      \
                                     const T* alpha, const T* a, const int64_t* lda, const T* x, \
                                     const int64_t* incx, const T* beta, T* y,                   \
                                     const int64_t* incy) {                                      \
    kernel::qel_blas_avx2_x##p##gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);        \
  }
// Defines the pair for each of the four types. Further down, axpy, dot and dotu exist in two
// widths, and there the pointers cannot simply be passed on: the kernel reads 8 bytes where an
// lp64 caller may have only 4. So the values are copied into 64-bit locals, which live until the
// kernel returns, and their addresses are passed instead. The sign survives, so a step of -1 stays
// -1. The 64-bit forms share the macro and make the same copy. Real dot products come back as the
// return value, complex ones through the result pointer.
QEL_FOR_SDCZ(GEMM_GEMV)

#define GER(name, T)                                                                              \
  QEL_EXPORT void qel_blas_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                                  const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                                  const int64_t* lda) {                                           \
    kernel::qel_blas_avx2_x##name(m, n, alpha, x, incx, y, incy, a, lda);                         \
  }
GER(dger, double)
GER(cgerc, ComplexFloat)

// 32-bit sizes are widened on the way.
#define AXPY(name, p, T, Int)                                                           \
  QEL_EXPORT void name(const Int* n, const T* alpha, const T* x, const Int* incx, T* y, \
                       const Int* incy) {                                               \
    const int64_t size = *n, stepx = *incx, stepy = *incy;                              \
    kernel::qel_blas_avx2_x##p##axpy(&size, alpha, x, &stepx, y, &stepy);               \
  }
#define DOT(name, p, T, Int)                                                                  \
  QEL_EXPORT T name(const Int* n, const T* x, const Int* incx, const T* y, const Int* incy) { \
    const int64_t size = *n, stepx = *incx, stepy = *incy;                                    \
    return kernel::qel_blas_avx2_x##p##dot(&size, x, &stepx, y, &stepy);                      \
  }
#define DOTU(name, p, T, Int)                                                            \
  QEL_EXPORT void name(T* result, const Int* n, const T* x, const Int* incx, const T* y, \
                       const Int* incy) {                                                \
    const int64_t size = *n, stepx = *incx, stepy = *incy;                               \
    kernel::qel_blas_avx2_x##p##dotu(result, &size, x, &stepx, y, &stepy);               \
  }
#define BOTH_WIDTHS_AXPY(p, T) \
  AXPY(qel_blas_##p##axpy, p, T, int64_t) AXPY(qel_blas_lp64_##p##axpy, p, T, int32_t)
#define BOTH_WIDTHS_DOT(p, T) \
  DOT(qel_blas_##p##dot, p, T, int64_t) DOT(qel_blas_lp64_##p##dot, p, T, int32_t)
#define BOTH_WIDTHS_DOTU(p, T) \
  DOTU(qel_blas_##p##dotu, p, T, int64_t) DOTU(qel_blas_lp64_##p##dotu, p, T, int32_t)
QEL_FOR_SDCZ(BOTH_WIDTHS_AXPY)
QEL_FOR_SD(BOTH_WIDTHS_DOT)
QEL_FOR_CZ(BOTH_WIDTHS_DOTU)
