#include "kernel_api/level1.hpp"
#include "tests/blas/vector.hpp"

namespace qel::test {
namespace {

template <class T>
struct Api;
#define API(p, T, dots)                                      \
  template <>                                                \
  struct Api<T> {                                            \
    static constexpr auto axpy = qel_blas_avx2_x##p##axpy;   \
    static constexpr auto axpby = qel_blas_avx2_x##p##axpby; \
    static constexpr auto copy = qel_blas_avx2_x##p##copy;   \
    static constexpr auto swap = qel_blas_avx2_x##p##swap;   \
    static constexpr auto scal = qel_blas_avx2_x##p##scal;   \
    dots                                                     \
  };
#define REAL(p, R, T)                                                                 \
  static T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy, bool) { \
    return qel_blas_avx2_x##p##dot(&n, x, &incx, y, &incy);                           \
  }
#define COMPLEX(p, R, T)                                                                         \
  static constexpr auto real_scal = qel_blas_avx2_x##p##R##scal;                                 \
  static T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy, bool conjugated) { \
    T result;                                                                                    \
    (conjugated ? qel_blas_avx2_x##p##dotc : qel_blas_avx2_x##p##dotu)(&result, &n, x, &incx, y, \
                                                                       &incy);                   \
    return result;                                                                               \
  }
API(s, float, REAL(s, , float))
API(d, double, REAL(d, , double))
API(c, ComplexFloat, COMPLEX(c, s, ComplexFloat))
API(z, ComplexDouble, COMPLEX(z, d, ComplexDouble))

// Calls work(n, incx, incy) for sizes on both sides of every vector width and block.
template <class Work>
void for_shapes(Work work) {
  const int64_t increments[][2] = {{1, 1}, {-1, -1}, {2, 1}, {1, -3}, {-2, 2}, {0, 1}, {-1, 1}};
  for (int64_t n : {-1, 0, 1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 31, 33, 63, 64, 100, 129})
    for (const auto& [incx, incy] : increments) {
      SCOPED_TRACE(testing::Message() << "n " << n << ", increments " << incx << ' ' << incy);
      work(n, incx, incy);
    }
}

// Expects y[i] to be want(i), within `units` roundings of the terms that went into it.
template <class T, class Want>
void expect_elements(const Vector<T>& y, long double units, Want want) {
  for (int64_t i = 0; i < y.n; ++i) ASSERT_LE(distance(y[i], want(i), 2), units) << "element " << i;
  EXPECT_TRUE(y.gaps_intact());
}

template <class T>
class Vectors : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(Vectors, Precisions);

TYPED_TEST(Vectors, updates_change_the_elements_and_nothing_else) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>(), beta = random.value<T>(), zero{};
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<T> x(n, incx, random), y(n, incy, random), unread(n, incy);
    const auto old = y;

    Api<T>::axpy(&n, &alpha, x.data(), &incx, y.data(), &incy);
    expect_elements(y, 2, [&](int64_t i) { return wide(alpha) * wide(x[i]) + wide(old[i]); });

    y = old;
    Api<T>::axpby(&n, &alpha, x.data(), &incx, &beta, y.data(), &incy);
    expect_elements(
        y, 3, [&](int64_t i) { return wide(alpha) * wide(x[i]) + wide(beta) * wide(old[i]); });
    Api<T>::axpby(&n, &alpha, x.data(), &incx, &zero, unread.data(), &incy);
    expect_elements(unread, 2, [&](int64_t i) { return wide(alpha) * wide(x[i]); });

    y = old;
    Api<T>::scal(&n, &alpha, y.data(), &incy);
    expect_elements(y, 2, [&](int64_t i) { return wide(alpha) * wide(old[i]); });

    Api<T>::copy(&n, x.data(), &incx, y.data(), &incy);
    expect_elements(y, 0, [&](int64_t i) { return wide(x[i]); });

    if (incx == 0) return;
    auto other = old;
    Api<T>::swap(&n, x.data(), &incx, other.data(), &incy);
    expect_elements(other, 0, [&](int64_t i) { return wide(y[i]); });
    expect_elements(x, 0, [&](int64_t i) { return wide(old[i]); });
  });
}

