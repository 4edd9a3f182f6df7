#pragma once

#include <cstdint>
#include <type_traits>

namespace qel {

// Calls work(std::integral_constant<int, value>{}) when low <= value <= high: a run-time size
// becomes a template argument.
template <int low, int high, class Work>
inline void with_constant(std::int64_t value, const Work& work) {
  if constexpr (low <= high) {
    if (value == low) return work(std::integral_constant<int, low>{});
    with_constant<low + 1, high>(value, work);
  }
}

}  // namespace qel
