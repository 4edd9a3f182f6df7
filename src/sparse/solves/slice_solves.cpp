// Triangular solves with matrices in slices.

#include "sparse/orders.hpp"
#include "sparse/products/slices.hpp"

namespace qel::sparse {
namespace {

// Subtracts the products of the rows of a slice with x from registers of rows or single ones. Of
// real numbers eight in a row are added up first, beginning with the second one.
template <class V, int count, class T, class Int>
[[gnu::always_inline]] inline void subtract_slice(V (&left)[count], int64_t width, int64_t height,
                                                  const T* value, const Int* column, const T* x) {
  // Hands one column of the slice to take, register by register, and moves on to the next. Columns
  // lie height elements apart, even if fewer rows are in use.
  const auto next = [&](const auto& take) __attribute__((always_inline)) {
    if constexpr (lanes<V> != 1) fetch_ahead(value, column);
    EACH(r, count)
      take(r, load<V>(value + r * lanes<V>), spblas::gather<V>(x, column + r * lanes<V>));
    value += height, column += height;
  };
  int64_t j = 0;
  if constexpr (!Complex<T>)
    for (; j + 8 <= width; j += 8) {
      // Adds up eight products before left is touched once. A width of 19 gives two such groups
      // and three single products.
      V first[count], other[count], sum[count];
      next([&](int r, V a, V u) { first[r] = a, other[r] = u; });
      // The second product is rounded by itself and the first is fused onto it, which is why the
      // first pair had to be held back.
      next([&](int r, V a, V u) { sum[r] = fma(first[r], other[r], a * u); });
#pragma GCC unroll 6
      for (int i = 2; i < 8; ++i) next([&](int r, V a, V u) { sum[r] = fma(a, u, sum[r]); });
      EACH(r, count) left[r] = left[r] - sum[r];
    }
  for (; j < width; ++j)
    next([&](int r, V a, V u) {
      // Swapping the parts of both factors and conjugating their product gives its negative, so
      // adding it subtracts. For 1 + 2i and 3 + 4i, (4 + 3i)(2 + i) = 5 + 10i, whose conjugate 5 -
      // 10i is minus the true product -5 + 10i.
      if constexpr (Complex<T>)
        left[r] = left[r] + conj(mul(swap_parts(u), swap_parts(a)));
      else
        left[r] = fnma(a, u, left[r]);
    });
}

// What a solve takes and leaves beside the solution; null: nothing.
template <class T>
struct Results {
  // Null leaves the remainder undivided, as for a unit diagonal.
  const T* reciprocals = nullptr;
  // The sums are written, while the correction is read and then set to zero, so it acts once.
  T *sums = nullptr, *correction = nullptr;
};

// `within` has the entries whose columns lie in their own slice. Forwards all products leave b one
// after the other, backwards their sum does.
template <bool backward, class T, class Int>
[[gnu::flatten]] void solve_slices(const Run& run, SlicedPart<T, Int> part, const Int* applied,
                                   const Csr<T, Int>& within, const T* b, const T* x, T* y,
                                   const Results<T>& results) {
  // Finishes one row with the entries inside its own slice. These depend on rows solved a moment
  // ago, so rows go one by one here, while products with other slices are formed for whole
  // registers. The columns read x but solutions go to y, so both must lead to the same elements.
  const auto solve_row = [&](int64_t r, T start) __attribute__((always_inline)) {
    const Row<T, Int> row = within[r];
    const T sum = lane_sum<slice_row_order<T, Int>()>(
        row.count, start, [&]<class V>(int64_t i) __attribute__((always_inline)) {
          const V a = load<V>(row.value + i), u = spblas::gather<V>(x, row.column + i);
          return std::conditional_t<backward, Joining<V>, Leaving<V>>{backward ? a : u,
                                                                      backward ? u : a};
        });
    T left = backward ? b[r] - sum : sum;
    // Saved before the correction and the reciprocal: forwards this is b less the products,
    // backwards the sum of the products.
    if (results.sums) results.sums[r] = sum;
    if (results.correction) left = left - std::exchange(results.correction[r], T{});
    store_whole(y + r, results.reciprocals ? mul(left, results.reciprocals[r]) : left);
  };
  const int64_t count = run.count();
  // Backwards, first runs 0, -8, -16 for height 8. The pointers to b, y and the rows within must
  // therefore start at the last slice.
  for (int64_t s = 0, first = 0; s < count; ++s, first += backward ? -run.height : run.height) {
    if (s > 0) part = behind_first(part, run.height);
    // Forwards, applied tells how many columns of the slice count. Backwards all of its width
    // does, and applied is null.
    const int64_t width = backward ? first_width(part) : int64_t{applied[s]};
    const auto solve = [&]<class V, int n>(int64_t r, V(&sum)[n]) __attribute__((always_inline)) {
      constexpr int rows = n * lanes<V>;
      T start[rows];
      if constexpr (backward) {
        add_slice<Joining>(sum, width, run.height, part.value + r, part.column + r, x);
      } else {
        __builtin_memcpy(sum, b + first + r, sizeof sum);
        subtract_slice(sum, width, run.height, part.value + r, part.column + r, x);
      }
      // The registers are spilled so that each row can go on from its own lane.
      __builtin_memcpy(start, sum, sizeof sum);
      for (int i = 0; i < rows; ++i) {
        // Backwards the last row of a group comes first, since rows above it may need its
        // solution.
        const int lane = backward ? rows - 1 - i : i;
        solve_row(first + r + lane, start[lane]);
      }
    };
    // The slice that may be partly filled is the last one of the matrix, which is met last
    // forwards and first backwards.
    for_rows<T, backward>(run.rows(s == (backward ? 0 : count - 1)), solve);
  }
}

}  // namespace
}  // namespace qel::sparse

