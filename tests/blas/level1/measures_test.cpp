/*
 * Checks the vector sums of sizes, norms and searches for the largest and smallest element. Random
 * vectors are compared with simple loops in wider arithmetic, over many lengths and increments.
 * Built vectors then cover what random ones are unlikely to reach: ties, NaNs, infinities, squares
 * out of range, and the order in which a sum is formed.
 */
#include <cfenv>

#include "kernel_api/level1.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

template <class T>
constexpr auto asum = export_for<T>(qel_blas_avx2_xsasum, qel_blas_avx2_xdasum,
                                    qel_blas_avx2_xscasum, qel_blas_avx2_xdzasum);
template <class T>
constexpr auto nrm2 = export_for<T>(qel_blas_avx2_xsnrm2, qel_blas_avx2_xdnrm2,
                                    qel_blas_avx2_xscnrm2, qel_blas_avx2_xdznrm2);
QEL_ROUTINE(amax, qel_blas_avx2_xi, amax)
QEL_ROUTINE(amin, qel_blas_avx2_xi, amin)

template <class T>
Real<T> size_of(T x) {
  // For complex elements the size is the sum of the parts' absolute values, not the modulus; sums
  // and searches use it, the norm does not.
  if constexpr (Complex<T>)
    return std::abs(x.re) + std::abs(x.im);
  else
    return std::abs(x);
}

template <class T>
class Measures : public testing::Test {};
TYPED_TEST_SUITE(Measures, Precisions);

TYPED_TEST(Measures, are_right_for_all_sizes_and_increments) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {-3, 0, 1, 2, 3, 4, 7, 8, 9, 15, 16, 31, 33, 63, 64, 100, 256, 257, 700})
    for (int64_t inc : {1, -1, 2, -3, 0}) {
      SCOPED_TRACE(testing::Message() << "n " << n << ", increment " << inc);
      const Vector<T> x(n, inc, random);
      long double sum = 0, squares = 0;
      int64_t largest = 0, smallest = 0;
      for (int64_t i = 0; i < n; ++i) {
        sum += size_of(x[i]);
        squares += std::norm(wide(x[i]));
        // Strict comparisons keep the first of equal elements, as the searches must. For n <= 0
        // the loop does not run, and no element is looked at.
        if (size_of(x[i]) > size_of(x[largest])) largest = i;
        if (size_of(x[i]) < size_of(x[smallest])) smallest = i;
      }
      // The tolerance grows with the length, as rounding errors of a running sum do: 2 for n = 7,
      // but 2 + 700 / 8 = 89 for n = 700.
      EXPECT_LE(distance(asum<T>(n, x.data(), inc), sum, sum), 2 + n / 8);
      EXPECT_LE(distance(nrm2<T>(n, x.data(), inc), std::sqrt(squares), std::sqrt(squares)), 1);
      // Positions count from 1, which leaves 0 as the answer for an empty vector or an increment
      // that is not positive. The sums above have values for those increments too.
      const bool served = n > 0 && inc > 0;
      EXPECT_EQ(amax<T>(n, x.data(), inc), served ? largest + 1 : 0);
      EXPECT_EQ(amin<T>(n, x.data(), inc), served ? smallest + 1 : 0);
    }
}

TYPED_TEST(Measures, searches_find_the_first_nan_or_the_first_of_a_tie) {
  using T = TypeParam;
  Random random;
  for (int64_t inc : {1, 2})
    for (int trial = 0; trial < 300; ++trial) {
      const int64_t n = trial < 10 ? 20000 : 600;  // a long vector goes by longer blocks
      Vector<T> x(n, inc);
      for (int64_t i = 0; i < n; ++i) x[i] = T{1};
      // later is drawn from first onwards, so the two may coincide, and then there is just one
      // special element.
      const int64_t first = random.integer(0, n - 1), later = random.integer(first, n - 1);
      x[first] = x[later] = T{-2};
      EXPECT_EQ(amax<T>(n, x.data(), inc), first + 1);
      x[first] = x[later] = T{};
      EXPECT_EQ(amin<T>(n, x.data(), inc), first + 1);
      x[first] = x[later] = poison<T>();
      // Cleared right before the call, so an invalid flag found afterwards was raised by the
      // search meeting the NaN.
      std::feclearexcept(FE_ALL_EXCEPT);
      EXPECT_EQ(amax<T>(n, x.data(), inc), first + 1);
      EXPECT_TRUE(std::fetestexcept(FE_INVALID));
      EXPECT_EQ(amin<T>(n, x.data(), inc), first + 1);
    }
  const T unread = poison<T>();
  EXPECT_EQ(amax<T>(1, &unread, 1), 1);
  // The NaN is the last element, behind ones alone, so a search that skips the tail would answer 1
  // instead of n.
  for (int64_t n : {3, 16, 41}) {  // the last register
    Vector<T> x(n, 1);
    for (int64_t i = 0; i < n; ++i) x[i] = i < n - 1 ? T{1} : poison<T>();
    std::feclearexcept(FE_ALL_EXCEPT);
    EXPECT_EQ(amax<T>(n, x.data(), 1), n);
    EXPECT_TRUE(std::fetestexcept(FE_INVALID)) << n;
  }
}

