#pragma once

// How complex products join a sum, beside the finished ones of add_product(), and the orders in
// which rows of products add them up.

#include "sparse/shared/subtract.hpp"

namespace qel::sparse {

// The real part of `lead` by a fused step, then the products with its imaginary part, rounded.
template <class V>
inline V add_half_fused(V sum, V lead, V other) {
  if constexpr (requires { real_parts(lead); })
    return add_alternately(fma(real_parts(lead), other, sum),
                           multiply_parts(imaginary_parts(lead), swap_parts(other)));
  else
    return fma(lead, other, sum);
}

// Groups of four or eight that are added up by themselves; the rest from its end.
inline constexpr SumPlan fours = plan({.lanes = 4, .folded = true}, Rest::backwards);
template <class T>
inline constexpr SumPlan eights =
    std::same_as<T, double>
        ? plan({.lanes = 4, .step = 8, .fused = fused, .folded = true, .turned = true},
               Rest::backwards)
        : plan({.lanes = 8, .folded = true}, Rest::backwards);

// The entries of a row within its slice.
template <class T, class Int>
constexpr SumPlan slice_row_order() {
  if (Complex<T>) return in_lanes<T>(2, std::same_as<T, ComplexFloat> ? fused : separate);
  if (sizeof(Int) == 8) return eights<T>;
  return std::same_as<T, double> ? in_lanes<T>(8) : fours;
}

}  // namespace qel::sparse
