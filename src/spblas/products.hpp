#pragma once

// Products with every entry of a row, or with those of a triangle where they are transposed. Rows
// count from 0; what is indexed by columns is shifted by the index base.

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

// ---- general products by rows: beta * y first, then the terms x * (alpha * value) ----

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

// sums += factor * x(column)
template <RowOrder order, bool fused, int count, class T, class X>
inline void add_entry(typename X::Part (&sums)[count], X x, int64_t column, T factor) {
  using Part = typename X::Part;
  const Part weight = splat<Part>(factor);
  EACH(p, count) {
    const Part element = load<Part>(x.at(column, p));
    sums[p] = order.x_leads ? add_product<fused>(sums[p], element, weight)
                            : add_product<fused>(sums[p], weight, element);
  }
}

// y := beta * y + alpha * op(A) * x for real matrices and single columns. alpha meets the values of
// a few entries at once.
template <RowOrder order, int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void add_rows(Range rows, const StoredCsr<T, Int>& a, T alpha, X x, Y y, T beta) {
  using Part = typename X::Part;
  using V = Vec<T>;
  const bool conjugated = a.conjugated;
  const bool overwrite = is_zero(beta);
  const auto weighted = [&]<class W>(W value) {
    return scaled(conjugated ? conj(value) : value, splat<W>(alpha));
  };
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    fetch_row_ahead<count>(a, r, rows.all, x);
    Part sums[count];
    EACH(p, count) sums[p] = overwrite ? Part{} : scaled(load<Part>(y.at(r, p)), splat<Part>(beta));
    int64_t i = 0;
    for (; i + V::lanes <= row.count; i += V::lanes) {
      const V factors = weighted(load<V>(row.value + i));
      if constexpr (Complex<T>) {  // the products in lanes, too
        const V elements = gathered<V>([&](int k) { return x.at(row.column[i + k], 0); });
        const V products = order.x_leads ? mul(elements, factors) : mul(factors, elements);
        EACH(k, V::lanes) sums[0] = sums[0] + products[k];
      } else {
        T factor[V::lanes];
        store(factor, factors);
#pragma GCC unroll 4
        for (int k = 0; k < V::lanes; k += 2) {
          add_entry<order, order.first>(sums, x, row.column[i + k], factor[k]);
          add_entry<order, order.second>(sums, x, row.column[i + k + 1], factor[k + 1]);
        }
      }
    }
    for (; i + 2 <= row.count; i += 2) {
      add_entry<order, order.first>(sums, x, row.column[i], weighted(row.value[i]));
      add_entry<order, order.second>(sums, x, row.column[i + 1], weighted(row.value[i + 1]));
    }
    if (i < row.count) add_entry<order, true>(sums, x, row.column[i], weighted(row.value[i]));
    EACH(p, count) store(y.at(r, p), sums[p]);
  }
}

enum class Start { zero, scaled, old };

// y := start + sum of factor[i] * x(column[i])
template <RowOrder order, int count, class T, class Int, class X, class Y>
inline void add_weighted(int64_t entries, const Int* column, const T* factor, Start start, T beta,
                         X x, Y y) {
  using Part = typename X::Part;
  Part sums[count];
  EACH(p, count) {
    sums[p] = start == Start::zero ? Part{} : load<Part>(y.at(0, p));
    if (start == Start::scaled) sums[p] = scaled(sums[p], splat<Part>(beta));
  }
  for (int64_t i = 0; i < entries; ++i) add_entry<order, true>(sums, x, column[i], factor[i]);
  EACH(p, count) store(y.at(0, p), sums[p]);
}

// The same for complex matrices and several columns. There alpha * value costs as much as two
// terms: it is formed once for all columns and waits in a buffer. A longer row goes in pieces.
template <RowOrder order, class T, class Int>
[[gnu::noinline, gnu::flatten]] void add_complex_rows(Range rows, Range columns,
                                                      const StoredCsr<T, Int>& a, T alpha,
                                                      Operand<const T> b, Operand<T> c, T beta) {
  using V = Vec<T>;
  const bool conjugated = a.conjugated;
  constexpr int64_t most = 256;
  T factor[most];
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    Row<T, Int> row = a[r];
    Start start = is_zero(beta) ? Start::zero : Start::scaled;
    do {
      const int64_t entries = std::min(row.count, most);
      for (int64_t i = 0; i < entries; i += V::lanes) {
        const T* const from = row.value + i;
        const int64_t left = entries - i;
        const V value = left < V::lanes ? load_repeated<V>(from, left) : load<V>(from);
        store(factor + i, scaled(conjugated ? conj(value) : value, splat<V>(alpha)));
      }
      for_panels<false, 8>({r, r + 1}, columns, b, c, [&](auto count, Range, auto x, auto y) {
        fetch_row_ahead<count>(a, r, rows.end, x);
        y.first += r * c.ld;
        add_weighted<order, count>(entries, row.column, factor, start, beta, x, y);
      });
      start = Start::old;
      row = {row.value + most, row.column + most, row.count - most};
    } while (row.count > 0);
  }
}

// ---- general products by columns: a sum for each element ----

template <class T, class Int>
constexpr SumPlan general_sum(bool conjugated) {
  constexpr bool wide = sizeof(Int) == 8;
  if (std::same_as<T, float>) return plan({1, 8, 8, wide ? fused : separate});
  if (std::same_as<T, double>) return wide ? plan({1, 4, 4, fused}) : plan({1, 2, 2, separate});
  if (std::same_as<T, ComplexFloat>)
    return wide || conjugated ? plan({1, 4, 4, separate}) : plan({1, 2, 2, separate});
  return wide && !conjugated ? plan({2, 2, 4, separate}) : plan({1, 2, 2, separate});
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

// ---- transposed products ----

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

struct ScatterOrder {
  int step = 1;  // in `c` the value leads behind the last whole step of a row, a power of two
  bool fused_unit = false;  // how alpha * x of a unit diagonal is added; else it is rounded first
};
template <class T, class Int>
constexpr ScatterOrder scatter_order(const Variant& v) {
  constexpr bool wide = sizeof(Int) == 8;
  ScatterOrder order{.fused_unit = !wide && !v.by_columns};
  if (std::same_as<T, ComplexFloat> && v.unit && (v.by_columns || !wide))
    order.step = v.by_columns || v.base == 1 || !is_conjugated(v.op) ? 4 : 2;
  return order;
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
