/*
 * Checks solvers for tridiagonal systems: elimination from both ends without row exchanges, in
 * separate steps or one call, solves from given factors, and a pivoting solver for real types. The
 * accuracy tests expand the diagonals, or the product of the factors, into a wide Dense matrix,
 * solve on a copy of the right-hand side and bound the residual. Factoring overwrites its
 * diagonals, so the Dense matrix is made before it. Other tests compare bits between calls with
 * different numbers of columns, or check which pivot info names and what is left untouched.
 */
#include "kernel_api/tridiagonal.hpp"

#include <vector>

#include "core_api/verbose.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(dttrfb, qel_lapack_ps_avx2_, dttrfb)
QEL_ROUTINE(dtsvb, qel_lapack_ps_avx2_, dtsvb)
QEL_ROUTINE(dttrsb, qel_lapack_ps_avx2_x, dttrsb)
QEL_ROUTINE(gtts2, qel_lapack_ps_avx2_, gtts2)
QEL_ROUTINE(ptts2, qel_lapack_ps_avx2_, ptts2)
QEL_REAL_ROUTINE(gtsv, qel_lapack_ps_avx2_, gtsv_small)

// A matrix in full and wide; what lies outside the diagonals is 0.
template <class T>
struct Dense {
  explicit Dense(int64_t n) : n(n), all(n * n) {}
  Wide<T>& operator()(int64_t i, int64_t j) { return all[i + j * n]; }
  // Element (i, j) of op(A): the transposed operations read (j, i), and 'C' conjugates it as well.
  Wide<T> at(char op, int64_t i, int64_t j) const {
    const Wide<T> x = op == 'N' ? all[i + j * n] : all[j + i * n];
    return op == 'C' ? conjugate<T>(x) : x;
  }
  int64_t n;
  std::vector<Wide<T>> all;
};

// The largest |op(A) * x - b| over all rows, in units of the last place of a row of |op(A)| times
// the largest element of x.
template <class T>
long double residual(const Dense<T>& a, char op, const Matrix<T>& x, const Matrix<T>& b) {
  long double largest = 0;
  for (int64_t j = 0; j < x.cols; ++j) {
    long double tallest = 0;
    for (int64_t i = 0; i < a.n; ++i) tallest = std::max(tallest, std::abs(wide(x(i, j))));
    for (int64_t i = 0; i < a.n; ++i) {
      // The sum starts at -b and gathers op(A) * x in wide arithmetic, so that what remains is the
      // error of the solution and hardly that of the check. |b| is part of the size it is measured
      // by.
      Wide<T> sum = -wide(b(i, j));
      long double size = std::abs(sum);
      for (int64_t k = 0; k < a.n; ++k) {
        sum += a.at(op, i, k) * wide(x(k, j));
        size += std::abs(a.at(op, i, k)) * tallest;
      }
      const long double gap = std::abs(sum) / (size * epsilon<T>);
      if (!(gap <= largest)) largest = gap;
    }
  }
  return largest;
}

// Diagonals that the plain elimination is safe with.
template <class T>
struct Diagonals {
  // The shift by 4 keeps the pivots large beside the other two diagonals. The test with pivoting
  // takes it out again.
  Diagonals(int64_t n, Random& random) : n(n), dl(n - 1), d(n), du(n - 1) {
    for (auto* a : {&dl, &d, &du}) random.fill(*a);
    for (T& x : d) x = x + T{4};
  }
  Dense<T> dense() const {
    Dense<T> a(n);
    for (int64_t i = 0; i < n; ++i) {
      a(i, i) = wide(d[i]);
      if (i + 1 < n) a(i + 1, i) = wide(dl[i]), a(i, i + 1) = wide(du[i]);
    }
    return a;
  }
  int64_t n;
  Array<T> dl, d, du;
};

template <class T>
Matrix<T> sides(int64_t n, int64_t columns, Random& random) {
  // Three rows of padding keep the leading dimension apart from the order.
  return {n, columns, n + 3, random};
}

// Calls work with a new right-hand side for every order and number of columns.
template <class T, class Work>
void for_systems(Random& random, Work work) {
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 100})
    for (int64_t columns : {1, 2, 3, 4, 5, 8, 9, 17}) {
      SCOPED_TRACE(testing::Message() << n << " rows, " << columns << " columns");
      work(sides<T>(n, columns, random));
    }
}

