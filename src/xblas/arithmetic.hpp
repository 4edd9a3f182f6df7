#pragma once

// The three arithmetics that a product can be accumulated in. Each lane of a vector is another
// element of the result, so every lane does exactly the steps of a scalar sum.

#include "simd/vec.hpp"

namespace qel::xblas {

// Products and sums of R. Complex products have one fused and one rounded part, as everywhere.
template <class R>
struct Plain {
  using Value = Vec<R>;
  using Sum = Value;

  static Value mul(Value a, Value b) { return a * b; }
  static Value add(Value a, Value b) { return a + b; }
  static Value head(Sum a) { return a; }

  // `beside` is `other` as it meets the imaginary part of `lead`.
  static Parts<Sum> mul(Parts<Value> lead, Parts<Value> other, Parts<Value> beside) {
    return {fma(lead.re, other.re, -(lead.im * beside.im)),
            fma(lead.re, other.im, lead.im * beside.re)};
  }
};

// The unevaluated sum of two doubles.
struct Twin {
  Vec<double> h, l;
};

inline Twin two_sum(Vec<double> a, Vec<double> b) {
  const auto s = a + b, v = s - a;
  return {s, (b - v) + (a - (s - v))};
}
inline Twin quick_sum(Vec<double> a, Vec<double> b) {  // |a| >= |b|
  const auto s = a + b;
  return {s, b - (s - a)};
}

// Twice double precision. Elements that come from floats have exact products, which are single
// doubles; all that is made of them takes shorter steps to the same bits.
template <bool exact>
struct Double2 {
  using Value = Vec<double>;
  using Sum = Twin;

  static auto mul(Value a, Value b) {
    const Value p = a * b;
    if constexpr (exact)
      return p;
    else
      return Twin{p, fma(a, b, -p)};
  }
  static Twin mul(Twin a, Value b) {
    const Value p = a.h * b, e = fma(a.h, b, -p), t = a.l * b, s = p + t;
    return quick_sum(s, (t - (s - p)) + e);
  }

  static Twin add(Twin a, Twin b) {
    Twin s = two_sum(a.h, b.h);
    const Twin t = two_sum(a.l, b.l);
    s = quick_sum(s.h, s.l + t.h);
    return quick_sum(s.h, t.l + s.l);
  }
  static Twin add(Twin a, Value b) {
    const Twin s = two_sum(a.h, b);
    return quick_sum(s.h, s.l + a.l);
  }
  static Twin add(Value a, Value b) { return two_sum(a, b); }
  static Value head(Twin a) { return a.h; }
  static Value head(Value a) { return a; }

  template <class N>
  static Parts<Twin> mul(Parts<N> a, Parts<Value> b, Parts<Value> beside) {
    return {add(mul(a.re, b.re), minus(mul(a.im, beside.im))),
            add(mul(a.im, beside.re), mul(a.re, b.im))};
  }

 private:
  static Twin minus(Twin a) { return {-a.h, -a.l}; }
  static Value minus(Value a) { return -a; }
};

// The same names for complex numbers.
template <class P, class A, class B>
auto add(Parts<A> a, Parts<B> b) {
  return Parts{P::add(a.re, b.re), P::add(a.im, b.im)};
}
template <class P, class A, class B>
auto add(A a, B b) {
  return P::add(a, b);
}
template <class P, class A, class V>
auto mul(Parts<A> a, Parts<V> b) {
  return P::mul(a, b, b);
}
template <class P, class A, class V>
auto mul(A a, V b) {
  return P::mul(a, b);
}

}  // namespace qel::xblas
