#pragma once

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

// C := alpha * op(A) * op(B) + beta * C with op(A) m by k and op(B) k by n, on the road that suits
// the sizes. An op is none, transpose or conjugate_transpose.
template <class T>
void gemm(Op opa, Op opb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
          const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// The same on one triangle of the n by n matrix C with its diagonal.
template <class T>
void gemmt(Uplo uplo, Op opa, Op opb, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
           const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

}  // namespace qel
