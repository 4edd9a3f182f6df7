#pragma once

// A = U * D * U^T or L * D * L^T for small symmetric matrices that need not be definite: diagonal
// pivoting with blocks of order 1 and 2, by the rule of Bunch and Kaufman.

#include <algorithm>
#include <cmath>

#include "base/options.hpp"
#include "lapack/common.hpp"

namespace qel::lapack {

// The largest magnitude among n elements; NaN does not count.
template <class R>
inline R largest(int64_t n, const R* x, int64_t stride) {
  R most[4] = {};
  int64_t i = 0;
  const auto see = [&](int lane) {
    const R size = std::fabs(x[(i + lane) * stride]);
    most[lane] = size > most[lane] ? size : most[lane];
  };
  for (; i + 4 <= n; i += 4)
    for (int lane = 0; lane < 4; ++lane) see(lane);
  for (; i < n; ++i) see(0);
  return std::max(std::max(most[0], most[1]), std::max(most[2], most[3]));
}

template <class R, Uplo uplo>
class SymmetricPivoting {
 public:
  SymmetricPivoting(int64_t n, R* a, int64_t lda) : n_(n), a_(a), lda_(lda) {}

  // The lower triangle is taken from its first column on, the upper one from its last. Names the
  // first column without a pivot, counted from 1, and goes on.
  int64_t factor(int64_t* ipiv) {
    int64_t info = 0;
    for (int64_t k = upper ? n_ - 1 : 0; 0 <= k && k < n_;) {
      const Choice pivot = choose(k);
      const int64_t other = k + inward;  // the second column of a block of order 2
      if (pivot.order == 0) {
        if (info == 0) info = k + 1;
        ipiv[k] = k + 1;
      } else if (pivot.order == 1) {
        exchange(k, pivot.row);
        eliminate(k);
        ipiv[k] = pivot.row + 1;
      } else {
        if (pivot.row != other) std::swap(at(other, k), at(pivot.row, k));
        exchange(other, pivot.row);
        eliminate(std::min(k, other), std::max(k, other));
        ipiv[k] = ipiv[other] = -(pivot.row + 1);
      }
      k += pivot.order == 2 ? 2 * inward : inward;
    }
    return info;
  }

 private:
  static constexpr bool upper = uplo == Uplo::upper;
  static constexpr int64_t inward = upper ? -1 : 1;
  static constexpr int64_t panel = sizeof(R) == 8 ? 8 : 4;  // columns

  struct Range {
    int64_t first, last;
    int64_t size() const { return last - first; }
  };
  // What lies beyond i in the order of the elimination: the other rows of column i.
  Range beyond(int64_t i) const { return upper ? Range{0, i} : Range{i + 1, n_}; }

  R* column(int64_t j) const { return a_ + j * lda_; }
  R& at(int64_t i, int64_t j) const { return a_[i + j * lda_]; }

  struct Choice {
    int order;  // of the block; 0 without a pivot
    int64_t row;
  };
  Choice choose(int64_t k) const {
    constexpr R alpha = 0.6403882032022076;  // (1 + sqrt(17)) / 8 bounds the growth
    const R diagonal = std::fabs(at(k, k));
    const Range rest = beyond(k);
    const R most = largest(rest.size(), column(k) + rest.first, 1);
    if (!(diagonal > most) && most == 0) return {0, k};
    if (diagonal >= alpha * most) return {1, k};
    int64_t i = rest.first;
    while (std::fabs(at(i, k)) != most) ++i;
    const Range below = beyond(i);
    const R in_row =
        std::max(largest(below.size(), column(i) + below.first, 1),
                 upper ? largest(k - i, &at(i, i + 1), lda_) : largest(i - k, &at(i, k), lda_));
    if (diagonal >= alpha * most * (most / in_row)) return {1, k};
    return {std::fabs(at(i, i)) >= alpha * in_row ? 1 : 2, i};
  }

  // Exchanges rows and columns i and p, p beyond i, of what is left.
  void exchange(int64_t i, int64_t p) const {
    if (i == p) return;
    const Range rest = beyond(p);
    std::swap_ranges(column(i) + rest.first, column(i) + rest.last, column(p) + rest.first);
    for (int64_t j = std::min(i, p) + 1; j < std::max(i, p); ++j) std::swap(at(j, i), at(p, j));
    std::swap(at(i, i), at(p, p));
  }

  void eliminate(int64_t k) const {
    R* const source[] = {column(k)};
    eliminate(beyond(k), source, at(k, k), [&](int64_t j, R* factor) { *factor = source[0][j]; });
  }

