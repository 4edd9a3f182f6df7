/*
 * Checks the strided vector routines: updates, copies, swaps, scalings and dot products. Most
 * tests go through for_shapes, which pairs lengths with increments, and compare logical elements
 * with wide arithmetic, so that the layout in memory matters only to the routine under test. The
 * remaining tests choose values such as 2^53 and 1, whose sum depends on the order of additions,
 * and so fix that order, the handling of zero factors and the freedom from effects of address and
 * stride.
 */
#include "kernel_api/level1.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(axpy, qel_blas_avx2_x, axpy)
QEL_ROUTINE(axpby, qel_blas_avx2_x, axpby)
QEL_ROUTINE(copy, qel_blas_avx2_x, copy)
QEL_ROUTINE(swap, qel_blas_avx2_x, swap)
QEL_ROUTINE(scal, qel_blas_avx2_x, scal)
QEL_REAL_ROUTINE(real_dot, qel_blas_avx2_x, dot)
QEL_COMPLEX_ROUTINE(dotu, qel_blas_avx2_x, dotu)
QEL_COMPLEX_ROUTINE(dotc, qel_blas_avx2_x, dotc)

template <class T>
T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy, bool conjugated) {
  // Complex dots write their result through a first argument and real ones return it. For real
  // types conjugated has no effect.
  if constexpr (Complex<T>) {
    T result;
    (conjugated ? dotc<T> : dotu<T>)(&result, n, x, incx, y, incy);
    return result;
  } else {
    return real_dot<T>(n, x, incx, y, incy);
  }
}

// Calls work(n, incx, incy) for sizes on both sides of every vector width and block.
template <class Work>
void for_shapes(Work work) {
  // With an increment of zero each index i names the same element of x. Lengths of -1 and 0 have
  // no elements to compare, so there the calls just have to return.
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
  // ASSERT_LE leaves only this helper at the first bad element; the calling test goes on with its
  // next check.
  for (int64_t i = 0; i < y.n; ++i) ASSERT_LE(distance(y[i], want(i), 2), units) << "element " << i;
}

template <class T>
class Vectors : public testing::Test {};
TYPED_TEST_SUITE(Vectors, Precisions);

TYPED_TEST(Vectors, updates_change_the_elements_and_nothing_else) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>(), beta = random.value<T>(), zero{};
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<T> x(n, incx, random), y(n, incy, random), unread(n, incy);
    // The updates overwrite y, so both the expected values and the later resets come from this
    // copy.
    const auto old = y;

    axpy<T>(n, alpha, x.data(), incx, y.data(), incy);
    expect_elements(y, 2, [&](int64_t i) { return wide(alpha) * wide(x[i]) + wide(old[i]); });

    for (const T factor : {alpha, zero}) {
      y = old;
      axpby<T>(n, factor, x.data(), incx, beta, y.data(), incy);
      expect_elements(
          y, 3, [&](int64_t i) { return wide(factor) * wide(x[i]) + wide(beta) * wide(old[i]); });
    }
    // A zero beta means that y is written without being read. The poison in unread would otherwise
    // survive as a NaN, because zero times NaN is NaN.
    axpby<T>(n, alpha, x.data(), incx, zero, unread.data(), incy);
    expect_elements(unread, 2, [&](int64_t i) { return wide(alpha) * wide(x[i]); });

    y = old;
    scal<T>(n, alpha, y.data(), incy);
    expect_elements(y, 2, [&](int64_t i) { return wide(alpha) * wide(old[i]); });

    copy<T>(n, x.data(), incx, y.data(), incy);
    expect_elements(y, 0, [&](int64_t i) { return wide(x[i]); });

    // With incx zero each exchange would pass through the same element of x, so the vectors would
    // not simply trade places.
    if (incx == 0) return;
    auto other = old;
    // After the copy above y still holds what x held before the swap, so it serves as the expected
    // content of other.
    swap<T>(n, x.data(), incx, other.data(), incy);
    expect_elements(other, 0, [&](int64_t i) { return wide(y[i]); });
    expect_elements(x, 0, [&](int64_t i) { return wide(old[i]); });
  });
}

TYPED_TEST(Vectors, copies_may_overlap) {
  using T = TypeParam;
  for (int64_t n : {2, 5, 10, 20, 40, 100})
    for (const bool up : {false, true}) {
      std::vector<T> x(n + 1);
      for (int64_t i = 0; i <= n; ++i) x[i] = T{Real<T>(i)};
      // Source and target are one element apart. For n = 2 and up, {0, 1, 2} must become {0, 0,
      // 1}; an ascending copy of single elements would give {0, 0, 0}. Downwards the result is {1,
      // 2, 2}.
      copy<T>(n, &x[!up], 1, &x[up], 1);
      for (int64_t i = 0; i < n; ++i)
        ASSERT_EQ(wide(x[up + i]), wide(T{Real<T>(!up + i)})) << "element " << i << " of " << n;
    }
}

