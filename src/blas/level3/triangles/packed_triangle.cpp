/*
 * Multiplies B in place by a real triangle in packed storage, and copies rectangles of such a
 * triangle into full storage. The product scales B by alpha first and then treats its columns one
 * by one, with a loop for each combination of triangle and transposition. Each loop runs in the
 * direction in which the elements of the column are read before they are overwritten. A right-hand
 * triangle or a zero alpha is passed on to the unpacked routine. The pointer of a packed column is
 * indexed by the row in the full matrix, on which both parts rely.
 */
#include "blas/level3/triangles/packed_triangle.hpp"

#include <algorithm>

#include "base/export.hpp"
#include "blas/level3/unpacked/rows.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"

namespace qel {
namespace {

// Multiplies single columns of B by a triangle on the left. Columns go in groups of four, for which
// the rows are taken in pairs; the columns that are left over round their products apart.
enum class Place { first_of_group, in_group, left_over };

template <class T>
struct PackedLeft {
  PackedTriangle<const T> a;
  Diag diag;

  T times_diagonal(int64_t i, T x) const { return diag == Diag::unit ? x : a(i).at[i] * x; }

  // Row k of the result needs x[k] and what follows it, so k ascends: each step adds its columns
  // to the finished rows above, then replaces its own elements.
  void upper(T* x, Place place) const {
    int64_t k = 0;
    for (; place != Place::left_over && k + 2 <= a.n; k += 2) {
      const T *const p = a(k).at, *const q = a(k + 1).at;
      const T first = x[k], second = x[k + 1];
      update(k, first, p, x, k);
      update(k, second, q, x, k);
      x[k] = diag == Diag::unit ? fma(q[k], second, first) : fma(p[k], first, q[k] * second);
      x[k + 1] = times_diagonal(k + 1, second);
    }
    // Takes the last column of an odd order, or all columns if this column of B is left over.
    for (; k < a.n; ++k) {
      update(k, x[k], a(k).at, x, k);
      x[k] = times_diagonal(k, x[k]);
    }
  }

  // The mirror of upper: rows depend on those above them, so the pairs are taken from the end
  // upwards.
  void lower(T* x, Place place) const {
    int64_t end = a.n;
    for (; place != Place::left_over && end >= 2; end -= 2) {
      const T *const p = a(end - 2).at, *const q = a(end - 1).at;
      const T first = x[end - 2], second = x[end - 1];
      each_row<T>(end, a.n, [&]<class V>(int64_t i) {
        const V product = load<V>(p + i) * splat<V>(first), factor = splat<V>(second);
        const V old = load<V>(x + i), other = load<V>(q + i);
        // Both forms have the same exact value but round differently: the first adds a product to
        // the old element at once, the second sums both products before it.
        store(x + i, place == Place::first_of_group ? fma(other, factor, old + product)
                                                    : fma(other, factor, product) + old);
      });
      // This is the element below the diagonal in the first column of the pair, which the loop
      // from row `end` on leaves out.
      const T product = p[end - 1] * first;
      x[end - 1] = diag == Diag::unit ? product + second : fma(q[end - 1], second, product);
      x[end - 2] = times_diagonal(end - 2, first);
    }
    for (; end > 0; --end) {
      const T factor = x[end - 1];
      update(a.n - end, factor, a(end - 1).at + end, x + end, a.n - end);
      x[end - 1] = times_diagonal(end - 1, factor);
    }
  }

  // Row i needs x[0] to x[i], so the rows are taken from the last up. With n = 5 the pairs end at
  // i = 4 and i = 2, and row 0 remains; with n = 4 nothing does.
  void upper_transposed(T* x, Place place) const {
    int64_t i = a.n - 1;
    for (; i > 0; i -= 2) {
      const T *const p = a(i - 1).at, *const q = a(i).at;
      // Both sums must be complete before the next statements, since `second` reads the old x[i -
      // 1].
      const T first = add_dot(i - 1, T{}, p, x, place),
              second = fma(x[i - 1], q[i - 1], add_dot(i - 1, T{}, q, x, place));
      x[i - 1] = times_diagonal(i - 1, x[i - 1]) + first;
      x[i] = times_diagonal(i, x[i]) + second;
    }
    if (i == 0) x[0] = times_diagonal(0, x[0]);
  }

