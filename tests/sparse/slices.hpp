#pragma once

// What the tests of solves and products in slices share: slices of random entries, and plain models
// of their sums.

#include <vector>

#include "tests/sparse/joined.hpp"
#include "tests/support/arrays.hpp"

namespace qel::test {

// The parts of lead * other join the sum one after the other.
template <class T>
T join(T sum, T lead, T other, bool fuse) {
  if (fuse) return fused(sum, other, lead);
  if constexpr (Complex<T>)
    return {(sum.re + rounded(lead.re * other.re)) - rounded(lead.im * other.im),
            (sum.im + rounded(lead.re * other.im)) + rounded(lead.im * other.re)};
  else
    return sum + rounded(lead * other);
}
// Term i goes to sum i % lanes as long as there are whole rounds; the sums are folded by halves.
// The rest follows in turn.
template <class T, class Add>
T add_in_lanes(size_t lanes, size_t count, T start, const Add& add) {
  const size_t whole = count - count % lanes;
  std::vector<T> sum(lanes);
  for (size_t i = 0; i < whole; ++i) sum[i % lanes] = add(sum[i % lanes], i);
  for (size_t half = lanes / 2; half > 0; half /= 2)
    for (size_t l = 0; l < half; ++l) sum[l] = sum[l] + sum[l + half];
  if (whole > 0) start = start + sum[0];
  for (size_t i = whole; i < count; ++i) start = add(start, i);
  return start;
}

// Slices of one height as they are stored. Only differences of where they begin count.
template <class T, class Int>
struct Sliced {
  using Entry = std::pair<Int, T>;  // column and value
  const int64_t height;
  std::vector<T> value;
  std::vector<Int> column, begin{5};

  // entry(r) for each of `width` columns; what must not be read is poisoned.
  static Entry unread() { return {poison<Int>(), poison<T>()}; }
  template <class MakeEntry>
  void add(int64_t width, const MakeEntry& entry) {
    for (int64_t j = 0; j < width; ++j)
      for (int64_t r = 0; r < height; ++r) {
        const Entry e = entry(j, r);
        column.push_back(e.first), value.push_back(e.second);
      }
    begin.push_back(begin.back() + width);
  }
};

}  // namespace qel::test
