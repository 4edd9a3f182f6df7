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
