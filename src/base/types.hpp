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

}  // namespace qel