// The trailing arguments fill Results in the order of its members, and those left out stay null.
// Columns of the rows within count from zero.
#define SOLVE(name, backward, applied, p, w, T, Int, arguments, ...)                          \
  QEL_EXPORT void qel_sparse_##p##_sv_##name##_##w##_avx2 arguments {                         \
    const Int origin = 0;                                                                     \
    qel::sparse::solve_slices<backward, T, Int>(                                              \
        {height, slices, partial_rows}, {column, values, begin}, applied,                     \
        {row_values, row_column, row_begin, row_begin + 1, &origin}, b, x, y, {__VA_ARGS__}); \
  }
#define FORWARD(name, ...) SOLVE(fwd_##name, false, applied, __VA_ARGS__)
#define BACKWARD(name, ...) SOLVE(bwd_##name, true, nullptr, __VA_ARGS__)
// The forward and backward variants share one solver; their names differ by which of the optional
// arrays they take. What is called reduced here is stored through sums.
#define SOLVES(w, Int, p, T)                                                                       \
  FORWARD(ker_u, p, w, T, Int, (QEL_SPARSE_SV_FORWARD(T, Int)))                                    \
  FORWARD(ker_n, p, w, T, Int, (QEL_SPARSE_SV_FORWARD(T, Int), const T* reciprocals), reciprocals) \
  FORWARD(ker0, p, w, T, Int, (QEL_SPARSE_SV_FORWARD(T, Int), T * reduced, const T* reciprocals),  \
          reciprocals, reduced)                                                                    \
  FORWARD(ker1, p, w, T, Int,                                                                      \
          (QEL_SPARSE_SV_FORWARD(T, Int), T * reduced, T * correction, const T* reciprocals),      \
          reciprocals, reduced, correction)                                                        \
  BACKWARD(ker0_u, p, w, T, Int, (QEL_SPARSE_SV_BACKWARD(T, Int)))                                 \
  BACKWARD(ker0, p, w, T, Int, (QEL_SPARSE_SV_BACKWARD(T, Int), const T* reciprocals),             \
           reciprocals)                                                                            \
  BACKWARD(ker1, p, w, T, Int, (QEL_SPARSE_SV_BACKWARD(T, Int), T * sums, const T* reciprocals),   \
           reciprocals, sums)
QEL_SPARSE_SDCZ(SOLVES)
