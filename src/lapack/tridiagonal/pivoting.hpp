#pragma once

// Tridiagonal matrices with exchanges of neighbouring rows: the steps, and a solver that forms them
// on the way.

#include <bit>
#include <cmath>

#include "base/divided.hpp"
#include "lapack/tridiagonal/column_tiles.hpp"

namespace qel::lapack {

// x / y by the textbook formula. Elements of double precision are scaled by powers of two, so that
// no square leaves the range.
template <class T>
[[gnu::always_inline]] inline T quotient(T x, T y) {
  if constexpr (std::same_as<T, ComplexDouble>) {
    const auto exponent = [](T x) {
      const auto larger = std::max(std::bit_cast<int64_t>(std::fabs(x.re)),
                                   std::bit_cast<int64_t>(std::fabs(x.im)));
      return std::clamp<int64_t>(larger >> 52, 1, 2045) - 1023;
    };
    const auto scale = [](T x, int64_t power) -> T {
      const double factor = std::bit_cast<double>((1023 + power) << 52);
      return {x.re * factor, x.im * factor};
    };
    const int64_t of_x = exponent(x), of_y = exponent(y), power = of_x - of_y;
    if (std::max(std::abs(of_x), std::abs(of_y)) < 200) return divided_in<double>(x, y);
    const T scaled = divided_in<double>(scale(x, -of_x), scale(y, -of_y));
    return scale(scale(scaled, power / 2), power - power / 2);
  } else {
    return divided(x, y);
  }
}

// A single column of doubles takes a lane twice. By itself it would be slower: rows that change
// places are copied, and what the compiler copies single doubles with keeps the next step waiting.
template <class T, class Work>
void for_pivoted_columns(int64_t columns, T* b, int64_t ldb, const Work& work) {
  if constexpr (std::same_as<T, double>)
    for_column_groups(columns, b, ldb, work);
  else
    for_columns(columns, b, ldb, work);
}

template <class T>
struct Step {
  T factor;
  bool exchanged;
};

// Subtracts from each of `count` rows behind `first` a multiple of the row before it, after they
// were exchanged if told so. steps(i) is the one that row i comes in with.
template <class Group, class Steps>
void eliminate(int64_t first, int64_t count, const Steps& steps, const Group& b) {
  using Row = typename Group::Row;
  Row last[Group::count];
  b.get(first, last);
  b.template sweep<1, -1>(first + 1, count, last, steps, [](const auto& s, Row x, Row& last) {
    if (s.exchanged) std::swap(x, last);
    const Row done = last;
    last = minus_product(x, last, spread<Row>(s.factor));
    return done;
  });
  b.set(first + count, last);
}

// A row of a triangle with three diagonals.
template <class T>
struct Pivot {
  T beside, beyond, pivot;
  bool divide;  // by the pivot; else it is a reciprocal
};

// Along the rows from `first` on, each with the two before it.
template <int way, class Group, class Pivots>
void substitute(int64_t first, int64_t n, const Pivots& pivots, const Group& b) {
  using Row = typename Group::Row;
  struct Memory {
    Row last, before;
  } memory[Group::count] = {};
  b.template sweep<way>(first, n, memory, pivots, [](const auto& p, Row x, Memory& m) {
    x = minus_product(x, m.last, spread<Row>(p.beside));
    x = minus_product(x, m.before, spread<Row>(p.beyond));
    const Row pivot = spread<Row>(p.pivot);
    m.before = m.last;
    if constexpr (requires { x / pivot; })
      return m.last = p.divide ? x / pivot : x * pivot;
    else if constexpr (std::same_as<Row, Parts<decltype(x.re)>>)
      return m.last = times(x, pivot);
    else
      return m.last = p.divide ? quotient(x, pivot) : times(x, pivot);
  });
}

// Eliminates row i from row i + 1; false when there is nothing to divide by.
template <std::floating_point R>
bool factor(int64_t i, int64_t n, R* dl, R* d, R* du, Step<R>& step) {
  const bool inner = i < n - 2;
  step.exchanged = !(std::fabs(d[i]) >= std::fabs(dl[i]));
  if (!step.exchanged) {
    if (d[i] == 0) return false;
    step.factor = dl[i] / d[i];
    d[i + 1] = fnma(step.factor, du[i], d[i + 1]);
    if (inner) dl[i] = 0;
  } else {
    step.factor = d[i] / dl[i];
    d[i] = dl[i];
    const R next = d[i + 1];
    d[i + 1] = fnma(step.factor, next, du[i]);
    du[i] = next;
    if (inner) dl[i] = du[i + 1], du[i + 1] = -(step.factor * du[i + 1]);
  }
  return true;
}

// Returns the row, from 1, whose pivot is zero, or 0. The steps are not kept: as many as fit here
// are applied to all columns at a time.
template <std::floating_point R>
[[gnu::flatten]] int64_t factor_and_solve(int64_t n, int64_t columns, R* dl, R* d, R* du, R* b,
                                          int64_t ldb) {
  if (n < 1) return 0;
  Step<R> steps[256];
  for (int64_t first = 0; first < n - 1;) {
    int64_t count = 0;
    const int64_t most = std::min<int64_t>(std::size(steps), n - 1 - first);
    while (count < most && factor(first + count, n, dl, d, du, steps[count])) ++count;
    if (count > 0)
      for_pivoted_columns(columns, b, ldb, [&, first](const auto& group) {
        eliminate(
            first, count, [&, first](int64_t i) { return steps[i - first - 1]; }, group);
      });
    first += count;
    if (count < most) return first + 1;
  }
  if (d[n - 1] == 0) return n;
  for_pivoted_columns(columns, b, ldb, [=](const auto& group) {
    substitute<-1>(
        n - 1, n,
        [=](int64_t i) {
          return Pivot<R>{i < n - 1 ? du[i] : 0, i < n - 2 ? dl[i] : 0, d[i], true};
        },
        group);
  });
  return 0;
}

}  // namespace qel::lapack
