#pragma once

// What the core library prepares for the hints of a handle. A routine may leave the hint without a
// plan; failures leave it so too.

#include "core_api/function.hpp"
#include "kernel_api/sparse.hpp"

namespace qel::sparse {
struct HintRecord;
}

// M(format, task, ...) for each of them.
#define QEL_SPARSE_OPTIMIZE(M, ...)                                                         \
  M(csr, mv, __VA_ARGS__)                                                                   \
  M(csr, dotmv, __VA_ARGS__) M(csr, mm, __VA_ARGS__) M(csr, trsv, __VA_ARGS__)              \
      M(csr, symgs, __VA_ARGS__) M(csr, lu_smoother, __VA_ARGS__) M(csr, sorv, __VA_ARGS__) \
          M(bsr, mv, __VA_ARGS__) M(bsr, mm, __VA_ARGS__) M(bsr, trsv, __VA_ARGS__)         \
              M(bsr, trsm, __VA_ARGS__) M(bsr, lu_smoother, __VA_ARGS__)

#define OPTIMIZE(format, task, w, Int)                                                      \
  QEL_CORE_FUNCTION(qel::sparse::SparseStatus, qel_sparse_optimize_##format##_##task##_##w, \
                    qel::sparse::SparseMatrixHandle<Int>* a, qel::sparse::HintRecord* hint)
QEL_SPARSE_OPTIMIZE(OPTIMIZE, i4, int32_t)
QEL_SPARSE_OPTIMIZE(OPTIMIZE, i8, int64_t)
#undef OPTIMIZE
