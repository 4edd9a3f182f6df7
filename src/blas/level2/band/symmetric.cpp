// y := alpha * A * x + beta * y for a symmetric or Hermitian band matrix. band_mv() states the
// orders of additions for add_symmetric_block(); long and narrow real columns go in larger groups.

#include "blas/level2/band/beta.hpp"
#include "blas/level2/band/narrow.hpp"
#include "blas/level2/band/rows.hpp"
#include "blas/level2/symmetric_block.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// Adds the product of a symmetric or Hermitian band matrix and a vector to y, using each stored
// element beside the diagonal twice: down its own column into y, and in a dot product that goes to
// the column's own row. Constexpr functions choose the plans by which add_symmetric_block() sums
// one or two columns. band_mv() first applies beta, then moves one index j from left to right
// through several stages, each of which starts where the last one stopped. Adjacent real vectors
// get extra stages for narrow and for wide bands, and single columns finish what is left.
template <class T>
constexpr SymmetricOrder one_column(Uplo uplo, bool adjacent) {
  constexpr int width = Vec<T>::lanes;
  constexpr bool single = std::same_as<Real<T>, float>;
  // Strided complex columns match neither branch below and keep the default sums of
  // SymmetricOrder.
  SymmetricOrder order{.uplo = uplo, .columns = 1, .rows = single && Complex<T> ? "+a" : "+0"};
  if (!Complex<T>)
    order.sums = adjacent
                     ? fused_sum<T>
                     : plan({.accumulators = 2, .lanes = 1, .fused = single ? separate : fused},
                            Rest::fused);
  else if (adjacent)
    order.sums = plan({.lanes = width, .step = 2 * width});
  order.before = {uplo == Uplo::upper ? "" : "+D"};
  order.after = {uplo == Uplo::upper ? "+DC" : "+C"};
  order.alpha_leads_x = order.alpha_leads_sum = single;
  return order;
}

// Columns j >= k of an upper band beside strided vectors.
constexpr SymmetricOrder led_by_matrix(SymmetricOrder order) {
  // The parameter is a copy, so the plan passed in still serves the columns before k.
  order.leads = matrix_leads;
  return order;
}

// Adjacent real columns go in pairs. The element that links the two reaches both rows of y through
// the sums, but only the first one where an upper band starts at row 0.
template <class T>
constexpr SymmetricOrder two_columns(Uplo uplo, bool at_row_0 = false) {
  constexpr int width = Vec<T>::lanes;
  SymmetricOrder order{
      .uplo = uplo, .columns = 2, .sums = plan({.lanes = width, .fused = fused}), .rows = "+01"};
  // Two columns that both start at row 0 share all rows above the pair. Farther right the second
  // one starts a row lower, and the first has one row to itself.
  order.seeds = {"1", at_row_0 ? "" : "0"};
  if (uplo == Uplo::lower) order.before = {"+D", "+D"};
  order.after = uplo == Uplo::lower ? Block{"+C", "+C"} : Block{"+DC", at_row_0 ? "+0DC" : "+DC"};
  return order;
}

// Two such pairs between the edges of a wide band, so that y is read and written half as often.
template <Uplo uplo, class T>
void add_two_pairs(const BandTriangle<const T>& a, int64_t j, T alpha, const T* x, T* y,
                   Prefetcher& prefetcher) {
  constexpr bool upper = uplo == Uplo::upper;
  Column<const T> column[4];  // without the rows of the pair itself
  T t[4], sum[4];
  EACH(c, 4) {
    const int64_t pair = j + c / 2 * 2;
    // Stepping by ld - 1 makes at[i] the element in matrix row i. In a lower band with ld = 50,
    // row 5 of column 3 is at 3 * 49 + 5 = 152, which is 3 * 50 + 2.
    column[c].at = a.a + (j + c) * (a.ld - 1) + (upper ? a.k : 0);
    // Nothing is clipped to the matrix here, so an upper group needs j >= k and a lower one j + 4
    // <= n - k. With k = 40 and j = 100, the upper columns begin at rows 60 to 63 and end before
    // 100, 100, 102 and 102.
    column[c].begin = upper ? j + c - a.k : pair + 2;
    column[c].end = upper ? pair : j + c + a.k + 1;
    t[c] = x[j + c] * alpha;
  }
  prefetcher.fetch(&column[0].at[column[0].begin], &column[1].at[column[1].end]);
#pragma GCC unroll 2
  for (int c = 0; c < 4; c += 2) {
    const auto &left = column[c], &right = column[c + 1];
    const T link = upper ? right.at[j + c] : left.at[j + c + 1];
    sum[c] = link * x[j + c + 1], sum[c + 1] = link * x[j + c];
    // Two columns of a pair have k - 1 rows in common outside the pair, and one column has a row
    // more. With k = 40 and j = 100, only column 100 of an upper band reaches row 60, and only
    // column 101 of a lower band reaches row 141.
    if (upper)
      sum[c] = fma(left.at[left.begin], x[left.begin], sum[c]);
    else
      sum[c + 1] = fma(right.at[left.end], x[left.end], sum[c + 1]);
  }
  // First common row of the second pair; that of the first pair is two less, so one counter i
  // serves all four sums.
  const int64_t last = column[3].begin;
  lane_sums<two_columns<T>(uplo).sums>(a.k - 1, sum, [&]<class V>(int64_t i, int c) {
    return factors<vector_leads, false, V>(column[c].at, x, (c < 2 ? last - 2 : last) + i);
  });
  const auto close = [&] {
    EACH(c, 4) y[j + c] = fma(sum[c], alpha, fma(column[c].at[j + c], t[c], y[j + c]));
  };
  // Columns j + 2 and j + 3 of an upper band also write to rows j and j + 1, and the first two
  // columns of a lower band write to rows j + 2 and j + 3. Closing before or after them keeps the
  // additions to these rows in the order of the columns, as when pairs go one by one; another
  // order could round differently.
  if (upper) close();
  prefetcher.fetch(&column[2].at[column[2].begin], &column[3].at[column[3].end]);
  add_band_columns(column, t, y);
  if (!upper) close();
}

