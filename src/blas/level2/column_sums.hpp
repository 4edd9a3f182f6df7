#pragma once

// How dot products of columns with a vector are summed.

#include "blas/level2/ordered_sum.hpp"
#include "blas/rows.hpp"
#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"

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

// The orders that general and triangular bands share, and products that are not packed. Adjacent
// columns are summed in pairs, an odd one alone; beside a strided vector each column stands for
// itself.
template <class T>
struct ColumnSums;

template <>
struct ColumnSums<float> {
  static constexpr SumPlan first =
                               plan({.accumulators = 2, .lanes = 8, .fused = fused}, {.lanes = 8}),
                           second = plan({.lanes = 8, .step = 16}, {.lanes = 8}),
                           alone = plan({.accumulators = 2, .lanes = 8, .fused = fused}),
                           strided = alone,
                           strided_down = plan({.accumulators = 8, .lanes = 1, .fused = fused}),
                           strided_pairs = plan({.accumulators = 2, .lanes = 8});
};
template <>
struct ColumnSums<double> {
  static constexpr SumPlan first = plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = fused},
                                        {.lanes = 4}),
                           second = plan({.lanes = 4, .step = 16}, {.lanes = 4}),
                           alone =
                               plan({.accumulators = 4, .lanes = 4, .fused = fused}, {.lanes = 4}),
                           strided = plan({.accumulators = 4, .lanes = 2, .fused = fused}),
                           strided_down = strided,
                           strided_pairs =
                               plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = 0b0011});
};
template <>
struct ColumnSums<ComplexFloat> {
  static constexpr SumPlan first = plan({.lanes = 4, .step = 8}), second = first, alone = first,
                           strided = first, strided_pairs = plan({.lanes = 2, .step = 4});
};
template <>
struct ColumnSums<ComplexDouble> {
  static constexpr SumPlan first = plan({.lanes = 2, .step = 4}), second = first,
                           alone = plan({.accumulators = 2, .lanes = 2}),
                           strided = plan({.lanes = 2, .step = 8}), strided_pairs = first;
};

// Sums of real columns that fuse every product, and those that fuse half of a round.
template <class T>
inline constexpr SumPlan fused_sum =
    plan({.accumulators = 2, .lanes = Vec<T>::lanes, .step = 16, .fused = fused},
         {.lanes = Vec<T>::lanes, .fused = fused});
template <class T>
inline constexpr SumPlan half_fused_sum =
    plan({.lanes = Vec<T>::lanes, .step = 16, .fused = (1u << 8 / Vec<T>::lanes) - 1},
         {.lanes = Vec<T>::lanes, .fused = fused});

// How the rows of neighbouring columns begin: each one lower than the last, or two at a time.
enum class RowShift { single, paired };

namespace detail {

// What the rounds of one stage leave in the lanes of a register.
template <Stage stage, std::floating_point T>
inline Vec<T> lanes_of_sum(int64_t count, T start, const T* a, const T* x) {
  using V = Vec<T>;
  constexpr int used = stage.accumulators;
  V sum[used];
#pragma GCC unroll 4
  for (V& s : sum) s = V{};
  sum[0] = first_lane<V>(start);
  for (int64_t i = 0; i < count; i += stage.step)
    unrolled<stage.step / V::lanes>([&]<int g>(Constant<g>) {
      constexpr bool fused = stage.fused >> g & 1;
      const int64_t at = i + g * V::lanes;
      sum[g % used] = add_product<fused>(sum[g % used], load<V>(x + at), load<V>(a + at));
    });
#pragma GCC unroll 4
  for (int gap = 1; gap < used; gap *= 2)
#pragma GCC unroll 4
    for (int s = 0; s + gap < used; s += 2 * gap) sum[s] = sum[s] + sum[s + gap];
  return sum[0];
}

}  // namespace detail

// The real sums of as many columns of a band as a register has lanes. Each is a lane_sum, but the
// lanes of all are added up together. Even and odd columns have plans with the same steps. a and x
// are the first row of the first column, `next` leads to the same row of the next column.
template <SumPlan even, SumPlan odd, RowShift shift, std::floating_point T, int width>
inline Vec<T> sums_across(int64_t count, const T (&start)[width], const T* a, int64_t next,
                          const T* x) {
  using V = Vec<T>;
  using Pairs =
      Vec<std::conditional_t<std::same_as<T, float>, ComplexFloat, ComplexDouble>, width / 2>;
  const auto row = [](int c) { return shift == RowShift::paired ? c / 2 * 2 : c; };
  V total;
  EACH(c, width) total.v[c] = start[c];
  int64_t i = 0;
  unrolled<2>([&]<int s>(Constant<s>) {
    constexpr Stage stages[] = {even.stages[s], odd.stages[s]};
    constexpr int step = stages[0].step;
    if constexpr (step > 0)
      if (count - i >= step) {
        const int64_t taken = (count - i) / step * step;
        V each[width];
        unrolled<width>([&]<int c>(Constant<c>) {
          each[c] = detail::lanes_of_sum<stages[c % 2]>(taken, total[c], a + c * next + row(c) + i,
                                                        x + row(c) + i);
        });
        transpose(each);
#pragma GCC unroll 4
        for (int gap = width / 2; gap > 0; gap /= 2)
          EACH(l, gap) each[l] = each[l] + each[l + gap];
        total = each[0], i += taken;
      }
  });
  if (const int64_t rest = count - i; rest > 0) {
    V element[width];
    EACH(c, width) element[c] = load_partial<V>(a + c * next + row(c) + i, rest);
    transpose(element);
    EACH(l, width - 1)
      if (l < rest) {
        V other = load<V>(x + i + l);
        if (shift == RowShift::paired) other = {real_parts(Pairs{other.v}).v};  // even lanes twice
        total = total + element[l] * other;
      }
  }
  return total;
}

}  // namespace qel
