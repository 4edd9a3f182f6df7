// C := beta * C + alpha * op(A) * B for symmetric and Hermitian matrices in compressed rows, of
// which one triangle is stored. Exports call multiply_columns(), and that mirror_triangle(), panel
// by panel.

#include "spblas/products.hpp"

namespace qel::spblas {

// How the matrix follows from its triangle.
struct MirroredTriangle {
  bool upper, unit;
  bool conjugated;  // the mirror of a value; the matrix tells about the value in its row
  bool unit_last;   // the unit diagonal joins a row's sum after the entries
};
// y += alpha * A * x, where one stored triangle gives the whole matrix. In complex mirrored terms
// the stored value leads, or alpha * x.
template <bool value_leads, int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void mirror_triangle(Range rows, const StoredCsr<T, Int>& a,
                                       MirroredTriangle mirror, T alpha, X x, Y y) {
  using Part = typename X::Part;
  const int base = a.base;
  const bool conjugated = a.conjugated;
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const Side<Int> triangle(mirror.upper, own, false);
    fetch_row_ahead<count>(a, r, rows.all, x);
    Part factor[count], sums[count];
    EACH(p, count) {
      const Part element = load<Part>(x.at(own, p));
      factor[p] = scaled(element, splat<Part>(alpha));
      sums[p] = mirror.unit && !mirror.unit_last ? element : Part{};
    }
    for (int64_t i = 0; i < row.count; ++i) {
      const Int column = row.column[i];
      const bool beside = triangle(column);
      if (!beside && (mirror.unit || column != own)) continue;
      const T stored = row.value[i];
      const Part value = splat<Part>(conjugated ? conj(stored) : stored);
      const Part mirrored = splat<Part>(mirror.conjugated ? conj(stored) : stored);
      EACH(p, count) {
        const auto target = y.at(column, p);
        if (beside)
          store(target, value_leads ? add_product<true>(load<Part>(target), mirrored, factor[p])
                                    : add_product<true>(load<Part>(target), factor[p], mirrored));
        sums[p] = add_product<true>(sums[p], load<Part>(x.at(column, p)), value);
      }
    }
    EACH(p, count) {
      if (mirror.unit && mirror.unit_last) sums[p] = sums[p] + load<Part>(x.at(own, p));
      store(y.at(own, p), add_scaled(load<Part>(y.at(own, p)), sums[p], splat<Part>(alpha)));
    }
  }
}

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
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(COMPLEX)
