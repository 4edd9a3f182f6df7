// Products with matrices in slices.

#include "kernel_api/sparse_mv.hpp"
#include "sparse/products/slices.hpp"
#include "sparse/widened.hpp"

namespace qel::sparse {
namespace {

// The slices of one call. `fixed` is their height, or 0 where only `height` knows it.
template <int fixed, class T, class Int>
struct Slices {
  int64_t height, count, last_rows;  // the last one is full when it has 0 rows
  const T* value;
  const Int *column, *begin, *end;
};

// y := alpha * A * x + beta * y. take(row, row of the slice, y) gets the new elements, in registers
// or single ones, and end_slice(first row, rows) follows.
template <int fixed, class T, class Int, class Take, class End>
void multiply(Slices<fixed, T, Int> a, T alpha, T beta, const T* x, T* y, const Take& take,
              const End& end_slice) {
  constexpr int full = 32 / sizeof(T), L = fixed ? std::min(fixed, full) : full;
  constexpr int registers = fixed ? fixed / L : 1;
  const int64_t height = fixed ? fixed : a.height;
  const bool overwrite = is_zero(beta);
  for (int64_t s = 0, first = 0; s < a.count; ++s, first += height) {
    const int64_t stored = std::max<int64_t>(int64_t{a.end[s]} - a.begin[s], 0);
    const int64_t rows =
        s == a.count - 1 && a.last_rows > 0 ? std::min(a.last_rows, height) : height;
    const auto some_rows = [&]<class V, int n>(int64_t r, V(&&sum)[n]) {
      add_slice(sum, stored / height, height, a.value + r, a.column + r, x);
#pragma GCC unroll 8
      for (int k = 0; k < n; ++k, r += lanes<V>) {
        T* const to = y + first + r;
        const V factor = splat<V>(alpha);
        const V result =
            overwrite ? scaled(sum[k], factor)
                      : spblas::combined<fixed == 0>(sum[k], factor, splat<V>(beta), load<V>(to));
        store(to, result);
        take(first + r, r, result);
      }
    };
    int64_t r = 0;
    for (; r + L * registers <= rows; r += L * registers) some_rows(r, (Pack<T, L>[registers]){});
    for (; r < rows; ++r) some_rows(r, (T[1]){});
    end_slice(first, rows);
    a.value += stored, a.column += stored;
  }
}

constexpr auto nothing = [](auto...) {};

// The same, with the sum of own * y over the rows. Slices of any height add to it one after the
// other; those of 4 and 8 rows have a sum for each of their rows until the end.
template <int fixed, class T, class Int>
T multiply_dot(const Slices<fixed, T, Int>& a, T alpha, T beta, const T* x, T* y, const T* own) {
  constexpr int full = 32 / sizeof(T);
  if constexpr (fixed == 0) {
    constexpr int terms = SinglePrecision<T> ? 8 : 4;
    constexpr SumPlan order = plan({.accumulators = terms / full, .lanes = full, .apart = true});
    T dot{};
    multiply(a, alpha, beta, x, y, nothing, [&](int64_t first, int64_t rows) {
      dot = lane_sum<order>(rows, dot, [=]<class V>(int64_t i) {
        return Factors<V>{load<V>(own + first + i), load<V>(y + first + i)};
      });
    });
    return dot;
  } else {
    constexpr int L = std::min(fixed, full);
    constexpr SumPlan order = plan(
        {.accumulators = fixed / L, .lanes = L, .near = std::same_as<T, float>, .halves = true});
    T dot[fixed] = {};
    multiply(
        a, alpha, beta, x, y,
        [&]<class V>(int64_t row, int64_t r, V result) {
          store(dot + r, add_product<true>(load<V>(dot + r), load<V>(own + row), result));
        },
        nothing);
    return lane_sum<order>(fixed, T{},
                           [&]<class V>(int64_t i) { return Plain<V>{load<V>(dot + i)}; });
  }
}

}  // namespace
}  // namespace qel::sparse

// What follows the height comes first among the arguments.
#define PRODUCTS(fixed, height, name, p, T, Int, ...)                                           \
  QEL_EXPORT void qel_sparse_##p##_xESB_SpMV_##name##_avx2(                                     \
      __VA_ARGS__ QEL_SPARSE_MV_SLICES(T, Int)) {                                               \
    const qel::sparse::Slices<fixed, T, Int> a{height, int64_t{end} - first, last_rows, values, \
                                               column, slice_begin,          slice_end};        \
    qel::sparse::multiply(a, alpha, beta, x, y, qel::sparse::nothing, qel::sparse::nothing);    \
  }                                                                                             \
  QEL_EXPORT void qel_sparse_##p##_ESB_SpDOTMV_##name##_avx2(                                   \
      __VA_ARGS__ QEL_SPARSE_DOTMV_SLICES(T, Int)) {                                            \
    const qel::sparse::Slices<fixed, T, Int> a{height, int64_t{end} - first, last_rows, values, \
                                               column, slice_begin,          slice_end};        \
    *dot = qel::sparse::multiply_dot(a, alpha, beta, x, y, x + int64_t{first} * height);        \
  }
#define SLICES(w, Int, p, T)       \
  PRODUCTS(4, 4, 4_##w, p, T, Int) \
  PRODUCTS(8, 8, 8_##w, p, T, Int) \
  PRODUCTS(0, height, w, p, T, Int, Int height, )
QEL_SPARSE_SDCZ(SLICES)
