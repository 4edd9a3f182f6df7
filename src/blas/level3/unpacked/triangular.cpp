/*
 * Solves systems with a triangular matrix and multiplies by one, overwriting B in place. The
 * exported functions deal with empty sizes and a zero alpha, copy the call into a Triangular and
 * choose a method by side, transposition and size. Because B is input and output at once, the
 * direction of each loop is essential: a solve may use only rows or columns that are finished, a
 * product only those that still hold their old values. For few rows or columns the solves keep a
 * strip of B in registers from load to store. trsm_last_rows completes a left solve whose other
 * rows are already known.
 */
#include "base/dispatch.hpp"
#include "base/divided.hpp"
#include "base/export.hpp"
#include "blas/level2/column_sums.hpp"
#include "blas/level3/unpacked/few_rows.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"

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
  return lane_sum<ColumnSums<T>::alone>(n, start, [&]<class V>(int64_t i) {
    const V lead = load<V>(b + i);
    return Factors<V>{subtract ? -lead : lead, a.template get<V>(i)};
  });
}

template <class T>
void divide(int64_t rows, T* x, T by) {
  if constexpr (Complex<T>)
    for (int64_t i = 0; i < rows; ++i) x[i] = divided(x[i], by);
  else
    each_row<T>(0, rows, [&]<class V>(int64_t i) { store(x + i, load<V>(x + i) / splat<V>(by)); });
}

// One call together with the ways to carry it out. Storage may be a full or a packed triangle; the
// methods rely on a(j).at[i] being element (i, j), and i must lie within the stored triangle.
template <class T, class Storage>
struct Triangular : TriangularCall<T, Storage> {
  using Call = TriangularCall<T, Storage>;
  using Call::op, Call::diag, Call::m, Call::n, Call::alpha, Call::a, Call::b, Call::ldb;

  bool upper() const { return a.uplo == Uplo::upper; }
  bool unit() const { return diag == Diag::unit; }
  Range beside(int64_t j) const { return beside_diagonal(a.uplo, j, a.n); }
  T element(int64_t i, int64_t j) const {
    const T x = a(j).at[i];
    return is_conjugated(op) ? conj(x) : x;
  }
  // Transposition turns an upper triangle into a lower one and the reverse, so a stored upper
  // triangle with a transposed op counts as lower here.
  bool op_upper() const { return upper() != is_transposed(op); }
  T op_element(int64_t i, int64_t j) const {
    return is_transposed(op) ? element(j, i) : element(i, j);
  }
  // Rows of column j of A as they enter a sum.
  Line<T> column(int64_t j, int64_t from) const { return {a(j).at + from, 1, is_conjugated(op)}; }

