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

}  // namespace qel
