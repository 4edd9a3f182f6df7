// The two halves of the LU smoother on rows of blocks: those of the matrix, or lists that hold the
// blocks of one side alone.

#include <limits>

#include "core_api/memory.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "spblas/bsr/bsr.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
namespace {

using spblas::Block, spblas::Indices;

// y := join(y, block * x) for one block after the other. each(take) calls take(block, x) for them,
// once for every strip of rows.
template <class T, class Size, class Each, class Join>
[[gnu::always_inline]] inline void join_blocks(Size size, T* y, const Each& each,
                                               const Join& join) {
  using S = spblas::Strip<T, Size>;
  // A strip keeps its sums in registers while all blocks of the row go by, and stores them once at
  // the end. So y must not overlap any x: one strip is stored before the next one reads x again.
  // If `each` brings no block, y gets back what it held.
  const auto strip = [&](auto r) __attribute__((always_inline)) {
    typename S::V sum[1][S::regs], product[1][S::regs];
    spblas::load_rows(y + r, 0, size - r, sum);
    each([&](const T* block, const T* x) __attribute__((always_inline)) {
      spblas::multiply_block<false, true>(Block<T, Size>{block, size}, r,
                                          spblas::Dense<const T>{x, 1, 1}, product);
      EACH(g, S::regs) sum[0][g] = join(sum[0][g], product[0][g]);
    });
    spblas::store_rows(y + r, 0, size - r, sum);
  };
  spblas::for_rows_of<S::rows>(size, strip);
}
constexpr auto add = [](auto y, auto product) { return y + product; };
constexpr auto subtract = [](auto y, auto product) { return y - product; };
// The old y is loaded but plays no part. This fits a single block, as with an inverse; of several
// blocks only the last product would remain.
constexpr auto replace = [](auto, auto product) { return product; };

// Rows of blocks in the order of the visit.
template <class T>
struct Blocks {
  // Blocks of size * size elements, one behind the other: position p, counted from 0, starts at p
  // * size * size.
  const T* value;
  Indices column, rows;  // where the rows begin, or in a list how many blocks they have
  int64_t base;
  // A list keeps all its blocks. The two sides choose theirs by column, so rows of a matrix may
  // hold the diagonal and the other side as well.
  enum { listed, lower, upper } which;
  int64_t limit = 0;  // of the columns of an upper side
  int64_t next = 0;   // the place of the next row in a list

