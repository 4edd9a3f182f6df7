// C := beta * C + alpha * op(A) * B for triangular and anti-symmetric matrices in compressed rows.
// The latter are a strict triangle less its transpose.

#include "spblas/mirrored.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(Variant v, Range columns, const Int* m, const Int*,
                                        const Int*, T alpha, const Csr<T, Int>& a, const T* b,
                                        int64_t ldb, T* c, int64_t ldc, T beta) {
  const Range rows{0, *m};
  const bool anti = v.shape == Shape::antisymmetric, conjugated = v.op != Op::none;
  const OneTriangle triangle{v.upper, v.unit || anti};
  const T* const x = b - v.base * (by_columns ? 1 : ldb);
  const auto add = [&]<SumPlan order>() {
    for_groups<by_columns>(a, *m, columns, [&](Range group) {
      for_panels<by_columns, Complex<T> || by_columns ? 4 : 8>(
          rows, group, x, ldb, c, ldc, [&]<int count>(Range some, auto from, auto to) {
            add_triangle<order, count>(some, a, v.base, triangle, v.unit, conjugated, alpha, from,
                                       to, beta);
          });
    });
  };
  constexpr auto order = row_order<T, Int>;
  if (v.base == 0)
    conjugated ? add.template operator()<order(by_columns, 0, true)>()
               : add.template operator()<order(by_columns, 0, false)>();
  else
    conjugated ? add.template operator()<order(by_columns, 1, true)>()
               : add.template operator()<order(by_columns, 1, false)>();
  if (!anti) return;
  c -= v.base * (by_columns ? 1 : ldc);
  for_groups<by_columns>(a, *m, columns, [&](Range group) {
    for_panels<by_columns, 8>(
        rows, group, x, ldb, c, ldc, [&]<int count>(Range some, auto from, auto to) {
          subtract_transpose<count>(some, a, v.base, triangle, conjugated, alpha, from, to);
        });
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
