#pragma once

// How complex products join a sum, beside the finished ones of add_product(). Real ones are fused.

#include "simd/vec.hpp"

namespace qel::sparse {

// By fused steps alone, two for each part.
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

}  // namespace qel::sparse
