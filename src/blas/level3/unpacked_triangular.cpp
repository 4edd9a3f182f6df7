/*
 * Solves triangular systems and multiplies by triangular matrices, overwriting B with the result.
 * trsm_unpacked and trmm_unpacked settle empty sizes and a zero alpha, then build a Triangular
 * from their arguments and call the method that suits the side and the transposition. Since B is
 * input and output at once, the direction of each walk matters: a solve begins at the row or
 * column that depends on no other, a product at the one whose old value no later step needs.
 * Methods for the left side handle the columns of B independently, while those for the right side
 * combine whole columns through add_columns.
 */
#include "base/divided.hpp"
#include "base/export.hpp"
#include "blas/level3/columns.hpp"
#include "blas/level3/scale.hpp"
#include "blas/level3/unpacked.hpp"
#include "blas/level3/unpacked_rows.hpp"

namespace qel {
namespace {

// step(i) for 0 to n - 1 in either direction.
template <class Step>
void each_index(int64_t n, bool ascending, const Step& step) {
  for (int64_t i = 0; i < n; ++i) step(ascending ? i : n - 1 - i);
}

// start plus or minus the products b[i] * a[i].
template <bool subtract, class T>
T add_dot(int64_t n, T start, const T* b, Line<T> a) {
  constexpr SumPlan order = std::same_as<T, float>    ? plan({2, 8, 16, fused})
                            : std::same_as<T, double> ? plan({4, 4, 16, fused}, {1, 4, 4, separate})
                            : std::same_as<T, ComplexFloat> ? plan({1, 4, 8})
                                                            : plan({2, 2, 4});
  return lane_sum<order>(n, start, [&]<class V>(int64_t i) {
    const V lead = load<V>(b + i);
    // Negating one factor turns the subtraction into an addition, so both uses go through the same
    // summation order.
    return Factors<V>{subtract ? -lead : lead, a.template get<V>(i)};
  });
}

template <class T>
void divide(int64_t rows, T* x, T by) {
  // Real elements are divided by the diagonal, not multiplied by its reciprocal, which would round
  // twice. Complex ones go singly through divided().
  if constexpr (Complex<T>)
    for (int64_t i = 0; i < rows; ++i) x[i] = divided(x[i], by);
  else
    each_row<T>(0, rows, [&]<class V>(int64_t i) { store(x + i, load<V>(x + i) / splat<V>(by)); });
}

// One call's arguments with the triangle A in either storage. A has order m on the left side and n
// on the right; B is m by n and is changed through the pointer even though the methods are const.
template <class T, class Storage>
struct Triangular {
  Op op;
  Diag diag;
  int64_t m, n;
  T alpha;
  Storage a;
  T* b;
  int64_t ldb;

  bool upper() const { return a.uplo == Uplo::upper; }
  bool unit() const { return diag == Diag::unit; }
  Rows beside(int64_t j) const { return beside_diagonal(a.uplo, j, a.n); }
  // Here i and j are places in A as stored, so they must lie in its stored triangle; op_element
  // takes places in op(A) and exchanges them if needed.
  T element(int64_t i, int64_t j) const {
    const T x = a(j).at[i];
    return is_conjugated(op) ? conj(x) : x;
  }
  // Transposition turns an upper triangle into a lower one and the reverse; the right-side methods
  // choose their direction by this.
  bool op_upper() const { return upper() != is_transposed(op); }
  T op_element(int64_t i, int64_t j) const {
    return is_transposed(op) ? element(j, i) : element(i, j);
  }
  // Rows of column j of A as they enter a sum.
  Line<T> column(int64_t j, int64_t from) const { return {a(j).at + from, 1, is_conjugated(op)}; }

