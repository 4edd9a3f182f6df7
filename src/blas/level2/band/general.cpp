// y := alpha * op(A) * x + beta * y for a general band matrix. gbmv() takes the columns in parts,
// add_plain() and Transposed add them; narrow bands go by NarrowBand and sums_across().

#include "blas/level2/band/beta.hpp"
#include "blas/level2/band/narrow.hpp"
#include "blas/level2/band/rows.hpp"
#include "blas/level2/column_sums.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// Multiplies a band matrix or its transpose by a vector, column by column. gbmv() first brings y
// to beta * y, and after that everything only adds to y. The plain product spreads each x[j] over
// the rows of column j, while the transposed one gathers column j into a single sum for y[j]. Both
// walk the same three parts of the columns, since rounding follows from where a part begins and
// how its columns pair up. The narrow paths finish a run of columns from the front and return
// where they stopped, and the ordinary loops resume there.
template <class T>
struct GeneralBand {
  const T* a;
  int64_t m, n, kl, ku, ld;
  Column<const T> operator()(int64_t j) const {
    // The pointer is shifted so that at[i] is the element of row i itself. With ku = kl = 1, ld =
    // 3 and m = 5, column 2 gets a + 5 and the rows 1 to 3, which are a[6] to a[8]. Far to the
    // right of a wide matrix begin can exceed end: such a column is empty.
    return {a + ku + j * (ld - 1), std::max<int64_t>(j - ku, 0), std::min(m, j + kl + 1)};
  }
};

// Columns whose band the upper edge cuts, whole ones, and the rest. The order of additions depends
// on these very bounds.
enum class Part { leading, whole, trailing };

template <class T, class Body>
void by_parts(const GeneralBand<T>& band, const Body& body) {
  // The third part starts kl columns before the end of the smaller dimension, even if m is so
  // large that no column there is cut: m = 10, n = 6, kl = 2, ku = 1 gives 0-1, 1-4 and 4-6. The
  // maximum keeps the middle part from getting a negative length when the band is wide.
  const int64_t whole = std::min(band.n, band.ku),
                trailing = std::max(std::min(band.m, band.n) - band.kl, whole);
  body(Constant<Part::leading>{}, 0, whole);
  body(Constant<Part::whole>{}, whole, trailing);
  body(Constant<Part::trailing>{}, trailing, band.n);
}

// ---- A * x ----

// The rows in which t leads its products with the elements of a single-precision column.
template <Part part, bool adjacent>
Range led_by_t(const GeneralBand<ComplexFloat>& band, int64_t j, int64_t first, int64_t last) {
  const auto [at, begin, end] = band(j);
  if (adjacent) {  // all but the row that only the left column of a pair has
    // Pairs are counted from the first column of the part, so callers must pass that one and not
    // the column at which they resume.
    const bool left = (j - first) % 2 == 0 && j + 1 < last;
    return {part != Part::leading && left ? begin + 1 : begin, end};
  }
  // Of five rows the first four are led by t and the last by the element.
  if (part == Part::whole) return {begin, begin + (end - begin) / 2 * 2};
  // Here it is the other way round: of six rows only the last two are led by t.
  return {begin + (end - begin) / 4 * 4, end};
}

template <bool t_leads, class T, class Y>
void add_rows(const T* a, int64_t begin, int64_t end, T t, Y y) {
  in_fixed_rows(y, begin, end, [&]<class V>(int64_t i) {
    const V element = load<V>(a + i), factor = splat<V>(t), old = rows<V>(y, i);
    store(&y[i], t_leads ? add_product<true>(old, factor, element)
                         : add_product<true>(old, element, factor));
  });
}

