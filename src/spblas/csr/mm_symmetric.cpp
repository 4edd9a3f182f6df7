// C := beta * C + alpha * op(A) * B for symmetric and Hermitian matrices in compressed rows, of
// which one triangle is stored.

#include "spblas/mirrored.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(Variant v, Range columns, const Int* m, const Int*,
                                        const Int*, T alpha, const Csr<T, Int>& a, const T* b,
                                        int64_t ldb, T* c, int64_t ldc, T beta) {
  const bool conjugated = v.op != Op::none;
  const bool mirror_conjugated = conjugated != (v.shape == Shape::hermitian);
  const MirroredTriangle mirror{v.upper, v.unit, conjugated, mirror_conjugated, !by_columns};
  scale_columns<by_columns>(*m, columns, beta, c, ldc);
  const auto multiply = [&]<bool value_leads>() {
    for_groups<by_columns>(a, *m, columns, [&](Range group) {
      for_panels<by_columns, by_columns || Complex<T> ? 4 : 8>(
          {0, *m}, group, b - v.base * (by_columns ? 1 : ldb), ldb,
          c - v.base * (by_columns ? 1 : ldc), ldc, [&]<int count>(Range rows, auto x, auto y) {
            mirror_triangle<value_leads, count>(rows, a, v.base, mirror, alpha, x, y);
          });
    });
  };
  if constexpr (by_columns || !Complex<T>)
    multiply.template operator()<std::same_as<Real<T>, double>>();
  else
    mirror_conjugated ? multiply.template operator()<true>()
                      : multiply.template operator()<false>();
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
