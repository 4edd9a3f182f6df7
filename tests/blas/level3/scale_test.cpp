/*
 * Checks the routine that multiplies an m by n block by a factor beta, under both of its names in
 * the sweep over sizes and under the first one elsewhere. Results are compared with products in
 * wider arithmetic. Special cases follow: a zero factor overwrites, a NaN factor spreads, and an
 * infinity in the block leaves the invalid flag down. The last test tells the order of the steps
 * in a complex product from a result whose last bit reveals it.
 */
#include <cfenv>

#include "kernel_api/level3.hpp"
#include "kernel_api/mixed_gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(mscale, qel_blas_avx2_, gemm_mscale)
// Those for complex numbers have a second name.
template <class T>
constexpr auto mixed_mscale = export_for<T>(qel_blas_avx2_sgemm_mscale, qel_blas_avx2_dgemm_mscale,
                                            qel_blas_avx2_scgemm_mscale,
                                            qel_blas_avx2_dzgemm_mscale);

template <class T>
class Scale : public testing::Test {};
TYPED_TEST_SUITE(Scale, Precisions);

TYPED_TEST(Scale, multiplies_the_block_and_nothing_else) {
  using T = TypeParam;
  Random random;
  for (int64_t m : {0, 1, 2, 3, 5, 8, 17, 40})
    for (int64_t n : {0, 1, 3, 4, 7})
      for (int64_t gap : {0, 3})
        for (const auto& scale : {mscale<T>, mixed_mscale<T>}) {
          Matrix<T> c(m, n, m + gap, random);
          const Matrix<T> before = c;
          const T beta = random.value<T>();
          scale(m, n, beta, c.data(), c.ld);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              const auto want = wide(beta) * wide(before(i, j));
              EXPECT_LE(distance(c(i, j), want, std::abs(want)), 1)
                  << m << 'x' << n << " at " << i << ',' << j;
            }
        }
}

TYPED_TEST(Scale, zero_overwrites_without_reading_and_nan_multiplies) {
  using T = TypeParam;
  Matrix<T> c(9, 5, 9);  // poisoned
  // Negative zero counts as zero too: the block must become +0 to the bit, where a multiplication
  // would have kept the poison.
  mscale<T>(9, 5, -T{}, c.data(), 9);
  for (const T& x : c.all) EXPECT_TRUE(same_bits(x, T{}));
  // C holds zeros by now, so a NaN found afterwards comes from the factor.
  mscale<T>(9, 5, poison<T>(), c.data(), 9);
  for (const T& x : c.all) EXPECT_FALSE(x == x);
}

TYPED_TEST(Scale, an_infinity_raises_no_exception) {
  using T = TypeParam;
  const T infinity{std::numeric_limits<Real<T>>::infinity()};
  T beta{0.5};
  // beta.im must not be zero, or infinity * 0 in the complex product would raise the invalid flag
  // by itself.
  if constexpr (Complex<T>) beta.im = 0.25;
  for (int64_t m = 1; m < 10; ++m) {
    Array<T> c(m, T{1});
    c[0] = infinity;
    std::feclearexcept(FE_ALL_EXCEPT);
    mscale<T>(m, 1, beta, c.data(), m);
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << m;
  }
}

// Which factor leads shows in the last bit of the imaginary part: c * beta is exact but for one
// product, (1 + e)(1 - e) = 1 - e*e, which is rounded to 1 where it is not fused.
template <class T>
T imaginary_probe() {
  // In double precision e is 2^-27. Rounding (1 + e)(1 - e) first gives 1 and then 1 - 1 = 0;
  // fusing it gives 1 - 2^-54 - 1 = -2^-54, which is -e * e.
  const auto e = std::sqrt(std::numeric_limits<Real<T>>::epsilon()) / 2;
  T c{1 + e, -1}, beta{1, 1 - e};  // c.re * beta.im + c.im * beta.re
  mscale<T>(1, 1, beta, &c, 1);
  return c;
}
TEST(ScaleOrder, the_factor_leads_in_single_and_the_element_in_double_precision) {
  EXPECT_EQ(imaginary_probe<ComplexFloat>().im, 0);
  const double e = std::sqrt(std::numeric_limits<double>::epsilon()) / 2;
  EXPECT_EQ(imaginary_probe<ComplexDouble>().im, -e * e);
}

}  // namespace
}  // namespace qel::test
