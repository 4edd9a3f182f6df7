// Tridiagonal matrices without exchanges, eliminated from both ends at once until they meet in the
// middle row, n / 2 counted from 0. d then has the reciprocal pivots, and dl what each was
// multiplied with: above the middle those of the upper row, below it those of the lower one.

#include <cstdio>

#include "base/options.hpp"
#include "blas/level3/triangles/reciprocal.hpp"
#include "core_api/verbose.hpp"
#include "kernel_api/tridiagonal.hpp"
#include "lapack/common.hpp"
#include "lapack/tridiagonal/column_tiles.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// c - a * x in a step that stores the difference as it is; `a` is conjugated already.
template <bool conjugated = false, class E>
inline E eliminate(E c, E a, E x) {
  // Both complex branches give c - a * x for the same `a`. They differ only in which partial
  // products are rounded before the subtraction, so `conjugated` does not conjugate anything here.
  if constexpr (!HasParts<E>)
    return fnma(a, x, c);
  else if constexpr (conjugated)
    return {c.re - fnma(a.im, x.im, a.re * x.re), fnma(a.im, x.re, fnma(a.re, x.im, c.im))};
  else
    return {fma(a.im, x.im, fnma(a.re, x.re, c.re)), c.im - fma(a.im, x.re, a.re * x.im)};
}

template <class T>
inline T reciprocal(T p) {
  if constexpr (std::same_as<T, ComplexFloat>) {
    return qel::reciprocal(p, false);
  } else {
    return SmithDivisor<T>(p, Tie::imaginary).reciprocal();
  }
}

// What is left of a column when its middle row and those up to row (n - 1) / 2 are solved.
template <class T>
void solve_outwards(int64_t n, const T* dl, const T* d, const T* du, T* b) {
  // For odd n the two are equal: n = 5 gives 2 and 2. For even n the upper half has one row more
  // to deal with: n = 6 gives middle 3 and pairs 2, and both rows must be solved on entry.
  const int64_t middle = n / 2, pairs = (n - 1) / 2;
  T up = b[pairs], down = b[middle];
  for (int64_t s = 1; s <= pairs; ++s) {
    const int64_t i = pairs - s, j = middle + s;
    // Rows below the middle were multiplied by their reciprocal pivots on the way in and only lack
    // the term from above. Rows above it still need both the subtraction and the scaling.
    b[j] = down = eliminate(b[j], dl[j - 1], down);
    b[i] = up = times(minus_product<true>(b[i], up, du[i]), d[i]);
  }
}

