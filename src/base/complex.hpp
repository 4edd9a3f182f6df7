#pragma once

// Arithmetic on single elements, real and complex alike, with every rounding written out. The same
// names work on vectors (simd/vec.hpp), so a kernel reads the same for all precisions.

#include "base/types.hpp"

namespace qel {

template <std::floating_point T>
constexpr T fma(T a, T b, T c) {
  if constexpr (std::same_as<T, float>) return __builtin_fmaf(a, b, c);
  if constexpr (std::same_as<T, double>) return __builtin_fma(a, b, c);
  return __builtin_fmal(a, b, c);
}
// A product that is to be rounded before it enters a sum. The compiler would otherwise fuse
// products of single elements in the two parts of a complex number, whatever it is told about
// contraction.
template <class T>
constexpr T rounded(T product) {
#ifndef __clang__
  if constexpr (std::floating_point<T>) return __builtin_assoc_barrier(product);
#endif
  return product;
}
// c - a * b, one rounding.
template <std::floating_point T>
constexpr T fnma(T a, T b, T c) {
  return fma(-a, b, c);
}

template <Complex T>
constexpr T operator+(T a, T b) {
  return {a.re + b.re, a.im + b.im};
}
template <Complex T>
constexpr T operator-(T a, T b) {
  return {a.re - b.re, a.im - b.im};
}
template <Complex T>
constexpr T operator-(T a) {
  return {-a.re, -a.im};
}
template <Complex T>
constexpr T& operator+=(T& a, T b) {
  return a = a + b;
}
template <Complex T>
constexpr bool operator==(T a, T b) {
  return a.re == b.re && a.im == b.im;
}

template <class T>
constexpr T conj(T a) {
  if constexpr (Complex<T>)
    return {a.re, -a.im};
  else
    return a;
}

// a * b + c on the parts, one rounding each.
template <Complex T>
constexpr T fma(T a, T b, T c) {
  return {fma(a.re, b.re, c.re), fma(a.im, b.im, c.im)};
}
template <Complex T>
constexpr T real_parts(T a) {
  return {a.re, a.re};
}
template <Complex T>
constexpr T imaginary_parts(T a) {
  return {a.im, a.im};
}
// Complex elements part by part: for sums whose real and imaginary parts are rounded in their own
// ways, and for real factors.
template <class T>
constexpr T multiply_parts(T a, T b) {
  if constexpr (Complex<T>)
    return {rounded(a.re * b.re), rounded(a.im * b.im)};
  else
    return a * b;
}
template <Complex T>
constexpr T join_parts(T real, T imaginary) {
  return {real.re, imaginary.im};
}
template <Complex T>
constexpr T swap_parts(T a) {
  return {a.im, a.re};
}

// a - b in the real part, a + b in the imaginary part; the same with a product, rounded once.
template <Complex T>
constexpr T add_alternately(T a, T b) {
  return {a.re - b.re, a.im + b.im};
}
template <Complex T>
constexpr T fmaddsub(T a, T b, T c) {
  return {fma(a.re, b.re, -c.re), fma(a.im, b.im, c.im)};
}

// The product of the library. For complex factors the real parts of `lead` and `other` are fused
// last, and exchanging the factors can change the last bit of the imaginary part: who leads is part
// of a result.
template <class T>
constexpr T mul(T lead, T other) {
  if constexpr (Complex<T>)
    return {fma(lead.re, other.re, -(lead.im * other.im)),
            fma(lead.re, other.im, lead.im * other.re)};
  else
    return lead * other;
}

// The same without a fused step: all four products of parts are rounded. The parts may be
// registers.
template <class T>
constexpr T rounded_product(T a, T b) {
  if constexpr (requires { a.im; })
    return {rounded(a.re * b.re) - rounded(a.im * b.im),
            rounded(a.re * b.im) + rounded(a.im * b.re)};
  else
    return a * b;
}

// factor * element as the level-3 routines round it: the factor leads in single precision, the
// element in double precision.
template <class T>
constexpr T scaled(T element, T factor) {
  return std::same_as<Real<T>, float> ? mul(factor, element) : mul(element, factor);
}

// sum + lead * other. Real terms are fused or rounded first, as told; complex terms are always
// finished products that are then added.
template <bool fused, class T>
constexpr T add_product(T sum, T lead, T other) {
  if constexpr (fused && !Complex<T>)
    return fma(lead, other, sum);
  else
    return sum + mul(lead, other);
}

// sum + scaled(element, factor), fused for real elements. Registers of elements go the same way.
template <class V>
constexpr V add_scaled(V sum, V element, V factor) {
  if constexpr (requires { real_parts(sum); })
    return sum + scaled(element, factor);
  else
    return fma(element, factor, sum);
}

// Both signs of zero count, NaN does not.
template <class T>
constexpr bool is_zero(T a) {
  return a == T{};
}
template <class T>
constexpr bool is_one(T a) {
  return a == T{1};
}

}  // namespace qel
