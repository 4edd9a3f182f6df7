#pragma once

// The classic sparse kernels are named by what they do:
//
//   qel_spblas_avx2_       d  csr  0 n s l u c  __mvout_par
//   qel_spblas_lp64_avx2_  |       | | | | | dense layout: c rows, f columns
//   (32-bit integers)      |       | | | | diagonal: n stored, u unit
//                  precision       | | | stored triangle: l, u
//                                  | | matrix: g general, s symmetric, h Hermitian,
//                                  | |         a anti-symmetric, t triangular, d diagonal
//                                  | operation: n, t, c, s (conjugated, not transposed)
//                                  index base
//
// The six characters in the middle are one token, which a macro pastes into the name and hands to
// variant() as a text. A new family is
//   1. its argument list in kernel_api/spblas.hpp,
//   2. its loops, as templates over the element and the index type, on the rows and sums of
//      rows.hpp; what varies by base, triangle, diagonal or operation is a value, not a copy,
//   3. a macro that defines one export, and the list of its tokens, as at the end of
//   csr_general.cpp,
//   4. its names in exports.txt.

#include "base/export.hpp"
#include "base/options.hpp"

namespace qel::spblas {

enum class Shape { general, symmetric, hermitian, antisymmetric, triangular, diagonal };

struct Variant {
  int base;
  Op op;
  Shape shape;
  bool upper, unit, by_columns;
};

consteval Variant variant(const char* token) {
  const auto shape = [](char letter) {
    switch (letter) {
      case 'g':
        return Shape::general;
      case 's':
        return Shape::symmetric;
      case 'h':
        return Shape::hermitian;
      case 'a':
        return Shape::antisymmetric;
      case 't':
        return Shape::triangular;
      case 'd':
        return Shape::diagonal;
    }
    throw "unknown matrix type";
  };
  return {token[0] - '0',  decode_op(token[1] & ~0x20, Op::conjugate),
          shape(token[2]), token[3] == 'u',
          token[4] == 'u', token[5] == 'f'};
}

}  // namespace qel::spblas

// Stamp M(build, Int, letter, type) for both integer widths of each precision.
#define QEL_SPBLAS_WIDTHS(M, p, T) \
  M(qel_spblas_avx2_, int64_t, p, T) M(qel_spblas_lp64_avx2_, int32_t, p, T)
#define QEL_SPBLAS_SD(M) QEL_SPBLAS_WIDTHS(M, s, float) QEL_SPBLAS_WIDTHS(M, d, double)
#define QEL_SPBLAS_CZ(M) \
  QEL_SPBLAS_WIDTHS(M, c, ComplexFloat) QEL_SPBLAS_WIDTHS(M, z, ComplexDouble)

// Stamp M(token, ...) for the tokens of an operation and matrix type, such as `ns`: rows go with
// base 0 and columns with base 1, as in all products with one vector.
#define QEL_SPBLAS_BASES(M, name, ...) M(0##name##c, __VA_ARGS__) M(1##name##f, __VA_ARGS__)
#define QEL_SPBLAS_STRICT_TRIANGLES(M, name, ...) \
  QEL_SPBLAS_BASES(M, name##l_, __VA_ARGS__) QEL_SPBLAS_BASES(M, name##u_, __VA_ARGS__)
#define QEL_SPBLAS_TRIANGLES(M, name, ...)   \
  QEL_SPBLAS_BASES(M, name##ln, __VA_ARGS__) \
  QEL_SPBLAS_BASES(M, name##lu, __VA_ARGS__) \
  QEL_SPBLAS_BASES(M, name##un, __VA_ARGS__) QEL_SPBLAS_BASES(M, name##uu, __VA_ARGS__)
