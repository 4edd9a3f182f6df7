// Products of real batches: multiply_batch in gemm.hpp hands runs of lanes to the `gemm` here,
// whose terms go through the tiles of tile.hpp.

#include "blas/compact/gemm.hpp"

#include "kernel_api/compact.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// t + x * (alpha * y), the product with alpha being rounded first.
template <class E>
struct OneTerm {
  E alpha;
  E operator()(E t, E x, E y) const { return fma(x, alpha * y, t); }
};
template <class E>
struct UnscaledTerm {
  E operator()(E t, E x, E y) const { return fma(x, y, t); }
};
// Eight terms summed apart: as four pairs, which double precision fuses. The last four may have
// alpha at the other factor.
template <class E>
struct EightTerms {
  static constexpr int terms = 8;
  E alpha, last_x, last_y;
  E operator()(E t, const View<E>& x, const View<E>& y) const {
    const auto pair = [&](int q) {
      const E last = (last_x * x(0, q + 4)) * (last_y * y(q + 4, 0));
      return add_product<std::same_as<RealIn<E>, double>>(last, x(0, q), alpha * y(q, 0));
    };
    return t + ((pair(0) + pair(2)) + (pair(1) + pair(3)));
  }
};

// Whole registers take one term after the other. Narrower ones sum the terms in eights, the rest
// backwards, and scale X in place of Y. With both factors transposed it is Y in the eights after
// all: for float in all terms, for double in the last four.
template <class E, class R>
void gemm(const Product<E>& p, R factor, Op op_x, Op op_y, const Multiple<E>& start) {
  const E alpha = splat<E>(factor), unit = one<E>();
  if constexpr (sizeof(E) == 32) {
    if (is_one(factor))
      p.add(UnscaledTerm<E>{}, start);
    else
      p.add(OneTerm<E>{alpha}, start);
  } else {
    const int64_t eights = p.k & -8, rest = p.k - eights;
    const bool both = is_transposed(op_x) && is_transposed(op_y);
    const Product<E> turned = p.turned();
    if (both && std::same_as<R, float>)
      p.with_terms(0, eights).add(EightTerms<E>{alpha, unit, alpha}, start);
    else
      turned.with_terms(0, eights).add(
          both ? EightTerms<E>{alpha, alpha, unit} : EightTerms<E>{alpha, unit, alpha}, start);
    if (rest) turned.backwards().with_terms(0, rest).add(OneTerm<E>{alpha});
  }
}

}  // namespace

QEL_FOR_SD(QEL_GEMM_COMPACT)
