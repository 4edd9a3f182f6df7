#pragma once

// References are computed in a wider type, by the plain definition of the operation.

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <limits>

#include "base/complex.hpp"

namespace qel::test {

template <class T>
using Wide = std::conditional_t<Complex<T>, std::complex<long double>, long double>;

template <class T>
Wide<T> wide(T x) {
  if constexpr (Complex<T>)
    return {x.re, x.im};
  else
    return x;
}

template <class T>
Wide<T> conjugate(Wide<T> x) {
  if constexpr (Complex<T>)
    return std::conj(x);
  else
    return x;
}

template <class T>
inline constexpr long double epsilon = std::numeric_limits<Real<T>>::epsilon();

// |got - want| in units of epsilon * size, where `size` is the sum of the magnitudes that went into
// the result (at least the smallest normal number). Equal infinities and two NaN have no distance.
template <class T>
long double distance(T got, Wide<T> want, long double size) {
  const Wide<T> x = wide(got);
  const long double gap = std::abs(x - want);
  if (std::isfinite(gap))
    return gap / (epsilon<T> * std::max<long double>(size, std::numeric_limits<Real<T>>::min()));
  if constexpr (!Complex<T>)
    if (x == want || (std::isnan(x) && std::isnan(want))) return 0;
  return std::numeric_limits<long double>::infinity();
}

// A result that is a sum of terms, and the sum of their magnitudes, by which its error is judged.
template <class T>
struct Sum {
  Wide<T> value{};
  long double size = 0;
  Sum() = default;
  Sum(T beta, T old) {  // the latter is not read when beta is zero
    if (!(beta == T{})) add(wide(beta) * wide(old));
  }
  void add(Wide<T> term) { value += term, size += std::abs(term); }
};
template <class T>
long double distance(T got, const Sum<T>& want) {
  return distance(got, want.value, want.size);
}

}  // namespace qel::test
