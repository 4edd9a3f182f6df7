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

// t + x * y in two fused steps for each part.
template <class V>
inline Split<V> add_chained(Split<V> t, Split<V> x, Split<V> y) {
  return {fnma(y.im, x.im, fma(y.re, x.re, t.re)), fma(x.im, y.re, fma(y.im, x.re, t.im))};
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

// Whether a sum of squares left the normal numbers in some lane, or nearly so.
template <class V>
bool is_extreme(V squares) {
  using Limits = std::numeric_limits<RealIn<V>>;
  return any(squares < splat<V>(Limits::min())) || any(splat<V>(Limits::max() / 16) < squares);
}
// For such lanes the power of two that brings the larger of a and b near one; one for the others.
template <class V>
[[gnu::cold, gnu::noinline]] V moderating_scale(V squares, V a, V b) {
  using R = RealIn<V>;
  using Limits = std::numeric_limits<R>;
  constexpr int lanes = sizeof(V) / sizeof(R);
  R square[lanes], x[lanes], y[lanes];
  store(square, squares), store(x, a), store(y, b);
  for (int i = 0; i < lanes; ++i) {
    const R size = std::max(std::fabs(x[i]), std::fabs(y[i]));
    const bool regular = square[i] >= Limits::min() && square[i] <= Limits::max() / 16;
    const int exponent = size > 0 && size <= Limits::max() ? std::ilogb(size) : 0;
    x[i] = regular ? 1
                   : std::ldexp(R{1}, std::clamp(-exponent, Limits::min_exponent,
                                                 Limits::max_exponent - 1));
  }
  return load<V>(x);
}

// For divisions by z as products with conj(z) / |z|^2: z is d / scale, the scale being one but for
// extreme lanes.
template <Re fused, class V>
struct NormDivisor {
  explicit NormDivisor(Split<V> z) : d(z), square(square_of(z)), scale(splat<V>(RealIn<V>{1})) {
    if (!is_extreme(square)) return;
    scale = moderating_scale(square, z.re, z.im);
    d = {z.re * scale, z.im * scale};
    square = square_of(d);
  }
  static V square_of(Split<V> z) {
    return fused == Re::rr ? fma(z.re, z.re, z.im * z.im) : fma(z.im, z.im, z.re * z.re);
  }

  Split<V> d;
  V square, scale;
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
