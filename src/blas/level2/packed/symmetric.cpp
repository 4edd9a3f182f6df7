// y := alpha * A * x + beta * y for a symmetric or Hermitian matrix in packed storage.

#include "blas/level2/band/beta.hpp"
#include "blas/level2/symmetric_block.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// Blocks of columns from the first on, then the columns left over, one at a time.
struct Schedule {
  // packed_mv() runs through blocks while enough columns are left and then through last. If both
  // have one column, the second loop finds nothing to do.
  SymmetricOrder blocks, last;
};

// The schedules for strided and for adjacent vectors, each for the upper and the lower triangle.
template <class T>
struct Packed {
  static constexpr int width = Vec<T>::lanes;
  static constexpr bool single = std::same_as<T, float>;
  // The pair plan is also what add_two_pairs() sums by, so a change here reaches the large
  // triangles too.
  static constexpr SumPlan strided = plan(
                               {.accumulators = 2, .lanes = 1, .fused = single ? separate : fused},
                               Rest::fused),
                           pair = plan({.lanes = width, .fused = fused}), alone = fused_sum<T>;

  static constexpr SymmetricOrder strided_upper{
      .uplo = Uplo::upper, .columns = 1, .sums = strided, .rows = "+0", .after = {"+DC"}};
  static constexpr SymmetricOrder strided_lower{.uplo = Uplo::lower,
                                                .columns = 1,
                                                .sums = strided,
                                                .rows = "+0",
                                                .before = {"+D"},
                                                .after = {"+C"}};
  // The first index is 1 for adjacent vectors, the second 1 for the lower triangle. Lower pairs
  // leave at most column n - 1, which has no rows below its diagonal, so the order for it names
  // the diagonal alone.
  static constexpr Schedule schedules[2][2] = {
      {{strided_upper, strided_upper}, {strided_lower, strided_lower}},
      {{{.uplo = Uplo::upper,
         .columns = 2,
         .sums = pair,
         .rows = "+01",
         .seeds = {"", "0"},
         .after = {"+D1C", "+DC"}},
        {.uplo = Uplo::upper, .columns = 1, .sums = alone, .rows = "+0", .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 2,
         .sums = pair,
         .rows = "+10",
         .seeds = {"1", ""},
         .before = {"+D", "+D0"},
         .after = {"+C", "+C"}},
        {.uplo = Uplo::lower, .columns = 1, .before = {"+D"}}}}};
};

template <>
struct Packed<ComplexFloat> {
  // Column c of a lower block has the rows c + 1 to 3 below its diagonal, hence an empty seed for
  // the last one.
  static constexpr Block lower_seeds{"123", "23", "3", ""}, close{"+C", "+C", "+C", "+C"};
  static constexpr SymmetricOrder lower_last{.uplo = Uplo::lower,
                                             .columns = 1,
                                             .leads = matrix_leads,
                                             .rows = "+a",
                                             .before = {"+D"},
                                             .after = {"+C"}};
  // The upper blocks have totals instead of seeds: each contains a +, so the block's own products
  // can come after the sum over the other rows. In column 3 "12+0" adds the products 1 and 2, then
  // that sum, then product 0.
  static constexpr Schedule schedules[2][2] = {
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .leads = matrix_leads,
         .rows = "abcd+",
         .totals = {"+", "+0", "1+0", "12+0"},
         .after = {"+DC123", "+D23C", "+D3C", "+DC"}},
        {.uplo = Uplo::upper, .columns = 1, .leads = matrix_leads, .rows = "+a", .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .leads = vector_leads,
         .rows = "+abcd",
         .seeds = lower_seeds,
         .before = {"+D", "+0D", "+01D", "+012D"},
         .after = close},
        lower_last}},
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .sums = plan({.lanes = 4}),
         .leads = vector_leads,
         .rows = "+abcd",
         .totals = {"+", "+0", "10+", "120+"},
         .after = {"+123DC", "+D23C", "+D3C", "+DC"}},
        {.uplo = Uplo::upper,
         .columns = 1,
         .sums = plan({.accumulators = 2, .lanes = 4}),
         .leads = {false, true},
         .rows = "+a",
         .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .sums = plan({.lanes = 4}),
         .leads = vector_leads,
         .rows = "+abcd",
         .last_rows = "abcd+",
         .seeds = lower_seeds,
         .before = {"+D", "0D+", "01D+", "012D+"},
         .after = close},
        lower_last}}};
};

