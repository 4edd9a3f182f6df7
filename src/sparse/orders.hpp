#pragma once

// How complex products join a sum, beside the finished ones of add_product(), and the orders in
// which rows of products add them up.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// By fused steps alone, two for each part. Real products are fused.
template <class V>
inline V add_fused(V sum, V a, V b) {
  if constexpr (requires { real_parts(a); })
    return fma(imaginary_parts(b), swap_parts(conj(a)), fma(real_parts(b), a, sum));
  else
    return fma(a, b, sum);
}

// The real part of `lead` by a fused step, then the products with its imaginary part, rounded.
template <class V>
inline V add_half_fused(V sum, V lead, V other) {
  if constexpr (requires { real_parts(lead); })
    return add_alternately(fma(real_parts(lead), other, sum),
                           multiply_parts(imaginary_parts(lead), swap_parts(other)));
  else
    return fma(lead, other, sum);
}

// A product whose parts join a sum one after the other: fused, or each of them rounded first.
template <class V>
struct Joining {
  V lead, other;
};
template <bool fused, class V>
[[gnu::always_inline]] inline V add_term(V sum, Joining<V> f) {
  if constexpr (fused)
    return add_fused(sum, f.other, f.lead);
  else if constexpr (requires { real_parts(sum); })
    return add_alternately(sum + multiply_parts(real_parts(f.lead), f.other),
                           multiply_parts(imaginary_parts(f.lead), swap_parts(f.other)));
  else
    return sum + f.lead * f.other;
}

// Groups of four or eight that are added up by themselves; the rest from its end.
inline constexpr SumPlan fours =
    plan({.accumulators = 1, .lanes = 4, .step = 4, .folded = true}, Rest::backwards);
template <class T>
inline constexpr SumPlan eights =
    std::same_as<T, double>
        ? plan({.accumulators = 1,
                .lanes = 4,
                .step = 8,
                .fused = fused,
                .folded = true,
                .turned = true},
               Rest::backwards)
        : plan({.accumulators = 1, .lanes = 8, .step = 8, .folded = true}, Rest::backwards);

// The entries of a row within its slice.
template <class T, class Int>
constexpr SumPlan slice_row_order() {
  if (Complex<T>) return in_lanes<T>(2, std::same_as<T, ComplexFloat> ? fused : separate);
  if (sizeof(Int) == 8) return eights<T>;
  return std::same_as<T, double> ? in_lanes<T>(8) : fours;
}

}  // namespace qel::sparse
