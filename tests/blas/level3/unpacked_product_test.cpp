/*
 * Runs the matrix products that work on their operands where they lie and compares each element of
 * the result with one worked out from the definition. Random operands go in, a copy of C is kept
 * from before the call, and product() rebuilds the wanted element from that copy, the scalars and
 * both operands. The general product, the one for six rows and the one confined to a triangle all
 * go through this path. The last must also leave the other triangle of C as it was.
 */
#include "blas/level3/unpacked/unpacked.hpp"
#include "tests/blas/level3/product.hpp"
#include "tests/blas/level3/symmetric.hpp"

namespace qel::test {
namespace {

template <class T>
class UnpackedProduct : public testing::Test {};
TYPED_TEST_SUITE(UnpackedProduct, Precisions);

TYPED_TEST(UnpackedProduct, equals_the_definition) {
  using T = TypeParam;
  Random random;
  // Each shape is m, n, k. The one with k = 0 has no products to add, so that only beta times the
  // old C remains.
  constexpr int64_t shapes[][3] = {{1, 1, 1},  {5, 2, 8},  {4, 3, 13}, {19, 3, 4}, {9, 5, 7},
                                   {3, 4, 37}, {7, 1, 40}, {2, 3, 67}, {13, 2, 0}, {1, 5, 267}};
  for (const char opa : {'N', 'T', 'C'})
    for (const char opb : {'N', 'T', 'C'})
      for (const auto& [m, n, k] : shapes)
        for (const T beta : {T{}, T{1}, random.value<T>()}) {
          const Operand<T> a(opa, m, k, random), b(opb, k, n, random);
          const T alpha = random.value<T>();
          Matrix<T> c(m, n, m + 1);  // poisoned, for a zero beta
          if (!is_zero(beta)) random.fill(c);
          // The call overwrites C, and the wanted value needs the old element whenever beta is not
          // zero.
          const Matrix<T> before = c;
          gemm_unpacked<T>({a.op(), b.op(), m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(),
                            beta, c.data(), c.ld});
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              const auto want = product(a, b, k, alpha, beta, before(i, j), i, j);
              // The allowance grows with the number of products by whole division: k = 13 gives 4
              // + 3 = 7, k = 267 gives 4 + 66 = 70.
              ASSERT_LE(distance(c(i, j), want), 4 + k / 4)
                  << opa << opb << ' ' << m << 'x' << n << 'x' << k << " at " << i << ',' << j;
            }
        }
}

TYPED_TEST(UnpackedProduct, of_six_by_six_real_matrices) {
  using T = TypeParam;
  // For complex types the body is dropped at compile time and the test passes without a call.
  if constexpr (!Complex<T>) {
    Random random;
    // Rows and inner length stay at six; only the number of columns varies, up to one more than
    // six.
    for (int64_t n = 1; n <= 7; ++n)
      for (const T beta : {T{0}, random.value<T>()}) {
        const Operand<T> a('N', 6, 6, random), b('N', 6, n, random);
        const T alpha = random.value<T>();
        Matrix<T> c(6, n, 8);
        if (!is_zero(beta)) random.fill(c);
        const Matrix<T> before = c;
        gemm_six<T>({Op::none, Op::none, 6, n, 6, alpha, a.data(), a.ld(), b.data(), b.ld(), beta,
                     c.data(), c.ld});
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < 6; ++i) {
            const auto want = product(a, b, 6, alpha, beta, before(i, j), i, j);
            EXPECT_LE(distance(c(i, j), want), 4) << n << " at " << i << ',' << j;
          }
      }
  }
}

TYPED_TEST(UnpackedProduct, on_a_triangle_leaves_the_other_one) {
  using T = TypeParam;
  Random random;
  for (const char opa : {'N', 'T', 'C'})
    for (const char opb : {'N', 'T', 'C'})
      for (const Uplo uplo : {Uplo::upper, Uplo::lower})
        for (const int64_t n : {1, 4, 13})
          for (const int64_t k : {0, 5, 43})
            for (const T beta : {T{}, T{1}, random.value<T>()}) {
              const Operand<T> a(opa, n, k, random), b(opb, k, n, random);
              const T alpha = random.value<T>();
              Matrix<T> c(n, n, n + 1);
              // Only the named triangle gets numbers. The other keeps its poison, which would show
              // in the results if it were read.
              if (!is_zero(beta)) c = triangle<false, T>(uplo, n, random);
              const Matrix<T> before = c;
              gemmt_unpacked<T>(uplo, {a.op(), b.op(), n, n, k, alpha, a.data(), a.ld(), b.data(),
                                       b.ld(), beta, c.data(), c.ld});
              for (int64_t j = 0; j < n; ++j)
                for (int64_t i = 0; i < n; ++i) {
                  if (!stored(uplo, i, j)) {
                    // Bits are compared, not distances, because these elements are poison and not
                    // numbers to be measured.
                    ASSERT_TRUE(same_bits(c(i, j), before(i, j)));
                    continue;
                  }
                  const auto want = product(a, b, k, alpha, beta, before(i, j), i, j);
                  ASSERT_LE(distance(c(i, j), want), 4 + k / 4)
                      << opa << opb << ' ' << n << ' ' << k << " at " << i << ',' << j;
                }
            }
}

}  // namespace
}  // namespace qel::test