  void lower_transposed(T* x, Place place) const {
    int64_t i = 0;
    for (; i + 2 <= a.n; i += 2) {
      const T *const p = a(i).at, *const q = a(i + 1).at;
      const int64_t known = i + 2, count = a.n - known;
      // `first` takes the old x[i + 1], which is replaced only below. The dot products then read
      // rows from i + 2 on, still unchanged.
      const T first = fma(p[i + 1], x[i + 1], times_diagonal(i, x[i])),
              second = times_diagonal(i + 1, x[i + 1]);
      x[i] = add_dot(count, first, p + known, x + known, place);
      x[i + 1] = add_dot(count, second, q + known, x + known, place);
    }
    if (i < a.n) x[i] = times_diagonal(i, x[i]);
  }

  // Whole vectors of terms are summed by themselves, then added to the start; the rest follows.
  static T add_dot(int64_t n, T start, const T* column, const T* x, Place place) {
    return place == Place::left_over ? add_dot<separate>(n, start, column, x)
                                     : add_dot<fused>(n, start, column, x);
  }
  template <uint32_t fusing>
  static T add_dot(int64_t n, T start, const T* column, const T* x) {
    constexpr int lanes = Vec<T>::lanes;
    const auto terms = [=]<class V>(int64_t i) {
      return Factors<V>{load<V>(column + i), load<V>(x + i)};
    };
    // With 4 lanes and n = 11, eight terms are summed as vectors and the last three are added
    // singly.
    const int64_t whole = n / lanes * lanes;
    if (whole > 0)
      start = start + lane_sum<plan({.lanes = lanes, .fused = fusing})>(whole, T{}, terms);
    for (int64_t i = whole; i < n; ++i) start = add_product<fusing != 0>(start, column[i], x[i]);
    return start;
  }
};

}  // namespace

template <class T>
void trmm_unbuffered(const PackedCall<T>& x) {
  const auto [side, op, diag, m, n, alpha, a, b, ldb] = x;
  if (m < 1 || n < 1) return;
  if (side == Side::right || is_zero(alpha)) return trmm_unpacked(x);
  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  const PackedLeft<T> left{a, diag};
  const bool upper = a.uplo == Uplo::upper;
  for (int64_t j = 0; j < n; ++j) {
    // For n = 10, columns 0 and 4 begin a group, and 8 and 9 are left over.
    const Place place = j >= n / 4 * 4 ? Place::left_over
                        : j % 4 == 0   ? Place::first_of_group
                                       : Place::in_group;
    T* const column = b + j * ldb;
    if (is_transposed(op))
      upper ? left.upper_transposed(column, place) : left.lower_transposed(column, place);
    else
      upper ? left.upper(column, place) : left.lower(column, place);
  }
}

template <class T>
void unpack_block(PackedTriangle<const T> a, Diag diag, int64_t row, int64_t rows, int64_t column,
                  int64_t columns, T* block, int64_t ld) {
  for (int64_t j = 0; j < columns; ++j, block += ld) {
    const Column<const T> source = a(column + j);
    // Stored rows are clamped to the block. If rows 0 to 5 are stored and the block has rows 4 to
    // 7, begin is 0 and end is 2: two elements are copied and two zeros follow. A column stored
    // wholly outside becomes all zeros.
    const int64_t begin = std::clamp<int64_t>(source.begin - row, 0, rows),
                  end = std::clamp<int64_t>(source.end - row, 0, rows), diagonal = column + j - row;
    std::fill(block, block + begin, T{});
    std::copy(source.at + row + begin, source.at + row + end, block + begin);
    std::fill(block + end, block + rows, T{});
    // Written last, over whatever was copied from the stored diagonal, which has no say in a unit
    // triangle.
    if (diag == Diag::unit && 0 <= diagonal && diagonal < rows) block[diagonal] = T{1};
  }
}

#define INSTANTIATE(p, T)                                                                       \
  template void trmm_unbuffered(const PackedCall<T>&);                                          \
  template void unpack_block(PackedTriangle<const T>, Diag, int64_t, int64_t, int64_t, int64_t, \
                             T*, int64_t);
QEL_FOR_SD(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
