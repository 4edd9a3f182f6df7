// C := beta * C + alpha * op(A)' * B for general and triangular matrices in compressed rows.
// Exports call multiply_columns(), and that scatter_rows() of products.hpp, panel by panel.

#include "spblas/products.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v, const DenseProduct<T, Int>& p) {
  scale_columns<by_columns>(*p.k, p.range, p.beta, p.c);
  const auto multiply = [&](auto shape) {
    for_all_panels<by_columns, by_columns || Complex<T> ? 4 : 8>(
        p.a, *p.m, p.range, p.b, p.c.counted_from(v.base, by_columns),
        [&](auto count, Range rows, auto x, auto y) {
          scatter_rows<count>(rows, p.a, shape, scatter_order<T, Int>(v), p.alpha, x, y);
        });
  };
  v.shape == Shape::general ? multiply(Everything{}) : multiply(OneTriangle{v.upper, v.unit});
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...)                                       \
  QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, tg__, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, tt, __VA_ARGS__)
#define CONJUGATED(...)                                \
  QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, cg__, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, ct, __VA_ARGS__)
QEL_SPBLAS_SD(ALL)
QEL_SPBLAS_CZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
