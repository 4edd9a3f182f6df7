#include "blas/level3/triangles/trsm_recursive.hpp"

#include "base/export.hpp"
#include "blas/level3/gemm.hpp"
#include "blas/level3/triangles/trsm_leaf.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"
#include "core_api/memory.hpp"

namespace qel {
namespace {

// The orders at which the triangle is cut: first into `outer` blocks, those into `inner` ones. They
// decide which products are made, and so the rounding.
struct BlockOrders {
  int64_t outer, inner;
};
template <class T>
constexpr BlockOrders block_orders(Side side, int64_t order, int64_t lines) {
  const auto elements = [](int64_t doubles) { return doubles * 8 / int64_t(sizeof(T)); };
  const auto blocks = [=](int64_t outer, int64_t inner) {
    return BlockOrders{elements(outer), elements(inner)};
  };
  if (order < elements(256)) return blocks(256, 256);
  if (side == Side::left) return order < elements(4096) ? blocks(128, 128) : blocks(512, 128);
  if (order < elements(512)) return blocks(128, 128);
  if (order < elements(2048) || (order < elements(4096) && lines < elements(200)))
    return blocks(128, 32);
  return blocks(512, 128);
}
template <class T>
constexpr int64_t lines_at_once = 4096 / sizeof(T);

// Whether the lines fill a panel, and the positions a register on the left side.
template <class T>
constexpr bool fills_panel(Side side, int64_t order, int64_t lines) {
  return lines >= Lines<T>::count && (side == Side::right || order >= Vec<T>::lanes);
}

// Lines are the columns of B for a triangle on the left and its rows for one on the right. Both
// views are in the order of the solve: a is a lower triangle, b has a position per row and a line
// per column.
template <class T>
struct Solver {
  static constexpr int panel_vectors = 2;

  Side side;
  Uplo uplo;
  Op op;
  Diag diag;
  int64_t lda, ldb;
  BlockOrders blocks;
  Lines<T>* panel;
  T* packed;

  // Where the rows from i and the columns from j, `rows` by `columns`, begin in memory.
  template <class U>
  static U* corner(View<U> x, int64_t i, int64_t rows, int64_t j, int64_t columns) {
    return x(x.down < 0 ? i + rows - 1 : i, x.across < 0 ? j + columns - 1 : j);
  }

  // Takes the first `solved` positions out of the others.
  template <class Gemm>
  void subtract_solved(int64_t solved, int64_t order, int64_t lines, View<const T> a, View<T> b,
                       Gemm gemm) const {
    const int64_t rest = order - solved;
    if (rest == 0) return;
    const T* const factor = corner(a, solved, rest, 0, solved);
    const T* const x = corner(b, 0, solved, 0, lines);
    T* const target = corner(b, solved, rest, 0, lines);
    if (side == Side::left)
      gemm({op, Op::none, rest, lines, solved, T{-1}, factor, lda, x, ldb, T{1}, target, ldb});
    else
      gemm({Op::none, op, lines, rest, solved, T{-1}, x, ldb, factor, lda, T{1}, target, ldb});
  }

  // What is left of these positions and lines, as it lies in memory.
  TriangularCall<T> unpacked(int64_t order, int64_t lines, const View<const T>& a,
                             const View<T>& b) const {
    const bool left = side == Side::left;
    const int64_t m = left ? order : lines, n = left ? lines : order;
    const FullTriangle<const T> triangle{corner(a, 0, order, 0, order), order, lda, uplo};
    return {side, op, diag, m, n, T{1}, triangle, corner(b, 0, order, 0, lines), ldb};
  }

  template <int group, int vectors>
  void solve_lines(int64_t order, DiagonalStep step, const View<T>& b) const {
    for (int v = 0; v < vectors; ++v)
      copy_lines<true>(order, b.from(0, v * Lines<T>::count), panel + v, vectors);
    solve_panel<group, vectors>(order, step, packed, panel);
    for (int v = 0; v < vectors; ++v)
      copy_lines<false>(order, b.from(0, v * Lines<T>::count), panel + v, vectors);
  }

  DiagonalStep diagonal_step(int64_t order, const View<const T>& a) const {
    if (diag == Diag::unit) return DiagonalStep::none;
    for (int64_t i = 0; i < order; ++i)
      if (has_poor_reciprocal(*a(i, i))) return DiagonalStep::divide;
    return DiagonalStep::multiply;
  }

  // `lines` fill whole vectors. A triangle that meets `most` of them or less is packed for these.
  template <int most>
  [[gnu::noinline]] void solve_in_panels(int64_t order, int64_t lines, DiagonalStep step,
                                         const View<const T>& a, const View<T>& b) const {
    constexpr int width = Lines<T>::count, group = group_size<T, most>;
    pack_leaf<group>(order, a, is_conjugated(op), step, packed);
    int64_t line = 0;
    for (; line + most * width <= lines; line += most * width)
      solve_lines<group, most>(order, step, b.from(0, line));
    if (line < lines) solve_lines<group, 1>(order, step, b.from(0, line));
  }