// Most columns of a narrow band; returns the first one that is left.
template <class T>
[[gnu::noinline, gnu::flatten]] int64_t add_narrow(const GeneralBand<T>& band, T alpha, const T* x,
                                                   T* y) {
  constexpr bool single = std::same_as<T, ComplexFloat>;
  const auto& [a, m, n, kl, ku, ld] = band;
  // Real products commute, so all columns can go. Complex ones stop before the trailing part,
  // whose last column may multiply alpha and x in the other order. In single precision an odd
  // whole column stays behind too: having no partner, it is led by t throughout, while
  // add_highest() would go by the parity of its row. With whole = 2 and trailing = 7, columns is
  // 6.
  const int64_t whole = std::min(n, ku), trailing = std::max(std::min(m, n) - kl, whole),
                columns = !Complex<T> ? n
                          : single    ? trailing - (trailing - whole) % 2
                                      : trailing;
  const NarrowBand<T, false> narrow{a + ku, ld, kl, kl + ku - single, fetch_distance<T>(n, ld)};
  // In single precision the highest diagonal comes last in each row and has leads of its own, see
  // led_by_t.
  const int64_t finished = single ? std::max<int64_t>(columns - ku, 0) : 0;
  // Row i meets the highest diagonal in column i + ku, stored at the very top of that column. Even
  // rows belong to the left column of a pair, where the element leads, and odd rows to the right
  // one. From row `finished` on that column is not among those taken, and the row passes
  // unchanged.
  const auto add_highest = [&]<class V>(int64_t i, V row) {
    if constexpr (single) {
      if (i >= finished) return row;
      const V element = gathered<V>([&](int l) { return band.a + (i + band.ku + l) * band.ld; }),
              t = mul(load<V>(x + i + band.ku), splat<V>(alpha));
      const V led = add_product<true>(row, element, t), other = add_product<true>(row, t, element);
      if constexpr (lanes<V> == 1)
        return i % 2 ? other : led;
      else
        return select(odd_lanes<V>(), other, led);
    }
    return row;
  };
  for (int64_t top = 0, bottom; top < m; top = bottom) {
    // No block crosses `finished`, so one test of i holds for all lanes of a register. With
    // finished = 300 and m = 600 the blocks end at 256, 300, 556 and 600.
    bottom = std::min(top + narrow.block, top < finished ? finished : m);
    narrow.template multiply<Taking::ascending>(
        top, bottom, columns, alpha, x, y, [=]<class V>(int64_t i) { return load<V>(y + i); },
        add_highest);
  }
  return columns;
}

// The most bytes of a column up to which its band counts as narrow.
template <class T>
constexpr int64_t widest = 0;
template <>
constexpr int64_t widest<float> = 360;
template <>
constexpr int64_t widest<double> = 460;
// This is 256 diagonals, just what the buffer of factors in NarrowBand::multiply() has room for; a
// higher limit needs a larger `most` there.
template <>
constexpr int64_t widest<ComplexFloat> = 2048;
template <>
constexpr int64_t widest<ComplexDouble> = 960;

template <class T, class X, class Y>
[[gnu::flatten]] void add_plain(const GeneralBand<T>& band, T alpha, X x, Y y) {
  constexpr bool adjacent = std::is_pointer_v<Y>;
  int64_t done = 0;
  if constexpr (adjacent)
    if (band.m > 8 && is_narrow<T>(band.n, band.ld, band.kl + band.ku + 1, widest<T>))
      done = add_narrow(band, alpha, x, y);
  by_parts(band, [&]<Part part>(Constant<part>, int64_t first, int64_t last) {
    // `first` stays as it is for the pairing below; only j skips what add_narrow() has done, and a
    // part that is finished runs no loop.
    int64_t j = std::max(first, done);
    if constexpr (adjacent && !Complex<T>) {
      Prefetcher prefetcher(band.n * band.ld * sizeof(T));
      const bool fours = in_fours<T>(band.kl + band.ku + 1, band.ld);
      for (; fours && last - j >= 4; j += 4) {
        const Column<const T> column[] = {band(j), band(j + 1), band(j + 2), band(j + 3)};
        const T t[] = {x[j] * alpha, x[j + 1] * alpha, x[j + 2] * alpha, x[j + 3] * alpha};
        prefetcher.fetch(&column[0].at[column[0].begin], &column[3].at[column[3].end]);
        add_band_columns(column, t, y);
      }
    }
    for (; j < last; ++j) {
      const bool alone =
          adjacent && part == Part::trailing && j + 1 == last && (j - first) % 2 == 0;
      const T t = alone ? mul(alpha, x[j]) : mul(x[j], alpha);
      const auto [a, begin, end] = band(j);
      if constexpr (std::same_as<T, ComplexFloat>) {
        // For an empty column led_by_t() could still return begin + 1, and the first add_rows()
        // would then write a row that the column does not have.
        if (begin >= end) continue;
        const Range led = led_by_t<part, adjacent>(band, j, first, last);
        add_rows<false>(a, begin, led.begin, t, y);
        add_rows<true>(a, led.begin, led.end, t, y);
        add_rows<false>(a, led.end, end, t, y);
      } else {
        add_rows<false>(a, begin, end, t, y);
      }
    }
  });
}

