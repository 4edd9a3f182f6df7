// y := beta * y + alpha * A * x where one stored triangle gives the whole matrix: symmetric,
// Hermitian and anti-symmetric. Entries that are not part of the matrix are never added.
//
// Exports call multiply(), which takes one of two loops by the kind of matrix.

#include "spblas/fetch.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {
namespace {

// How the matrix follows from its triangle. Row values are conjugated or not by template argument.
struct Mirror {
  bool upper;
  MainDiagonal diagonal;
  bool conjugated, negated;  // the mirrored value beside the stored one
};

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

// In running sums; diagonal entries always give way to x.
template <class T, class Int, bool conjugated>
constexpr bool value_leads = sizeof(Int) == 8 && (std::same_as<Real<T>, float> || !conjugated);

// Each row in one pass: the triangle's entries go to the row's sum and to their mirrors.
template <class T, class Int, bool conjugated, Mirror mirror, class Fetch>
[[gnu::noinline, gnu::noclone]] void by_running_sums(Int first, Int last, T alpha,
                                                     const Csr<T, Int>& all, int base, const T* x,
                                                     T* y, Fetch fetch) {
  const Csr<T, Int> a = counted_from(base, all);
  for (int64_t own = int64_t{first} - 1 + base, end = int64_t{last} + base; own < end; ++own) {
    const Row<T, Int> row = a[own];
    fetch(row);
    const T element = x[own], factor = scaled(element, alpha);
    T sum = mirror.diagonal == MainDiagonal::unit ? element : T{};
    const auto mirrored = [&](int64_t i) {
      const Int column = row.column[i];
      const T stored = row.value[i], value = conjugated ? conj(stored) : stored;
      y[column] = add_scaled(y[column], mirror.conjugated ? conj(stored) : stored, factor);
      sum = value_leads<T, Int, conjugated> ? add_product<true>(sum, value, x[column])
                                            : add_product<true>(sum, x[column], value);
    };
    for_parts(row, Side<Int>(mirror.upper, own, false), mirrored, [&](int64_t i) {
      if (row.column[i] == own && mirror.diagonal == MainDiagonal::stored)
        sum = add_product<true>(sum, element, conjugated ? conj(row.value[i]) : row.value[i]);
    });
    y[own] = add_scaled(y[own], sum, alpha);
  }
}

// Rows that fill no round of vectors take one pass too, the others two: the sum, then the mirrors.
template <class T, class Int, bool conjugated, Mirror mirror, SumPlan order>
[[gnu::noinline, gnu::noclone, gnu::flatten]] void by_whole_rows(Int first, Int last, T alpha,
                                                                 const Csr<T, Int>& a, int base,
                                                                 const T* x, T* y) {
  // Here alpha * x leads the mirrored terms of a unit diagonal, and x itself in an empty row.
  constexpr bool single_wide = std::same_as<T, ComplexFloat> && sizeof(Int) == 8;
  constexpr bool unit = mirror.diagonal == MainDiagonal::unit;
  constexpr int round = order.stages[order.stages[1].step > 0].step;
  const FetchPages fetch(a, int64_t{first} - 1, last);
  for (int64_t r = int64_t{first} - 1; r < last; ++r) {
    const Row<T, Int> row = a[r];
    fetch(row);
    const Int own = r + base;
    const Side<Int> triangle(mirror.upper, own, false);
    const T scaled_x = scaled(x[own], alpha), factor = mirror.negated ? -scaled_x : scaled_x;
    const auto add_mirrored = [&](int64_t i) {
      const T value = mirror.conjugated ? conj(row.value[i]) : row.value[i];
      T& target = y[row.column[i]];
      target = single_wide && unit ? add_product<true>(target, factor, value)
                                   : add_product<true>(target, value, factor);
    };
    T sum{};
    if (row.count < round) {
      const auto value = [&](int64_t i) { return conjugated ? conj(row.value[i]) : row.value[i]; };
      for_parts(
          row, triangle,
          [&](int64_t i) {
            sum = add_product<false>(sum, x[row.column[i]], value(i));
            add_mirrored(i);
          },
          [&](int64_t i) {
            if (row.column[i] == own && mirror.diagonal == MainDiagonal::stored)
              sum = add_product<false>(sum, x[own], value(i));
          });
    } else {
      const Side<Int> counted(mirror.upper, own, mirror.diagonal == MainDiagonal::stored);
      sum = row_sum<order, conjugated>(row, x, counted);
      for_entries(row, 0, row.count, [&](int64_t i) {
        if (triangle(row.column[i])) add_mirrored(i);
      });
    }
    y[own] = add_scaled(y[own], sum, alpha);
    if (unit) y[own] += single_wide && row.count <= 0 ? mul(x[own], alpha) : scaled_x;
  }
}

template <Variant v, class T, class Int>
inline void multiply(Int first, Int last, const Int*, const Int* k, T alpha, const Csr<T, Int>& a,
                     const T* x, T* y, T beta) {
  constexpr bool hermitian = v.shape == Shape::hermitian;
  constexpr bool antisymmetric = v.shape == Shape::antisymmetric;
  constexpr bool conjugated = Complex<T> && v.op != Op::none;
  constexpr Mirror mirror{v.upper,
                          antisymmetric ? MainDiagonal::none
                          : v.unit      ? MainDiagonal::unit
                                        : MainDiagonal::stored,
                          conjugated != hermitian, antisymmetric};
  scale_result(*k, beta, y);
  // These take x and y from the row `first` on.
  constexpr bool from_first = v.shape == Shape::symmetric && v.op == Op::none && v.upper && !v.unit;
  const int64_t origin = v.base + (from_first ? int64_t{first} - 1 : 0);
  constexpr bool whole_rows =
      antisymmetric || (v.base == 0 && (v.unit || hermitian || v.op != Op::none));
  if constexpr (whole_rows) {
    by_whole_rows<T, Int, conjugated, mirror, whole_row_sum<T, Int>(v.base)>(
        first, last, alpha, a, v.base, x - origin, y - origin);
  } else {
    with_fetch(a, int64_t{first} - 1, last, false, [&](auto fetch) {
      by_running_sums<T, Int, conjugated, mirror>(first, last, alpha, a, v.base, x - origin,
                                                  y - origin, fetch);
    });
  }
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
