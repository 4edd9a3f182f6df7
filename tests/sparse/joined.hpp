#pragma once

// Complex products that join a sum by fused steps alone, or only with the real part of the first
// factor: plain models for the tests of orders.

#include <cmath>

#include "base/complex.hpp"

namespace qel::test {

template <class T>
T fused(T sum, T a, T b) {
  if constexpr (Complex<T>)
    return {std::fma(-a.im, b.im, std::fma(a.re, b.re, sum.re)),
            std::fma(a.re, b.im, std::fma(a.im, b.re, sum.im))};
  else
    return std::fma(a, b, sum);
}
template <class T>
T half_fused(T sum, T lead, T other) {
  if constexpr (Complex<T>)
    return {std::fma(lead.re, other.re, sum.re) - rounded(lead.im * other.im),
            std::fma(lead.re, other.im, sum.im) + rounded(lead.im * other.re)};
  else
    return std::fma(lead, other, sum);
}

}  // namespace qel::test
