// The blocked TRMM and TRSM: what the records of a call lead to when its triangle is too large for
// one block.

#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/driver.hpp"
#include "blas/level3/triangles/reciprocal.hpp"
#include "blas/level3/triangles/triangular.hpp"
#include "blas/level3/triangles/trsm_recursive.hpp"
#include "blas/rows.hpp"

namespace qel {
namespace {

// The pieces of a range between the multiples of `step` from its low end, in either direction.
struct Pieces {
  Range range;
  int64_t step;
  bool ascending;

  struct Iterator {
    const Pieces& all;
    int64_t left;  // pieces
    bool operator!=(const Iterator& other) const { return left != other.left; }
    void operator++() { --left; }
    Range operator*() const {
      const int64_t index = all.ascending ? all.count() - left : left - 1;
      const int64_t begin = all.range.begin + index * all.step;
      return {begin, std::min(begin + all.step, all.range.end)};
    }
  };
  int64_t count() const { return (range.size() + step - 1) / step; }
  Iterator begin() const { return {*this, count()}; }
  Iterator end() const { return {*this, 0}; }
};

// The blocked loops. The triangle is cut into diagonal blocks K. A solve computes the rows or
// columns in K and takes them out of those that depend on them; a product goes the other way round
// and first adds K to the others, so it visits everything along the triangle in the opposite order.
template <class T, bool solve>
struct TriangularLoops {
  const GemmMatDesc &a, &b;
  const kernel_info<T>& info;
  const gemm_bufs& bufs;
  bool forward, ascending = solve == forward;
  GemmMatDesc a_panel = bufs.a_panel, b_panel = bufs.b_panel;
  T one{1}, factor{solve ? -one : one};

  static GemmMatDesc panel_part(const GemmMatDesc& panel, int64_t depth, int64_t x, int64_t count) {
    GemmMatDesc result = panel;
    result.base = static_cast<T*>(panel.base) + x * depth;
    result.rows = depth;
    result.cols = count;
    return result;
  }

  // What block K depends on or reaches, from itself to one end of the triangle.
  Range reach(Range k, int64_t order) const {
    return forward ? Range{k.begin, order} : Range{0, k.end};
  }

  void pack_and_fix(typename kernel_info<T>::Pack pack, const GemmMatDesc& source,
                    GemmMatDesc& panel, int64_t d) const {
    pack(&source, &panel, &factor, &d);
    if (info.fix_diagonal) info.fix_diagonal(&panel, d);
  }

  // The positions of a range within K, which meet the triangle, and the others.
  struct Parts {
    Range inside, outside;
  };
  Parts split(Range range, Range k) const {
    const int64_t border = std::clamp(forward ? k.end : k.begin, range.begin, range.end);
    const Range low{range.begin, border}, high{border, range.end};
    return forward ? Parts{low, high} : Parts{high, low};
  }

  void multiply(const GemmMatDesc& left, const GemmMatDesc& right, const GemmMatDesc& c) const {
    if (c.rows > 0 && c.cols > 0) info.multiply(&one, &left, &right, &one, &c, nullptr);
  }
  void multiply_triangular(const GemmMatDesc& left, const GemmMatDesc& right, const GemmMatDesc& c,
                           Range positions, Range k) const {
    const int64_t d = solve && !forward ? k.end - positions.end : positions.begin - k.begin;
    if (positions.size() > 0) info.multiply_triangular(&one, &left, &right, &one, &c, &d);
  }

  // Rows of the triangle, packed from `place` on, meet columns of B.
  void apply_rows(Range rows, Range k, Range columns, int64_t place) const {
    const auto factor = [&](Range x) {
      return panel_part(a_panel, k.size(), place + x.begin - rows.begin, x.size());
    };
    const auto target = [&](Range x) {
      return part(b, x.begin, columns.begin, x.size(), columns.size());
    };
    const auto [inside, outside] = split(rows, k);
    multiply_triangular(factor(inside), b_panel, target(inside), inside, k);
    multiply(factor(outside), b_panel, target(outside));
  }
  // The same for the first columns: each strip of rows is packed and used at once.
  void pack_and_apply_rows(Range rows, Range k, Range columns) const {
    for (const Range strip : Pieces{rows, tile_rows<T>, ascending}) {
      const int64_t place = columns.size() == b.cols ? 0 : strip.begin - rows.begin;
      GemmMatDesc panel = panel_part(a_panel, k.size(), place, strip.size());
      pack_and_fix(info.pack_a, part(a, strip.begin, k.begin, strip.size(), k.size()), panel,
                   strip.begin - k.begin);
      apply_rows(strip, k, columns, place);
    }
  }

