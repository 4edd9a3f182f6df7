// Uses of a sparse matrix that gain nothing from a plan.

#include "core_api/sparse.hpp"

using namespace qel::sparse;

#define NO_PLAN(w, Int, routine)                                                        \
  QEL_EXPORT SparseStatus qel_sparse_optimize_##routine##_##w(SparseMatrixHandle<Int>*, \
                                                              HintRecord*) {            \
    return SparseStatus::success;                                                       \
  }

// Products with a vector.
QEL_SPARSE_WIDTHS(NO_PLAN, bsr_mv)
// Products with a dense matrix.
QEL_SPARSE_WIDTHS(NO_PLAN, csr_mm)
QEL_SPARSE_WIDTHS(NO_PLAN, bsr_mm)
// Over-relaxation.
QEL_SPARSE_WIDTHS(NO_PLAN, csr_sorv)
