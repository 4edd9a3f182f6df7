#pragma once

// Sums in double precision over elements of any.

#include "simd/vec.hpp"

namespace qel::sparse {

// Single precision widened, double precision as it is.
template <class T>
using Wide = std::conditional_t<sizeof(Real<T>) == 8, T,
                                std::conditional_t<Complex<T>, ComplexDouble, double>>;
template <class To, class T>
inline To converted(T x) {
  if constexpr (Complex<T>)
    return {Real<To>(x.re), Real<To>(x.im)};
  else
    return x;
}
template <class To, class T, int N>
inline Vec<To, N> converted(Vec<T, N> x) {
  return {__builtin_convertvector(x.v, typename Vec<To, N>::Native)};
}

}  // namespace qel::sparse
