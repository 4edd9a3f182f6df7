// Products with matrices stored by diagonals, in blocks of eight rows, and with block diagonal
// ones.

#include "kernel_api/sparse_mv.hpp"
#include "sparse/widened.hpp"
#include "spblas/walks.hpp"

namespace qel::sparse {
namespace {

using namespace spblas;

// Eight values a diagonal and block, with the column of the first.
template <class T, class Int>
void multiply_diagonals(int64_t blocks, int64_t last_rows, int64_t columns, const Int* ptr,
                        const Int* start, const T* value, T alpha, T beta, const T* x, T* y) {
  using V = Vec<T>;
  // The eight rows take one register of floats, two of doubles or four of complex doubles.
  constexpr int height = 8, L = V::lanes, regs = height / L;
  const V factor = splat<V>(alpha), old = splat<V>(beta);
  const bool overwrite = is_zero(beta);
  // `blocks` counts full blocks only. Rows left over make one more, whose diagonals are still
  // stored with eight values each.
  for (int64_t b = 0; b < blocks + (last_rows > 0); ++b, y += height) {
    const int64_t rows = b < blocks ? height : last_rows;
    V sum[regs];
    const auto for_registers = [&](const auto& work) __attribute__((always_inline)) {
      EACH(k, regs) work(sum[k], k * L);
    };
    for_registers([](V& s, int) { s = V{}; });
    // `start` and `value` run on through all blocks and are not indexed by i. Only differences in
    // `ptr` matter, so its base has no effect, but the diagonals must be stored in the order of
    // their blocks.
    for (int64_t i = ptr[b]; i < ptr[b + 1]; ++i, ++start, value += height) {
      // The rows whose element lies inside the matrix. With *start = -3 the first is row 3, which
      // meets x[0]; with *start = 6 and 10 columns `to` is 4, and row 3 meets x[9]. Where `from`
      // reaches `to`, the diagonal adds nothing.
      const int64_t from = std::max<int64_t>(-int64_t{*start}, 0),
                    to = std::min<int64_t>(columns - *start, rows);
      if (from == 0 && to == height) {
        for_registers([&](V& s, int r) {
          s = add_product<true>(s, load<V>(x + *start + r), load<V>(value + r));
        });
      } else {
        // Whole loads would read x beyond its ends here, so the sums pass through memory and only
        // the rows from `from` to `to` change.
        T part[height];
        for_registers([&](V& s, int r) { store(part + r, s); });
        for (int64_t r = from; r < to; ++r)
          part[r] = add_product<true>(part[r], x[*start + r], value[r]);
        for_registers([&](V& s, int r) { s = load<V>(part + r); });
      }
    }
    // With three rows left, doubles use a count of 3 in the first register and return at -1 in the
    // second. When beta is 0 the old y is not loaded, so a NaN in it does not reach the result.
    for_registers([&](V& s, int r) {
      const int64_t count = rows - r;
      if (count <= 0) return;
      store_partial(y + r,
                    overwrite ? scaled(s, factor)
                              : combined<true>(s, factor, old, load_count<V>(y + r, count)),
                    count);
    });
  }
}

// y += r - D * x for dense blocks on the diagonal, by rows
template <class T>
void subtract_block_diagonal(int64_t first, int64_t end, int64_t size, const T* block, const T* x,
                             const T* r, T* y) {
  constexpr int terms = SinglePrecision<T> ? 8 : 4, lanes = std::min<int>(terms, 32 / sizeof(T));
  constexpr SumPlan order = plan({.accumulators = terms / lanes, .lanes = lanes, .apart = true});
  // Real blocks of four rows are multiplied before they are taken away.
  constexpr SumPlan of_four =
      std::same_as<T, double> ? plan({.lanes = 4, .near = true}) : SumPlan{{}, Rest::fused};
  // i counts single rows over all blocks, each of size * size values. For size 3, row 7 begins at
  // block + 21 and meets x from element 6 on.
  for (int64_t i = first * size; i < end * size; ++i) {
    const T *row = block + i * size, *part = x + i / size * size;
    const auto products = [&](auto negative) {
      return [=]<class V>(int64_t j) {
        const V value = load<V>(row + j);
        return Factors<V>{negative ? -value : value, load<V>(part + j)};
      };
    };
    // The two cases round differently: here y and r are added first and a finished sum is taken
    // away, while below r[i] is part of the sum of negated products and y joins last.
    if (!Complex<T> && size == 4)
      y[i] = (y[i] + r[i]) - lane_sum<of_four>(4, T{}, products(Constant<false>{}));
    else
      y[i] = y[i] + lane_sum<order>(size, r[i], products(Constant<true>{}));
  }
}

}  // namespace
}  // namespace qel::sparse

// A block size of 0 or less leaves y as it is and still returns 0.
#define PRODUCTS(w, Int, p, T)                                                                   \
  QEL_EXPORT void qel_sparse_##p##_dia_mv_ker_##w##_avx2(QEL_SPARSE_MV_DIAGONALS(T, Int)) {      \
    qel::sparse::multiply_diagonals(blocks, last_rows, columns, ptr, start, values, alpha, beta, \
                                    x, y);                                                       \
  }                                                                                              \
  QEL_EXPORT int32_t qel_sparse_##p##_block_diag_mv_ker_##w##_avx2(                              \
      QEL_SPARSE_MV_BLOCK_DIAGONAL(T, Int)) {                                                    \
    if (size > 0) qel::sparse::subtract_block_diagonal(first, end, size, blocks, x, r, y);       \
    return 0;                                                                                    \
  }
QEL_SPARSE_SDCZ(PRODUCTS)
