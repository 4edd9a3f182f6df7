// C := beta * C + alpha * op(A)' * B for general and triangular matrices in compressed rows.
// Exports call multiply_columns(), and that scatter_rows(), panel by panel.

#include "spblas/products.hpp"

namespace qel::spblas {

// y(column) += value * factor for the entries that count. Of complex factors `factor` leads in
// single precision and the value in double, or else the other one.
template <int count, bool other_leads = false, class T, class Int, class Y, class Counted>
inline void add_multiples(const Row<T, Int>& row, bool conjugated,
                          const typename Y::Part (&factor)[count], Y y, const Counted& counted) {
  using Part = typename Y::Part;
  for_counted(row, conjugated, counted, [&](Int column, T value) {
    const Part element = splat<Part>(value);
    EACH(p, count) {
      const auto target = y.at(column, p);
      const Part old = load<Part>(target);
      store(target, other_leads ? add_scaled(old, factor[p], element)
                                : add_scaled(old, element, factor[p]));
    }
  });
}

// y += alpha * op(A)' * x
template <int count, class T, class Int, class X, class Y, class Shape>
[[gnu::noinline]] void scatter_rows(Range rows, const StoredCsr<T, Int>& a, Shape shape,
                                    ScatterOrder order, T alpha, X x, Y y) {
  using Part = typename X::Part;
  const int base = a.base;
  const bool conjugated = a.conjugated;
  constexpr bool in_steps = std::same_as<T, ComplexFloat> && std::same_as<Shape, OneTriangle>;
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Int own = r + base;
    const auto counted = shape(own);
    Row<T, Int> row = a[r];
    if (row.count <= 0 && !shape.unit) continue;  // so that nothing is read of x
    Part factor[count];
    EACH(p, count) factor[p] = scaled(load<Part>(x.at(r, p)), splat<Part>(alpha));
    if constexpr (in_steps) {
      const int64_t left = row.count > 0 ? row.count & (order.step - 1) : 0;
      row.count -= left;
      add_multiples<count>(row, conjugated, factor, y, counted);
      row = {row.value + row.count, row.column + row.count, left};
    }
    add_multiples<count, in_steps>(row, conjugated, factor, y, counted);
    if (shape.unit)
      EACH(p, count) {
        const Part old = load<Part>(y.at(own, p));
        store(y.at(own, p), order.fused_unit
                                ? add_scaled(old, load<Part>(x.at(r, p)), splat<Part>(alpha))
                                : old + factor[p]);
      }
  }
}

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
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
