/*
 * Works out a GEMM or GEMMT record by definition, one sum over the depth for each element of C,
 * without packing or allocating, so gemmt() can still finish when update_triangle() reports
 * failure.
 */
#include "blas/level3/fallback.hpp"

#include "base/complex.hpp"

namespace qel {
namespace {

template <class T>
T element(const GemmMatDesc* x, int64_t i, int64_t j) {
  // The indices are those of op(X), so addr must account for transposition; only conjugation is
  // left to do here.
  const T value = *static_cast<T*>(x->addr(i, j, x));
  return x->flags & GemmMatDesc::conjugate_transposed ? conj(value) : value;
}

}  // namespace

template <class T>
int32_t fallback(const GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                 const GemmMatDesc* c) {
  const bool triangle = op->op == Operation::gemmt;
  for (int64_t j = 0; j < c->cols; ++j)
    for (int64_t i = 0; i < c->rows; ++i) {
      // A nonzero uplo means lower: column 2 then skips rows 0 and 1.
      if (triangle && (op->uplo ? i < j : i > j)) continue;
      T sum{};
      for (int64_t p = 0; p < a->cols; ++p)
        sum = add_product<true>(sum, element<T>(a, i, p), element<T>(b, p, j));
      T& out = *static_cast<T*>(c->addr(i, j, c));
      const T product = mul(op->alpha, sum);
      // With beta zero, C is never read, so a NaN in it can't survive.
      out = is_zero(op->beta) ? product : mul(op->beta, out) + product;
    }
  return 0;
}

#define FALLBACK(p, T)                                                                    \
  template int32_t fallback(const GemmOpDesc<T>*, const GemmMatDesc*, const GemmMatDesc*, \
                            const GemmMatDesc*);
QEL_FOR_SDCZ(FALLBACK)

}  // namespace qel