// Factors the matrix and, unless b is null, solves for one right-hand side on the way. Returns the
// row, from 1, of the pivot that ended the work, or 0.
template <class T>
int64_t factor(int64_t n, T* dl, T* d, const T* du, T* b) {
  if (n < 1) return 0;
  const int64_t middle = n / 2, pairs = (n - 1) / 2;
  // A NaN differs from itself, so it ends the work just as a zero does. An infinite pivot passes.
  const auto fails = [](T pivot) { return is_zero(pivot) || !(pivot == pivot); };
  struct End {
    T pivot, x;
  };
  // Each end carries its newest pivot and right-hand side along, so that a step need not read back
  // what the one before it has just stored.
  End top{d[0], b ? b[0] : T{}}, bottom{d[n - 1], b ? b[n - 1] : T{}};
  // Takes the row of a pivot off the next one towards the middle.
  const auto step = [=](auto way, int64_t row, End& end) __attribute__((always_inline)) {
    constexpr bool upwards = way < 0;
    // dl[k] and du[k] both couple rows k and k + 1, so the index is the smaller of the two rows:
    // `row` on the way down, `next` on the way up.
    const int64_t next = row + way, between = upwards ? next : row;
    if (fails(end.pivot)) return false;
    const T inverse = d[row] = reciprocal(end.pivot);
    // This affects complex doubles alone: their multiplier is a rounded product, except on the way
    // up with a right-hand side.
    const bool fused = !std::same_as<T, ComplexDouble> || (upwards && b);
    const T factor = dl[between] =
        fused ? times(inverse, dl[between]) : rounded_product(inverse, dl[between]);
    d[next] = end.pivot = eliminate(d[next], du[between], factor);
    // On the way up the row is scaled first, so the next one subtracts du times the scaled value.
    // On the way down it stays unscaled, and the multiplier in dl already contains the reciprocal.
    if (b && upwards) b[row] = end.x = times(end.x, inverse);
    if (b) b[next] = end.x = eliminate(b[next], upwards ? du[between] : factor, end.x);
    return true;
  };
  const Constant<1> downwards;
  const Constant<-1> upwards;
  // The ends take turns, so the row returned is the first to fail in this order, not the lowest.
  // With n = 5 the rows are tested as 1, 5, 2, 4, 3. What was overwritten before a failure stays
  // so.
  for (int64_t i = 0; i < pairs; ++i) {
    if (!step(downwards, i, top)) return i + 1;
    if (!step(upwards, n - 1 - i, bottom)) return n - i;
  }
  // With even n, row `pairs` is still left between the ends. For n = 6 that is row 2, taken off
  // row 3 here.
  if (pairs < middle && !step(downwards, pairs, top)) return pairs + 1;
  // The middle pivot is read from d, not from an End: both ends have subtracted from it there, and
  // `top` may not know of the other's share.
  if (fails(d[middle])) return middle + 1;
  d[middle] = reciprocal(d[middle]);
  if (b) {
    b[middle] = times(b[middle], d[middle]);
    // Row `pairs` is the upper neighbour of the middle when n is even. It has to be solved before
    // solve_outwards starts from it.
    if (pairs < middle)
      b[pairs] = times(minus_product<true>(b[pairs], b[middle], du[pairs]), d[pairs]);
    solve_outwards(n, dl, d, du, b);
  }
  return 0;
}

// One column from both ends: two chains of steps that wait for each other in place of one.
template <class T>
void solve_column(int64_t n, const T* dl, const T* d, const T* du, T* b) {
  const int64_t middle = n / 2, pairs = (n - 1) / 2;
  // Complex doubles are scaled with a rounded product here, but not in the last scaling of row
  // `pairs` below.
  const auto scale = [](T x, T inverse) {
    return std::same_as<T, ComplexDouble> ? rounded_product(x, inverse) : times(x, inverse);
  };
  T top = b[0], bottom = b[n - 1];
  // With odd n both chains end in the middle row. The lower one reads it from b after the upper
  // one has stored it, so neither term is lost; swapping these updates would change the rounding.
  for (int64_t i = 0; i < pairs; ++i) {
    const int64_t j = n - 1 - i;
    b[i + 1] = top = eliminate(b[i + 1], dl[i], top);
    b[j] = bottom = scale(bottom, d[j]);
    b[j - 1] = bottom = eliminate(b[j - 1], du[j - 1], bottom);
  }
  // With even n the middle has its term from below already and now takes the one from row `pairs`.
  // Once solved, it is taken off that row in turn.
  if (pairs < middle) {
    b[middle] = scale(eliminate(b[middle], dl[pairs], b[pairs]), d[middle]);
    b[pairs] = eliminate(b[pairs], du[pairs], b[middle]);
  }
  // With odd n this is the middle row itself, which has not been scaled until now.
  b[pairs] = times(b[pairs], d[pairs]);
  solve_outwards(n, dl, d, du, b);
}

// What a row needs in a substitution: the coefficient of the row before it and the reciprocal of
// its own pivot. Only solve_transposed reads `fused`.
template <class T>
struct Pivot {
  T beside, inverse;
  bool fused = true;
};

