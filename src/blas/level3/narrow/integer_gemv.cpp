// y := alpha * A * x + beta * y for a row-wise A and x of bytes, one of them signed and the other
// unsigned, with 32-bit results.

#include "blas/level3/narrow/integer_gemm.hpp"
#include "blas/level3/narrow/integer_kernel.hpp"
#include "kernel_api/integer_gemm.hpp"

namespace qel {
namespace {

// The products of each pair of bytes saturate together at 16 bits; those of the last one to three
// bytes do not.
template <class A, class X>
int32_t multiply_row(int64_t n, const A* row, const X* x) {
  const auto step = [](Words sum, Words a, Words b) {
    return std::is_signed_v<A> ? PairBytes::step(sum, a, b) : PairBytes::step(sum, b, a);
  };
  Words sums{};
  int64_t p = 0;
  for (; p + 32 <= n; p += 32) sums = step(sums, load<Words>(row + p), load<Words>(x + p));
  const int64_t groups = (n - p) / 4;
  uint32_t sum = sum_halves(step(sums, load_words(row + p, groups), load_words(x + p, groups)));
  for (p += 4 * groups; p < n; ++p) sum += row[p] * x[p];
  return sum;
}

// Row by row: memory is faster to read in one stream than in several.
template <class A, class X>
void gemv(int64_t m, int64_t n, float alpha, const A* a, int64_t lda, const X* x, float beta,
          int32_t* y, int64_t incy) {
  for (int64_t i = 0; i < m; ++i, a += lda, y += incy) {
    const int32_t sum = multiply_row(n, a, x);
    if (alpha == 1 && beta == 0)
      *y = sum;
    else if (alpha == 1 && beta == 1)
      *y = uint32_t(sum) + uint32_t(*y);
    else
      *y = round_i32(fma(double(beta), beta == 0 ? 0. : *y, double(alpha) * sum));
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
  const auto run = [&]<class A, class X>(A, X) {
    qel::gemv(*m, *n, *alpha, static_cast<const A*>(a), *lda, static_cast<const X*>(x), *beta, y,
              *incy);
  };
  if (a_is_unsigned)
    run(uint8_t{}, int8_t{});
  else
    run(int8_t{}, uint8_t{});
}
