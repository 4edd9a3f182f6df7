#include "kernel_api/level2.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/memory.hpp"

namespace qel::test {
namespace {

// One name for a routine in all precisions: rank1 and rank2 are syr and syr2, or her and her2.
template <class T>
struct Api;
#define SYMMETRIC(p, T)                                                         \
  template <>                                                                   \
  struct Api<T> {                                                               \
    static constexpr auto ger = qel_blas_avx2_x##p##ger, gerc = ger;            \
    static constexpr auto rank1 = qel_blas_avx2_x##p##syr;                      \
    static constexpr auto rank2 = qel_blas_avx2_x##p##syr2;                     \
    static constexpr auto rank1_in_thread = qel_blas_avx2_x##p##syr_in_thread;  \
    static constexpr auto rank2_in_thread = qel_blas_avx2_x##p##syr2_in_thread; \
  };
#define HERMITIAN(p, T)                                    \
  template <>                                              \
  struct Api<T> {                                          \
    static constexpr auto ger = qel_blas_avx2_x##p##geru;  \
    static constexpr auto gerc = qel_blas_avx2_x##p##gerc; \
    static constexpr auto rank1 = qel_blas_avx2_##p##her;  \
    static constexpr auto rank2 = qel_blas_avx2_##p##her2; \
  };
QEL_FOR_SD(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)

constexpr std::pair<int64_t, int64_t> increments[] = {{1, 1}, {2, 1}, {1, -1}, {-3, 2}};

template <class T>
class RankUpdates : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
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
          Matrix<T> a(m, n, m + 3);
          random.fill(a);
          const auto old = a;
          (conjugated ? Api<T>::gerc : Api<T>::ger)(&m, &n, &alpha, x.data(), &incx, y.data(),
                                                    &incy, a.data(), &a.ld);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              const auto factor = wide(conjugated ? conj(y[j]) : y[j]);
              ASSERT_LE(distance(a(i, j), wide(old(i, j)) + wide(alpha) * wide(x[i]) * factor, 4),
                        2)
                  << m << 'x' << n << " at " << i << ',' << j;
            }
          EXPECT_TRUE(a.gaps_intact());
        }
}

// Runs update(uplo, a) on triangles beside poison, and expects A(i, j) to grow by term(i, j). The
// diagonal of a Hermitian matrix comes with poisoned imaginary parts and goes with zeros.
template <class T, class Update, class Term>
void expect_update(int64_t n, Random& random, Update update, Term term) {
  for (char letter : {'U', 'u', 'L', 'x'}) {
    SCOPED_TRACE(testing::Message() << letter << ", n " << n);
    const bool upper = letter == 'U' || letter == 'u';
    const auto is_stored = [=](int64_t i, int64_t j) { return upper ? i <= j : i >= j; };
    Matrix<T> a(n, n, n + 3);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (is_stored(i, j)) a(i, j) = random.value<T>();
    auto old = a;
    if constexpr (Complex<T>)
      for (int64_t j = 0; j < n; ++j) a(j, j).im = poison<Real<T>>(), old(j, j).im = 0;
    update(letter, a);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) {
        if (is_stored(i, j)) {
          ASSERT_LE(distance(a(i, j), wide(old(i, j)) + term(i, j), 4), 4) << i << ',' << j;
        } else {
          ASSERT_TRUE(same_bits(a(i, j), poison<T>())) << i << ',' << j;
        }
        if constexpr (Complex<T>) {
          ASSERT_TRUE(i != j || same_bits(a(j, j).im, Real<T>(0)));
        }
      }
    EXPECT_TRUE(a.gaps_intact());
  }
}

