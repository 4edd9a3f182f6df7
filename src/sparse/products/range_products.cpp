// Products with a range of rows of a general matrix, and how partial results come together.

#include "kernel_api/sparse_mv.hpp"
#include "sparse/orders.hpp"
#include "sparse/shared/short_rows.hpp"

namespace qel::sparse {
namespace {

using namespace spblas;

// Ranges with more entries a row than this take a lane for each of so many terms.
template <class Int>
constexpr int range_terms = sizeof(Int) == 4 ? 8 : 4;
template <class T, class Int>
constexpr SumPlan range_sum() {
  // With 4-byte indices doubles get two accumulators of four lanes, and complex doubles four of
  // two. With 8-byte indices floats use only four lanes, so the index type can change how a sum is
  // rounded.
  constexpr int terms = range_terms<Int>, lanes = std::min<int>(terms, 32 / sizeof(T));
  return plan({.accumulators = terms / lanes,
               .lanes = lanes,
               .fused = fused,
               .near = std::same_as<T, float>,
               .halves = true},
              Rest::apart);
}

// A call for each row would hand over complex sums in halves, and wait for them.
template <bool reads_y, class T, class Int, class Done>
[[gnu::noinline, gnu::flatten]] void multiply_long_rows(int64_t n, Csr<T, Int> a, T alpha, T beta,
                                                        const T* x, T* y, Done done) {
  for (int64_t r = 0; r < n; ++r) {
    const T sum = row_sum<range_sum<T, Int>(), false>(a[r], x);
    // Without reads_y neither beta nor the old y is used, so y may be uninitialised.
    y[r] = reads_y ? combined<true>(sum, alpha, beta, y[r]) : scaled(sum, alpha);
    done(r, y[r]);
  }
}

// y := alpha * A * x + beta * y for n rows that follow each other. done(r, y) gets each new
// element.
template <bool reads_y, class T, class Int, class Done>
[[gnu::always_inline]] inline void multiply(int64_t n, const T* values, const Int* column,
                                            const Int* ptr, T alpha, T beta, const T* x, T* y,
                                            Done done) {
  // This comes before the reads of ptr[0] and ptr[n], so an empty range needs no valid pointers
  // and never calls done.
  if (n <= 0) return;
  const int64_t before = ptr[0];
  // The choice rests on the average over the range: with 4-byte indices 100 rows need 900 entries
  // to go this way, with 8-byte ones 500. A single long row among many short ones stays below.
  if (ptr[n] - before >= (range_terms<Int> + 1) * n)
    return multiply_long_rows<reads_y, T, Int>(n, {values, column, ptr, ptr + 1}, alpha, beta, x, y,
                                               done);
  sum_rows(
      InTurn<T, Int>(values, column, before), ptr, 0, n,
      x, [=](int64_t r, T sum) __attribute__((always_inline)) {
        // r counts from the first row of the range, as in multiply_long_rows, and y[r] is written
        // before done sees it.
        y[r] = reads_y ? combined<false>(sum, alpha, beta, y[r]) : scaled(sum, alpha);
        done(r, y[r]);
      });
}

// The matrix has no values: every stored entry counts as one, so a row's sum is that of the
// elements of x at its columns, and alpha is applied to the whole sum.
template <class T, class Int>
void multiply_pattern(int64_t n, const Int* begin, const Int* column, T alpha, T beta, const T* x,
                      T* y) {
  if (n <= 0) return;
  const auto rows = [&](auto order) {
    for_rows<true>(0, n, alpha, beta, y, [&](int64_t r) {
      // `column` points at the entries of the first row of the range, so positions are taken
      // relative to begin[0]. This also removes the base of the indices.
      const Int* own = column + (int64_t{begin[r]} - begin[0]);
      return lane_sum<order>(int64_t{begin[r + 1]} - begin[r], T{},
                             [&]<class V>(int64_t i) { return Plain<V>{gather<V>(x, own + i)}; });
    });
  };
  constexpr SumPlan by_four = plan({.lanes = 4, .near = std::same_as<T, float>});
  // Only real types with at least four entries a row on average, such as 40 in 10 rows, are summed
  // in four lanes. The order is a compile-time constant, hence the two calls of `rows`.
  if constexpr (!Complex<T>)
    if (double(int64_t{begin[n]} - begin[0]) / double(n) >= 4) return rows(Constant<by_four>{});
  rows(Constant<SumPlan{}>{});
}

// A row adds to the elements of y at its columns, which can lie anywhere in y. Calls that run at
// the same time therefore need a y of their own.
template <class T, class Int>
void multiply_transposed(int64_t rows, int64_t length, const Csr<T, Int>& a, T alpha, T beta,
                         const T* x, T* y, Int base) {
  // All of y is scaled before anything is added, and before the test for rows: a matrix without
  // rows must still give beta * y.
  scale_result(length, beta, y);
  if (rows < 1) return;
  // From here on column indices, which include the base, can be used on y directly. The scaling
  // above needs the pointer to its first element.
  y = counted_from(base, y);
  const InTurn<T, Int> entries(a);
  // The average decides again: 100 rows with 999 entries are short, with 1000 they are not.
  const bool short_rows = int64_t{a.end[rows - 1]} - a.begin[0] < 10 * rows;
  if (short_rows)
    add_rows(entries, a.begin, 0, rows, alpha, x, y);
  else
    add_rows<4>(entries, a.begin, 0, rows, alpha, x, y);
}

// The first vector is joined with y, and the others follow one by one.
template <class T>
void merge(int64_t first, int64_t last, int64_t stride, int64_t count, T alpha, T beta,
           const T* vectors, T* y) {
  // beta is applied once, here; the loops below must only add. Vector 0 is used whatever `count`
  // says, so there has to be at least one.
  for_rows<true>(first, last, alpha, beta, y, [=](int64_t r) { return vectors[r]; });
  // r is a position in the whole vector, and vector k begins at k * stride. Ranges that do not
  // overlap can thus be merged independently.
  for (int64_t k = 1; k < count; ++k)
    for (int64_t r = first; r < last; ++r)
      y[r] = add_product<true>(y[r], alpha, vectors[k * stride + r]);
}

// y += the vectors. Up to seven and nine are added up before y joins.
template <class T>
void merge(int64_t first, int64_t last, int64_t stride, int64_t count, const T* vectors, T* y) {
  if (count < 1) return;
  // The order decides the rounding. Eight vectors give ((y + v0) + v1) and so on up to v7, whereas
  // nine give (v0 + ... + v8) + y.
  const bool y_first = count == 8 || count > 9;
  // The second parameter only selects the type, a register or a single element.
  const auto join = [=]<class V>(int64_t r, V) {
    const V old = load<V>(y + r);
    V sum = load<V>(vectors + r);
    if (y_first) sum = old + sum;
    for (int64_t k = 1; k < count; ++k) sum = sum + load<V>(vectors + k * stride + r);
    store(y + r, y_first ? sum : sum + old);
  };
  int64_t r = first;
  // Both loops add in the same order for each element, so the result does not depend on where a
  // range is cut.
  for (; r + lanes<Vec<T>> <= last; r += lanes<Vec<T>>) join(r, Vec<T>{});
  for (; r < last; ++r) join(r, T{});
}

}  // namespace
}  // namespace qel::sparse

