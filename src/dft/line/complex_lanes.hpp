#pragma once

// Registers of elements: their order, and the parts of complex ones in registers of half the size.

#include "simd/vec.hpp"

namespace qel::dft {

// The last lane first.
template <class C, int N>
Vec<C, N> reversed(Vec<C, N> x) {
  using Native = typename Vec<C, N>::Native;
  if constexpr (sizeof x / N == 4)
    return {__builtin_shufflevector(x.v, x.v, 7, 6, 5, 4, 3, 2, 1, 0)};
  else if constexpr (sizeof x == 16)
    return {(Native)_mm_permute_pd((__m128d)x.v, 1)};
  else
    return {(Native)_mm256_permute4x64_pd((__m256d)x.v, N == 2 ? 0x4e : 0x1b)};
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

}  // namespace qel::dft
