#pragma once

// Small products on the blocked road. Their packed factors fit on the stack, so they need neither
// the records of a call nor memory. The results are those of the blocked road. Each returns false,
// with nothing done, when the sizes are too large.

#include "blas/level3/operations.hpp"

namespace qel {

template <class T>
bool gemm_in_one_block(const MatrixProduct<T>& x);

// On one triangle of C; a Hermitian C gets a real diagonal.
template <class T>
bool gemmt_in_one_block(Uplo uplo, bool hermitian, const MatrixProduct<T>& x);

template <class T, bool hermitian>
bool symm_in_one_block(const SymmetricProduct<T>& x);

// TRMM, or TRSM if it solves.
template <class T, bool solve>
bool triangular_in_one_block(const TriangularCall<T>& x);

}  // namespace qel
