#pragma once

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

// C := alpha * op(A) * op(B) + beta * C with op(A) m by k and op(B) k by n. An op is none,
// transpose or conjugate_transpose. A and B have types of their own in mixed products.
template <class T, class A = T, class B = T, class C = T>
struct MatrixProduct {
  Op opa, opb;
  int64_t m, n, k;
  T alpha;
  const A* a;
  int64_t lda;
  const B* b;
  int64_t ldb;
  T beta;
  C* c;
  int64_t ldc;
};

// On the road that suits the sizes.
template <class T>
void gemm(const MatrixProduct<T>& x);

// The same on one triangle of a square C with its diagonal.
template <class T>
void gemmt(Uplo uplo, const MatrixProduct<T>& x);

}  // namespace qel