TEST(Searches, know_infinities_and_measure_complex_elements_by_their_parts) {
  const double infinite[] = {INFINITY, -INFINITY, 5};
  EXPECT_EQ(amax<double>(3, infinite, 1), 1);
  EXPECT_EQ(amin<double>(3, infinite, 1), 3);
  // By parts the sizes are 6.5 and 3 + 4 = 7, so the second is largest; by modulus, 6.5 against 5,
  // the first would win.
  const ComplexFloat parts[] = {{0, 6.5f}, {3, 4}};
  EXPECT_EQ(amax<ComplexFloat>(2, parts, 1), 2);
  EXPECT_EQ(amin<ComplexFloat>(2, parts, 1), 1);
  EXPECT_EQ(qel_blas_avx2_scabs1(parts + 1), 7);
  const ComplexDouble element{3, -4};
  EXPECT_EQ(qel_blas_avx2_dcabs1(&element), 7);
}

TEST(Norms, neither_overflow_nor_underflow) {
  for (int64_t inc : {1, 2})
    for (int exponent : {-600, 600}) {
      // Squares of 2^600 and 2^-600 are out of the range of double, as are those of 2^100 and
      // 2^-100 for float, yet 3, 4 and 5 units must come out exactly. With increment 2 the 4
      // stands at index 2 behind a skipped zero.
      const double unit = std::ldexp(1.0, exponent),
                   x[] = {3 * unit, inc == 1 ? 4 * unit : 0, 4 * unit};
      EXPECT_EQ(nrm2<double>(2, x, inc), 5 * unit);
      const auto small = static_cast<float>(std::ldexp(1.0, exponent / 6));
      const float y[] = {3 * small, inc == 1 ? 4 * small : 0, 4 * small};
      EXPECT_EQ(nrm2<float>(2, y, inc), 5 * small);
    }
}

// Two ones beside 2^53 count if they are added to each other first, and are lost one by one.
TEST(SumOrder, is_kept) {
  // Elements 4 and 20 share a lane, as 20 - 16 = 4, and make 2 before they meet the big one in
  // lane 0; 16 falls into lane 0 itself and is lost. In the last case the rest, 8 to 10, goes
  // backwards: 10 and 9 make 2, then 2^53 is added.
  const struct {
    int64_t n, inc, big, ones[2];
    bool count;
  } cases[] = {{37, 1, 0, {4, 20}, true},  // sixteen lanes
               {37, 1, 0, {16, 32}, false},
               {37, 1, 0, {32, 36}, false},  // the rest begins at the first again
               {11, 2, 0, {2, 6}, true},     // a tree of eight
               {11, 2, 0, {4, 8}, false},
               {8, 2, 0, {1, 4}, false},
               {11, 2, 8, {9, 10}, true}};  // and the rest backwards
  for (const auto& c : cases) {
    Vector<double> x(c.n, c.inc);
    for (int64_t i = 0; i < c.n; ++i) x[i] = 0;
    // The big element is negative, but asum adds its size. Since 2^53 + 1 rounds to 2^53 and 2^53
    // + 2 is exact, the difference below is either 0 or 2.
    x[c.big] = -0x1p53, x[c.ones[0]] = x[c.ones[1]] = 1;
    EXPECT_EQ(asum<double>(c.n, x.data(), c.inc) - 0x1p53, c.count ? 2 : 0)
        << "ones at " << c.ones[0] << " and " << c.ones[1];
  }
}

}  // namespace
}  // namespace qel::test