TYPED_TEST(Vectors, strides_and_addresses_change_no_bit_of_an_update) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>(), beta = random.value<T>();
  const int64_t one = 1, two = 2;
  for (int64_t n = 1; n < 50; ++n) {  // the end of an array is fixed, so the address moves with n
    Vector<T> x(n, 1, random), y(n, 1, random), spread(n, 2);
    for (int64_t i = 0; i < n; ++i) spread[i] = y[i];
    Api<T>::axpy(&n, &alpha, x.data(), &one, y.data(), &one);
    Api<T>::axpby(&n, &alpha, x.data(), &one, &beta, y.data(), &one);
    Api<T>::scal(&n, &alpha, y.data(), &one);
    Api<T>::axpy(&n, &alpha, x.data(), &one, spread.data(), &two);
    Api<T>::axpby(&n, &alpha, x.data(), &one, &beta, spread.data(), &two);
    Api<T>::scal(&n, &alpha, spread.data(), &two);
    for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(y[i], spread[i])) << i << " of " << n;
  }
}

TYPED_TEST(Vectors, dots_sum_the_products) {
  using T = TypeParam;
  Random random;
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<T> x(n, incx, random), y(n, incy, random);
    for (bool conjugated : {false, true}) {
      Wide<T> want{};
      long double size = 0;
      for (int64_t i = 0; i < n; ++i) {
        const auto term = wide(conjugated ? conj(x[i]) : x[i]) * wide(y[i]);
        want += term;
        size += std::abs(term);
      }
      EXPECT_LE(distance(Api<T>::dot(n, x.data(), incx, y.data(), incy, conjugated), want, size),
                4 + n / 8);
    }
  });
}

TEST(Vectors, a_zero_alpha_meets_infinities_in_double_precision_alone) {
  const int64_t n = 9, one = 1;
  const auto first = [&]<class T>(T) {
    Array<T> x(n), y(n, T{1});
    const T zero{};
    Api<T>::axpy(&n, &zero, x.data(), &one, y.data(), &one);
    return y[0];
  };
  EXPECT_EQ(first(float{}), 1);
  EXPECT_TRUE(std::isnan(first(double{})));
  EXPECT_EQ(first(ComplexFloat{}).re, 1);
  EXPECT_EQ(first(ComplexDouble{}).re, 1);
}

TEST(Vectors, an_increment_of_zero_accumulates_in_order) {
  const int64_t n = 3, zero = 0, one = 1;
  const double x[] = {0x1p53, 1, -0x1p53}, alpha = 1, half = 0.5;
  double y = 0;
  qel_blas_avx2_xdaxpy(&n, &alpha, x, &one, &y, &zero);
  EXPECT_EQ(y, 0);
  y = 8;
  qel_blas_avx2_xdscal(&n, &half, &y, &zero);
  EXPECT_EQ(y, 1);
  qel_blas_avx2_xdcopy(&n, x, &one, &y, &zero);
  EXPECT_EQ(y, -0x1p53);
}

TEST(Vectors, complex_elements_take_real_factors) {
  Random random;
  const double alpha = 0.3;
  for_shapes([&](int64_t n, int64_t inc, int64_t) {
    if (inc == 0) return;
    Vector<ComplexDouble> x(n, inc, random);
    const auto old = x;
    qel_blas_avx2_xzdscal(&n, &alpha, x.data(), &inc);
    expect_elements(x, 1, [&](int64_t i) { return (long double)alpha * wide(old[i]); });
  });
  const int64_t n = 1, inc = 1;
  const float zero = 0;
  ComplexFloat x{INFINITY, -1};
  qel_blas_avx2_xcsscal(&n, &zero, &x, &inc);
  EXPECT_TRUE(std::isnan(x.re));
  EXPECT_TRUE(same_bits(x.im, -0.0f));
}

