#include "blas/level3/unpacked.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

template <class T>
class UnpackedProduct : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(UnpackedProduct, Precisions);

// op(A) and its elements, with a gap between the columns.
template <class T>
struct Operand {
  Operand(Op op, int64_t rows, int64_t cols, Random& random)
      : op(op),
        stored(is_transposed(op) ? cols : rows, is_transposed(op) ? rows : cols,
               (is_transposed(op) ? cols : rows) + 2) {
    random.fill(stored);
  }
  Wide<T> operator()(int64_t i, int64_t j) const {
    const T x = is_transposed(op) ? stored(j, i) : stored(i, j);
    return wide(is_conjugated(op) ? conj(x) : x);
  }
  Op op;
  Matrix<T> stored;
};

// alpha * op(A) * op(B) + beta * C at i, j; `size` becomes the sum of the magnitudes.
template <class T>
Wide<T> element(const Operand<T>& a, const Operand<T>& b, int64_t k, T alpha, T beta, T c,
                int64_t i, int64_t j, long double& size) {
  Wide<T> sum{};
  size = 0;
  for (int64_t l = 0; l < k; ++l) {
    const Wide<T> term = wide(alpha) * a(i, l) * b(l, j);
    sum += term, size += std::abs(term);
  }
  if (!is_zero(beta)) sum += wide(beta) * wide(c), size += std::abs(wide(beta) * wide(c));
  return sum;
}

constexpr Op ops[] = {Op::none, Op::transpose, Op::conjugate_transpose};

TYPED_TEST(UnpackedProduct, equals_the_definition) {
  using T = TypeParam;
  Random random;
  constexpr int64_t shapes[][3] = {{1, 1, 1},  {5, 2, 8},  {4, 3, 13}, {19, 3, 4}, {9, 5, 7},
                                   {3, 4, 37}, {7, 1, 40}, {2, 3, 67}, {13, 2, 0}};
  for (const Op opa : ops)
    for (const Op opb : ops)
      for (const auto& [m, n, k] : shapes)
        for (const T beta : {T{}, T{1}, random.value<T>()}) {
          const Operand<T> a(opa, m, k, random), b(opb, k, n, random);
          const T alpha = random.value<T>();
          Matrix<T> c(m, n, m + 1);  // poisoned, for a zero beta
          if (!is_zero(beta)) random.fill(c);
          const Matrix<T> before = c;
          gemm_unpacked(opa, opb, m, n, k, alpha, a.stored.data(), a.stored.ld, b.stored.data(),
                        b.stored.ld, beta, c.data(), c.ld);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              long double size;
              const auto want = element(a, b, k, alpha, beta, before(i, j), i, j, size);
              ASSERT_LE(distance(c(i, j), want, size), 4 + k / 4)
                  << int(opa) << int(opb) << ' ' << m << 'x' << n << 'x' << k << " at " << i << ','
                  << j;
            }
          EXPECT_TRUE(c.gaps_intact());
        }
}

TYPED_TEST(UnpackedProduct, of_six_by_six_real_matrices) {
  using T = TypeParam;
  if constexpr (!Complex<T>) {
    Random random;
    for (int64_t n = 1; n <= 7; ++n)
      for (const T beta : {T{0}, random.value<T>()}) {
        const Operand<T> a(Op::none, 6, 6, random), b(Op::none, 6, n, random);
        const T alpha = random.value<T>();
        Matrix<T> c(6, n, 8);
        if (!is_zero(beta)) random.fill(c);
        const Matrix<T> before = c;
        gemm_six(n, alpha, a.stored.data(), a.stored.ld, b.stored.data(), b.stored.ld, beta,
                 c.data(), c.ld);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < 6; ++i) {
            long double size;
            const auto want = element(a, b, 6, alpha, beta, before(i, j), i, j, size);
            EXPECT_LE(distance(c(i, j), want, size), 4) << n << " at " << i << ',' << j;
          }
        EXPECT_TRUE(c.gaps_intact());
      }
  }
}

TYPED_TEST(UnpackedProduct, on_a_triangle_leaves_the_other_one) {
  using T = TypeParam;
  Random random;
  for (const Op opa : ops)
    for (const Op opb : ops)
      for (const Uplo uplo : {Uplo::upper, Uplo::lower})
        for (const int64_t n : {1, 4, 13})
          for (const int64_t k : {0, 5, 43})
            for (const T beta : {T{}, T{1}, random.value<T>()}) {
              const Operand<T> a(opa, n, k, random), b(opb, k, n, random);
              const T alpha = random.value<T>();
              Matrix<T> c(n, n, n + 1);
              const auto inside = [&](int64_t i, int64_t j) {
                return uplo == Uplo::upper ? i <= j : i >= j;
              };
              for (int64_t j = 0; j < n; ++j)
                for (int64_t i = 0; i < n; ++i)
                  if (inside(i, j) && !is_zero(beta)) c(i, j) = random.value<T>();
              const Matrix<T> before = c;
              gemmt_unpacked(uplo, opa, opb, n, k, alpha, a.stored.data(), a.stored.ld,
                             b.stored.data(), b.stored.ld, beta, c.data(), c.ld);
              for (int64_t j = 0; j < n; ++j)
                for (int64_t i = 0; i < n; ++i) {
                  if (!inside(i, j)) {
                    ASSERT_TRUE(same_bits(c(i, j), before(i, j)));
                    continue;
                  }
                  long double size;
                  const auto want = element(a, b, k, alpha, beta, before(i, j), i, j, size);
                  ASSERT_LE(distance(c(i, j), want, size), 4 + k / 4)
                      << int(opa) << int(opb) << ' ' << n << ' ' << k << " at " << i << ',' << j;
                }
              EXPECT_TRUE(c.gaps_intact());
            }
}

}  // namespace
}  // namespace qel::test
