// Uses of a sparse matrix that gain nothing from a plan.

#include "core/sparse.hpp"

using namespace qel::sparse;

template <class Int>
static SparseStatus optimize(SparseMatrixHandle<Int>*, HintRecord*) {
  return SparseStatus::success;
}

// Products with a vector.
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, bsr_mv)
// Over-relaxation.
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_sorv)
