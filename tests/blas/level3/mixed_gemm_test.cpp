/*
 * Checks complex matrix products that work on real and imaginary parts, either with a real A or
 * with both operands complex, along with the copies and work areas beneath them. The typed tests
 * run four entries through the same shapes, zero depths and infinite values, with and without
 * memory. Further tests pin the order of additions in small products bit by bit, then take the
 * copy routines and the allocation on their own. Live blocks are counted before and after, so a
 * leak shows up where it happens.
 */
#include "kernel_api/mixed_gemm.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "tests/blas/level3/product.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Each product is a type that carries its element types, its entry and the name expected in a
// warning when memory is refused. An empty name means that the routine must stay silent even then.
#define PRODUCT(name, A_, T_, warning_)                  \
  struct name {                                          \
    using A = A_;                                        \
    using T = T_;                                        \
    static constexpr const char* warning = warning_;     \
    static constexpr auto entry = qel_blas_avx2_x##name; \
  };
PRODUCT(scgemm, float, ComplexFloat, "")
PRODUCT(dzgemm, double, ComplexDouble, "")
PRODUCT(cgemm3m, ComplexFloat, ComplexFloat, "CGEMM3M")
PRODUCT(zgemm3m, ComplexDouble, ComplexDouble, "ZGEMM3M")

template <class Product>
class SplitGemm : public testing::Test {};
using Products = testing::Types<scgemm, dzgemm, cgemm3m, zgemm3m>;
TYPED_TEST_SUITE(SplitGemm, Products);

struct Shape {
  int64_t m, n, k;
};
constexpr Shape shapes[] = {{1, 1, 1},     {3, 5, 29},     {4, 4, 4},     {11, 3, 40}, {9, 9, 9},
                            {21, 70, 130}, {70, 193, 193}, {1001, 9, 12}, {9, 1001, 9}};

TYPED_TEST(SplitGemm, computes_the_product_with_and_without_memory) {
  using A = typename TypeParam::A;
  using T = typename TypeParam::T;
  Random random;
  const int64_t blocks = qel_core_live_blocks();
  int turn = 0;
  for (const auto [m, n, k] : shapes)
    for (const char* trans : {"NN", "TN", "NT", "CT", "TC", "CC", "NC"}) {
      const Operand<A> a(trans[0], m, k, random);
      const Operand<T> b(trans[1], k, n, random);
      const T some = random.value<T>();
      // Alpha repeats every three turns and beta every four, so twelve turns meet all their pairs.
      // The negative zero among the betas must count as zero too.
      const T alpha = std::array{T{1}, some, T{-2}}[turn % 3];
      const T beta = std::array{T{}, some, T{1}, -T{}}[turn % 4];
      // Every fifth turn refuses memory, but only if all three sizes exceed 8. The increment
      // stands on the left of the &&, so turn advances for small shapes as well.
      const bool refused = turn++ % 5 == 0 && std::min({m, n, k}) > 8;
      Matrix<T> c(m, n, m + 2);  // poisoned, which a zero beta must not see
      if (!is_zero(beta)) random.fill(c);
      const Matrix<T> before = c;
      const std::string warnings = warnings_of(RefuseAllocation(refused), [&] {
        call(TypeParam::entry, a.trans, b.trans, m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(),
             beta, c.data(), c.ld);
      });
      const std::string named = refused ? TypeParam::warning : "";
      // Searching for an empty name always succeeds, so for silent routines the next check is the
      // one that decides.
      EXPECT_NE(warnings.find(named), std::string::npos);
      EXPECT_EQ(warnings.empty(), named.empty());
      // Large results are sampled: column j checks the rows j % 5, j % 5 + 5 and so on, so
      // neighbouring columns cover different rows.
      const int64_t step = m * n > 2000 ? 5 : 1;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = j % step; i < m; i += step)
          expect_product(a, b, k, alpha, beta, before, c, i, j);
      ASSERT_EQ(qel_core_live_blocks(), blocks);
    }
}

