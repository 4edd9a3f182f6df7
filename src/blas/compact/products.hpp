#pragma once

// Products of lanes. Each part of a complex product is the sum of two real ones: one is rounded
// first, the other joins it in a fused step. Which one is part of a result, so it is always named.

#include <cmath>
#include <limits>

#include "blas/compact/lanes.hpp"

namespace qel::compact {

enum class Re { rr, ii };  // which partial product is fused in the real part
enum class Im { ri, ir };  // the real part of x times the imaginary part of y, or the other one

template <Re re = Re::rr, Im im = Im::ri, class V>
[[gnu::always_inline]] inline Split<V> product(Split<V> x, Split<V> y) {
  return {re == Re::rr ? fma(x.re, y.re, -(x.im * y.im)) : fnma(x.im, y.im, x.re * y.re),
          im == Im::ri ? fma(x.re, y.im, x.im * y.re) : fma(x.im, y.re, x.re * y.im)};
}
template <Re = Re::rr, Im = Im::ri, class V>
[[gnu::always_inline]] inline V product(V x, V y) {
  return x * y;
}

// -(x * y), each part being one sum: it differs from the negated product in the sign of a zero.
template <Re re = Re::rr, Im im = Im::ri, class V>
[[gnu::always_inline]] inline Split<V> minus_product(Split<V> x, Split<V> y) {
  return {re == Re::rr ? fnma(x.re, y.re, x.im * y.im) : fma(x.im, y.im, -(x.re * y.re)),
          im == Im::ri ? fnma(x.re, y.im, -(x.im * y.re)) : fnma(x.im, y.re, -(x.re * y.im))};
}

template <class V>
inline Split<V> operator+(Split<V> a, Split<V> b) {
  return {a.re + b.re, a.im + b.im};
}
template <class V>
inline Split<V> operator-(Split<V> a, Split<V> b) {
  return {a.re - b.re, a.im - b.im};
}
template <class V>
inline Split<V> operator-(Split<V> a) {
  return {-a.re, -a.im};
}
template <class V>
inline Split<V> conj(Split<V> a) {
  return {a.re, -a.im};
}

using qel::any;
inline bool any(bool mask) { return mask; }

// For divisions by z as products with conj(z) / |z|^2: d * scale is z but for the lanes where |z|^2
// would leave the normal numbers; there the scale is a power of two that keeps d near one.
template <Re fused, class V>
class Divisor {
 public:
  explicit Divisor(Split<V> z) : d(z), scale(splat<V>(R{1})) {
    square_d();
    if (any(square < splat<V>(Limits::min())) || any(splat<V>(Limits::max()) < square)) rescale();
  }

  Split<V> d;
  V square, scale;

 private:
  using R = RealIn<V>;
  using Limits = std::numeric_limits<R>;
  static constexpr int lanes = sizeof(V) / sizeof(R);

  void square_d() {
    square = fused == Re::rr ? fma(d.re, d.re, d.im * d.im) : fma(d.im, d.im, d.re * d.re);
  }
  [[gnu::cold, gnu::noinline]] void rescale() {
    R squares[lanes], factors[lanes], re[lanes], im[lanes];
    store(squares, square), store(re, d.re), store(im, d.im);
    for (int i = 0; i < lanes; ++i) {
      const R size = std::max(std::fabs(re[i]), std::fabs(im[i]));
      const bool regular = squares[i] >= Limits::min() && squares[i] <= Limits::max();
      factors[i] = regular || !(size > 0 && size <= Limits::max())
                       ? 1
                       : std::ldexp(R{1}, std::clamp(-std::ilogb(size), Limits::min_exponent,
                                                     Limits::max_exponent - 1));
    }
    scale = load<V>(factors);
    d = {d.re * scale, d.im * scale};
    square_d();
  }
};

// The same number in every lane.
template <class E, class T>
E splat_lanes(T a) {
  if constexpr (is_split<E>)
    return {splat<Part<E>>(a.re), splat<Part<E>>(a.im)};
  else
    return splat<E>(a);
}

template <class E>
E one() {
  if constexpr (is_split<E>)
    return {one<Part<E>>(), Part<E>{}};
  else
    return splat<E>(RealIn<E>{1});
}

}  // namespace qel::compact
