/*
 * Adds up the products of matching elements of two vectors: in their own precision, for floats
 * also in double, and for complex elements plain or with x conjugated. Two increments of 1 read
 * registers straight from memory, and other strides go element by element through strided(). The
 * loops and their accumulators are those of sum.hpp; the lambdas here add one step to a running
 * sum. For complex elements cross_sums() gathers sums without signs, and dot() and dotc() differ
 * only in how they combine them.
 */
#pragma once

// Dot products.

#include "blas/level1/map.hpp"
#include "blas/level1/sum.hpp"

namespace qel {

template <std::floating_point T>
inline T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  using V = Vec<T>;
  if (incx == 1 && incy == 1)
    return restart_sum<V>(n, [=](V sum, int64_t i, int64_t count) {
      return fma(load_count<V>(x + i, count), load_count<V>(y + i, count), sum);
    });
  const auto a = strided(x, n, incx), b = strided(y, n, incy);
  return fold_sum<T, 4>(n, [=](T sum, int64_t i) { return fma(a[i], b[i], sum); });
}

// Elements of single precision, multiplied and added in double precision.
inline double wide_dot(int64_t n, const float* x, int64_t incx, const float* y, int64_t incy) {
  // Two negative increments pair the same elements as two positive ones, only in reverse, so
  // turning both signs lets -1 and -1 take the adjacent loop.
  if (incx < 0 && incy < 0) incx = -incx, incy = -incy;
  if (incx == 1 && incy == 1)
    return fold_sum<Vec<double>, 2>(n, [=]<class V>(V sum, int64_t i) {
      using Loaded = Pack<float, lanes<V>>;
      // A product of two floats is exact in double, 24 + 24 bits against 53, so only the additions
      // round.
      return fma(widened(load<Loaded>(x + i)), widened(load<Loaded>(y + i)), sum);
    });
  const auto a = strided(x, n, incx), b = strided(y, n, incy);
  return fold_sum<double, 2>(n,
                             [=](double sum, int64_t i) { return fma<double>(a[i], b[i], sum); });
}

// The same plus `addend`, rounded to single precision once.
inline float wide_dot(int64_t n, float addend, const float* x, int64_t incx, const float* y,
                      int64_t incy) {
  using V = Vec<double>;
  using Loaded = Vec<float, lanes<V>>;
  if (incx == 1 && incy == 1)
    return restart_sum<V>(n,
                          [=](V sum, int64_t i, int64_t count) {
                            return fma(widened(load_count<Loaded>(x + i, count)),
                                       widened(load_count<Loaded>(y + i, count)), sum);
                          }) +
           addend;
  const auto a = strided(x, n, incx), b = strided(y, n, incy);
  return restart_sum<double>(
             n, [=](double sum, int64_t i, int64_t) { return fma<double>(a[i], b[i], sum); }) +
         addend;
}

// Per complex lane the four real sums of a complex product, put together at the very end: `same`
// has those of re * re and im * im, `crossed` the two others.
template <class V>
struct CrossSums {
  // For one lane, same holds (y.re * x.re, y.im * x.im) and crossed holds (y.re * x.im, y.im *
  // x.re).
  V same, crossed;
};
template <class V>
CrossSums<V> operator+(CrossSums<V> a, CrossSums<V> b) {
  return {a.same + b.same, a.crossed + b.crossed};
}
template <class V>
auto halved(CrossSums<V> a) {
  return CrossSums{halved(a.same), halved(a.crossed)};
}

// Both sums take in the same elements, so a pair counts as many lanes as one register, not two.
template <class V>
inline constexpr int lanes<CrossSums<V>> = lanes<V>;

template <Complex T>
inline CrossSums<T> cross_sums(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  const auto add = []<class V>(CrossSums<V> sum, V x, V y) {
    return CrossSums<V>{fma(y, x, sum.same), fma(y, swap_parts(x), sum.crossed)};
  };
  if (incx < 0 && incy < 0) incx = -incx, incy = -incy;
  if (incx == 1 && incy == 1)
    return fold_sum<CrossSums<Vec<T>>, 2>(n, [=]<class V>(CrossSums<V> sum, int64_t i) {
      return add(sum, load<V>(x + i), load<V>(y + i));
    });
  const auto a = strided(x, n, incx), b = strided(y, n, incy);
  return fold_sum<CrossSums<T>, 2>(
      n, [=](CrossSums<T> sum, int64_t i) { return add(sum, a[i], b[i]); });
}

template <Complex T>
inline T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  const auto [same, crossed] = cross_sums(n, x, incx, y, incy);
  // For x = 1 + 2i and y = 3 + 4i, same is (3, 8) and crossed is (6, 4), which gives -5 + 10i.
  return {same.re - same.im, crossed.re + crossed.im};
}

// The conjugate of x times y.
template <class T>
inline T dotc(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if constexpr (Complex<T>) {
    const auto [same, crossed] = cross_sums(n, x, incx, y, incy);
    // With the same x and y, conjugating x turns the signs of its imaginary products: 3 + 8 and 4
    // - 6 give 11 - 2i.
    return {same.re + same.im, crossed.im - crossed.re};
  } else {
    return dot(n, x, incx, y, incy);
  }
}

}  // namespace qel