// With beta = 1 nothing is multiplied by zero, so an infinite part leaves the other one alone.
TYPED_TEST(SplitGemm, adds_to_infinite_elements) {
  using A = typename TypeParam::A;
  using T = typename TypeParam::T;
  const auto infinity = std::numeric_limits<Real<T>>::infinity();
  for (const int64_t n : {Complex<A> ? 9 : 2, 10})  // small products by three are the plain ones
    for (const int64_t k : {int64_t{0}, n})
      for (const char* trans : {"NN", "TN"}) {
        const std::vector<A> a(n * n, A{1});
        const std::vector<T> b(n * n, T{1, 1});
        std::vector<T> c(n * n, T{infinity, 3});
        call(TypeParam::entry, trans[0], trans[1], n, n, k, T{1}, a.data(), n, b.data(), n, T{1},
             c.data(), n);
        // Each of the k terms adds 1 + 1i, so for k = 10 the imaginary part goes from 3 to 13
        // while the real part stays infinite.
        for (const T& x : c) EXPECT_TRUE(x == (T{infinity, Real<T>(3 + k)})) << n << ' ' << k;
      }
}

TYPED_TEST(SplitGemm, only_scales_when_there_is_no_product) {
  using A = typename TypeParam::A;
  using T = typename TypeParam::T;
  const A* const no_a = nullptr;
  const T* const no_b = nullptr;
  for (const auto& [k, alpha] :
       {std::pair{int64_t{0}, T{2}}, {int64_t{-1}, T{2}}, {int64_t{9}, T{}}})
    for (const T beta : {T{}, T{0, 2}}) {
      // A beta of zero must overwrite the poison without reading it. Otherwise (1 + 3i) * 2i = -6
      // + 2i. A and B are null, as a depth of 0 or below, or a zero alpha, leaves them unused.
      std::vector<T> c(100, is_zero(beta) ? poison<T>() : T{1, 3});
      call(TypeParam::entry, 'N', 'T', 10, 10, k, alpha, no_a, 10, no_b, 10, beta, c.data(), 10);
      for (const T& x : c) EXPECT_TRUE(x == (is_zero(beta) ? T{} : T{-6, 2}));
    }
}

// ---- the order of the sums in small mixed products ----

// Partial sums, by term in turn, over whole rounds of terms; then the upper half onto the lower.
template <class R>
R sum_in_turn(int64_t k, int parts, int round, const std::vector<R>& a, const std::vector<R>& b) {
  // parts must be a power of two, or the halving would lose partial sums: with three, the last is
  // never added. For k = 13, two parts and rounds of four, twelve terms alternate between the
  // parts, these are joined, and the thirteenth is added last.
  std::vector<R> part(parts);
  const int64_t whole = k / round * round;
  for (int64_t l = 0; l < whole; ++l) part[l % parts] = fma(a[l], b[l], part[l % parts]);
  for (int half = parts / 2; half; half /= 2)
    for (int p = 0; p < half; ++p) part[p] += part[p + half];
  for (int64_t l = whole; l < k; ++l) part[0] = fma(a[l], b[l], part[0]);
  return part[0];
}

// Compares for equality, since another order of additions may round differently. Alpha 1 and beta
// 0 leave the bare sum in C, and as A is real, the two parts of an element are separate sums.
template <class R, class T, class Entry>
void expect_order(Entry entry, char transa, char transb, int parts, int round) {
  Random random;
  for (const int64_t k : {3, 4, 13, 29})
    for (const int64_t m : {1, 3, 7}) {
      const Operand<R> a(transa, m, k, random);
      const Operand<T> b(transb, k, 2, random);
      Matrix<T> c(m, 2, m);
      call(entry, transa, transb, m, 2, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{}, c.data(),
           m);
      for (int64_t i = 0; i < m; ++i)
        for (int64_t j = 0; j < 2; ++j) {
          std::vector<R> row(k), re(k), im(k);
          for (int64_t l = 0; l < k; ++l) row[l] = a(i, l), re[l] = b(l, j).re, im[l] = b(l, j).im;
          const T want{sum_in_turn(k, parts, round, row, re),
                       sum_in_turn(k, parts, round, row, im)};
          EXPECT_TRUE(c(i, j) == want) << transa << transb << ' ' << m << ' ' << k;
        }
    }
}

