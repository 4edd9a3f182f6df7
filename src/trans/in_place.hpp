#pragma once

// A = map(A) within one array, from the leading dimension lda to ldb.

#include "core_api/memory.hpp"
#include "trans/in_place_dense.hpp"

namespace qel::trans {

// Line by line, from the end that is not overwritten before it is read.
template <class T, class Map>
void relayout_lines(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  using V = Vec<T>;
  auto [m, n] = shape;
  if (lda == n && ldb == n) n *= m, m = 1;  // one long line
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

template <class T, class Map>
void transpose_in_place(Lines shape, Map map, T* ab, size_t lda, size_t ldb);

// By way of a result without gaps, in the first m * n places. What has to stay as it is between the
// lines that end up there is kept elsewhere meanwhile. Of a large matrix that has to be little: it
// may be transposed in place for want of memory.
template <class T, class Map>
bool transpose_beside_gaps(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  constexpr size_t large = (64 << 20) / sizeof(T);
  const auto [m, n] = shape;
  const Lines gaps{(m * (n - 1) + ldb - 1) / ldb, ldb - m};
  const size_t size = gaps.count * gaps.length;
  if (size > large && size > m * n / 4) return false;
  const core::Work<T> kept(size, cache_line);
  if (kept.refused()) return false;
  copy_lines(gaps, Keep{}, Operand<const T>{ab + m, ldb, 1}, Operand<T>{kept.data, gaps.length, 1});
  transpose_in_place(shape, map, ab, lda, m);
  relayout_lines(Lines{n, m}, Keep{}, ab, m, ldb);
  copy_lines(gaps, Keep{}, Operand<const T>{kept.data, gaps.length, 1}, Operand<T>{ab + m, ldb, 1});
  return true;
}

// Needs lda >= the line length and ldb >= the number of lines.
template <class T, class Map>
void transpose_in_place(Lines shape, Map map, T* ab, size_t lda, size_t ldb) {
  const auto [m, n] = shape;
  if (lda == ldb) {  // what lies beside or below the square does not meet its result
    const size_t edge = std::min(m, n);
    transpose_square(edge, map, ab, lda);
    transpose(Lines{edge, n - edge}, map, Operand<const T>{ab + edge, lda, 1},
              Operand<T>{ab + edge * lda, lda, 1});
    transpose(Lines{m - edge, edge}, map, Operand<const T>{ab + edge * lda, lda, 1},
              Operand<T>{ab + edge, lda, 1});
  } else if (m * n <= room<T>) {
    T buffer[room<T>];
    transpose(shape, map, Operand<const T>{ab, lda, 1}, Operand<T>{buffer, m, 1});
    copy_lines(Lines{n, m}, Keep{}, Operand<const T>{buffer, m, 1}, Operand<T>{ab, ldb, 1});
  } else if (ldb == m) {
    T buffer[room<T>];
    if (lda != n) relayout_lines(shape, Keep{}, ab, lda, n);
    transpose_dense(m, n, map, ab, buffer);
  } else if (!transpose_beside_gaps(shape, map, ab, lda, ldb)) {
    transpose_cycles(shape, map, ab, lda, ldb);
  }
}

// Everything multiplies but the square transposition with alpha = 1. A leading dimension that is
// too short for its lines would lead out of the matrix; such a transposition does nothing.
template <class T>
void copy_in_place(Op op, Lines shape, T alpha, T* ab, size_t lda, size_t ldb) {
  const bool transposed = is_transposed(op);
  if (transposed && (lda < shape.length || ldb < shape.count)) return;
  const auto run = [&](auto map) {
    transposed ? transpose_in_place(shape, map, ab, lda, ldb)
               : relayout_lines(shape, map, ab, lda, ldb);
  };
  if (Complex<T> && is_conjugated(op))
    run(ScaleConjugate<T>{alpha});
  else if (transposed && shape.count == shape.length && lda == ldb && is_one(alpha))
    transpose_square(shape.count, Keep{}, ab, lda);
  else
    run(Scale<T>{alpha});
}

}  // namespace qel::trans
