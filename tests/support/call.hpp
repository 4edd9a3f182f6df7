#pragma once

// Exports take everything by address; tests write plain values.

#include <type_traits>

namespace qel::test {

template <class Pointer>
struct Argument {
  using Value = std::remove_const_t<std::remove_pointer_t<Pointer>>;
  Argument(Value v) : value(v), pointer(&value) {}
  Argument(Pointer p) : pointer(p) {}
  Argument(const Argument&) = delete;
  Value value{};
  Pointer pointer;
};

// call(qel_blas_avx2_xdaxpy, n, 2.0, x, 1, y, 1)
template <class Result, class... Pointers, class... Given>
Result call(Result (*function)(Pointers...), const Given&... given) {
  return function(Argument<Pointers>(given).pointer...);
}

}  // namespace qel::test
