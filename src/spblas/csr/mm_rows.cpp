// C := beta * C + alpha * op(A) * B for a general matrix in compressed rows that is not transposed.
//
// Exports call multiply_columns(): by columns it takes gather_rows(), by rows add_rows() or, for
// complex matrices, add_complex_rows(), all of products.hpp.

#include "spblas/products.hpp"

namespace qel::spblas {
namespace {

template <RowOrder order, class T, class Int>
[[gnu::noinline]] void add_by_rows(Range rows, Range columns, const StoredCsr<T, Int>& a, T alpha,
                                   Operand<const T> b, Operand<T> c, T beta) {
  if constexpr (!Complex<T>)
    for_panels<false, 8>(rows, columns, b, c, [&](auto count, Range some, auto x, auto y) {
      add_rows<order, count>(some, a, alpha, x, y, beta);
    });
  else if (columns.end == 1)
    add_rows<order, 1>(rows, a, alpha, AdjacentColumns<T, const T>{b.first, b.ld},
                       AdjacentColumns<T, T>{c.first, c.ld}, beta);
  else
    add_complex_rows<order>(rows, columns, a, alpha, b, c, beta);
}

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v, const DenseProduct<T, Int>& p) {
  const Operand<const T> b = p.b.counted_from(v.base, by_columns);
  if constexpr (by_columns)
    for_all_panels<true, 4>(
        p.a, *p.m, p.range, b, p.c, [&](auto count, Range rows, auto x, auto y) {
          p.a.conjugated ? gather_rows<Complex<T>, count>(rows, p.a, p.alpha, x, y, p.beta)
                         : gather_rows<false, count>(rows, p.a, p.alpha, x, y, p.beta);
        });
  else
    (is_special<T>(*p.n)
         ? add_by_rows<general_row_order<T, Int>(true), T, Int>
         : add_by_rows<general_row_order<T, Int>(false), T, Int>)(p.range, {0, *p.n}, p.a, p.alpha,
                                                                  b, p.c, p.beta);
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, ng__, __VA_ARGS__)
#define CONJUGATED(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, sg__, __VA_ARGS__)
QEL_SPBLAS_SD(ALL)
QEL_SPBLAS_CZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
