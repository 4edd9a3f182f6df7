// Smoothers on the rows of a matrix: LU, over-relaxation, and the product that goes with it. Each
// row waits for the one before it.

#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/orders.hpp"
#include "sparse/shared/sides.hpp"
#include "sparse/widened.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
namespace {

// The order of a few products: complex ones go one by one, from the last entry on.
template <class T>
constexpr SumPlan few = Complex<T> ? SumPlan{{}, Rest::backwards} : fours;

// Rows of a few entries each that follow each other. Their columns are offsets.
template <class T>
struct PackedRows {
  // Both pointers move together and stand at the entries of the current row, so rows have to be
  // taken in sequence.
  const T* value;
  const int16_t* offset;
  // Returns the row at the current position and leaves the pointers behind it. std::exchange hands
  // out the old pointer while it stores the new one.
  Row<T, int16_t> next(int64_t count) {
    return {std::exchange(value, value + count), std::exchange(offset, offset + count), count};
  }
  // A negative count steps back, which the backward sweep of smooth_packed relies on.
  void move(int64_t entries) { value += entries, offset += entries; }
};

// ---- LU ----

template <class T, class Int>
[[gnu::flatten]] int32_t smooth(const Csr<T, Int>& a, int64_t n, const T* diagonal, const T* b,
                                T* x) {
  // Solves row i for x[i] in place: b[i] less the products beside the diagonal, divided by
  // diagonal[i], which comes from its own array and not from the row.
  const auto solve = [&](int64_t i, bool backward) {
    store_whole(x + i,
                quotient(subtract_sides(a[i], middle(a[i]), backward, x, b[i]), diagonal[i]));
  };
  // The downward sweep runs to its end before the upward one starts from its results. A row reads
  // what earlier rows of the same sweep have just written to x, so the rows can't be reordered or
  // shared out.
  for (int64_t i = 0; i < n; ++i) solve(i, false);
  for (int64_t i = n; --i >= 0;) solve(i, true);
  return 0;
}

// A row has near_counts[i] entries around its diagonal, and then far_counts[i] behind column n.
template <class T>
[[gnu::flatten]] int32_t smooth_packed(PackedRows<T> a, const uint8_t* near_counts,
                                       const uint8_t* far_counts, int64_t n, const T* diagonal,
                                       const T* b, T* x) {
  // Works on the row at which a stands and doesn't move it; the two loops below do that.
  const auto solve = [&](int64_t i, bool backward) {
    // Near offsets count from x + i and far ones from x + n. In row 5 of 10, a near offset of -2
    // means x[3] and a far offset of 2 means x[12]. The far entries follow the near ones directly
    // in memory.
    const Row<T, int16_t> near{a.value, a.offset, near_counts[i]},
        far{a.value + near.count, a.offset + near.count, far_counts[i]};
    // The far part comes off b[i] first, and the near part then starts from that remainder.
    // Swapping them would change the rounding.
    const T left = subtract<few<T>>(far, x + n, b[i]);
    store_whole(x + i,
                quotient(subtract_sides(near, middle(near), backward, x + i, left), diagonal[i]));
  };
  // Solve first, then step over the row. After the last row the pointers stand at the end of the
  // entries, which is where the loop below starts.
  for (int64_t i = 0; i < n; ++i) {
    solve(i, false);
    a.move(near_counts[i] + far_counts[i]);
  }
  for (int64_t i = n; --i >= 0;) {
    // Here the step comes before the solve, to get from the end of a row to its start. The small
    // unsigned counts become int before the minus, so 3 near and 2 far entries give -5.
    a.move(-near_counts[i] - far_counts[i]);
    solve(i, true);
  }
  return 0;
}

// ---- successive over-relaxation ----

template <class T>
void scale_start(int64_t n, T alpha, T* x) {
  // The sweeps start from alpha * x. A factor of one needs no pass over x.
  if (!is_one(alpha)) scale(n, 1, alpha, x, n);
}

// One forward sweep that corrects x[i] by omega times the remainder of its row over the diagonal.
// With b 6, diagonal 4, x 1, omega 1 and no other entries, the remainder is 2 and x becomes 1 + 2
// / 4 = 1.5.
template <class T, class Int>
[[gnu::flatten]] int32_t relax(const Csr<T, Int>& a, int64_t n, T alpha, T omega, bool unit,
                               const T* b, T* x) {
  scale_start(n, alpha, x);
  const Int base = *a.origin;
  for (int64_t i = 0; i < n; ++i) {
    const Row<T, Int> row = a[i];
    // With a unit diagonal its product is just x[i], so it is taken off here and stored diagonal
    // entries are skipped below. Otherwise the diagonal entry takes part like the others and is
    // also remembered as the divisor.
    T left = unit ? b[i] - x[i] : b[i], diagonal{};
    const auto take = [&](int64_t k) {
      const int64_t c = int64_t{row.column[k]} - base;
      if (c == i) {
        if (unit) return;
        diagonal = row.value[k];
      }
      left = add_product<true>(left, -row.value[k], x[c]);
    };
    // The second half of the row goes first, so five entries are taken in the order 2, 3, 4, 0, 1.
    // The order decides how the sum is rounded.
    for (int64_t k = row.count / 2; k < row.count; ++k) take(k);
    for (int64_t k = 0; k < row.count / 2; ++k) take(k);
    // The quotient does not wait for the row.
    store_whole(x + i, add_product<true>(x[i], left, unit ? omega : quotient(omega, diagonal)));
  }
  return 0;
}

// A product in single precision that leaves a sum in double precision.
template <class V>
struct Widened {
  V product;
};
// This overload subtracts, so a sum over Widened terms starts at the right side and goes down.
template <bool, class V>
V add_term(V sum, Widened<V> f) {
  return sum - f.product;
}
using sparse::subtract;
// Gives left less the products of the row with x. The products are still rounded to single
// precision; what gains from the wider type is the running sum.
template <SumPlan order, SinglePrecision T, class Int>
Wide<T> subtract(const Row<T, Int>& row, const T* x, Wide<T> left) {
  return lane_sum<order>(row.count, left, [&]<class V>(int64_t i) {
    using Elements = Pack<T, lanes<V>>;
    // Loads as many single elements as V has wide lanes, so that the converted products fill one V
    // exactly.
    return Widened<V>{converted<Wide<T>>(
        mul(load<Elements>(row.value + i), spblas::gather<Elements>(x, row.column + i)))};
  });
}

// The upper triangle of a symmetric matrix with ones on its diagonal, and the columns behind it, of
// which a row has counts[i] entries.
template <class T, class Int>
struct UpperRows {
  // Must not store the diagonal: its ones are built into the formulas of relax_upper and
  // multiply_upper and would count twice.
  Csr<T, Int> within;
  // Consumed row by row through next, so a loop has to visit the rows upwards from 0. UpperRows is
  // passed by value, which leaves the pointers of the caller alone.
  PackedRows<T> behind;
  const uint8_t* counts;
  int64_t n;
  bool wider;  // there are columns behind
};

// A forward sweep that needs just the upper triangle. Once x[i] is known, its products are taken
// off the later elements of b, which stands in for the entries left of the diagonal. So b is
// overwritten, and b[i] is complete when row i is reached.
template <class T, class Int>
[[gnu::flatten]] int32_t relax_upper(UpperRows<T, Int> a, T alpha, T omega, T* b, T* x) {
  constexpr SumPlan many = std::same_as<T, double> && sizeof(Int) == 8 ? eights<T> : few<T>;
  const int64_t n = a.n;
  scale_start(n, alpha, x);
  for (int64_t i = 0; i < n; ++i) {
    const Row<T, Int> row = a.within[i];
    // A zero alpha means a start from zero, so nothing right of the diagonal or behind column n is
    // subtracted. Earlier rows have already been taken off b[i].
    if (is_zero(alpha)) {
      x[i] = mul(omega, b[i]);
    } else {
      using Sum = Wide<T>;
      Sum left = converted<Sum>(b[i]);
      if (a.wider) left = subtract<few<T>>(a.behind.next(a.counts[i]), x + n, left);
      left = subtract<many>(row, x, left);
      // The branches compute (1 - omega) * x[i] + omega * left, with different rounding. For omega
      // 1.5, x 2 and left 4, the first gives 6 - 1 = 5 and the last 1.5 * (4 - 2) + 2 = 5.
      if constexpr (std::same_as<T, float>)
        x[i] = fma(double{omega}, left, double{(1 - omega) * x[i]});
      else if constexpr (Complex<T>)
        x[i] = converted<T>(converted<Sum>(mul(T{1} - omega, x[i])) +
                            mul(converted<Sum>(omega), left));
      else
        x[i] = fma(omega, left - x[i], x[i]);
    }
    // By symmetry the entry in column c of row i is also the one in column i of row c. With value
    // 2 in column 3 and x[i] = 5, b[3] drops by 10 before row 3 is solved.
    for (int64_t k = 0; k < row.count; ++k)
      b[row.column[k]] = add_product<true>(b[row.column[k]], -row.value[k], x[i]);
  }
  return 0;
}

// Uses each stored entry twice, for its own row and mirrored for the row of its column. With 2 at
// row 0, column 1, x = {1, 3}, alpha 1 and beta 0, y becomes {1 + 6, 2 + 3}.
template <class T, class Int>
[[gnu::flatten]] int32_t multiply_upper(UpperRows<T, Int> a, T alpha, const T* x, T beta, T* y) {
  const int64_t n = a.n;
  // All of y has to be scaled first, since row i already adds to elements of later rows.
  scale(n, 1, beta, y, n);
  for (int64_t i = 0; i < n; ++i) {
    const Row<T, Int> row = a.within[i];
    const T factor = mul(alpha, x[i]);
    // Starts with the one on the diagonal, which isn't stored.
    T sum = x[i];
    for (int64_t k = 0; k < row.count; ++k) {
      const int64_t c = row.column[k];
      sum = add_product<false>(sum, row.value[k], x[c]);
      y[c] = add_product<true>(y[c], row.value[k], factor);
    }
    // Columns behind n have no mirrored row here, so they add to the sum of this row alone.
    if (a.wider) sum = spblas::row_sum<few<T>, false>(a.behind.next(a.counts[i]), x + n, {}, sum);
    y[i] = add_product<true>(y[i], alpha, sum);
  }
  return 0;
}

}  // namespace
}  // namespace qel::sparse

