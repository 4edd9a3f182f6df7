// C := beta * C + alpha * op(A) * B for a general matrix in compressed rows that is not transposed.

#include "spblas/products.hpp"

namespace qel::spblas {
namespace {

template <RowOrder order, class T, class Int>
[[gnu::noinline]] void add_by_rows(Range rows, Range columns, const Csr<T, Int>& a, bool conjugated,
                                   T alpha, const T* b, int64_t ldb, T* c, int64_t ldc, T beta) {
  if constexpr (!Complex<T>)
    for_panels<false, 8>(rows, columns, b, ldb, c, ldc, [&]<int count>(Range some, auto x, auto y) {
      add_rows<order, count>(some, a, false, alpha, x, y, beta);
    });
  else if (columns.end == 1)
    add_rows<order, 1>(rows, a, conjugated, alpha, AdjacentColumns<T, const T>{b, ldb},
                       AdjacentColumns<T, T>{c, ldc}, beta);
  else
    add_complex_rows<order>(rows, columns, a, conjugated, alpha, b, ldb, c, ldc, beta);
}

// `given` counts columns of C where they are contiguous, and else rows.
template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(Variant v, Range given, const Int* m, const Int* n,
                                        const Int*, T alpha, const Csr<T, Int>& a, const T* b,
                                        int64_t ldb, T* c, int64_t ldc, T beta) {
  const bool conjugated = is_conjugated(v.op);
  b -= v.base * (by_columns ? 1 : ldb);
  if constexpr (by_columns)
    for_groups<true>(a, *m, given, [&](Range columns) {
      for_panels<true, 4>({0, *m}, columns, b, ldb, c, ldc,
                          [&]<int count>(Range rows, auto x, auto y) {
                            conjugated ? gather_rows<Complex<T>, count>(rows, a, alpha, x, y, beta)
                                       : gather_rows<false, count>(rows, a, alpha, x, y, beta);
                          });
    });
  else
    (is_special<T>(*n)
         ? add_by_rows<general_row_order<T, Int>(true), T, Int>
         : add_by_rows<general_row_order<T, Int>(false), T, Int>)(given, {0, *n}, a, conjugated,
                                                                  alpha, b, ldb, c, ldc, beta);
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, ng__, __VA_ARGS__)
#define CONJUGATED(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, sg__, __VA_ARGS__)
QEL_SPBLAS_SD(ALL)
QEL_SPBLAS_CZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
