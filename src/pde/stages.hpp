#pragma once

// The two stages of a solve: what is done to all lines of a grid along one axis, and the
// tridiagonal systems along the axis that is not transformed.

#include <algorithm>

#include "core_api/threads.hpp"
#include "lapack/tridiagonal/pivoting.hpp"
#include "pde/group.hpp"

namespace qel::pde {

// size[0] runs fastest
struct Grid {
  int64_t size[3];
  int64_t points() const { return size[0] * size[1] * size[2]; }
  int64_t step(int axis) const { return axis == 0 ? 1 : size[axis - 1] * step(axis - 1); }
};

// ---- lines ----

// Threads that share the work, each with memory of its own.
struct Team {
  int64_t threads;
  size_t bytes;  // for each, a multiple of 64
  char* memory;

  // op(i, memory) for all i below n
  template <class Op>
  void share(int64_t n, const Op& op) const {
    core::parallel_parts(threads, [&](int64_t j) {
      for (int64_t i = n * j / threads; i < n * (j + 1) / threads; ++i) op(i, memory + j * bytes);
    });
  }
};

namespace detail {

// `count` neighbouring columns, or rows, of n elements between the grid and a block.
template <bool in, class T>
void move_columns(T* f, int64_t step, int64_t count, int64_t n, Group<T>* block) {
  constexpr int half = Group<T>::lines / 2;
  if (count == 2 * half) {
    for (int64_t k = 0; k < n; ++k, f += step) {
      if constexpr (in)
        block[k] = {load<Vec<T>>(f), load<Vec<T>>(f + half)};
      else
        store(f, block[k].a), store(f + half, block[k].b);
    }
  } else {
    for (int64_t k = 0; k < n; ++k, f += step) {
      if constexpr (in)
        block[k] = {load_partial<Vec<T>>(f, count),
                    load_partial<Vec<T>>(f + half, std::max<int64_t>(0, count - half))};
      else
        store_partial(f, block[k].a, count),
            store_partial(f + half, block[k].b, std::max<int64_t>(0, count - half));
    }
  }
}
template <bool in, class T>
void move_rows(T* f, int64_t step, int64_t count, int64_t n, Group<T>* block) {
  constexpr int lines = Group<T>::lines, width = Vec<T>::lanes;
  T* const b = reinterpret_cast<T*>(block);
  int64_t k = 0;
  if (count == lines)
    for (; k + width <= n; k += width)
#pragma GCC unroll 2
      for (int first = 0; first < lines; first += width) {
        T* const at = f + first * step + k;
        T* const to = b + k * lines + first;
        Vec<T> tile[width];
        load_transposed(in ? at : to, in ? step : lines, tile);
#pragma GCC unroll 8
        for (int i = 0; i < width; ++i) store(in ? to + i * lines : at + i * step, tile[i]);
      }
  for (; k < n; ++k)
    for (int i = 0; i < lines; ++i)
      if (T& x = b[k * lines + i]; in)
        x = i < count ? f[i * step + k] : 0;
      else if (i < count)
        f[i * step + k] = x;
}

}  // namespace detail

// op(lines, first, work) for all lines of an axis, a Group at a time: `first` is the number of the
// first one, counted over the other axes. Idle lines are 0, since transforms join neighbours. A
// thread's memory begins with the block of lines.
template <class T, class Op>
void for_lines(T* f, const Grid& grid, int axis, const Team& team, const Op& op) {
  constexpr int lines = Group<T>::lines;
  const int64_t n = grid.size[axis], step = grid.step(axis), all = grid.points() / n;
  const int64_t row = axis == 0 ? all : step, groups = (row + lines - 1) / lines;
  team.share(all / row * groups, [&](int64_t i, char* memory) {
    auto* const block = reinterpret_cast<Group<T>*>(memory);
    const int64_t at = i % groups * lines, count = std::min(lines + int64_t{0}, row - at);
    const int64_t first = i / groups * row + at;
    const auto handle = [&](const auto& move_in, const auto& move_out, T* from, int64_t apart) {
      move_in(from, apart, count, n, block);
      op(block, first, memory + n * sizeof(Group<T>));
      move_out(from, apart, count, n, block);
    };
    if (axis == 0)
      handle(detail::move_rows<true, T>, detail::move_rows<false, T>, f + first * n, n);
    else
      handle(detail::move_columns<true, T>, detail::move_columns<false, T>,
             f + i / groups * row * n + at, step);
  });
}

}  // namespace qel::pde
