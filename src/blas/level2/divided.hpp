#pragma once

#include "base/complex.hpp"

namespace qel {

// x / d by the textbook formula, in a type in which the squares of d's parts cannot overflow.
template <class T>
constexpr T divided(T x, T d) {
  if constexpr (Complex<T>) {
    using Wide = std::conditional_t<std::same_as<T, ComplexFloat>, double, long double>;
    const Wide re = x.re, im = x.im, dre = d.re, dim = d.im, square = dre * dre + dim * dim;
    return {static_cast<Real<T>>((re * dre + im * dim) / square),
            static_cast<Real<T>>((im * dre - re * dim) / square)};
  } else {
    return x / d;
  }
}

}  // namespace qel
