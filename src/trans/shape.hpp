#pragma once

// What the letters of a matrix copy say. Below the exports no code knows the ordering: a matrix is
// a sequence of lines, its columns or its rows, and element t of line k lies at x[k * ldx + t].

#include <optional>

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel::trans {

using std::size_t;

struct Lines {
  size_t count, length;
};

// Any other letter ends the call.
constexpr std::optional<Lines> lines_of(char ordering, size_t rows, size_t cols) {
  if (same_letter(ordering, 'C')) return Lines{cols, rows};
  if (same_letter(ordering, 'R')) return Lines{rows, cols};
  return {};
}
constexpr std::optional<Op> op_of(char letter) {
  if (same_letter(letter, 'R')) return Op::conjugate;
  if (same_letter(letter, 'N') || same_letter(letter, 'T') || same_letter(letter, 'C'))
    return decode_op(letter, Op::none);
  return {};
}

// Whether the core library is to share a matrix of more than `elements` among threads.
constexpr bool is_shared(size_t rows, size_t cols, size_t elements) {
  return rows >= 17 && cols >= 17 && rows * cols > elements;
}

}  // namespace qel::trans
