#pragma once

// Registers of elements: their order, and the parts of complex ones in registers of half the size.

#include "simd/vec.hpp"

namespace qel::dft {

// The last lane first.
template <class C, int N>
Vec<C, N> reversed(Vec<C, N> x) {
  using Native = typename Vec<C, N>::Native;
  if constexpr (sizeof x / N == 4 && N == 8)
    return {__builtin_shufflevector(x.v, x.v, 7, 6, 5, 4, 3, 2, 1, 0)};
  else if constexpr (sizeof x / N == 4)
    return {__builtin_shufflevector(x.v, x.v, 3, 2, 1, 0)};
  else if constexpr (sizeof x == 16)
    return {(Native)_mm_permute_pd((__m128d)x.v, 1)};
  else
    return {(Native)_mm256_permute4x64_pd((__m256d)x.v, N == 2 ? 0x4e : 0x1b)};
}
template <class V>
Parts<V> reversed(Parts<V> x) {
  return {reversed(x.re), reversed(x.im)};
}

// Lane l goes to place(l). A ComplexFloat moves as one number.
template <class C, int N, class Place>
void scatter(Vec<C, N> x, const Place& place) {
  if constexpr (sizeof(C) == 16) {
    EACH(l, N) store(place(l), x[l]);
  } else {
    const Vec<double, N> words{(typename Vec<double, N>::Native)x.v};
    EACH(l, N) store(place(l), words[l]);
  }
}

template <class C>
Vec<C> join(Vec<Real<C>, Vec<C>::lanes> re, Vec<Real<C>, Vec<C>::lanes> im) {
  if constexpr (Vec<C>::lanes == 2)
    return {__builtin_shufflevector(re.v, im.v, 0, 2, 1, 3)};
  else
    return {__builtin_shufflevector(re.v, im.v, 0, 4, 1, 5, 2, 6, 3, 7)};
}
template <int part, class C>
Vec<Real<C>, Vec<C>::lanes> part_of(Vec<C> x) {
  if constexpr (Vec<C>::lanes == 2)
    return {__builtin_shufflevector(x.v, x.v, part, part + 2)};
  else
    return {__builtin_shufflevector(x.v, x.v, part, part + 2, part + 4, part + 6)};
}

// Registers W have the parts of as many complex elements as one or two registers V. Those of two
// are dealt out as shuffles do it cheaply.
template <class V, class W>
constexpr int lane_of(int half, int l) {
  if (W::lanes == V::lanes) return l;
  return V::lanes == 2 ? 2 * l + half : l / 2 * 4 + 2 * half + l % 2;
}
template <class V, class W, class C = typename V::Element>
V join_lanes(Parts<W> x, int half) {
  using Native = typename V::Native;
  if constexpr (W::lanes == V::lanes)
    return join<C>(x.re, x.im);
  else if constexpr (V::lanes == 2)
    return {
        (Native)(half ? _mm256_unpackhi_pd(x.re.v, x.im.v) : _mm256_unpacklo_pd(x.re.v, x.im.v))};
  else
    return {
        (Native)(half ? _mm256_unpackhi_ps(x.re.v, x.im.v) : _mm256_unpacklo_ps(x.re.v, x.im.v))};
}

}  // namespace qel::dft
