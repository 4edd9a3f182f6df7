#pragma once

#include "blas/level2/rows.hpp"

namespace qel {

// in_rows for one of many columns whose rows shift by one each time. Registers that span what was
// just written in two pieces would have to wait for both, so all begin at multiples of their width.
template <class X, class Body>
inline void in_fixed_rows(X x, int64_t begin, int64_t end, const Body& body) {
  if constexpr (std::is_pointer_v<X>) {
    using T = std::remove_cvref_t<decltype(x[0])>;
    for (; begin < end && begin % Vec<T>::lanes; ++begin) body.template operator()<T>(begin);
  }
  in_rows(x, begin, end, body);
}

}  // namespace qel
