#pragma once

// Reciprocals of pivots, by which a solve multiplies instead of dividing.

#include <cmath>
#include <limits>

#include "base/complex.hpp"

namespace qel {

// Whether the reciprocal of a pivot would overflow, underflow or lose bits. Beside an equal part,
// the reciprocal of a part is halved.
template <class T>
bool has_poor_reciprocal(T pivot) {
  using R = Real<T>;
  constexpr R small = std::numeric_limits<R>::min(), large = (Complex<T> ? R(0.5) : 1) / small;
  const auto poor = [](R x) {
    const R size = std::fabs(x);
    return (size > 0 && size < small) || (size >= large && std::isfinite(size));
  };
  if constexpr (Complex<T>)
    return poor(pivot.re) || poor(pivot.im);
  else
    return poor(pivot);
}

template <class T>
T reciprocal(T a, bool conjugated) {
  if constexpr (std::same_as<T, ComplexFloat>) {
    const double re = a.re, im = conjugated ? -a.im : a.im, s = 1 / (re * re + im * im);
    return {float(re * s), float(-(im * s))};
  } else if constexpr (Complex<T>) {
    const bool by_im = std::fabs(a.im) >= std::fabs(a.re);
    const auto larger = by_im ? a.im : a.re, ratio = (by_im ? a.re : a.im) / larger;
    const auto size = conjugated ? ratio * ratio + 1 : fma(ratio, ratio, 1.0);
    const auto s = 1 / (size * larger);
    const T inverse = by_im ? T{ratio * s, -s} : T{s, -(ratio * s)};
    return conjugated ? conj(inverse) : inverse;
  } else {
    return 1 / a;
  }
}

}  // namespace qel