  // Substitution by columns of A: once x[k] is final, its multiple of column k is taken from the
  // rows not yet solved. With a lower A and m = 3, row 2 loses one product in step 0 and another
  // in step 1 before its own division.
  void solve_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      if (!is_one(alpha)) scale(m, 1, alpha, x, ldb);
      each_index(m, !upper(), [&](int64_t k) {
        if (!unit()) x[k] = divided(x[k], element(k, k));
        const Rows rest = beside(k);
        update(rest.count(), -x[k], a(k).at + rest.begin, x + rest.begin,
               led_rows<T>(rest.count(), 8));
      });
    }
  }
  void solve_left_transposed() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      // Row i of op(A) is column i of A, so each unknown takes one dot product with those already
      // solved. An upper A becomes lower and is solved from row 0 down.
      each_index(m, upper(), [&](int64_t i) {
        const Rows known = beside(i);
        // Alpha can be applied here because x[i] still holds its right-hand side; the entries in
        // known are solutions and already include it.
        const T rest = add_dot<true>(known.count(), scaled(x[i], alpha), x + known.begin,
                                     column(i, known.begin));
        x[i] = unit() ? rest : divided(rest, element(i, i));
      });
    }
  }
  // Both for few rows, with the columns of B in lanes: an element takes the same steps as alone.
  // Sums are shorter than the first round of add_dot.
  static constexpr int64_t few_rows = std::floating_point<T> ? 16 : 0;
  void solve_few_rows() const {
    using V = Vec<T>;
    const bool transposed = is_transposed(op);
    for (int64_t j = 0; j < n; j += V::lanes) {
      const int columns = std::min<int64_t>(V::lanes, n - j);
      V x[few_rows];
      load_columns(int(m), b + j * ldb, ldb, columns, x);
      if (!is_one(alpha))
        for (int64_t i = 0; i < m; ++i) x[i] = x[i] * splat<V>(alpha);
      // x[i] holds row i of several columns of B. The direction is that of solve_left or
      // solve_left_transposed, whichever this call replaces.
      each_index(m, upper() == transposed, [&](int64_t i) {
        const auto [begin, end] = beside(i);
        const T* const factors = a(i).at;
        const auto less = [&](V sum, int64_t l) { return sum - x[l] * splat<V>(factors[l]); };
        V sum = x[i];
        // Without transposition, l starts at the end and both summing loops are skipped; the row
        // then gets its updates from the loop over r in earlier steps.
        int64_t l = transposed ? begin : end;
        if (std::same_as<T, double> && end - l >= 4) {
          // Four partial sums, the first of which starts from the right-hand side. With six terms,
          // one round takes four, the parts are joined, and the last two are subtracted singly.
          // Changing this order changes the rounding.
          V part[4] = {sum};
          for (; end - l >= 4; l += 4)
#pragma GCC unroll 4
            for (int q = 0; q < 4; ++q) part[q] = less(part[q], l + q);
          sum = (part[0] + part[2]) + (part[1] + part[3]);
        }
        for (; l < end; ++l) sum = less(sum, l);
        x[i] = sum = unit() ? sum : sum / splat<V>(factors[i]);
        if (!transposed)
          for (int64_t r = begin; r < end; ++r) x[r] = fnma(sum, splat<V>(factors[r]), x[r]);
      });
      store_columns(int(m), b + j * ldb, ldb, columns, x);
    }
  }
  void solve_right() const {
    const bool transposed = is_transposed(op);
    // The solution is linear in B, so alpha may come before the solve or after it; the two differ
    // in rounding.
    if (!transposed && !is_one(alpha)) scale(m, n, alpha, b, ldb);
    each_index(n, op_upper(), [&](int64_t j) {
      // Column j loses its products with the columns solved before it, and only then is it divided
      // by the diagonal element.
      add_columns(
          j, !transposed || !upper(), [&](int64_t k) { return -op_element(k, j); },
          [&](int64_t k) {
            return transposed ? led_rows<T>(m, pair_group(j, k)) : led_rows<T>(m);
          });
      if (!unit()) divide(m, b + j * ldb, op_element(j, j));
    });
    if (transposed && !is_one(alpha)) scale(m, n, alpha, b, ldb);
  }
  // Column k is taken out of the others in pairs of columns; one without a partner goes by eight
  // rows instead of four.
  int pair_group(int64_t j, int64_t k) const {
    // For an upper A and k = 5, the others are columns 0 to 4. Column 4 has no partner and gets 8;
    // the rest get 4.
    const Rows others = beside(k);
    return j == others.end - 1 && others.count() % 2 ? 8 : 4;
  }

  void multiply_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      // For an upper A, step k changes rows 0 to k, so x[k + 1] is still the old value when its
      // turn comes. The opposite direction would multiply values already updated.
      each_index(m, upper(), [&](int64_t k) {
        // A real zero also keeps infinities and NaNs in column k of A out of the result; complex
        // zeros are still multiplied.
        if (!Complex<T> && is_zero(x[k])) return;
        const T factor = upper() && k == 0 ? mul(x[k], alpha) : scaled(x[k], alpha);
        const Rows rest = beside(k);
        update(rest.count(), factor, a(k).at + rest.begin, x + rest.begin,
               led_rows<T>(rest.count()));
        x[k] = unit() ? factor : mul(element(k, k), factor);
      });
    }
  }
  void multiply_left_transposed() const {
    constexpr bool is_z = std::same_as<T, ComplexDouble>;
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      // Row i reads rows on one side of it that must still be old: for a lower A those below,
      // hence upwards from row 0. Alpha is applied last, to the whole sum.
      each_index(m, !upper(), [&](int64_t i) {
        T sum = x[i];
        if (!unit())
          sum = is_z && is_conjugated(op) ? mul(sum, element(i, i)) : mul(element(i, i), sum);
        const Rows rest = beside(i);
        sum = add_dot<false>(rest.count(), sum, x + rest.begin, column(i, rest.begin));
        x[i] = scaled(sum, alpha);
      });
    }
  }
  void multiply_right() const {
    const bool transposed = is_transposed(op);
    // A transposed lower triangle exchanges the factors of the diagonal.
    const bool exchanged =
        transposed && !upper() && (std::same_as<T, ComplexFloat> || is_conjugated(op));
    // For an upper op(A), column j needs the old columns before it, so the walk starts at the last
    // column.
    each_index(n, !op_upper(), [&](int64_t j) {
      const T factor = unit()      ? alpha
                       : exchanged ? scaled(alpha, op_element(j, j))
                                   : scaled(op_element(j, j), alpha);
      // This must come before add_columns, whose products already contain alpha and must not be
      // multiplied by the diagonal.
      if (!transposed || !is_one(factor)) multiply(m, factor, b + j * ldb, led_rows<T>(m, 8));
      add_columns(
          j, !transposed || upper(), [&](int64_t k) { return scaled(op_element(k, j), alpha); },
          [&](int64_t) { return led_rows<T>(m, transposed ? 4 : 1); });
    });
  }

  // Column j of B gains factor(k) times column k, for all k beside the diagonal of op(A). The
  // factor leads in the first led(k) rows.
  template <class Factor, class Led>
  void add_columns(int64_t j, bool ascending, const Factor& factor, const Led& led) const {
    const Rows others = beside_diagonal(op_upper() ? Uplo::upper : Uplo::lower, j, n);
    // The sum for a group of rows stays in a register through all k, so column j is loaded and
    // stored once. Column j is not among the others, so storing it cannot alter a source.
    each_row<T>(0, m, [&]<class V>(int64_t i) {
      V sum = load<V>(b + i + j * ldb);
      for (int64_t taken = 0; taken < others.count(); ++taken) {
        const int64_t k = ascending ? others.begin + taken : others.end - 1 - taken;
        const V by = splat<V>(factor(k)), x = load<V>(b + i + k * ldb);
        sum = !Complex<T> || i < led(k) ? add_product<true>(sum, by, x)
                                        : add_product<true>(sum, x, by);
      }
      store(b + i + j * ldb, sum);
    });
  }
};

}  // namespace

