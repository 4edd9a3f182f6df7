#pragma once

#include <cmath>

#include "simd/vec.hpp"

namespace qel {

// |x|; for a complex element |re| + |im|.
template <class T>
constexpr Real<T> magnitude(T x) {
  if constexpr (Complex<T>)
    return magnitude(x.re) + magnitude(x.im);
  else
    return std::abs(x);
}

// The same per lane, as reals; that of a complex element stands in both of its places.
template <class T, int N>
inline auto magnitude(Vec<T, N> x) {
  using Reals = Vec<Real<T>, Vec<T, N>::reals>;
  typedef detail::IntOf<T> Ints __attribute__((vector_size(sizeof x)));
  x.v = (typename Vec<T, N>::Native)((Ints)x.v & ~(Ints)splat<Reals>(Real<T>(-0.0)).v);
  if constexpr (Complex<T>) x = x + swap_parts(x);
  return Reals{x.v};
}

}  // namespace qel