template <>
struct Packed<ComplexDouble> {
  // The strided lower blocks have two columns, so only column n - 1 can be left and its order
  // needs no rows. The adjacent ones have four and can leave three columns with rows below them,
  // which need the full order.
  static constexpr Schedule schedules[2][2] = {
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .leads = vector_leads,
         .rows = "0123+",
         .totals = {"+", "+a", "b+a", "bc+a"},
         .after = {"+CD123", "+D23C", "+D3C", "+DC"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::upper,
         .columns = 1,
         .leads = vector_leads,
         .rows = "+0",
         .after = {"+CD"},
         .alpha_leads_sum = true}},
       {{.uplo = Uplo::lower,
         .columns = 2,
         .leads = vector_leads,
         .rows = "10+",
         .seeds = {"b", ""},
         .before = {"+D", "0D+"},
         .after = {"+C", "+C"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::lower, .columns = 1, .before = {"+D"}}}},
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .sums = plan({.accumulators = 2, .lanes = 2}),
         .leads = vector_leads,
         .rows = "+1023",
         .totals = {"+", "+a", "ba+", "bca+"},
         .after = {"+123CD", "+D23C", "+D3C", "+DC"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::upper,
         .columns = 1,
         .sums = plan({.accumulators = 2, .lanes = 2}),
         .leads = vector_leads,
         .rows = "+0",
         .after = {"+CD"},
         .alpha_leads_sum = true}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .sums = plan({.lanes = 2}),
         .leads = vector_leads,
         .rows = "+1023",
         .last_rows = "1023+",
         .seeds = {"bcd", "cd", "d", ""},
         .before = {"+D", "0D+", "10D+", "102D+"},
         .after = {"+C", "+C", "+C", "+C"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::lower,
         .columns = 1,
         .leads = vector_leads,
         .rows = "+0",
         .before = {"+D"},
         .after = {"+C"},
         .alpha_leads_sum = true}}}};
};

// In bytes, 25165824. The packed triangle exceeds it from n = 2508 on in double precision and from
// n = 3547 on in single.
constexpr int64_t caches = 24 << 20;  // a larger triangle comes from memory

// Two neighbouring pairs of long real columns, so that y is read and written half as often: that
// pays where the matrix comes from memory. One pair has two rows more than the other, which must
// lie behind the whole registers of its sums.
template <Uplo uplo, std::floating_point T>
void add_two_pairs(const PackedTriangle<const T>& a, int64_t j, T alpha, const T* x, T* y) {
  constexpr bool upper = uplo == Uplo::upper;
  const T* column[4];
  T t[4], sum[4] = {};
  EACH(c, 4) column[c] = a(j + c).at, t[c] = x[j + c] * alpha;
  const Spread factor(t);
  // Adds columns c and c + 1 to a row in the order of the pair schedules, "+01" for upper and
  // "+10" for lower. Changing one without the other would make the rounding depend on the size of
  // the matrix.
  const auto add_pair = [&]<class V>(V row, int64_t i, int c) {
    const int first = upper ? c : c + 1, second = upper ? c + 1 : c;
    row = fma(load<V>(column[first] + i), factor.template get<V>(first), row);
    return fma(load<V>(column[second] + i), factor.template get<V>(second), row);
  };
  // The one stored element of a pair beside its diagonal: row c of column c + 1 in the upper
  // triangle, row c + 1 of column c in the lower.
  const auto link = [&](int c) { return upper ? column[c + 1][j + c] : column[c][j + c + 1]; };
  const auto add_own_rows = [&](int c) {
    T *row = y + j + c, products[2];
    for (int r = 0; r < 2; ++r) products[r] = fma(column[c + r][j + c + r], t[c + r], row[r]);
    // The diagonal product is already on the sum when the link is added, as in the orders "+D1C"
    // and "+D0" of the pairs.
    row[0] = upper ? fma(link(c), t[c + 1], products[0]) : products[0];
    row[1] = upper ? products[1] : fma(link(c), t[c], products[1]);
  };
  const auto add_sums = [&](int c) {
    for (int r = c; r < c + 2; ++r) y[j + r] = fma(sum[r], alpha, y[j + r]);
  };

  // The same seeds as in the schedules: in an upper pair the second column starts with its link,
  // in a lower pair the first; the other sum stays zero.
  for (int c = 0; c < 4; c += 2) sum[c + upper] = link(c) * x[j + c + !upper];
  // Rows j + 2 and j + 3 must receive the columns of the first pair before their own diagonal
  // products, as if the first pair had been finished before the second began.
  if (!upper) {
    add_own_rows(0);
    for (int64_t i = j + 2; i < j + 4; ++i) y[i] = add_pair(y[i], i, 0);
    add_own_rows(2);
  }
  // The distance from a column to the one four further on. Packed columns differ in length, so it
  // is exact for column 0 only, which is enough for a prefetch.
  const int64_t begin = upper ? 0 : j + 4, end = upper ? j : a.n, next = a(j + 4).at - column[0];
  lane_sums<Packed<T>::pair>(end - begin, sum, [&]<class V>(int64_t i, int c) {
    i += begin;
    if constexpr (lanes<V> != 1) __builtin_prefetch(column[c] + i + next);
    // y is written once for a row or register, in the call for the last column, with the first
    // pair added before the second.
    if (c == 3) store(y + i, add_pair(add_pair(load<V>(y + i), i, 0), i, 2));
    // The first lower pair begins at row j + 2, two rows above the second, so its sums run two
    // rows behind. The shift has to come after the store, which needs the unshifted row.
    if (!upper && c < 2) i -= 2;
    return Factors<V>{load<V>(x + i), load<V>(column[c] + i)};
  });
  // The two rows that the loop above left out of the longer pair: j and j + 1 for the second upper
  // pair, a.n - 2 and a.n - 1 for the first lower one. With j = 0 and a.n = 100, the first lower
  // pair has summed rows 2 to 97 so far and gets 98 and 99 here.
  constexpr int longer = upper ? 2 : 0;
  for (int c = longer; c < longer + 2; ++c)
    for (int64_t i = upper ? j : a.n - 2, last = i + 1; i <= last; ++i)
      sum[c] += column[c][i] * x[i];
  if (upper) add_own_rows(0);
  // For upper, the first pair must be complete, its sums included, before rows j and j + 1 receive
  // the columns of the second.
  add_sums(0);
  if (upper) {
    for (int64_t i = j; i < j + 2; ++i) y[i] = add_pair(y[i], i, 2);
    add_own_rows(2);
  }
  add_sums(2);
}

