#pragma once

// x := the solution of op(A) * y = x for a triangular matrix. A zero on the diagonal divides like
// any other number.

#include "base/divided.hpp"
#include "blas/level2/column_sums.hpp"
#include "blas/level2/diagonal.hpp"
#include "core_api/blas.hpp"

namespace qel {

namespace detail {

// x - a * y. Real terms are fused; of complex products `x_leads` tells the leading factor.
template <class V>
inline V less_product(V sum, V element, V x, bool x_leads) {
  if constexpr (!Complex<decltype(sum_halves(sum))>)
    return fma(-x, element, sum);
  else
    return sum - (x_leads ? mul(x, element) : mul(element, x));
}

// ---- plain: each solved element is taken off all rows that follow ----

// How the precisions differ in a group of columns. Real products are fused and know none of it.
struct GroupOrder {
  bool x_leads = false;        // in complex products
  bool x_leads_first = false;  // in those with the first column of the group
  bool first_last = false;     // that column comes after the others
  bool from_left = false;      // beyond the group, columns go from left to right
};
template <class T>
constexpr GroupOrder group_order(bool upper, bool unit_diagonal, bool unit_stride) {
  if (std::same_as<T, ComplexFloat>) return {.x_leads = true};
  if (!std::same_as<T, ComplexDouble>) return {};
  return {.x_leads_first = unit_diagonal && (!unit_stride || !upper),
          .first_last = !unit_diagonal && !unit_stride,
          .from_left = upper};
}

template <int C, bool unit_stride, class T>
void solve_columns(bool upper, bool unit_diagonal, int64_t n, int64_t first, const T* a,
                   int64_t lda, T* x) {
  const GroupOrder order = group_order<T>(upper, unit_diagonal, unit_stride);
  ColumnGroup<C, T> group(!upper, first, a, lda);
  T solved[C];
  for (int k = 0; k < C; ++k) {
    T s = x[group.at[k]];
    for (int i = 0; i < k; ++i) {
      const int from = order.first_last ? (i + 1) % k : i;
      s = less_product(s, group(k, from), solved[from],
                       order.x_leads || (order.x_leads_first && from == 0));
    }
    x[group.at[k]] = solved[k] = unit_diagonal ? s : divided(s, group(k, k));
  }

  if (order.from_left) {
    std::reverse(group.column, group.column + C);
    std::reverse(solved, solved + C);
  }
  const auto take_off = [&](int64_t begin, int64_t end, bool x_leads) {
    in_rows(x, begin, end, [&]<class V>(int64_t i) {
      V s = load<V>(x + i);
      EACH(k, C)
        s = less_product(s, load_factor<V>(group.column[k] + i), splat<V>(solved[k]), x_leads);
      store(x + i, s);
    });
  };
  const int64_t begin = upper ? 0 : first + C, end = upper ? first + 1 - C : n;
  if (std::same_as<T, ComplexFloat> &&
      !unit_stride) {  // x leads in what is left of fours, far from the diagonal
    const int64_t left = (end - begin) % 4, split = upper ? begin + left : end - left;
    take_off(begin, split, upper);
    take_off(split, end, !upper);
  } else {
    take_off(begin, end, order.x_leads);
  }
}

template <bool unit_stride, class T>
void solve_by_columns(bool upper, bool unit_diagonal, int64_t n, const T* a, int64_t lda, T* x) {
  constexpr int width = std::same_as<T, ComplexFloat> && !unit_stride ? 1 : 4;
  for (int64_t done = 0; done < n;) {
    const int64_t first = upper ? n - 1 - done : done;
    if (n - done >= width)
      solve_columns<width, unit_stride>(upper, unit_diagonal, n, first, a, lda, x), done += width;
    else
      solve_columns<1, unit_stride>(upper, unit_diagonal, n, first, a, lda, x), done += 1;
  }
}

// ---- transposed: each row gathers all solved elements ----

// Who leads in the products with solved elements: beside the group, and within it.
template <class T, int C, bool unit_stride, bool conjugated>
constexpr Leads leads_beside() {
  if (std::same_as<T, ComplexFloat>)
    return {!unit_stride || (C == 2 && !conjugated), !unit_stride || C == 2};
  return {!unit_stride || !conjugated, !unit_stride && !conjugated};
}

// Four sums that take terms in turn and are added up one after the other: the order of a single
// case.
template <Complex T, class Terms>
T sum_in_turn(int64_t n, T start, const Terms& terms) {
  T sum[4] = {start};
  const auto add = [&](T& to, int64_t i) {
    const Factors<T> f = terms.template operator()<T>(i, 0);
    to += mul(f.lead, f.other);
  };
  int64_t i = 0;
  for (; i < n / 4 * 4; ++i) add(sum[i % 4], i);
  start = ((sum[0] + sum[1]) + sum[2]) + sum[3];
  for (; i < n; ++i) add(start, i);
  return start;
}

// The C rows at `at`. `column` gives the elements above or below the diagonal of a row in the order
// of x; `solved` rows of them, from `begin` on, are known.
template <int C, bool unit_stride, bool conjugated, class T, class Columns>
void solve_rows(bool upper, bool unit_diagonal, const int64_t (&at)[C], const Columns& column,
                int64_t begin, int64_t solved, T* x) {
  constexpr bool double_complex = std::same_as<T, ComplexDouble>;
  using Sums = ColumnSums<T>;
  T s[C];
  for (int k = 0; k < C; ++k) s[k] = x[at[k]];
  const auto terms = [&]<class V>(int64_t i, int k) {
    const auto f = factors<leads_beside<T, C, unit_stride, conjugated>(), conjugated, V>(
        column(at[k]), x, begin + i);
    return Factors<V>{-f.lead, f.other};
  };
  if constexpr (double_complex) {
    lane_sums<C == 4 ? plan({.lanes = 2}) : SumPlan{}>(solved, s, terms);
  } else if constexpr (Complex<T>) {
    if (!unit_stride && !upper && !conjugated)
      s[0] = sum_in_turn(solved, s[0], terms);
    else
      lane_sums<Sums::first>(solved, s, terms);
  } else {
    const auto sum = [&](auto order, int k) {
      s[k] = lane_sum<order.value>(
          solved, s[k], [&]<class V>(int64_t i) { return terms.template operator()<V>(i, k); });
    };
    if constexpr (C == 2)
      sum(Constant<Sums::first>{}, 0), sum(Constant<Sums::second>{}, 1);
    else if (unit_stride)
      sum(Constant<Sums::alone>{}, 0);
    else if (upper)
      sum(Constant<Sums::strided>{}, 0);
    else
      sum(Constant<Sums::strided_down>{}, 0);
  }

  const auto element = [&](int row, int k) {
    const T stored = rows<T>(column(at[k]), at[row]);
    return conjugated ? conj(stored) : stored;
  };
  for (int k = 0; k < C; ++k) {
    for (int i = 0; i < k; ++i) {
      const bool matrix_leads =
          double_complex && (!conjugated || (!unit_stride && !upper && k >= 2 && i == k - 1));
      s[k] = less_product(s[k], element(i, k), x[at[i]], !matrix_leads);
    }
    x[at[k]] = unit_diagonal ? s[k] : divided(s[k], element(k, k));
  }
}

template <bool unit_stride, bool conjugated, class T>
void solve_by_rows(bool upper, bool unit_diagonal, int64_t n, const T* a, int64_t lda, T* x) {
  constexpr bool double_complex = std::same_as<T, ComplexDouble>;
  constexpr int width = double_complex ? 4 : unit_stride ? 2 : 1;
  // Beside a strided vector a lower triangle is read backwards, as the vector has been gathered.
  const auto solve = [&]<int C>(Constant<C>, int64_t done) {
    const auto with = [&](auto column, bool ascending) {
      int64_t at[C];
      for (int k = 0; k < C; ++k) at[k] = ascending ? done + k : n - 1 - done - k;
      solve_rows<C, unit_stride, conjugated>(upper, unit_diagonal, at, column,
                                             ascending ? 0 : n - done, done, x);
    };
    if (unit_stride || upper)
      with([&](int64_t j) { return a + j * lda; }, upper);
    else
      with([&](int64_t j) { return back_from(a + (n - 1 - j) * lda, n - 1); }, true);
  };
  for (int64_t done = 0; done < n;) {
    if (double_complex ? done >= n % 4 : n - done >= width)
      solve(Constant<width>{}, done), done += width;
    else
      solve(Constant<1>{}, done), done += 1;
  }
}

template <bool unit_stride, class T>
void solve_diagonal_block(Uplo uplo, Op op, bool unit_diagonal, int64_t n, const T* a, int64_t lda,
                          T* x) {
  const auto solve = op == Op::none        ? solve_by_columns<unit_stride, T>
                     : op == Op::transpose ? solve_by_rows<unit_stride, false, T>
                                           : solve_by_rows<unit_stride, Complex<T>, T>;
  solve(uplo == Uplo::upper, unit_diagonal, n, a, lda, x);
}

#define CORE_GEMV(p, T)                                                                            \
  inline void core_gemv(const char* trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, \
                        const T* x, int64_t incx, T beta, T* y, int64_t incy) {                    \
    core::qel_blas_##p##gemv(trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);           \
  }
QEL_FOR_SDCZ(CORE_GEMV)
#undef CORE_GEMV

}  // namespace detail

template <class T>
void trsv(Uplo uplo, Op op, Diag diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  if (n <= 0) return;
  constexpr int block = 32;
  x = start(x, n, incx);
  const bool plain = op == Op::none, upper = uplo == Uplo::upper;
  const bool unit_diagonal = diag == Diag::unit, backwards = !plain && !upper;
  const char* const trans = plain ? "N" : op == Op::transpose ? "T" : "C";
  along_diagonal(upper != plain, n, block, [&](int64_t s, int64_t size) {
    const Beside beside(uplo, n, s, size);
    const auto take_off_rectangle = [&] {
      if (beside.rows <= 0) return;
      T* const own = passed(x + s * incx, size, incx);
      T* const others = passed(x + beside.begin * incx, beside.rows, incx);
      detail::core_gemv(trans, beside.rows, size, T{-1}, a + beside.begin + s * lda, lda,
                        plain ? own : others, incx, T{1}, plain ? others : own, incx);
    };
    if (!plain) take_off_rectangle();
    const T* const triangle = a + s + s * lda;
    if (incx == 1) {
      detail::solve_diagonal_block<true>(uplo, op, unit_diagonal, size, triangle, lda, x + s);
    } else {
      T* const first = x + (backwards ? s + size - 1 : s) * incx;
      on_contiguous<block>(size, first, backwards ? -incx : incx, [&](T* piece) {
        detail::solve_diagonal_block<false>(uplo, op, unit_diagonal, size, triangle, lda, piece);
      });
    }
    if (plain) take_off_rectangle();
  });
}

}  // namespace qel
