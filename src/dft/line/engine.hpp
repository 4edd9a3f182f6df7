#pragma once

// What serves a length, from the shortest to the longest: Tiny, ShortLine and ShortRealLine are one
// function for the whole line, a MediumLine two passes of Columns, a LongLine a plane of shorter
// lines. Primes have a PrimeLine, larger ones a CyclicLine, if their transforms can be had as
// convolutions of their own length; times small factors they have a SplitLine. What is left is a
// Chirp.

#include <optional>

#include "dft/line/chirp.hpp"
#include "dft/line/cyclic_line.hpp"
#include "dft/line/long_line.hpp"
#include "dft/line/odd_line.hpp"
#include "dft/line/prime_line.hpp"
#include "dft/line/short_line.hpp"
#include "dft/line/short_real_line.hpp"
#include "dft/line/split_line.hpp"
#include "dft/line/tiny.hpp"
#include "trans/copy.hpp"

namespace qel::dft {

// A row goes through the first of these that is there, adjacent lines through `columns` or row by
// row.
template <class C>
struct LineEngine {
  std::optional<ShortLine<C>> short_line;
  Tiny<C, C> tiny[2];
  std::optional<PrimeLine<C>> prime_line;
  std::optional<CyclicLine<Line<C>>> cyclic_line;
  std::optional<SplitLine<C>> split_line;
  std::optional<LongLine<C>> long_line;
  std::optional<MediumLine<C>> medium_line;
  std::optional<Columns<C>> columns;
  bool has_same_bits = false;  // the short line, as columns
  std::optional<Chirp<C>> chirp;

  size_t row_bytes() const {  // of work memory, in whole cache lines
    if (cyclic_line) return cyclic_line->work_bytes();
    if (split_line) return split_line->work_bytes();
    const int64_t n = short_line || prime_line ? 0
                      : long_line              ? long_line->work()
                      : medium_line            ? medium_line->work()
                      : chirp                  ? chirp->work()
                                               : columns->work();
    return whole_lines(n * sizeof(C));
  }
};

// Beyond the short lines, an even number of reals is transformed as half as many complex values, an
// odd one by way of shorter lines, or with zeros for imaginary parts.
template <class C>
struct RealEngine {
  Tiny<Real<C>, C> tiny_forward;
  Tiny<C, Real<C>> tiny_backward;
  std::optional<ShortRealLine<C>> short_line;
  std::optional<PrimeLine<Real<C>>> prime_line;
  std::optional<CyclicLine<RealLine<C>>> cyclic_line;
  std::optional<OddLine<C>> odd_line;
  Line<C> line;      // none beside a line for primes without columns
  const C* factors;  // for even lengths: -i/2 exp(-2 pi i k / n), k = 0 .. n / 4

  bool has_columns() const { return line.engine && line.engine->columns; }
};

// A few lines of `bytes` each, one after another: as many as share a cache line where they come
// from, unless they are very long, and more while that is little memory.
template <class C>
struct RowBuffer {
  explicit RowBuffer(size_t bytes)
      : pitch((bytes + 127) / 128 * 128 + 64),
        rows(std::clamp<size_t>((1 << 20) / pitch, pitch < 1 << 22 ? 64 / sizeof(C) : 1, 16)) {}
  size_t pitch, rows, size = pitch * rows;
};

// Transforms lines in place, one by one, in a buffer that holds them in turn.
template <class C, class In, class Out, class Transform>
void by_rows(RowBuffer<C> buffer, void* memory, int64_t lines, int64_t in_size, const In* in,
             int64_t is, int64_t out_size, Out* out, int64_t os, Transform transform) {
  const trans::Operand<In> from{static_cast<In*>(memory), buffer.pitch / sizeof(In), 1};
  const trans::Operand<Out> to{static_cast<Out*>(memory), buffer.pitch / sizeof(Out), 1};
  for (int64_t l = 0; l < lines; l += buffer.rows) {
    const size_t now = std::min<size_t>(buffer.rows, lines - l);
    trans::transpose<In>({size_t(in_size), now}, trans::Keep{}, {in + l, size_t(is), 1}, from);
    for (size_t i = 0; i < now; ++i) transform(&from(i, 0), &to(i, 0));
    trans::transpose<Out>({now, size_t(out_size)}, trans::Keep{}, {to.at, to.ld, 1},
                          {out + l, size_t(os), 1});
  }
}

}  // namespace qel::dft