TEST(SmallMixedGemm, adds_its_terms_in_the_stated_order) {
  for (const char* trans : {"NN", "NT", "NC", "TC"}) {  // one after the other
    expect_order<float, ComplexFloat>(qel_blas_avx2_xscgemm, trans[0], trans[1], 1, 1);
    expect_order<double, ComplexDouble>(qel_blas_avx2_xdzgemm, trans[0], trans[1], 1, 1);
  }
  expect_order<float, ComplexFloat>(qel_blas_avx2_xscgemm, 'T', 'N', 8, 8);
  // Two partial sums over rounds of four: a depth of 29 leaves one term for the end.
  expect_order<float, ComplexFloat>(qel_blas_avx2_xscgemm, 'T', 'T', 2, 4);
  expect_order<double, ComplexDouble>(qel_blas_avx2_xdzgemm, 'T', 'N', 4, 4);
  expect_order<double, ComplexDouble>(qel_blas_avx2_xdzgemm, 'T', 'T', 4, 4);
}

// Only the elements of a conjugated B are multiplied by the zero part of a real alpha.
TEST(MixedGemm, takes_infinite_elements) {
  constexpr float infinity = std::numeric_limits<float>::infinity();
  const std::vector<float> a(16, 1);
  const std::vector<ComplexFloat> b(16, ComplexFloat{1, infinity});
  for (const char trans : {'N', 'T', 'C'}) {
    std::vector<ComplexFloat> c(16);
    call(qel_blas_avx2_xscgemm, 'N', trans, 4, 4, 4, ComplexFloat{2}, a.data(), 4, b.data(), 4,
         ComplexFloat{}, c.data(), 4);
    EXPECT_EQ(c[0].im, trans == 'C' ? -infinity : infinity);
    // Four terms of 1 times alpha 2 give a real part of 8. With a conjugated B the zero part of
    // alpha meets infinity, which makes the real part NaN.
    EXPECT_TRUE(trans == 'C' ? std::isnan(c[0].re) : c[0].re == 8);
  }
}

// ---- the copies ----

template <class T>
bool same_parts(T x, Real<T> re, Real<T> im) {
  return same_bits(x.re, re) && same_bits(x.im, im);
}

template <class T, class Copy>
void expect_panels(char trans, Copy copy) {
  using R = Real<T>;
  Random random;
  for (const auto& [rows, cols] : {std::pair{19, 13}, {8, 16}, {1, 3}, {0, 2}}) {
    // The operand is larger than the block by the two rows and one column skipped, so a copy that
    // ignores its start reads other values. The last size has no rows at all.
    const Operand<T> x(trans, rows + 2, cols + 1, random);  // the block begins at (2, 1)
    Matrix<R> re(rows, cols, rows), im = re, sum = re;
    copy(rows, cols, x.data(), x.ld(), 2, 1, re.data(), im.data(), sum.data());
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t j = 0; j < cols; ++j) {
        const T want = x(i + 2, j + 1);
        EXPECT_TRUE(same_parts(want, re(i, j), im(i, j)));
        // The sum is taken after conjugation: 3 + 2i under 'C' gives 3 - 2 = 1.
        EXPECT_EQ(sum(i, j), want.re + want.im);
      }
  }
}

