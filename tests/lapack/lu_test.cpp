/*
 * Factors small matrices with the LU kernels, with row exchanges, with none, and with exchanges of
 * both rows and columns. A matrix comes from sample, product multiplies the packed factors out in
 * a wider type, and gap turns the difference into units of epsilon. Solving and inverting take
 * factors and pivots from an earlier factorization, so that call has to come first. Further tests
 * compare two paths bit by bit and pin down the choice of pivots, info codes, empty orders and bad
 * arguments.
 */
#include "kernel_api/lu.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "core_api/lapack.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

using Ints = std::vector<int64_t>;

QEL_ROUTINE(getrf, qel_lapack_ps_avx2_, getrf_small)
QEL_ROUTINE(getrfnp, qel_lapack_ps_avx2_, getrfnp_small)
QEL_ROUTINE(getc2, qel_lapack_ps_avx2_, getc2)
QEL_ROUTINE(getrs, qel_lapack_ps_avx2_, getrs_small)
QEL_ROUTINE(getri, qel_lapack_ps_avx2_, getri_small)
QEL_ROUTINE(getrinp, qel_lapack_ps_avx2_, getrinp_small)
QEL_ROUTINE(core_getrf, qel_lapack_, getrf)
QEL_ROUTINE(core_getrs, qel_lapack_, getrs)

// In units of the last place of numbers around 1.
template <class T>
long double gap(Wide<T> got, Wide<T> want) {
  return std::abs(got - want) / epsilon<T>;
}

// Far from singular without exchanges too, though they do take place.
template <class T>
Matrix<T> sample(int64_t m, int64_t n, Random& random) {
  Matrix<T> a(m, n, m + 2, random);
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    a(j, j) = a(j, j) + T{2};
    if (j + 1 < m) a(j + 1, j) = a(j + 1, j) + T{3};
  }
  return a;
}

// L * U at (i, j).
template <class T>
Wide<T> product(const Matrix<T>& lu, int64_t i, int64_t j) {
  // L has an implied diagonal of ones, so on and above the diagonal u(i, j) itself is the last
  // term and is added up front. The loop adds the rest: (1, 2) gives u12 + l10 * u02, and (2, 1)
  // gives l20 * u01 + l21 * u11.
  Wide<T> sum = i <= j ? wide(lu(i, j)) : Wide<T>{};
  for (int64_t k = 0; k < std::min({i, j + 1, lu.cols, lu.rows}); ++k)
    sum += wide(lu(i, k)) * wide(lu(k, j));
  return sum;
}

template <class T>
class Lu : public testing::Test {};
TYPED_TEST_SUITE(Lu, Precisions);

const std::pair<int64_t, int64_t> shapes[] = {{0, 0}, {1, 1}, {2, 2},  {3, 3}, {4, 4},
                                              {5, 5}, {6, 6}, {7, 7},  {8, 8}, {9, 9},
                                              {3, 7}, {7, 3}, {20, 20}};

