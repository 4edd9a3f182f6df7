#pragma once

// Products with a triangle, or with a matrix of which one triangle or the diagonal counts. Rows
// count from 0; what is indexed by columns is shifted by the index base.

#include "spblas/products.hpp"

namespace qel::spblas {

// The order in which the terms of a row join beta * y in triangular and anti-symmetric products.
// By rows entries go to accumulators * lanes sums in turn, which are added like lanes.
template <class T, class Int>
constexpr SumPlan row_order(bool by_columns, int base, bool conjugated) {
  constexpr bool wide = sizeof(Int) == 8, single = std::same_as<Real<T>, float>;
  if (by_columns) {
    if (!Complex<T>) return plan({2, single ? 8 : 4, 16, fused});
    if (single) return plan({2, 4, 8, separate});
    if (wide) return plan({2, 2, 4, separate});
    return base == 0
               ? plan(
                     {.accumulators = 4, .lanes = 2, .step = 8, .fused = separate, .in_turn = true})
               : plan({1, 2, 8, separate});
  }
  if (!Complex<T>) {
    if (wide) return plan({1, 2, 2, separate}, Rest::fused);
    return single ? SumPlan{} : plan({base == 0 ? 2 : 4, 2, 8, fused});
  }
  if (wide || (single && !conjugated)) return {};
  if (!single && base == 0) return plan({2, 2, 4, separate});
  return plan({1, 2, conjugated ? 4 : 8, separate});
}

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

// Entries on the diagonal in whole blocks of this length are rounded before they are added.
template <class T, class Int>
constexpr int diagonal_block(bool by_columns, int base) {
  constexpr bool wide = sizeof(Int) == 8;
  if (Complex<T> || (wide && !by_columns)) return 0;
  if (std::same_as<T, float>) return 8;
  if (wide) return 4;
  return base == 0 ? 8 : by_columns ? 16 : 0;
}
// y(r) := beta * y(r) + (alpha * value) * x(r) for the entries on the diagonal
template <int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void add_diagonal(Range rows, const StoredCsr<T, Int>& a, int block, T alpha, X x,
                                    Y y, T beta) {
  using Part = typename X::Part;
  const int base = a.base;
  const bool conjugated = a.conjugated;
  const bool overwrite = is_zero(beta);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const int64_t in_blocks = block > 0 && row.count > 0 ? row.count - row.count % block : 0;
    Part result[count], apart[count];
    EACH(p, count) {
      result[p] = overwrite ? Part{} : scaled(load<Part>(y.at(r, p)), splat<Part>(beta));
      apart[p] = -Part{};  // -0 changes nothing that it is added to
    }
    const auto next = [&](int64_t i) {
      while (i < row.count && row.column[i] != own) ++i;
      return i;
    };
    for (int64_t i = next(0); i < row.count; i = next(i + 1)) {
      const T value = conjugated ? conj(row.value[i]) : row.value[i];
      const Part factor = splat<Part>(scaled(value, alpha));
      EACH(p, count) {
        const Part element = load<Part>(x.at(own, p));
        if (i < in_blocks)
          apart[p] = add_product<false>(apart[p], element, factor);
        else
          result[p] = add_product<true>(result[p], element, factor);
      }
    }
    EACH(p, count) store(y.at(r, p), result[p] + apart[p]);
  }
}

}  // namespace qel::spblas