using namespace qel::sparse;

// `ptr` and `y` already begin at row `first`, but x covers all columns and is shifted for indices
// that include the base: x + base is its element 0, and `own` its element for row `first`. The dot
// product uses the new y, overwrites *dot, and is 0 for an empty range.
#define ROWS(reads_y, name, w, Int, p, T)                                                        \
  QEL_EXPORT void qel_sparse_##p##_csr_ng_n_mv_ker##name##w##_avx2(QEL_SPARSE_MV_ROWS(T, Int)) { \
    multiply<reads_y>(int64_t{last} - first, values, column, ptr, alpha, beta, x, y,             \
                      [](auto...) {});                                                           \
  }                                                                                              \
  QEL_EXPORT void qel_sparse_##p##_csr_ng_n_dotmv_ker##name##w##_avx2(                           \
      QEL_SPARSE_DOTMV_ROWS(T, Int)) {                                                           \
    const T* const own = x + base + first;                                                       \
    T sum{};                                                                                     \
    multiply<reads_y>(int64_t{last} - first, values, column, ptr, alpha, beta, x, y,             \
                      [&](int64_t r, T result) { sum = add_fused(sum, result, own[r]); });       \
    *dot = sum;                                                                                  \
  }
// Unlike in ROWS, the pattern product gets `ptr` and `y` from row 0 and moves them to `first`
// itself, while `column` already points at the entries of that row.
#define PRODUCTS(w, Int, p, T)                                                                    \
  ROWS(false, _, w, Int, p, T)                                                                    \
  ROWS(true, _beta_, w, Int, p, T)                                                                \
  QEL_EXPORT void qel_sparse_##p##_csr_ng_n_mv_ker_b_##w##_avx2(QEL_SPARSE_MV_PATTERN(T, Int)) {  \
    multiply_pattern(int64_t{last} - first, ptr + first, column, alpha, beta, x, y + first);      \
  }                                                                                               \
  QEL_EXPORT void qel_sparse_##p##_csr_ng_t_mv_ker_##w##_avx2(QEL_SPARSE_MV_TRANSPOSED(T, Int)) { \
    multiply_transposed<T, Int>(rows, length, {values, column, ptr, ptr + 1}, alpha, beta, x, y,  \
                                base);                                                            \
  }                                                                                               \
  QEL_EXPORT void qel_sparse_##p##_csr_mv_merge_##w##_avx2(QEL_SPARSE_MERGE(T, Int)) {            \
    merge(first, last, stride, count, alpha, beta, vectors, y);                                   \
  }                                                                                               \
  QEL_EXPORT void qel_sparse_##p##_csr_mv_merge1_##w##_avx2(QEL_SPARSE_MERGE1(T, Int)) {          \
    merge(first, last, stride, count, vectors, y);                                                \
  }
QEL_SPARSE_SDCZ(PRODUCTS)