// Columns j to end in such groups; returns the first one that is left.
template <Uplo uplo, class T>
[[gnu::noinline, gnu::flatten]] int64_t add_fours(const BandTriangle<const T>& a, int64_t j,
                                                  int64_t end, T alpha, const T* x, T* y) {
  // Handing j back unchanged leaves all columns to the pairs that follow.
  if (!in_fours<T>(a.k + 1, a.ld)) return j;
  Prefetcher prefetcher(a.n * a.ld * sizeof(T));
  for (; end - j >= 4; j += 4) add_two_pairs<uplo>(a, j, alpha, x, y, prefetcher);
  return j;
}

// The sums of whole columns begin to end, which go in pairs.
template <Uplo uplo, std::floating_point T>
[[gnu::noinline, gnu::flatten]] void narrow_sums(const BandTriangle<const T>& a, int64_t begin,
                                                 int64_t end, const T* x, T* sums) {
  constexpr bool upper = uplo == Uplo::upper;
  constexpr int width = Vec<T>::lanes;
  const int64_t k = a.k, next = a.ld - 1, ahead = fetch_distance<T>(a.n, a.ld);
  // Whole registers are stored, so end - begin must be a multiple of the width. The sums contain
  // neither the diagonal nor alpha; close() in add_narrow() brings in both.
  for (int64_t j = begin; j < end; j += width) {
    const T* const at = a.a + (upper ? k : 0) + j * next;
    fetch_along(a.a + j * a.ld, a.a + (j + width) * a.ld, ahead);
    T sum[width];
#pragma GCC unroll 4
    for (int c = 0; c < width; c += 2) {
      const T *const left = at + c * next, *const right = left + next;
      const int64_t i = j + c;
      const T link = upper ? right[i] : left[i + 1];
      sum[c] = link * x[i + 1], sum[c + 1] = link * x[i];
      if (upper)
        sum[c] = fma(left[i - k], x[i - k], sum[c]);
      else
        sum[c + 1] = fma(right[i + 1 + k], x[i + 1 + k], sum[c + 1]);
    }
    const int64_t first = upper ? j - k + 1 : j + 2;  // row that the left pair shares
    constexpr SumPlan order = two_columns<T>(uplo).sums;
    store(sums + j - begin,
          sums_across<order, order, RowShift::paired>(k - 1, sum, at + first, next, x + first));
  }
}

// Most whole columns of a narrow band; returns the first one that is left. An upper triangle begins
// with column k.
template <Uplo uplo, std::floating_point T>
[[gnu::noinline, gnu::flatten]] int64_t add_narrow(const BandTriangle<const T>& a, T alpha,
                                                   const T* x, T* y) {
  using V = Vec<T>;
  constexpr bool upper = uplo == Uplo::upper;
  // With n = 100, k = 5 and eight lanes, 95 / 8 * 8 = 88 columns are taken: 5 to 92 of an upper
  // band, 0 to 87 of a lower one.
  const int64_t k = a.k, first = upper ? k : 0, end = first + (a.n - k) / V::lanes * V::lanes;
  const auto add_corner = [&](int64_t begin, int64_t end, int64_t rows_begin, int64_t rows_end) {
    for (int64_t j = begin; j < end; ++j) {
      const T t = x[j] * alpha;
      in_few_rows(std::max(rows_begin, j - k), std::min(rows_end, j + k + 1),
                  [&](int64_t i) { y[i] = fma(a(j).at[i], t, y[i]); });
    }
  };
  // The blocks write only rows first to end. Columns k to 2k - 1 of an upper band also reach rows
  // above k, which are served here.
  if (upper) add_corner(k, std::min(2 * k, end), 0, k);
  const NarrowBand<T> band =
      upper ? NarrowBand<T>{a.a + k, a.ld, -1, k - 1} : NarrowBand<T>{a.a, a.ld, k, k - 1};
  // first is also the place of the diagonal within a stored column: k in an upper band, 0 in a
  // lower one.
  const Strided<const T> diagonal{a.a + first, a.ld};
  band.in_blocks(first, end, [&](int64_t top, int64_t bottom) {
    T sums[NarrowBand<T>::block];
    narrow_sums<uplo>(a, top, bottom, x, sums);
    const auto close = [&]<class V>(int64_t i, V row) {
      const V own = rows<V>(diagonal, i), t = load<V>(x + i) * splat<V>(alpha);
      return fma(load<V>(sums + i - top), splat<V>(alpha), fma(own, t, row));
    };
    // The sums already hold the link's product for both rows of a pair, so the multiplication has
    // to leave it out or it would count twice.
    band.template multiply<upper ? Taking::without_right_link : Taking::without_left_link>(
        top, bottom, end, alpha, x, y,
        [&]<class V>(int64_t i) { return upper ? close(i, load<V>(y + i)) : load<V>(y + i); },
        [&]<class V>(int64_t i, V row) { return upper ? row : close(i, row); });
  });
  // Likewise the last k whole columns of a lower band reach up to k rows below the blocks.
  if (!upper) add_corner(std::max<int64_t>(0, end - k), end, end, end + k);
  return end;
}

