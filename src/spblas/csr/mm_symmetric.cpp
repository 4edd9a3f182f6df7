// C := beta * C + alpha * op(A) * B for symmetric and Hermitian matrices in compressed rows, of
// which one triangle is stored. Exports call multiply_columns(), and that mirror_triangle() of
// mirrored.hpp, panel by panel.

#include "spblas/mirrored.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v, const DenseProduct<T, Int>& p) {
  StoredCsr<T, Int> a = p.a;
  a.conjugated = v.op != Op::none;  // the transpose of a Hermitian matrix, too
  const MirroredTriangle mirror{v.upper, v.unit, a.conjugated != (v.shape == Shape::hermitian),
                                !by_columns};
  scale_columns<by_columns>(*p.m, p.range, p.beta, p.c);
  const auto multiply = [&](auto value_leads) {
    for_all_panels<by_columns, by_columns || Complex<T> ? 4 : 8>(
        a, *p.m, p.range, p.b.counted_from(v.base, by_columns),
        p.c.counted_from(v.base, by_columns), [&](auto count, Range rows, auto x, auto y) {
          mirror_triangle<value_leads, count>(rows, a, mirror, p.alpha, x, y);
        });
  };
  if constexpr (by_columns || !Complex<T>)
    multiply(std::is_same<Real<T>, double>{});
  else
    mirror.conjugated ? multiply(std::true_type{}) : multiply(std::false_type{});
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...) QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, ns, __VA_ARGS__)
#define COMPLEX(...)                                          \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, cs, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, nh, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLE_LAYOUTS(QEL_CSR_MMOUT, th, __VA_ARGS__)
QEL_SPBLAS_SD(ALL)
QEL_SPBLAS_CZ(ALL)
QEL_SPBLAS_CZ(COMPLEX)
