#pragma once

#include "base/types.hpp"

namespace qel {

// Calls work(Constant<value>{}) when low <= value <= high: a run-time size becomes a template
// argument.
template <int low, int high, class Work>
inline void with_constant(std::int64_t value, const Work& work) {
  if constexpr (low <= high) {
    if (value == low) return work(Constant<low>{});
    with_constant<low + 1, high>(value, work);
  }
}

// The same, but any other value goes to work as it is: one loop is compiled for fixed lengths and
// for all.
template <int low, int high, class Work>
inline void with_size(std::int64_t size, const Work& work) {
  if (size < low || size > high) return work(size);
  with_constant<low, high>(size, work);
}
// What work can ask about its argument: the constant, or 0.
template <class Size>
inline constexpr int constant_size = 0;
template <int n>
inline constexpr int constant_size<Constant<n>> = n;

}  // namespace qel
