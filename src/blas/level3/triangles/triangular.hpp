#pragma once

// TRMM and TRSM on packed panels. The triangle is the left or the right factor; op(A) is meant
// wherever a triangle is called lower or upper. One rule tells the cases apart: the triangle is
// `forward` when a position depends on those before it, that is lower on the left or upper on the
// right.

#include "blas/level3/blocked/panels.hpp"

namespace qel {

constexpr bool is_forward(Side side, bool lower) { return (side == Side::left) == lower; }
inline bool is_lower(const GemmMatDesc& a) {
  return !(a.flags & GemmMatDesc::upper_triangle) == !!(a.flags & GemmMatDesc::not_transposed);
}

// Packs factor * op(A) as the panels of its side, whose first row or column has its diagonal at
// depth step d. Of each panel only the steps from the diagonal on or up to it are written; the
// elements that share them on the other side of the diagonal have no meaning.
template <class T, Side side>
void pack_triangle(const GemmMatDesc* source, GemmMatDesc* panel, const T* factor,
                   const int64_t* d);

// Makes the packed diagonal ones, or from the elements -a of a solve the reciprocals 1 / a.
template <class T, Side side, bool invert>
void fix_diagonal(GemmMatDesc* panel, int64_t d);

// Which of them the packed triangle of a needs; null: neither.
template <class T, Side side, bool solve>
constexpr auto diagonal_fix(const GemmMatDesc& a) {
  return a.flags & GemmMatDesc::unit_diagonal ? fix_diagonal<T, side, false>
         : solve                              ? fix_diagonal<T, side, true>
                                              : nullptr;
}

// The order of the diagonal blocks into which a product cuts its triangle, where other products are
// cut into blocks of `depth`. Few columns meet blocks about as wide as they are.
template <class T>
constexpr int64_t diagonal_block(Side side, int64_t columns, int64_t depth) {
  if (side == Side::right) return round_up(depth, tile_columns<T>);
  return round_up(columns < most_columns<T> ? columns : depth, tile_rows<T>);
}

// C := A * B, where one of the packed factors is a triangle whose first row or column has its
// diagonal at depth step d.
template <class T, Side side>
void multiply_triangular(bool forward, int64_t m, int64_t n, int64_t depth, T* a, T* b, bool strict,
                         T* c, int64_t ldc, int64_t d);

// Solves for C, of which the steps before d, in the order of the solve, are solved and packed in
// the other factor. The solution goes there too. The triangle is packed as -op(A) with the
// reciprocals of its diagonal.
template <class T, Side side>
void solve_triangular(bool forward, int64_t m, int64_t n, int64_t depth, T* a, T* b, bool strict,
                      T* c, int64_t ldc, int64_t d);

// The blocked operations around them, as the records take them.
template <class T, bool solve>
int32_t triangular_driver(GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                          const GemmMatDesc*, gemm_bufs* given, const kernel_info<T>* info);

}  // namespace qel
