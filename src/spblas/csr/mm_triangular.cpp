// C := beta * C + alpha * op(A) * B for triangular and anti-symmetric matrices in compressed rows.
// The latter are a strict triangle less its transpose. Exports call multiply_columns(), and that
// add_triangle() and subtract_transpose() of mirrored.hpp, panel by panel.

#include "spblas/mirrored.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v, const DenseProduct<T, Int>& p) {
  const bool anti = v.shape == Shape::antisymmetric;
  const SummedTriangle triangle{{v.upper, v.unit || anti}, v.unit};
  const Operand<const T> b = p.b.counted_from(v.base, by_columns);
  const auto add = [&](auto order) {
    for_all_panels<by_columns, Complex<T> || by_columns ? 4 : 8>(
        p.a, *p.m, p.range, b, p.c, [&](auto count, Range rows, auto x, auto y) {
          add_triangle<decltype(order)::value, count>(rows, p.a, triangle, p.alpha, x, y, p.beta);
        });
  };
  constexpr auto order = row_order<T, Int>;
  if (v.base == 0)
    p.a.conjugated ? add(Constant<order(by_columns, 0, true)>{})
                   : add(Constant<order(by_columns, 0, false)>{});
  else
    p.a.conjugated ? add(Constant<order(by_columns, 1, true)>{})
                   : add(Constant<order(by_columns, 1, false)>{});
  if (!anti) return;
  for_all_panels<by_columns, 8>(p.a, *p.m, p.range, b, p.c.counted_from(v.base, by_columns),
                                [&](auto count, Range rows, auto x, auto y) {
                                  subtract_transpose<count>(rows, p.a, triangle.entries, p.alpha, x,
                                                            y);
                                });
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...)                                              \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, nt, __VA_ARGS__) \
  QEL_SPBLAS_STRICT_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, na, __VA_ARGS__)
#define CONJUGATED(...)                                       \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, st, __VA_ARGS__) \
  QEL_SPBLAS_STRICT_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, ca, __VA_ARGS__)
QEL_SPBLAS_SD(ALL)
QEL_SPBLAS_CZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
