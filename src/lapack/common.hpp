#pragma once

// What the LAPACK kernels share.

#include <cmath>
#include <limits>
#include <utility>

#include "base/dispatch.hpp"
#include "blas/level1/magnitude.hpp"
#include "blas/rows.hpp"

namespace qel::lapack {

// Machine constants: half the distance from 1 to the next number, and the smallest number whose
// reciprocal is finite.
template <std::floating_point R>
struct lamch {
  static constexpr R eps = std::numeric_limits<R>::epsilon() / 2;
  static constexpr R safmin = std::numeric_limits<R>::min();
};

// Which part of a complex divisor Smith's method divides by when both are equally large.
enum class Tie { real, imaginary };

// x / p, with what depends on p alone formed once.
template <class T>
class SmithDivisor {
 public:
  SmithDivisor(T p, Tie) : p_(p) {}
  T reciprocal() const { return 1 / p_; }
  T quotient(T x) const { return x / p_; }
  template <int N>
  Vec<T, N> quotient(Vec<T, N> x) const {
    return x / splat<Vec<T, N>>(p_);
  }

 private:
  T p_;
};
template <Complex T>
class SmithDivisor<T> {
 public:
  [[gnu::always_inline]] SmithDivisor(T p, Tie tie) {
    const auto re = __builtin_fabs(p.re), im = __builtin_fabs(p.im);
    by_imaginary_ = tie == Tie::imaginary ? im >= re : !(re >= im);
    if (by_imaginary_) std::swap(p.re, p.im);
    ratio_ = p.im / p.re;
    inverse_ = 1 / fma(p.im, ratio_, p.re);
  }
  T reciprocal() const {
    const auto part = ratio_ * inverse_;
    return by_imaginary_ ? T{part, -inverse_} : T{inverse_, -part};
  }
  [[gnu::always_inline]] T quotient(T x) const {
    if (by_imaginary_)
      return {(rounded(x.re * ratio_) + x.im) * inverse_,
              (rounded(x.im * ratio_) - x.re) * inverse_};
    return {(x.re + rounded(x.im * ratio_)) * inverse_, (x.im - rounded(x.re * ratio_)) * inverse_};
  }
  template <int N>
  Vec<T, N> quotient(Vec<T, N> x) const {
    using V = Vec<T, N>;
    const V ratio = splat<V>(T{ratio_, ratio_}), crossed = conj(swap_parts(x));
    return multiply_parts(
        by_imaginary_ ? multiply_parts(x, ratio) + crossed : x + multiply_parts(crossed, ratio),
        splat<V>(T{inverse_, inverse_}));
  }

