/*
 * Calls gemm for whole products and gemmt for triangles and checks what they leave in C. Several
 * tests draw random operands, keep a copy of C from before the call and let expect_product judge
 * single elements. Others demand exact bits, either against an order of sums rebuilt here or
 * between two calls in strict mode. The rest covers the edges: null operands, a NaN factor, an
 * infinity that must raise no exception, and memory that is refused.
 */
#include "kernel_api/gemm.hpp"

#include <algorithm>
#include <array>
#include <cfenv>

#include "kernel_api/level3.hpp"
#include "tests/blas/level3/product.hpp"
#include "tests/blas/level3/symmetric.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(gemm, qel_blas_avx2_x, gemm)
QEL_ROUTINE(gemmt, qel_blas_avx2_x, gemmt)

template <class T>
class Gemm : public testing::Test {};
TYPED_TEST_SUITE(Gemm, Precisions);

struct Shape {
  int64_t m, n, k;
};
// The last one has columns of C that lie 4 KiB or a multiple apart.
constexpr Shape shapes[] = {{1, 1, 1},     {2, 3, 5},    {6, 6, 6},     {12, 4, 12},
                            {9, 7, 9},     {5, 1, 40},   {1, 9, 33},    {23, 7, 3},
                            {47, 11, 130}, {72, 73, 64}, {80, 81, 301}, {75, 99, 400},
                            {103, 6, 20},  {80, 400, 9}, {25, 390, 60}, {200, 97, 48},
                            {1, 37, 300},  {2, 20, 390}, {2, 531, 11},  {1022, 73, 3}};

TYPED_TEST(Gemm, computes_the_product_for_all_shapes_and_options) {
  using T = TypeParam;
  Random random;
  int turn = 0;
  for (const auto [m, n, k] : shapes)
    for (const char* trans : {"NN", "TN", "NT", "CT", "TC", "CC"}) {
      const Operand<T> a(trans[0], m, k, random), b(trans[1], k, n, random);
      const T some = random.value<T>();
      // As 3 and 4 have no common factor, twelve calls in a row meet each pair of alpha and beta
      // once. The counter moves on with beta, so alpha must be chosen first. A negative zero has
      // to act as a zero beta.
      const T alpha = std::array{T{1}, some, -T{1}}[turn % 3];
      const T beta = std::array{T{}, some, T{1}, -T{}}[turn++ % 4];
      Matrix<T> c(m, n, m + 2);  // poisoned, which a zero beta must not see
      if (!is_zero(beta)) random.fill(c);
      const Matrix<T> before = c;
      gemm<T>(a.trans, b.trans, m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(),
              c.ld);
      // In a large C only every fifth row of a column is checked. The start moves with the column,
      // so all rows still get their turn.
      const int64_t step = m * n > 2000 ? 5 : 1;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = j % step; i < m; i += step)
          expect_product(a, b, k, alpha, beta, before, c, i, j);
    }
}

// Whole groups of four terms go to two sums in turn, the last ones to both together. The products
// with each part of A are summed apart.
template <Complex T>
void expect_one_row_in_two_sums(char trans) {
  Random random;
  const int64_t n = 22, k = 43;
  const Operand<T> a('N', 1, k, random), b(trans, k, n, random);
  Matrix<T> c(1, n, 1);
  gemm<T>('N', trans, 1, n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{}, c.data(), 1);
  for (int64_t j = 0; j < n; ++j) {
    // re collects the products with the real part of A and im those with its imaginary part, each
    // in two sums.
    T re[2] = {}, im[2] = {};
    for (int64_t p = 0; p < k; ++p) {
      const T x = a(0, p), y = b(p, j);
      // With k = 43, terms 0 to 39 alternate between the two sums. These are joined after term 39,
      // and terms 40 to 42 then go to the joined one.
      const int set = p < k / 4 * 4 ? p % 2 : 0;
      re[set] = {fma(x.re, y.re, re[set].re), fma(x.re, y.im, re[set].im)};
      im[set] = {fma(x.im, y.re, im[set].re), fma(x.im, y.im, im[set].im)};
      if (p == k / 4 * 4 - 1) re[0] += re[1], im[0] += im[1];
    }
    // The parts meet only at the end: the real part is a difference and the imaginary part a sum.
    // Combining them earlier would round differently.
    EXPECT_TRUE(c(0, j) == (T{re[0].re - im[0].im, re[0].im + im[0].re})) << trans << j;
  }
}
TEST(GemmOrder, one_complex_row_goes_to_two_sums) {
  for (char trans : {'N', 'T', 'C'}) {
    expect_one_row_in_two_sums<ComplexFloat>(trans);
    expect_one_row_in_two_sums<ComplexDouble>(trans);
  }
}

