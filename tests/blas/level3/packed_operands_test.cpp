// Operands of narrow elements that a caller keeps; those of float and double are in rank_one_test.

#include "kernel_api/packed_operands.hpp"

#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Packing without a factor must only rearrange: 'T' and 'C' give the same result, source(j, i),
// since these elements have nothing to conjugate. The result is m by k for A and k by n for B.
template <class T, class Factor>
void expect_packed(void (*pack)(const char*, const char*, const int64_t*, const int64_t*,
                                const int64_t*, const Factor*, const T*, const int64_t*, T*,
                                const int64_t*)) {
  Random random;
  const int64_t m = 37, n = 21, k = 35;
  for (const char identifier : {'A', 'b'})
    for (const char trans : {'n', 'T', 'C'}) {
      const bool is_a = identifier == 'A', plain = trans == 'n';
      const int64_t rows = is_a ? m : k, cols = is_a ? k : n;
      // Both leading dimensions exceed the largest number of rows, 37, and differ from each other,
      // so a routine that took one for the other would misplace elements.
      Matrix<T> source(plain ? rows : cols, plain ? cols : rows, 40), out(rows, cols, 41);
      // Values start at zero: a signed T never gets a negative one, while an unsigned T can get
      // any of its bit patterns.
      source.fill([&](auto...) { return random.integer(0, std::numeric_limits<T>::max()); });
      call(pack, identifier, trans, m, n, k, nullptr, source.data(), source.ld, out.data(), out.ld);
      for (int64_t j = 0; j < cols; ++j)
        for (int64_t i = 0; i < rows; ++i)
          ASSERT_EQ(out(i, j), plain ? source(i, j) : source(j, i)) << identifier << trans;
    }
}

TEST(PackedOperands, hold_every_pattern_unchanged) {
  expect_packed(qel_blas_avx2_xgemm_f16f16f32_pack);
  expect_packed(qel_blas_avx2_xgemm_bf16bf16f32_pack);
  expect_packed(qel_blas_avx2_xgemm_s16s16s32_pack);
  expect_packed(qel_blas_avx2_xgemm_e4m3e4m3f32_pack);
  expect_packed(qel_blas_avx2_xgemm_e5m2e5m2f32_pack);
  expect_packed(qel_blas_avx2_xgemm_s8u8s32_pack);
}

TEST(PackedOperands, of_halves_are_scaled) {
  constexpr uint16_t source[] = {0x78e2, 1, 0x3c01, 0x7d01, 0, 0, 0, 0, 0x78e2, 1};  // 40000, 2^-24
  const auto packed = [&](uint16_t alpha, char trans) {
    Array<uint16_t> out(10);
    // 'N' packs 10 by 1 and 'T' packs 1 by 10 out of the same column; with m as the leading
    // dimension of the result, its ten elements lie side by side either way.
    const int64_t m = trans == 'N' ? 10 : 1, k = 11 - m;
    call(qel_blas_avx2_xhgemm_pack, 'A', trans, m, 1, k, alpha, source, 10, out.data(), m);
    return out;
  };
  for (const char trans : {'N', 'T'}) {
    // As halves the factors are 1, 2 and 0.5.
    const Array<uint16_t> once = packed(0x3c00, trans), twice = packed(0x4000, trans),
                          half = packed(0x3800, trans);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(once[i], source[i]);  // a signalling NaN too
    // 2 * 40000 = 80000 exceeds the largest half, 65504, and becomes infinity, 0x7c00. 2^-24 / 2
    // lies midway between 0 and the smallest half and goes to the even one, 0.
    for (const int i : {0, 8}) {
      EXPECT_EQ(twice[i], 0x7c00);
      EXPECT_EQ(half[i + 1], 0);
    }
    EXPECT_EQ(twice[2], 0x4001);
  }
}

TEST(PackedOperands, need_room) {
  const auto size = [](auto entry, char identifier, int64_t m, int64_t n, int64_t k) {
    return call(entry, identifier, m, n, k);
  };
  // For A the size does not grow with n, and m = 1 needs as much as m = 1024; even an empty
  // product needs room.
  EXPECT_EQ(size(qel_blas_avx2_gemm_s16s16s32_pack_get_size, 'a', 1, 9999, 1), 9583360);
  EXPECT_EQ(size(qel_blas_avx2_gemm_s16s16s32_pack_get_size, 'A', 1024, 1, 1), 9583360);
  EXPECT_EQ(size(qel_blas_avx2_gemm_s16s16s32_pack_get_size, 'A', 0, 0, 0), 6433536);
  EXPECT_EQ(size(qel_blas_avx2_gemm_s16s16s32_pack_get_size, 'B', 1, 1, 1), 9582464);
  EXPECT_EQ(size(qel_blas_avx2_gemm_s8u8s32_pack_get_size, 'A', 1, 1, 1), 12865280);
  EXPECT_EQ(size(qel_blas_avx2_gemm_s8u8s32_pack_get_size, 'X', 1, 1, 1), 0);
  for (const auto entry :
       {qel_blas_avx2_hgemm_pack_get_size, qel_blas_avx2_gemm_bf16bf16f32_pack_get_size,
        qel_blas_avx2_gemm_f16f16f32_pack_get_size}) {
    EXPECT_EQ(size(entry, 'a', 1024, 9999, 1024), 7475328);
    // These three entries answer 'X' with the same size, where the s8u8s32 one gives 0.
    EXPECT_EQ(size(entry, 'X', 9999, 1, 1), 7475328);
  }
  EXPECT_EQ(size(qel_blas_avx2_gemm_e4m3e4m3f32_pack_get_size, 'A', 1, 1, 1), 10752128);
  EXPECT_EQ(size(qel_blas_avx2_gemm_e5m2e5m2f32_pack_get_size, 'B', 1, 1, 1), 10752128);
}

}  // namespace
}  // namespace qel::test