TEST(Vectors, single_precision_is_summed_in_double) {
  Random random;
  const float addend = 0.3f;
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<float> x(n, incx, random), y(n, incy, random);
    long double want = 0, size = 0;
    for (int64_t i = 0; i < n; ++i) want += (long double)x[i] * y[i], size += std::abs(x[i] * y[i]);
    EXPECT_LE(distance(qel_blas_avx2_xdsdot(&n, x.data(), &incx, y.data(), &incy), want, size),
              4 + n / 8);
    const float rounded = static_cast<float>(addend + want);
    EXPECT_LE(distance(qel_blas_avx2_xsdsdot(&n, &addend, x.data(), &incx, y.data(), &incy),
                       rounded, std::abs(rounded)),
              1);
  });
}

// An axpy adds alpha.re * x first and alpha.im * x after it, so the 1 in y is lost here.
TEST(Vectors, a_complex_update_is_a_chain) {
  for (int64_t n : {1, 9}) {
    const int64_t one = 1;
    const ComplexDouble alpha{1, 1};
    Array<ComplexDouble> x(n, {0x1p53, 0x1p53}), y(n, {1, 1});
    qel_blas_avx2_xzaxpy(&n, &alpha, x.data(), &one, y.data(), &one);
    for (const auto& element : y) EXPECT_TRUE(element == (ComplexDouble{0, 0x1p54}));
  }
}

// In a sum of zeros but for big, 1 and -big in this order, the 1 is lost if it shares an
// accumulator with both.
struct Probe {
  int64_t n, inc, big, one, minus_big;
  bool survives;
};
template <class T, class Dot>
void expect_order(std::initializer_list<Probe> probes, Dot dot) {
  const auto big = Real<T>(2) / std::numeric_limits<Real<T>>::epsilon();
  for (const Probe& p : probes) {
    Vector<T> x(p.n, p.inc), y(p.n, p.inc);
    for (int64_t i = 0; i < p.n; ++i) x[i] = T{1}, y[i] = T{};
    y[p.big] = T{big}, y[p.one] = T{1}, y[p.minus_big] = T{-big};
    EXPECT_TRUE(dot(p.n, x.data(), p.inc, y.data(), p.inc) == T{Real<T>(p.survives)})
        << "n " << p.n << ", increment " << p.inc << ", 1 at " << p.one;
  }
}

TEST(DotOrder, is_kept) {
  const auto dot = []<class T>(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
    return Api<T>::dot(n, x, incx, y, incy, false);
  };
  // Real vectors of unit stride: four registers take turns, and what is left begins at the first.
  expect_order<double>({{37, 1, 0, 16, 32, false},
                        {37, 1, 0, 4, 32, true},
                        {37, 1, 0, 32, 36, false},
                        {37, 1, 0, 33, 36, true},
                        {28, 1, 0, 16, 24, false},
                        {7, 2, 0, 2, 4, false},
                        {7, 2, 0, 1, 4, true}},
                       dot);
  expect_order<float>({{73, 1, 0, 32, 64, false},
                       {73, 1, 0, 8, 64, true},
                       {73, 1, 0, 64, 72, false},
                       {7, -1, 0, 2, 4, false},
                       {7, -1, 0, 1, 4, true}},
                      dot);
  expect_order<ComplexFloat>({{27, 1, 0, 8, 16, false},
                              {27, 1, 0, 4, 16, true},
                              {13, 1, 0, 4, 8, false},
                              {5, 2, 0, 2, 4, false},
                              {5, 2, 0, 1, 2, true}},
                             dot);
  expect_order<ComplexDouble>({{9, 1, 0, 4, 8, false}, {9, -1, 0, 1, 4, true}}, dot);
}

}  // namespace
}  // namespace qel::test
