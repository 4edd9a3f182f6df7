#pragma once

// What serves a length, and lines beside each other that are transformed one by one.

#include <optional>

#include "dft/line/chirp.hpp"
#include "dft/line/short_line.hpp"
#include "trans/copy.hpp"

namespace qel::dft {

// A row goes through the first of these that is there, adjacent lines through `columns` or row by
// row.
template <class C>
struct LineEngine {
  std::optional<ShortLine<C>> short_line;
  std::optional<Row<C>> row;
  std::optional<Columns<C>> columns;
  std::optional<Chirp<C>> chirp;

  int64_t row_work() const {  // in elements
    return short_line ? 0 : row ? row->work() : columns ? columns->work() : chirp->work();
  }
};

// A few lines of `bytes` each, one after another.
struct RowBuffer {
  explicit RowBuffer(int64_t bytes)
      : pitch((bytes + 127) / 128 * 128 + 64),
        rows(std::clamp<int64_t>((1 << 20) / pitch, 1, 16)) {}
  int64_t pitch, rows;
  int64_t size() const { return pitch * rows; }
};

// Transforms lines in place, one by one, in a buffer that holds them in turn.
template <class In, class Out, class Transform>
void by_rows(RowBuffer buffer, void* memory, int64_t lines, int64_t in_size, const In* in,
             int64_t is, int64_t out_size, Out* out, int64_t os, Transform transform) {
  const trans::Strided<In> from{static_cast<In*>(memory), buffer.pitch / sizeof(In), 1};
  const trans::Strided<Out> to{static_cast<Out*>(memory), buffer.pitch / sizeof(Out), 1};
  for (int64_t l = 0; l < lines; l += buffer.rows) {
    const size_t now = std::min(buffer.rows, lines - l);
    trans::transpose<In>({size_t(in_size), now}, trans::Keep{}, {in + l, size_t(is), 1}, from);
    for (size_t i = 0; i < now; ++i) transform(&from(i, 0), &to(i, 0));
    trans::transpose<Out>({now, size_t(out_size)}, trans::Keep{}, {to.at, to.ld, 1},
                          {out + l, size_t(os), 1});
  }
}

}  // namespace qel::dft
