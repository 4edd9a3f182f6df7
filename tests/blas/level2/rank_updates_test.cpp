/*
 * Checks the kernels that add products of vectors to a matrix, either a general one or one stored
 * triangle. Each test keeps the old matrix, runs the update and compares every element with the
 * old value plus its term; elements outside the triangle must keep their poison. The kernels for
 * threads are run part by part, and the parts have to make up the whole update. The remaining
 * tests fix what happens to zeros, infinities and vanishing products, where skipping a column and
 * adding zero times it differ, and the order in which two terms are added.
 */
#include "kernel_api/level2.hpp"
#include "tests/blas/triangles.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Real types use the first kernel of each line, complex types the second. For ger that is the one
// without conjugation, for gerc the one that conjugates y.
QEL_TWIN_ROUTINE(ger, qel_blas_avx2_x, ger, qel_blas_avx2_x, geru)
QEL_TWIN_ROUTINE(gerc, qel_blas_avx2_x, ger, qel_blas_avx2_x, gerc)
QEL_TWIN_ROUTINE(rank1, qel_blas_avx2_x, syr, qel_blas_avx2_, her)
QEL_TWIN_ROUTINE(rank2, qel_blas_avx2_x, syr2, qel_blas_avx2_, her2)
QEL_REAL_ROUTINE(rank1_in_thread, qel_blas_avx2_x, syr_in_thread)
QEL_REAL_ROUTINE(rank2_in_thread, qel_blas_avx2_x, syr2_in_thread)

constexpr std::pair<int64_t, int64_t> increments[] = {{1, 1}, {2, 1}, {1, -1}, {-3, 2}};

template <class T>
class RankUpdates : public testing::Test {};
TYPED_TEST_SUITE(RankUpdates, Precisions);

TYPED_TEST(RankUpdates, of_a_general_matrix) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>();
  for (const auto& [incx, incy] : increments)
    for (int64_t m : {0, 1, 3, 8, 9, 21, 515})
      for (int64_t n : {0, 1, 4, 7})
        for (bool conjugated : {false, true}) {
          const Vector<T> x(m, incx, random), y(n, incy, random);
          Matrix<T> a(m, n, m + 3, random);
          const auto old = a;
          (conjugated ? gerc<T> : ger<T>)(m, n, alpha, x.data(), incx, y.data(), incy, a.data(),
                                          a.ld);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              const auto factor = wide(conjugated ? conj(y[j]) : y[j]);
              ASSERT_LE(distance(a(i, j), wide(old(i, j)) + wide(alpha) * wide(x[i]) * factor, 4),
                        2)
                  << m << 'x' << n << " at " << i << ',' << j;
            }
        }
}

// Runs update(uplo, a) on triangles beside poison, and expects A(i, j) to grow by term(i, j). The
// diagonal of a Hermitian matrix comes with poisoned imaginary parts and goes with zeros.
template <class T, class Update, class Term>
void expect_update(int64_t n, Random& random, Update update, Term term) {
  for (char letter : {'U', 'u', 'L', 'x'}) {
    SCOPED_TRACE(testing::Message() << letter << ", n " << n);
    const Uplo uplo = decode_uplo(letter);
    auto a = triangle<Complex<T>, T>(uplo, n, random), old = a;
    // The kernel has to ignore the poison in these imaginary parts, so the expected values start
    // from zero instead.
    if constexpr (Complex<T>)
      for (int64_t j = 0; j < n; ++j) old(j, j).im = 0;
    update(letter, a);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) {
        if (stored(uplo, i, j)) {
          ASSERT_LE(distance(a(i, j), wide(old(i, j)) + term(i, j), 4), 4) << i << ',' << j;
        } else {
          ASSERT_TRUE(same_bits(a(i, j), poison<T>())) << i << ',' << j;
        }
        // The bits must be those of a positive zero; a small rounding remainder would not do.
        if constexpr (Complex<T>) {
          ASSERT_TRUE(i != j || same_bits(a(j, j).im, Real<T>(0)));
        }
      }
  }
}

