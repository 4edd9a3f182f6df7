// C := beta * C + alpha * op(A) * B for triangular and anti-symmetric matrices in compressed rows.
// The latter are a strict triangle less its transpose. Exports call multiply_columns(), and that
// add_triangle() and subtract_transpose(), panel by panel.

#include "spblas/products.hpp"

namespace qel::spblas {

// alpha * value * x. alpha meets the value first in complex terms and in the fused ones of a round,
// else the product.
template <bool value_first, class V>
inline Factors<V> weighted(V value, V x, V alpha) {
  if constexpr (value_first)
    return {x, scaled(value, alpha)};
  else
    return {alpha, value * x};
}

// The entries of a triangle that count, and whether ones stand on its diagonal beside them.
struct SummedTriangle {
  OneTriangle entries;
  bool ones;
};

// y(r) := beta * y(r) + sum of alpha * value * x(column), where rows are contiguous. Sums that take
// entries in turn follow one another, so that their number costs no registers. An alpha of `one`
// saves a step for each term, which shows where several registers go together.
template <SumPlan order, int count, bool one = false, class T, class Int, class X, class Y>
[[gnu::noinline]] void add_triangle(Range rows, const StoredCsr<T, Int>& a, SummedTriangle triangle,
                                    T alpha, X x, Y y, T beta) {
  const int base = a.base;
  const bool conjugated = a.conjugated;
  if constexpr (!one && !Complex<T> && count > 1)
    if (is_one(alpha))
      return add_triangle<order, count, true>(rows, a, triangle, alpha, x, y, beta);
  using Part = typename X::Part;
  constexpr Stage round = order.stages[0];
  constexpr int sums = round.accumulators * round.lanes;
  const bool overwrite = is_zero(beta);
  const Part factor = splat<Part>(alpha);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const auto counted = triangle.entries(own);
    fetch_row_ahead<count>(a, r, rows.all, x);
    Part sum[count];
    EACH(p, count) sum[p] = overwrite ? Part{} : scaled(load<Part>(y.at(r, p)), splat<Part>(beta));
    const auto add = [&](auto in_round, int64_t i, int64_t end, int64_t step) {
      constexpr bool fuse = in_round ? round.fused != separate : order.rest == Rest::fused;
      constexpr bool value_first = Complex<T> || (in_round && fuse);
      constexpr bool fuse_value = fuse && value_first;
      for (; i < end; i += step) {
        const Int column = row.column[i];
        if (!counted(column)) continue;
        const Part value = splat<Part>(conjugated ? conj(row.value[i]) : row.value[i]);
        EACH(p, count) {
          const Part element = load<Part>(x.at(column, p));
          sum[p] = one ? add_product<fuse_value>(sum[p], element, value)
                       : add_term<fuse>(sum[p], weighted<value_first>(value, element, factor));
        }
      }
    };
    int64_t whole = 0;
    if constexpr (sums > 0)
      if (row.count >= round.step) {
        whole = row.count - row.count % round.step;
        Part waiting[3][count]{};
        for (int s = 0;;) {
          const int first = s % round.accumulators * round.lanes + s / round.accumulators;
          add(std::true_type{}, first, whole, sums);
          int pairs = 0;  // as many as there are ones at the end of s
          for (; s >> pairs & 1; ++pairs)
            EACH(p, count) sum[p] = waiting[pairs][p] + sum[p];
          if (++s == sums) break;
          EACH(p, count) waiting[pairs][p] = sum[p], sum[p] = Part{};
        }
      }
    add(std::false_type{}, whole, row.count, 1);
    EACH(p, count) {
      if (triangle.ones) sum[p] = add_scaled(sum[p], load<Part>(x.at(own, p)), factor);
      store(y.at(r, p), sum[p]);
    }
  }
}

// The same by columns, in lanes. A row with entries that do not count is added one by one.
template <SumPlan order, int count, class T, class Int>
[[gnu::noinline]] void add_triangle(Range rows, const StoredCsr<T, Int>& a, SummedTriangle triangle,
                                    T alpha, SeparateColumns<const T> x, SeparateColumns<T> y,
                                    T beta) {
  const int base = a.base;
  const bool conjugated = a.conjugated;
  const bool overwrite = is_zero(beta);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const auto counted = triangle.entries(own);
    T sums[count];
    for (int p = 0; p < count; ++p) sums[p] = overwrite ? T{} : scaled(*y.at(r, p), beta);
    const auto terms = [&]<class V>(int64_t i, int p) {
      const V value = load<V>(row.value + i);
      constexpr bool value_first = Complex<T> || lanes<V> != 1;
      return weighted<value_first>(conjugated ? conj(value) : value,
                                   gather<V>(x.at(0, p), row.column + i), splat<V>(alpha));
    };
    int64_t inside = 0;
    if (row.count >= order.stages[0].step)
      while (inside < row.count && counted(row.column[inside])) ++inside;
    if (inside == row.count) {
      lane_sums<order>(row.count, sums, terms);
    } else {
      for (int64_t i = 0; i < row.count; ++i)
        if (counted(row.column[i]))
          EACH(p, count) sums[p] = add_term<false>(sums[p], terms.template operator()<T>(i, p));
    }
    EACH(p, count) {
      if (triangle.ones) sums[p] = add_scaled(sums[p], *x.at(own, p), alpha);
      *y.at(r, p) = sums[p];
    }
  }
}

// y(column) := y(column) - (alpha * value) * x(r): minus the transpose of a strict triangle
template <int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void subtract_transpose(Range rows, const StoredCsr<T, Int>& a,
                                          OneTriangle triangle, T alpha, X x, Y y) {
  using Part = typename X::Part;
  const int base = a.base;
  const bool conjugated = a.conjugated;
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const auto counted = triangle(own);
    Part element[count];
    EACH(p, count) element[p] = -load<Part>(x.at(own, p));
    for (int64_t i = 0; i < row.count; ++i) {
      const Int column = row.column[i];
      if (!counted(column)) continue;
      const T value = conjugated ? conj(row.value[i]) : row.value[i];
      const Part factor = scaled(splat<Part>(value), splat<Part>(alpha));
      EACH(p, count) {
        const auto target = y.at(column, p);
        store(target, add_scaled(load<Part>(target), element[p], factor));
      }
    }
  }
}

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
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
