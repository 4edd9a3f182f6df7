// GEMM with one step of depth, and operands that callers keep packed.

#include "kernel_api/gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

#define ENTRIES(p, T)                                                                             \
  void gemmger(char transa, char transb, int64_t m, int64_t n, T alpha, const T* a, int64_t inca, \
               const T* b, int64_t incb, T beta, T* c, int64_t ldc) {                             \
    qel_blas_avx2_x##p##gemmger(&transa, &transb, &m, &n, &alpha, a, &inca, b, &incb, &beta, c,   \
                                &ldc);                                                            \
  }
QEL_FOR_SDCZ(ENTRIES)

template <class T>
class RankOne : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(RankOne, Precisions);

TYPED_TEST(RankOne, updates_and_scales) {
  using T = TypeParam;
  Random random;
  const int64_t m = 21, n = 3;
  for (const int64_t inca : {1, 2, 0, -1})
    for (const T beta : {T{}, T{1}, random.value<T>()})
      for (const char trans : {'t', 'C'}) {
        Array<T> a(m * 2), b(n * 4);
        random.fill(a);
        random.fill(b);
        Matrix<T> c(m, n, m + 1);
        if (!is_zero(beta)) random.fill(c);
        const Matrix<T> before = c;
        const T alpha = random.value<T>();
        const T* const first = a.data() + (inca < 0 ? m - 1 : 0);
        gemmger(trans, 'N', m, n, alpha, first, inca, b.data(), 4, beta, c.data(), c.ld);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            const T ai = trans == 'C' ? conj(first[i * inca]) : first[i * inca];
            Wide<T> want = wide(alpha) * wide(b[4 * j]) * wide(ai);
            long double size = std::abs(want);
            if (!is_zero(beta)) {
              want += wide(beta) * wide(before(i, j));
              size += std::abs(wide(beta) * wide(before(i, j)));
            }
            EXPECT_LE(distance(c(i, j), want, size), 3) << i << ',' << j << " step " << inca;
          }
        EXPECT_TRUE(c.gaps_intact());
      }
  T one[1] = {T{1}};  // nothing but C is read
  gemmger('N', 'N', 1, 1, T{}, static_cast<T*>(nullptr), 1, static_cast<T*>(nullptr), 1, T{2}, one,
          1);
  EXPECT_TRUE(one[0] == T{2});
}

TEST(PackedGemm, sizes_and_copies) {
  const auto size = [](auto query, char identifier, int64_t m, int64_t n, int64_t k) {
    return query(&identifier, &m, &n, &k);
  };
  EXPECT_EQ(size(qel_blas_avx2_dgemm_pack_get_size, 'a', 1, 9, 1), 7112448);
  EXPECT_EQ(size(qel_blas_avx2_sgemm_pack_get_size, 'A', 1, 9, 1), 7931648);
  EXPECT_EQ(size(qel_blas_avx2_dgemm_pack_get_size, 'B', 1, 257, 256), 576 * 320 * 8 + 6292352);
  EXPECT_EQ(size(qel_blas_avx2_dgemm_pack_get_size, 'X', 1, 1, 1), 0);

  Random random;
  const int64_t m = 11, n = 3, k = 9;
  for (const char identifier : {'A', 'b'})
    for (const char trans : {'n', 'C'}) {
      const int64_t rows = identifier == 'A' ? m : k, cols = identifier == 'A' ? k : n;
      Matrix<float> source(trans == 'n' ? rows : cols, trans == 'n' ? cols : rows, 13);
      Matrix<float> out(rows, cols, rows + 2);
      random.fill(source);
      const float alpha = 0.3f;
      qel_blas_avx2_xsgemm_pack(&identifier, &trans, &m, &n, &k, &alpha, source.data(), &source.ld,
                                out.data(), &out.ld);
      for (int64_t j = 0; j < cols; ++j)
        for (int64_t i = 0; i < rows; ++i)
          EXPECT_EQ(out(i, j), alpha * (trans == 'n' ? source(i, j) : source(j, i)));
      EXPECT_TRUE(out.gaps_intact());
    }
}

}  // namespace
}  // namespace qel::test