TYPED_TEST(RankUpdates, of_a_triangle) {
  using T = TypeParam;
  Random random;
  const auto alpha = random.value<T>();
  const auto real_alpha = random.value<Real<T>>();
  for (int64_t n : {0, 1, 2, 5, 8, 9, 12, 33, 130, 530})
    for (const auto& [incx, incy] : increments) {
      // Leaves out the large sizes where exactly one increment is 1, so {1, 1} and {-3, 2} still
      // run with 530.
      if (n > 500 && (incx == 1) != (incy == 1)) continue;  // to save time
      const Vector<T> x(n, incx, random), y(n, incy, random);
      expect_update<T>(
          n, random,
          [&](char uplo, Matrix<T>& a) {
            rank1<T>(uplo, n, real_alpha, x.data(), incx, a.data(), a.ld);
          },
          [&](int64_t i, int64_t j) {
            return Wide<T>(real_alpha) * wide(x[i]) * wide(conj(x[j]));
          });
      // The second term is the conjugate transpose of the first, with conj(alpha), which keeps the
      // diagonal real. For real types the conjugations do nothing.
      expect_update<T>(
          n, random,
          [&](char uplo, Matrix<T>& a) {
            rank2<T>(uplo, n, alpha, x.data(), incx, y.data(), incy, a.data(), a.ld);
          },
          [&](int64_t i, int64_t j) {
            return wide(alpha) * wide(x[i]) * wide(conj(y[j])) +
                   wide(conj(alpha)) * wide(y[i]) * wide(conj(x[j]));
          });
    }
}

// Calls work(columns, offset, first column of the part, first element of the vectors) for three
// parts.
template <class T, class Work>
void in_parts(char uplo, Matrix<T>& a, Work work) {
  // For 40 columns the bounds are 0, 13, 27 and 40, so the parts have 13, 14 and 13 columns.
  const int64_t ends[] = {0, a.cols / 3, a.cols / 3 * 2 + 1, a.cols};
  for (int part = 0; part < 3; ++part) {
    const int64_t begin = ends[part], n = ends[part + 1] - begin;
    // An upper part starts in row 0, needs the vectors from their first element and has as its
    // offset the columns to its left. A lower part starts on the diagonal, with the vectors from
    // that row on, and its offset counts the columns to its right: 27 for the first 13 of 40.
    if (uplo == 'U' || uplo == 'u')
      work(n, begin, &a(0, begin), 0);
    else
      work(n, a.cols - begin - n, &a(begin, begin), begin);
  }
}

template <class T>
void expect_parts() {
  Random random;
  const T alpha = random.value<T>();
  const int64_t n = 40;
  // Both increments are positive, so &x[row] is the address at which the vector of a part begins.
  for (int64_t inc : {1, 2}) {
    Vector<T> x(n, inc, random), y(n, inc, random);
    expect_update<T>(
        n, random,
        [&](char uplo, Matrix<T>& a) {
          in_parts(uplo, a, [&](int64_t columns, int64_t offset, T* first, int64_t row) {
            rank1_in_thread<T>(uplo, columns, alpha, &x[row], inc, first, a.ld, offset);
          });
        },
        [&](int64_t i, int64_t j) { return wide(alpha) * wide(x[i]) * wide(x[j]); });
    expect_update<T>(
        n, random,
        [&](char uplo, Matrix<T>& a) {
          in_parts(uplo, a, [&](int64_t columns, int64_t offset, T* first, int64_t row) {
            rank2_in_thread<T>(uplo, columns, alpha, &x[row], inc, &y[row], inc, first, a.ld,
                               offset);
          });
        },
        [&](int64_t i, int64_t j) {
          return wide(alpha) * (wide(x[i]) * wide(y[j]) + wide(y[i]) * wide(x[j]));
        });
  }
}
TEST(RankUpdatesInThreads, make_the_whole_together) {
  expect_parts<float>();
  expect_parts<double>();
}

TEST(RankUpdatesInThreads, add_multiples_by_zero_in_an_upper_triangle) {
  // In the upper triangle column 1 is x times x[1] = 0. Leaving it out would keep the 1 above the
  // diagonal, but it is added, and infinity * 0 makes a NaN. In the lower triangle the same
  // product comes from column 0, whose multiplier is the infinity.
  const double x[] = {INFINITY, 0};
  for (char uplo : {'U', 'L'}) {
    double a[] = {1, 1, 1, 1};
    rank1_in_thread<double>(uplo, 2, 1, x, 1, a, 2, 0);
    EXPECT_TRUE(std::isnan(a[uplo == 'U' ? 2 : 1]));
    EXPECT_EQ(a[3], 1);
  }
}