template <class T>
class Tridiagonal : public testing::Test {};
TYPED_TEST_SUITE(Tridiagonal, Precisions);

TYPED_TEST(Tridiagonal, factors_from_both_ends_solve_systems) {
  using T = TypeParam;
  Random random;
  for_systems<T>(random, [&](const Matrix<T>& b) {
    Diagonals<T> a(b.rows, random);
    const Dense<T> dense = a.dense();
    const Diagonals<T> given = a;
    // Starting from 7 shows that the routine itself writes the 0.
    int64_t info = 7;
    dttrfb<T>(a.n, a.dl.data(), a.d.data(), a.du.data(), &info);
    EXPECT_EQ(info, 0);
    for (char op : {'N', 'T', 'C'}) {
      // The transposed operations want the multipliers behind the pivots.
      const bool exchanged = op != 'N';
      Matrix<T> x = b;
      info = 7;
      dttrsb<T>(op, a.n, b.cols, (exchanged ? a.du : a.dl).data(), a.d.data(),
                (exchanged ? a.dl : a.du).data(), x.data(), x.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(residual(dense, op, x, b), 8) << op;
    }
    Diagonals<T> again = given;
    Matrix<T> x = b;
    dtsvb<T>(a.n, b.cols, again.dl.data(), again.d.data(), again.du.data(), x.data(), x.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(residual(dense, 'N', x, b), 8);
    // Elimination from both ends leaves du alone and changes d and dl, which have to match what
    // dttrfb made of the same matrix.
    EXPECT_TRUE(again.du == given.du);
    if (!std::same_as<T, ComplexDouble>) {  // whose last bits depend on the number of columns
      EXPECT_TRUE(again.d == a.d);
      EXPECT_TRUE(again.dl == a.dl);
    }
  });
}

// The factors are drawn at random, and the matrix is what they stand for.
TYPED_TEST(Tridiagonal, pivoted_factors_solve_systems) {
  using T = TypeParam;
  Random random;
  for_systems<T>(random, [&](const Matrix<T>& b) {
    const int64_t n = b.rows;
    Diagonals<T> u(n, random);
    Array<T> du2(n - 2, random);
    Array<int64_t> ipiv(n);
    Dense<T> a(n);
    for (int64_t i = 0; i < n; ++i) {
      a(i, i) = wide(u.d[i]);
      // ipiv counts from 1: i + 1 means that step i kept its rows, i + 2 that it exchanged rows i
      // and i + 1.
      if (i + 1 < n) a(i, i + 1) = wide(u.du[i]), ipiv[i] = random.integer(i + 1, i + 2);
      if (i + 2 < n) a(i, i + 2) = wide(du2[i]);
    }
    // The matrix starts as U, and the elimination steps are undone from the last to the first.
    // Each one puts the exchanged rows back and then adds the multiple of the pivot row that had
    // been subtracted from the other.
    for (int64_t i = n - 2; i >= 0; --i)
      for (int64_t j = 0; j < n; ++j) {
        if (ipiv[i] != i + 1) std::swap(a(i, j), a(i + 1, j));
        const int64_t pivot = ipiv[i] == i + 1 ? i : i + 1;
        // 2 * i + 1 - pivot is the other row of the pair i and i + 1. For i = 2 and ipiv[2] = 4
        // the pivot row is 3 and the other one 5 - 3 = 2.
        a(2 * i + 1 - pivot, j) += wide(u.dl[i]) * a(pivot, j);
      }
    for (int itrans : {0, 1, 2}) {
      Matrix<T> x = b;
      gtts2<T>(itrans, n, b.cols, u.dl.data(), u.d.data(), u.du.data(), du2.data(), ipiv.data(),
               x.data(), x.ld);
      EXPECT_LE(residual(a, "NTC"[itrans], x, b), 8) << itrans;
    }
  });
}

TYPED_TEST(Tridiagonal, factors_of_positive_definite_matrices_solve_systems) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  for_systems<T>(random, [&](const Matrix<T>& b) {
    const int64_t n = b.rows;
    Array<R> d(n);
    Array<T> e(n - 1);
    random.fill(d);
    random.fill(e);
    // Positive pivots are what make the product below positive definite.
    for (R& x : d) x = 2 + x;
    for (int64_t upper : {0, 1, 2}) {
      // Real types have no choice between the factors, so one round is enough for them.
      if (!Complex<T> && upper) continue;
      Dense<T> a(n);
      for (int64_t i = 0; i < n; ++i) {
        // Builds L * D * L^H one column at a time. The diagonal is added to, because the step
        // before has already left its share there: d = {2, 3} and e = {0.5} give 2 in the corner,
        // 1 beside and below it, and 0.5 * 1 + 3 = 3.5 at the end.
        a(i, i) += d[i];
        if (i + 1 == n) continue;
        // For 1 the factor e lies above the diagonal, so its conjugate is what stands below; for 0
        // and 2 it is taken as it is.
        const Wide<T> below = upper == 1 ? conjugate<T>(wide(e[i])) : wide(e[i]);
        a(i + 1, i) = below * wide(T{d[i]});
        a(i, i + 1) = conjugate<T>(a(i + 1, i));
        a(i + 1, i + 1) += below * a(i, i + 1);
      }
      Matrix<T> x = b;
      if constexpr (Complex<T>)
        ptts2<T>(upper, n, b.cols, d.data(), e.data(), x.data(), x.ld);
      else
        ptts2<T>(n, b.cols, d.data(), e.data(), x.data(), x.ld);
      EXPECT_LE(residual(a, 'N', x, b), 8) << upper;
    }
  });
}

TYPED_TEST(Tridiagonal, a_pivot_that_cannot_be_divided_by_ends_the_work) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  const R nan = std::numeric_limits<R>::quiet_NaN();
  // info counts rows from 1 and names the first bad pivot in the order of elimination, which takes
  // rows from both ends in turn. So {1, 0, 2, 0} gives 4, as the last row comes before the second,
  // while {0, 1, 1, 0} gives 1, as the first row comes before the last.
  const struct {
    std::vector<R> d;  // the matrix is triangular: these are its pivots
    int64_t info;
  } cases[] = {{{0}, 1},          {{nan}, 1},       {{1, 0}, 2},       {{2, -0., 2}, 2},
               {{1, 0, 2, 0}, 4}, {{1, 2, nan}, 3}, {{1, 1, 0, 1}, 3}, {{1, 0, 1, 1, 1, 0}, 6},
               {{0, 1, 1, 0}, 1}, {{1, 0, 1, 1}, 2}};
  for (const auto& c : cases)
    for (int64_t columns : {1, 2}) {
      const int64_t n = c.d.size();
      const Array<T> zero(n - 1, T{});
      Array<T> dl = zero, d(n), factored(n);
      for (int64_t i = 0; i < n; ++i) d[i] = factored[i] = T{c.d[i]};
      const Matrix<T> b = sides<T>(n, columns, random);
      Matrix<T> x = b;
      int64_t info = 0;
      dttrfb<T>(n, dl.data(), factored.data(), zero.data(), &info);
      EXPECT_EQ(info, c.info);
      // A failing zero has to be still zero in the factored diagonal, and a failing NaN still not
      // zero.
      EXPECT_EQ(is_zero(factored[info - 1]), is_zero(d[info - 1]));
      dtsvb<T>(n, columns, dl.data(), d.data(), zero.data(), x.data(), x.ld, &info);
      EXPECT_EQ(info, c.info);
      // With more than one column a failing call must not have changed the right-hand side. A
      // single column may have been partly worked on by then.
      EXPECT_TRUE(columns == 1 || x.all == b.all);
    }
}

