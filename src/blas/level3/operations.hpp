#pragma once

// The level-3 operations beside GEMM, each on the road that suits its sizes.

#include "base/storage.hpp"
#include "blas/level3/gemm.hpp"

namespace qel {

// C := alpha * A * B + beta * C or alpha * B * A + beta * C with a symmetric or Hermitian A, of
// which one triangle is read. B and C are m by n.
template <class T>
struct SymmetricProduct {
  Side side;
  Uplo uplo;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;
};
template <class T, bool hermitian>
void symm(const SymmetricProduct<T>& x);

// A rank-k update is a product of which one triangle counts: A * A^T, or A^T * A for `transposed`.
// The Hermitian one conjugates, and its scalars are real.
template <class T, bool hermitian>
using ScalarOf = std::conditional_t<hermitian, Real<T>, T>;
template <bool hermitian, class T>
constexpr ScalarOf<T, hermitian> scalar_of(T x) {
  if constexpr (hermitian)
    return x.re;
  else
    return x;
}
template <bool hermitian>
constexpr Op left_op(bool transposed) {
  return !transposed ? Op::none : hermitian ? Op::conjugate_transpose : Op::transpose;
}
template <bool hermitian>
constexpr Op right_op(bool transposed) {
  return left_op<hermitian>(!transposed);
}

// SYRK and HERK: B is A.
template <class T, bool hermitian>
void syrk(Uplo uplo, const MatrixProduct<T>& x);

// SYR2K and HER2K: C also gains the mirrored product, alpha * B * A^T or conj(alpha) * B * A^H.
template <class T, bool hermitian>
void syr2k(Uplo uplo, const MatrixProduct<T>& x);

// B := alpha * op(A) * B or alpha * B * op(A) with a triangular A, or the solution X of
// op(A) * X = alpha * B or X * op(A) = alpha * B. B is m by n, and a.n the order of A.
template <class T, class Storage = FullTriangle<const T>>
struct TriangularCall {
  Side side;
  Op op;
  Diag diag;
  int64_t m, n;
  T alpha;
  Storage a;
  T* b;
  int64_t ldb;
};
template <class T>
void trmm(const TriangularCall<T>& x);
template <class T>
void trsm(const TriangularCall<T>& x);

}  // namespace qel
