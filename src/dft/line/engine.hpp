#pragma once

// What serves a row of a length. Complex ones go by the first of these that does:
//
//   Tiny           up to 16                                    one function
//   ShortLine      a table of lengths up to 1024               one function
//   PrimeLine      primes up to 89, and some up to 139         sums of pairs with cosines and sines
//   CyclicLine     larger primes, but for some from 3371 on    a convolution
//   SplitLine      a prime from 17 on, times a few columns     lines of the prime, then across them
//   LongLine       from 8 MiB on, or to spare work memory      a plane that is transformed in place
//   MediumLine     products of small factors                   two passes of Columns
//   Chirp          all others                                  a convolution
//
// Rows of reals have a Tiny, PrimeLine and CyclicLine, too, and beside these
//
//   ShortRealLine  a table of lengths up to 507                one function
//   RealSplitLine  a prime up to 173, times 3 to 23            lines of the prime, then across them
//   OddLine        other odd multiples of 3, 5 or 7            lines in pairs, as complex ones
//   Line           even lengths                                half as many complex values
//                  all others                                  with zeros for imaginary parts

#include <optional>

#include "dft/line/chirp.hpp"
#include "dft/line/cyclic_line.hpp"
#include "dft/line/long_line.hpp"
#include "dft/line/odd_line.hpp"
#include "dft/line/prime_line.hpp"
#include "dft/line/real_split_line.hpp"
#include "dft/line/short_line.hpp"
#include "dft/line/short_real_line.hpp"
#include "dft/line/split_line.hpp"
#include "dft/line/tiny.hpp"
#include "trans/copy.hpp"

namespace qel::dft {

// Adjacent lines go through `columns` or row by row.
template <class C>
struct LineEngine {
  std::optional<ShortLine<C>> short_line;
  Tiny<C, C> tiny[2];
  std::optional<PrimeLine<C>> prime_line;
  std::optional<CyclicLine<Line<C>>> cyclic_line;
  std::optional<SplitLine<C>> split_line;
  std::optional<LongLine<C>> long_line;
  std::optional<MediumLine<C>> medium_line;
  std::optional<Chirp<C>> chirp;
  std::optional<Columns<C>> columns;
  bool has_same_bits = false;  // the short line, as columns

  bool has_row() const {
    return tiny[0] || short_line || prime_line || cyclic_line || split_line || long_line ||
           medium_line || chirp;
  }
  size_t row_bytes() const {  // of work memory, in whole cache lines
    if (cyclic_line) return cyclic_line->work_bytes();
    if (split_line) return split_line->work_bytes();
    const int64_t n = long_line     ? long_line->work()
                      : medium_line ? medium_line->work()
                      : chirp       ? chirp->work()
                                    : 0;
    return whole_lines(n * sizeof(C));
  }
};

template <class C>
struct RealEngine {
  Tiny<Real<C>, C> tiny_forward;
  Tiny<C, Real<C>> tiny_backward;
  std::optional<ShortRealLine<C>> short_line;
  std::optional<PrimeLine<Real<C>>> prime_line;
  std::optional<CyclicLine<RealLine<C>>> cyclic_line;
  std::optional<RealSplitLine<C>> split_line;
  std::optional<OddLine<C>> odd_line;
  Line<C> line;      // none beside a line for primes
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
