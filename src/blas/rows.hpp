#pragma once

// Rows of a column and of the vectors beside it, taken singly or a register at a time. A vector is
// a pointer where its elements are adjacent; what has to go element by element then does so by
// itself.

#include "blas/level1/map.hpp"

namespace qel {

struct Range {
  int64_t begin, end;
  constexpr int64_t size() const { return end - begin; }
};
constexpr Range overlap(Range a, Range b) {
  return {std::max(a.begin, b.begin), std::min(a.end, b.end)};
}

// Walks towards lower addresses.
template <class T>
struct Backward {
  T* first;
  T& operator[](int64_t i) const { return first[-i]; }
};

namespace detail {
template <class T, int N>
inline Vec<T, N> reversed(Vec<T, N> x) {
  typedef IntOf<T> Ints __attribute__((vector_size(N * sizeof(T))));
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  Ints from;
  for (int i = 0; i < N * parts; ++i) from[i] = (N - 1 - i / parts) * parts + i % parts;
  return {__builtin_shuffle(x.v, from)};
}
}  // namespace detail

// Loads factors of products. Complex ones are needed in two forms, for each of which the compiler
// would load them anew: unaligned loads then take longer than the arithmetic.
template <class V, class T>
inline V load_factor(const T* p) {
  V x = load<V>(p);
  if constexpr (lanes < V >> 1 && Complex<T>) asm("" : "+x"(x.v));
  return x;
}

// The rows from i on that fit V.
template <class V, class T>
inline V rows(T* x, int64_t i) {
  return load_factor<V>(x + i);
}
template <class V, class T>
inline V rows(Backward<T> x, int64_t i) {
  if constexpr (lanes<V> == 1)
    return x[i];
  else
    return detail::reversed(load<V>(x.first - i - (V::lanes - 1)));
}
template <class V, class T>
inline V rows(Strided<T> x, int64_t i) {
  return gathered<V>([=](int l) { return &x[i + l]; });
}

// The same vector from row i on, and from row i upwards.
template <class T>
inline T* from(T* x, int64_t i) {
  return x + i;
}
template <class T>
inline Strided<T> from(Strided<T> x, int64_t i) {
  return {&x[i], x.inc};
}
template <class T>
inline Backward<T> back_from(T* x, int64_t i) {
  return {x + i};
}
template <class T>
inline Strided<T> back_from(Strided<T> x, int64_t i) {
  return {&x[i], -x.inc};
}

// body<V>(i) for the rows from begin to end of a vector that it may write: whole registers, then
// half of one, then single rows.
template <class X, class Body>
inline void in_rows(X x, int64_t begin, int64_t end, const Body& body) {
  using T = std::remove_cvref_t<decltype(x[0])>;
  int64_t i = begin;
  if constexpr (std::is_pointer_v<X>) {
    constexpr int whole = Vec<T>::lanes, half = whole / 2;
    for (; end - i >= whole; i += whole) body.template operator()<Vec<T>>(i);
    if constexpr (half > 1)
      if (end - i >= half) body.template operator()<Vec<T, half>>(i), i += half;
  }
  for (; i < end; ++i) body.template operator()<T>(i);
}

// Calls work with two vectors as pointers if both are adjacent, else as strided ones.
template <class X, class Y, class Work>
inline void with_vectors(int64_t nx, X* x, int64_t incx, int64_t ny, Y* y, int64_t incy,
                         const Work& work) {
  if (incx == 1 && incy == 1)
    work(x, y);
  else
    work(strided(x, nx, incx), strided(y, ny, incy));
}
template <class X, class Work>
inline void with_vector(int64_t n, X* x, int64_t incx, const Work& work) {
  if (incx == 1)
    work(x);
  else
    work(strided(x, n, incx));
}

}  // namespace qel
