#pragma once

// A classic sparse kernel is named by what it does, as kernel_api/spblas.hpp explains. So the name
// leads to the file: coo and dia have one for products and one for solves each; csr, one for each
// kind of matrix, with `mm_` or `_columns` in its name for many vectors. bsr has products in
// bsr/product.hpp and solves in bsr/solve.hpp. There the macro that stamps the name calls the
// function that picks a kernel.
//
// The six characters are one token, which a macro pastes into the name and hands to variant() as a
// text. To add a family,
// - write down its argument list in kernel_api/spblas.hpp;
// - write its loops as templates over the element and the index type, from the rows and sums of
//   rows.hpp and the orders of orders.hpp. Base and triangle are run-time values there; what
//   changes a rounding is a template argument;
// - stamp the exports from their tokens, as the end of csr/general.cpp does, and add the names to
//   exports.txt.

#include "base/export.hpp"
#include "base/options.hpp"

namespace qel::spblas {

enum class Shape : char {
  general = 'g',
  symmetric = 's',
  hermitian = 'h',
  antisymmetric = 'a',
  triangular = 't',
  diagonal = 'd'
};

// What stands on the diagonal of a matrix: nothing, what is stored there, or ones.
enum class MainDiagonal { none, stored, unit };

struct Variant {
  int base;
  Op op;
  Shape shape;
  bool upper, unit, by_columns;
};

consteval Variant variant(const char* token) {
  return {.base = token[0] - '0',
          .op = decode_op(token[1], Op::conjugate),
          .shape = Shape{token[2]},
          .upper = token[3] == 'u',
          .unit = token[4] == 'u',
          .by_columns = token[5] == 'f'};
}

}  // namespace qel::spblas

// Stamp M(build, Int, letter, type) for both integer widths of each precision.
#define QEL_SPBLAS_WIDTHS(M, p, T) \
  M(qel_spblas_avx2_, int64_t, p, T) M(qel_spblas_lp64_avx2_, int32_t, p, T)
#define QEL_SPBLAS_SD(M) QEL_SPBLAS_WIDTHS(M, s, float) QEL_SPBLAS_WIDTHS(M, d, double)
#define QEL_SPBLAS_CZ(M) \
  QEL_SPBLAS_WIDTHS(M, c, ComplexFloat) QEL_SPBLAS_WIDTHS(M, z, ComplexDouble)
#define QEL_SPBLAS_SDCZ(M) QEL_SPBLAS_SD(M) QEL_SPBLAS_CZ(M)

// Stamp M(token, ...) for the tokens of an operation and matrix type, such as `ns`: rows go with
// base 0 and columns with base 1, as in all products with one vector.
#define QEL_SPBLAS_BASES(M, name, ...) M(0##name##c, __VA_ARGS__) M(1##name##f, __VA_ARGS__)
#define QEL_SPBLAS_STRICT_TRIANGLES(M, name, ...) \
  QEL_SPBLAS_BASES(M, name##l_, __VA_ARGS__) QEL_SPBLAS_BASES(M, name##u_, __VA_ARGS__)
#define QEL_SPBLAS_TRIANGLES(M, name, ...)   \
  QEL_SPBLAS_BASES(M, name##ln, __VA_ARGS__) \
  QEL_SPBLAS_BASES(M, name##lu, __VA_ARGS__) \
  QEL_SPBLAS_BASES(M, name##un, __VA_ARGS__) QEL_SPBLAS_BASES(M, name##uu, __VA_ARGS__)

// Products with many columns have both layouts in both bases.
#define QEL_SPBLAS_LAYOUTS(M, name, ...) \
  QEL_SPBLAS_BASES(M, name, __VA_ARGS__) M(0##name##f, __VA_ARGS__) M(1##name##c, __VA_ARGS__)
#define QEL_SPBLAS_STRICT_TRIANGLE_LAYOUTS(M, name, ...) \
  QEL_SPBLAS_LAYOUTS(M, name##l_, __VA_ARGS__) QEL_SPBLAS_LAYOUTS(M, name##u_, __VA_ARGS__)
#define QEL_SPBLAS_TRIANGLE_LAYOUTS(M, name, ...) \
  QEL_SPBLAS_LAYOUTS(M, name##ln, __VA_ARGS__)    \
  QEL_SPBLAS_LAYOUTS(M, name##lu, __VA_ARGS__)    \
  QEL_SPBLAS_LAYOUTS(M, name##un, __VA_ARGS__) QEL_SPBLAS_LAYOUTS(M, name##uu, __VA_ARGS__)
