#pragma once

#include "base/complex.hpp"

namespace qel {

// x / d by the textbook formula, computed in the type Wide.
template <class Wide, Complex T>
constexpr T divided_in(T x, T d) {
  const Wide re = x.re, im = x.im, dre = d.re, dim = d.im;
  const Wide square = rounded(dre * dre) + rounded(dim * dim);
  return {static_cast<Real<T>>((rounded(re * dre) + rounded(im * dim)) / square),
          static_cast<Real<T>>((rounded(im * dre) - rounded(re * dim)) / square)};
}

// The same in a type in which the squares of d's parts cannot overflow.
template <class T>
constexpr T divided(T x, T d) {
  if constexpr (Complex<T>)
    return divided_in<std::conditional_t<std::same_as<T, ComplexFloat>, double, long double>>(x, d);
  else
    return x / d;
}

}  // namespace qel
