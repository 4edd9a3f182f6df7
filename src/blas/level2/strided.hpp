#pragma once

#include "base/storage.hpp"

namespace qel {

// The elements of a strided vector side by side, and back. x and y are logical elements 0.
template <class T>
void gather(int64_t n, const T* x, int64_t inc, T* packed) {
  for (int64_t i = 0; i < n; ++i) packed[i] = x[i * inc];
}
template <class T>
void scatter(int64_t n, const T* packed, T* y, int64_t inc) {
  for (int64_t i = 0; i < n; ++i) y[i * inc] = packed[i];
}

// What a routine is passed for the n elements that begin with x: the undoing of `start`.
template <class T>
constexpr T* passed(T* x, int64_t n, int64_t inc) {
  return inc < 0 ? x + (n - 1) * inc : x;
}

}  // namespace qel
