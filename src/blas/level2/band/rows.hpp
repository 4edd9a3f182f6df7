#pragma once

#include "blas/level2/ordered_sum.hpp"
#include "blas/rows.hpp"

namespace qel {

// in_rows for one of many columns whose rows shift by one each time. Registers that span what was
// just written in two pieces would have to wait for both, so all begin at multiples of their width.
template <class X, class Body>
inline void in_fixed_rows(X x, int64_t begin, int64_t end, const Body& body) {
  if constexpr (std::is_pointer_v<X>) {
    using T = std::remove_cvref_t<decltype(x[0])>;
    for (; begin < end && begin % Vec<T>::lanes; ++begin) body.template operator()<T>(begin);
  }
  in_rows(x, begin, end, body);
}

// Fetches neighbouring columns of a band into the first cache, two pages ahead of their use. The
// processor does so by itself only where a loop walks through one column after another, and is
// slowed down by prefetching from more than one place. A matrix that fits the second cache needs
// none of it.
class Prefetcher {
  static constexpr int64_t ahead = 8192, line = 64, second_cache = 1 << 20;
  uintptr_t next;

 public:
  explicit Prefetcher(int64_t bytes) : next(bytes > second_cache ? 0 : UINTPTR_MAX) {}
  void fetch(const void* begin, const void* end) {
    next = std::max(next, reinterpret_cast<uintptr_t>(begin) + ahead);
    for (; next < reinterpret_cast<uintptr_t>(end) + ahead; next += line)
      __builtin_prefetch(reinterpret_cast<const void*>(next));
  }
};

// Whether real columns are worth taking in fours: all of them have many rows, and little lies
// between them that would be fetched for nothing.
template <class T>
inline bool in_fours(int64_t diagonals, int64_t ld) {
  return diagonals >= 10 * Vec<T>::lanes && ld < 2 * diagonals;
}

// Calls add(i) for a few rows. They are not worth a vector loop.
template <class Add>
inline void in_few_rows(int64_t i, int64_t end, const Add& add) {
#pragma GCC unroll 1
  for (; i < end; ++i) {
    asm("" : "+r"(i));
    add(i);
  }
}

// y += A * t for a few neighbouring columns of a band, one after the other on every row.
template <int C, std::floating_point T>
inline void add_band_columns(const Column<const T> (&column)[C], const T (&t)[C], T* y) {
  int64_t begin = column[0].begin, end = column[0].end;
  for (const auto& c : column) begin = std::max(begin, c.begin), end = std::min(end, c.end);
  end = std::max(begin, end);
  EACH(c, C) {
    const auto [at, from, to] = column[c];
    const auto add_row = [&, at = at](int64_t i) { y[i] = fma(at[i], t[c], y[i]); };
    in_few_rows(from, std::min(begin, to), add_row);
    in_few_rows(end, to, add_row);
  }
  const Spread factor(t);
  in_rows(y, begin, end, [&]<class V>(int64_t i) {
    V row = load<V>(y + i);
    EACH(c, C) row = fma(load<V>(column[c].at + i), factor.template get<V>(c), row);
    store(y + i, row);
  });
}

}  // namespace qel
