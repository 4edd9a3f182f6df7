#pragma once

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

// Transforms of one small length, from C to C, or between Real<C> and half a spectrum. In place,
// each line has its own places. All are null if there are none.
template <class In, class Out>
struct Tiny {
  // Lines wherever they lie: element j of line l is in[j * is + l * il].
  void (*lines)(int64_t lines, const In* in, int64_t is, int64_t il, Out* out, int64_t os,
                int64_t ol, Real<Out> scale);
  void (*dense_line)(const In* in, Out* out);
  DftCompute compute;  // the same for a descriptor

  explicit operator bool() const { return lines; }
  void row(const In* in, Out* out, Real<Out> scale) const {
    if (scale == 1) return dense_line(in, out);
    lines(1, in, 1, 0, out, 1, 0, scale);
  }
};

inline constexpr int64_t longest_tiny = 16;
template <class In, class Out>
Tiny<In, Out> find_tiny(Dir dir, int64_t n);

}  // namespace qel::dft