// Where begin + 1 serves as the row ends, rows must follow each other without gaps, and their
// columns count from zero. The plain relaxation takes separate ends and a base instead. Columns
// behind the square part exist if m > n.
#define KERNELS(w, Int, p, T)                                                                     \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_lu_smoother_def_ker_##w##_avx2(                         \
      QEL_SPARSE_LU_ROWS(T, Int)) {                                                               \
    return smooth<T, Int>({values, columns, begin, begin + 1, &zero<Int>}, int64_t{last} - first, \
                          diagonal, b, x);                                                        \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_lu_smoother_opt_ker_##w##_avx2(                         \
      QEL_SPARSE_LU_PACKED(T, Int)) {                                                             \
    return smooth_packed<T>({values, offsets}, near_counts, far_counts, n, diagonal, b, x);       \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_seq_fw_sor_def_##w##_avx2(QEL_SPARSE_SOR(T, Int)) {     \
    return relax<T, Int>({values, columns, begin, end, &base}, n, alpha, omega, unit != 0, b, x); \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_seq_sym_u_full_fw_sor_##w##_avx2(                       \
      QEL_SPARSE_SOR_UPPER(T, Int)) {                                                             \
    return relax_upper<T, Int>(                                                                   \
        {{values, columns, begin, begin + 1, &zero<Int>}, {outer, offsets}, counts, n, m > n},    \
        alpha, omega, b, x);                                                                      \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_seq_nt_sym_full_u_mv_##w##_avx2(                        \
      QEL_SPARSE_MV_UPPER(T, Int)) {                                                              \
    return multiply_upper<T, Int>(                                                                \
        {{values, columns, begin, begin + 1, &zero<Int>}, {outer, offsets}, counts, n, m > n},    \
        alpha, x, beta, y);                                                                       \
  }
QEL_SPARSE_SDCZ(KERNELS)