// ---- the transposes ----

// Two rows of a column that are added to each other first.
template <class V>
struct RowPair {
  Factors<V> even, odd;
};
template <bool fused, class V>
V add_term(V sum, RowPair<V> rows) {
  // Fused, the odd row and then the even one go straight onto the sum. Otherwise the pair is
  // summed by itself, with only the odd product rounded, and then added.
  if constexpr (fused)
    return add_term<true>(add_term<true>(sum, rows.odd), rows.even);
  else
    return add_term<true>(mul(rows.odd.lead, rows.odd.other), rows.even) + sum;
}

template <bool conjugated, class T>
struct Transposed {
  const GeneralBand<T>& band;
  T alpha;

  template <SumPlan order, Leads leads, class X>
  static T sum(const T* a, X x, int64_t begin, int64_t end, T start = {}) {
    return lane_sum<order>(end - begin, start, [=]<class V>(int64_t i) {
      return factors<leads, conjugated, V>(a, x, begin + i);
    });
  }

  // alpha enters once per column, after the sum is complete.
  void close(T& y, T sum) const {
    y = std::same_as<T, ComplexFloat> ? add_product<true>(y, sum, alpha)
                                      : add_product<true>(y, alpha, sum);
  }

  // Whole columns of a narrow band, in pairs as below; returns the first one that is left.
  [[gnu::noinline, gnu::flatten]] int64_t add_narrow(int64_t j, int64_t last, const T* x,
                                                     T* y) const {
    using V = Vec<T>;
    using Sums = ColumnSums<T>;
    constexpr int width = V::lanes;
    const auto& [a, m, n, kl, ku, ld] = band;
    const int64_t shared = kl + ku, ahead = fetch_distance<T>(n, ld);  // rows of a pair
    for (; last - j >= width; j += width) {
      const T *const at = a + j * ld, *const top = x + j - ku;
      fetch_along(at, at + width * ld, ahead);
      T start[width];
      // The top row of a left column is missing in the right one, so its product starts the left
      // sum. Right columns start at zero and get their own bottom row after the shared ones.
      EACH(c, width) start[c] = c % 2 ? T{} : at[c * ld] * top[c];
      // Both columns of the first pair start at top[1]: the left one at at + 1, the right one at
      // at + ld, hence the step of ld - 1.
      V sums = sums_across<Sums::first, Sums::second, RowShift::paired>(shared, start, at + 1,
                                                                        ld - 1, top + 1);
      const V ends = gathered<V>([&, ld = ld](int c) { return at + c * ld + shared; });
      sums = select(odd_lanes<V>(), fma(ends, load<V>(top + shared), sums), sums);
      store(y + j, fma(splat<V>(alpha), sums, load<V>(y + j)));
    }
    return j;
  }

  template <Part part>
  [[gnu::flatten]] void add(int64_t j, int64_t last, const T* x, T* y) const {
    using Sums = ColumnSums<T>;
    constexpr Leads shared = conjugated ? vector_leads : Leads{true, part == Part::trailing},
                    single =
                        conjugated && !std::same_as<T, ComplexFloat> ? vector_leads : matrix_leads;
    const bool gapless = band.ld < 2 * (band.kl + band.ku + 1);
    Prefetcher prefetcher(gapless ? band.n * band.ld * sizeof(T) : 0);
    if constexpr (part == Part::whole && !Complex<T>)
      if (is_narrow<T>(band.n, band.ld, band.kl + band.ku + 1) && last - j >= Vec<T>::lanes)
        j = add_narrow(j, last, x, y);
    for (; last - j >= 2; j += 2) {
      const auto left = band(j), right = band(j + 1);
      prefetcher.fetch(&left.at[left.begin], &right.at[right.end]);
      T sums[2] = {};
      // Leading columns both begin at row 0, so there the left one has no row of its own.
      if (part != Part::leading && left.begin < left.end) {
        const Factors<T> top = factors<single, conjugated, T>(left.at, x, left.begin);
        sums[0] = mul(top.lead, top.other);
      }
      const int64_t begin = right.begin, end = left.end;
      sums[0] = sum<Sums::first, shared>(left.at, x, begin, end, sums[0]);
      sums[1] = sum<Sums::second, shared>(right.at, x, begin, end);
      // With ku = kl = 1, columns 4 and 5 hold the rows 3-5 and 4-6: row 3 opens the left sum, 4
      // and 5 are shared, and row 6 closes the right one. Where the lower edge cuts both columns,
      // they end together and nothing is left to add.
      if (right.end != end)
        sums[1] = add_term<true>(sums[1], factors<single, conjugated, T>(right.at, x, end));
      close(y[j], sums[0]);
      close(y[j + 1], sums[1]);
    }
    if (j < last) {
      const auto [a, begin, end] = band(j);
      close(y[j], sum<Sums::alone, vector_leads>(a, x, begin, end));
    }
  }