  void left() {
    const int64_t m = b.rows, n = b.cols;
    for (const Range k : Pieces{{0, m}, bufs.kb, ascending}) {
      bool packed = !solve;  // a solve leaves the first rows in the panel itself
      for (const Range rows : Pieces{reach(k, m), bufs.mb, ascending}) {
        for (const Range columns : Pieces{{0, n}, bufs.nb, true}) {
          b_panel.rows = k.size(), b_panel.cols = columns.size();
          if (packed) {
            const GemmMatDesc source = part(b, k.begin, columns.begin, k.size(), columns.size());
            info.pack_b(&source, &b_panel, &one, nullptr);
          }
          if (columns.begin > 0)
            apply_rows(rows, k, columns, 0);
          else
            pack_and_apply_rows(rows, k, columns);
        }
        packed = true;
      }
    }
  }

  // Rows of B, in the other panel, meet the packed columns of the triangle.
  void apply_columns(Range rows, Range k, Range columns) const {
    const auto factor = [&](Range x) {
      return panel_part(b_panel, k.size(), x.begin - columns.begin, x.size());
    };
    const auto target = [&](Range x) {
      return part(b, rows.begin, x.begin, rows.size(), x.size());
    };
    const auto [inside, outside] = split(columns, k);
    multiply_triangular(a_panel, factor(inside), target(inside), inside, k);
    multiply(a_panel, factor(outside), target(outside));
  }

  void right() {
    const int64_t m = b.rows, n = b.cols;
    for (const Range k : Pieces{{0, n}, bufs.kb, ascending})
      for (const Range rows : Pieces{{0, m}, bufs.mb, true}) {
        a_panel.rows = k.size(), a_panel.cols = rows.size();
        if (!solve) {
          const GemmMatDesc source = part(b, rows.begin, k.begin, rows.size(), k.size());
          info.pack_a(&source, &a_panel, &one, nullptr);
        }
        for (const Range columns : Pieces{reach(k, n), bufs.nb, ascending}) {
          pack_and_fix(info.pack_b, part(a, k.begin, columns.begin, k.size(), columns.size()),
                       b_panel, columns.begin - k.begin);
          apply_columns(rows, k, columns);
        }
      }
  }
};

template <class T>
bool has_poor_pivot(const GemmMatDesc& a) {
  for (int64_t i = 0; i < a.rows; ++i)
    if (has_poor_reciprocal(*static_cast<T*>(a.addr(i, i, &a)))) return true;
  return false;
}

template <class T, bool solve>
gemm_bufs plan_buffers(Side side, const GemmMatDesc& a, const GemmMatDesc& b) {
  blk_info blocking;  // the panels have the widths of their type, whatever the record says
  default_blocking<T>(&blocking);
  gemm_bufs plan;
  const bool left = side == Side::left;
  const GemmMatDesc &first = left ? a : b, &second = left ? b : a;
  if constexpr (solve) {
    initialize_buffers_trsm<T>(!left, &first, &second, &blocking, &plan);
  } else {
    initialize_buffers<T>(&first, &second, &blocking, &plan);
    plan.kb = diagonal_block<T>(side, b.cols, plan.kb);
  }
  return plan;
}

}  // namespace

template <class T, bool solve>
int32_t triangular_driver(GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                          const GemmMatDesc*, gemm_bufs* given, const kernel_info<T>* info) {
  if (b->rows < 1 || b->cols < 1) return 0;
  if (is_zero(op->alpha)) {
    info->scale(b, &op->alpha);
    return 0;
  }
  if (solve && op->diag && has_poor_pivot<T>(*a)) {  // which must not be inverted beforehand
    trsm_recursive(triangular_call(*op, *a, *b));
    return 0;
  }
  const Side side = op->side ? Side::right : Side::left;
  gemm_bufs plan = given ? *given : plan_buffers<T, solve>(side, *a, *b);
  if (solve) {  // the blocks of a given record may end within a tile
    plan.kb -= plan.kb % (side == Side::left ? tile_rows<T> : tile_columns<T>);
    plan.nb -= plan.nb % tile_columns<T>;
    if (!plan.kb || !plan.nb) plan = plan_buffers<T, solve>(side, *a, *b);
  }
  const Panels panels(plan);
  if (!core::usable(panels.bufs.raw, info->name)) return info->fallback(op, a, b, nullptr);
  if (!is_one(op->alpha)) {
    info->scale(b, &op->alpha);
    op->alpha = T{1};
  }

  TriangularLoops<T, solve> loops{*a, *b, *info, panels.bufs, is_forward(side, is_lower(*a))};
  side == Side::left ? loops.left() : loops.right();
  return 0;
}

#define DRIVER(p, T)                                                                               \
  template int32_t triangular_driver<T, false>(GemmOpDesc<T>*, const GemmMatDesc*,                 \
                                               const GemmMatDesc*, const GemmMatDesc*, gemm_bufs*, \
                                               const kernel_info<T>*);                             \
  template int32_t triangular_driver<T, true>(GemmOpDesc<T>*, const GemmMatDesc*,                  \
                                              const GemmMatDesc*, const GemmMatDesc*, gemm_bufs*,  \
                                              const kernel_info<T>*);
QEL_FOR_SDCZ(DRIVER)

}  // namespace qel
