#pragma once

// A = map(A) within one array, from the leading dimension lda to ldb, without a work buffer.

#include <algorithm>
#include <bitset>
#include <cstring>
#include <numeric>

#include "trans/copy.hpp"

namespace qel::trans {

// Line by line, from the end that is not overwritten before it is read.
template <class T, class Map>
void relayout_lines(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  using V = Vec<T>;
  const auto [m, n] = shape;
  const size_t whole = n / V::lanes * V::lanes;
  const auto move = [=](auto v, size_t i, size_t j) {
    store(ab + i * ldb + j, map(load<decltype(v)>(ab + i * lda + j)));
  };
  if (lda >= ldb) {
    for (size_t i = 0; i < m; ++i) {
      for (size_t j = 0; j < whole; j += V::lanes) move(V{}, i, j);
      for (size_t j = whole; j < n; ++j) move(T{}, i, j);
    }
  } else {
    for (size_t i = m; i-- > 0;) {
      for (size_t j = n; j-- > whole;) move(T{}, i, j);
      for (size_t j = whole; j > 0; j -= V::lanes) move(V{}, i, j - V::lanes);
    }
  }
}

// ---- squares ----

// Transposes two blocks into each other's place, or one in its own. The second one goes tile by
// tile: the registers do not hold both.
template <class T, class Map>
[[gnu::always_inline]] inline void exchange_blocks(Map map, T* a, T* b, size_t ld) {
  constexpr size_t lanes = Vec<T>::lanes;
  asm("" : "+r"(a), "+r"(b));  // else the compiler carries a pointer for every line, on the stack
  Block<T, 2, 2> x;
  x.read_transposed(map, a, ld);
  if (a != b)
#pragma GCC unroll 2
    for (size_t j = 0; j < 2; ++j)
#pragma GCC unroll 2
      for (size_t i = 0; i < 2; ++i) {
        Block<T, 1, 1> y;
        y.read_transposed(map, b + (i * ld + j) * lanes, ld);
        y.write(a + (j * ld + i) * lanes, ld);
      }
  x.write(b, ld);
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
  const auto exchange = [=](size_t i, size_t j) __attribute__((always_inline)) {
    T *const a = ab + (i * ld + j) * edge, *const b = ab + (j * ld + i) * edge;
    if (far)  // fetch for the next i
      for (size_t line = 0; line < edge; ++line) {
        __builtin_prefetch(a + (edge + line) * ld, 0, 2);
        __builtin_prefetch(b + edge + line * ld, 0, 2);
      }
    exchange_blocks(map, a, b, ld);
  };
  for (size_t g = worker; g < groups; g += workers) {
    const size_t pairs = groups % 2 == 0 && g >= half ? half - 1 : half;
    for (size_t d = 0; d <= pairs; ++d) {
      const size_t first = g * group, height = std::min(group, blocks - first);
      const size_t other = (g + d) % groups * group, end = std::min(other + group, blocks);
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

// ---- other shapes ----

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

// The edge of squares that fill a matrix but for few lines on either side.
inline size_t edge_of_squares(size_t m, size_t n, size_t few) {
  size_t edge = std::gcd(m, n);
  if (edge <= few)
    for (edge = std::min(m, n); m % edge + n % edge > few;) --edge;
  return edge;
}

// A matrix without gaps goes by tiles: transposed where they lie, their lines are then brought to
// their places as runs. Tiles are squares, or as long as the buffer allows when there are few lines
// or columns. What lies below and beside the tiles is set apart.
template <class T, class Map>
void transpose_dense(size_t m, size_t n, Map map, T* ab, T* buffer) {
  constexpr size_t few = 32;
  if (m * n <= room<T>) {
    transpose(Lines{m, n}, map, Strided<const T>{ab, n, 1}, Strided<T>{buffer, m, 1});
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

// The general case, element by element along the cycles. A position q = i * lda + j goes to
// j * ldb + i; positions between the lines take part in the cycles but hold nothing to be moved.
template <class T, class Map>
void transpose_cycles(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  const auto [m, n] = shape;
  const auto target = [=](size_t at) { return at % lda * ldb + at / lda; };
  const auto is_element = [=, m = m, n = n](size_t at) { return at % lda < n && at / lda < m; };
  const auto next_element = [=](size_t at) {
    do at = target(at);
    while (!is_element(at));
    return at;
  };
  Cycles cycles;
  for (size_t i = 0; i < m; ++i)
    for (size_t j = 0; j < n; ++j) {
      const size_t first = i * lda + j;
      if (cycles.is_known(first, next_element)) continue;
      T carried = ab[first];
      bool carries = true;
      size_t at = first;
      do {
        at = target(at);
        const bool element = is_element(at);
        const T next = element ? ab[at] : T{};
        if (carries) ab[at] = map(carried);
        cycles.mark(at);
        carried = next;
        carries = element;
      } while (at != first);
    }
}

// Needs lda >= the line length and ldb >= the number of lines.
template <class T, class Map>
void transpose_in_place(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  const auto [m, n] = shape;
  if (lda == ldb) {  // what lies beside or below the square does not meet its result
    const size_t edge = std::min(m, n);
    transpose_square(edge, map, ab, lda);
    transpose(Lines{edge, n - edge}, map, Strided<const T>{ab + edge, lda, 1},
              Strided<T>{ab + edge * lda, lda, 1});
    transpose(Lines{m - edge, edge}, map, Strided<const T>{ab + edge * lda, lda, 1},
              Strided<T>{ab + edge, lda, 1});
  } else if (ldb == m) {
    T buffer[room<T>];
    if (lda != n) relayout_lines(shape, Keep{}, ab, lda, n);
    transpose_dense(m, n, map, ab, buffer);
  } else {
    transpose_cycles(shape, map, ab, lda, ldb);
  }
}

// Everything multiplies but the square transposition with alpha = 1. Squares whose layout does not
// depend on the ordering do not look at its letter. A leading dimension that is too short for its
// lines would lead out of the matrix; such a transposition does nothing.
template <class T>
void copy_in_place(char ordering, char trans, size_t rows, size_t cols, T alpha, T* ab, size_t lda,
                   size_t ldb) {
  const auto op = op_of(trans);
  if (!op || rows == 0 || cols == 0) return;
  const bool conjugated = Complex<T> && is_conjugated(*op), transposed = is_transposed(*op);
  const bool square = rows == cols && lda == ldb;
  const bool any_ordering = square && ((transposed && !conjugated) || lda == rows);
  const auto shape = lines_of(any_ordering ? 'C' : ordering, rows, cols);
  if (!shape || (transposed && (lda < shape->length || ldb < shape->count))) return;
  const auto run = [&](auto map) {
    transposed ? transpose_in_place(*shape, map, ab, lda, ldb)
               : relayout_lines(*shape, map, ab, lda, ldb);
  };
  if (conjugated)
    run(ScaleConjugate<T>{alpha});
  else if (transposed && square && is_one(alpha))
    transpose_square(rows, Keep{}, ab, lda);
  else
    run(Scale<T>{alpha});
}

}  // namespace qel::trans
