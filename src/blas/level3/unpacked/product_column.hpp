#pragma once

#include "base/options.hpp"
#include "blas/level2/column_sums.hpp"
#include "blas/level3/unpacked/rows.hpp"

namespace qel {

// The orders of the sums over a transposed A. The rows of a column go in pairs from the first one
// on; a last row without a partner is alone.
struct RowSums {
  SumPlan first, second, lone;
};
template <class T>
constexpr RowSums row_sums(bool transposed_b) {
  using Sums = ColumnSums<T>;
  if (!transposed_b || std::same_as<T, ComplexFloat>)
    return {Sums::first, Sums::second, Sums::alone};
  if (std::same_as<T, float>)
    return {Sums::alone, plan({.lanes = 8, .step = 16, .fused = fused}), Sums::alone};
  if (std::same_as<T, ComplexDouble>) return {Sums::first, Sums::first, Sums::strided};
  return {fused_sum<T>, plan({.lanes = 4, .step = 16, .fused = 1}, {.lanes = 4, .fused = fused}),
          Sums::strided};
}

// Column j of op(B).
template <class T>
Line<T> column_of(Op op, const T* b, int64_t ldb, int64_t j) {
  return is_transposed(op) ? Line<T>{b + j, ldb, is_conjugated(op)} : Line<T>{b + j * ldb};
}

// The product for the rows from begin to end of one column of C.
template <class T>
struct ProductColumn {
  int64_t begin, end, k;
  T alpha;
  Op opa, opb;
  const T* a;
  int64_t lda;
  Line<T> b;
  T* c;

  // C += op(A) * (alpha * b), one term after the other.
  void add() const {
    int64_t l = 0;
    for (; l + 4 <= k; l += 4) add_terms<4>(l);
    for (; l < k; ++l) add_terms<1>(l);
  }

  // C := alpha * (op(A) * b) + beta * C, each element from a finished sum.
  void write_sums(T beta) const {
    if (is_transposed(opb))
      write_all<true>(beta);
    else
      write_all<false>(beta);
  }

 private:
  template <int depth>
  void add_terms(int64_t l) const {
    const bool plain = !is_transposed(opa);
    T factor[depth];
    EACH(t, depth) factor[t] = scaled(b[l + t], alpha);
    each_row<T>(begin, end, [&]<class V>(int64_t i) {
      V sum = load<V>(c + i);
      EACH(t, depth) {
        const Line<T> x = plain ? Line<T>{a + (l + t) * lda} : Line<T>{a + l + t, lda};
        const V element = x.template get<V>(i), by = splat<V>(factor[t]);
        sum = led_rows<T>(1) ? add_product<true>(sum, by, element)
                             : add_product<true>(sum, element, by);
      }
      store(c + i, sum);
    });
  }

  template <bool transposed_b>
  void write_all(T beta) const {
    constexpr RowSums order = row_sums<T>(transposed_b);
    int64_t i = begin;
    if constexpr (Complex<T>) {
      for (; i + 4 <= end; i += 4) write_rows<order.first, transposed_b, 4>(i, beta);
      for (; i + 2 <= end; i += 2) write_rows<order.first, transposed_b, 2>(i, beta);
    } else if (is_zero(beta)) {  // all rows alike
      constexpr SumPlan alike = transposed_b ? SumPlan{{}, Rest::fused} : order.lone;
      for (; i < end; ++i) write_rows<alike, transposed_b, 1>(i, beta);
    } else {
      for (; i + 2 <= end; i += 2) {
        write_rows<order.first, transposed_b, 1>(i, beta);
        write_rows<order.second, transposed_b, 1>(i + 1, beta);
      }
    }
    if (i < end) write_rows<order.lone, transposed_b, 1>(i, beta);
  }

  // The element of b leads in complex products. With both operands transposed that of A does, but
  // in the last single terms only in double precision with conjugation.
  template <SumPlan order, bool transposed_b, int count>
  void write_rows(int64_t i, T beta) const {
    const bool a_leads = transposed_b && opa == Op::transpose,
               a_leads_single = a_leads && is_conjugated(opb) && std::same_as<T, ComplexDouble>;
    T sums[count] = {};
    lane_sums<order>(k, sums, [&]<class V>(int64_t l, int s) {
      const V x = load<V>(a + (i + s) * lda + l), of_a = is_conjugated(opa) ? conj(x) : x,
              of_b = transposed_b ? b.template get<V>(l) : load<V>(b.at + l);
      return (lanes<V> == 1 ? a_leads_single : a_leads) ? Factors<V>{of_a, of_b}
                                                        : Factors<V>{of_b, of_a};
    });
    for (int s = 0; s < count; ++s) write_sum(sums[s], alpha, beta, c[i + s]);
  }
};

}  // namespace qel
