#pragma once

// What reads and writes half of a real line's spectrum, a vector of frequencies at a time.

#include <algorithm>

#include "dft/line/complex_lanes.hpp"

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

}  // namespace qel::dft