TYPED_TEST(Vectors, strides_and_addresses_change_no_bit_of_an_update) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>(), beta = random.value<T>();
  for (int64_t n = 1; n < 50; ++n) {  // the end of an array is fixed, so the address moves with n
    Vector<T> x(n, 1, random), y(n, 1, random), spread(n, 2);
    for (int64_t i = 0; i < n; ++i) spread[i] = y[i];
    // The three updates run in the same order on both layouts, each on the result of the one
    // before, so a bit that differs early is carried along to the comparison.
    axpy<T>(n, alpha, x.data(), 1, y.data(), 1);
    axpby<T>(n, alpha, x.data(), 1, beta, y.data(), 1);
    scal<T>(n, alpha, y.data(), 1);
    axpy<T>(n, alpha, x.data(), 1, spread.data(), 2);
    axpby<T>(n, alpha, x.data(), 1, beta, spread.data(), 2);
    scal<T>(n, alpha, spread.data(), 2);
    for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(y[i], spread[i])) << i << " of " << n;
  }
}

TYPED_TEST(Vectors, dots_sum_the_products) {
  using T = TypeParam;
  Random random;
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<T> x(n, incx, random), y(n, incy, random);
    for (bool conjugated : {false, true}) {
      Sum<T> want;
      for (int64_t i = 0; i < n; ++i) want.add(wide(conjugated ? conj(x[i]) : x[i]) * wide(y[i]));
      // The allowance grows with the number of additions: 4 for short vectors, 4 + 16 = 20 for n =
      // 129.
      EXPECT_LE(distance(dot<T>(n, x.data(), incx, y.data(), incy, conjugated), want), 4 + n / 8);
    }
  });
}

TEST(Vectors, a_zero_alpha_meets_infinities_in_double_precision_alone) {
  const int64_t n = 9;
  // The argument only selects the type. x is poisoned throughout, so the first element of y tells
  // whether x was multiplied by zero: it turns into a NaN for double and stays 1 for the three
  // other types.
  const auto first = [&]<class T>(T) {
    Array<T> x(n), y(n, T{1});
    const T zero{};
    axpy<T>(n, zero, x.data(), 1, y.data(), 1);
    return y[0];
  };
  EXPECT_EQ(first(float{}), 1);
  EXPECT_TRUE(std::isnan(first(double{})));
  EXPECT_EQ(first(ComplexFloat{}).re, 1);
  EXPECT_EQ(first(ComplexDouble{}).re, 1);
}

TEST(Vectors, an_increment_of_zero_accumulates_in_order) {
  const double x[] = {0x1p53, 1, -0x1p53};
  double y = 0;
  // The single y goes from 0 to 2^53, stays there because 2^53 + 1 rounds back, and returns to 0.
  // Any order that cancels the large terms first would leave 1. The scaling below halves 8 three
  // times, and the copy leaves the last element.
  axpy<double>(3, 1, x, 1, &y, 0);
  EXPECT_EQ(y, 0);
  y = 8;
  scal<double>(3, 0.5, &y, 0);
  EXPECT_EQ(y, 1);
  copy<double>(3, x, 1, &y, 0);
  EXPECT_EQ(y, -0x1p53);
}

TEST(Vectors, complex_elements_take_real_factors) {
  Random random;
  const double alpha = 0.3;
  for_shapes([&](int64_t n, int64_t inc, int64_t) {
    // A zero increment would scale one element n times, while the expectation below is for a
    // single scaling.
    if (inc == 0) return;
    Vector<ComplexDouble> x(n, inc, random);
    const auto old = x;
    call(qel_blas_avx2_xzdscal, n, alpha, x.data(), inc);
    expect_elements(x, 1, [&](int64_t i) { return (long double)alpha * wide(old[i]); });
  });
  ComplexFloat x{INFINITY, -1};
  // A zero factor is still multiplied, so 0 * INFINITY gives NaN. The imaginary part is 0 * -1 =
  // -0; with the factor widened to a complex number it would also take in 0 * INFINITY and be a
  // NaN.
  call(qel_blas_avx2_xcsscal, 1, 0.f, &x, 1);
  EXPECT_TRUE(std::isnan(x.re));
  EXPECT_TRUE(same_bits(x.im, -0.0f));
}

