#pragma once

// B = map(A), line by line or transposed, for A of m lines of n elements.

#include <algorithm>
#include <cstring>

#include "trans/block.hpp"
#include "trans/shape.hpp"

namespace qel::trans {

// Lines of elements; neither the lines nor their elements need lie side by side.
template <class T>
struct Operand {
  T* at;
  size_t ld, stride;
  T& operator()(size_t line, size_t element) const { return at[line * ld + element * stride]; }
};

template <class T, class Map>
void copy_lines(Lines shape, Map map, Operand<const T> a, Operand<T> b) {
  auto [m, n] = shape;
  if (n == 1)  // such lines are one whose elements are as far apart
    std::swap(m, n), a.stride = a.ld, b.stride = b.ld;
  else if (a.stride == 1 && b.stride == 1 && a.ld == n && b.ld == n)
    n *= m, m = 1;
  const bool streamed =
      m * n * sizeof(T) > cached_result && n * sizeof(T) >= 1024 && is_aligned(b.at);
  for (size_t i = 0; i < m; ++i) {
    const auto value = [map, line = &a(i, 0)](auto v, size_t k) {
      return map(load<decltype(v)>(line + k));
    };
    if (a.stride != 1 || b.stride != 1)
      for (size_t j = 0; j < n; ++j) b(i, j) = map(a(i, j));
    else if (streamed)
      write_line<true>(n, &b(i, 0), value);
    else
      write_line<false>(n, &b(i, 0), value);
  }
  if (streamed) _mm_sfence();
}

// By small squares, so that neither side is read or written far apart for long.
template <class T, class Map>
void transpose_elements(Lines shape, Map map, Operand<const T> a, Operand<T> b) {
  constexpr size_t edge = 8;
  for (size_t i0 = 0; i0 < shape.count; i0 += edge)
    for (size_t j0 = 0; j0 < shape.length; j0 += edge)
      for (size_t j = j0; j < std::min(shape.length, j0 + edge); ++j)
        for (size_t i = i0; i < std::min(shape.count, i0 + edge); ++i) b(j, i) = map(a(i, j));
}

// Needs at least one block in both directions. The last block of a line is moved back to end with
// it, and the second one to begin with a cache line of B: what blocks share is written twice alike.
template <int tiles, int lanes, class T, class Map>
void transpose_blocks(Lines shape, Map map, const T* a, size_t lda, T* b, size_t ldb) {
  using Tiles = Block<T, tiles, 1, lanes>;
  constexpr size_t height = Tiles::height, width = Tiles::width;
  // Lines of B that are written in turn, so that their pages stay at hand. Those that take several
  // tiles for a cache line have to stay in the first cache.
  constexpr size_t in_turn = sizeof(T) < 4 ? 4 * width : 512;
  const auto [m, n] = shape;
  const size_t head =
      is_aligned(b) && ldb * sizeof(T) % cache_line == 0 ? until_line(b) % height : 0;
  const bool streamed = m * n * sizeof(T) > cached_result && tiles == 2 && is_aligned(b) &&
                        ldb * sizeof(T) % cache_line == 0;
  const auto write_panel = [&](size_t line, size_t begin, auto around_caches)
      __attribute__((always_inline)) {
    for (size_t j = begin; j < std::min(n, begin + in_turn); j += width) {
      const size_t element = std::min(j, n - width);
      Tiles block;
      block.read_transposed(map, a + line * lda + element, lda);
      block.template write<around_caches>(b + element * ldb + line, ldb);
    }
  };
  for (size_t j = 0; j < n; j += in_turn)
    for (size_t i = 0; i < m; i = i == 0 && head ? head : i + height) {
      const size_t line = std::min(i, m - height);
      if (streamed && line % height == head)
        write_panel(line, j, Constant<true>{});
      else
        write_panel(line, j, Constant<false>{});
    }
  if (streamed) _mm_sfence();
}

// The same on the way along the lines of B, by squares that take whole cache lines of A as well.
template <class T, class Map>
void transpose_squares(Lines shape, Map map, const T* a, size_t lda, T* b, size_t ldb) {
  using Tiles = Block<T, 2, 2>;
  constexpr size_t edge = Tiles::height;
  const auto [m, n] = shape;
  const size_t head_of_a = until_line(a), head_of_b = until_line(b);
  for (size_t j = 0; j < n; j = j == 0 && head_of_a ? head_of_a : j + edge)
    for (size_t i = 0; i < m; i = i == 0 && head_of_b ? head_of_b : i + edge) {
      const size_t line = std::min(i, m - edge), element = std::min(j, n - edge);
      Tiles block;
      block.read_transposed(map, a + line * lda + element, lda);
      block.write(b + element * ldb + line, ldb);
    }
}

// Few long lines, or many short ones: tiles would take most of them more than once.
template <int few, class T, class Map>
void transpose_few(Lines shape, Map map, const T* a, size_t lda, T* b, size_t ldb) {
  if (shape.count == few)
    for (size_t j = 0; j < shape.length; ++j, ++a, b += ldb)
      EACH(i, few) b[i] = map(a[i * lda]);
  else
    for (size_t i = 0; i < shape.count; ++i, a += lda, ++b)
      EACH(j, few) b[j * ldb] = map(a[j]);
}

// From A to B in one step, by tiles in registers where the matrix is wide enough.
template <class T, class Map>
void transpose_directly(Lines shape, Map map, Operand<const T> a, Operand<T> b) {
  constexpr size_t lanes = tile_edge<T>;
  constexpr size_t half = sizeof(T) < 4 || lanes == 2 ? lanes : lanes / 2;
  const size_t narrower = std::min(shape.count, shape.length);
  const bool dense = a.stride == 1 && b.stride == 1;
  // Lines of B at such a distance push each other out of the caches.
  const bool crowded = sizeof(T) >= 4 && b.ld * sizeof(T) % 2048 == 0 && narrower >= 2 * lanes;
  // Two tiles of eight by eight fill the registers: that pays beyond the first cache only.
  const bool single =
      sizeof(T) < 4 || (sizeof(T) == 4 && shape.count * shape.length * sizeof(T) < 64 << 10);
  if (dense && narrower == 2)
    transpose_few<2>(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && narrower == 3)
    transpose_few<3>(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && narrower == 4 && sizeof(T) == 16)
    transpose_few<4>(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && crowded)
    transpose_squares(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && shape.count >= 2 * lanes && shape.length >= lanes && !single)
    transpose_blocks<2, lanes>(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && narrower >= lanes)
    transpose_blocks<1, lanes>(shape, map, a.at, a.ld, b.at, b.ld);
  else if (dense && narrower >= half)
    transpose_blocks<1, half>(shape, map, a.at, a.ld, b.at, b.ld);
  else
    transpose_elements(shape, map, a, b);
}

// For large results: every line of B takes a few hundred bytes in one go, by way of a tile that
// stays in the first cache. Meanwhile the next tile is fetched. Each piece ends with a cache line
// of B, wherever that is: the next tile below reads what is left once more, and need not fetch it.
template <class T, class Map>
void transpose_tiles(Lines shape, Map map, const T* a, size_t lda, T* b, size_t ldb) {
  constexpr size_t line = cache_line / sizeof(T), length = (sizeof(T) > 4 ? 512 : 256) / sizeof(T);
  constexpr size_t count = 16384 / sizeof(T) / length, pitch = length + line;
  constexpr size_t elements_in_turn = 4096 / sizeof(T);  // of a line of A, a page
  alignas(cache_line) T tile[count * pitch];
  const auto [m, n] = shape;
  const size_t overlap = ldb % line ? line : 0;
  const size_t head_of_a = until_line(a), head_of_b = overlap ? 0 : until_line(b);
  for (size_t begin = 0, end; begin < n; begin = end) {
    end = std::min(n, begin == 0 && head_of_a ? head_of_a : begin + elements_in_turn);
    for (size_t i = 0, next; i < m; i = next) {
      next = std::min(m, i == 0 && head_of_b ? head_of_b : i + length);
      const size_t height = std::min(m, next + overlap) - i;
      for (size_t j = begin; j < end; j += count) {
        const Lines part{height, std::min(count, end - j)};
        transpose_directly(part, map, Operand<const T>{a + i * lda + j, lda, 1},
                           Operand<T>{tile, pitch, 1});
        const T* ahead = j + count < end ? a + (i + overlap) * lda + j + count
                                         : a + (next + overlap) * lda + begin;
        for (size_t k = 0; k < part.length; ++k) {
          for (size_t row = 0; row < length / count; ++row, ahead += lda)
            for (size_t at = line - 1; at < count; at += line) __builtin_prefetch(ahead + at, 0, 2);
          T* const out = b + (j + k) * ldb + i;
          const size_t shift = overlap ? until_line(out) : 0;
          const size_t first = i == 0 ? 0 : std::min(shift, height);
          const size_t last = std::min(height, next - i + shift);
          write_line<true>(last - first, out + first,
                           [from = tile + k * pitch + first](auto v, size_t at) {
                             return load<decltype(v)>(from + at);
                           });
        }
      }
    }
  }
  _mm_sfence();
}

template <class T, class Map>
void transpose(Lines shape, Map map, Operand<const T> a, Operand<T> b) {
  const auto [m, n] = shape;
  const size_t size = m * n * std::max<size_t>(sizeof(T), 4), distance = b.ld * sizeof(T);
  // Up to a point single cache lines do as well, if they are whole and not crowded.
  const bool large = size >= cached_result * (distance % cache_line == 0 && distance % 256 ? 4 : 1);
  if (large && m >= 64 && n >= 2 * tile_edge<T> && a.stride == 1 && b.stride == 1 &&
      is_aligned(b.at))
    transpose_tiles(shape, map, a.at, a.ld, b.at, b.ld);
  else
    transpose_directly(shape, map, a, b);
}

// B = alpha * op(A). With alpha = 1 transpositions and copies of one whole run move bits; other
// copies multiply.
template <class T>
void copy(Op op, Lines shape, T alpha, Operand<const T> a, Operand<T> b) {
  const auto [m, n] = shape;
  if (m == 0 || n == 0) return;
  const bool conjugated = Complex<T> && is_conjugated(op), moved = is_one(alpha);
  if (is_transposed(op)) {
    if (conjugated)
      moved ? transpose(shape, Conjugate{}, a, b)
            : transpose(shape, ScaleConjugate<T>{alpha}, a, b);
    else
      moved ? transpose(shape, Keep{}, a, b) : transpose(shape, Scale<T>{alpha}, a, b);
  } else if (conjugated) {
    copy_lines(shape, ScaleConjugate<T>{alpha}, a, b);
  } else if (moved && a.ld == n && b.ld == n && a.stride == 1 && b.stride == 1) {
    std::memcpy(b.at, a.at, m * n * sizeof(T));
  } else {
    copy_lines(shape, ScaleLines<T>{alpha}, a, b);
  }
}

}  // namespace qel::trans
