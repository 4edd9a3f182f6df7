#pragma once

#include "dft/line/line.hpp"

namespace qel::dft {

// Lines of one radix wherever they lie: element j of line l is in[j * is + l * il].
template <class C>
using Tiny = void (*)(int64_t lines, const C* in, int64_t is, int64_t il, C* out, int64_t os,
                      int64_t ol, Real<C> scale);
inline constexpr int64_t longest_tiny = 16;
template <class C>
Tiny<C> find_tiny(Dir dir, int64_t n);  // null if there is none

}  // namespace qel::dft
