/*
 * Checks the products of a symmetric or Hermitian matrix, of which one triangle is stored, with a
 * vector. The expected sums go over the full matrix, where element() supplies both halves, and
 * expect_close compares them with what the kernel adds to beta y. Further tests cover unread
 * operands, refused allocations, infinities that must not turn into NaN, and the order of
 * additions. The last one runs the kernel on ranges of columns and adds up what they give.
 */
#include <cfenv>

#include "kernel_api/level2.hpp"
#include "tests/blas/level2/support.hpp"
#include "tests/blas/triangles.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

QEL_TWIN_ROUTINE(symmetric, qel_blas_avx2_x, symv, qel_blas_avx2_, hemv)

template <class T>
void compare(char letter, int64_t n, int64_t incx, int64_t incy, T beta) {
  const Uplo uplo = decode_uplo(letter);
  Random random(n);
  const Matrix<T> a = triangle<Complex<T>, T>(uplo, n, random);
  const T alpha = random.value<T>();
  // While beta is zero y stays filled with poison, so a kernel that scales it instead of
  // overwriting it is found out.
  Vector<T> x(n, incx, random), y(n, incy);
  if (!is_zero(beta)) y = Vector<T>(n, incy, random);
  std::vector<Sum<T>> want(n);
  for (int64_t i = 0; i < n; ++i) {
    want[i] = Sum<T>(beta, y[i]);
    for (int64_t j = 0; j < n; ++j)
      want[i].add(wide(alpha) * element<Complex<T>>(uplo, a, i, j) * wide(x[j]));
  }
  symmetric<T>(letter, n, alpha, a.data(), a.ld, x.data(), incx, beta, y.data(), incy);
  expect_close(y, want, n,
               std::string{letter} + " n=" + std::to_string(n) + " incx=" + std::to_string(incx) +
                   " incy=" + std::to_string(incy));
}

template <class T>
class Symmetric : public testing::Test {};
TYPED_TEST_SUITE(Symmetric, Precisions);

TYPED_TEST(Symmetric, multiplies_by_one_triangle) {
  using T = TypeParam;
  const int64_t strides[][2] = {{1, 1}, {2, 1}, {1, -1}, {-3, 2}};
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 14, 15, 33, 100})
    for (const auto& [incx, incy] : strides)
      for (char uplo : {'u', 'L'})
        for (T beta : {T{0}, T{1}, T{3}}) compare<T>(uplo, n, incx, incy, beta);
}

TYPED_TEST(Symmetric, reads_only_what_the_scalars_ask_for) {
  using T = TypeParam;
  const T* const nothing = nullptr;
  Vector<T> y(7, -2);
  const Vector<T> poisoned = y;
  // An empty matrix leaves y alone, even with a beta of zero.
  symmetric<T>('U', 0, T{2}, nothing, 1, nothing, 1, T{0}, y.data(), -2);
  symmetric<T>('U', 7, T{0}, nothing, 7, nothing, 1, T{1}, y.data(), -2);
  EXPECT_TRUE(y == poisoned);
  symmetric<T>('U', 7, -T{0}, nothing, 7, nothing, 1, T{0}, y.data(), -2);
  for (int64_t i = 0; i < 7; ++i) EXPECT_TRUE(same_bits(y[i], T{}));
}

TEST(Hemv, an_increment_of_zero_adds_all_rows_to_one_element) {
  const auto check = []<class T>(T first) {
    for (int64_t n : {1, 4, 7, 33})
      for (char uplo : {'U', 'L'})
        for (int64_t incx : {1, 2}) {
          const std::vector<T> a(n * n, T{1}), x(2 * n, T{1});
          // All n rows go to this one element and each brings n products of ones. For n = 33 that
          // adds 1089 to the real part, still exact in single precision, and the imaginary 5 must
          // stay.
          T y = first;
          symmetric<T>(uplo, n, T{1}, a.data(), n, x.data(), incx, T{1}, &y, 0);
          EXPECT_TRUE(y == first + T{static_cast<Real<T>>(n * n)}) << uplo << n << ' ' << incx;
        }
  };
  check(ComplexFloat{3, 5});
  check(ComplexDouble{3, 5});
}

// The first row has 1 on the diagonal, then -2^60 and 2^60. The 1 is lost unless it comes last, as
// it does in a block of four columns.
TEST(HemvOrder, takes_the_diagonal_of_a_block_last) {
  using T = ComplexDouble;
  // By columns, a[4] and a[8] are the second and third element of row 0. Starting with the
  // diagonal, 1 - 2^60 would round to -2^60, and adding 2^60 would leave 0 instead of 1.
  const T one{1}, a[16] = {one, {}, {}, {}, {-0x1p60}, {}, {}, {}, {0x1p60}};
  const std::vector<T> x(4, one);
  T y[4];
  symmetric<T>('U', 4, one, a, 4, x.data(), 1, T{}, y, 1);
  EXPECT_TRUE(y[0] == one);
}

