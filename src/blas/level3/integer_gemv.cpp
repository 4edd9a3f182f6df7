// y := alpha * A * x + beta * y for a row-wise A and x of bytes, one of them signed and the other
// unsigned, with 32-bit results.

#include "blas/level3/integer_gemm.hpp"
#include "blas/level3/integer_kernel.hpp"
#include "kernel_api/integer_gemm.hpp"

namespace qel {
namespace {

// The products of each pair of bytes saturate together at 16 bits; those of the last one to three
// bytes do not.
template <int rows, class A, class X>
void multiply_rows(int64_t n, const A* a, int64_t lda, const X* x, uint32_t* result) {
  // The step wants its signed operand before the unsigned one, so the order depends on which of
  // the two A is.
  const auto step = [](Words sum, Words row, Words other) {
    return std::is_signed_v<A> ? PairBytes::step(sum, row, other)
                               : PairBytes::step(sum, other, row);
  };
  Words sums[rows] = {};
  int64_t p = 0;
  for (; p + 32 <= n; p += 32) {
    const Words other = load<Words>(x + p);
#pragma GCC unroll 8
    for (int r = 0; r < rows; ++r) sums[r] = step(sums[r], load<Words>(a + r * lda + p), other);
  }
  // For n = 45 the loop above takes 32 bytes, three groups of four take 12 more, and the last byte
  // is left to the scalar loop below.
  const int64_t groups = (n - p) / 4;
  const Words other = load_words(x + p, groups);
  for (int r = 0; r < rows; ++r) {
    uint32_t sum = sum_halves(step(sums[r], load_words(a + r * lda + p, groups), other));
    // The sum is unsigned, so overflow wraps modulo 2^32 instead of being undefined.
    for (int64_t q = p + 4 * groups; q < n; ++q) sum += a[r * lda + q] * x[q];
    result[r] = sum;
  }
}

template <class A, class X>
void gemv(int64_t m, int64_t n, float alpha, const A* a, int64_t lda, const X* x, float beta,
          int32_t* y, int64_t incy) {
  constexpr int several = 4;
  uint32_t sums[several];
  for (int64_t i = 0; i < m;) {
    // Rows go in fours while four remain, then singly: m = 6 runs as 4, 1 and 1.
    const int rows = i + several <= m ? several : 1;
    (rows == 1 ? multiply_rows<1, A, X> : multiply_rows<several, A, X>)(n, a + i * lda, lda, x,
                                                                        sums);
    for (int r = 0; r < rows; ++r, ++i) {
      int32_t& out = y[i * incy];
      // The two common cases stay in integers and wrap. The others are computed in double, with
      // the sum read as signed, and then rounded. With beta zero the old y is not used.
      if (alpha == 1 && beta == 0)
        out = sums[r];
      else if (alpha == 1 && beta == 1)
        out = sums[r] + out;
      else
        out = round_i32(fma(double(beta), beta == 0 ? 0. : out, double(alpha) * int32_t(sums[r])));
    }
  }
}

}  // namespace
}  // namespace qel

QEL_EXPORT void qel_blas_avx2_xgemv_s8u8s32(const void*, const void*, const int64_t* m,
                                            const int64_t* n, const float* alpha, const void* a,
                                            const int64_t* lda, const void*, const void* x,
                                            const void*, const void*, const float* beta, int32_t* y,
                                            const int64_t* incy, const void*,
                                            int64_t a_is_unsigned) {
  // The two arguments only carry types. The flag tells the signedness of A, and x has the opposite
  // one.
  const auto run = [&]<class A, class X>(A, X) {
    qel::gemv(*m, *n, *alpha, static_cast<const A*>(a), *lda, static_cast<const X*>(x), *beta, y,
              *incy);
  };
  if (a_is_unsigned)
    run(uint8_t{}, int8_t{});
  else
    run(int8_t{}, uint8_t{});
}