TYPED_TEST(RankUpdates, of_a_triangle) {
  using T = TypeParam;
  Random random;
  const auto alpha = random.value<T>();
  const auto real_alpha = random.value<Real<T>>();
  for (int64_t n : {0, 1, 2, 5, 8, 9, 12, 33, 130, 530})
    for (const auto& [incx, incy] : increments) {
      if (n > 500 && (incx == 1) != (incy == 1)) continue;  // to save time
      const Vector<T> x(n, incx, random), y(n, incy, random);
      expect_update<T>(
          n, random,
          [&](char uplo, Matrix<T>& a) {
            Api<T>::rank1(&uplo, &n, &real_alpha, x.data(), &incx, a.data(), &a.ld);
          },
          [&](int64_t i, int64_t j) {
            return Wide<T>(real_alpha) * wide(x[i]) * wide(conj(x[j]));
          });
      expect_update<T>(
          n, random,
          [&](char uplo, Matrix<T>& a) {
            Api<T>::rank2(&uplo, &n, &alpha, x.data(), &incx, y.data(), &incy, a.data(), &a.ld);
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
  const int64_t ends[] = {0, a.cols / 3, a.cols / 3 * 2 + 1, a.cols};
  for (int part = 0; part < 3; ++part) {
    const int64_t begin = ends[part], n = ends[part + 1] - begin;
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
  for (int64_t inc : {1, 2}) {
    Vector<T> x(n, inc, random), y(n, inc, random);
    expect_update<T>(
        n, random,
        [&](char uplo, Matrix<T>& a) {
          in_parts(uplo, a, [&](int64_t columns, int64_t offset, T* first, int64_t row) {
            Api<T>::rank1_in_thread(&uplo, &columns, &alpha, &x[row], &inc, first, &a.ld, &offset);
          });
        },
        [&](int64_t i, int64_t j) { return wide(alpha) * wide(x[i]) * wide(x[j]); });
    expect_update<T>(
        n, random,
        [&](char uplo, Matrix<T>& a) {
          in_parts(uplo, a, [&](int64_t columns, int64_t offset, T* first, int64_t row) {
            Api<T>::rank2_in_thread(&uplo, &columns, &alpha, &x[row], &inc, &y[row], &inc, first,
                                    &a.ld, &offset);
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
  const double x[] = {INFINITY, 0}, alpha = 1;
  const int64_t n = 2, one = 1, offset = 0;
  for (char uplo : {'U', 'L'}) {
    double a[] = {1, 1, 1, 1};
    qel_blas_avx2_xdsyr_in_thread(&uplo, &n, &alpha, x, &one, a, &n, &offset);
    EXPECT_TRUE(std::isnan(a[uplo == 'U' ? 2 : 1]));
    EXPECT_EQ(a[3], 1);
  }
}

TYPED_TEST(RankUpdates, skip_zeros_and_clear_the_diagonal) {
  using T = TypeParam;
  const int64_t n = 2, one = 1;
  const char lower = 'L';
  const auto infinity = std::numeric_limits<Real<T>>::infinity();
  const T x[] = {T{}, T{infinity}}, factor{1}, zero{};
  const Real<T> real_factor = 1, real_zero = 0;
  const auto filled = [] {
    Array<T> a(4, T{3});
    if constexpr (Complex<T>) a[0].im = 5;
    return a;
  };
  auto a = filled();
  Api<T>::rank1(&lower, &n, &real_zero, x, &one, a.data(), &n);
  Api<T>::rank2(&lower, &n, &zero, x, &one, x, &one, a.data(), &n);
  Api<T>::ger(&n, &n, &zero, x, &one, x, &one, a.data(), &n);
  EXPECT_TRUE(a == filled());

  Api<T>::rank1(&lower, &n, &real_factor, x, &one, a.data(), &n);
  EXPECT_TRUE(a[0] == T{3} && a[1] == T{3});
  a = filled();
  Api<T>::rank2(&lower, &n, &factor, x, &one, x, &one, a.data(), &n);
  EXPECT_TRUE(a[0] == T{3} && a[1] == T{3});

  const T y[] = {T{}, factor};
  a = filled();
  Api<T>::ger(&n, &n, &factor, x, &one, y, &one, a.data(), &n);
  const bool spreads = std::same_as<T, double>;  // 0 * infinity
  EXPECT_EQ(a[1] == T{3}, !spreads);
}

// Where the product of alpha and an element vanishes, a multiple by zero meets the infinity in x
// unless it is left out.
TYPED_TEST(RankUpdates, of_vanishing_multiples) {
  using T = TypeParam;
  const auto tiny = std::numeric_limits<Real<T>>::denorm_min();
  const Real<T> quarter = 0.25;
  const T alpha{quarter}, y{tiny};
  const int64_t one = 1, two = 2;
  const char lower = 'L';
  for (int64_t inc : {1, 2}) {
    T x[3] = {T{tiny}};
    x[inc] = T{std::numeric_limits<Real<T>>::infinity()};
    Array<T> a(4, T{3});
    Api<T>::ger(&one, &one, &alpha, x + inc, &inc, &y, &one, a.data(), &one);
    const bool adds_zeros = Complex<T> && inc == 2;
    const bool spreads = std::same_as<T, double> || adds_zeros;
    EXPECT_EQ(a[0] == T{3}, !spreads) << inc;
    Api<T>::rank1(&lower, &two, &quarter, x, &inc, a.data(), &two);
    EXPECT_EQ(a[1] == T{3}, Complex<T> && !adds_zeros) << inc;
  }
}

// With 1 in A and terms of 2^53 and -2^53 the 1 is lost if the term of x comes first.
TEST(SymmetricRank2Order, is_kept_at_every_address) {
  const struct {
    int64_t inc;
    bool partner;
    const char* survives;
  } cases[] = {{1, true, "11111111000"}, {1, false, "10000000000"}, {2, true, "11111110000"}};
  const int64_t n = 12, lda = 13;
  const double alpha = 1;
  const char lower = 'L';
  for (int mode : {1, 2})
    for (const auto& c : cases)
      for (int shift = 0; shift < 4; ++shift) {
        const WithMode with(mode);
        Vector<double> x(n, c.inc), y(n, c.inc);
        for (int64_t i = 0; i < n; ++i) x[i] = 0x1p53, y[i] = -0x1p53;
        x[0] = y[0] = 1;
        if (!c.partner) x[1] = y[1] = 0;
        alignas(32) double a[n * lda + 4];
        std::fill(std::begin(a), std::end(a), 1);
        qel_blas_avx2_xdsyr2(&lower, &n, &alpha, x.data(), &c.inc, y.data(), &c.inc, a + shift,
                             &lda);
        std::string survives;
        for (int64_t i = 1; i < n; ++i) survives += a[shift + i] == 1 ? '1' : '0';
        EXPECT_EQ(survives, c.survives) << "increment " << c.inc << ", shift " << shift;
      }
}

}  // namespace
}  // namespace qel::test
