#pragma once

// What reads and writes half of a real line's spectrum, a vector of frequencies at a time.

#include <algorithm>

#include "dft/line/complex_lanes.hpp"
#include "dft/line/stage.hpp"

namespace qel::dft {

// visit(k) for the frequencies from k on: all from 1 to `half`, some twice.
template <class V, class Visit>
void each_vector(int64_t half, const Visit& visit) {
  for (int64_t k = 1; k <= half; k += V::lanes) visit(std::min(k, half - V::lanes + 1));
}

// Frequencies -k, -k - 1, ... of something real, which has its frequency 0 at `end`.
template <class V, class C>
V load_mirrored(const C* end, int64_t k) {
  return conj(reversed(load<V>(end - k - V::lanes + 1)));
}
template <class V, class C>
void store_mirrored(C* end, int64_t k, V x) {
  store(end - k - V::lanes + 1, reversed(conj(x)));
}

// ---- q * m reals as q lines, each of every q-th element ----

// What all lines have at frequency k, turned, gives the frequencies k + j * m.
template <int q, class V, class C, class Turned>
void merge_lines(int64_t m, int64_t k, C* out, const Turned& turned) {
  dft<q, V>(turned, [=](int j, V x) {
    const int64_t at = k + j * m;
    2 * j < q ? store(out + at, x) : store_mirrored(out + q * m, at, x);
  });
}
template <int q, class V, class C, class First>
void merge_first(int64_t m, C* out, const First& first) {  // frequencies, which are real
  const auto element = [&](int r) { return splat<V>(first(r)); };
  dft<q, V>(element, [=](int j, V x) {
    if (2 * j < q) out[j * m] = j ? x[0] : C{x[0].re, 0};
  });
}
// And back: write(r, x) for each line.
template <int q, class V, class C, class Write>
void part_lines(int64_t m, int64_t k, const C* in, const Write& write) {
  const auto element = [=](int j) {
    const int64_t at = k + j * m;
    return 2 * j < q ? load<V>(in + at) : load_mirrored<V>(in + q * m, at);
  };
  dft<q, V>(element, [&](int r, V x) { write(place<Dir::backward, q>(r), x); });
}
template <int q, class V, class C, class Write>
void part_first(int64_t m, const C* in, const Write& write) {
  const auto element = [=](int j) {
    const C x = in[std::min(j, q - j) * m];
    return splat<V>(j == 0 ? C{x.re, 0} : 2 * j < q ? x : conj(x));
  };
  dft<q, V>(element, [&](int r, V x) { write(place<Dir::backward, q>(r), x[0]); });
}

}  // namespace qel::dft
