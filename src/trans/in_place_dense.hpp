#pragma once

// The transpose of a matrix without gaps in its own place.

#include <bitset>
#include <cstring>
#include <numeric>

#include "trans/in_place_square.hpp"

namespace qel::trans {

// Finds each cycle of a permutation once. Marks for the first positions spare most of the search
// for an earlier member of the cycle: behind them it is short.
class Cycles {
 public:
  template <class Next>
  bool is_known(size_t at, Next next) const {
    if (at < known_.size()) return known_[at];
    size_t member = next(at);
    while (member > at) member = next(member);
    return member < at;
  }
  void mark(size_t at) {
    if (at < known_.size()) known_[at] = true;
  }

 private:
  std::bitset<131072> known_;
};

// Elements of a buffer on the stack that the following functions share.
template <class T>
inline constexpr size_t room = 16384 / sizeof(T);

// Turns l by m by n runs of `length` elements into n by m by l.
template <class T>
void exchange_runs(size_t l, size_t m, size_t n, size_t length, T* ab, T* buffer) {
  if (l * n == 1 || (m == 1 && (l == 1 || n == 1))) return;
  const auto source = [=](size_t at) { return (at % l * m + at / l % m) * n + at / l / m; };
  Cycles cycles;
  for (size_t first = 1; first < l * m * n; ++first) {
    if (cycles.is_known(first, source)) continue;
    for (size_t begin = 0; begin < length; begin += room<T>) {
      const size_t bytes = std::min(room<T>, length - begin) * sizeof(T);
      T* const part = ab + begin;
      std::memcpy(buffer, part + first * length, bytes);
      size_t at = first;
      for (size_t from; (from = source(at)) != first; at = from) {
        std::memcpy(part + at * length, part + from * length, bytes);
        cycles.mark(from);
      }
      std::memcpy(part + at * length, buffer, bytes);
    }
  }
}

// n lines of a + b elements become n lines of a elements and behind them n lines of b.
template <class T>
void split_lines(size_t n, size_t a, size_t b, T* ab, T* buffer) {
  if (b == 0) return;
  for (size_t done = 0, count; done < n; done += count) {
    count = std::min(n - done, room<T> / b);
    T *const line = ab + done * (a + b), *const last = line + count * a;
    for (size_t i = 0; i < count; ++i) {
      std::memcpy(buffer + i * b, line + i * (a + b) + a, b * sizeof(T));
      std::memmove(line + i * a, line + i * (a + b), a * sizeof(T));
    }
    std::memcpy(last, buffer, count * b * sizeof(T));
    std::rotate(ab + done * a, line, last);
  }
}

// And back.
template <class T>
void join_lines(size_t n, size_t a, size_t b, T* ab, T* buffer) {
  if (b == 0) return;
  for (size_t left = n, count; left > 0;) {
    count = std::min(left, room<T> / b);
    left -= count;
    T *const line = ab + left * (a + b), *const last = line + count * a;
    std::rotate(ab + left * a, ab + (left + count) * a, last);
    std::memcpy(buffer, last, count * b * sizeof(T));
    for (size_t i = count; i-- > 0;) {
      std::memmove(line + i * (a + b), line + i * a, a * sizeof(T));
      std::memcpy(line + i * (a + b) + a, buffer + i * b, b * sizeof(T));
    }
  }
}

// The edge of squares that fill a matrix but for few lines on either side. Below few / 2 every edge
// does: the search ends there at the latest.
inline size_t edge_of_squares(size_t m, size_t n, size_t few) {
  size_t edge = std::gcd(m, n);
  if (edge <= few)
    for (edge = std::min(m, n); m % edge + n % edge > few;) --edge;
  return edge;
}

// A matrix without gaps goes by tiles: transposed where they lie, their lines are then brought to
// their places as runs. Tiles are squares, or as long as the buffer allows when there are few lines
// or columns. What lies below and beside the tiles is set apart, and turned by itself. With tiles
// of 2 by 2:
//
//   a b c d e  set apart  a b c d  tiles  a f c h  runs  a f b g
//   f g h i j             f g h i         b g d i        c h d i
//                         e j             e j            e j
template <class T, class Map>
void transpose_dense(size_t m, size_t n, Map map, T* ab, T* buffer) {
  constexpr size_t few = 32;
  if (m * n <= room<T>) {
    transpose(Lines{m, n}, map, Operand<const T>{ab, n, 1}, Operand<T>{buffer, m, 1});
    std::memcpy(ab, buffer, m * n * sizeof(T));
    return;
  }
  const size_t least = std::min(m, n);
  const size_t step = least <= few ? room<T> / least : edge_of_squares(m, n, few);
  const size_t tile_height = std::min(m, step), tile_width = std::min(n, step);
  const size_t below = m % tile_height, beside = n % tile_width;
  const size_t height = m - below, width = n - beside;
  split_lines(m, width, beside, ab, buffer);
  if (least <= few) {
    exchange_runs(tile_height, 1, width / tile_width, tile_width, ab, buffer);
    for (size_t at = 0; at < height * width; at += tile_height * tile_width)
      transpose_dense(tile_height, tile_width, map, ab + at, buffer);
    exchange_runs(height / tile_height, 1, width, tile_height, ab, buffer);
  } else {
    for (size_t i = 0; i < height; i += step)
      for (size_t j = 0; j < width; j += step)
        transpose_square(step, map, ab + i * width + j, width);
    exchange_runs(height / step, step, width / step, step, ab, buffer);
  }
  if (below) transpose_dense(below, width, map, ab + height * width, buffer);
  join_lines(width, height, below, ab, buffer);
  if (beside) transpose_dense(m, beside, map, ab + m * width, buffer);
}

}  // namespace qel::trans
