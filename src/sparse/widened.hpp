#pragma once

// Single precision, and sums in double precision over elements of any.

#include "simd/vec.hpp"

namespace qel::sparse {

template <class T>
concept SinglePrecision = sizeof(Real<T>) == sizeof(float);

// Single precision widened, double precision as it is.
template <class T>
using Wide = std::conditional_t<!SinglePrecision<T>, T,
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
  using Native = typename Vec<To, N>::Native;
  if constexpr (sizeof x.v == 16 && sizeof(Native) == 32)  // the compiler would halve them
    return {(Native)_mm256_cvtps_pd((__m128)x.v)};
  else if constexpr (sizeof x.v == 32 && sizeof(Native) == 16)
    return {(Native)_mm256_cvtpd_ps((__m256d)x.v)};
  else
    return {__builtin_convertvector(x.v, Native)};
}

}  // namespace qel::sparse
