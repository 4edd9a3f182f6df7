/*
 * Multiplies by a symmetric or Hermitian matrix and updates one triangle of C with rank-k and
 * rank-2k products, working directly on the caller's columns. The exported functions return early
 * where C would not change, then either go through C column by column or hand over to
 * SymmetricMultiplier. With the matrix on the left the order of the rows matters: beta must reach
 * a row of C before products from other columns are added to it. The rank updates go through
 * TriangleColumn, which keeps the diagonal apart from the other rows because a Hermitian diagonal
 * has to stay real.
 */
#include <algorithm>

#include "base/dispatch.hpp"
#include "base/export.hpp"
#include "blas/level2/column_sums.hpp"
#include "blas/level3/unpacked/rows.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"
#include "simd/columns.hpp"

namespace qel {
namespace {

// The sums of SYMM and HEMM, and the first ones of SYR2K and HER2K. The second ones differ for real
// elements.
template <class T>
inline constexpr SumPlan sum_order = Complex<T> ? ColumnSums<T>::first : fused_sum<T>;
template <class T>
inline constexpr SumPlan second_sum_order = Complex<T> ? sum_order<T> : half_fused_sum<T>;

// The sum of lead[i] * other[i].
template <SumPlan order, class T>
T dot(int64_t n, const T* lead, Line<T> other) {
  return lane_sum<order>(n, T{}, [&]<class V>(int64_t i) {
    return Factors<V>{load<V>(lead + i), other.template get<V>(i)};
  });
}

template <class T>
T real_multiple(Real<T> factor, T x) {
  return {factor * x.re, factor * x.im};
}

// ---- SYMM and HEMM ----

template <class T, bool hermitian>
struct SymmetricMultiplier : SymmetricProduct<T> {
  using Call = SymmetricProduct<T>;
  using Call::uplo, Call::m, Call::n, Call::alpha, Call::a, Call::lda, Call::b, Call::ldb,
      Call::beta, Call::c, Call::ldc;

  // Element (i, j) of A, of which one triangle is stored.
  T element(int64_t i, int64_t j) const {
    // With the upper triangle stored, element (2, 0) fails the test and is read mirrored, from a[0
    // + 2 * lda]. On the diagonal i < j is false, so an upper Hermitian matrix would give the
    // conjugate of the stored value; right() does not ask for it, as it skips k == j.
    if ((i < j) == (uplo == Uplo::upper)) return a[i + j * lda];
    return hermitian ? conj(a[j + i * lda]) : a[j + i * lda];
  }

  // beta * old + diagonal * x + rest; a zero beta takes nothing from the old element.
  template <class V>
  V finish(T diagonal, V x, V old, V rest) const {
    const bool clear = is_zero(beta);
    if constexpr (hermitian) {
      // The diagonal of a Hermitian matrix counts as real: its stored imaginary part is ignored,
      // and the real part stands twice so that fma treats both parts of x alike.
      const V factor = splat<V>(T{diagonal.re, diagonal.re});
      return clear ? fma(factor, x, rest) : fma(factor, x, scaled(old, splat<V>(beta))) + rest;
    } else {
      const V product = mul(splat<V>(diagonal), x);
      if (clear) return product + rest;
      if constexpr (Complex<T>)
        return (scaled(old, splat<V>(beta)) + product) + rest;
      else
        return fma(splat<V>(beta), old, product) + rest;
    }
  }

