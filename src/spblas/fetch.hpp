#pragma once

// What passes over the rows of a matrix beyond the caches ask for in advance.

#include "base/compressed.hpp"

namespace qel::spblas {

// At each row of a pass over the rows first to last: what comes a page and a half later, or earlier
// where it goes backward. The processor fetches by itself, but not beyond a page, and short rows
// come to the next one often. Rows are fetched whole or not at all: gaps lead the processor astray.
class FetchPages {
  static constexpr int64_t line = 64, caches = 1 << 21, longest = 4;
  int64_t distance;
  int value_lines = 0, column_lines = 0;  // for each row

 public:
  template <class T, class Int>
  FetchPages(const Csr<T, Int>& a, int64_t first, int64_t last, bool backward = false)
      : distance(backward ? -6144 : 6144) {
    const int64_t rows = last - first,
                  entries = rows > 0 ? int64_t{a.end[last - 1]} - a.begin[first] : 0;
    if (entries * int64_t(sizeof(T) + sizeof(Int)) <= caches) return;
    const auto lines = [=](int64_t size) {
      return (entries * size + line * rows - 1) / (line * rows);
    };
    if (lines(sizeof(T)) > longest) return;
    value_lines = lines(sizeof(T)), column_lines = lines(sizeof(Int));
  }
  bool needed() const { return value_lines > 0; }
  template <class T, class Int>
  [[gnu::always_inline]] void operator()(const Row<T, Int>& row) const {
    if (value_lines == 0) return;
    const auto value = reinterpret_cast<const char*>(row.value) + distance,
               column = reinterpret_cast<const char*>(row.column) + distance;
    __builtin_prefetch(value);
    __builtin_prefetch(column);
    if (value_lines == 1) return;  // the shortest rows are done
    for (int i = 1; i < value_lines; ++i) __builtin_prefetch(value + i * line);
    for (int i = 1; i < column_lines; ++i) __builtin_prefetch(column + i * line);
  }
};
struct FetchNothing {
  template <class T, class Int>
  void operator()(const Row<T, Int>&) const {}
};
// pass(fetch): loops over short rows in the caches are faster where nothing is tested.
template <class T, class Int, class Pass>
inline void with_fetch(const Csr<T, Int>& a, int64_t first, int64_t last, bool backward,
                       const Pass& pass) {
  const FetchPages fetch(a, first, last, backward);
  if (fetch.needed())
    pass(fetch);
  else
    pass(FetchNothing{});
}

}  // namespace qel::spblas