  void solve_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      if (!is_one(alpha)) scale(m, 1, alpha, x, ldb);
      // A solved row is taken out of the rows that remain. For a lower triangle with rows (2) and
      // (3, 4) and the right side (4, 14), x[0] = 4 / 2 = 2, row 1 becomes 14 - 2 * 3 = 8, and
      // x[1] = 8 / 4 = 2. An upper triangle starts from its last row.
      each_index(m, !upper(), [&](int64_t k) {
        if (!unit()) x[k] = divided(x[k], element(k, k));
        const Range rest = beside(k);
        update(rest.size(), -x[k], a(k).at + rest.begin, x + rest.begin,
               led_rows<T>(rest.size(), 8));
      });
    }
  }
  void solve_left_transposed() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      each_index(m, upper(), [&](int64_t i) {
        const Range known = beside(i);
        // Alpha reaches an element just before its own sum. The elements in known are final and
        // include it, so scaling the column beforehand is not needed.
        const T rest = add_dot<true>(known.size(), scaled(x[i], alpha), x + known.begin,
                                     column(i, known.begin));
        x[i] = unit() ? rest : divided(rest, element(i, i));
      });
    }
  }
  // Both for few rows, with the columns of B in lanes: an element takes the same steps as alone.
  // Each row waits for the one before, so two registers of columns go side by side.
  static constexpr int64_t few_rows = 128;
  void solve_few_rows() const {
    solve_few_rows([](const T*, int, Vec<T>*) {});
  }
  // prepare(b, columns, x) may change the rows x of the columns of B that begin at b. The compiler
  // knows how many rows there are when a register has more; up to three stay in registers, so there
  // it also knows which they are.
  template <class Prepare>
  void solve_few_rows(const Prepare& prepare) const {
    const bool across = is_transposed(op);
    with_size<1, std::max(3, Vec<T>::lanes - 1)>(m, [&](auto rows) {
      constexpr int known = constant_size<decltype(rows)>;
      // The two flags travel as one number: bit 0 is transposed and bit 1 is upper. Form 2 is an
      // upper triangle without transposition.
      if constexpr (0 < known && known <= 3)
        with_constant<0, 3>(across + 2 * upper(), [&](auto form) {
          solve_few_rows(rows, Constant<form % 2 == 1>{}, Constant<form / 2 == 1>{}, prepare);
        });
      else
        solve_few_rows(rows, across, upper(), prepare);
    });
  }
  template <class Size, class Transposed, class Upper, class Prepare>
  void solve_few_rows(Size rows, Transposed transposed, Upper upper, const Prepare& prepare) const {
    constexpr int lanes = Vec<T>::lanes;
    int64_t j = 0;
    // The second register of a pair may be partly filled but is never empty. With 4 lanes, 13
    // columns go as 8 and 5, both in pairs, while 12 go as a pair and a single register.
    for (; n - j > lanes; j += 2 * lanes) solve_lanes<2>(rows, transposed, upper, j, prepare);
    if (j < n) solve_lanes<1>(rows, transposed, upper, j, prepare);
  }
  template <int vectors, class Size, class Transposed, class Upper, class Prepare>
  [[gnu::flatten]] void solve_lanes(Size rows, Transposed transposed, Upper upper, int64_t j,
                                    const Prepare& prepare) const {
    using V = Vec<T>;
    constexpr int fixed = constant_size<Size>;
    const int64_t m = rows;
    V x[vectors][fixed > 0 ? fixed : few_rows];
    const auto each_vector = [&](const auto& step) {
      EACH(v, vectors) {
        const int64_t first = j + v * V::lanes;
        const bool whole = v + 1 < vectors;
        step(x[v], b + first * ldb, whole ? V::lanes : int(std::min<int64_t>(V::lanes, n - first)));
      }
    };
    each_vector([&](V* x, const T* from, int columns) {
      load_columns(int(m), from, ldb, columns, x);
      prepare(from, columns, x);
      // What prepare() changed is scaled along with the rest. Transposed complex rows are
      // multiplied even by an alpha of one, as in solve_left_transposed(), because a complex
      // product with one can still change signs of zeros or spread a NaN.
      if (!is_one(alpha) || (Complex<T> && transposed))
        for (int64_t i = 0; i < m; ++i) x[i] = scaled(x[i], splat<V>(alpha));
    });
    // Lower without transposition and upper with it both make op(A) lower, which is solved from
    // row 0; the other two cases start at the last row.
    each_index(m, upper == transposed, [&](int64_t i) {
      const Range known = beside_diagonal(upper ? Uplo::upper : Uplo::lower, i, m);
      const Line<T> factors = column(i, known.begin);
      V solved[vectors];
      EACH(v, vectors) {
        V sum = x[v][i];
        if (transposed) sum = less_dot(known.size(), sum, x[v] + known.begin, factors);
        if (!unit()) sum = divided_lanes(sum, element(i, i));
        x[v][i] = solved[v] = sum;
      }
      // A transposed solve gathers the known rows into the sum of row i, so nothing is left to
      // take out of the rows still to come.
      if (transposed) return;
      EACH(v, vectors) {
        V* const others = x[v] + known.begin;
        const V taken = -solved[v];
        const int64_t led = led_rows<T>(known.size(), 8);
        for (int64_t r = 0; r < led; ++r)
          others[r] = add_product<true>(others[r], taken, splat<V>(factors.at[r]));
        for (int64_t r = led; r < known.size(); ++r)
          others[r] = add_product<true>(others[r], splat<V>(factors.at[r]), taken);
      }
    });
    each_vector(
        [&](const V* x, T* to, int columns) { store_columns(int(m), to, ldb, columns, x); });
  }
  static Vec<T> divided_lanes(Vec<T> x, T by) {
    if constexpr (std::same_as<T, ComplexFloat>) {  // as divided() does it, in double precision
      using Wide = Vec<ComplexDouble>;
      const double re = by.re, im = by.im;
      const auto square = splat<Vec<double>>(rounded(re * re) + rounded(im * im));
      const auto half = [&](Vec<T, 2> h) {
        const Wide wide{widened(Vec<float, 4>{h.v}).v};
        // This is x times the conjugate of by, before the division by the squared magnitude. For
        // (4 + 2i) / (1 + i) the parts are 4 + 2 = 6 and 2 - 4 = -2, and divided by 2 they give 3
        // - i. In double precision the squares of finite floats cannot overflow.
        const Wide sum = multiply_parts(wide, splat<Wide>(ComplexDouble{re, re})) +
                         multiply_parts(swap_parts(wide), splat<Wide>(ComplexDouble{im, -im}));
        return narrowed(Vec<double>{sum.v} / square);
      };
      const auto low = half(half_of<0>(x)), high = half(half_of<1>(x));
      return {(typename Vec<T>::Native)_mm256_set_m128((__m128)high.v, (__m128)low.v)};
    } else if constexpr (Complex<T>) {
      T each[Vec<T>::lanes];
      EACH(i, Vec<T>::lanes) each[i] = divided(x[i], by);
      return load<Vec<T>>(each);
    } else {
      return x / splat<Vec<T>>(by);
    }
  }
  // add_dot<true> for all lanes.
  static Vec<T> less_dot(int64_t n, Vec<T> sum, const Vec<T>* b, Line<T> a) {
    using V = Vec<T>;
    const auto term = [&](int64_t l) { return Factors<V>{-b[l], a.template repeated<V>(l)}; };
    if constexpr (Complex<T>) {
      constexpr int step = std::same_as<T, ComplexFloat> ? 8 : 4;
      return sum_across<4, V>(n / step * step, n, term, sum);
    } else {
      constexpr bool wide = std::same_as<T, double>;
      int64_t l = 0;
      // Terms go in rounds: of 23, the first 16 go here, then double takes 4 in the next loop and
      // 3 singly, while float takes 7 singly. part[0] starts from the sum so far, the other
      // entries from zero.
      if (n >= 16) {
        V part[16] = {sum};
        for (; n - l >= 16; l += 16)
          EACH(p, 16) part[p] = fnma(b[l + p], splat<V>(a[l + p]), part[p]);
        // Accumulators first, then their lanes.
        constexpr int lanes = V::lanes;
        // The lanes of a register are different columns of B here, so the entries of part play the
        // role that lanes have in the sum of one column. With 4 lanes of double, entry 0 becomes
        // (0 + 4) + (8 + 12); the 4 entries left are then folded to 2 and to 1.
        EACH(p, lanes) {
          part[p] = part[p] + part[p + lanes];
          if constexpr (wide) part[p] = part[p] + (part[p + 2 * lanes] + part[p + 3 * lanes]);
        }
#pragma GCC unroll 3
        for (int half = lanes / 2; half > 0; half /= 2)
          EACH(p, half) part[p] = part[p] + part[p + half];
        sum = part[0];
      }
      if (wide && n - l >= 4) {
        V part[4] = {sum};
        for (; n - l >= 4; l += 4)
          EACH(p, 4) part[p] = part[p] - b[l + p] * splat<V>(a[l + p]);
        sum = (part[0] + part[2]) + (part[1] + part[3]);
      }
      for (; l < n; ++l) sum = sum - b[l] * splat<V>(a[l]);
      return sum;
    }
  }
  void solve_right() const {
    const bool transposed = is_transposed(op);
    // Alpha may be applied before or after the solve because the solve is linear. It must be one
    // of the two and not both, so the transposed case waits until the last column is done.
    if (!transposed && !is_one(alpha)) scale(m, n, alpha, b, ldb);
    each_index(n, op_upper(), [&](int64_t j) {
      add_columns(
          j, !transposed || !upper(), [&](int64_t k) { return -op_element(k, j); },
          [&](int64_t k) {
            return transposed ? led_rows<T>(m, pair_group(j, k)) : led_rows<T>(m);
          });
      if (!unit()) divide(m, b + j * ldb, op_element(j, j));
    });
    if (transposed && !is_one(alpha)) scale(m, n, alpha, b, ldb);
  }
  // The same with registers of rows from every column.
  void solve_right_few() const {
    int64_t i = 0;
    for (; m - i > Vec<T>::lanes; i += 2 * Vec<T>::lanes) solve_rows<2>(i);
    if (i < m) solve_rows<1>(i);
  }
  template <int vectors>
  [[gnu::flatten]] void solve_rows(int64_t first) const {
    using V = Vec<T>;
    const bool transposed = is_transposed(op);
    V x[few_rows][vectors];
    const auto each_vector = [&](const auto& step) {
      EACH(v, vectors) step(v, first + v * V::lanes);
    };
    for (int64_t k = 0; k < n; ++k)
      each_vector([&](int v, int64_t i) {
        x[k][v] = load_repeated<V>(b + i + k * ldb, m - i);
        if (!transposed && !is_one(alpha)) x[k][v] = scaled(x[k][v], splat<V>(alpha));
      });
    each_index(n, op_upper(), [&](int64_t j) {
      const Range others = beside_diagonal(op_upper() ? Uplo::upper : Uplo::lower, j, n);
      V sum[vectors];
      EACH(v, vectors) sum[v] = x[j][v];
      each_index(others.size(), !transposed || !upper(), [&](int64_t k) {
        k += others.begin;
        // Both branches address op_element(k, j): transposed, it is stored in row j of column k of
        // A. The Line adds the conjugation.
        const T* const stored = transposed ? a(k).at + j : a(j).at + k;
        const V factor = Line<T>{stored, 1, is_conjugated(op)}.template repeated<V>(0);
        const int64_t led = transposed ? led_rows<T>(m, pair_group(j, k)) : led_rows<T>(m);
        EACH(v, vectors)
          if constexpr (!Complex<T>)
            sum[v] = fnma(factor, x[k][v], sum[v]);
          else
            sum[v] = first + v * V::lanes < led ? add_product<true>(sum[v], -factor, x[k][v])
                                                : add_product<true>(sum[v], x[k][v], -factor);
      });
      EACH(v, vectors) x[j][v] = unit() ? sum[v] : divided_lanes(sum[v], op_element(j, j));
    });
    for (int64_t k = 0; k < n; ++k)
      each_vector([&](int v, int64_t i) {
        if (transposed && !is_one(alpha)) x[k][v] = scaled(x[k][v], splat<V>(alpha));
        store_partial(b + i + k * ldb, x[k][v], m - i);
      });
  }
  // Column k is taken out of the others in pairs of columns; one without a partner goes by eight
  // rows instead of four.
  int pair_group(int64_t j, int64_t k) const {
    // For a lower triangle of order 4 and k = 0, the others are columns 1 to 3. Columns 1 and 2
    // form a pair and give 4; column 3 is the last of an odd number and gives 8.
    const Range others = beside(k);
    return j == others.end - 1 && others.size() % 2 ? 8 : 4;
  }

  void multiply_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      // x[k] must still be the old element when its turn comes. With upper rows (2, 3) and (4), x
      // = (1, 5) and alpha = 1, k = 0 makes x[0] = 2; k = 1 then adds 5 * 3, which makes 17, and
      // sets x[1] = 20.
      each_index(m, upper(), [&](int64_t k) {
        if (!Complex<T> && is_zero(x[k])) return;
        const T factor = upper() && k == 0 ? mul(x[k], alpha) : scaled(x[k], alpha);
        const Range rest = beside(k);
        update(rest.size(), factor, a(k).at + rest.begin, x + rest.begin, led_rows<T>(rest.size()));
        x[k] = unit() ? factor : mul(element(k, k), factor);
      });
    }
  }
  void multiply_left_transposed() const {
    constexpr bool is_z = std::same_as<T, ComplexDouble>;
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      // Row i needs the old elements in the rows beside its diagonal, so it is overwritten before
      // those rows are.
      each_index(m, !upper(), [&](int64_t i) {
        T sum = x[i];
        if (!unit())
          sum = is_z && is_conjugated(op) ? mul(sum, element(i, i)) : mul(element(i, i), sum);
        const Range rest = beside(i);
        sum = add_dot<false>(rest.size(), sum, x + rest.begin, column(i, rest.begin));
        x[i] = scaled(sum, alpha);
      });
    }
  }
  void multiply_right() const {
    const bool transposed = is_transposed(op);
    // A transposed lower triangle exchanges the factors of the diagonal.
    const bool exchanged =
        transposed && !upper() && (std::same_as<T, ComplexFloat> || is_conjugated(op));
    // Column j draws on columns that are overwritten after it: the later ones if op(A) is lower,
    // the earlier ones if it is upper.
    each_index(n, !op_upper(), [&](int64_t j) {
      const T factor = unit()      ? alpha
                       : exchanged ? scaled(alpha, op_element(j, j))
                                   : scaled(op_element(j, j), alpha);
      // The column's own factor has to come first. Once the other columns are added, with alpha
      // already in their factors, it would multiply them too.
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
    const Range others = beside_diagonal(op_upper() ? Uplo::upper : Uplo::lower, j, n);
    // Rows are the outer loop, so a piece of column j stays in a register while all the other
    // columns are added, and is stored once.
    each_row<T>(0, m, [&]<class V>(int64_t i) {
      V sum = load<V>(b + i + j * ldb);
      for (int64_t taken = 0; taken < others.size(); ++taken) {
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
void trsm_unpacked(const TriangularCall<T>& x) {
  const auto [side, op, diag, m, n, alpha, a, b, ldb] = x;
  if (m < 1 || n < 1) return;
  // A zero alpha leaves only zeros in B, whatever the triangle holds, so the triangle is not read.
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  // Field by field, as a copy in wide registers waits for the stores that have just made the
  // record.
  const Triangular<T, FullTriangle<const T>> problem{{side, op, diag, m, n, alpha, a, b, ldb}};
  if constexpr (!std::same_as<T, ComplexDouble>)  // those divide one by one
    if (side == Side::right && n <= problem.few_rows) return problem.solve_right_few();
  if (side == Side::right) return problem.solve_right();
  // One column alone would leave most lanes idle.
  if (m <= (n > 1 ? problem.few_rows : Complex<T> ? 0 : 16)) return problem.solve_few_rows();
  is_transposed(op) ? problem.solve_left_transposed() : problem.solve_left();
}

template <class T>
void trsm_last_rows(const TriangularCall<T>& x, int64_t solved) {
  const auto [side, op, diag, m, n, alpha, triangle, b, ldb] = x;
  const auto [a, order, lda, uplo] = triangle;
  const int64_t rest = m - solved;
  // An upper triangle is solved from its last row.
  const bool forward = (uplo == Uplo::lower) != is_transposed(op);
  // Of 10 rows with 7 solved, a forward solve has rows 7 to 9 left and knows those from 0; a
  // backward one has rows 0 to 2 left and knows those from 3.
  const int64_t first = forward ? solved : 0, known = forward ? 0 : rest;
  const T* const factor = is_transposed(op) ? a + known + first * lda : a + first + known * lda;
  const T one{1}, minus{-1};  // -one would have a negative zero
  // The triangle left over begins on the diagonal at row first. Its alpha is one, and the alpha of
  // the call is not applied here, so these rows of B must already be scaled.
  const Triangular<T, FullTriangle<const T>> last{
      {side, op, diag, rest, n, one, {a + first * (lda + 1), rest, lda, uplo}, b + first, ldb}};
  // With many known rows their product is subtracted in memory, followed by an ordinary solve.
  // With fewer, it is subtracted in registers right after the load; there rest must not exceed
  // few_rows, which sizes the array of rows.
  if (solved > most_terms_in_lanes<T>(op)) {
    gemm_unpacked<T>(
        {op, Op::none, rest, n, solved, minus, factor, lda, b + known, ldb, one, b + first, ldb});
    return trsm_unpacked<T>(last);
  }
  last.solve_few_rows([=](const T* rows, int columns, Vec<T>* x) __attribute__((noinline)) {
    // The array is sized for Op::none, so the limit for a transposed op must not be larger. The
    // pointer in rows stands at row first of B, and the offset below moves it to the known rows of
    // the same columns.
    Vec<T> others[most_terms_in_lanes<T>(Op::none)];
    load_columns(int(solved), rows - first + known, ldb, columns, others);
    multiply_rows(op, int(rest), solved, minus, factor, lda, others, one, x);
  });
}

template <class T, class Storage>
void trmm_unpacked(const TriangularCall<T, Storage>& x) {
  const auto [side, op, diag, m, n, alpha, a, b, ldb] = x;
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const Triangular<T, Storage> problem{{side, op, diag, m, n, alpha, a, b, ldb}};
  if (side == Side::right)
    problem.multiply_right();
  else
    is_transposed(op) ? problem.multiply_left_transposed() : problem.multiply_left();
}

// Products accept a packed triangle too, while both solves are instantiated for full storage
// alone.
#define INSTANTIATE(p, T)                                          \
  template void trsm_unpacked(const TriangularCall<T>&);           \
  template void trsm_last_rows(const TriangularCall<T>&, int64_t); \
  template void trmm_unpacked(const TriangularCall<T>&);           \
  template void trmm_unpacked(const TriangularCall<T, PackedTriangle<const T>>&);
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
