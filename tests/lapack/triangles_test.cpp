/*
 * Checks kernels that scale one triangle of a matrix and add it to a full or a packed triangle,
 * and a rank-one update of a packed complex triangle. Expected values are built element by element
 * with the roundings the kernels have to use, so results are compared exactly and not within a
 * tolerance. Letters that name no triangle are passed too: the scaling kernels then have to write
 * nothing, while the update has to take them for lower.
 */
#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(lacpy2, qel_lapack_ps_avx2_, lacpy2)
QEL_ROUTINE(lacpy3, qel_lapack_ps_avx2_, lacpy3)

template <class T>
class Triangles : public testing::Test {};
TYPED_TEST_SUITE(Triangles, Precisions);

TYPED_TEST(Triangles, are_scaled_and_added) {
  using T = TypeParam;
  Random random;
  const T alpha = random.value<T>();
  const T betas[] = {random.value<T>(), T{}};
  constexpr int64_t shapes[][2] = {{0, 3}, {3, 0}, {-1, 2}, {1, 1},  {1, 9},
                                   {9, 1}, {3, 3}, {5, 12}, {12, 5}, {37, 37}};
  for (const T beta : betas)
    for (const auto& [m, n] : shapes)
      for (char uplo : {'U', 'u', 'L', 'l', 'x'}) {
        const bool upper = uplo == 'U' || uplo == 'u';
        const auto selected = [&](int64_t i, int64_t j) {
          return uplo != 'x' && (upper ? i <= j : i >= j);
        };
        Matrix<T> a(m, n, m + 2), b(m, n, m + 1);
        std::vector<T> packed;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            if (!selected(i, j)) continue;
            a(i, j) = random.value<T>();
            // What is overwritten is not read.
            if (!is_zero(beta)) b(i, j) = random.value<T>();
            packed.push_back(b(i, j));
          }
        Array<T> bp(packed.size());
        std::copy(packed.begin(), packed.end(), bp.begin());
        Matrix<T> want = b;
        lacpy2<T>(uplo, m, n, a.data(), a.ld, alpha, b.data(), b.ld, beta);
        lacpy3<T>(uplo, m, n, a.data(), a.ld, alpha, bp.data(), beta);
        // The packed form holds the selected elements column by column without gaps, so position
        // walks them in the order in which they were pushed above.
        int64_t position = 0;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            if (!selected(i, j)) continue;
            // Real elements round alpha * a once and the sum once more, by fma; complex ones round
            // both scaled terms before they are added.
            T& x = want(i, j);
            if (is_zero(beta))
              x = scaled(a(i, j), alpha);
            else if constexpr (Complex<T>)
              x = scaled(x, beta) + scaled(a(i, j), alpha);
            else
              x = fma(beta, x, alpha * a(i, j));
            EXPECT_TRUE(same_bits(bp[position++], x)) << uplo << m << 'x' << n;
          }
        EXPECT_TRUE(b.all == want.all) << uplo << m << 'x' << n;
      }
}

TEST(PackedTriangles, take_rank_one_updates) {
  using T = ComplexFloat;
  Random random;
  const T alpha = random.value<T>();
  for (char uplo : {'u', 'U', 'L', 'x'})
    for (int64_t n : {-1, 0, 1, 2, 5, 13, 40})
      for (int64_t incx : {1, -1, 2, -3, 0}) {
        const bool upper = uplo == 'u' || uplo == 'U';
        Vector<T> x(n, incx, random);
        // A zero in x makes the expected update skip column 3, whose elements then keep their
        // bits.
        if (n > 3 && incx) x[3] = T{};
        Array<T> ap(n > 0 ? n * (n + 1) / 2 : 0, random);
        Array<T> want = ap;
        int64_t position = 0;
        for (int64_t j = 0; j < n; ++j) {
          const T y = x[j];
          T t = scaled(y, alpha);
          // In this one case the expected bits need the imaginary part of t from an fma, with only
          // one product rounded on its own.
          if (upper && j == 0 && incx == 1) t.im = fma(y.re, alpha.im, y.im * alpha.re);
          // Column j has rows 0 to j in the upper triangle and j to n - 1 in the lower; position
          // moves on even where y is zero.
          for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i, ++position)
            if (!is_zero(y)) want[position] += scaled(x[i], t);
        }
        call(qel_lapack_ps_avx2_cspr, uplo, n, alpha, x.data(), incx, ap.data());
        EXPECT_TRUE(ap == want) << uplo << n << ' ' << incx;
      }
  T one{7, 7};
  const T zero{-0.f, 0}, infinite{std::numeric_limits<float>::infinity(), 0};
  // With alpha zero the element has to stay as it is: 0 * infinity would turn it into NaN.
  call(qel_lapack_ps_avx2_cspr, 'U', 1, zero, &infinite, 1, &one);
  EXPECT_TRUE(one == (T{7, 7}));
}

}  // namespace
}  // namespace qel::test
