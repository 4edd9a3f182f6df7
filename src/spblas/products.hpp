#pragma once

// What products and solves with sparse rows share. Rows count from 0; what is indexed by columns is
// shifted by the index base.

#include "spblas/fetch.hpp"
#include "spblas/panels.hpp"

namespace qel::spblas {

// Which entries of row `own` belong to the matrix.
struct Everything {
  template <class Int>
  EveryColumn operator()(Int) const {
    return {};
  }
  static constexpr bool unit = false;
};
struct OneTriangle {
  bool upper, unit;
  template <class Int>
  Side<Int> operator()(Int own) const {
    return {upper, own, !unit};
  }
};

// A matrix as a product reads it: its columns count from `base`.
template <class T, class Int>
struct StoredCsr : Csr<T, Int> {
  int base;
  bool conjugated;
};
// C := beta * C + alpha * op(A) * B for some columns of C, or for some rows where these are
// contiguous. What a kind of matrix does not need of m, n and k may be null.
template <class T, class Int, class Matrix = StoredCsr<T, Int>>
struct DenseProduct {
  Range range;
  const Int *m, *n, *k;
  T alpha;
  Matrix a;
  Operand<const T> b;
  Operand<T> c;
  T beta;
};

// A triangle that is solved with, of m rows.
struct TriangleRule {
  int64_t m, base;
  bool upper, unit, conjugated;
};
constexpr TriangleRule triangle_rule(const Variant& v, int64_t m) {
  return {m, v.base, v.upper, v.unit, is_conjugated(v.op)};
}

// take(column, value) for the entries that count.
template <class T, class Int, class Counted, class Take>
inline void for_counted(const Row<T, Int>& row, bool conjugated, const Counted& counted,
                        const Take& take) {
  for_entries(row, 0, row.count, [&](int64_t i) {
    if constexpr (!std::same_as<Counted, EveryColumn>)
      if (!counted(row.column[i])) return;
    take(row.column[i], conjugated ? conj(row.value[i]) : row.value[i]);
  });
}

// A wide row of x costs a miss when it is new. In a matrix with ascending columns that is the row
// of the last entry, so it is fetched a few rows of the matrix ahead. Panels of few real columns
// lose more by that than they gain.
template <int count, class T, class Int, class Panel>
[[gnu::always_inline]] inline void fetch_row_ahead(const Csr<T, Int>& a, int64_t r, int64_t end,
                                                   Panel x) {
  constexpr int bytes = count * sizeof(typename Panel::Part);
  if constexpr (bytes >= (Complex<T> ? 64 : 256)) {
    const Row<T, Int> row = a[std::min(r + 4, end - 1)];
    if (row.count <= 0) return;
    const char* const from = reinterpret_cast<const char*>(x.at(row.column[row.count - 1], 0));
#pragma GCC unroll 8
    for (int offset = 0; offset < bytes; offset += 64) __builtin_prefetch(from + offset);
  }
}

// How general products by rows add up: beta * y first, then the terms x * (alpha * value).
struct RowOrder {
  bool x_leads = true;               // in complex products; else alpha * value does
  bool first = true, second = true;  // of each pair of entries: fused; else rounded, then added
};
// Some numbers of columns have an order of their own.
template <class T>
constexpr bool is_special(int64_t columns) {
  if (std::same_as<T, float>) return columns == 16;
  return std::same_as<T, ComplexFloat> && (columns == 4 || (columns % 8 == 0 && columns <= 32));
}
template <class T, class Int>
constexpr RowOrder general_row_order(bool special) {
  if (std::same_as<T, float> && special) return {.first = sizeof(Int) == 8, .second = false};
  return {.x_leads = !std::same_as<T, ComplexFloat> || special};
}

// The order in which the terms of a row join beta * y in triangular and anti-symmetric products.
// By rows entries go to accumulators * lanes sums in turn, which are added like lanes.
template <class T, class Int>
constexpr SumPlan row_order(bool by_columns, int base, bool conjugated) {
  constexpr bool wide = sizeof(Int) == 8, single = std::same_as<Real<T>, float>;
  if (by_columns) {
    if (!Complex<T>)
      return plan({.accumulators = 2, .lanes = single ? 8 : 4, .step = 16, .fused = fused});
    if (single) return plan({.accumulators = 2, .lanes = 4});
    if (wide) return plan({.accumulators = 2, .lanes = 2});
    return base == 0 ? plan({.accumulators = 4, .lanes = 2, .in_turn = true})
                     : plan({.lanes = 2, .step = 8});
  }
  if (!Complex<T>) {
    if (wide) return plan({.lanes = 2}, Rest::fused);
    return single
               ? SumPlan{}
               : plan({.accumulators = base == 0 ? 2 : 4, .lanes = 2, .step = 8, .fused = fused});
  }
  if (wide || (single && !conjugated)) return {};
  if (!single && base == 0) return plan({.accumulators = 2, .lanes = 2});
  return plan({.lanes = 2, .step = conjugated ? 4 : 8});
}

// General products by columns: a sum for each element.
template <class T, class Int>
constexpr SumPlan general_sum(bool conjugated) {
  constexpr bool wide = sizeof(Int) == 8;
  if (std::same_as<T, float>) return plan({.lanes = 8, .fused = wide ? fused : separate});
  if (std::same_as<T, double>)
    return wide ? plan({.lanes = 4, .fused = fused}) : plan({.lanes = 2});
  if (std::same_as<T, ComplexFloat>)
    return wide || conjugated ? plan({.lanes = 4}) : plan({.lanes = 2});
  return wide && !conjugated ? plan({.accumulators = 2, .lanes = 2}) : plan({.lanes = 2});
}

// y := alpha * op(A) * x + beta * y, each column in the order of one vector.
template <bool conjugated, int count, class T, class Int>
[[gnu::noinline]] void gather_rows(Range rows, const Csr<T, Int>& a, T alpha,
                                   SeparateColumns<const T> x, SeparateColumns<T> y, T beta) {
  const bool overwrite = is_zero(beta);
  const FetchPages fetch(a, rows.begin, rows.end);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    if constexpr (count == 1) fetch(row);  // others find the rows of a block in the caches
    T sums[count] = {};
    lane_sums<general_sum<T, Int>(conjugated)>(row.count, sums, [&]<class V>(int64_t i, int p) {
      const V value = load<V>(row.value + i), other = gather<V>(x.at(0, p), row.column + i);
      if constexpr (conjugated) return Factors<V>{other, conj(value)};
      if constexpr (lanes<V> == 1) return Factors<V>{other, value};
      return Factors<V>{value, other};
    });
    EACH(p, count) {
      const T product = scaled(sums[p], alpha);
      T& target = *y.at(r, p);
      target = overwrite ? product : add_scaled(product, target, beta);
    }
  }
}

// What a kernel does to some columns of C before it adds at any row.
template <bool by_columns, class T>
void scale_columns(int64_t rows, Range columns, T beta, Operand<T> c) {
  const int64_t width = columns.end - columns.begin;
  if (by_columns)
    scale(rows, width, beta, c.first + columns.begin * c.ld, c.ld);
  else
    scale(width, rows, beta, c.first + columns.begin, c.ld);
}

}  // namespace qel::spblas

// Exports a product with many columns through multiply_columns<by_columns>() of the including file.
#define QEL_CSR_MMOUT(name, build, Int, p, T)                                                \
  QEL_EXPORT void build##p##csr##name##__mmout_par(QEL_CSR_MMOUT_PAR(T, Int)) {              \
    constexpr auto v = qel::spblas::variant(#name);                                          \
    if (*last < *first) return;                                                              \
    const qel::spblas::StoredCsr<T, Int> a{                                                  \
        {val, indx, pntrb, pntre}, v.base, qel::is_conjugated(v.op)};                        \
    qel::spblas::multiply_columns<v.by_columns, T, Int>(                                     \
        v, {{int64_t{*first} - 1, *last}, m, n, k, *alpha, a, {b, *ldb}, {c, *ldc}, *beta}); \
  }
