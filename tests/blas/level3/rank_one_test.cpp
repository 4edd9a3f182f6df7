// GEMM with one step of depth, and operands that callers keep packed.

#include "kernel_api/gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(gemmger, qel_blas_avx2_x, gemmger)
QEL_REAL_ROUTINE(gemm_pack, qel_blas_avx2_x, gemm_pack)

template <class T>
class RankOne : public testing::Test {};
TYPED_TEST_SUITE(RankOne, Precisions);

TYPED_TEST(RankOne, updates_and_scales) {
  using T = TypeParam;
  Random random;
  const int64_t m = 21, n = 3;
  // With one step of depth op(A) is a column, stored as a transposed row whose leading dimension
  // is inca. Step 0 gives every row the same element, and -1 walks backwards.
  for (const int64_t inca : {1, 2, 0, -1})
    for (const T beta : {T{}, T{1}, random.value<T>()})
      for (const char trans : {'t', 'C'}) {
        Array<T> a(m * 2, random), b(n * 4, random);
        Matrix<T> c(m, n, m + 1);
        // With beta zero C keeps what its constructor put there, so the result must come from the
        // product alone.
        if (!is_zero(beta)) random.fill(c);
        const Matrix<T> before = c;
        const T alpha = random.value<T>();
        // For inca = -1 row i reads a[20 - i], down to a[0]; step 2 ends at a[40] of 42 elements.
        const T* const first = a.data() + (inca < 0 ? m - 1 : 0);
        gemmger<T>(trans, 'N', m, n, alpha, first, inca, b.data(), 4, beta, c.data(), c.ld);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            const T ai = trans == 'C' ? conj(first[i * inca]) : first[i * inca];
            Sum<T> want(beta, before(i, j));
            want.add(wide(alpha) * wide(b[4 * j]) * wide(ai));
            EXPECT_LE(distance(c(i, j), want), 3) << i << ',' << j << " step " << inca;
          }
      }
  T one[1] = {T{1}};  // nothing but C is read
  // With alpha zero the null operands must not be touched, and C becomes 2 * 1.
  gemmger<T>('N', 'N', 1, 1, T{}, nullptr, 1, nullptr, 1, T{2}, one, 1);
  EXPECT_TRUE(one[0] == T{2});
}

TEST(PackedGemm, sizes) {
  EXPECT_EQ(call(qel_blas_avx2_dgemm_pack_get_size, 'a', 1, 9, 1), 7112448);
  EXPECT_EQ(call(qel_blas_avx2_sgemm_pack_get_size, 'A', 1, 9, 1), 7931648);
  // 576 * 320 * 8 is 1474560, which makes 7766912 in all.
  EXPECT_EQ(call(qel_blas_avx2_dgemm_pack_get_size, 'B', 1, 257, 256), 576 * 320 * 8 + 6292352);
  EXPECT_EQ(call(qel_blas_avx2_dgemm_pack_get_size, 'X', 1, 1, 1), 0);
}

template <class T>
class PackedGemm : public testing::Test {};
TYPED_TEST_SUITE(PackedGemm, RealPrecisions);

TYPED_TEST(PackedGemm, copies) {
  using T = TypeParam;
  Random random;
  const int64_t m = 11, n = 3, k = 9;
  for (const char identifier : {'A', 'b'})
    for (const char trans : {'n', 'C'}) {
      const int64_t rows = identifier == 'A' ? m : k, cols = identifier == 'A' ? k : n;
      const Matrix<T> source(trans == 'n' ? rows : cols, trans == 'n' ? cols : rows, 13, random);
      Matrix<T> out(rows, cols, rows + 2);
      const T alpha = 0.3;
      gemm_pack<T>(identifier, trans, m, n, k, alpha, source.data(), source.ld, out.data(), out.ld);
      // Exact equality holds because each element is a single product rounded once; the factor 0.3
      // makes an unscaled copy show.
      for (int64_t j = 0; j < cols; ++j)
        for (int64_t i = 0; i < rows; ++i)
          EXPECT_EQ(out(i, j), alpha * (trans == 'n' ? source(i, j) : source(j, i)));
    }
}

}  // namespace
}  // namespace qel::test
