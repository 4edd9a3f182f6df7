#pragma once

// Small products on the blocked road. Their packed factors fit on the stack, so they need neither
// the records of a call nor memory. The results are those of the blocked road. Each returns false,
// with nothing done, when the sizes are too large.

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

template <class T>
bool gemm_in_one_block(Op opa, Op opb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                       int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// On one triangle of C; a Hermitian C gets a real diagonal.
template <class T>
bool gemmt_in_one_block(Uplo uplo, bool hermitian, Op opa, Op opb, int64_t n, int64_t k, T alpha,
                        const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
                        int64_t ldc);

template <class T, bool hermitian>
bool symm_in_one_block(Side side, Uplo uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                       const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// TRMM, or TRSM if it solves.
template <class T, bool solve>
bool triangular_in_one_block(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                             const T* a, int64_t lda, T* b, int64_t ldb);

}  // namespace qel