TEST(Symv, multiplies_large_matrices_by_blocks) {
  for (char uplo : {'U', 'L'})
    for (double beta : {0.0, 3.0}) compare<double>(uplo, 1201, 1, 1, beta);
}

TEST(Symv, goes_on_without_memory) {
  for (int refused : {1, 2})
    for (char uplo : {'U', 'L'})
      for (double beta : {0.0, 3.0}) {
        const std::string warnings =
            warnings_of(RefuseAllocation(refused), [&] { compare<double>(uplo, 21, 2, -1, beta); });
        EXPECT_NE(warnings.find("DSYMV"), std::string::npos);
      }
  // Whichever allocation was refused, the blocks that were granted must have been given back.
  EXPECT_EQ(qel_core_live_blocks(), 0);
}

// Neither the other triangle nor the idle lanes behind the last row may meet it.
template <class T>
void expect_infinity(char letter, int64_t n, int64_t at) {
  const Uplo uplo = decode_uplo(letter);
  const T infinity = std::numeric_limits<T>::infinity();
  Matrix<T> a(n, n, n, T{1});
  // Fills the triangle that must not be used with values that betray any arithmetic on them: a
  // zero raises FE_INVALID when it meets the infinity, a signaling NaN in any operation.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (!stored(uplo, i, j))
        a(i, j) = (i + j) % 2 ? T{} : std::numeric_limits<T>::signaling_NaN();
  Vector<T> x(n, 1), y(n, 1);
  // Every row has exactly one product with the infinity and otherwise ones, so each element of y
  // must be infinite.
  for (int64_t i = 0; i < n; ++i) x[i] = i == at ? infinity : 1;
  std::feclearexcept(FE_INVALID);
  symmetric<T>(letter, n, T{1}, a.data(), n, x.data(), 1, T{0}, y.data(), 1);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << letter << n << ' ' << at;
  for (int64_t i = 0; i < n; ++i) EXPECT_EQ(y[i], infinity) << letter << n << ' ' << at << ' ' << i;
}
TEST(Symv, an_infinity_stays_an_infinity) {
  for (char uplo : {'U', 'L'})
    for (int64_t n : {6, 21})
      for (int64_t at = 0; at < n; ++at) {
        expect_infinity<float>(uplo, n, at);
        expect_infinity<double>(uplo, n, at);
      }
}

template <class T>
class SymvParts : public testing::Test {};
TYPED_TEST_SUITE(SymvParts, RealPrecisions);

QEL_REAL_ROUTINE(symv_part, qel_blas_avx2_x, symv_kernel)

TYPED_TEST(SymvParts, of_the_columns_add_up_to_the_product) {
  using T = TypeParam;
  const int64_t n = 41, ends[] = {0, 1, 14, 29, 35, 41};
  for (char letter : {'U', 'L'}) {
    const Uplo uplo = decode_uplo(letter);
    Random random;
    const Matrix<T> a = triangle<Complex<T>, T>(uplo, n, random);
    Vector<T> x(n, 1, random), y(n, 1);
    // The parts only add to y, so it has to start from zeros and not from poison.
    for (int64_t i = 0; i < n; ++i) y[i] = 0;
    for (int p = 0; p < 5; ++p) {
      Vector<T> own(n, 1);  // written where the part reaches, and never read before
      // Columns count from 1 and the last one is included: part 1 covers columns 2 to 14. Even
      // parts add to y directly. Odd parts pass 1 and a vector full of poison, which the kernel
      // must set, not add to, before it is added to y here.
      symv_part<T>(letter, n, ends[p] + 1, ends[p + 1], T{2}, a.data(), a.ld, x.data(), p % 2,
                   p % 2 ? own.data() : y.data());
      // The columns of an upper part reach from row 0 down to its last diagonal element, those of
      // a lower part from its first diagonal element to row n - 1. Rows outside must still hold
      // poison.
      const int64_t begin = uplo == Uplo::upper ? 0 : ends[p],
                    end = uplo == Uplo::upper ? ends[p + 1] : n;
      for (int64_t i = 0; p % 2 && i < n; ++i)
        if (i >= begin && i < end)
          y[i] += own[i];
        else
          EXPECT_TRUE(same_bits(own[i], poison<T>()));
    }
    std::vector<Sum<T>> want(n);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j)
        want[i].add(2 * element<Complex<T>>(uplo, a, i, j) * wide(x[j]));
    expect_close(y, want, n, std::string{letter});
  }
}

}  // namespace
}  // namespace qel::test