TYPED_TEST(Lu, factors_give_the_matrix_back) {
  using T = TypeParam;
  Random random;
  for (const auto& [m, n] : shapes)
    for (bool pivots : {true, false}) {
      const Matrix<T> a = sample<T>(m, n, random);
      Matrix<T> lu = a;
      const int64_t steps = std::min(m, n);
      // One element more than there are pivots; it has to keep its -5, which shows that this place
      // past min(m, n) is not written.
      Ints ipiv(steps + 1, -5);
      int64_t info = 0;
      if (pivots)
        core_getrf<T>(m, n, lu.data(), lu.ld, ipiv.data(), &info);
      else
        getrfnp<T>(m, n, lu.data(), lu.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(ipiv[steps], -5);
      Ints rows(m);
      std::iota(rows.begin(), rows.end(), 0);
      // Pivots count from 1 and are exchanges to be made in order, not a permutation. With ipiv =
      // {2, 3, 3} rows goes from 0 1 2 to 1 0 2 and then to 1 2 0, so row 0 of the factors comes
      // from row 1 of a.
      for (int64_t j = 0; pivots && j < steps; ++j) std::swap(rows[j], rows[ipiv[j] - 1]);
      for (int64_t i = 0; i < m; ++i)
        for (int64_t j = 0; j < n; ++j) {
          // Without exchanges a small pivot can make large multipliers, which magnify rounding;
          // hence the wider bound.
          EXPECT_LE(gap<T>(product(lu, i, j), wide(a(rows[i], j))), pivots ? 40 : 4000)
              << m << 'x' << n << " at " << i << ',' << j;
          // Real multipliers stay within 1. Complex pivots are chosen by |re| + |im|, which is up
          // to sqrt(2) times the modulus, so a multiplier may reach about 1.42 there.
          EXPECT_TRUE(!pivots || i <= j || std::abs(wide(lu(i, j))) < 1.5);
        }
    }
}

TYPED_TEST(Lu, solves_and_inverts) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 16, 20, 33, 65, 129, 61, 125}) {
    const Matrix<T> a = sample<T>(n, n, random);
    Matrix<T> lu = a, plain = a;
    const int64_t limit = 100 * (n + 4);
    Ints ipiv(n);
    int64_t info = 0;
    getrf<T>(n, n, lu.data(), lu.ld, ipiv.data(), &info);
    for (char trans : {'N', 'T', 'c'}) {
      const int64_t columns = 3;
      Matrix<T> b(n, columns, n + 1, random);
      Matrix<T> x = b;
      core_getrs<T>(trans, n, columns, lu.data(), lu.ld, ipiv.data(), x.data(), x.ld, &info);
      EXPECT_EQ(info, 0);
      for (int64_t j = 0; j < columns; ++j)
        for (int64_t i = 0; i < n; ++i) {
          Wide<T> sum{};
          for (int64_t k = 0; k < n; ++k) {
            const Wide<T> factor = wide(trans == 'N' ? a(i, k) : a(k, i));
            sum += (trans == 'c' ? conjugate<T>(factor) : factor) * wide(x(k, j));
          }
          EXPECT_LE(gap<T>(sum, wide(b(i, j))), limit) << trans << n;
        }
    }
    // Up to order 6 the array holds just the element for the reported size, although lwork says n:
    // the inversion has to do without workspace there.
    Array<T> work(n <= 6 ? 1 : n);
    // An lwork of -1 asks for the size of the workspace. The next call inverts the same lu, so the
    // query has to leave the factors as they are.
    getri<T>(n, lu.data(), lu.ld, ipiv.data(), work.data(), -1, &info);
    EXPECT_TRUE(work[0] == T{Real<T>(n)});
    getri<T>(n, lu.data(), lu.ld, ipiv.data(), work.data(), n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(work[0] == T{Real<T>(n)});
    getrfnp<T>(n, n, plain.data(), plain.ld, &info);
    getrinp<T>(n, plain.data(), plain.ld, work.data(), n, &info);
    EXPECT_EQ(info, 0);
    for (const auto* inverse : {&lu, &plain})
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < n; ++j) {
          Wide<T> sum{};
          for (int64_t k = 0; k < n; ++k) sum += wide(a(i, k)) * wide((*inverse)(k, j));
          // i == j turns into 1 or 0, the element of the identity. Factors without exchanges get a
          // hundred times the limit.
          EXPECT_LE(gap<T>(sum, i == j), inverse == &lu ? limit : 100 * limit) << n;
        }
  }
}

// Few and many unknowns, and more than the solver holds of several columns.
TYPED_TEST(Lu, columns_together_are_solved_as_alone) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {2, 4, 7, 8, 13, 29, 1025}) {
    Matrix<T> lu = sample<T>(n, n, random);
    Ints ipiv(n);
    int64_t info;
    getrf<T>(n, n, lu.data(), lu.ld, ipiv.data(), &info);
    for (char trans : {'N', 'T', 'C'}) {
      Matrix<T> together(n, 11, n + 1, random), alone = together;
      getrs<T>(trans, n, 11, lu.data(), lu.ld, ipiv.data(), together.data(), together.ld, &info);
      for (int64_t j = 0; j < 11; ++j)
        getrs<T>(trans, n, 1, lu.data(), lu.ld, ipiv.data(), &alone(0, j), alone.ld, &info);
      // Equality instead of a bound: what a column comes to may not depend on those solved beside
      // it.
      for (int64_t j = 0; j < 11; ++j)
        for (int64_t i = 0; i < n; ++i)
          ASSERT_TRUE(together(i, j) == alone(i, j)) << trans << n << " at " << i << ',' << j;
    }
  }
}

TYPED_TEST(Lu, complete_pivoting_gives_the_matrix_back) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {1, 2, 3, 8, 13}) {
    const Matrix<T> a = sample<T>(n, n, random);
    Matrix<T> lu = a;
    Ints ipiv(n), jpiv(n), rows(n), columns(n);
    int64_t info = 7;
    getc2<T>(n, lu.data(), lu.ld, ipiv.data(), jpiv.data(), &info);
    EXPECT_EQ(info, 0);
    std::iota(rows.begin(), rows.end(), 0);
    columns = rows;
    // Rows and columns are exchanged independently; after the loop the factors at (i, j) stand for
    // a(rows[i], columns[j]).
    for (int64_t j = 0; j < n; ++j) {
      std::swap(rows[j], rows[ipiv[j] - 1]);
      std::swap(columns[j], columns[jpiv[j] - 1]);
    }
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j)
        EXPECT_LE(gap<T>(product(lu, i, j), wide(a(rows[i], columns[j]))), 60) << n;
  }
}

