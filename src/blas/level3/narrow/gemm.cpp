// Products of narrow operands run in single precision, on widened copies.

#include "blas/level3/gemm.hpp"

#include <algorithm>

#include "blas/level3/narrow/narrow.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/narrow_gemm.hpp"

namespace qel {
namespace {

// A matrix in another format. Columns without gaps are one long column.
template <class From, class To>
void convert(int64_t rows, int64_t cols, const typename From::Bits* x, int64_t ldx,
             typename To::Bits* y, int64_t ldy) {
  // A gap-free 3 by 8 matrix, with both leading dimensions 3, becomes one column of 24 elements.
  // That is three full vectors, where eight separate columns of three would each take the slower
  // path for short ones.
  if (ldx == rows && ldy == rows) rows *= cols, cols = 1;
  for (int64_t j = 0; j < cols; ++j, x += ldx, y += ldy) {
    int64_t i = 0;
    for (; i + 8 <= rows; i += 8) To::narrow(From::widen(x + i), y + i);
    // With 13 rows the loop stops at i = 8, and the last vector covers rows 5 to 12, so rows 5 to
    // 7 are converted twice to the same values. This needs a source that the output does not
    // overlap. Columns shorter than eight have no earlier rows to repeat and take the counted
    // forms.
    if (i < rows && rows > 8)  // again some of those before them
      To::narrow(From::widen(x + rows - 8), y + rows - 8);
    else if (i < rows)
      narrow<To>(widen<From>(x, rows), y, rows);
  }
}

// An operand as it is stored.
template <class Format>
struct Stored {
  using Bits = typename Format::Bits;
  // The sizes arrive as those of op(X) and are swapped to those of the stored matrix: an op(X) of
  // 2 by 5 that is transposed is kept as rows = 5, cols = 2.
  Stored(Op op, int64_t rows_of_op, int64_t cols_of_op, const Bits* x, int64_t ld)
      : first(x), rows(rows_of_op), cols(cols_of_op), ld(ld), transposed(is_transposed(op)) {
    if (transposed) std::swap(rows, cols);
  }

  int64_t size() const { return rows * cols; }
  // The copy keeps the stored orientation and closes the gaps, so its leading dimension is `rows`
  // and the transposition is still to be applied by whoever multiplies it.
  void widen_into(float* out) const { convert<Format, Single>(rows, cols, first, ld, out, rows); }

  // `count` elements, at most eight, of column j of op(X), from row i on.
  Vec<float> column(int64_t i, int64_t j, int64_t count) const {
    // Element (i, j) of a transposed op(X) is stored at row j, column i. Going down a column of
    // op(X) therefore steps by ld.
    return transposed ? widen<Format>(first + j + i * ld, count, ld)
                      : widen<Format>(first + i + j * ld, count);
  }

