#pragma once

#include "blas/level3/unpacked_rows.hpp"

namespace qel {

// The orders of the sums over a transposed A. The rows of a column go in pairs from the first one
// on; a last row without a partner is alone. A transposed B has orders of its own.
template <class T>
struct RowSums;
template <>
struct RowSums<double> {
  static constexpr SumPlan first = plan({2, 4, 16, fused}, {1, 4, 4, separate}),
                           second = plan({1, 4, 16, separate}, {1, 4, 4, separate}),
                           lone = plan({4, 4, 16, fused}, {1, 4, 4, separate}),
                           first_transposed = plan({2, 4, 16, fused}, {1, 4, 4, fused}),
                           second_transposed = plan({1, 4, 16, 1}, {1, 4, 4, fused}),
                           lone_transposed = plan({4, 2, 8, fused});
};
template <>
struct RowSums<float> {
  static constexpr SumPlan first = plan({2, 8, 16, fused}, {1, 8, 8, separate}),
                           second = plan({1, 8, 16, separate}, {1, 8, 8, separate}),
                           lone = plan({2, 8, 16, fused}), first_transposed = lone,
                           second_transposed = plan({1, 8, 16, fused}), lone_transposed = lone;
};
template <>
struct RowSums<ComplexDouble> {
  static constexpr SumPlan first = plan({1, 2, 4}), second = first, lone = plan({2, 2, 4}),
                           first_transposed = first, second_transposed = first,
                           lone_transposed = plan({1, 2, 8});
};
template <>
struct RowSums<ComplexFloat> {
  static constexpr SumPlan first = plan({1, 4, 8}), second = first, lone = first,
                           first_transposed = first, second_transposed = first,
                           lone_transposed = first;
};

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
    using Sums = RowSums<T>;
    // A real sum that overwrites C is the same in every row.
    const bool alike = !Complex<T> && is_zero(beta), plain_b = !is_transposed(opb);
    for (int64_t i = begin; i < end; ++i) {
      const int64_t place = i - begin;
      const bool lone = alike || (i == end - 1 && place % 2 == 0);
      const T s = plain_b     ? lone        ? sum<Sums::lone>(i)
                                : place % 2 ? sum<Sums::second>(i)
                                            : sum<Sums::first>(i)
                      : alike ? sum<SumPlan{{}, true}>(i)
                  : lone      ? sum<Sums::lone_transposed>(i)
                  : place % 2 ? sum<Sums::second_transposed>(i)
                              : sum<Sums::first_transposed>(i);
      write_sum(s, alpha, beta, c[i]);
    }
  }

 private:
  template <int depth>
  void add_terms(int64_t l) const {
    const bool plain = !is_transposed(opa);
    T factor[depth];
    for (int t = 0; t < depth; ++t) factor[t] = scaled(b[l + t], alpha);
    each_row<T>(begin, end, [&]<class V>(int64_t i) {
      V sum = load<V>(c + i);
      for (int t = 0; t < depth; ++t) {
        const Line<T> x = plain ? Line<T>{a + (l + t) * lda} : Line<T>{a + l + t, lda};
        const V element = x.template get<V>(i), by = splat<V>(factor[t]);
        sum = led_rows<T>(1) ? add_product<true>(sum, by, element)
                             : add_product<true>(sum, element, by);
      }
      store(c + i, sum);
    });
  }

  // The element of b leads in complex products. With both operands transposed that of A does, in
  // single precision and without conjugation not in the last single terms.
  template <SumPlan order>
  T sum(int64_t i) const {
    const Line<T> x{a + i * lda, 1, is_conjugated(opa)};
    const bool a_leads = opa == Op::transpose && is_transposed(opb),
               a_leads_single = a_leads && is_conjugated(opb) && std::same_as<T, ComplexDouble>;
    return lane_sum<order>(k, T{}, [&]<class V>(int64_t l) {
      const V of_a = x.template get<V>(l), of_b = b.template get<V>(l);
      return (lanes<V> == 1 ? a_leads_single : a_leads) ? Factors<V>{of_a, of_b}
                                                        : Factors<V>{of_b, of_a};
    });
  }
};

}  // namespace qel
