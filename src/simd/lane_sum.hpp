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

namespace detail {

// The start value enters lane 0 of the first accumulator. Accumulators are added pairwise,
// (0+1)+(2+3), then the upper half of the lanes onto the lower half until one is left.
template <Stage stage, class T, class Terms>
inline void take_rounds(int64_t& i, int64_t n, T& total, const Terms& terms) {
  if (n - i < stage.step) return;
  using V = Pack<T, stage.lanes>;
  constexpr int groups = stage.step / stage.lanes, used = stage.accumulators;
  V sum[used] = {};
  T first[stage.lanes] = {total};
  sum[0] = load<V>(first);
  do {
    [&]<int... g>(std::integer_sequence<int, g...>) {
      (
          (void)[&] {
            const Factors<V> f = terms.template operator()<V>(i + g * stage.lanes);
            sum[g % used] =
                add_product<(stage.fused >> g & 1) != 0>(sum[g % used], f.lead, f.other);
          }(),
          ...);
    }
    (std::make_integer_sequence<int, groups>{});
    i += stage.step;
  } while (n - i >= stage.step);
#pragma GCC unroll 8
  for (int gap = 1; gap < used; gap *= 2)
#pragma GCC unroll 8
    for (int a = 0; a + gap < used; a += 2 * gap) sum[a] = sum[a] + sum[a + gap];
  total = sum_halves(sum[0]);
}

}  // namespace detail

// start + the sum of lead * other over n terms. `terms` is a generic lambda that gives the factors
// of the lanes<V> terms from i on: [&]<class V>(int64_t i) { return Factors{load<V>(a + i),
// load<V>(x + i)}; }
template <SumPlan order, class T, class Terms>
inline T lane_sum(int64_t n, T start, const Terms& terms) {
  int64_t i = 0;
  if constexpr (order.stages[0].step > 0) detail::take_rounds<order.stages[0]>(i, n, start, terms);
  if constexpr (order.stages[1].step > 0) detail::take_rounds<order.stages[1]>(i, n, start, terms);
  if constexpr (order.stages[2].step > 0) detail::take_rounds<order.stages[2]>(i, n, start, terms);
  for (; i < n; ++i) {
    const Factors<T> f = terms.template operator()<T>(i);
    start = add_product<order.fused_rest>(start, f.lead, f.other);
  }
  return start;
}

}  // namespace qel
