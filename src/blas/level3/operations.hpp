#pragma once

// The level-3 operations beside GEMM, each on the road that suits its sizes.

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

template <class T, bool hermitian>
using ScalarOf = std::conditional_t<hermitian, Real<T>, T>;

// C := alpha * A * B + beta * C or alpha * B * A + beta * C with a symmetric or Hermitian A, of
// which one triangle is read. B and C are m by n.
template <class T, bool hermitian>
void symm(Side side, Uplo uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
          int64_t ldb, T beta, T* c, int64_t ldc);

// One triangle of the n by n matrix C := alpha * A * A^T + beta * C, or A^T * A for `transposed`.
// The Hermitian update, HERK, conjugates.
template <class T, bool hermitian>
void syrk(Uplo uplo, bool transposed, int64_t n, int64_t k, ScalarOf<T, hermitian> alpha,
          const T* a, int64_t lda, ScalarOf<T, hermitian> beta, T* c, int64_t ldc);

// The same for alpha * (A * B^T + B * A^T) or, in HER2K, alpha * A * B^H + conj(alpha) * B * A^H.
template <class T, bool hermitian>
void syr2k(Uplo uplo, bool transposed, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
           const T* b, int64_t ldb, ScalarOf<T, hermitian> beta, T* c, int64_t ldc);

// B := alpha * op(A) * B or alpha * B * op(A) with a triangular A; B is m by n.
template <class T>
void trmm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
          int64_t lda, T* b, int64_t ldb);

// Solves op(A) * X = alpha * B or X * op(A) = alpha * B; X replaces B.
template <class T>
void trsm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
          int64_t lda, T* b, int64_t ldb);

}  // namespace qel