// Most columns of a large triangle in such groups; returns the first one that is left.
template <Uplo uplo, std::floating_point T>
[[gnu::noinline, gnu::flatten]] int64_t add_fours(const PackedTriangle<const T>& a, T alpha,
                                                  const T* x, T* y) {
  constexpr bool upper = uplo == Uplo::upper;
  constexpr int64_t few_rows = 64;
  int64_t j = 0;
  // The lower start leaves 0 or 1 rows modulo 4 below each group. For a.n = 1003, j starts at 2
  // and the first group has 997 rows below it, 4 * 249 + 1; the longer pair has 999, 4 * 249 + 3,
  // and fills no further register. With a remainder of 2 or 3 it would. For upper, the first 64
  // columns are too short to gain and leave j a multiple of 4.
  for (const int64_t end = upper ? few_rows : a.n % 4; end - j >= 2; j += 2)
    add_symmetric_block<Packed<T>::schedules[true][!upper].blocks>(a, j, alpha, x, y);
  // An upper group needs four columns, hence a.n - 3. A lower one stops where the columns get
  // short, and packed_mv() finishes the rest in pairs.
  for (const int64_t end = upper ? a.n - 3 : a.n - few_rows; j < end; j += 4)
    add_two_pairs<uplo>(a, j, alpha, x, y);
  return j;
}

template <class T>
void packed_mv(Uplo uplo, int64_t n, T alpha, const T* ap, const T* x, int64_t incx, T beta, T* y,
               int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  with_vectors(n, x, incx, n, y, incy, [&](auto x, auto y) {
    // y is scaled before the blocks add to it. With alpha zero that is the whole result, and the
    // matrix is not read.
    apply_band_beta(n, beta, y);
    if (is_zero(alpha)) return;
    const auto add = [&]<Uplo uplo>(Constant<uplo>) {
      constexpr bool adjacent = std::is_pointer_v<decltype(y)>;
      constexpr Schedule schedule = Packed<T>::schedules[adjacent][uplo == Uplo::lower];
      const PackedTriangle<const T> a{ap, n, uplo};
      int64_t j = 0;
      // Only real types with adjacent vectors have the grouped kernel. It starts at column 0 and
      // returns where the ordinary loops go on, so j must not be reset after it.
      if constexpr (adjacent && !Complex<T>)
        if (n * (n + 1) / 2 * int64_t{sizeof(T)} > caches) j = add_fours<uplo>(a, alpha, x, y);
      for (; n - j >= schedule.blocks.columns; j += schedule.blocks.columns)
        add_symmetric_block<schedule.blocks>(a, j, alpha, x, y);
      for (; j < n; ++j) add_symmetric_block<schedule.last>(a, j, alpha, x, y);
    };
    uplo == Uplo::upper ? add(Constant<Uplo::upper>{}) : add(Constant<Uplo::lower>{});
  });
}

}  // namespace
}  // namespace qel

// For n <= 0 the call returns before any other argument is dereferenced, and y stays as it was.
#define PACKED_MV(name, T)                                                                 \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const int64_t* n, const T* alpha, \
                                       const T* ap, const T* x, const int64_t* incx,       \
                                       const T* beta, T* y, const int64_t* incy) {         \
    if (*n > 0)                                                                            \
      qel::packed_mv(qel::decode_uplo(*uplo), *n, *alpha, ap, x, *incx, *beta, y, *incy);  \
  }
PACKED_MV(sspmv, float)
PACKED_MV(dspmv, double)
PACKED_MV(chpmv, ComplexFloat)
PACKED_MV(zhpmv, ComplexDouble)