// Several columns. The middle row first takes what comes from above it, or from below.
template <class T, class Group>
void solve(int64_t n, const T* dl, const T* d, const T* du, bool below_first, const Group& b) {
  using Row = typename Group::Row;
  const int64_t middle = n / 2;
  Row last[Group::count];
  const auto subtract_above = [&](int64_t first, int64_t count) __attribute__((always_inline)) {
    // Loads row `first` as it is, then changes the `count` rows after it, each using the finished
    // value of the row above.
    b.get(first, last);
    b.template sweep<1>(
        first + 1, count, last, [=](int64_t i) { return dl[i - 1]; },
        [](T factor, Row x, Row& last) { return last = eliminate(x, spread<Row>(factor), last); });
  };
  // Expects `last` to hold the solved row first + 1, so a call to scale or another substitute has
  // to come directly before it.
  const auto substitute = [&](int64_t first, int64_t count) __attribute__((always_inline)) {
    b.template sweep<-1>(
        first, count, last,
        [=](int64_t i) {
          return Pivot<T>{du[i], d[i]};
        },
        [](const Pivot<T>& p, Row x, Row& last) {
          return last = times(minus_product<true>(x, last, spread<Row>(p.beside)),
                              spread<Row>(p.inverse));
        });
  };
  // A row that has taken its terms already.
  const auto scale = [&](int64_t i) __attribute__((always_inline)) {
    b.get(i, last);
    for (Row& row : last) row = times(row, spread<Row>(d[i]));
    b.set(i, last);
  };
  // The middle row gets its term from above here, before it is scaled on the way up.
  if (!below_first) subtract_above(0, middle);
  scale(n - 1);
  if (below_first) {
    // Stops at row middle + 1, which leaves `last` ready for the middle row. For n = 4 the count
    // is 0, and `last` is still row 3 from scale.
    substitute(n - 2, n - 2 - middle);
    // The middle is loaded into rows of its own, because `last` still holds the row below it. It
    // is stored unscaled, since the term from above is yet to come.
    Row x[Group::count];
    b.get(middle, x);
    for (int t = 0; t < Group::count; ++t) x[t] = eliminate(x[t], spread<Row>(du[middle]), last[t]);
    b.set(middle, x);
    subtract_above(0, middle);
    scale(middle);
    substitute(middle - 1, middle);
  } else {
    // One sweep passes through the middle: its row already has the term from above, so it is
    // solved on the way, and the rows above follow from it.
    substitute(n - 2, n - 1);
  }
  // Starts from the solved middle. The rows below it were scaled before and lack just this term.
  subtract_above(middle, n - middle - 1);
}

// With the transposed matrix. Here du has the multipliers, and dl what was above the diagonal.
template <bool conjugated, class T, class Group>
void solve_transposed(int64_t n, const T* dl, const T* d, const T* du, const Group& b) {
  using Row = typename Group::Row;
  const int64_t middle = n / 2;
  const auto factor = [](T a) { return conjugated ? conj(a) : a; };
  const auto multiplier = [=](int64_t i) { return factor(du[i]); };
  const auto subtract = [](T factor, Row x, Row& last) {
    return last = eliminate<conjugated>(x, spread<Row>(factor), last);
  };
  Row last[Group::count];
  b.get(n - 1, last);
  // Covers rows n - 2 down to the middle, which is the last to change: for n = 5 rows 3 and 2.
  b.template sweep<-1>(n - 2, n - 1 - middle, last, multiplier, subtract);
  // Row 0 has none before it; with zeros here and as its coefficient the same step serves all
  // rows.
  for (Row& row : last) row = Row{};
  b.template sweep<1>(
      0, n, last,
      [=](int64_t i) {
        // Plain transposed complex doubles use the rounded product, except in the first row and,
        // for even n, in the last.
        const bool fused =
            !std::same_as<T, ComplexDouble> || conjugated || i == 0 || (n % 2 == 0 && i == n - 1);
        return Pivot<T>{i ? factor(dl[i - 1]) : T{}, factor(d[i]), fused};
      },
      [](const Pivot<T>& p, Row x, Row& last) {
        const Row inverse = spread<Row>(p.inverse);
        x = minus_product<!conjugated>(x, last, spread<Row>(p.beside));
        return last = p.fused ? times<conjugated>(x, inverse) : rounded_product(x, inverse);
      });
  // The sweep above ended with row n - 1 in `last`, so the middle is loaded again before going up
  // from it.
  b.get(middle, last);
  b.template sweep<-1>(middle - 1, middle, last, multiplier, subtract);
}

