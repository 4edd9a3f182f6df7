// Products of a vector with matrices whose triangles and diagonal are stored apart, in slices.

#include <array>

#include "sparse/orders.hpp"
#include "sparse/products/slices.hpp"
#include "sparse/shared/handle.hpp"
#include "sparse/widened.hpp"

namespace qel::sparse {
namespace {

// y := the products of all parts with x + diagonal * own, in this order, or y += them. `own` is x
// in the rows of the run. With `dot` it returns the sum of own * y.
template <class T, class Int, size_t parts>
T multiply_slices(const Run& run, std::array<SlicedPart<T, Int>, parts> part, const T* x, T* y,
                  bool add, const T* own = nullptr, const T* diagonal = nullptr, bool dot = false) {
  constexpr SumPlan order = in_lanes<T>(SinglePrecision<T> ? 8 : 4);
  T total{};
  // A partial slice counts even when `slices` is 0. When `slices` is larger it is taken as
  // including the partial one, which comes last.
  const int64_t count = run.count();
  for (int64_t s = 0, first = 0; s < count; ++s, first += run.height) {
    const int64_t rows = run.rows(s == count - 1);
    for_rows<T>(rows, [&]<class V, int n>(int64_t r, V(&sum)[n]) {
      // The sums arrive as zeros; loading y into them first makes the old value the start of each
      // row's chain of terms.
      if (add) __builtin_memcpy(sum, y + first + r, sizeof sum);
      // Each part has its own width for the same slice. Only r shifts the start, since
      // neighbouring entries of a row lie a full slice height apart.
      for (const auto& p : part)
        add_slice<Joining>(sum, first_width(p), run.height, p.value + r, p.column + r, x);
      if (diagonal)
        EACH(k, n) {
          // `own` and `diagonal` begin at the first row of the run, unlike x, which is addressed
          // by column.
          const int64_t at = first + r + k * lanes<V>;
          sum[k] = add_term<true>(sum[k], Joining<V>{load<V>(own + at), load<V>(diagonal + at)});
        }
      // Only the rows taken are written, so the padding rows of a partial slice never reach y.
      __builtin_memcpy(y + first + r, sum, sizeof sum);
    });
    // This has to follow the loop over rows because it reads the finished y back. The total is
    // carried from slice to slice as the start of the next sum.
    if (dot)
      total = lane_sum<order>(rows, total, [&]<class V>(int64_t i) {
        return Joining<V>{load<V>(y + first + i), load<V>(own + first + i)};
      });
    // `begin` counts columns of the slice, not entries: with begin = {0, 3, 5} and height 8 the
    // second slice starts at entry 24 and is two wide. The array is a copy, so the caller's parts
    // do not move.
    for (auto& p : part) p = behind_first(p, run.height);
  }
  return total;
}

// One thread's groups, each of which is a run of slices. `dot` may be null.
template <class T, class Int>
void multiply_groups(const DiagBlockFactors* factors, const SymgsOptRecord<T, Int>& a,
                     const SparseMatrixDescriptor& matrix, const T* x, T* y, Int thread,
                     T* dot = nullptr) {
  // The upper triangle gives y := U * x and the lower one y += (L + D) * x, so upper must run
  // before lower to form the whole product. Any other kind of matrix takes both triangles and the
  // diagonal in one pass.
  const bool triangle = matrix.matrix_kind == SparseMatrixKind::triangular,
             upper = triangle && matrix.fill == SparseFill::upper,
             lower = triangle && matrix.fill == SparseFill::lower;
  const Int begin = a.thread_group_start[thread], end = a.thread_group_start[thread + 1];
  // A triangular matrix with another fill, or a thread without groups, leaves y and *dot
  // untouched.
  if ((triangle && !upper && !lower) || begin >= end) return;
  // One triangle yields only part of y, so no dot product is formed and *dot keeps its value.
  if (triangle) dot = nullptr;
  T total = dot ? *dot : T{};
  // Slices are numbered along the thread's list of groups, not by row. They must be stored in the
  // order of that list, because `slice` only moves forward.
  int64_t slice = a.thread_first_slice[thread];
  for (int64_t i = begin; i < end; ++i) {
    const Int* const group = a.group_row_start + a.group_list[i];
    const int64_t height = a.slice_height, r = group[0], rows = group[1] - r;
    // The partial slice is included in the count: 20 rows of height 8 give three slices and 4
    // partial rows. An empty group gives none and is passed over.
    const Run run{height, (rows + height - 1) / height, rows % height};
    const auto multiply = [&](const auto&... part) {
      // Here the value of begin[slice] itself is used, not just a difference, so it has to count
      // from the start of the part's arrays.
      const std::array from_here{SlicedPart<T, Int>{part.column + part.begin[slice] * height,
                                                    part.value + part.begin[slice] * height,
                                                    part.begin + slice}...};
      // `factors` is not read for the upper triangle. The diagonal is indexed by row of the matrix
      // and is moved to the group's first row, like y and `own`.
      const T* const diagonal = upper ? nullptr : static_cast<const T*>(factors->diagonal.data) + r;
      return multiply_slices(run, from_here, x, y + r, lower, x + r, diagonal, dot);
    };
    total = total + (upper   ? multiply(a.upper)
                     : lower ? multiply(a.lower)
                             : multiply(a.upper, a.lower));
    slice += run.slices;
  }
  // The total began with the old *dot, so the result is added to what the caller had there.
  if (dot) *dot = total;
}

// y += (L + D) * x of order 64 and y := L' * x of order 8, where L is the lower triangle of a dense
// matrix. Products are rounded and then added in double precision.
template <class T, class Int>
void multiply_dense(const SymgsOptRecord<T, Int>& a, const SparseMatrixDescriptor& matrix,
                    const T* x, T* y) {
  using Sum = Wide<T>;
  constexpr SumPlan order = in_lanes<Sum>(SinglePrecision<T> ? 8 : 4);
  // Other kinds, and pairs of order and fill not named below, leave y unchanged.
  if (matrix.matrix_kind != SparseMatrixKind::triangular) return;
  if (a.dense_size == 64 && matrix.fill == SparseFill::lower)
    for (int r = 0; r < 64; ++r) {
      // The matrix is stored by rows. Row r has r + 1 terms, the last of them on the diagonal.
      const T* const row = a.dense_values + r * 64;
      const Sum sum = lane_sum<order>(r + 1, Sum{}, [&]<class V>(int64_t i) {
        using Elements = Pack<T, lanes<V>>;
        return Plain<V>{converted<Sum>(mul(load<Elements>(row + i), load<Elements>(x + i)))};
      });
      // y joins in the wide type after all products, and the result is rounded to T once.
      y[r] = converted<T>(sum + converted<Sum>(y[r]));
    }
  if (a.dense_size == 8 && matrix.fill == SparseFill::upper)
    for (int r = 0; r < 8; ++r) {
      Sum sum{};
      // L' is read down column r of L, below the diagonal and without conjugation: for r = 2 the
      // elements are 26, 34 and so on to 58, with x[3] to x[7]. Row 7 has no terms, so y[7]
      // becomes 0.
      for (int i = r + 1; i < 8; ++i)
        sum = sum + converted<Sum>(mul(a.dense_values[i * 8 + r], x[i]));
      y[r] = converted<T>(sum);
    }
}

}  // namespace
}  // namespace qel::sparse

