#pragma once

// Batches of small matrices in compact storage: groups of 16, 32 or 64 bytes of lanes (formats 181,
// 182, 183), the same element of all matrices of a group side by side, complex elements as their
// real and then their imaginary lanes. Leading dimensions count such slots. The last group is a
// whole one, whatever the number of matrices: packing fills it up with identities.

#include "base/types.hpp"
#include "kernel_api/function.hpp"

// Layout 101 is row-major, 102 column-major; op 111 none, 112 transpose, 113 conjugate transpose;
// triangle 121 upper, 122 lower; diagonal 131 as stored, 132 ones; side 141 left, 142 right. For
// real elements 113 is 112. With any other operation or diagonal trsm only multiplies B by alpha.
#define QEL_COMPACT(p, T)                                                                        \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gepack_compact, int32_t layout, int64_t m,       \
                      int64_t n, const T* const* a, int64_t lda, qel::Real<T>* ap, int64_t ldap, \
                      int32_t format, int64_t matrices)                                          \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##geunpack_compact, int32_t layout, int64_t m,     \
                      int64_t n, T* const* a, int64_t lda, const qel::Real<T>* ap, int64_t ldap, \
                      int32_t format, int64_t matrices)                                          \
  /* These two compute whole groups only: round the number of matrices up for the last ones. */  \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##gemm_compact, int32_t layout, int32_t transa,    \
                      int32_t transb, int64_t m, int64_t n, int64_t k, T alpha,                  \
                      const qel::Real<T>* a, int64_t lda, const qel::Real<T>* b, int64_t ldb,    \
                      T beta, qel::Real<T>* c, int64_t ldc, int32_t format, int64_t matrices)    \
  QEL_KERNEL_FUNCTION(void, qel_blas_avx2_x##p##trsm_compact, int32_t layout, int32_t side,      \
                      int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n, T alpha, \
                      const qel::Real<T>* a, int64_t lda, qel::Real<T>* b, int64_t ldb,          \
                      int32_t format, int64_t matrices)
QEL_FOR_SDCZ(QEL_COMPACT)
#undef QEL_COMPACT
