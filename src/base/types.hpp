#pragma once

// The element types of all routines, beside float and double.

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace qel {

using std::int32_t;
using std::int64_t;

}  // namespace qel

struct ComplexFloat {
  float re, im;
};
struct ComplexDouble {
  double re, im;
};

namespace qel {

template <class T>
concept Complex = std::same_as<T, ComplexFloat> || std::same_as<T, ComplexDouble>;

namespace detail {
template <class T>
struct RealOf {
  using type = T;
};
template <Complex T>
struct RealOf<T> {
  using type = decltype(T::re);
};
}  // namespace detail

// The real type that T is made of; T itself when T is real.
template <class T>
using Real = typename detail::RealOf<T>::type;

// A number that the compiler knows, handed over as an argument: f(Constant<4>{}).
template <auto x>
using Constant = std::integral_constant<decltype(x), x>;

// The next multiple of `unit`.
template <std::integral Int>
constexpr Int round_up(Int x, std::type_identity_t<Int> unit) {
  return (x + unit - 1) / unit * unit;
}
// Bytes as whole cache lines, so that what follows is aligned.
constexpr std::size_t whole_lines(std::size_t bytes) { return round_up(bytes, 64); }

}  // namespace qel
