#pragma once

// Packs rows of op(A) and columns of op(B) alike, as lines of a panel (integer_kernel.hpp).

#include "blas/level3/narrow/integer_kernel.hpp"
#include "simd/transpose.hpp"

namespace qel {

// MatrixLines of a matrix: element p of line r.
template <class T>
struct MatrixLines {
  const T* first;
  int64_t from_line, from_depth;  // one of the two distances is 1

  MatrixLines(const T* x, int64_t ld, bool side_by_side)
      : first(x), from_line(side_by_side ? 1 : ld), from_depth(side_by_side ? ld : 1) {}
  const T* at(int64_t r, int64_t p) const { return first + r * from_line + p * from_depth; }
};

// `count` words of each of as many lines, 4 or 8, whose elements lie one behind the other.
template <int count, class T>
inline void transpose_words(const T* source, int64_t from_line, char* out, int64_t from_word) {
  Vec<float, count> words[count];
  EACH(r, count)
    words[r] = load<Vec<float, count>>(reinterpret_cast<const float*>(source + r * from_line));
  transpose(words);
  EACH(p, count) store(reinterpret_cast<float*>(out + p * from_word), words[p]);
}

// The panel of `height` lines, from the given one on.
template <class T>
void pack_panel(int64_t depth, int64_t height, const MatrixLines<T>& lines, int64_t line,
                char* panel) {
  constexpr int word = 4 / sizeof(T);
  const T* const first = lines.at(line, 0);
  const int64_t from_line = lines.from_line, from_depth = lines.from_depth;
  // `size` elements, from p on, of each of the lines [r, end): in one piece, as they will be read.
  const auto copy = [&]<int size>(Constant<size>, int64_t p, int64_t r, int64_t end) {
    constexpr int bytes = size * sizeof(T);
    char* out = panel + p * height * sizeof(T) + r * bytes;
    for (const T* x = first + r * from_line + p * from_depth; r < end; ++r, x += from_line) {
      uint32_t group = 0;
      EACH(t, size)
        group |= uint32_t(std::make_unsigned_t<T>(x[t * from_depth])) << (8 * sizeof(T) * t);
      __builtin_memcpy(out, &group, bytes);
      out += bytes;
    }
  };
  constexpr Constant<word> one_word;
  const int64_t whole = depth / word * word;
  int64_t r = 0;
  const auto next_lines = [&]<int count>(Constant<count>) {
    const T* x = first + r * from_line;
    char* out = panel + 4 * r;
    int64_t p = 0;
    if (from_line == 1) {
      for (; p < whole; p += word, x += word * from_depth, out += 4 * height)
        store(out, interleaved<count, word>(x, from_depth));
    } else {
      for (; p + count * word <= whole; p += count * word, x += count * word)
        transpose_words<count>(x, from_line, out + p * height * sizeof(T), 4 * height);
      for (; p < whole; p += word) copy(one_word, p, r, r + count);
    }
    r += count;
  };
  // The last ones of several lines may repeat some that came before.
  const auto all_lines = [&](auto count) {
    while (r + count <= height) next_lines(count);
    if (r < height) r = height - count, next_lines(count);
  };
  if (height >= 8)
    all_lines(Constant<8>{});
  else if (height >= 4)
    all_lines(Constant<4>{});
  else
    for (int64_t p = 0; p < whole; p += word) copy(one_word, p, 0, height);
  if (word == 4 && depth & 2) copy(Constant<2>{}, whole, 0, height);
  if (depth & 1) copy(Constant<1>{}, depth - 1, 0, height);
}

}  // namespace qel