TYPED_TEST(RankUpdates, skip_zeros_and_clear_the_diagonal) {
  using T = TypeParam;
  const T infinity{std::numeric_limits<Real<T>>::infinity()}, factor{1}, zero{};
  for (const int64_t n : {2, 600}) {  // long columns go in groups
    // The multiplier of column 0 is zero and the infinity stands in row n / 2, so a[n / 2] becomes
    // NaN exactly when that column is added and not skipped.
    Array<T> x(n, factor), y = x;
    x[0] = y[0] = zero, x[n / 2] = infinity;
    const auto filled = [=] {
      Array<T> a(n * n, T{3});
      if constexpr (Complex<T>) a[0].im = 5;
      return a;
    };
    // An alpha of zero changes nothing at all: even the imaginary 5 on the diagonal stays.
    auto a = filled();
    rank1<T>('L', n, 0, x.data(), 1, a.data(), n);
    rank2<T>('L', n, zero, x.data(), 1, x.data(), 1, a.data(), n);
    ger<T>(n, n, zero, x.data(), 1, x.data(), 1, a.data(), n);
    EXPECT_TRUE(a == filled());

    // Column 0 is skipped, yet its diagonal element must lose the imaginary 5 to equal T{3}.
    rank1<T>('L', n, 1, x.data(), 1, a.data(), n);
    EXPECT_TRUE(a[0] == T{3} && a[n / 2] == T{3});
    a = filled();
    rank2<T>('L', n, factor, x.data(), 1, x.data(), 1, a.data(), n);
    EXPECT_TRUE(a[0] == T{3} && a[n / 2] == T{3});

    a = filled();
    ger<T>(n, n, factor, x.data(), 1, y.data(), 1, a.data(), n);
    const bool spreads = std::same_as<T, double>;  // 0 * infinity
    EXPECT_EQ(a[n / 2] == T{3}, !spreads);
  }
}

// Where the product of alpha and an element vanishes, a multiple by zero meets the infinity in x
// unless it is left out.
TYPED_TEST(RankUpdates, of_vanishing_multiples) {
  using T = TypeParam;
  // A quarter of the smallest subnormal number rounds to zero, although neither factor is zero. A
  // kernel that tests the element alone goes on to multiply this zero by infinity; one that tests
  // the product can stop.
  const auto tiny = std::numeric_limits<Real<T>>::denorm_min();
  const Real<T> quarter = 0.25;
  const T alpha{quarter}, y{tiny};
  for (int64_t inc : {1, 2}) {
    T x[3] = {T{tiny}};
    x[inc] = T{std::numeric_limits<Real<T>>::infinity()};
    Array<T> a(4, T{3});
    ger<T>(1, 1, alpha, x + inc, inc, &y, 1, a.data(), 1);
    // The outcome depends on type and increment: complex kernels leave the column out at increment
    // 1 but add it at increment 2.
    const bool adds_zeros = Complex<T> && inc == 2;
    const bool spreads = std::same_as<T, double> || adds_zeros;
    EXPECT_EQ(a[0] == T{3}, !spreads) << inc;
    rank1<T>('L', 2, quarter, x, inc, a.data(), 2);
    EXPECT_EQ(a[1] == T{3}, Complex<T> && !adds_zeros) << inc;
  }
}

// With 1 in A and terms of 2^53 and -2^53 the 1 is lost if the term of x comes first.
TEST(SymmetricRank2Order, is_kept_at_every_address) {
  // Each digit stands for a row from 1 to 11 of column 0, with 1 where the 1 in A survived. 1 +
  // 2^53 rounds to 2^53 and ends at 0, while 1 - 2^53 is exact and comes back to 1.
  const struct {
    int64_t inc;
    bool partner;
    const char* survives;
  } cases[] = {{1, true, "11111111000"}, {1, false, "10000000000"}, {2, true, "11111110000"}};
  const int64_t n = 12, lda = 13;
  for (int mode : {1, 2})
    for (const auto& c : cases)
      for (int shift = 0; shift < 4; ++shift) {
        const WithMode with(mode);
        Vector<double> x(n, c.inc), y(n, c.inc);
        for (int64_t i = 0; i < n; ++i) x[i] = 0x1p53, y[i] = -0x1p53;
        x[0] = y[0] = 1;
        // Makes column 1 a column of zeros, which leaves column 0 without a partner. It also makes
        // both terms of row 1 zero, so the single 1 in that pattern is there in any order.
        if (!c.partner) x[1] = y[1] = 0;
        // The four extra elements leave room for the shift, which moves the matrix through every
        // position of a double within 32 bytes. The pattern must not depend on it.
        alignas(32) double a[n * lda + 4];
        std::fill(std::begin(a), std::end(a), 1);
        rank2<double>('L', n, 1, x.data(), c.inc, y.data(), c.inc, a + shift, lda);
        std::string survives;
        for (int64_t i = 1; i < n; ++i) survives += a[shift + i] == 1 ? '1' : '0';
        EXPECT_EQ(survives, c.survives) << "increment " << c.inc << ", shift " << shift;
      }
}

}  // namespace
}  // namespace qel::test
