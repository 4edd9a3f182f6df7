#pragma once

// What real and complex products of compact batches share, with the macro that exports them.

#include "blas/compact/tile.hpp"

namespace qel::compact {

enum Operation : int32_t { as_stored = 111, transposed = 112, conjugate_transposed = 113 };
inline bool is_transposed(int32_t op) { return op == transposed || op == conjugate_transposed; }

// C = alpha * op(A) * op(B) + beta * C for whole groups of the batch. `kernel` has the product of
// one run of lanes, column-major: kernel(groups, m, n, k, alpha, x, op_x, y, op_y, start, c).
template <class T, class Kernel>
void multiply_batch(int32_t layout, int32_t op_a, int32_t op_b, int64_t m, int64_t n, int64_t k,
                    T alpha, const Real<T>* a, int64_t lda, const Real<T>* b, int64_t ldb, T beta,
                    Real<T>* c, int64_t ldc, int32_t format, int64_t matrices,
                    const Kernel& kernel) {
  if (layout == row_major) {  // the same memory, column by column: the transposed problem
    std::swap(m, n), std::swap(a, b), std::swap(lda, ldb), std::swap(op_a, op_b);
  }
  if (m < 1 || n < 1 || (k < 1 && is_one(beta))) return;
  k = std::max<int64_t>(k, 0);
  const int64_t w = std::max<int64_t>(width<T>(format), 1);
  const bool turn_a = is_transposed(op_a), turn_b = is_transposed(op_b);
  const Batch<T> x = read_only<T>(a, lda, turn_a ? m : k, w),
                 y = read_only<T>(b, ldb, turn_b ? k : n, w);
  const Batch<T> result{c, ldc, n, w};
  const auto work = [&]<class E>(E, int64_t group, int64_t lane, int64_t groups) {
    const auto xs = x.template view<E>(group, lane), ys = y.template view<E>(group, lane);
    kernel(groups, m, n, k, alpha, turn_a ? xs.turned() : xs, op_a, turn_b ? ys.turned() : ys, op_b,
           Multiple<E>(beta), result.template view<E>(group, lane));
  };
  for_each_run<T>(w, matrices / w, x.bytes() + y.bytes() + result.bytes(), work);
}

}  // namespace qel::compact

// Exports the `gemm` of the file as such a kernel.
#define QEL_GEMM_COMPACT(p, T)                                                                   \
  QEL_EXPORT void qel_blas_avx2_x##p##gemm_compact(                                              \
      int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha,  \
      const Real<T>* a, int64_t lda, const Real<T>* b, int64_t ldb, T beta, Real<T>* c,          \
      int64_t ldc, int32_t format, int64_t matrices) {                                           \
    multiply_batch(layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, \
                   matrices, [](auto... arguments) { gemm(arguments...); });                     \
  }
