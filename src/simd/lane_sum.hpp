#pragma once

// Dot products with a stated order of additions. The order is data: a plan of stages, each of which
// takes whole rounds of terms and hands what it has to the next one.

#include <utility>

#include "simd/vec.hpp"

namespace qel {

inline constexpr uint32_t fused = ~0u, separate = 0;

struct Stage {
  int accumulators;  // vectors of partial sums; the groups of a round go to them in turn
  int lanes;         // terms in a group, one to a lane
  int step;          // terms in a round
  uint32_t
      fused;  // bit g: group g of a round is added by an fma; clear: its products are rounded first
};

// Up to three stages for whole rounds; the terms that are left are added one by one.
struct SumPlan {
  Stage stages[3];  // an unused stage has step 0
  bool fused_rest;
};

constexpr SumPlan plan(Stage first, bool fused_rest = false) { return {{first}, fused_rest}; }
constexpr SumPlan plan(Stage first, Stage second, bool fused_rest = false) {
  return {{first, second}, fused_rest};
}
constexpr SumPlan plan(Stage first, Stage second, Stage third, bool fused_rest = false) {
  return {{first, second, third}, fused_rest};
}

template <class V>
struct Factors {
  V lead, other;
};
// Terms of another kind bring an overload of their own.
template <bool fused, class V>
inline V add_term(V sum, Factors<V> f) {
  return add_product<fused>(sum, f.lead, f.other);
}

namespace detail {

// The start value enters lane 0 of the first accumulator. Accumulators are added pairwise,
// (0+1)+(2+3), then the upper half of the lanes onto the lower half until one is left.
template <Stage stage, int count, class T, class Terms>
inline void take_rounds(int64_t& i, int64_t n, T (&total)[count], const Terms& terms) {
  if (n - i < stage.step) return;
  using V = Pack<T, stage.lanes>;
  constexpr int groups = stage.step / stage.lanes, used = stage.accumulators;
  V sum[count][used] = {};
#pragma GCC unroll 8
  for (int s = 0; s < count; ++s) sum[s][0] = first_lane<V>(total[s]);
  do {
    [&]<int... g>(std::integer_sequence<int, g...>) {
      (
          (void)[&] {
#pragma GCC unroll 8
            for (int s = 0; s < count; ++s) {
              sum[s][g % used] = add_term<(stage.fused >> g & 1) != 0>(
                  sum[s][g % used], terms.template operator()<V>(i + g * stage.lanes, s));
            }
          }(),
          ...);
    }
    (std::make_integer_sequence<int, groups>{});
    i += stage.step;
  } while (n - i >= stage.step);
#pragma GCC unroll 8
  for (int s = 0; s < count; ++s) {
#pragma GCC unroll 8
    for (int gap = 1; gap < used; gap *= 2)
#pragma GCC unroll 8
      for (int a = 0; a + gap < used; a += 2 * gap) sum[s][a] = sum[s][a] + sum[s][a + gap];
    total[s] = sum_halves(sum[s][0]);
  }
}

}  // namespace detail

// Adds lead * other over n terms to each of a few sums that share loads. `terms` is a generic
// lambda that gives the factors of sum s for the lanes<V> terms from i on:
// [&]<class V>(int64_t i, int s) { return Factors{load<V>(a[s] + i), load<V>(x + i)}; }
template <SumPlan order, int count, class T, class Terms>
inline void lane_sums(int64_t n, T (&sums)[count], const Terms& terms) {
  int64_t i = 0;
  if constexpr (order.stages[0].step > 0) detail::take_rounds<order.stages[0]>(i, n, sums, terms);
  if constexpr (order.stages[1].step > 0) detail::take_rounds<order.stages[1]>(i, n, sums, terms);
  if constexpr (order.stages[2].step > 0) detail::take_rounds<order.stages[2]>(i, n, sums, terms);
  for (; i < n; ++i)
#pragma GCC unroll 8
    for (int s = 0; s < count; ++s)
      sums[s] = add_term<order.fused_rest>(sums[s], terms.template operator()<T>(i, s));
}

// start + one such sum; its terms have no s.
template <SumPlan order, class T, class Terms>
inline T lane_sum(int64_t n, T start, const Terms& terms) {
  T sum[1] = {start};
  lane_sums<order>(n, sum,
                   [&]<class V>(int64_t i, int) { return terms.template operator()<V>(i); });
  return sum[0];
}

}  // namespace qel
