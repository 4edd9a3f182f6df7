// C := beta * C + alpha * op(A)' * B for general and triangular matrices in compressed rows.

#include "spblas/products.hpp"

namespace qel::spblas {
namespace {

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(Variant v, Range columns, const Int* m, const Int*,
                                        const Int* k, T alpha, const Csr<T, Int>& a, const T* b,
                                        int64_t ldb, T* c, int64_t ldc, T beta) {
  scale_columns<by_columns>(*k, columns, beta, c, ldc);
  c -= v.base * (by_columns ? 1 : ldc);
  const auto multiply = [&](auto shape) {
    for_groups<by_columns>(a, *m, columns, [&](Range group) {
      for_panels<by_columns, by_columns || Complex<T> ? 4 : 8>(
          {0, *m}, group, b, ldb, c, ldc, [&]<int count>(Range rows, auto x, auto y) {
            scatter_rows<count>(rows, a, v.base, shape, is_conjugated(v.op), alpha, x, y,
                                scatter_order<T, Int>(v));
          });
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