  struct Row {
    int64_t from, to, low, high;  // positions, and columns that count
  };
  // Not const, because a list moves `next` on: ask for each row once, in the order of the visit.
  // Braces are evaluated from left to right, so `from` gets the old place and `to` the new one.
  // With counts {2, 1} and a sweep upwards, row 1 gets position 0, then row 0 gets positions 1 and
  // 2.
  Row operator[](int64_t i) {
    if (which == listed) return {next, next += rows[i], 0, std::numeric_limits<int64_t>::max()};
    // Columns from `low` up to but without `high` count. In row 2 with limit 5 the lower side
    // takes columns 0 and 1, the upper side 3 and 4, and neither takes the diagonal.
    return {rows[i] - base, rows[i + 1] - base, which == upper ? i + 1 : 0,
            which == upper ? limit : i};
  }
  // Calls take(block, its part of x), and gives whether there are any.
  template <class Size, class Take>
  [[gnu::always_inline]] bool visit(const Row& row, Size size, const T* x, const Take& take) const {
    bool any = false;
    for (int64_t p = row.from; p < row.to; ++p) {
      const int64_t c = column[p] - base;
      const Block<T, Size> block{value + p * size * size, size};
      // An upper side is visited from its last row to its first, so its next blocks lie at lower
      // addresses. A list is stored in the order of the visit and runs forward in both sweeps.
      spblas::fetch_ahead(block, which == upper ? -1024 : 1024);
      if (c < row.low || c >= row.high) continue;
      take(block.at, x + c * size);
      any = true;
    }
    return any;
  }
};

// The inverse diagonal blocks, and what multiplies by them if it is not the loop above.
template <class T>
struct Inverses {
  // If null, sweep_down leaves out its multiplication. sweep_up has no such test and needs it for
  // each row with a block.
  const T* value;
  JitGemmHandle<T>* generated = nullptr;
};

// Forward substitution: b of a row loses the products with the z of earlier rows, and the inverse
// times what is left is its z. With size 1, b = {4, 10}, inverses {0.5, 0.25} and a block 3 in row
// 1, z[0] = 2, b[1] = 10 - 6 = 4 and z[1] = 1. b stays reduced, and the z that rows refer to
// before `first` must be there already. `blocks` is a copy, since reading a list changes it.
template <class T, class Size>
[[gnu::noinline, gnu::noclone]] void sweep_down(int64_t first, int64_t last, Size size,
                                                Blocks<T> blocks, Inverses<T> inverses, T* b,
                                                T* z) {
  const auto solve = [&](int64_t i, T* to) {
    const T *const inverse = inverses.value + i * size * size, *const own = b + i * size;
    if (auto* const g = inverses.generated) return g->entry(g, inverse, own, to);
    join_blocks(
        size, to, [&](const auto& take) __attribute__((always_inline)) { take(inverse, own); },
        replace);
  };
  // Every call brings row 0. Others may read it meanwhile, so it is written only where it changes.
  if (inverses.value && (first > 0 || first >= last)) {
    // Without work memory the result goes straight to z, and the loop below compares z with
    // itself.
    const core::Work<T> found(size, 64);
    T* const to = found.data ? found.data : z;
    solve(0, to);
    for (int64_t k = 0; k < size; ++k)
      if (!(z[k] == to[k])) z[k] = to[k];
  }
  for (int64_t i = first; i < last; ++i) {
    const auto row = blocks[i];
    join_blocks(
        size, b + i * size,
        [&](const auto& take) __attribute__((always_inline)) { blocks.visit(row, size, z, take); },
        subtract);
    // Comes after b has been reduced, and before a later row reads this z. Without inverses the
    // reduced b is the whole result and z is only read.
    if (inverses.value) solve(i, z + i * size);
  }
}

// The first `size` elements of `sum` are zero before and after; a generated kernel uses as many
// behind them.
template <class T, class Size>
[[gnu::noinline, gnu::noclone]] void sweep_up(int64_t first, int64_t last, Size size,
                                              Blocks<T> blocks, Inverses<T> inverses, T* z, T* y,
                                              T* sum) {
  // Upwards, since a row needs the final z of the rows below it, those from `last` on included.
  // With size 1, a block 2 beside z[1] = 6 gives sum = 12; an inverse of 0.5 then turns z[0] = 10
  // into 10 - 6 = 4.
  for (int64_t i = last; --i >= first;) {
    const auto row = blocks[i];
    T* const own = z + i * size;
    bool any = false;
    // `any` is set again for each strip, but to the same value, as all strips visit the same
    // blocks.
    join_blocks(
        size, sum,
        [&](const auto& take)
            __attribute__((always_inline)) { any = blocks.visit(row, size, z, take); },
        add);
    const T* const inverse = inverses.value + i * size * size;
    if (auto* const g = inverses.generated; any && g) {
      // The product must replace what lies behind `sum`, not add to it: that half is not cleared
      // between rows.
      g->entry(g, inverse, sum, sum + size);
      for (int64_t k = 0; k < size; ++k) own[k] = own[k] - sum[size + k];
    } else if (any) {
      join_blocks(
          size, own, [&](const auto& take) __attribute__((always_inline)) { take(inverse, sum); },
          subtract);
    }
    // Rows without blocks come here too: their z is final as it stands and still joins y. `sum` is
    // cleared because the next row adds to it.
    for (int64_t k = 0; k < size; ++k) {
      sum[k] = T{};
      y[i * size + k] = y[i * size + k] + own[k];
    }
  }
}

template <class T>
int32_t smooth_down(int64_t first, int64_t last, int64_t size, const Blocks<T>& blocks,
                    const Inverses<T>& inverses, T* b, T* z) {
  // An empty range is not turned away here as it is in smooth_up, because sweep_down sets row 0
  // even then.
  if (size > 0)
    spblas::with_size(size, [&](auto n) { sweep_down(first, last, n, blocks, inverses, b, z); });
  return 0;
}
// Without `sum` it takes work memory.
template <class T>
int32_t smooth_up(int64_t first, int64_t last, int64_t size, const Blocks<T>& blocks,
                  const Inverses<T>& inverses, T* z, T* y, T* sum) {
  if (first >= last || size < 1) return 0;
  // Asks for no elements if the caller brings `sum`. A refusal is reported before z or y has
  // changed.
  const core::Work<T> own(sum ? 0 : size, 64);
  if (!sum) {
    if (own.refused()) return int32_t(SparseStatus::no_memory);
    std::fill_n(sum = own.data, size, T{});
  }
  spblas::with_size(size, [&](auto n) { sweep_up(first, last, n, blocks, inverses, z, y, sum); });
  return 0;
}

// Without rows or elements there may be no `begin`.
template <class Int>
Int base_of(Int first, Int last, Int size, const Int* begin) {
  // Row 0 begins at the base, so begin[0] tells it, even where `first` is a later row. The 0 for
  // an empty range is not used to find any block.
  return first < last && size > 0 ? *begin : 0;
}

template <class T, class Int>
Blocks<T> listed(const T* values, const Int* columns, const Int* counts, Int base) {
  // `next` starts from 0 in each call, so values and columns must begin with the row visited
  // first, while counts are still looked up by row number.
  return {values, columns, counts, base, Blocks<T>::listed};
}

}  // namespace
}  // namespace qel::sparse

