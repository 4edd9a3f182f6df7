#pragma once

// Packed operands: panels of tile_rows (A) or tile_columns (B), and for what is left at most one
// panel of each smaller power of two. A panel holds its elements depth step by depth step. Panels
// follow each other without gaps: the one that begins at row x is x * depth elements after the
// first.

#include <algorithm>
#include <bit>

#include "kernel_api/gemm_records.hpp"

namespace qel {

namespace detail {
template <int width, class Visit>
inline void visit_rest(int64_t x, int64_t count, const Visit& visit) {
  if constexpr (width > 0) {
    if (count & width) visit(Constant<width>{}, x), x += width;
    visit_rest<width / 2>(x, count, visit);
  }
}
template <int width, int full, class Visit>
inline void visit_rest_backward(int64_t end, int64_t count, const Visit& visit) {
  if constexpr (width < full) {
    if (count & width) visit(Constant<width>{}, end -= width);
    visit_rest_backward<width * 2, full>(end, count, visit);
  }
}
}  // namespace detail

// Calls visit(Constant<width>, x) for every panel of an operand of `count` rows or columns.
template <int full, class Visit>
inline void for_each_panel(int64_t count, const Visit& visit) {
  int64_t x = 0;
  for (; x + full <= count; x += full) visit(Constant<full>{}, x);
  if (x < count) detail::visit_rest<std::bit_floor(full - 1u)>(x, count - x, visit);
}

// The same from the last panel to the first.
template <int full, class Visit>
inline void for_each_panel_backward(int64_t count, const Visit& visit) {
  int64_t x = count / full * full;
  if (x < count) detail::visit_rest_backward<1, full>(count, count - x, visit);
  while (x > 0) visit(Constant<full>{}, x -= full);
}

// Writes factor * op(X) as panels, `count` rows or columns wide and k deep. `across`: a depth step
// takes one element from each of `count` stored columns, and not consecutive ones of one column.
template <class T, int full>
void pack(int64_t k, int64_t count, const T* source, int64_t ld, T factor, T* panel, bool across,
          bool conjugate);

// The depth steps of packed panels that a product takes: all, or `count` from `first` on.
struct Steps {
  Steps(int64_t all) : count(all), depth(all) {}
  Steps(int64_t first, int64_t count, int64_t depth) : first(first), count(count), depth(depth) {}
  int64_t first = 0, count, depth;
};

// C := A * B or C += A * B for packed A, m by k, and B, k by n. `strict`: an element has the same
// bits wherever it lies in C.
template <class T>
void multiply(int64_t m, int64_t n, const Steps& k, const T* a, const T* b, bool accumulate,
              bool strict, T* c, int64_t ldc);

// How many of n columns of C meet all rows before the next ones do. Products of little depth wait
// for C, and columns a multiple of 4 KiB apart drive each other out of the cache: few at a time.
template <class T>
constexpr int64_t columns_at_once(int64_t n, int64_t depth, int64_t ldc) {
  return depth < 24 && ldc * sizeof(T) % 4096 == 0 ? std::min<int64_t>(n, 8) : n;
}

}  // namespace qel
