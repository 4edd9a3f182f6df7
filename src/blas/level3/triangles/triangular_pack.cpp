/*
 * Packs a block of a triangular matrix into panels for the tiles that multiply or solve, then
 * rewrites its diagonal. pack_triangle() runs first: it sets the panel's sizes, which
 * fix_diagonal() reads, and would overwrite a diagonal set earlier. Both find the diagonal from
 * the offset d, at depth step d + x for line x.
 */
#include "blas/level3/triangles/reciprocal.hpp"
#include "blas/level3/triangles/triangular.hpp"

namespace qel {

template <class T, Side side>
void pack_triangle(const GemmMatDesc* source, GemmMatDesc* panel, const T* factor,
                   const int64_t* d) {
  constexpr bool is_a = side == Side::left;
  constexpr int full = is_a ? tile_rows<T> : tile_columns<T>;
  const bool transposed = !(source->flags & GemmMatDesc::not_transposed);
  const bool forward = is_forward(side, is_lower(*source));
  const int64_t depth = panel->rows = is_a ? source->cols : source->rows;
  panel->cols = is_a ? source->rows : source->cols;
  for_each_panel<full>(panel->cols, [&](auto width, int64_t x) {
    const int64_t diagonal = *d + x;
    // With x = 4, width 4, d = 0 and depth 10, forward packs steps 0 to 7, otherwise 4 to 9. The
    // clamps cover a diagonal outside the block, where a panel is packed whole or not at all.
    const int64_t begin = forward ? 0 : std::clamp<int64_t>(diagonal, 0, depth);
    const int64_t end = forward ? std::clamp<int64_t>(diagonal + width, 0, depth) : depth;
    // Skipped steps keep their space, so a panel still starts at x * depth.
    if (begin < end)
      pack<T, full>(
          end - begin, width,
          static_cast<T*>(is_a ? source->addr(x, begin, source) : source->addr(begin, x, source)),
          source->ld, *factor, static_cast<T*>(panel->base) + x * depth + begin * width,
          is_a == transposed, source->flags & GemmMatDesc::conjugate_transposed);
  });
}

template <class T, Side side, bool invert>
void fix_diagonal(GemmMatDesc* panel, int64_t d) {
  for_each_panel<side == Side::left ? tile_rows<T> : tile_columns<T>>(
      panel->cols, [&](auto width, int64_t x) {
        T* const elements = static_cast<T*>(panel->base) + x * panel->rows;
        for (int i = 0; i < width; ++i) {
          const int64_t step = d + x + i;
          if (step < 0 || step >= panel->rows) continue;
          T& element = elements[step * width + i];
          // The solve adds its products, so elements arrive negated; the minus restores the
          // diagonal's sign before inversion.
          element = invert ? reciprocal(-element, false) : T{1};
        }
      });
}

#define PACK_SIDE(T, side)                                                         \
  template void pack_triangle<T, side>(const GemmMatDesc*, GemmMatDesc*, const T*, \
                                       const int64_t*);                            \
  template void fix_diagonal<T, side, false>(GemmMatDesc*, int64_t);               \
  template void fix_diagonal<T, side, true>(GemmMatDesc*, int64_t);
#define PACK(p, T) PACK_SIDE(T, Side::left) PACK_SIDE(T, Side::right)
QEL_FOR_SDCZ(PACK)

}  // namespace qel
