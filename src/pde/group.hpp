#pragma once

#include "simd/vec.hpp"

namespace qel::pde {

// 64 bytes of neighbouring lines: one element of all of them. Members are copied one by one: as an
// aggregate they would go through the stack in pieces.
template <class T>
struct Group {
  static constexpr int lines = 64 / sizeof(T);
  Vec<T> a, b;
  Group() = default;  // Group{} is 0
  Group(Vec<T> a, Vec<T> b) : a(a), b(b) {}
  explicit Group(T value) : Group(splat<Vec<T>>(value), splat<Vec<T>>(value)) {}
  Group(const Group& x) : a(x.a), b(x.b) {}
  Group& operator=(const Group& x) {
    a = x.a, b = x.b;
    return *this;
  }
};

template <class T>
Group<T> operator+(const Group<T>& x, const Group<T>& y) {
  return {x.a + y.a, x.b + y.b};
}
template <class T>
Group<T> operator-(const Group<T>& x, const Group<T>& y) {
  return {x.a - y.a, x.b - y.b};
}
template <class T>
Group<T> operator-(const Group<T>& x) {
  return {-x.a, -x.b};
}
template <class T>
Group<T> operator*(const Group<T>& x, const Group<T>& y) {
  return {x.a * y.a, x.b * y.b};
}
template <class T>
Group<T> operator/(const Group<T>& x, const Group<T>& y) {
  return {x.a / y.a, x.b / y.b};
}
template <class T>
Group<T> operator*(T factor, const Group<T>& x) {
  const auto f = splat<Vec<T>>(factor);
  return {f * x.a, f * x.b};
}

// The type of the numbers in an element V of a line: a number itself, or a Group.
template <class V>
struct NumberOf {
  using type = V;
};
template <class T>
struct NumberOf<Group<T>> {
  using type = T;
};
template <class V>
using Number = typename NumberOf<V>::type;

}  // namespace qel::pde