 private:
  bool by_imaginary_;
  Real<T> ratio_, inverse_;
};

// Keeps the compiler from joining single elements to vectors: reading one back has to wait for all
// the neighbours that were written apart.
[[gnu::always_inline]] inline void one_by_one() { asm(""); }

// y -= factor * x: real products are fused, complex ones finished first. `in_registers` is for
// loops of fixed length over local elements, which vector accesses would keep in memory. E is T, or
// a register with elements of several columns.
template <bool in_registers = false, class T, class E>
[[gnu::always_inline]] inline void subtract_scaled(int64_t n, E factor, const T* x, E* y) {
  using V = Vec<T>;
  int64_t i = 0;
  if constexpr (!in_registers && lanes<E> == 1)
    for (; i + V::lanes <= n; i += V::lanes)
      store(y + i, add_product<true>(load<V>(y + i), splat<V>(-factor), load<V>(x + i)));
#pragma GCC unroll 8
  for (; i < n; ++i) {
    if constexpr (sizeof(E) == 4) one_by_one();
    y[i] = add_product<true>(y[i], -factor, splat<E>(x[i]));
  }
}

// body<V>(i) for the rows from begin to end of a column. In long ones whole registers lie within
// cache lines: stores across two cost double.
template <class T, class Body>
inline void in_aligned_rows(T* column, int64_t begin, int64_t end, const Body& body) {
  constexpr int lanes = Vec<T>::lanes;
  if (end - begin >= 16 * lanes)
    for (; reinterpret_cast<uintptr_t>(column + begin) / sizeof(T) % lanes != 0; ++begin)
      body.template operator()<T>(begin);
  in_rows(column, begin, end, body);
}

// A column-major matrix: a[j] is column j, a[j][i] an element.
template <class T>
struct Columns {
  T* first;
  int64_t ld;
  T* operator[](int64_t j) const { return first + j * ld; }
};

// sqrt(x^2 + y^2) with no square out of range; NaN if either is.
template <bool fused = true, std::floating_point R>
inline R lapy2(R x, R y) {
  x = __builtin_fabs(x), y = __builtin_fabs(y);
  const R large = x > y ? x : y, small = x > y ? y : x;
  if (small == 0) return large;
  const R ratio = small / large;
  return large * std::sqrt(fused ? fma(ratio, ratio, R{1}) : 1 + ratio * ratio);
}

// The two-norm of n numbers in their order, relative to the largest one so far.
template <bool fused = true, std::floating_point R>
inline R scaled_norm(int64_t n, const R* x, int64_t incx = 1) {
  R scale = 0, squares = 1;
  for (int64_t i = 0; i < n; ++i) {
    const R size = std::fabs(x[i * incx]);
    if (size == 0) continue;
    const bool larger = size > scale;
    const R ratio = larger ? scale / size : size / scale;
    if (larger)
      squares = fused ? fma(ratio * ratio, squares, R{1}) : 1 + squares * ratio * ratio,
      scale = size;
    else
      squares = fused ? fma(ratio, ratio, squares) : squares + ratio * ratio;
  }
  return std::sqrt(squares) * scale;
}

// Multiplies by to / from in as many steps as it takes for no factor to leave the range.
template <std::floating_point R, class Multiply>
inline void lascl(R from, R to, Multiply multiply) {
  constexpr R small = lamch<R>::safmin, large = 1 / small;
  for (bool done = false; !done;) {
    const R less_from = from * small, less_to = to * small;
    R factor = to / from;
    done = true;
    if (less_from == from) {  // infinite or zero
    } else if (less_to == to) {
      factor = to;
    } else if (__builtin_fabs(less_from) > __builtin_fabs(to)) {
      factor = small, from = less_from, done = false;
    } else if (__builtin_fabs(less_to) > __builtin_fabs(from)) {
      factor = large, to = less_to, done = false;
    }
    multiply(factor);
  }
}

template <class T>
inline Real<T> real_part(T x) {
  if constexpr (Complex<T>)
    return x.re;
  else
    return x;
}

template <class T>
inline Real<T> imaginary_part(T x) {
  if constexpr (Complex<T>)
    return x.im;
  else
    return 0;
}

template <class T>
inline T scaled_by(T x, Real<T> factor) {
  if constexpr (Complex<T>)
    return {x.re * factor, x.im * factor};
  else
    return x * factor;
}

// A real factor for both parts of all elements of T.
template <class V, class T>
inline V splat_parts(Real<T> a) {
  if constexpr (Complex<T>)
    return splat<V>(T{a, a});
  else
    return splat<V>(a);
}

// Makes the elementary reflector I - tau * v * v^H, v(0) = 1, that takes (alpha, x) to (beta, 0)
// with a real beta. beta replaces alpha, and the n elements of x become the rest of v. `length`
// gives the norm of (alpha, x). Returns tau; 0 leaves all as it was.
template <class T, class Length>
inline T make_reflector(T& alpha, int64_t n, T* x, const Length& length, bool divide = false) {
  using R = Real<T>;
  constexpr R floor = lamch<R>::safmin / lamch<R>::eps;
  int64_t zeros = 0;
  while (zeros < n && is_zero(x[zeros])) ++zeros;
  if (zeros == n && imaginary_part(alpha) == 0) return T{};
  R beta = length(), unit = 1;
  if (beta < floor) {  // one step is enough: no square of the floor is a number
    for (int64_t i = 0; i < n; ++i) x[i] = scaled_by(x[i], 1 / floor);
    alpha = scaled_by(alpha, 1 / floor);
    beta = length();
    unit = floor;
  }
  beta = std::copysign(beta, real_part(alpha) < 0 ? R{1} : R{-1});
  T tau;
  if constexpr (Complex<T>) {
    const R inverse = 1 / beta;
    tau = {(beta - alpha.re) * inverse, -alpha.im * inverse};
  } else {
    tau = (beta - alpha) / beta;
  }
  const SmithDivisor<T> divisor(alpha - T{beta}, Tie::real);
  const T factor = divisor.reciprocal();
  for (int64_t i = 0; i < n; ++i) x[i] = divide ? divisor.quotient(x[i]) : mul(factor, x[i]);
  alpha = T{beta * unit};
  return tau;
}

}  // namespace qel::lapack
