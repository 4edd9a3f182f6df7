#include "blas/level3/blocked/symmetric_pack.hpp"

namespace qel {

// A block of the matrix begins at depth step k0 and at row or column c0 of its panels, with
// d = k0 - c0. The stored triangle can be read straight, S(k0 + step, c0 + x), or mirrored,
// S(c0 + x, k0 + step), and each panel changes from one to the other where it meets the diagonal.
template <class T, Side side, bool hermitian>
void pack_symmetric(const GemmMatDesc* source, GemmMatDesc* panel, const T* factor,
                    const int64_t* d) {
  constexpr bool is_a = side == Side::left;
  constexpr int full = is_a ? tile_rows<T> : tile_columns<T>;
  const int64_t depth = panel->rows = is_a ? source->cols : source->rows;
  panel->cols = is_a ? source->rows : source->cols;
  const int64_t ld = source->ld, offset = d ? *d : 0;
  const T* const s = static_cast<const T*>(source->base);
  const bool lower = !(source->flags & GemmMatDesc::upper_triangle);
  const auto straight = [=](int64_t step, int64_t x) { return s + step + x * ld; };
  const auto mirrored = [=](int64_t step, int64_t x) {
    return s + (x - offset) + (step + offset) * ld;
  };

  for_each_panel<full>(panel->cols, [&](auto width, int64_t x) {
    const auto clamped = [depth](int64_t step) { return std::clamp<int64_t>(step, 0, depth); };
    const int64_t begin = clamped(x - offset), end = clamped(x - offset + width);
    T* const out = static_cast<T*>(panel->base) + x * depth;
    const auto pack_side = [&](int64_t first, int64_t last, bool is_straight) {
      if (first < last)
        pack<T, full>(last - first, width, is_straight ? straight(first, x) : mirrored(first, x),
                      ld, *factor, out + first * width, is_straight,
                      hermitian && is_straight == is_a);
    };
    pack_side(0, begin, !lower);
    pack_side(end, depth, lower);

    // Whole mirrored rows come first, then the straight ones of the triangle over their part.
    T crossing[width * width];
    for (int64_t step = begin; step < end; ++step) {
      T* const row = crossing + (step - begin) * width;
      const int diagonal = int(step + offset - x);
      const T *const across = mirrored(step, x), *const along = straight(step, x);
      for (int i = 0; i < width; ++i) row[i] = hermitian && !is_a ? conj(across[i]) : across[i];
      for (int i = lower ? 0 : diagonal + 1; i < (lower ? diagonal : width); ++i)
        row[i] = hermitian && is_a ? conj(along[i * ld]) : along[i * ld];
      if constexpr (hermitian) row[diagonal].im = 0;
    }
    if (begin < end)
      pack<T, full>(end - begin, width, crossing, width, *factor, out + begin * width, false,
                    false);
  });
}

#define PACK_SIDES(T, hermitian)                                                            \
  template void pack_symmetric<T, Side::left, hermitian>(const GemmMatDesc*, GemmMatDesc*,  \
                                                         const T*, const int64_t*);         \
  template void pack_symmetric<T, Side::right, hermitian>(const GemmMatDesc*, GemmMatDesc*, \
                                                          const T*, const int64_t*);
#define SYMMETRIC(p, T) PACK_SIDES(T, false)
#define HERMITIAN(p, T) PACK_SIDES(T, true)
QEL_FOR_SDCZ(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)

}  // namespace qel