TYPED_TEST(Gemm, reads_no_operand_when_there_is_no_product) {
  using T = TypeParam;
  Random random;
  // The operands are null, so reading either would crash. With k = 0 even a NaN alpha must not
  // show, as there is nothing it could multiply.
  for (const auto& [m, n, k, alpha, beta] :
       {std::tuple{3, 80, 0, T{2}, T{2}}, std::tuple{90, 90, 5, T{}, T{2}},
        std::tuple{90, 90, 5, T{}, T{}}, std::tuple{4, 4, 0, poison<T>(), T{1}}}) {
    Matrix<T> c(m, n, m, random);
    const Matrix<T> before = c;
    gemm<T>('N', 'T', m, n, k, alpha, nullptr, m, nullptr, n, beta, c.data(), m);
    // A zero beta must store a positive zero, whatever C held.
    for (int64_t i = 0; i < c.all.size(); ++i)
      EXPECT_TRUE(same_bits(c.all[i], is_zero(beta) ? T{} : mul(beta, before.all[i])));
  }
}

TYPED_TEST(Gemm, lets_a_nan_scalar_reach_the_result) {
  using T = TypeParam;
  Random random;
  const Operand<T> a('N', 80, 5, random), b('N', 5, 80, random);
  Matrix<T> c(80, 80, 80, random);
  gemm<T>('N', 'N', 80, 80, 5, poison<T>(), a.data(), a.ld(), b.data(), b.ld(), T{1}, c.data(), 80);
  // Only a NaN differs from itself. Here k is 5, so alpha takes part in every element, unlike with
  // k = 0.
  for (const T& x : c.all) EXPECT_FALSE(x == x);
}

// Columns share a register there, whose idle lanes must raise nothing that no column does.
TYPED_TEST(Gemm, of_one_or_two_rows_raises_no_exception_for_an_infinity) {
  using T = TypeParam;
  using R = Real<T>;
  // Complex elements are two reals each, so a[0] below is the real part of the first element
  // alone.
  constexpr int64_t parts = sizeof(T) / sizeof(R);
  for (const char trans : {'N', 'T'})
    for (const int64_t m : {1, 2})
      for (const int64_t k : {1, 16})
        for (int64_t n = 1; n <= 20; ++n) {
          std::vector<R> a(parts * m * k, 1), b(parts * k * n, 1), c(parts * m * n, 1);
          a[0] = std::numeric_limits<R>::infinity();
          const auto at = [](std::vector<R>& x) { return reinterpret_cast<T*>(x.data()); };
          // The flags are cleared just before the call, so that only its own operations count.
          std::feclearexcept(FE_ALL_EXCEPT);
          gemm<T>('N', trans, m, n, k, T{1}, at(a), m, at(b), trans == 'N' ? k : n, T{1}, at(c), m);
          // The sums themselves meet no invalid step: (inf + i)(1 + i) has the parts inf - 1 and
          // inf + 1. Multiplying an infinity by the zero imaginary part of a complex alpha would
          // raise the flag, as would a zero in an idle lane.
          EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << trans << m << 'x' << n << 'x' << k;
        }
}

