#pragma once

// Short sums whose order of additions is a text, one character a term:
//   0 to 3   the product a[k] * x[k]; a real one is fused onto the sum, of a complex one a[k] leads
//   a to d   the same; a real one is rounded first, of a complex one x[k] leads
//   +        the value that comes from elsewhere: what a row held, or a sum over other rows
//   =        x itself, where a unit diagonal stands
//   |        what follows is summed apart and added at the end
// So "10|2d" is fma(a0, x0, a1 * x1) + (a2 * x2 + a3 * x3) of real numbers.

#include <utility>

#include "simd/vec.hpp"

namespace qel {

struct Order {
  char terms[8] = {};
  constexpr Order(const char* text = "") {
    for (int i = 0; text[i]; ++i) terms[i] = text[i];
  }
};

// One order for each column or row of a block of up to four.
struct Block {
  Order first = {}, second = {}, third = {}, fourth = {};
  constexpr Order operator[](int i) const {
    return i == 0 ? first : i == 1 ? second : i == 2 ? third : fourth;
  }
};

// The terms. a and x give the factors by their number.
template <class A, class X, class V>
struct Terms {
  using Value = V;
  A a;
  X x;
  V other, own = {};

  template <char c>
  V first() const {
    if constexpr (c == '+')
      return other;
    else if constexpr (c == '=')
      return own;
    else if constexpr (c >= 'a')
      return mul(x(c - 'a'), a(c - 'a'));
    else
      return mul(a(c - '0'), x(c - '0'));
  }
  template <char c>
  V onto(V sum) const {
    if constexpr (c == '+')
      return sum + other;
    else if constexpr (c == '=')
      return sum + own;
    else if constexpr (c >= 'a')
      return add_product<false>(sum, x(c - 'a'), a(c - 'a'));
    else
      return add_product<true>(sum, a(c - '0'), x(c - '0'));
  }
};

namespace detail {
template <Order order, int i, class Terms>
inline auto ordered_rest(typename Terms::Value sum, const Terms& terms);
}

// An empty order gives zero.
template <Order order, int i = 0, class Terms>
inline auto ordered_sum(const Terms& terms) {
  if constexpr (order.terms[i] == 0)
    return typename Terms::Value{};
  else
    return detail::ordered_rest<order, i + 1>(terms.template first<order.terms[i]>(), terms);
}

namespace detail {
template <Order order, int i, class Terms>
inline auto ordered_rest(typename Terms::Value sum, const Terms& terms) {
  constexpr char next = order.terms[i];
  if constexpr (next == 0)
    return sum;
  else if constexpr (next == '|')
    return sum + ordered_sum<order, i + 1>(terms);
  else
    return ordered_rest<order, i + 1>(terms.template onto<next>(sum), terms);
}
}  // namespace detail

// Numbers that a loop multiplies whole registers by. Spread out once, they stay in registers.
template <class T, int count>
struct Spread {
  Vec<T> factor[count];

  explicit Spread(const T (&t)[count]) {
    EACH(k, count) factor[k] = splat<Vec<T>>(t[k]);
  }
  template <class V>
  V get(int k) const {
    V low;
    __builtin_memcpy(&low, &factor[k], sizeof low);
    return low;
  }
};

// body<r>() for r = 0 to count - 1.
template <int count, class Body>
inline void unrolled(const Body& body) {
  [&]<int... r>(std::integer_sequence<int, r...>) { (body(Constant<r>{}), ...); }
  (std::make_integer_sequence<int, count>{});
}

}  // namespace qel