  // The same for the block of columns p and q = p + 1.
  void eliminate(int64_t p, int64_t q) const {
    const R beside = upper ? at(p, q) : at(q, p);
    const R first = at(q, q) / beside, second = at(p, p) / beside;
    R* const source[] = {column(p), column(q)};
    eliminate(beyond(upper ? p : q), source, fma(at(p, p), first, -beside),
              [&](int64_t j, R* factor) {
                const R x = source[0][j], y = source[1][j];
                factor[0] = fma(x, first, -y);
                factor[1] = fma(y, second, -x);
              });
  }

  // Divides the factors by the pivot, by way of its reciprocal if that is finite.
  template <int sources, class Factors>
  void eliminate(Range rest, R* const (&source)[sources], R pivot, const Factors& factors) const {
    const R inverse = 1 / pivot;
    if (std::isinf(inverse)) [[unlikely]]
      return subtract(rest, source, inverse, [&](int64_t j, R* factor) {
        factors(j, factor);
        for (int s = 0; s < sources; ++s) factor[s] /= pivot;
      });
    subtract(rest, source, inverse, [&](int64_t j, R* factor) {
      factors(j, factor);
      for (int s = 0; s < sources; ++s) factor[s] *= inverse;
    });
  }

  // Subtracts the products of the source columns with the factors from all columns of `rest`, and
  // leaves the factors in their place. Four columns go together.
  template <int sources, class Factors>
  void subtract(Range rest, R* const (&source)[sources], R inverse, const Factors& factors) const {
    constexpr int group = 4;
    // Whole panels of the upper triangle scale the other factor above their squares.
    const bool in_panels = upper && sources == 1 && !std::isinf(inverse);
    const int64_t panels_end = in_panels ? rest.size() / panel * panel : 0;
    const auto update = [&]<int columns>(Constant<columns>, int64_t j) {
      R factor[columns][sources];
      EACH(c, columns) factors(j + c, factor[c]);
      subtract_in_square(j, source, factor);
      Range rows = upper ? Range{0, j} : Range{j + columns, n_};
      if (j < panels_end) {
        rows.first = j / panel * panel;
        subtract_above_panel<columns>({0, rows.first}, j, source[0], inverse);
      }
      subtract_in_rows(rows, j, source, factor);
      EACH(c, columns)
        for (int s = 0; s < sources; ++s) source[s][j + c] = factor[c][s];
    };
    constexpr Constant<group> together;
    constexpr Constant<1> alone;
    const int64_t whole = rest.size() / group * group;
    if (upper) {
      for (int64_t j = rest.last; j-- > whole;) update(alone, j);
      for (int64_t j = whole; (j -= group) >= 0;) update(together, j);
    } else {
      for (int64_t j = 0; j < whole; j += group) update(together, rest.first + j);
      for (int64_t j = rest.first + whole; j < rest.last; ++j) update(alone, j);
    }
  }

  // The same for some columns from j on: in the triangle of their own rows, and in others.
  template <int columns, int sources>
  [[gnu::always_inline]] void subtract_in_square(int64_t j, R* const (&source)[sources],
                                                 const R (&factor)[columns][sources]) const {
    const Columns<R> target{column(j), lda_};
    EACH(c, columns)
#pragma GCC unroll 4
      for (int i = upper ? 0 : c; i < (upper ? c + 1 : columns); ++i)
        for (int s = 0; s < sources; ++s)
          target[c][j + i] = fnma(factor[c][s], source[s][j + i], target[c][j + i]);
  }
  template <int columns, int sources>
  [[gnu::always_inline]] void subtract_in_rows(Range rows, int64_t j, R* const (&source)[sources],
                                               const R (&factor)[columns][sources]) const {
    const Columns<R> target{column(j), lda_};
    in_aligned_rows(target[0], rows.first, rows.last, [&]<class V>(int64_t i) {
      V x[sources], sum[columns];
      for (int s = 0; s < sources; ++s) x[s] = load<V>(source[s] + i);
      EACH(c, columns) {
        sum[c] = load<V>(target[c] + i);
        for (int s = 0; s < sources; ++s) sum[c] = fnma(splat<V>(factor[c][s]), x[s], sum[c]);
      }
      EACH(c, columns) store(target[c] + i, sum[c]);
    });
  }
  // Here the source is scaled in place of the factors.
  template <int columns>
  [[gnu::always_inline]] void subtract_above_panel(Range rows, int64_t j, const R* source,
                                                   R inverse) const {
    const Columns<R> target{column(j), lda_};
    in_aligned_rows(target[0], rows.first, rows.last, [=]<class V>(int64_t i) {
      const V scaled = splat<V>(inverse) * load<V>(source + i);
      EACH(c, columns)
        store(target[c] + i, fnma(splat<V>(source[j + c]), scaled, load<V>(target[c] + i)));
    });
  }

  int64_t n_;
  R* a_;
  int64_t lda_;
};

}  // namespace qel::lapack
