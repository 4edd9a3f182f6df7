#pragma once

// What the product with a packed triangle and its solution share: they take four columns at a time
// and the one to three that are left over singly. Orders of additions are texts, whose letters
// ordered_sum.hpp explains.

#include "base/export.hpp"
#include "blas/level2/column_sums.hpp"
#include "blas/level2/ordered_sum.hpp"

namespace qel {

// What an order depends on.
struct PackedCase {
  bool upper, adjacent;  // the stored triangle; whether x is
  bool conjugated = false, unit = false;
};

// How columns are applied to x without transposition.
struct ColumnOrder {
  int columns;
  Order rows, last_rows = rows;  // x outside the block, where `lanes` rows fit and behind them
  Block block, unit_block;       // x in the block, with a stored diagonal and with a unit one
  int lanes = 4;
};

// How the columns' products with x are summed for the transposes.
struct DotOrder {
  int columns;
  SumPlan sums = {};
  Leads leads = {};
  Block seeds = {}, unit_seeds = seeds;                    // before the rows outside the block
  Block block = {"+", "+", "+", "+"}, unit_block = block;  // behind them
  bool down = false;  // the rows outside the block, from the last one on
};

// body<alone>(j) for blocks of `width` columns and for the n % 4 columns left over, which come
// first or last.
template <int width, class Body>
inline void in_blocks(int64_t n, bool ascending, bool rest_first, const Body& body) {
  const int64_t rest = n % 4;
  for (int64_t done = 0; done < n;) {
    const bool alone = rest_first ? done < rest : done >= n - rest;
    const int64_t count = alone ? 1 : width, j = ascending ? done : n - done - count;
    if (alone)
      body(Constant<true>{}, j);
    else
      body(Constant<false>{}, j);
    done += count;
  }
}

// Some neighbouring columns, x beside them, and the rows outside their block.
template <int count, class T, class X>
struct PackedBlock {
  X x;
  int64_t j, begin, end;
  const T* column[count];
  T t[count];

  PackedBlock(const PackedTriangle<const T>& a, int64_t j, X x)
      : x(x),
        j(j),
        begin(a.uplo == Uplo::upper ? 0 : j + count),
        end(a.uplo == Uplo::upper ? j : a.n) {
    EACH(c, count) column[c] = a(j + c).at, t[c] = x[j + c];
  }

  // x := x + the products of the columns with t, in the stated order.
  template <ColumnOrder order>
  void update_rows() const {
    const Spread factor(t);
    in_rows(x, begin, end, [&]<class V>(int64_t i) {
      store(&x[i], ordered_sum<(lanes<V> < order.lanes ? order.last_rows : order.rows)>(
                       Terms{[&](int k) { return load<V>(column[k] + i); },
                             [&](int k) { return factor.template get<V>(k); }, rows<V>(x, i)}));
    });
  }

  // Adds the products of the columns with x to the sums, or takes them away.
  template <DotOrder order, bool conjugated, bool minus>
  void add_dots(T (&sums)[count]) const {
    const auto add = [&](auto x, const auto& column) {
      lane_sums<order.sums>(end - begin, sums, [&]<class V>(int64_t i, int c) {
        Factors<V> f = factors<order.leads, conjugated, V>(column(c), x, i);
        if (minus) f.lead = -f.lead;
        return f;
      });
    };
    if constexpr (order.down)
      add(back_from(x, end - 1), [&](int c) { return back_from(column[c], end - 1); });
    else
      add(from(x, begin), [&](int c) { return column[c] + begin; });
  }
};

}  // namespace qel

// The exports of a routine that is template <bool upper> void (op, triangle, unit, x).
#define QEL_PACKED_TRIANGLE(p, T, routine)                                                    \
  QEL_EXPORT void qel_blas_avx2_##p##routine(const char* uplo, const char* trans,             \
                                             const char* diag, const int64_t* n, const T* ap, \
                                             T* x, const int64_t* incx) {                     \
    using namespace qel;                                                                      \
    if (*n <= 0) return;                                                                      \
    const PackedTriangle<const T> a{ap, *n, decode_uplo(*uplo)};                              \
    const Op op = decode_op(*trans, Op::conjugate_transpose);                                 \
    const bool unit = decode_diag(*diag) == Diag::unit;                                       \
    with_vector(*n, x, *incx, [&](auto x) {                                                   \
      a.uplo == Uplo::upper ? routine<true>(op, a, unit, x) : routine<false>(op, a, unit, x); \
    });                                                                                       \
  }