  const Bits* first;
  int64_t rows, cols, ld;
  bool transposed;
};

// ---- without copies; C has the format Result ----

// Calls work(i, count) for the rows from 0 to m, eight at a time.
template <class Work>
inline void by_eights(int64_t m, const Work& work) {
  // For m = 20 the calls are (0, 8), (8, 8) and (16, 4).
  for (int64_t i = 0; i < m; i += 8) work(i, std::min<int64_t>(m - i, 8));
}

// A beta of one leaves C untouched. A beta of zero stores zeros without reading C, so NaNs or
// uninitialized values there do not survive.
template <class Result>
void scale(int64_t m, int64_t n, float beta, typename Result::Bits* c, int64_t ldc) {
  const Vec<float> factor = splat<Vec<float>>(beta);
  for (int64_t j = 0; j < n && beta != 1; ++j, c += ldc)
    by_eights(m, [&](int64_t i, int64_t count) {
      narrow<Result>(beta == 0 ? Vec<float>{} : widen<Result>(c + i, count) * factor, c + i, count);
    });
}

// Single results take every term as it comes, halves the finished sum.
template <class Format, class Result>
void multiply_directly(const Stored<Format>& a, const Stored<Format>& b, int64_t m, int64_t n,
                       int64_t k, float alpha, typename Result::Bits* c, int64_t ldc) {
  // A single result starts from C and takes alpha into each term. A half result is summed from
  // zero in single precision, and alpha and the old C join in one fma at the end, so the sum is
  // not rounded to a half after every term.
  constexpr bool at_once = std::same_as<Result, Single>;
  const Vec<float> factor = splat<Vec<float>>(alpha);
  for (int64_t j = 0; j < n; ++j, c += ldc)
    by_eights(m, [&](int64_t i, int64_t count) {
      // C must already hold beta * C here, since its present value is what the product is added
      // to.
      const Vec<float> before = widen<Result>(c + i, count);
      Vec<float> sum = at_once ? before : Vec<float>{};
      for (int64_t p = 0; p < k; ++p) {
        const Vec<float> rows = a.column(i, p, count);
        sum = fma(at_once ? factor * rows : rows, splat<Vec<float>>(b.column(p, j, 1)[0]), sum);
      }
      narrow<Result>(at_once ? sum : fma(factor, sum, before), c + i, count);
    });
}

template <class Format, class Result>
using NarrowCall =
    MatrixProduct<float, typename Format::Bits, typename Format::Bits, typename Result::Bits>;

template <class Format, class Result>
void narrow_gemm(const char* name, const NarrowCall<Format, Result>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  // An empty sum leaves beta * C, and neither A nor B is read.
  if (k < 1) return scale<Result>(m, n, beta, c, ldc);
  const Stored<Format> left(opa, m, k, a, lda), right(opb, k, n, b, ldb);
  // A half C needs a widened copy too. As a factor in `size` this adds m * n elements or none.
  constexpr bool halves = std::same_as<Result, Half>;

  // 4096 floats are 16 KB of stack. With m = n = k = 32, A and B take 2048 elements and a half C
  // 1024 more, so that product needs no allocation.
  constexpr int64_t at_hand = 4096;
  alignas(64) float small[at_hand];
  const int64_t size = left.size() + right.size() + halves * m * n;
  const core::Work<float> large(size > at_hand ? size : 0, 4096, name);
  float* const wide_a = size > at_hand ? large.data : small;
  // Without memory the product is still computed, straight from the stored operands. Scaling has
  // to come first because multiply_directly knows nothing of beta.
  if (large.refused()) {
    scale<Result>(m, n, beta, c, ldc);
    return multiply_directly<Format, Result>(left, right, m, n, k, alpha, c, ldc);
  }
  // One buffer holds the copies back to back: A, then B, then C if it is of halves. The offsets
  // must agree with the sum in `size`.
  float* const wide_b = wide_a + left.size();
  left.widen_into(wide_a);
  right.widen_into(wide_b);
  const auto multiply = [&](float* out, int64_t ld) {
    // The leading dimensions are the stored row counts, not those of op(A) and op(B), because the
    // copies are packed but not transposed.
    gemm<float>({opa, opb, m, n, k, alpha, wide_a, left.rows, wide_b, right.rows, beta, out, ld});
  };
  if constexpr (halves) {
    float* const wide_c = wide_b + right.size();
    // For a beta of zero wide_c stays uninitialized, which relies on the BLAS rule that C is not
    // read then.
    if (beta != 0) convert<Half, Single>(m, n, c, ldc, wide_c, m);
    multiply(wide_c, m);
    // Beta * C and the whole product are summed in single precision before this rounding to
    // halves.
    convert<Single, Half>(m, n, wide_c, m, c, ldc);
  } else {
    multiply(c, ldc);
  }
}

}  // namespace
}  // namespace qel

// The unnamed pointers are accepted and ignored. An empty C returns before the letters, factors or
// matrices are looked at, while k = 0 goes on, because beta still applies.
#define NARROW_GEMM(name, text, Format)                                                            \
  QEL_EXPORT void qel_blas_avx2_xgemm_##name(                                                      \
      const char* transa, const char* transb, const void*, const int64_t* m, const int64_t* n,     \
      const int64_t* k, const float* alpha, const qel::Format::Bits* a, const int64_t* lda,        \
      const void*, const qel::Format::Bits* b, const int64_t* ldb, const void*, const float* beta, \
      float* c, const int64_t* ldc) {                                                              \
    using namespace qel;                                                                           \
    if (*m > 0 && *n > 0)                                                                          \
      narrow_gemm<Format, Single>(                                                                 \
          text, {decode_op(*transa, Op::transpose), decode_op(*transb, Op::transpose), *m, *n, *k, \
                 *alpha, a, *lda, b, *ldb, *beta, c, *ldc});                                       \
  }
NARROW_GEMM(f16f16f32, "GEMM_F16F16F32", Half)
NARROW_GEMM(bf16bf16f32, "GEMM_BF16BF16F32", Bfloat16)
NARROW_GEMM(e4m3e4m3f32, "GEMM_E4M3E4M3F32", E4M3)
NARROW_GEMM(e5m2e5m2f32, "GEMM_E5M2E5M2F32", E5M2)

QEL_EXPORT void qel_blas_avx2_xhgemm(const char* transa, const char* transb, const int64_t* m,
                                     const int64_t* n, const int64_t* k, const uint16_t* alpha,
                                     const uint16_t* a, const int64_t* lda, const uint16_t* b,
                                     const int64_t* ldb, const uint16_t* beta, uint16_t* c,
                                     const int64_t* ldc) {
  using namespace qel;
  // Alpha and beta are halves here as well and are widened once, so the scaling is done in single
  // precision.
  if (*m > 0 && *n > 0)
    narrow_gemm<Half, Half>(
        "HGEMM", {decode_op(*transa, Op::transpose), decode_op(*transb, Op::transpose), *m, *n, *k,
                  widen<Half>(*alpha), a, *lda, b, *ldb, widen<Half>(*beta), c, *ldc});
}
