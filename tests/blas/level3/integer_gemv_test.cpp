/*
 * Checks products of a matrix and a vector of bytes, one signed and the other unsigned, against a
 * plain loop that repeats the saturation of pairs. expect_products fills operands over their full
 * range, keeps a copy of y, calls the routine and compares y with row_product after scaling.
 * Elements between the steps of y must stay as they were, and the count of live blocks must return
 * to its start.
 */
#include <algorithm>

#include "blas/level3/narrow/integer_gemm.hpp"
#include "kernel_api/integer_gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// The sum of each pair of products saturates, but for the last one to three products.
template <class A, class X>
int32_t row_product(int64_t n, const A* a, const X* x) {
  int64_t sum = 0;
  // For n = 7 the pairs at 0 and 2 are clamped and the products at 4 to 6 are added exactly.
  for (int64_t p = 0; p < n / 4 * 4; p += 2)
    sum += std::clamp(a[p] * x[p] + a[p + 1] * x[p + 1], -32768, 32767);
  for (int64_t p = n / 4 * 4; p < n; ++p) sum += a[p] * x[p];
  return static_cast<int32_t>(sum);
}

template <class A, class X>
void expect_products(int64_t m, int64_t n, float alpha, float beta, int64_t incy) {
  const int64_t lda = n + 5, before = qel_core_live_blocks();
  Random random(m + n);
  // The matrix lies by rows, lda apart. Zero rows need a case of their own, or the length would be
  // negative.
  Array<A> a(m ? (m - 1) * lda + n : 0);
  Array<X> x(n);
  Array<int32_t> y(m ? (m - 1) * incy + 1 : 0);
  for (A& v : a) v = random.integer(std::numeric_limits<A>::min(), std::numeric_limits<A>::max());
  for (X& v : x) v = random.integer(std::numeric_limits<X>::min(), std::numeric_limits<X>::max());
  for (int64_t i = 0; i < m; ++i) y[i * incy] = random.integer(-100000, 100000);
  // The largest value forces overflow: it wraps in the integer case and is clamped by round_i32 in
  // the other.
  if (m) y[0] = 2147483647;
  const Array<int32_t> old = y;
  // The last argument says whether A is the unsigned operand.
  qel_blas_avx2_xgemv_s8u8s32(nullptr, nullptr, &m, &n, &alpha, a.data(), &lda, nullptr, x.data(),
                              nullptr, nullptr, &beta, y.data(), &incy, nullptr,
                              std::is_unsigned_v<A>);
  for (int64_t i = 0; i < y.size(); ++i) {
    if (i % incy) {
      ASSERT_EQ(y[i], old[i]);
      continue;
    }
    const int32_t product = row_product(n, a.data() + i / incy * lda, x.data());
    const int32_t want = alpha == 1 && (beta == 0 || beta == 1)
                             ? int32_t(product + int64_t(beta) * old[i])
                             : round_i32(double(alpha) * product + double(beta) * old[i]);
    ASSERT_EQ(y[i], want) << m << 'x' << n << " row " << i / incy;
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

TEST(IntegerGemv, adds_saturated_pairs) {
  for (const int64_t m : {0, 1, 4, 7, 9})
    for (const int64_t n : {0, 1, 4, 6, 31, 32, 63, 200})
      for (const auto& [alpha, beta] : {std::pair{1.f, 0.f}, {1.f, 1.f}, {0.5f, 0.f}, {2.f, -1.f}})
        for (const int64_t incy : {1, 3}) {
          expect_products<int8_t, uint8_t>(m, n, alpha, beta, incy);
          expect_products<uint8_t, int8_t>(m, n, alpha, beta, incy);
        }
}

}  // namespace
}  // namespace qel::test