TYPED_TEST(Gemm, gives_an_element_the_same_bits_wherever_it_lies_in_strict_mode) {
  using T = TypeParam;
  const WithMode strict(0x10002);
  Random random;
  const int64_t m = 47, n = 39, k = 37;
  const Operand<T> a('N', m, k, random), b('N', k, n, random);
  Matrix<T> c(m, n, m);
  gemm<T>('N', 'N', m, n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{}, c.data(), m);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      // Computes the same element as a product of one row and one column, with the same depth and
      // leading dimensions. Any order of sums that depends on the place in a tile would show here.
      T alone;
      gemm<T>('N', 'N', 1, 1, k, T{1}, a.data() + i, a.ld(), b.data() + j * b.ld(), b.ld(), T{},
              &alone, 1);
      EXPECT_TRUE(same_bits(alone, c(i, j))) << i << ',' << j;
    }
}

TYPED_TEST(Gemm, on_a_triangle_gives_the_same_bits_in_strict_mode) {
  using T = TypeParam;
  const WithMode strict(0x10002);
  Random random;
  const int64_t n = 39;
  for (const int64_t k : {37, 150}) {
    const Operand<T> a('N', n, k, random), b('T', k, n, random);
    Matrix<T> c(n, n, n), half(n, n, n);
    gemm<T>('N', 'T', n, n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{}, c.data(), n);
    for (const char uplo : {'U', 'L'}) {
      gemmt<T>(uplo, 'N', 'T', n, k, T{1}, a.data(), a.ld(), b.data(), b.ld(), T{}, half.data(), n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i)
          EXPECT_TRUE(!stored(decode_uplo(uplo), i, j) || same_bits(half(i, j), c(i, j)))
              << uplo << i << ',' << j;
    }
  }
}

TYPED_TEST(Gemm, gets_by_without_memory_and_warns_once) {
  using T = TypeParam;
  Random random;
  const int64_t m = 90, n = 80, k = 130;
  const Operand<T> a('T', m, k, random), b('C', k, n, random);
  Matrix<T> c(m, n, m, random);
  const Matrix<T> before = c;
  const T alpha = random.value<T>(), beta = random.value<T>();
  const std::string warnings = warnings_of(RefuseAllocation(1, true), [&] {
    gemm<T>('T', 'C', m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(), m);
  });
  EXPECT_NE(warnings.find("GEMM"), std::string::npos);
  // One line for the whole call, even though the refusal may affect several blocks.
  EXPECT_EQ(std::count(warnings.begin(), warnings.end(), '\n'), 1) << warnings;
  for (int64_t j = 0; j < n; ++j) expect_product(a, b, k, alpha, beta, before, c, j, j);
}

// The largest one has columns of C that lie 4 KiB or a multiple apart.
TYPED_TEST(Gemm, on_a_triangle_leaves_the_other_one_alone) {
  using T = TypeParam;
  Random random;
  for (const char uplo : {'U', 'L'})
    for (const bool has_memory : {true, false})
      for (const auto& [n, k] : {std::pair{1, 3}, {7, 50}, {50, 300}, {1023, 21}}) {
        const Operand<T> a('C', n, k, random), b('N', k, n, random);
        // The largest case has a zero beta, so its C starts out poisoned everywhere and must not
        // be read.
        const T alpha = random.value<T>(), beta = k == 21 ? T{} : random.value<T>();
        Matrix<T> c(n, n, n + 1);
        // The triangle may come with another leading dimension, so the call takes it from c and
        // not from n.
        if (!is_zero(beta)) c = triangle<false, T>(decode_uplo(uplo), n, random);
        const Matrix<T> before = c;
        const std::string warnings = warnings_of(RefuseAllocation(!has_memory, true), [&] {
          gemmt<T>(uplo, 'c', 'n', n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta, c.data(),
                   c.ld);
        });
        // Up to 7 rows the call manages without memory and has no reason to warn, even if all of
        // it is refused.
        const bool needs_memory = n > 7;
        EXPECT_EQ(warnings.find("GEMMT") == std::string::npos, has_memory || !needs_memory);
        const int64_t step = n > 100 ? 29 : 1;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; i += step)
            if (stored(decode_uplo(uplo), i, j))
              expect_product(a, b, k, alpha, beta, before, c, i, j);
            else
              ASSERT_TRUE(same_bits(c(i, j), poison<T>())) << i << ',' << j;
      }
}

}  // namespace
}  // namespace qel::test