TEST(Copies, split_a_block_into_parts_and_sums) {
#define ALL(p, T)                                          \
  expect_panels<T>('N', qel_blas_avx2_##p##gemm3m_copyan); \
  expect_panels<T>('T', qel_blas_avx2_##p##gemm3m_copyat); \
  expect_panels<T>('C', qel_blas_avx2_##p##gemm3m_copyac); \
  expect_panels<T>('N', qel_blas_avx2_##p##gemm3m_copybn); \
  expect_panels<T>('T', qel_blas_avx2_##p##gemm3m_copybt); \
  expect_panels<T>('C', qel_blas_avx2_##p##gemm3m_copybc);
  QEL_FOR_CZ(ALL)
}

TEST(Copies, split_a_scaled_operand) {
  using T = ComplexDouble;
  Random random;
  for (const char trans : {'N', 'T', 'C'})
    for (const auto& [n, alpha] : {std::pair{7, T{1}}, {7, T{2}}, {7, T{0.5, -3}}, {1, T{2}}}) {
      Operand<T> b(trans, 9, n, random);
      // This element becomes 3 - 0i under 'C'. Scaling by 2 + 0i adds 0 * 3 to the negative zero
      // and makes it positive, while an alpha of 0.5 - 3i gives -9.
      b.stored(0, 0) = {3, 0};
      Matrix<double> re(9, n, 10), im = re;
      call(qel_blas_avx2_dzgemm_copyb, trans, 9, n, b.data(), b.ld(), re.data(), im.data(), 10,
           alpha);
      for (int64_t i = 0; i < 9; ++i)
        for (int64_t j = 0; j < n; ++j)
          EXPECT_LE(distance(T{re(i, j), im(i, j)}, wide(alpha) * wide(b(i, j)), 4), 1);
      // Only the plain copy keeps the sign of a conjugated zero.
      EXPECT_EQ(std::signbit(im(0, 0)), (trans == 'C' && is_one(alpha)) || alpha.im < 0);
    }
}

template <class T, class Forward, class Backward>
void expect_round_trip(Forward split, Backward join) {
  Random random;
  Matrix<T> c(13, 3, 15, random);
  // A poisoned element and a negative zero go through both copies, so that arithmetic on the way
  // could show. The leading dimensions, 15 and 14, differ on purpose.
  c(2, 1) = poison<T>(), c(3, 1) = -T{};
  Matrix<Real<T>> re(13, 3, 14), im = re;
  call(split, 13, 3, c.data(), 15, re.data(), im.data(), 14);
  // A look at the parts in between, since two copies with matching mistakes could still restore C.
  EXPECT_TRUE(same_parts(c(5, 2), re(5, 2), im(5, 2)));
  Matrix<T> back(13, 3, 15);
  call(join, 13, 3, back.data(), 15, re.data(), im.data(), 14);
  EXPECT_TRUE(back.all == c.all);
}
TEST(Copies, of_c_come_back_bit_for_bit) {
  expect_round_trip<ComplexFloat>(qel_blas_avx2_scgemm_copyc_fwd, qel_blas_avx2_scgemm_copyc_bwd);
  expect_round_trip<ComplexDouble>(qel_blas_avx2_dzgemm_copyc_fwd, qel_blas_avx2_dzgemm_copyc_bwd);
}

// ---- the work area ----

template <class Get, class Free>
void expect_regions(Get get, Free release, int64_t size, int64_t third) {
  const int64_t before = qel_core_live_blocks();
  void *block, *region[4];
  // Fills block, which is what has to be released, and the four regions inside it.
  const auto obtain = [&] {
    get(nullptr, nullptr, nullptr, &block, region, region + 1, region + 2, region + 3);
  };
  obtain();
  const auto at = [&](int r) { return static_cast<char*>(region[r]); };
  for (void* r : region) EXPECT_EQ(reinterpret_cast<uintptr_t>(r) % 4096, 0u);
  // The first two regions take 4883 pages of 4096 bytes each; the third differs between the two
  // precisions.
  EXPECT_EQ(at(1) - at(0), 20000768);
  EXPECT_EQ(at(2) - at(1), 20000768);
  EXPECT_EQ(at(3) - at(2), third);
  // Writes over the full length that the block must have, before it is released.
  std::memset(block, 1, size);
  release(block);
  const RefuseAllocation refuse(1);
  obtain();
  // A refusal must be reported as a null block, and releasing that null must change nothing in the
  // count.
  EXPECT_EQ(block, nullptr);
  release(block);
  EXPECT_EQ(qel_core_live_blocks(), before);
}
TEST(WorkArea, has_four_regions) {
  expect_regions(qel_blas_avx2_scgemm_getbufs, qel_blas_avx2_scgemm_freebufs, 45136384, 2560000);
  expect_regions(qel_blas_avx2_dzgemm_getbufs, qel_blas_avx2_dzgemm_freebufs, 50256384, 5120000);
}

}  // namespace
}  // namespace qel::test
