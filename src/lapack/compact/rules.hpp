#pragma once

// How the factorisations round. Real ones have one way; complex ones have another one in the
// processor's own format than in the others.

#include "blas/compact/tile.hpp"

namespace qel::compact {

template <class V>
V absolute(V x) {
  return select(x < V{}, -x, x);
}

// 1 / z with the larger part as the measure.
template <class V>
Split<V> smith_reciprocal(Split<V> z) {
  const V zero{}, re = absolute(z.re), im = absolute(z.im);
  const auto by_re = (im < re) | (im == re);
  const V large = select(by_re, z.re, z.im), small = select(by_re, z.im, z.re);
  const V ratio = small / large, s = one<V>() / fma(ratio, small, large);
  const V unit = fma(ratio, zero, one<V>());  // not a number when the ratio is none
  return {select(by_re, unit, ratio) * s, -(select(by_re, ratio, unit) * s)};
}

struct RealRounding {
  template <class E>
  static E subtract(E t, E l, E u) {
    return fnma(l, u, t);
  }
  template <class E>
  static E reciprocal(E z) {
    return one<E>() / z;
  }
  template <class E>
  static E multiplier(E a, E r) {
    return a * r;
  }
};

struct NativeRounding {
  template <class E>
  static E multiplier(E a, E r) {
    return product(a, r);
  }
  template <class E>
  static E subtract(E t, E l, E u) {
    return t - product(l, u);
  }
  template <class E>
  static E reciprocal(E z) {
    const NormDivisor<Re::rr, Part<E>> by(z);
    const Part<E> zero{};
    return {fma(by.d.im, zero, by.d.re) / by.square * by.scale,
            fma(by.d.re, zero, -by.d.im) / by.square * by.scale};
  }
};

struct GenericRounding {
  template <class E>
  static E multiplier(E a, E r) {
    return product(a, r);
  }
  template <class E>
  static E subtract(E t, E l, E u) {
    const E minus = minus_product<Re::ii, Im::ri>(l, u);
    // The two precisions differ in the sign of a zero.
    return {t.re + minus.re, sizeof(RealIn<E>) == 4 ? t.im - product(l, u).im : t.im + minus.im};
  }
  template <class E>
  static E reciprocal(E z) {
    return smith_reciprocal(z);
  }
};

// ---- rules for the panels beside a block on the diagonal ----

// Unknowns without a pivot: x is the factor that has ones on its diagonal.
template <class E, class Rounding>
struct LeadingRule {
  E operator()(E t, E x, E y) const { return Rounding::subtract(t, x, y); }
  template <int W>
  void finish(E (&)[W], int, int64_t) const {}
  LeadingRule from(int64_t) const { return *this; }
};

// Unknowns that become multipliers, by the reciprocals of the pivots: x is the other factor.
template <class E, class Rounding>
struct PivotRule {
  View<E> reciprocals;
  E operator()(E t, E x, E y) const { return Rounding::subtract(t, y, x); }
  template <int W>
  void finish(E (&t)[W], int i, int64_t group) const {
    const E r = reciprocals(i, 0, group);
    EACH(j, W) t[j] = Rounding::multiplier(t[j], r);
  }
  PivotRule from(int64_t i) const { return {reciprocals.from(i, 0)}; }
};

}  // namespace qel::compact