template <class T>
void band_mv(const BandTriangle<const T>& a, T alpha, const T* x, int64_t incx, T beta, T* y,
             int64_t incy) {
  // Nothing would change, so neither the matrix nor the vectors are touched.
  if (is_zero(alpha) && is_one(beta)) return;
  const int64_t n = a.n, k = std::min(a.k, n);
  with_vectors(n, x, incx, n, y, incy, [&](auto x, auto y) {
    constexpr bool adjacent = std::is_pointer_v<decltype(y)>;
    apply_band_beta(n, beta, y);
    if (is_zero(alpha)) return;
    // The sums lie as the columns do, so that the limits of other narrow bands are too wide here.
    const bool narrow =
        k >= 3 && k * sizeof(T) <= 96 && n >= 4 * k + 32 && is_narrow<T>(n, a.ld, k + 1);
    // Shared by all stages. Each stops when too few columns remain for its group, so larger groups
    // must come before smaller ones.
    int64_t j = 0;
    const auto add = [&](auto columns, int64_t end) {
      constexpr SymmetricOrder order = columns;
      for (; end - j >= order.columns; j += order.columns)
        add_symmetric_block<order>(a, j, alpha, x, y);
    };
    if (a.uplo == Uplo::upper) {
      constexpr SymmetricOrder one = one_column<T>(Uplo::upper, adjacent);
      if constexpr (adjacent && !Complex<T>) {
        // Columns before k are cut off by row 0. With k = 5, pairs take 0 to 3 and the next line
        // takes column 4, so that j is k when add_narrow() starts there.
        add(Constant<two_columns<T>(Uplo::upper, true)>{}, k);
        add(Constant<one>{}, k);
        if (narrow) j = add_narrow<Uplo::upper>(a, alpha, x, y);
        j = add_fours<Uplo::upper>(a, j, n, alpha, x, y);
        // With k = 0 there is no element to link a pair, and single columns do all the work.
        if (k > 0) add(Constant<two_columns<T>(Uplo::upper)>{}, n);
      }
      if constexpr (!adjacent && std::same_as<T, ComplexFloat>) {
        add(Constant<one>{}, k);
        add(Constant<led_by_matrix(one)>{}, n);
      }
      add(Constant<one>{}, n);
    } else {
      if constexpr (adjacent && !Complex<T>) {
        if (narrow) j = add_narrow<Uplo::lower>(a, alpha, x, y);
        j = add_fours<Uplo::lower>(a, j, n - k, alpha, x, y);
        // Only columns before n - k have all their k elements below the diagonal. With n = 100 and
        // k = 5, if the narrow stage stopped at 88, pairs take 88 to 93 and single columns 94 to
        // 99.
        if (k > 0) add(Constant<two_columns<T>(Uplo::lower)>{}, n - k);
      }
      add(Constant<one_column<T>(Uplo::lower, adjacent)>{}, n);
    }
  });
}

}  // namespace
}  // namespace qel

// Arguments arrive by pointer, and for n <= 0 the function returns before it reads any of the
// others.
#define BAND_MV(name, T)                                                                           \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const int64_t* n, const int64_t* k,       \
                                       const T* alpha, const T* a, const int64_t* lda, const T* x, \
                                       const int64_t* incx, const T* beta, T* y,                   \
                                       const int64_t* incy) {                                      \
    using namespace qel;                                                                           \
    if (*n > 0)                                                                                    \
      band_mv(BandTriangle<const T>{a, *n, *k, *lda, decode_uplo(*uplo)}, *alpha, x, *incx, *beta, \
              y, *incy);                                                                           \
  }
BAND_MV(ssbmv, float)
BAND_MV(dsbmv, double)
BAND_MV(chbmv, ComplexFloat)
BAND_MV(zhbmv, ComplexDouble)
