#pragma once

// What a caller's option letters say, decoded once at the entry. Letters count in either case, and
// only the first character of a text is read.

namespace qel {

enum class Op { none, transpose, conjugate_transpose, conjugate };
enum class Uplo { upper, lower };
enum class Diag { non_unit, unit };
enum class Side { left, right };

constexpr bool same_letter(char given, char upper) { return (given & ~0x20) == upper; }

// `other` is what the routine takes any further letter for. Real routines need not tell 'C' from
// 'T'.
constexpr Op decode_op(char letter, Op other) {
  if (same_letter(letter, 'N')) return Op::none;
  if (same_letter(letter, 'T')) return Op::transpose;
  if (same_letter(letter, 'C')) return Op::conjugate_transpose;
  return other;
}
constexpr Uplo decode_uplo(char letter) {
  return same_letter(letter, 'U') ? Uplo::upper : Uplo::lower;
}
constexpr Diag decode_diag(char letter) {
  return same_letter(letter, 'N') ? Diag::non_unit : Diag::unit;
}
constexpr Side decode_side(char letter) {
  return same_letter(letter, 'L') ? Side::left : Side::right;
}

constexpr bool is_transposed(Op op) { return op == Op::transpose || op == Op::conjugate_transpose; }
constexpr bool is_conjugated(Op op) { return op == Op::conjugate_transpose || op == Op::conjugate; }

}  // namespace qel