// Nothing but zeros, or NaN: pivots are raised to the floor or kept, and stay within the matrix.
TYPED_TEST(Lu, complete_pivoting_without_a_pivot) {
  using T = TypeParam;
  using R = Real<T>;
  const R floor = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  for (int64_t n : {1, 2, 5}) {
    Ints ipiv(n), jpiv(n);
    int64_t info;
    Matrix<T> zero(n, n, n, T{}), nan(n, n, n);
    getc2<T>(n, zero.data(), n, ipiv.data(), jpiv.data(), &info);
    EXPECT_EQ(info, n);
    // Here n copies of n: among equal sizes the last one found wins, so each step on a zero matrix
    // exchanges with the last row and column.
    EXPECT_EQ(ipiv, Ints(n, n));
    EXPECT_EQ(jpiv, Ints(n, n));
    for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(zero(i, i) == T{floor});
    getc2<T>(n, nan.data(), n, ipiv.data(), jpiv.data(), &info);
    // A comparison of NaN with the floor is false, so the pivot is not replaced and info reports
    // nothing.
    EXPECT_EQ(info, 0);
    for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(i < ipiv[i] && ipiv[i] <= n) << ipiv[i];
  }
}

// The first pivot for a column of three, alone and in a square.
TYPED_TEST(Lu, chooses_the_first_largest_pivot) {
  using T = TypeParam;
  const Real<T> nan = std::numeric_limits<Real<T>>::quiet_NaN();
  // A tie goes to the first: -3 before 3 gives 1. A NaN in a later place loses its comparison, so
  // {1, nan, 2} gives 3, while one in front is not beaten and stays the pivot. A zero column keeps
  // its first row and sets info to 1.
  const struct {
    Real<T> column[3];
    int64_t pivot, info;
  } cases[] = {{{-3, 3, 1}, 1, 0},  {{1, -3, 3}, 2, 0},  {{1, nan, 2}, 3, 0},
               {{nan, 1, 2}, 1, 0}, {{0, -0., 0}, 1, 1}, {{0, 0, 1}, 3, 0}};
  for (const auto& c : cases)
    for (int64_t n : {1, 3}) {
      T a[9] = {T{c.column[0]}, T{c.column[1]}, T{c.column[2]}, T{1}, T{5}, T{2}, T{3}, T{1}, T{9}};
      int64_t ipiv[3], info = 9;
      getrf<T>(3, n, a, 3, ipiv, &info);
      EXPECT_EQ(ipiv[0], c.pivot);
      EXPECT_EQ(info, c.info);
    }
}

// The quotient stays finite where the reciprocal of the pivot would not.
TYPED_TEST(Lu, divides_by_subnormal_pivots) {
  using T = TypeParam;
  // In double this is 2^-1068, whose reciprocal 2^1068 overflows to infinity. tiny / 2 is still
  // exact, so dividing gives exactly 0.5.
  const Real<T> tiny = std::numeric_limits<Real<T>>::denorm_min() * 64;
  for (int64_t n : {1, 2, 5}) {
    const int64_t m = std::max<int64_t>(n, 2);
    Matrix<T> a(m, n, m, T{});
    a(0, 0) = T{tiny};
    a(1, 0) = T{tiny / 2};
    Ints ipiv(n);
    int64_t info;
    getrf<T>(m, n, a.data(), m, ipiv.data(), &info);
    EXPECT_TRUE(a(1, 0) == T{0.5}) << n;
  }
}

TEST(LuPivots, complex_sizes_are_sums_of_the_parts) {
  // Both have modulus 5, and a tie would leave the pivot in row 1. By |re| + |im| it is 5 against
  // 7, and row 2 wins.
  ComplexDouble a[] = {{5, 0}, {3, 4}};
  int64_t ipiv, info;
  getrf<ComplexDouble>(2, 1, a, 2, &ipiv, &info);
  EXPECT_EQ(ipiv, 2);
}

