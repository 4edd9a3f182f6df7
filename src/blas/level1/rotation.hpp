#pragma once

// Plane rotations, plain and modified ones: how they are set up and applied.

#include <cmath>
#include <utility>

#include "blas/level1/magnitude.hpp"
#include "blas/level1/map.hpp"
#include "kernel_api/level1.hpp"

namespace qel {

// (x, y) := H * (x, y) for an H that is not the identity.
template <class T>
inline void rotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, ModifiedRotation<T> h) {
  const auto rotate = [=](auto rotated) {
    map(
        n, [=](auto& y, auto& x) { std::tie(x, y) = rotated(x, y); }, strided(y, n, incy),
        strided(x, n, incx));
  };
  if (h.flag < 0)
    rotate([=]<class V>(V x, V y) {
      return std::tuple{fma(splat<V>(h.h12), y, splat<V>(h.h11) * x),
                        fma(splat<V>(h.h22), y, splat<V>(h.h21) * x)};
    });
  else if (h.flag == 0)
    rotate([=]<class V>(V x, V y) {
      return std::tuple{fma(splat<V>(h.h12), y, x), fma(splat<V>(h.h21), x, y)};
    });
  else
    rotate([=]<class V>(V x, V y) {
      return std::tuple{fma(splat<V>(h.h11), x, y), fma(splat<V>(h.h22), y, -x)};
    });
}

// (x, y) := (c * x + s * y, c * y - conj(s) * x). For complex elements and a real s the products
// that are rounded first differ with the increments.
template <std::floating_point T>
inline void rot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, T c, T s) {
  rotm(n, x, incx, y, incy, {-1, c, -s, s, c});
}
template <Complex T>
inline void rot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, Real<T> c, Real<T> s) {
  if (incx == 1 && incy == 1) return rot(2 * n, &x->re, 1, &y->re, 1, c, s);
  const auto first = strided(x, n, incx), second = strided(y, n, incy);
  for (int64_t i = 0; i < n; ++i) {
    const T a = first[i], b = second[i];
    second[i] = {fma(c, b.re, -(s * a.re)), fma(c, b.im, -(s * a.im))};
    first[i] = {fma(c, a.re, s * b.re), fma(c, a.im, s * b.im)};
  }
}
template <Complex T>
inline void rot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, Real<T> c, T s) {
  map(
      n,
      [=]<class V>(V& y, V& x) {
        const V from_x = scaled(x, splat<V>(conj(s))), from_y = scaled(y, splat<V>(s));
        y = fma(splat<V>(T{c, c}), y, -from_x);
        x = fma(splat<V>(T{c, c}), x, from_y);
      },
      strided(y, n, incy), strided(x, n, incx));
}

// ---- setting rotations up ----

namespace detail {

template <class T>
using Wider = std::conditional_t<std::same_as<T, float>, double, long double>;

// The rotation that takes (a, b) to (r, 0), computed in Work. On return a is r, and b a number
// that c and s can be had from.
template <class Work, class T>
inline void set_rotation(T& a, T& b, T& c, T& s) {
  const Work x = a, y = b, size_x = std::abs(x), size_y = std::abs(y), scale = size_x + size_y;
  Work r = scale * std::sqrt((x / scale) * (x / scale) + (y / scale) * (y / scale));
  if ((size_x > size_y ? x : y) < 0) r = -r;
  const Work cosine = x / r, sine = y / r;
  a = r, b = 1, c = cosine, s = sine;
  if (size_x > size_y)
    b = sine;
  else if (size_y >= size_x && cosine != 0)
    b = 1 / cosine;
}

template <class Work, Complex T>
inline void set_rotation(T& a, T b, Real<T>& c, T& s) {
  const auto squared = [](Work x) { return x * x; };
  const Work re = a.re, im = a.im, other_re = b.re, other_im = b.im;
  const Work size = std::sqrt(re * re + im * im);
  const Work scale = std::sqrt(other_re * other_re + other_im * other_im) + size;
  const Work norm = scale * std::sqrt(squared(re / scale) + squared(im / scale) +
                                      squared(other_re / scale) + squared(other_im / scale));
  const Work unit_re = re / size, unit_im = im / size;
  c = size / norm;
  s = {Real<T>((rounded(other_re * unit_re) + rounded(other_im * unit_im)) / norm),
       Real<T>((rounded(other_re * unit_im) - rounded(other_im * unit_re)) / norm)};
  a = {Real<T>(norm * unit_re), Real<T>(norm * unit_im)};
}

}  // namespace detail

