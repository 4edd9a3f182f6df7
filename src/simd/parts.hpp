#pragma once

// Complex elements in memory, their parts in registers of their own.

#include "simd/vec.hpp"

namespace qel {

// Of neighbouring reals, those at even places become re and the others im.
template <class V, std::floating_point R>
inline Parts<V> load_parts(const R* x) {
  if constexpr (lanes<V> == 1) {
    return {x[0], x[1]};
  } else {
    constexpr int n = V::lanes;
    typedef detail::IntOf<R> Index __attribute__((vector_size(sizeof(V))));
    Index re, im;
    for (int i = 0; i < n; ++i) re[i] = 2 * i, im[i] = 2 * i + 1;
    const auto first = load<V>(x).v, second = load<V>(x + n).v;
    return {{__builtin_shuffle(first, second, re)}, {__builtin_shuffle(first, second, im)}};
  }
}
template <class V, Complex T>
inline Parts<V> load_parts(const T* x) {
  return load_parts<V>(&x->re);
}
template <class V, Complex T>
inline void store_parts(T* x, Parts<V> parts) {
  if constexpr (lanes<V> == 1) {
    *x = {parts.re, parts.im};
  } else {
    constexpr int n = V::lanes;
    typedef detail::IntOf<typename V::Element> Index __attribute__((vector_size(sizeof(V))));
    Index first, second;
    for (int i = 0; i < n; ++i) {
      first[i] = i / 2 + i % 2 * n;
      second[i] = first[i] + n / 2;
    }
    store(&x->re, V{__builtin_shuffle(parts.re.v, parts.im.v, first)});
    store(&x->re + n, V{__builtin_shuffle(parts.re.v, parts.im.v, second)});
  }
}

// The parts of two neighbouring registers of elements, in the order that takes one shuffle each.
template <Complex T, int N>
inline Parts<Vec<Real<T>>> split_pair(Vec<T, N> a, Vec<T, N> b) {
  typedef detail::IntOf<T> Index __attribute__((vector_size(sizeof a)));
  Index re;  // no element leaves its half of a register
  for (int i = 0; i < 2 * N; ++i) re[i] = i % N / (N / 2) * 2 * N + i / N * N + i % (N / 2) * 2;
  return {{__builtin_shuffle(a.v, b.v, re)}, {__builtin_shuffle(a.v, b.v, re + 1)}};
}
// The way back: writes both registers.
template <Complex T, class V>
inline void store_pair(T* x, Parts<V> parts) {
  constexpr int n = V::lanes, half = n / 2;
  typedef detail::IntOf<T> Index __attribute__((vector_size(sizeof(V))));
  Index first;
  for (int i = 0; i < n; ++i) first[i] = i % 2 * n + i / half * half + i % half / 2;
  store(&x->re, V{__builtin_shuffle(parts.re.v, parts.im.v, first)});
  store(&x->re + n, V{__builtin_shuffle(parts.re.v, parts.im.v, first + half / 2)});
}
// Which element of the two registers has its parts in this lane.
template <class V>
constexpr int element_of_pair(int lane) {
  constexpr int half = V::lanes / 2, pair = V::lanes / 4;
  return lane / half * pair + lane % half / pair * half + lane % pair;
}

}  // namespace qel
