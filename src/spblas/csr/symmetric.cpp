// y := beta * y + alpha * A * x where one stored triangle gives the whole matrix: symmetric,
// Hermitian and anti-symmetric. Entries that are not part of the matrix are never added.
//
// Exports call multiply(), which takes one of two loops by the kind of matrix.

#include "spblas/fetch.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {
namespace {

// How the matrix follows from its triangle, and how a product with it goes.
struct Symmetry {
  bool upper;
  MainDiagonal diagonal;
  bool conj_own, conj_mirrored, negated;  // values in their own places; the mirrored ones
  bool whole_rows;                        // the loop: by_whole_rows() or by_running_sums()
  bool from_first;                        // x and y begin with the row `first`
  bool value_leads;                       // in running sums; diagonal entries always give way to x
  bool factor_leads;  // by whole rows: alpha * x in mirrored terms, and x itself in an empty row
};
template <class T, class Int>
constexpr Symmetry symmetry(const Variant& v) {
  const bool hermitian = v.shape == Shape::hermitian, anti = v.shape == Shape::antisymmetric;
  const bool plain = v.op == Op::none, conjugated = Complex<T> && !plain;
  return {.upper = v.upper,
          .diagonal = anti     ? MainDiagonal::none
                      : v.unit ? MainDiagonal::unit
                               : MainDiagonal::stored,
          .conj_own = conjugated,
          .conj_mirrored = conjugated != hermitian,
          .negated = anti,
          .whole_rows = anti || (v.base == 0 && (v.unit || hermitian || !plain)),
          .from_first = v.shape == Shape::symmetric && plain && v.upper && !v.unit,
          .value_leads = wide<Int> && (std::same_as<Real<T>, float> || !conjugated),
          .factor_leads = wide<Int> && std::same_as<T, ComplexFloat> && v.unit};
}

// Calls beside(i) for the entries of a row in a triangle and other(i) for the others, in turn.
// Those of a triangle mostly follow each other.
template <class T, class Int, class Beside, class Other>
[[gnu::always_inline]] inline void for_parts(const Row<T, Int>& row, const Side<Int>& triangle,
                                             const Beside& beside, const Other& other) {
  for (int64_t i = 0; i < row.count; ++i) {
    while (triangle(row.column[i])) {
      beside(i);
      if (++i == row.count) return;
    }
    other(i);
  }
}

// The same matrix where rows count from `base` and arrays from their first element: loops need
// fewer registers.
template <class T, class Int>
inline Csr<T, Int> counted_from(int base, const Csr<T, Int>& a) {
  return {a.value - *a.origin, a.column - *a.origin, a.begin - base, a.end - base, &zero<Int>};
}

// Each row in one pass: the triangle's entries go to the row's sum and to their mirrors.
template <Symmetry how, class T, class Int, class Fetch>
[[gnu::noinline, gnu::noclone]] void by_running_sums(Int first, Int last, T alpha,
                                                     const Csr<T, Int>& all, int base, const T* x,
                                                     T* y, Fetch fetch) {
  const Csr<T, Int> a = counted_from(base, all);
  for (int64_t own = int64_t{first} - 1 + base, end = int64_t{last} + base; own < end; ++own) {
    const Row<T, Int> row = a[own];
    fetch(row);
    const T element = x[own], factor = scaled(element, alpha);
    T sum = how.diagonal == MainDiagonal::unit ? element : T{};
    const auto mirrored = [&](int64_t i) {
      const Int column = row.column[i];
      const T stored = row.value[i], value = how.conj_own ? conj(stored) : stored;
      y[column] = add_scaled(y[column], how.conj_mirrored ? conj(stored) : stored, factor);
      sum = how.value_leads ? add_product<true>(sum, value, x[column])
                            : add_product<true>(sum, x[column], value);
    };
    for_parts(row, Side<Int>(how.upper, own, false), mirrored, [&](int64_t i) {
      if (row.column[i] == own && how.diagonal == MainDiagonal::stored)
        sum = add_product<true>(sum, element, how.conj_own ? conj(row.value[i]) : row.value[i]);
    });
    y[own] = add_scaled(y[own], sum, alpha);
  }
}

// Rows that fill no round of vectors take one pass too, the others two: the sum, then the mirrors.
template <Symmetry how, SumPlan order, class T, class Int>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void by_whole_rows(Int first, Int last, T alpha,
                                                                 const Csr<T, Int>& a, int base,
                                                                 const T* x, T* y) {
  constexpr bool unit = how.diagonal == MainDiagonal::unit;
  constexpr int round = order.stages[order.stages[1].step > 0].step;
  const FetchPages fetch(a, int64_t{first} - 1, last);
  for (int64_t r = int64_t{first} - 1; r < last; ++r) {
    const Row<T, Int> row = a[r];
    fetch(row);
    const Int own = r + base;
    const Side<Int> triangle(how.upper, own, false);
    const T scaled_x = scaled(x[own], alpha), factor = how.negated ? -scaled_x : scaled_x;
    const auto add_mirrored = [&](int64_t i) {
      const T value = how.conj_mirrored ? conj(row.value[i]) : row.value[i];
      T& target = y[row.column[i]];
      target = how.factor_leads ? add_product<true>(target, factor, value)
                                : add_product<true>(target, value, factor);
    };
    T sum{};
    if (row.count < round) {
      const auto value = [&](int64_t i) {
        return how.conj_own ? conj(row.value[i]) : row.value[i];
      };
      for_parts(
          row, triangle,
          [&](int64_t i) {
            sum = add_product<false>(sum, x[row.column[i]], value(i));
            add_mirrored(i);
          },
          [&](int64_t i) {
            if (row.column[i] == own && how.diagonal == MainDiagonal::stored)
              sum = add_product<false>(sum, x[own], value(i));
          });
    } else {
      const Side<Int> counted(how.upper, own, how.diagonal == MainDiagonal::stored);
      sum = row_sum<order, how.conj_own>(row, x, counted);
      for_entries(row, 0, row.count, [&](int64_t i) {
        if (triangle(row.column[i])) add_mirrored(i);
      });
    }
    y[own] = add_scaled(y[own], sum, alpha);
    if (unit) y[own] += how.factor_leads && row.count <= 0 ? mul(x[own], alpha) : scaled_x;
  }
}

template <Variant v, class T, class Int>
inline void multiply(Int first, Int last, const Int*, const Int* k, T alpha, const Csr<T, Int>& a,
                     const T* x, T* y, T beta) {
  constexpr Symmetry how = symmetry<T, Int>(v);
  scale_result(*k, beta, y);
  const int64_t origin = v.base + (how.from_first ? int64_t{first} - 1 : 0);
  if constexpr (how.whole_rows)
    by_whole_rows<how, whole_row_sum<T, Int>(v.base)>(first, last, alpha, a, v.base, x - origin,
                                                      y - origin);
  else
    with_fetch(a, int64_t{first} - 1, last, false, [&](auto fetch) {
      by_running_sums<how>(first, last, alpha, a, v.base, x - origin, y - origin, fetch);
    });
}

// y += A * x. A diagonal entry is expected first or last in its row. Elsewhere it stays among the
// terms of the sum, and counts once all the same.
template <class Int>
void add_symmetric(bool diagonal_last, Int m, const double* value, const Int* column,
                   const Int* begin, const double* x, double* y, Int base) {
  for (int64_t r = 0; r < m; ++r) {
    Row<double, Int> row{value + begin[r], column + begin[r], int64_t{begin[r + 1]} - begin[r]};
    const Int own = r + base;
    const int64_t expected = diagonal_last ? row.count - 1 : 0;
    if (row.count > 0 && row.column[expected] == own) {
      y[own] = fma(x[own], row.value[expected], y[own]);
      if (!diagonal_last) ++row.value, ++row.column;
      --row.count;
    }
    for (int64_t i = 0; i < row.count; ++i) {
      double& target = y[row.column[i]];
      if (row.column[i] != own) target = fma(row.value[i], x[own], target);
    }
    y[own] += row_sum<plan({.lanes = 2, .step = 8, .fused = fused}), false>(row, x);
  }
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...)                                       \
  QEL_SPBLAS_TRIANGLES(QEL_CSR_MVOUT, ns, __VA_ARGS__) \
  QEL_SPBLAS_STRICT_TRIANGLES(QEL_CSR_MVOUT, na, __VA_ARGS__)
#define COMPLEX(...)                                   \
  QEL_SPBLAS_TRIANGLES(QEL_CSR_MVOUT, cs, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(QEL_CSR_MVOUT, nh, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(QEL_CSR_MVOUT, th, __VA_ARGS__) \
  QEL_SPBLAS_STRICT_TRIANGLES(QEL_CSR_MVOUT, ca, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(COMPLEX)

#define ADD_SYMMETRIC(build, Int, p, T)                                                  \
  QEL_EXPORT void build##p##csrsymmvs(QEL_CSRSYMMVS(T, Int)) {                           \
    qel::spblas::add_symmetric<Int>(*diagonal_last != 0, *m, val, indx, pntr, x - *base, \
                                    y - *base, *base);                                   \
  }
QEL_SPBLAS_WIDTHS(ADD_SYMMETRIC, d, double)