TYPED_TEST(Tridiagonal, nothing_is_touched_without_rows_or_columns) {
  using T = TypeParam;
  T* const none = nullptr;
  // The arrays are null, so reading any of them would end the test.
  for (auto [n, columns] : {std::pair{0, 4}, {-3, 4}, {4, 0}, {4, -1}}) {
    int64_t info = 7;
    dtsvb<T>(n, columns, none, none, none, none, 1, &info);
    EXPECT_EQ(info, 0);
    info = 7;
    dttrsb<T>('N', n, columns, none, none, none, none, 1, &info);
    EXPECT_EQ(info, 0);
    gtts2<T>(0, n, columns, none, none, none, none, nullptr, none, 1);
  }
}

// Squares of such numbers are out of range.
TYPED_TEST(Tridiagonal, pivots_far_from_one) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  // 1e30 squared is 1e60, beyond the largest float of about 3.4e38, and 1e200 squared is beyond
  // the largest double of about 1.8e308. Squares of the reciprocals vanish in the same way.
  const R far = std::same_as<R, float> ? 1e30 : 1e200;
  for (R size : {far, 1 / far})
    for (int64_t columns : {1, 3, 7}) {
      Diagonals<T> a(9, random);
      // All three diagonals get the same factor, so the pivots stay as large beside their
      // neighbours as before.
      for (auto* diagonal : {&a.dl, &a.d, &a.du})
        for (T& x : *diagonal) x = mul(x, T{size});
      const Dense<T> dense = a.dense();
      const Matrix<T> b = sides<T>(9, columns, random);
      Matrix<T> x = b;
      int64_t info;
      Diagonals<T> factored = a;
      dtsvb<T>(9, columns, factored.dl.data(), factored.d.data(), a.du.data(), x.data(), x.ld,
               &info);
      EXPECT_LE(residual(dense, 'N', x, b), 8) << size;

      Dense<T> upper = dense;
      // Without its lower diagonal the matrix is its own factor U. Zero multipliers, a zero second
      // diagonal and an ipiv without exchanges leave gtts2 nothing but the division and
      // substitution by U.
      for (int64_t i = 0; i < 8; ++i) upper(i + 1, i) = 0;
      const Array<T> zero(8, T{});
      Array<int64_t> ipiv(9);
      for (int64_t i = 0; i < 9; ++i) ipiv[i] = i + 1;
      x = b;
      gtts2<T>(0, 9, columns, zero.data(), a.d.data(), a.du.data(), zero.data(), ipiv.data(),
               x.data(), x.ld);
      EXPECT_LE(residual(upper, 'N', x, b), 8) << size;
    }
}