using namespace qel;
using namespace qel::sparse;

// The first argument takes the place of the factors and is not needed, as the dense matrix holds
// its own diagonal.
#define DENSE(name, w, Int, p, T)                                      \
  QEL_EXPORT void qel_sparse_##p##_##name##_symgs_ker_1thr_##w##_avx2( \
      const void*, QEL_SPARSE_MV_GROUPS(T, Int)) {                     \
    multiply_dense(*groups, *descriptor, x, y);                        \
  }
// The forward product overwrites y and the backward one adds to it, including the diagonal, so
// they have to run in this order on the same y. dotmv_all adds to *dot, which the caller must have
// set.
#define PRODUCTS(w, Int, p, T)                                                                     \
  QEL_EXPORT void qel_sparse_##p##_mv_fwd_ker_##w##_avx2(QEL_SPARSE_MV_FORWARD(T, Int)) {          \
    multiply_slices<T, Int, 1>({height, slices, partial_rows}, {{{column, values, begin}}}, x, y,  \
                               false);                                                             \
  }                                                                                                \
  QEL_EXPORT void qel_sparse_##p##_mv_bwd_ker_##w##_avx2(QEL_SPARSE_MV_BACKWARD(T, Int)) {         \
    multiply_slices<T, Int, 1>({height, slices, partial_rows}, {{{column, values, begin}}}, x, y,  \
                               true, own, diagonal);                                               \
  }                                                                                                \
  QEL_EXPORT void qel_sparse_##p##_mv_all_ker_##w##_avx2(QEL_SPARSE_MV_ALL(T, Int)) {              \
    multiply_slices<T, Int, 2>({height, slices, partial_rows},                                     \
                               {{{column, values, begin}, {column2, values2, begin2}}}, x, y,      \
                               false, own, diagonal);                                              \
  }                                                                                                \
  QEL_EXPORT void qel_sparse_##p##_dotmv_all_ker_##w##_avx2(QEL_SPARSE_MV_ALL(T, Int), T* dot) {   \
    *dot += multiply_slices<T, Int, 2>({height, slices, partial_rows},                             \
                                       {{{column, values, begin}, {column2, values2, begin2}}}, x, \
                                       y, false, own, diagonal, true);                             \
  }                                                                                                \
  QEL_EXPORT void qel_sparse_##p##_mv_symgs_ker_##w##_avx2(                                        \
      const DiagBlockFactors* factors, QEL_SPARSE_MV_GROUPS(T, Int), Int thread) {                 \
    multiply_groups(factors, *groups, *descriptor, x, y, thread);                                  \
  }                                                                                                \
  QEL_EXPORT void qel_sparse_##p##_dotmv_symgs_ker_##w##_avx2(                                     \
      const DiagBlockFactors* factors, QEL_SPARSE_MV_GROUPS(T, Int), Int thread, T* dot) {         \
    multiply_groups(factors, *groups, *descriptor, x, y, thread, dot);                             \
  }                                                                                                \
  DENSE(mv, w, Int, p, T) DENSE(dotmv, w, Int, p, T)
QEL_SPARSE_SDCZ(PRODUCTS)
