#pragma once

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

// Solves op(A) * X = alpha * B or X * op(A) = alpha * B; X replaces the m by n matrix B. The
// triangle is cut into blocks: small ones are solved in registers, the rest of the work is GEMM.
template <class T>
void trsm_recursive(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                    const T* a, int64_t lda, T* b, int64_t ldb);

}  // namespace qel
