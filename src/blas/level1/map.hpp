#pragma once

// The engine of every elementwise operation on vectors.

#include <tuple>

#include "base/storage.hpp"
#include "simd/vec.hpp"

namespace qel {

namespace detail {

// Applies op to the elements from i on, and gives what it made of them.
template <class V, class Op, class... T>
inline auto computed(int64_t i, const Op& op, T*... x) {
  std::tuple elements{load<V>(x + i)...};
  std::apply(op, elements);
  return elements;
}

template <class Elements, class... T>
inline void store_written(int64_t i, const Elements& elements, T*... x) {
  const auto keep = [i]<class X>(X* to, const auto& element) {
    if constexpr (!std::is_const_v<X>) store(to + i, element);
  };
  std::apply([&](const auto&... element) { (keep(x, element), ...); }, elements);
}

// A short vector is taken apart in the same way by every call: loads that meet two stores of the
// call before would wait for both.
template <class Op, class Y, class... X>
[[gnu::always_inline]] inline void map_short(int64_t n, const Op& op, Y* y, X*... x) {
  constexpr int whole = Vec<Y>::lanes, half = whole / 2;
  int64_t i = 0;
  const auto take = [&]<class V>(V) __attribute__((always_inline)) {
    store_written(i, computed<V>(i, op, y, x...), y, x...);
    i += lanes<V>;
  };
#pragma GCC unroll 1
  while (n - i >= whole) take(Vec<Y>{});
  if constexpr (half > 1)
    if (n - i >= half) take(Vec<Y, half>{});
  EACH(k, half > 1 ? half - 1 : 1)
    if (i < n) take(Y{});
}

// The vectors at both ends are computed before anything is written and stored last. Those between
// may overlap them, so they begin at a boundary of y and need no masks.
template <class Op, class Y, class... X>
[[gnu::always_inline]] inline void map_adjacent(int64_t n, Op op, Y* y, X*... x) {
  using V = Vec<Y>;
  constexpr int64_t width = V::lanes;
  if (n <= 6 * width) [[unlikely]] return map_short(n, op, y, x...);
  const auto first = computed<V>(0, op, y, x...), last = computed<V>(n - width, op, y, x...);
  int64_t i = width - reinterpret_cast<uintptr_t>(y) / sizeof(Y) % width;
#pragma GCC unroll 4
  for (; i < n - width; i += width) store_written(i, computed<V>(i, op, y, x...), y, x...);
  store_written(0, first, y, x...);
  store_written(n - width, last, y, x...);
}

}  // namespace detail

// For each of n places, op(y, x...) on references to the elements there; those of vectors that are
// not const are stored. op is generic: it meets registers and single elements and rounds alike on
// both, so strides and addresses change no bit. With an increment of 0 each element sees what
// became of the one before.
template <class Op, class Y, class... X>
[[gnu::always_inline]] inline void map(int64_t n, Op op, Strided<Y> y, Strided<X>... x) {
  if (((y.inc == 1) && ... && (x.inc == 1)))
    return detail::map_adjacent(n, op, y.first, x.first...);
  for (int64_t i = 0; i < n; ++i)
    detail::store_written(0, detail::computed<Y>(0, op, &y[i], &x[i]...), &y[i], &x[i]...);
}

}  // namespace qel
