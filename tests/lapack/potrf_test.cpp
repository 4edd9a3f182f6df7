#include <cfenv>
#include <cmath>

#include "kernel_api/factorizations.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(potrf, qel_lapack_ps_avx2_, potrf_small)
QEL_ROUTINE(potrf_u, qel_lapack_ps_avx2_, potrf_u_small)
QEL_ROUTINE(potrf_l, qel_lapack_ps_avx2_, potrf_l_small)

template <class T>
struct Form {
  decltype(potrf<T>) factor;
  bool upper, merged;  // merged: updates the row or column of a pivot that fails
  char uplo;
};
template <class T>
const Form<T> forms[] = {{potrf<T>, true, false, 'u'},
                         {potrf<T>, false, false, 'l'},
                         {potrf<T>, false, false, '?'},
                         {potrf_u<T>, true, true, 'L'},
                         {potrf_l<T>, false, true, 'U'}};

// One triangle of a matrix with eigenvalues from about n / 8 on; all else is poison, and so are the
// imaginary parts on the diagonal.
template <class T>
Matrix<T> sample(int64_t n, bool upper, Random& random) {
  Matrix<T> a(n, n, n + 2);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (i == j) {
        const Real<T> size = n + random.value<Real<T>>() / 2;
        if constexpr (Complex<T>)
          a(i, i) = {size, 3};
        else
          a(i, i) = size;
      } else if ((i < j) == upper) {
        a(i, j) = random.value<T>();
      }
  return a;
}

// Element (i, j), i >= j, of L * L^H or of the transposed U^H * U, summed over `terms` columns.
template <class T>
Wide<T> product(const Matrix<T>& f, bool upper, int64_t i, int64_t j, int64_t terms) {
  const auto at = [&](int64_t r, int64_t c) { return wide(upper ? f(c, r) : f(r, c)); };
  Wide<T> sum{};
  for (int64_t k = 0; k < terms; ++k) sum += at(i, k) * conjugate<T>(at(j, k));
  return sum;
}

template <class T>
class Cholesky : public testing::Test {};
TYPED_TEST_SUITE(Cholesky, Precisions);

TYPED_TEST(Cholesky, factors_give_the_matrix_back) {
  using T = TypeParam;
  Random random;
  for (const auto& form : forms<T>)
    for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 33, 64}) {
      const Matrix<T> a = sample<T>(n, form.upper, random);
      Matrix<T> f = a;
      int64_t info = 7;
      form.factor(form.uplo, n, f.data(), f.ld, &info);
      EXPECT_EQ(info, form.merged ? 7 : 0);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j <= i; ++j) {
          Wide<T> want = wide(form.upper ? a(j, i) : a(i, j));
          if (i == j) {
            want = std::real(want);
            EXPECT_GT(std::real(wide(f(i, i))), 0);
            EXPECT_EQ(std::imag(wide(f(i, i))), 0);
          } else {
            const auto [r, c] = form.upper ? std::pair(i, j) : std::pair(j, i);
            EXPECT_TRUE(same_bits(f(r, c), poison<T>()));
          }
          EXPECT_LE(std::abs(product(f, form.upper, i, j, j + 1) - want) / epsilon<T>, 12 * n)
              << form.uplo << n << " at " << i << ',' << j;
        }
    }
}

// Without an exception: whether a matrix is positive definite is an ordinary question. Rows or
// columns before the pivot are final; it shows what it came to. What lies beside it is
// reduced by the merged forms alone, and what follows is as it was.
TYPED_TEST(Cholesky, stops_at_a_pivot_that_is_not_positive) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  for (const auto& form : forms<T>)
    for (int64_t n : {1, 2, 3, 5, 6, 19})
      for (int64_t bad : {int64_t{0}, n / 2, n - 1})
        for (R pivot : {R{0}, R{-3}, std::numeric_limits<R>::quiet_NaN()}) {
          Matrix<T> a = sample<T>(n, form.upper, random);
          a(bad, bad) = T{pivot};
          Matrix<T> f = a;
          int64_t info = 0;
          std::feclearexcept(FE_ALL_EXCEPT);
          form.factor(form.uplo, n, f.data(), f.ld, &info);
          EXPECT_EQ(info, bad + 1);
          EXPECT_TRUE(std::isnan(pivot) || !std::fetestexcept(FE_INVALID | FE_DIVBYZERO));
          for (int64_t i = 0; i < n; ++i)
            for (int64_t j = 0; j <= i; ++j) {
              const T was = form.upper ? a(j, i) : a(i, j), is = form.upper ? f(j, i) : f(i, j);
              const bool reduced = j == bad && (i == bad || form.merged);
              if (j < bad) {
                EXPECT_LE(std::abs(product(f, form.upper, i, j, j + 1) -
                                   (i == j ? std::real(wide(was)) : wide(was))),
                          4 * n * epsilon<T>);
              } else if (reduced && !std::isnan(pivot)) {
                EXPECT_LE(std::abs(wide(was) - product(f, form.upper, i, j, j) - wide(is)),
                          4 * n * epsilon<T>)
                    << form.uplo << n << " at " << i << ',' << j;
              } else if (i != j || j > bad) {
                EXPECT_TRUE(same_bits(is, was) || reduced)
                    << form.uplo << n << ' ' << i << ',' << j;
              } else {
                EXPECT_TRUE(std::isnan(std::real(wide(is))));
              }
            }
        }
}

// [4 2; 2 5] = [2 0; 1 2] * [2 1; 0 2], and a pivot far below the smallest normal number.
TYPED_TEST(Cholesky, known_factors) {
  using T = TypeParam;
  using R = Real<T>;
  const R tiny = std::numeric_limits<R>::min() / 256;
  for (const auto& form : forms<T>) {
    int64_t info = 0;
    T a[] = {T{4}, T{2}, T{2}, T{5}}, b[] = {T{tiny}, T{tiny}, T{tiny}, T{1}};
    form.factor(form.uplo, 2, a, 2, &info);
    form.factor(form.uplo, 2, b, 2, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(a[0] == T{2} && a[form.upper ? 2 : 1] == T{1} && a[3] == T{2});
    const R root = std::sqrt(tiny);
    EXPECT_NEAR(std::real(wide(b[form.upper ? 2 : 1])) / root, 1, 4 * epsilon<T>);
    EXPECT_TRUE(b[0] == T{root} && b[3] == T{1});
    for (int64_t n : {0, -3}) {
      info = 5;
      form.factor(form.uplo, n, nullptr, 2, &info);
      EXPECT_EQ(info, form.merged ? 5 : 0);
    }
  }
}

}  // namespace
}  // namespace qel::test