// (a, b) / (b, -a) has no real part when both of its products are rounded.
TEST(TridiagonalQuotients, round_every_product) {
  Random random;
  for (int i = 0; i < 100; ++i) {
    auto x = random.value<ComplexDouble>();
    // For x = a + bi and d = b - ai the quotient is (ab - ba + (a^2 + b^2)i) / (a^2 + b^2) = i. A
    // fused product would leave the rounding error of ab in the real part.
    const ComplexDouble d{x.im, -x.re}, none{};
    const int64_t ipiv = 1;
    call(qel_lapack_ps_avx2_zgtts2, 0, 1, 1, &none, &d, &none, &none, &ipiv, &x, 1);
    EXPECT_TRUE((x == ComplexDouble{0, 1})) << x.re << ' ' << x.im;
  }
}

TEST(TridiagonalCalls, are_reported_on_demand) {
  // The first pivot is 0, so the call ends with info 1. That is the last value in the expected
  // line, after the leading dimension 5.
  double d[] = {0, 1}, off = 0, b[] = {1, 1};
  int64_t info;
  const auto solve = [&] {
    call(qel_lapack_ps_avx2_ddtsvb, 2, 1, &off, d + 0, &off, b + 0, 5, &info);
  };
  // Only the word 1 asks for a line; 0 and 2 have to stay silent. The line holds the final info,
  // so it is written after the work.
  for (int32_t word : {0, 1, 2}) {
    *qel_serv_verbose_mode() = word;
    const std::string line = warnings_of(solve);
    EXPECT_EQ(line.find("DDTSVB(2,1,0x") != std::string::npos, word == 1) << line;
    EXPECT_EQ(line.find(",5,1)") != std::string::npos, word == 1) << line;
  }
  *qel_serv_verbose_mode() = 0;
}

template <class T>
class RealTridiagonal : public testing::Test {};
TYPED_TEST_SUITE(RealTridiagonal, RealPrecisions);

// Up to three columns have the bits of one alone, and so have more when there is an odd number of
// rows: their middle row takes the same terms in the same order.
TYPED_TEST(RealTridiagonal, few_columns_are_solved_like_one) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {1, 2, 4, 7, 10, 41, 100})
    for (int64_t columns : {2, 3, 4, 19}) {
      if (columns > 3 && n % 2 == 0) continue;
      Diagonals<T> a(n, random);
      int64_t info;
      dttrfb<T>(n, a.dl.data(), a.d.data(), a.du.data(), &info);
      Matrix<T> alone = sides<T>(n, columns, random), together = alone;
      const auto solve = [&](int64_t columns, T* b) {
        dttrsb<T>('N', n, columns, a.dl.data(), a.d.data(), a.du.data(), b, alone.ld, &info);
      };
      solve(columns, together.data());
      // The same factors serve every call, since solving only changes the right-hand side.
      for (int64_t j = 0; j < columns; ++j) solve(1, &alone(0, j));
      EXPECT_TRUE(together.all == alone.all) << n << ' ' << columns;
    }
}

