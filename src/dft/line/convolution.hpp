#pragma once

// What lines share that are convolutions.

#include "dft/line/stage.hpp"

namespace qel::dft {

// out = factor * in, or conj(factor) * in. With `adds`, what `out` has stays in the sum.
template <bool adds = false, class C>
[[gnu::noinline]] void multiply(Dir dir, int64_t n, const C* factors, const C* in, C* out) {
  using V = Vec<C>;
  constexpr int64_t L = V::lanes, together = 4;
  const auto turned = [=](V w, V x) {
    asm("" : "+x"(w.v), "+x"(x.v));  // in registers: else every shuffle loads them anew
    return dir == Dir::forward ? product<Dir::forward>(w, x) : product<Dir::backward>(w, x);
  };
  const auto one = [=](int64_t j) {
    const V x = turned(load<V>(factors + j), load<V>(in + j));
    store(out + j, adds ? load<V>(out + j) + x : x);
  };
  int64_t j = 0;
  for (; j + together * L <= n; j += together * L)
    EACH(u, together) one(j + u * L);
  for (; j + L <= n; j += L) one(j);
  if (const int64_t left = n - j) {
    const V x = turned(load_partial<V>(factors + j, left), load_partial<V>(in + j, left));
    store_partial(out + j, adds ? load_partial<V>(out + j, left) + x : x, left);
  }
}

}  // namespace qel::dft
