#pragma once

// What real and complex products of compact batches share, with the macro that exports them.

#include "blas/compact/options.hpp"
#include "blas/compact/tile.hpp"

namespace qel::compact {

// C += X * Y in each of some groups.
template <class E>
struct Product {
  int64_t groups, m, n, k;
  View<E> c, x, y;

  template <class Step, class Start = AsStored>
  void add(const Step& step, const Start& start = {}) const {
    multiply(groups, m, n, k, c, x, y, step, start);
  }

  // The same elements as those of the transposed product.
  Product turned() const { return {groups, n, m, k, c.turned(), y.turned(), x.turned()}; }
  // The same terms, the last one first; or some of them.
  Product backwards() const { return {groups, m, n, k, c, x.cols_back(k), y.rows_back(k)}; }
  Product with_terms(int64_t first, int64_t count) const {
    return {groups, m, n, count, c, x.from(0, first), y.from(first, 0)};
  }
};

// C = alpha * op(A) * op(B) + beta * C for whole groups of the batch. `kernel` has the product of
// one run of lanes, column-major: kernel(product, alpha, op_x, op_y, start).
template <class T, class Kernel>
void multiply_batch(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k,
                    T alpha, const Real<T>* a, int64_t lda, const Real<T>* b, int64_t ldb, T beta,
                    Real<T>* c, int64_t ldc, int32_t format, int64_t matrices,
                    const Kernel& kernel) {
  Op op_a = decode_op(transa).value_or(Op::none), op_b = decode_op(transb).value_or(Op::none);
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
    kernel(Product<E>{groups, m, n, k, result.template view<E>(group, lane),
                      turn_a ? xs.turned() : xs, turn_b ? ys.turned() : ys},
           alpha, op_a, op_b, Multiple<E>(beta));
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
