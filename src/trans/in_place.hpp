#pragma once

// A = map(A) within one array, from the leading dimension lda to ldb, without a work buffer.

#include <algorithm>
#include <cstring>

#include "trans/block.hpp"
#include "trans/shape.hpp"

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

// Transposes two blocks into each other's place, or one in its own.
template <class T, class Map>
inline void exchange_blocks(Map map, T* a, T* b, size_t ld) {
  Block<T, 2, 2> x, y;
  x.read_transposed(map, a, ld);
  if (a != b) {
    y.read_transposed(map, b, ld);
    y.write(a, ld);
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
  for (size_t g = worker; g < groups; g += workers) {
    const size_t pairs = groups % 2 == 0 && g >= half ? half - 1 : half;
    for (size_t d = 0; d <= pairs; ++d) {
      const size_t first = g * group, other = (g + d) % groups * group;
      for (size_t i = first; i < std::min(first + group, blocks); ++i)
        for (size_t j = d == 0 ? i : other; j < std::min(other + group, blocks); ++j)
          exchange_blocks(map, ab + (i * ld + j) * edge, ab + (j * ld + i) * edge, ld);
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

// Transposes an m by n array of runs of `length` elements each, along the cycles of the
// permutation.
template <class T>
void transpose_runs(size_t m, size_t n, size_t length, T* ab) {
  const auto source = [=](size_t at) { return at % m * n + at / m; };
  constexpr size_t chunk = 4096 / sizeof(T);
  T saved[chunk];
  for (size_t first = 0; first < m * n; ++first) {
    size_t at = source(first);
    while (at > first) at = source(at);
    if (at < first || source(first) == first) continue;  // the cycle has an earlier member, or one
    for (size_t begin = 0; begin < length; begin += chunk) {
      const size_t bytes = std::min(chunk, length - begin) * sizeof(T);
      std::memcpy(saved, ab + first * length + begin, bytes);
      for (at = first; source(at) != first; at = source(at))
        std::memcpy(ab + at * length + begin, ab + source(at) * length + begin, bytes);
      std::memcpy(ab + at * length + begin, saved, bytes);
    }
  }
}

// The general case, element by element along the cycles. A position q = i * lda + j goes to
// j * ldb + i; positions between the lines take part in the cycles but hold nothing to be moved.
template <class T, class Map>
void transpose_cycles(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  const auto [m, n] = shape;
  const auto target = [=](size_t at) { return at % lda * ldb + at / lda; };
  const auto is_element = [=, m = m, n = n](size_t at) { return at % lda < n && at / lda < m; };
  for (size_t i = 0; i < m; ++i)
    for (size_t j = 0; j < n; ++j) {
      const size_t first = i * lda + j;
      size_t at = target(first);
      while (at > first || at % lda >= n) at = target(at);
      if (at != first) continue;  // the cycle has an earlier element
      T carried = ab[first];
      bool carries = true;
      do {
        at = target(at);
        const bool element = is_element(at);
        const T next = element ? ab[at] : T{};
        if (carries) ab[at] = map(carried);
        carried = next;
        carries = element;
      } while (at != first);
    }
}

// Needs lda >= the line length and ldb >= the number of lines.
template <class T, class Map>
void transpose_in_place(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  const auto [m, n] = shape;
  if (m == n && lda == ldb) {
    transpose_square(n, map, ab, lda);
  } else if (lda == n && ldb == m && n % m == 0) {  // squares side by side
    for (size_t i = 0; i < n; i += m) transpose_square(m, map, ab + i, n);
    transpose_runs(m, n / m, m, ab);
  } else if (lda == n && ldb == m && m % n == 0) {  // squares one below the other
    transpose_runs(m / n, n, n, ab);
    for (size_t i = 0; i < m; i += n) transpose_square(n, map, ab + i, m);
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