template <class T>
void solve(Op op, int64_t n, int64_t columns, const T* dl, const T* d, const T* du, T* b,
           int64_t ldb) {
  if (n < 1 || columns < 1) return;
  if (op == Op::none) {
    // A remainder of 1 to 3 after groups of eight is split off: 11 columns give 8 and 3, 13 stay
    // together.
    const int64_t few = columns % 8 < 4 ? columns % 8 : 0, many = columns - few;
    const auto solve_some = [=](int64_t columns, T* b, bool below_first) {
      for_column_groups(columns, b, ldb,
                        [=](const auto& group) { solve(n, dl, d, du, below_first, group); });
    };
    solve_some(many, b, false);
    // A single column takes the two chains. Two or three add the terms of the middle row in the
    // same order as solve_column does, from below first when n is even. With n = 2 there is no row
    // below the middle and no du[middle].
    if (few == 1)
      solve_column(n, dl, d, du, b + many * ldb);
    else
      solve_some(few, b + many * ldb, n > 2 && n % 2 == 0);
  } else {
    for_columns(columns, b, ldb, [=](const auto& group) {
      if (Complex<T> && op == Op::conjugate_transpose)
        solve_transposed<Complex<T>>(n, dl, d, du, group);
      else
        solve_transposed<false>(n, dl, d, du, group);
    });
  }
}

// One column is solved while factoring; more are solved afterwards, and only if no pivot failed,
// so then b is untouched by a failure. With no rows or no columns the matrix is not factored
// either.
template <class T>
void factor_and_solve(const char* routine, int64_t n, int64_t columns, T* dl, T* d, const T* du,
                      T* b, int64_t ldb, int64_t* info) {
  const bool verbose = *core::qel_serv_verbose_mode() == 1;
  const double begin = verbose ? core::qel_serv_dsecnd() : 0;
  *info = 0;
  if (n > 0 && columns > 0) {
    *info = factor(n, dl, d, du, columns == 1 ? b : nullptr);
    if (*info == 0 && columns > 1) solve(Op::none, n, columns, dl, d, du, b, ldb);
  }
  if (!verbose) return;
  using Number = long long;
  // A longer text is cut off by snprintf, not written past the end.
  char line[300];
  std::snprintf(line, sizeof line, "%s(%lld,%lld,%p,%p,%p,%p,%lld,%lld)", routine, Number(n),
                Number(columns), static_cast<void*>(dl), static_cast<void*>(d),
                static_cast<const void*>(du), static_cast<void*>(b), Number(ldb), Number(*info));
  core::qel_serv_print_verbose_info(0, line, core::qel_serv_dsecnd() - begin);
}

}  // namespace

// T is spelled out for `factor` because it cannot be deduced from nullptr, which here means
// factoring alone. P joins the literal after it into one name, such as "SDTSVB".
#define TWO_SIDED(p, T, P)                                                                    \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##dttrfb(const int64_t* n, T* dl, T* d, const T* du,  \
                                                 int64_t* info) {                             \
    *info = factor<T>(*n, dl, d, du, nullptr);                                                \
  }                                                                                           \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##dtsvb(const int64_t* n, const int64_t* nrhs, T* dl, \
                                                T* d, const T* du, T* b, const int64_t* ldb,  \
                                                int64_t* info) {                              \
    factor_and_solve(P "DTSVB", *n, *nrhs, dl, d, du, b, *ldb, info);                         \
  }                                                                                           \
  QEL_EXPORT void qel_lapack_ps_avx2_x##p##dttrsb(                                            \
      const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d,      \
      const T* du, T* b, const int64_t* ldb, int64_t* info) {                                 \
    *info = 0;                                                                                \
    solve(decode_op(*trans, Op::conjugate_transpose), *n, *nrhs, dl, d, du, b, *ldb);         \
  }
TWO_SIDED(s, float, "S")
TWO_SIDED(d, double, "D")
TWO_SIDED(c, ComplexFloat, "C")
TWO_SIDED(z, ComplexDouble, "Z")