TYPED_TEST(Lu, names_zero_pivots) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {1, 2, 3, 6, 8}) {
    Matrix<T> a = sample<T>(n, n, random);
    a(n - 1, n - 1) = -T{};  // an upper triangle with a zero at its end
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = j + 1; i < n; ++i) a(i, j) = T{};
    Matrix<T> lu = a;
    Ints ipiv(n);
    Array<T> work(n <= 6 ? 1 : n);
    int64_t info = 0;
    getrfnp<T>(n, n, lu.data(), lu.ld, &info);
    EXPECT_EQ(info, n);
    getrf<T>(n, n, lu.data(), lu.ld, ipiv.data(), &info);
    EXPECT_EQ(info, n);
    // Both inversions must find the zero before they change the factors; lwork is given as 8 even
    // where work is shorter.
    const Matrix<T> before = lu;
    getri<T>(n, lu.data(), lu.ld, ipiv.data(), work.data(), 8, &info);
    EXPECT_EQ(info, n);
    getrinp<T>(n, lu.data(), lu.ld, work.data(), 8, &info);
    EXPECT_EQ(info, n);
    EXPECT_TRUE(lu.all == before.all);
  }
}

// A zero first pivot without exchanges: order 2 stays as it is, larger ones go on.
TEST(LuPivots, zero_first_pivot_without_exchanges) {
  double small[] = {0, 2, 3, 4}, large[] = {0, 2, 3, 1, 1, 1, 1, 1, 2};
  int64_t info = 0;
  getrfnp<double>(2, 2, small, 2, &info);
  EXPECT_EQ(info, 1);
  // Stored by columns, the matrix is [0 3; 2 4]; had the elimination gone on, this would be 4 - 2
  // * 3 = -2.
  EXPECT_EQ(small[3], 4);
  info = 0;
  getrfnp<double>(3, 3, large, 3, &info);
  EXPECT_EQ(info, 1);
  EXPECT_EQ(large[1], 2);
  EXPECT_EQ(large[4], -1);  // 1 - 2 * 1
}

// Order 8 has fixed loops of its own, a wider matrix the general ones.
TYPED_TEST(Lu, fixed_and_general_loops_agree_to_the_bit) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {5, 6, 7, 8}) {
    // The extra column has no part in the choice of pivots and nothing flows from it to the left,
    // so the first n columns must come out as for the square.
    const Matrix<T> wide_one = sample<T>(n, n + 1, random);
    Matrix<T> general = wide_one, square(n, n, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) square(i, j) = wide_one(i, j);
    Ints ipiv(n), same(n);
    int64_t info;
    getrf<T>(n, n + 1, general.data(), general.ld, ipiv.data(), &info);
    getrf<T>(n, n, square.data(), n, same.data(), &info);
    EXPECT_EQ(ipiv, same);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(same_bits(square(i, j), general(i, j))) << n;
  }
}

TYPED_TEST(Lu, empty_orders_write_what_they_promise) {
  using T = TypeParam;
  for (int64_t n : {0, -3}) {
    T work{};
    int64_t info = 5;
    getri<T>(n, nullptr, 1, nullptr, &work, 1, &info);
    // An order of 0 leaves info alone, a negative one clears it; both report a workspace of 1.
    EXPECT_EQ(info, n ? 0 : 5);
    EXPECT_TRUE(work == T{1});
    info = 5;
    getrfnp<T>(n, n, nullptr, 1, &info);
    EXPECT_EQ(info, 5);
    getrf<T>(n, n, nullptr, 1, nullptr, &info);
    EXPECT_EQ(info, 0);
    info = 5;
    getc2<T>(n, nullptr, 1, nullptr, nullptr, &info);
    EXPECT_EQ(info, 0);
  }
}

TEST(LuArguments, of_a_solution_are_checked_in_order) {
  // info is minus the position of the first bad argument, so the first case names trans although
  // the rest is bad too. lda is fifth and has to be at least 1 even for n = 0; ldb is eighth, and
  // 2 is too small for n = 3.
  const struct {
    char trans;
    int64_t n, nrhs, lda, ldb, info;
  } cases[] = {{'Q', -1, -1, 0, 0, -1}, {'N', -1, -1, 0, 0, -2}, {'N', 0, -1, 0, 0, -3},
               {'n', 0, 0, 0, 1, -5},   {'T', 3, 0, 3, 2, -8},   {'c', 0, 0, 1, 1, 0}};
  for (const auto& c : cases) {
    int64_t info = 9;
    const std::string warning = warnings_of([&] {
      getrs<double>(c.trans, c.n, c.nrhs, nullptr, c.lda, nullptr, nullptr, c.ldb, &info);
    });
    EXPECT_EQ(info, c.info);
    EXPECT_EQ(warning.find("DGETRS") != std::string::npos, c.info != 0);
  }
}

}  // namespace
}  // namespace qel::test