  // A stored element serves its own row and, mirrored, the row that is finished with it. Small
  // orders run on several columns at once; row i of B and C is x[i] and y[i]. Those around 8, of
  // which the compiler knows the order, are up to a fourth faster.
  static constexpr int small_order = 10;
  template <class Size>
  [[gnu::flatten]] void left_small(Size m) const {
    using V = Vec<T>;
    constexpr int lanes = V::lanes, round = sum_order<T>.stages[Complex<T> ? 0 : 1].step;
    // These orders add one term after the other, and nothing where there is no term.
    const bool single = Complex<T> && m >= 3 && m <= 5;
    V x[small_order], y[small_order];
    for (int64_t j = 0; j < n; j += lanes) {
      const int columns = std::min<int64_t>(lanes, n - j);
      load_columns(m, b + j * ldb, ldb, columns, x);
      if (is_zero(beta))
        std::fill_n(y, m, V{});
      else
        load_columns(m, c + j * ldc, ldc, columns, y);
      // For an upper triangle of order 3, row 0 is finished first, row 1 then adds to row 0, and
      // row 2 to rows 0 and 1. So y[i] still holds the old element of C when finish() applies
      // beta, and the rows in known already have theirs. In the opposite order beta would also
      // multiply products added before.
      for (int done = 0; done < m; ++done) {
        const int i = uplo == Uplo::upper ? done : m - 1 - done;
        const Range known = beside_diagonal(uplo, i, m);
        const T* const stored = a + i * lda;
        const V factor = scaled(x[i], splat<V>(alpha));
        // A call both adds a product to y[k] and returns the factors for the sum of row i, so it
        // must run exactly once for each k. Row i itself is not in known, so y[i] stays untouched
        // until finish().
        const auto term = [&](int64_t taken) {
          const int64_t k = known.begin + taken;
          const V element = splat<V>(stored[k]);
          y[k] = add_product<true>(y[k], factor, element);
          return Factors<V>{x[k], hermitian ? conj(element) : element};
        };
        const int64_t whole = single ? 0 : known.size() / round * round;
        const V sum = sum_across<lanes, V>(whole, known.size(), term);
        // Without a term the sum has to be plain zero: scaling it by alpha could give a negative
        // zero, or NaN for an infinite alpha.
        const bool alone = single && known.size() == 0;
        y[i] = finish(stored[i], factor, y[i], alone ? V{} : scaled(sum, splat<V>(alpha)));
      }
      store_columns(m, c + j * ldc, ldc, columns, y);
    }
  }

  // The same column by column, for any order.
  void left() const {
    for (int64_t j = 0; j < n; ++j) {
      const T* const x = b + j * ldb;
      T* const y = c + j * ldc;
      for (int64_t done = 0; done < m; ++done) {
        const int64_t i = uplo == Uplo::upper ? done : m - 1 - done;
        const Range known = beside_diagonal(uplo, i, m);
        const T factor = scaled(x[i], alpha);
        // The conjugation applies to the sum alone. update() gets the bare pointer, since the
        // stored elements belong as they are to the rows of known, while row i needs their mirror
        // images.
        const Line<T> stored{a + known.begin + i * lda, 1, hermitian};
        update(known.size(), factor, stored.at, y + known.begin, led_rows<T>(known.size()));
        const T sum = dot<sum_order<T>>(known.size(), x + known.begin, stored);
        const T old = is_zero(beta) ? T{} : y[i];
        y[i] = finish(a[i + i * lda], factor, old, scaled(sum, alpha));
      }
    }
  }

  // Several registers of rows go together, the last one with copies behind its rows.
  [[gnu::flatten]] void right() const {
    constexpr int lanes = Vec<T>::lanes, several = 4;
    for (int64_t i = 0; i < m; i += several * lanes) {
      // With 8 lanes and 70 rows the blocks begin at rows 0, 32 and 64 and have 4, 4 and 1
      // registers. The last one covers 6 rows, so there whole is false.
      const int64_t registers = std::min<int64_t>(several, (m - i + lanes - 1) / lanes);
      with_constant<1, several>(registers, [&](auto count) {
        const bool whole = i + count * lanes <= m;
        for (int64_t j = 0; j < n; ++j)
          whole ? right<count, true>(i, j) : right<count, false>(i, j);
      });
    }
  }
  template <int count, bool whole>
  void right(int64_t first, int64_t j) const {
    using V = Vec<T>;
    const auto rows = [=, this](const T* column, int r) {
      const int64_t i = first + r * V::lanes;
      return whole || r < count - 1 ? load<V>(column + i) : load_repeated<V>(column + i, m - i);
    };
    const T diagonal = a[j + j * lda];
    T own;
    if constexpr (hermitian)
      own = real_multiple(diagonal.re, alpha);
    else
      own = scaled(diagonal, alpha);
    V sum[count];
    EACH(r, count) {
      sum[r] = scaled(rows(b + j * ldb, r), splat<V>(own));
      if (is_zero(beta)) continue;
      const V old = rows(c + j * ldc, r);
      sum[r] = Complex<T> ? scaled(old, splat<V>(beta)) + sum[r]
                          : add_product<true>(sum[r], splat<V>(beta), old);
    }
    for (int64_t k = 0; k < n; ++k) {
      if (k == j) continue;
      const V factor = splat<V>(scaled(element(k, j), alpha));
      EACH(r, count) {
        const V x = rows(b + k * ldb, r);
        sum[r] = led_rows<T>(1) ? add_product<true>(sum[r], factor, x)
                                : add_product<true>(sum[r], x, factor);
      }
    }
    // In a block that is not whole, m - i can exceed the lanes: with 8 lanes and 10 rows left it
    // is 10 for the first register and 2 for the second. The first must be stored in full, the
    // second without its copies.
    EACH(r, count) {
      const int64_t i = first + r * V::lanes;
      store_partial(c + i + j * ldc, sum[r], whole ? V::lanes : m - i);
    }
  }
};

// ---- HERK, SYR2K and HER2K ----

// One column of a triangle of C: the rows beside the diagonal, and the diagonal.
template <class T, bool hermitian>
struct TriangleColumn {
  using Scalar = std::conditional_t<hermitian, Real<T>, T>;
  int64_t j;
  Range rows;
  // Points to row 0 of column j, not to the first row of the triangle, so row numbers of C index
  // it directly and c[j] is the diagonal.
  T* c;