template <std::floating_point T>
inline void rotg(T& a, T& b, T& c, T& s) {
  const T scale = magnitude(a) + magnitude(b);
  if (scale == 0) {
    a = b = s = 0, c = 1;
  } else if (std::isnormal(scale) || !std::isfinite(a) || !std::isfinite(b)) {
    detail::set_rotation<T>(a, b, c, s);
  } else {
    detail::set_rotation<detail::Wider<T>>(a, b, c, s);
  }
}

template <Complex T>
inline void rotg(T& a, T b, Real<T>& c, T& s) {
  const auto is_tame = [](T x) {  // its square is a normal number, or a wider type is no help
    return is_zero(x) || std::isnormal(x.re * x.re + x.im * x.im) || !std::isfinite(x.re) ||
           !std::isfinite(x.im);
  };
  if (is_zero(a)) {
    a = b, c = 0, s = {1, 0};
  } else if (is_tame(a) && is_tame(b)) {
    detail::set_rotation<Real<T>>(a, b, c, s);
  } else {
    detail::set_rotation<detail::Wider<Real<T>>>(a, b, c, s);
  }
}

// Makes the modified rotation that takes the second part of (sqrt(d1) * x1, sqrt(d2) * y1) to zero.
// The weights are kept between 2^-24 and 2^24. Rounding can turn them negative; they are zeroed
// then, like weights that come so.
template <class T>
inline void rotmg(T& d1, T& d2, T& x1, T y1, ModifiedRotation<T>& result) {
  constexpr bool is_single = std::same_as<T, float>;
  constexpr T high = 0x1p24, low = is_single ? 5.9604645e-8f : 5.960464477539e-8;
  constexpr T up = 4096, down = is_single ? 0.000244141f : 0x1p-12;
  const auto give_up = [&] {
    d1 = d2 = x1 = 0;
    result = {-1, 0, 0, 0, 0};
  };

  if (d1 < 0) return give_up();
  const T p1 = d1 * x1, p2 = d2 * y1, q1 = p1 * x1, q2 = p2 * y1;
  if (p2 == 0) {
    result.flag = -2;
    return;
  }
  ModifiedRotation<T> h;
  T stretch, x, weight1, weight2;
  if (magnitude(q1) > magnitude(q2)) {
    const T t = y1 / p1;
    h = {0, 1, -(t * d1), t * d2, 1};
    stretch = fma(-h.h21, h.h12, T{1});
    x = stretch * x1, weight1 = 1 / stretch * d1, weight2 = 1 / stretch * d2;
  } else {
    if (q2 < 0) return give_up();
    const T t = x1 / p2;
    h = {1, t * d1, -1, 1, t * d2};
    stretch = fma(h.h22, h.h11, T{1});
    x = stretch * y1, weight1 = 1 / stretch * d2, weight2 = 1 / stretch * d1;
  }
  if (stretch <= 0 || weight1 < 0) return give_up();

  const auto rescale = [&](T& weight, auto&... along) {
    for (; magnitude(weight) >= high && std::isfinite(weight); weight *= low)
      h.flag = -1, ((along *= up), ...);
    for (; magnitude(weight) <= low && weight != 0; weight *= high)
      h.flag = -1, ((along *= down), ...);
  };
  rescale(weight1, x, h.h11, h.h12);
  rescale(weight2, h.h21, h.h22);

  d1 = weight1, d2 = weight2, x1 = x;
  result.flag = h.flag;
  if (h.flag != 0) result.h11 = h.h11, result.h22 = h.h22;
  if (h.flag != 1) result.h21 = h.h21, result.h12 = h.h12;
}

}  // namespace qel
