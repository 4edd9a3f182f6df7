#pragma once

// Level 3 straight on the caller's arrays: no packing, no work memory, no threads. These serve
// problems too small to pack, and any problem when there is no memory to pack it into. All are
// instantiated for the precisions that their names suggest.

#include "blas/level3/operations.hpp"

namespace qel {

// A zero alpha still multiplies.
template <class T>
void gemm_unpacked(const MatrixProduct<T>& x);

// The same for m = k = 6 and untransposed real operands.
template <class T>
void gemm_six(const MatrixProduct<T>& x);

// On one triangle of a square C. SYRK is the case B = A, with none and transpose or transpose and
// none.
template <class T>
void gemmt_unpacked(Uplo uplo, const MatrixProduct<T>& x);

template <class T, bool hermitian>
void symm_unpacked(const SymmetricProduct<T>& x);

template <class T>
void herk_unpacked(Uplo uplo, const MatrixProduct<T>& x);

// SYR2K and HER2K.
template <class T, bool hermitian>
void rank2k_unpacked(Uplo uplo, const MatrixProduct<T>& x);

template <class T>
void trsm_unpacked(const TriangularCall<T>& x);

// Solves the rows of op(A) * X = B that are left when `solved` of m are done. There are several
// columns.
template <class T>
void trsm_last_rows(const TriangularCall<T>& x, int64_t solved);

// On the right side also for a PackedTriangle<const T>.
template <class T, class Storage>
void trmm_unpacked(const TriangularCall<T, Storage>& x);

}  // namespace qel
