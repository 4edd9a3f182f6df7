#pragma once

// Level 3 straight on the caller's arrays: no packing, no work memory, no threads. These serve
// problems too small to pack, and any problem when there is no memory to pack it into. All are
// instantiated for the precisions that their names suggest.

#include "base/options.hpp"
#include "base/storage.hpp"

namespace qel {

// C := alpha * op(A) * op(B) + beta * C. A zero alpha still multiplies.
template <class T>
void gemm_unpacked(Op opa, Op opb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// The same for m = k = 6 and untransposed real operands.
template <class T>
void gemm_six(int64_t n, T alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
              int64_t ldc);

// C := alpha * op(A) * op(B) + beta * C on one triangle of the n by n matrix C. SYRK is the case B
// = A, with none and transpose or transpose and none.
template <class T>
void gemmt_unpacked(Uplo uplo, Op opa, Op opb, int64_t n, int64_t k, T alpha, const T* a,
                    int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// C := alpha * A * B + beta * C or alpha * B * A + beta * C with a symmetric or Hermitian A, of
// which one triangle is read.
template <class T, bool hermitian>
void symm_unpacked(Side side, Uplo uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

// C := alpha * A * A^H + beta * C, or A^H * A for a transposed op, on one triangle of C.
template <class T>
void herk_unpacked(Uplo uplo, Op op, int64_t n, int64_t k, Real<T> alpha, const T* a, int64_t lda,
                   Real<T> beta, T* c, int64_t ldc);

// SYR2K and HER2K: C := alpha * A * B^T + alpha * B * A^T + beta * C, or A^T * B and B^T * A for a
// transposed op, on one triangle of C. In the Hermitian update the second alpha is conjugated too.
template <class T, bool hermitian>
void rank2k_unpacked(Uplo uplo, Op op, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                     const T* b, int64_t ldb, std::conditional_t<hermitian, Real<T>, T> beta, T* c,
                     int64_t ldc);

// Solves op(A) * X = alpha * B or X * op(A) = alpha * B; X replaces the m by n matrix B.
template <class T>
void trsm_unpacked(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                   const T* a, int64_t lda, T* b, int64_t ldb);

// Solves the rows of op(A) * X = B that are left when `solved` of m are done. There are several
// columns.
template <class T>
void trsm_last_rows(Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, int64_t solved, const T* a,
                    int64_t lda, T* b, int64_t ldb);

// B := alpha * op(A) * B or alpha * B * op(A). `Storage` is FullTriangle<const T>, or on the right
// side also PackedTriangle<const T>.
template <class T, class Storage>
void trmm_unpacked(Side side, Op op, Diag diag, int64_t m, int64_t n, T alpha, Storage a, T* b,
                   int64_t ldb);

}  // namespace qel
