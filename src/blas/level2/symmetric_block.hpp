#pragma once

// y += alpha * A * x for a few neighbouring columns of a symmetric or Hermitian matrix of which one
// triangle is stored. One pass over the rows outside the block adds the columns to y and sums their
// products with x, which stand for the other triangle.

#include "blas/level2/column_sums.hpp"
#include "blas/level2/columns.hpp"
#include "blas/level2/ordered_sum.hpp"

namespace qel {

// How a block is added. The orders of y's rows know two more terms: D is the diagonal element, of
// which only the real part counts, and C closes the row with alpha times its sum.
struct SymmetricOrder {
  Uplo uplo;
  int columns;
  SumPlan sums = {};
  Leads leads = {};
  Order rows = {},
        last_rows = rows;  // y outside the block, in whole rounds of sums and behind them
  Block seeds = {};        // what the sums start with
  Block before = {};       // y in the block, before the rows outside it
  Block totals = {"+", "+", "+", "+"};  // the sums after those rows
  Block after = {};                     // y in the block again
  bool alpha_leads_x = false, alpha_leads_sum = false;
};

namespace detail {

template <bool alpha_leads, class Products>
struct SymmetricTerms : Products {
  using T = typename Products::Value;
  T diagonal, t, alpha, sum;

  template <char c>
  T onto(T y) const {
    if constexpr (c == 'D')
      return fma(diagonal, t, y);
    else if constexpr (c == 'C')
      return alpha_leads ? add_product<true>(y, alpha, sum) : add_product<true>(y, sum, alpha);
    else
      return Products::template onto<c>(y);
  }
};

// Element (r, c) of the whole matrix within the block that begins at j.
template <bool upper, class T, int count>
inline T element(const Column<const T> (&column)[count], int64_t j, int r, int c) {
  return upper == (r <= c) ? column[c].at[j + r] : conj(column[r].at[j + c]);
}

// What the rows of the block add to the sums.
template <Block orders, bool upper, class T, int count, class X>
inline void add_to_sums(const Column<const T> (&column)[count], int64_t j, X x, T (&sums)[count]) {
  unrolled<count>([&]<int c>(Constant<c>) {
    sums[c] = ordered_sum<orders[c]>(Terms{[&](int k) { return element<upper>(column, j, c, k); },
                                           [&](int k) { return x[j + k]; }, sums[c]});
  });
}

// What they get themselves, with t = alpha * x.
template <Block orders, bool upper, bool alpha_leads, class T, int count, class Y>
inline void add_to_rows(const Column<const T> (&column)[count], int64_t j, const T (&t)[count],
                        const T& alpha, const T (&sums)[count], Y y) {
  unrolled<count>([&]<int r>(Constant<r>) {
    if constexpr (orders[r].terms[0]) {
      T diagonal = column[r].at[j + r];
      if constexpr (Complex<T>) diagonal.im = diagonal.re;
      const Terms products{[&](int k) { return element<upper>(column, j, r, k); },
                           [&](int k) { return t[k]; }, T{y[j + r]}};
      y[j + r] = ordered_sum<orders[r]>(SymmetricTerms<alpha_leads, decltype(products)>{
          products, diagonal, t[r], alpha, sums[r]});
    }
  });
}

// A block of columns on its way through the rows.
template <SymmetricOrder order, class Triangle, class T, class X, class Y>
struct SymmetricBlock {
  using V = Vec<T>;
  static constexpr bool upper = order.uplo == Uplo::upper;
  static constexpr int count = order.columns;

  const Triangle& a;
  int64_t j;
  // A complex alpha in two registers would have to be put together through memory for each column.
  std::conditional_t<Complex<T> && (count > 1), const T&, T> alpha;
  X x;
  Y y;

  Column<const T> column[count];
  T t[count];                                                    // alpha * x
  V wide[count];                                                 // each t fills a register
  int64_t begin = upper ? 0 : j + count, end = upper ? j : a.n;  // rows that all columns have
  const T* next[count];  // columns that are fetched meanwhile
  T sums[count] = {};

  void gather() {
    // Twice the arithmetic of one product leaves the processor too little time to look ahead.
    constexpr int ahead = std::same_as<Triangle, BandTriangle<const T>> ? 8 : count;
    EACH(c, count) {
      column[c] = a(j + c);
      next[c] = a(j + ahead + c).at;
      if constexpr (Complex<T>) {  // from single numbers, it would come through memory
        const V element = splat<V>(x[j + c]), by = splat<V>(alpha);
        wide[c] = order.alpha_leads_x ? mul(by, element) : mul(element, by);
        t[c] = wide[c][0];
      } else {
        t[c] = x[j + c] * alpha;
        wide[c] = splat<V>(t[c]);
      }
      if (upper)
        begin = std::max(begin, column[c].begin);
      else
        end = std::min(end, column[c].end);
    }
  }

  // The row of a band that one of two columns has alone.
  void add_single_row() {
    const int c = upper ? 0 : 1;
    const int64_t i = upper ? column[c].begin : column[c].end - 1;
    if (upper ? i >= begin : i < end) return;
    y[i] = fma(column[c].at[i], t[c], y[i]);
    sums[c] = fma(column[c].at[i], x[i], sums[c]);
  }

  // What column c adds to its sum from row i on; with the last column, y takes all of them.
  template <class V>
  Factors<V> take(int64_t i, int c) const {
    if constexpr (sizeof(V) == 32) __builtin_prefetch(next[c] + i, 0, 2);
    const Factors<V> f = factors<order.leads, true, V>(column[c].at, x, i);
    if (c == count - 1) {
      const V sum = ordered_sum<(lanes<V> == 1 ? order.last_rows : order.rows)>(
          Terms{[&](int k) { return load_factor<V>(column[k].at + i); },
                [&](int k) { return first_lanes_of<V>(wide[k]); }, rows<V>(y, i)});
      store_rows(from(y, i), sum, lanes<V>);
    }
    return f;
  }
  void add_common_rows() {
    if constexpr (Complex<T> && std::same_as<Y, Strided<T>>) {
      // The sums take one row after the other, but what they add is formed in whole registers.
      static_assert(order.sums.stages[0].step == 0);
      for (; end - begin >= V::lanes; begin += V::lanes)
        EACH(c, count) {
          const Factors<V> f = take<V>(begin, c);
          const V product = mul(f.lead, f.other);
          EACH(l, V::lanes) sums[c] = sums[c] + product[l];
        }
    }
    lane_sums<order.sums>(end - begin, sums,
                          [&]<class V>(int64_t i, int c) { return take<V>(begin + i, c); });
  }

  template <Block for_sums, Block for_rows>
  void add_own_rows() {
    add_to_sums<for_sums, upper>(column, j, x, sums);
    add_to_rows<for_rows, upper, order.alpha_leads_sum>(column, j, t, alpha, sums, y);
  }
};

}  // namespace detail

template <SymmetricOrder order, class Triangle, class T, class X, class Y>
[[gnu::flatten]] inline void add_symmetric_block(const Triangle& a, int64_t j, const T& alpha, X x,
                                                 Y y) {
  detail::SymmetricBlock<order, Triangle, T, X, Y> block{a, j, alpha, x, y};
  block.gather();
  block.template add_own_rows<order.seeds, order.before>();
  if constexpr (!Complex<T> && order.columns == 2) block.add_single_row();
  block.add_common_rows();
  block.template add_own_rows<order.totals, order.after>();
}

}  // namespace qel