  template <Part part>
  [[gnu::flatten]] void add(int64_t j, int64_t last, Strided<const T> x, Strided<T> y) const {
    constexpr Leads leads = conjugated ? vector_leads : Leads{true, part == Part::trailing};
    for (; j < last; ++j) {
      const auto [a, begin, end] = band(j);
      if constexpr (part == Part::whole)
        close(y[j], sum_by_pairs(a + begin, from(x, begin), end - begin));
      else
        close(y[j], sum<ColumnSums<T>::strided, leads>(a, x, begin, end));
    }
  }
  static T sum_by_pairs(const T* a, Strided<const T> x, int64_t count) {
    // Even and odd rows become two vectors of doubled stride. Seven rows make three pairs, and row
    // 6 is fused onto the finished sum.
    const Strided<const T> rows[2] = {{a, 2}, {a + 1, 2}},
                           others[2] = {{x.first, 2 * x.inc}, {x.first + x.inc, 2 * x.inc}};
    const auto take = [&]<class V>(V, int odd, int64_t i) {
      return factors<vector_leads, conjugated, V>(rows[odd], others[odd], i);
    };
    const T sum = lane_sum<ColumnSums<T>::strided_pairs>(count / 2, T{}, [&]<class V>(int64_t i) {
      return RowPair<V>{take(V{}, 0, i), take(V{}, 1, i)};
    });
    return count % 2 ? add_term<true>(sum, take(T{}, 0, count / 2)) : sum;
  }
};

template <class T>
void gbmv(Op op, const GeneralBand<T>& band, T alpha, const T* x, int64_t incx, T beta, T* y,
          int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  const bool plain = op == Op::none;
  const int64_t nx = plain ? band.n : band.m, ny = plain ? band.m : band.n;
  with_vectors(nx, x, incx, ny, y, incy, [&](auto x, auto y) {
    // This must come before any product, as the additions read y back. With alpha zero it is all
    // that happens, and the matrix is not read.
    apply_band_beta(ny, beta, y);
    if (is_zero(alpha)) return;
    if (plain) return add_plain(band, alpha, x, y);
    by_parts(band, [&]<Part part>(Constant<part>, int64_t first, int64_t last) {
      // Conjugation means nothing for real types, so they take the plain transpose for either
      // letter.
      if (Complex<T> && op != Op::transpose)
        Transposed<Complex<T>, T>{band, alpha}.template add<part>(first, last, x, y);
      else
        Transposed<false, T>{band, alpha}.template add<part>(first, last, x, y);
    });
  });
}

}  // namespace
}  // namespace qel

// A matrix without rows or columns leaves y untouched; not even beta is applied.
#define GBMV(p, T)                                                                                 \
  QEL_EXPORT void qel_blas_avx2_##p##gbmv(                                                         \
      const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku, \
      const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx,             \
      const T* beta, T* y, const int64_t* incy) {                                                  \
    using namespace qel;                                                                           \
    if (*m > 0 && *n > 0)                                                                          \
      gbmv(decode_op(*trans, Op::conjugate_transpose), GeneralBand<T>{a, *m, *n, *kl, *ku, *lda},  \
           *alpha, x, *incx, *beta, y, *incy);                                                     \
  }
QEL_FOR_SDCZ(GBMV)