  TriangleColumn(Uplo uplo, int64_t n, int64_t j, T* c, int64_t ldc)
      : j(j), rows(beside_diagonal(uplo, j, n)), c(c + j * ldc) {}

  // beta = 1 only makes a Hermitian diagonal real.
  void multiply(Scalar beta) const {
    if constexpr (hermitian) {
      if (!is_one(beta))
        scale(2 * rows.size(), 1, beta, reinterpret_cast<Scalar*>(c + rows.begin), 0);
      c[j] = {is_zero(beta) ? 0 : is_one(beta) ? c[j].re : beta * c[j].re, 0};
    } else if (!is_one(beta)) {
      scale(rows.size(), 1, beta, c + rows.begin, 0);
      scale(1, 1, beta, c + j, 0);
    }
  }
  // Gains factor * x.
  void add(T factor, const T* x) const {
    update(rows.size(), factor, x + rows.begin, c + rows.begin, led_rows<T>(rows.size()));
    // In HERK the diagonal gains a real number, and in HER2K the imaginary parts of the two
    // additions cancel. Dropping them at once leaves no rounding error behind.
    if constexpr (hermitian)
      c[j] = {c[j].re + mul(factor, x[j]).re, 0};
    else
      update(1, factor, x + j, c + j, led_rows<T>(1));
  }
};

}  // namespace

template <class T, bool hermitian>
void symm_unpacked(const SymmetricProduct<T>& x) {
  const auto [side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  if (m < 1 || n < 1 || (is_zero(alpha) && is_one(beta))) return;
  if (is_zero(alpha)) return scale(m, n, beta, c, ldc);
  // Field by field, as a copy in wide registers waits for the stores that have just made the
  // record.
  const SymmetricMultiplier<T, hermitian> product{
      {side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc}};
  if (side == Side::right)
    product.right();
  else
    m <= product.small_order ? with_size<7, 9>(m, [&](auto size) { product.left_small(size); })
                             : product.left();
}

template <class T>
void herk_unpacked(Uplo uplo, const MatrixProduct<T>& x) {
  const auto [op, opb, m, n, k, factor, a, lda, b, ldb, old_factor, c, ldc] = x;
  const Real<T> alpha = factor.re, beta = old_factor.re;
  constexpr SumPlan order = ColumnSums<T>::alone;
  if (n < 1 || (is_one(beta) && (is_zero(alpha) || k == 0))) return;
  const auto write = [&](T& old, T sum) {
    const T product = real_multiple(alpha, sum);
    old = is_zero(beta) ? product : fma(T{beta, beta}, old, product);
  };
  for (int64_t j = 0; j < n; ++j) {
    const TriangleColumn<T, true> column(uplo, n, j, c, ldc);
    // Without transposition beta goes in here, before any column is added. With it, write()
    // applies beta together with the finished sum, and scaling here too would apply it twice.
    if (is_zero(alpha) || !is_transposed(op)) column.multiply(beta);
    if (is_zero(alpha)) continue;
    if (!is_transposed(op)) {
      for (int64_t l = 0; l < k; ++l)
        if (const T x = a[j + l * lda]; !is_zero(x))
          column.add(conj(real_multiple(alpha, x)), a + l * lda);
      continue;
    }
    const T* const own = a + j * lda;
    for (int64_t i = column.rows.begin; i < column.rows.end; ++i)
      write(column.c[i], dot<order>(k, own, {a + i * lda, 1, true}));
    T squares{};
    for (int64_t l = 0; l < k; ++l) squares.re += fma(own[l].re, own[l].re, own[l].im * own[l].im);
    write(column.c[j], squares);
    column.c[j].im = 0;
  }
}

template <class T, bool hermitian>
void rank2k_unpacked(Uplo uplo, const MatrixProduct<T>& x) {
  const auto [op, opb, m, n, k, alpha, a, lda, b, ldb, old_factor, c, ldc] = x;
  const auto beta = scalar_of<hermitian>(old_factor);
  if (n < 1 || (is_one(beta) && (is_zero(alpha) || k == 0))) return;
  const auto conjugate = [](T x) { return hermitian ? conj(x) : x; };
  const auto write = [&](T& old, T first, T second) {
    if constexpr (hermitian) {
      // The second sum has the roles of A and B exchanged and takes the conjugate of alpha. Only
      // both together keep C Hermitian.
      const T product = scaled(first, alpha), other = scaled(second, conj(alpha));
      old = (is_zero(beta) ? product : fma(T{beta, beta}, old, product)) + other;
    } else if (Complex<T> || uplo == Uplo::upper || is_zero(beta)) {
      write_sum(first + second, alpha, beta, old);
    } else if constexpr (!Complex<T>) {
      // This rounds beta * old before the fma, whereas write_sum() rounds alpha times the sum and
      // has beta * old inside the fma. The last bits of the results can differ.
      old = fma(alpha, first + second, beta * old);
    }
  };
  for (int64_t j = 0; j < n; ++j) {
    const TriangleColumn<T, hermitian> column(uplo, n, j, c, ldc);
    if (is_zero(alpha) || !is_transposed(op)) column.multiply(beta);
    if (is_zero(alpha)) continue;
    if (!is_transposed(op)) {
      for (int64_t l = 0; l < k; ++l) {
        const T of_a = a[j + l * lda], of_b = b[j + l * ldb];
        if (is_zero(of_a) && is_zero(of_b)) continue;
        column.add(scaled(conjugate(of_b), alpha), a + l * lda);
        column.add(conjugate(scaled(of_a, alpha)), b + l * ldb);
      }
      continue;
    }
    // Joins the diagonal to the rows beside it. For order 5 and j = 2, an upper triangle has rows
    // 0 and 1 there and the loop runs from 0 to 2; a lower one has rows 3 and 4 and the loop runs
    // from 2 to 4.
    for (int64_t i = std::min(j, column.rows.begin); i < std::max(j + 1, column.rows.end); ++i)
      write(column.c[i], dot<sum_order<T>>(k, b + j * ldb, {a + i * lda, 1, hermitian}),
            dot<second_sum_order<T>>(k, a + j * lda, {b + i * ldb, 1, hermitian}));
    if constexpr (hermitian) column.c[j].im = 0;
  }
}

// The templates are defined in this source file, so other units can link only to what is
// instantiated here. Real types get the symmetric form alone, complex ones also the Hermitian form
// and HERK.
#define SYMMETRIC(p, T, hermitian)                                       \
  template void symm_unpacked<T, hermitian>(const SymmetricProduct<T>&); \
  template void rank2k_unpacked<T, hermitian>(Uplo, const MatrixProduct<T>&);
#define INSTANTIATE(p, T) SYMMETRIC(p, T, false)
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE
#define INSTANTIATE(p, T) \
  SYMMETRIC(p, T, true)   \
  template void herk_unpacked(Uplo, const MatrixProduct<T>&);
QEL_FOR_CZ(INSTANTIATE)
#undef INSTANTIATE
#undef SYMMETRIC

}  // namespace qel
