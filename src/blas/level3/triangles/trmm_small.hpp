#pragma once

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

// B := alpha * op(A) * B or alpha * B * op(A) for real triangles of order 1 to 10, which stay in
// registers and the first cache. Other orders leave B as it is.
template <class T>
void trmm_small(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
                int64_t lda, T* b, int64_t ldb);

}  // namespace qel