TEST(Vectors, single_precision_is_summed_in_double) {
  Random random;
  const float addend = 0.3f;
  for_shapes([&](int64_t n, int64_t incx, int64_t incy) {
    Vector<float> x(n, incx, random), y(n, incy, random);
    long double want = 0, size = 0;
    // The product of two floats is exact in double, so only the additions round. The error is
    // measured against size, the sum of the magnitudes, because want itself may be small after
    // cancellation.
    for (int64_t i = 0; i < n; ++i) want += (long double)x[i] * y[i], size += std::abs(x[i] * y[i]);
    EXPECT_LE(distance(call(qel_blas_avx2_xdsdot, n, x.data(), incx, y.data(), incy), want, size),
              4 + n / 8);
    // Here the addend joins the wide sum before a single rounding to float, hence the tolerance of
    // one unit.
    const float rounded = static_cast<float>(addend + want);
    EXPECT_LE(distance(call(qel_blas_avx2_xsdsdot, n, addend, x.data(), incx, y.data(), incy),
                       rounded, std::abs(rounded)),
              1);
  });
}

// An axpy adds alpha.re * x first and alpha.im * x after it, so the 1 in y is lost here.
TEST(Vectors, a_complex_update_is_a_chain) {
  for (int64_t n : {1, 9}) {
    Array<ComplexDouble> x(n, {0x1p53, 0x1p53}), y(n, {1, 1});
    // The first step gives (1 + 2^53, 1 + 2^53), which rounds to (2^53, 2^53). The second adds
    // (-2^53, 2^53), and the real part becomes 0. It would be 1 if the two products were combined
    // before y was added.
    axpy<ComplexDouble>(n, ComplexDouble{1, 1}, x.data(), 1, y.data(), 1);
    for (const auto& element : y) EXPECT_TRUE(element == (ComplexDouble{0, 0x1p54}));
  }
}

// In a sum of zeros but for big, 1 and -big in this order, the 1 is lost if it shares an
// accumulator with both.
struct Probe {
  // The last three are logical positions, so they do not depend on the sign or size of inc.
  int64_t n, inc, big, one, minus_big;
  bool survives;
};
template <class T>
void expect_order(std::initializer_list<Probe> probes) {
  // This is 2^24 for float and 2^53 for double, the point from which adding 1 is a tie that rounds
  // back to big.
  const auto big = Real<T>(2) / std::numeric_limits<Real<T>>::epsilon();
  for (const Probe& p : probes) {
    Vector<T> x(p.n, p.inc), y(p.n, p.inc);
    for (int64_t i = 0; i < p.n; ++i) x[i] = T{1}, y[i] = T{};
    y[p.big] = T{big}, y[p.one] = T{1}, y[p.minus_big] = T{-big};
    EXPECT_TRUE(dot<T>(p.n, x.data(), p.inc, y.data(), p.inc, false) == T{Real<T>(p.survives)})
        << "n " << p.n << ", increment " << p.inc << ", 1 at " << p.one;
  }
}

// For double, a round is four registers of four lanes, so positions 0, 16 and 32 meet in one lane
// and the 1 is lost, while position 4 belongs to another register and survives. With an increment
// of 2, positions 0, 2 and 4 share a sum that position 1 stays out of.
TEST(DotOrder, is_kept) {
  // Real vectors of unit stride: four registers take turns, and what is left begins at the first.
  expect_order<double>({{37, 1, 0, 16, 32, false},
                        {37, 1, 0, 4, 32, true},
                        {37, 1, 0, 32, 36, false},
                        {37, 1, 0, 33, 36, true},
                        {28, 1, 0, 16, 24, false},
                        {7, 2, 0, 2, 4, false},
                        {7, 2, 0, 1, 4, true}});
  expect_order<float>({{73, 1, 0, 32, 64, false},
                       {73, 1, 0, 8, 64, true},
                       {73, 1, 0, 64, 72, false},
                       {7, -1, 0, 2, 4, false},
                       {7, -1, 0, 1, 4, true}});
  // The length matters too: among 27 elements a 1 at position 4 survives, but among 13 it meets
  // big before position 8 takes big away.
  expect_order<ComplexFloat>({{27, 1, 0, 8, 16, false},
                              {27, 1, 0, 4, 16, true},
                              {13, 1, 0, 4, 8, false},
                              {5, 2, 0, 2, 4, false},
                              {5, 2, 0, 1, 2, true}});
  expect_order<ComplexDouble>({{9, 1, 0, 4, 8, false}, {9, -1, 0, 1, 4, true}});
}

}  // namespace
}  // namespace qel::test
