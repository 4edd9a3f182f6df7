#pragma once

// How the dot products of band and packed columns with a vector are summed.

#include "blas/rows.hpp"
#include "simd/lane_sum.hpp"

namespace qel {

// Who leads the complex products of a sum, in its whole rounds and in the rest.
struct Leads {
  bool matrix_in_rounds, matrix_in_rest;
};
inline constexpr Leads matrix_leads{true, true}, vector_leads{false, false};

// The factors of rows i and on of a column, conjugated or not, and of the vector x.
template <Leads leads, bool conjugated, class V, class A, class X>
inline Factors<V> factors(A a, X x, int64_t i) {
  const V stored = rows<V>(a, i), element = conjugated ? conj(stored) : stored,
          other = rows<V>(x, i);
  if constexpr (lanes < V >> 1 ? leads.matrix_in_rounds : leads.matrix_in_rest)
    return {element, other};
  else
    return {other, element};
}

// The orders that general and triangular bands share. Adjacent columns are summed in pairs, an odd
// one alone; beside a strided vector each column stands for itself.
template <class T>
struct ColumnSums;

template <>
struct ColumnSums<float> {
  static constexpr SumPlan first = plan({2, 8, 16, fused}, {1, 8, 8, separate}),
                           second = plan({1, 8, 16, separate}, {1, 8, 8, separate}),
                           alone = plan({2, 8, 16, fused}), strided = alone,
                           strided_down = plan({8, 1, 8, fused}),
                           strided_pairs = plan({2, 8, 16, separate});
};
template <>
struct ColumnSums<double> {
  static constexpr SumPlan first = plan({2, 4, 16, fused}, {1, 4, 4, separate}),
                           second = plan({1, 4, 16, separate}, {1, 4, 4, separate}),
                           alone = plan({4, 4, 16, fused}, {1, 4, 4, separate}),
                           strided = plan({4, 2, 8, fused}), strided_down = strided,
                           strided_pairs = plan({2, 4, 16, 0b0011});
};
template <>
struct ColumnSums<ComplexFloat> {
  static constexpr SumPlan first = plan({1, 4, 8}), second = first, alone = first, strided = first,
                           strided_pairs = plan({1, 2, 4});
};
template <>
struct ColumnSums<ComplexDouble> {
  static constexpr SumPlan first = plan({1, 2, 4}), second = first, alone = plan({2, 2, 4}),
                           strided = plan({1, 2, 8}), strided_pairs = first;
};

}  // namespace qel
