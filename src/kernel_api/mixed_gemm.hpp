/*
 * Declares complex matrix products that are built from real ones, with the helpers that separate
 * real and imaginary parts and join them again. For mixed products, getbufs hands out a work block
 * and its regions, copyc_fwd splits C, copyc_bwd writes the parts back, and freebufs takes the
 * block, not a region. The gemm3m copies also have an output for sums, which saves a fourth
 * product. For (1+2i)(3+4i) the three products are 1*3 = 3, 2*4 = 8 and (1+2)*(3+4) = 21, giving 3
 * - 8 = -5 and 21 - 3 - 8 = 10.
 */
#pragma once

// Products of a real and a complex matrix, complex products by three real ones, and the copies that
// split complex matrices into real ones for them.

#include "kernel_api/function.hpp"

// The work area of a mixed product: one block with four regions of fixed size, each on a page of
// its own.
#define QEL_MIXED(name, R, T)                                                                      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##name, const char* transa, const char* transb,         \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,        \
                      const R* a, const int64_t* lda, const T* b, const int64_t* ldb,              \
                      const T* beta, T* c, const int64_t* ldc)                                     \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name##_getbufs, const void*, const void*, const void*, \
                      void** block, void** region1, void** region2, void** region3,                \
                      void** region4)                                                              \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name##_freebufs, void* block)                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name##_copyc_fwd, const int64_t* m, const int64_t* n,  \
                      const T* c, const int64_t* ldc, R* re, R* im, const int64_t* ldo)            \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name##_copyc_bwd, const int64_t* m, const int64_t* n,  \
                      T* c, const int64_t* ldc, const R* re, const R* im, const int64_t* ldo)      \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name##_mscale, const int64_t* m, const int64_t* n,     \
                      const T* beta, T* c, const int64_t* ldc)
// The first letter of the name gives the real type of A, the second the complex type of B, C and
// the scalars. As A is real, the real and imaginary parts of the result need one real product
// each. A complex alpha would mix those parts, so it is best applied to B before the split: alpha
// = 2i and b = 3+4i give -8+6i, and a = 5 then yields -40 and 30 separately.
QEL_MIXED(scgemm, float, ComplexFloat)
QEL_MIXED(dzgemm, double, ComplexDouble)
#undef QEL_MIXED

// The parts of alpha * op(B), m by n.
QEL_KERNEL_FUNCTION(void, qel_blas_avx2_dzgemm_copyb, const char* transb, const int64_t* m,
                    const int64_t* n, const ComplexDouble* b, const int64_t* ldb, double* re,
                    double* im, const int64_t* ldo, const ComplexDouble* alpha)

// The copies take plain values.
#define QEL_COPY(name, T)                                                                       \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_##name, int64_t rows, int64_t cols, const T* source,  \
                      int64_t ld, int64_t row, int64_t col, qel::Real<T>* re, qel::Real<T>* im, \
                      qel::Real<T>* sum)
#define QEL_THREE_PRODUCTS(p, T)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm3m, const char* transa, const char* transb, \
                      const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha,     \
                      const T* a, const int64_t* lda, const T* b, const int64_t* ldb,           \
                      const T* beta, T* c, const int64_t* ldc)                                  \
  QEL_COPY(p##gemm3m_copyan, T)                                                                 \
  QEL_COPY(p##gemm3m_copyat, T)                                                                 \
  QEL_COPY(p##gemm3m_copyac, T)                                                                 \
  QEL_COPY(p##gemm3m_copybn, T)                                                                 \
  QEL_COPY(p##gemm3m_copybt, T)                                                                 \
  QEL_COPY(p##gemm3m_copybc, T)
QEL_FOR_CZ(QEL_THREE_PRODUCTS)
#undef QEL_COPY
#undef QEL_THREE_PRODUCTS
