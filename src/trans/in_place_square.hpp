#pragma once

// The transpose of a square in its own place.

#include <algorithm>

#include "trans/copy.hpp"

namespace qel::trans {

// Transposes two blocks into each other's place, or one in its own. The second one goes tile by
// tile: the registers do not hold both.
template <class T, class Map>
[[gnu::always_inline]] inline void exchange_blocks(Map map, T* a, T* b, size_t ld) {
  constexpr size_t lanes = Vec<T>::lanes;
  asm("" : "+r"(a), "+r"(b));  // else the compiler carries a pointer for every line, on the stack
  Block<T, 2, 2> x;
  x.read_transposed(map, a, ld);
  if (a != b)
    EACH(j, 2)
      EACH(i, 2) {
        Block<T, 1, 1> y;
        y.read_transposed(map, b + (i * ld + j) * lanes, ld);
        y.write(a + (j * ld + i) * lanes, ld);
      }
  x.write(b, ld);
}

// Whether lines are a few elements more or less than whole pages apart. Then both blocks of a pair
// begin at the same place within their pages and push each other out of the first cache. Narrow
// elements suffer at half pages and one element, too.
template <class T>
constexpr bool is_crowded(size_t ld) {
  return sizeof(T) <= 8 && (ld % 512 == 1 || (sizeof(T) == 4 && (ld + 2) % 1024 <= 4));
}

// Transposes two groups of blocks into each other's place, or one in its own, by way of tiles on
// the stack: every line is written in long pieces, and the next tiles are fetched meanwhile.
template <class T, class Map>
void exchange_tiles(Lines shape, Map map, T* a, T* b, size_t ld) {
  constexpr size_t edge = 256 / sizeof(T), line = cache_line / sizeof(T);
  alignas(cache_line) T x[edge * edge], y[edge * edge];
  const auto read = [=](size_t m, size_t n, const T* from, T* tile) {
    using Part = Block<T, 1, 1>;
    for (size_t i = 0; i < m; i += Part::height)
      for (size_t j = 0; j < n; j += Part::width) {
        Part part;
        part.read_transposed(map, from + i * ld + j, ld);
        part.write(tile + j * edge + i, edge);
      }
  };
  const auto write = [=](size_t m, size_t n, const T* tile, T* to, const T* next) {
    for (size_t i = 0; i < m; ++i, to += ld, next += ld) {
      for (size_t j = line - 1; j < edge; j += line) __builtin_prefetch(next + j, 0, 2);
      std::memcpy(to, tile + i * edge, n * sizeof(T));
    }
  };
  for (size_t i = 0; i < shape.count; i += edge)
    for (size_t j = a == b ? i : 0; j < shape.length; j += edge) {
      const size_t m = std::min(edge, shape.count - i), n = std::min(edge, shape.length - j);
      T *const above = a + i * ld + j, *const below = b + j * ld + i;
      read(m, n, above, x);
      read(n, m, below, y);
      write(m, n, y, above, above + edge);
      write(n, m, x, below, below + edge * ld);
    }
}

// The share of one of `workers` in the whole blocks of a square. Blocks go by groups, so that the
// lines of a group are used again while they are near. Each group on the diagonal comes with the
// pairs that it forms with the next half of the others, counted in a circle, so shares are nearly
// equal and none touches what belongs to another.
template <class T, class Map>
void transpose_square_share(size_t n, Map map, T* ab, size_t ld, size_t worker, size_t workers) {
  constexpr size_t edge = Block<T, 2, 2>::height, group = 8;
  const size_t blocks = n / edge, groups = (blocks + group - 1) / group, half = groups / 2;
  const bool far = n * ld * sizeof(T) > 1 << 20;  // than the caches of one core reach
  const bool by_tiles = blocks > 3 && is_crowded<T>(ld);
  const auto exchange = [=](size_t i, size_t j) __attribute__((always_inline)) {
    T *const a = ab + (i * ld + j) * edge, *const b = ab + (j * ld + i) * edge;
    if (far) {  // fetch for the next i; what else its first elements need came for the block beside
      const T *below = a + edge * ld + edge - 1, *beside = b + 2 * edge - 1;
      asm("" : "+r"(below), "+r"(beside));  // as in exchange_blocks
      for (size_t line = 0; line < edge; ++line, below += ld, beside += ld) {
        __builtin_prefetch(below, 0, 2);
        __builtin_prefetch(beside, 0, 2);
      }
    }
    exchange_blocks(map, a, b, ld);
  };
  for (size_t g = worker; g < groups; g += workers) {
    const size_t pairs = groups % 2 == 0 && g >= half ? half - 1 : half;
    for (size_t d = 0; d <= pairs; ++d) {
      const size_t first = g * group, height = std::min(group, blocks - first);
      const size_t other = (g + d) % groups * group, end = std::min(other + group, blocks);
      if (by_tiles) {
        exchange_tiles(Lines{height * edge, (end - other) * edge}, map,
                       ab + (first * ld + other) * edge, ab + (other * ld + first) * edge, ld);
        continue;
      }
      // Loads that follow stores a multiple of a page away wait for them: along a diagonal neither
      // block stays in its column.
      const bool diagonal = d > 0 && ld * sizeof(T) % 4096 == 0;
      for (size_t i = 0; i < height; ++i)
        if (diagonal)
          for (size_t j = other; j < end; ++j) exchange(first + (i + j) % height, j);
        else
          for (size_t j = d == 0 ? first + i : other; j < end; ++j) exchange(first + i, j);
    }
  }
}

template <class T, class Map>
void transpose_square(size_t n, Map map, T* ab, size_t ld) {
  transpose_square_share(n, map, ab, ld, 0, 1);
  for (size_t i = n / Block<T, 2, 2>::height * Block<T, 2, 2>::height; i < n; ++i)
    for (size_t j = 0; j <= i; ++j) {
      T &x = ab[i * ld + j], &y = ab[j * ld + i];
      const T old = x;
      x = map(y);
      if (i != j) y = map(old);
    }
}

}  // namespace qel::trans