// T is named in the calls because it cannot be deduced from braces. No generated kernel is given,
// so join_blocks multiplies by the inverses.
#define KERNELS(w, Int, p, T)                                                                      \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_##w##_avx2(               \
      QEL_SPARSE_LU_DOWN(T, Int)) {                                                                \
    return smooth_down<T>(                                                                         \
        first, last, size,                                                                         \
        {values, columns, begin, base_of(first, last, size, begin), Blocks<T>::lower}, {inverses}, \
        b, z);                                                                                     \
  }                                                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_lu_smoother_upper_solve_def_##w##_avx2(               \
      QEL_SPARSE_LU_UP(T, Int)) {                                                                  \
    return smooth_up<T>(                                                                           \
        first, last, size,                                                                         \
        {values, columns, begin, base_of(first, last, size, begin), Blocks<T>::upper, limit},      \
        {inverses}, z, y, nullptr);                                                                \
  }
QEL_SPARSE_SDCZ(KERNELS)

#define REAL_LISTS(w, Int, p, T)                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_fused_lower_solve_##w##_avx2(                     \
      QEL_SPARSE_LU_LIST_DOWN(T, Int), const BlockPlan<T, Int>* plan) {                        \
    if (!plan->product || !plan->product->entry) return int32_t(SparseStatus::internal_error); \
    return smooth_down(first, last, size, listed(values, columns, counts, base),               \
                       {inverses, plan->product}, b, z);                                       \
  }                                                                                            \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_fused_upper_solve_##w##_avx2(                     \
      QEL_SPARSE_LU_LIST_UP(T, Int), const BlockPlan<T, Int>* plan) {                          \
    if (!plan->product || !plan->product->entry) return int32_t(SparseStatus::internal_error); \
    return smooth_up(first, last, size, listed(values, columns, counts, base),                 \
                     {inverses, plan->product}, z, y, sum);                                    \
  }
QEL_SPARSE_WIDTHS(REAL_LISTS, s, float)
QEL_SPARSE_WIDTHS(REAL_LISTS, d, double)

#define COMPLEX_LISTS(w, Int, p, T)                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_fused_lower_solve_##w##_avx2(                         \
      QEL_SPARSE_LU_LIST_DOWN(T, Int)) {                                                           \
    return smooth_down(first, last, size, listed(values, columns, counts, base), {nullptr}, b, z); \
  }                                                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_fused_upper_solve_##w##_avx2(                         \
      QEL_SPARSE_LU_LIST_UP(T, Int)) {                                                             \
    return smooth_up(first, last, size, listed(values, columns, counts, base), {inverses}, z, y,   \
                     sum);                                                                         \
  }
QEL_SPARSE_WIDTHS(COMPLEX_LISTS, c, ComplexFloat)
QEL_SPARSE_WIDTHS(COMPLEX_LISTS, z, ComplexDouble)