template <class T>
void trsm_unpacked(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                   const T* a, int64_t lda, T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  // With a zero alpha, scale() writes zeros without reading B, and A is not read either.
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const bool left = side == Side::left;
  // The order of A follows from the side: it meets the rows of B on the left and the columns on
  // the right.
  const Triangular<T, FullTriangle<const T>> problem{
      op, diag, m, n, alpha, {a, left ? m : n, lda, uplo}, b, ldb};
  if (!left) return problem.solve_right();
  if constexpr (!Complex<T>)
    if (m <= problem.few_rows) return problem.solve_few_rows();
  is_transposed(op) ? problem.solve_left_transposed() : problem.solve_left();
}

template <class T, class Storage>
void trmm_unpacked(Side side, Op op, Diag diag, int64_t m, int64_t n, T alpha, Storage a, T* b,
                   int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const Triangular<T, Storage> problem{op, diag, m, n, alpha, a, b, ldb};
  if (side == Side::right)
    problem.multiply_right();
  else
    is_transposed(op) ? problem.multiply_left_transposed() : problem.multiply_left();
}

#define INSTANTIATE(p, T)                                                                       \
  template void trsm_unpacked(Side, Uplo, Op, Diag, int64_t, int64_t, T, const T*, int64_t, T*, \
                              int64_t);                                                         \
  template void trmm_unpacked(Side, Op, Diag, int64_t, int64_t, T, FullTriangle<const T>, T*,   \
                              int64_t);                                                         \
  template void trmm_unpacked(Side, Op, Diag, int64_t, int64_t, T, PackedTriangle<const T>, T*, \
                              int64_t);
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