  void solve_leaf(int64_t order, int64_t lines, const View<const T>& a, const View<T>& b) const {
    constexpr int width = Lines<T>::count;
    const DiagonalStep step = diagonal_step(order, a);
    const int64_t whole = side == Side::left ? order / Vec<T>::lanes * Vec<T>::lanes : order;
    const bool fits =
        fills_panel<T>(side, order, lines) && !(Complex<T> && step == DiagonalStep::divide);
    const int64_t in_panels = fits ? lines / width * width : 0;
    if (in_panels > 0) {
      if (in_panels > width || whole < 32)  // few groups take no time to speak of
        solve_in_panels<panel_vectors>(whole, in_panels, step, a, b);
      else
        solve_in_panels<1>(whole, in_panels, step, a, b);
      if (whole < order) trsm_last_rows(unpacked(order, in_panels, a, b), whole);
    }
    if (in_panels < lines)
      trsm_unpacked(unpacked(order, lines - in_panels, a, b.from(0, in_panels)));
  }

  void solve_blocks(int64_t order, int64_t lines, const View<const T>& a, const View<T>& b,
                    bool outer) const {
    const int64_t size = outer ? blocks.outer : blocks.inner;
    const bool cut_again = outer && order > blocks.inner;
    for (int64_t line = 0; line < lines; line += lines_at_once<T>) {
      const int64_t width = std::min(lines_at_once<T>, lines - line);
      for (int64_t i = 0; i < order; i += size) {
        const int64_t solved = std::min(size, order - i);
        const View<const T> triangle = a.from(i, i);
        const View<T> rest = b.from(i, line);
        if (cut_again)
          solve_blocks(solved, width, triangle, rest, false);
        else
          solve_leaf(solved, width, triangle, rest);
        subtract_solved(solved, order - i, width, triangle, rest, gemm<T>);
      }
    }
  }
};

template <class T>
constexpr const char* name = std::same_as<T, float>          ? "STRSM"
                             : std::same_as<T, double>       ? "DTRSM"
                             : std::same_as<T, ComplexFloat> ? "CTRSM"
                                                             : "ZTRSM";

}  // namespace

template <class T>
void trsm_recursive(const TriangularCall<T>& x) {
  const auto [side, op, diag, m, n, alpha, factors, b, ldb] = x;
  const auto [a, order, lda, uplo] = factors;
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const bool left = side == Side::left;
  const int64_t lines = left ? n : m;
  const BlockOrders blocks = block_orders<T>(side, order, lines);
  // A single block without a panel is solved where it lies.
  if (order <= blocks.inner && !fills_panel<T>(side, order, lines)) {
    if (is_one(alpha)) return trsm_unpacked(x);
    scale(m, n, alpha, b, ldb);
    TriangularCall<T> scaled = x;
    scaled.alpha = T{1};
    return trsm_unpacked(scaled);
  }

  const int64_t leaf = std::min(order, blocks.inner);
  const size_t panel_bytes = leaf * Solver<T>::panel_vectors * sizeof(Lines<T>);
  const size_t bytes = panel_bytes + leaf * (leaf + 1) / 2 * sizeof(T);
  alignas(128) char at_hand[8192];  // enough for the orders at which an allocation shows
  const bool small = bytes <= sizeof at_hand;
  void* const work = small ? at_hand : core::qel_serv_allocate(bytes, 128);
  if (!core::usable(work, name<T>)) return trsm_unpacked(x);

  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  // On the right side the system is transposed. An upper triangle is solved from its last position.
  const bool across_columns = is_transposed(op) == left,
             backward = ((uplo == Uplo::upper) != is_transposed(op)) == left;
  const int64_t last = order - 1, sign = backward ? -1 : 1, position = left ? 1 : ldb;
  const View<const T> triangle{backward ? a + last * (lda + 1) : a,
                               sign * (across_columns ? lda : 1),
                               sign * (across_columns ? 1 : lda)};
  const View<T> solution{backward ? b + last * position : b, sign * position, left ? ldb : 1};
  Solver<T>{side,
            uplo,
            op,
            diag,
            lda,
            ldb,
            blocks,
            static_cast<Lines<T>*>(work),
            reinterpret_cast<T*>(static_cast<char*>(work) + panel_bytes)}
      .solve_blocks(order, lines, triangle, solution, true);
  if (!small) core::qel_serv_deallocate(work);
}

#define INSTANTIATE(p, T) template void trsm_recursive(const TriangularCall<T>&);
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