// The middle row, where both directions meet, does not take terms again with factors of zero.
TYPED_TEST(RealTridiagonal, an_infinity_stays_in_the_middle) {
  using T = TypeParam;
  const T infinity = std::numeric_limits<T>::infinity();
  for (int64_t n : {1, 2, 4, 5, 8})
    for (int64_t columns : {1, 2, 3, 4, 6}) {
      Array<T> d(n), zero(n);
      Matrix<T> b(n, columns, n);
      for (int64_t i = 0; i < n; ++i) d[i] = 1, zero[i] = 0;
      // With ones on the diagonal and zeros beside it the solution is the right-hand side itself,
      // so the infinity in row n / 2, which is row 2 for 4 and for 5 rows, has to come back. A
      // zero factor times infinity would make it NaN.
      b.fill([&](int64_t i, int64_t) { return i == n / 2 ? infinity : T{1}; });
      int64_t info;
      dttrsb<T>('N', n, columns, zero.data(), d.data(), zero.data(), b.data(), n, &info);
      for (int64_t j = 0; j < columns; ++j) EXPECT_EQ(b(n / 2, j), infinity) << n << ' ' << columns;
    }
}

// Columns have the same bits in any company.
TYPED_TEST(RealTridiagonal, solves_with_pivoting) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {1, 2, 3, 4, 9, 100, 600}) {
    Diagonals<T> a(n, random);
    // Takes the shift by 4 out and halves the rest, so that the diagonal no longer dominates and
    // row exchanges come into play.
    for (T& x : a.d) x = (x - 4) / 2;
    const Dense<T> dense = a.dense();
    const Matrix<T> b = sides<T>(n, 21, random);
    Matrix<T> x = b;
    int64_t info = 7;
    Diagonals<T> u = a;
    gtsv<T>(n, 21, u.dl.data(), u.d.data(), u.du.data(), x.data(), x.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(residual(dense, 'N', x, b), 16) << n;
    // Even without columns the diagonals have to be factored, to the same bits as with 21. Columns
    // past the number given have to stay as they were.
    for (int64_t columns : {0, 1, 3, 9}) {
      Diagonals<T> same = a;
      Matrix<T> some = b;
      gtsv<T>(n, columns, same.dl.data(), same.d.data(), same.du.data(), some.data(), some.ld,
              &info);
      EXPECT_TRUE(same.dl == u.dl && same.d == u.d && same.du == u.du);
      for (int64_t j = 0; j < 21; ++j)
        for (int64_t i = 0; i < n; ++i)
          EXPECT_TRUE(same_bits(some(i, j), (j < columns ? x : b)(i, j))) << i << ',' << j;
    }
  }
}

// Steps before the failing one are done, and later ones not begun.
TYPED_TEST(RealTridiagonal, names_zero_pivots) {
  using T = TypeParam;
  // In the last case the first step exchanges rows, as 2 > 1, which leaves b = {0, 1, 3} and the
  // second pivot -0.5. The next step exchanges again, as 1 > 0.5, and gives b[2] = 1 + 0.5 * 3 =
  // 2.5 and a last pivot of 0, hence info 3. No back substitution follows.
  const struct {
    std::vector<T> dl, d, b;
    int64_t info;
  } cases[] = {{{}, {-0.}, {1}, 1},
               {{0, 1}, {0, 1, 1}, {1, 0, 3}, 1},
               {{2, 0}, {1, 0, 1}, {0, 1, 3}, 2},
               {{2, 1}, {1, 1, 0}, {0, 3, 2.5}, 3}};
  for (const auto& c : cases) {
    const int64_t n = c.d.size();
    std::vector<T> dl = c.dl, d = c.d, du(n - 1), b{1, 0, 3};
    b.resize(n);
    int64_t info = 0;
    gtsv<T>(n, 1, dl.data(), d.data(), du.data(), b.data(), n, &info);
    EXPECT_EQ(info, c.info);
    EXPECT_EQ(b, c.b);
  }
  int64_t info = 7;
  // A negative order counts as nothing to do and not as an error, and the null arrays are not
  // read.
  gtsv<T>(-2, 1, nullptr, nullptr, nullptr, nullptr, 1, &info);
  EXPECT_EQ(info, 0);
}

}  // namespace
}  // namespace qel::test
