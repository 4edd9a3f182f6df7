#pragma once

// What a caller's option codes say, decoded once at the entry.

#include <optional>

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel::compact {

enum Layout : int32_t { row_major = 101, column_major = 102 };

constexpr std::optional<Op> decode_op(int32_t code) {
  if (code == 111) return Op::none;
  if (code == 112) return Op::transpose;
  if (code == 113) return Op::conjugate_transpose;
  return {};
}
constexpr std::optional<Diag> decode_diag(int32_t code) {
  if (code == 131) return Diag::non_unit;
  if (code == 132) return Diag::unit;
  return {};
}

// The triangle as a caller of the factorisations sees it: lower for any code but one.
constexpr Uplo decode_uplo(int32_t code) { return code == 121 ? Uplo::upper : Uplo::lower; }

// Row-major matrices are the transposed problem, column by column: there the sides change places,
// and the triangles. Any other code is the right side then, or the upper triangle.
constexpr Side decode_side(int32_t code, int32_t layout) {
  return code == (layout == row_major ? 142 : 141) ? Side::left : Side::right;
}
constexpr Uplo decode_uplo(int32_t code, int32_t layout) {
  return code == (layout == row_major ? 121 : 122) ? Uplo::lower : Uplo::upper;
}

}  // namespace qel::compact
