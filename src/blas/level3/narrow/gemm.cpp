// Products of narrow operands run in single precision, on widened copies.

#include "blas/level3/gemm.hpp"

#include <algorithm>

#include "blas/level3/narrow/narrow.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/narrow_gemm.hpp"

namespace qel {
namespace {

// Calls work(i, count) for the rows from 0 to m, eight at a time.
template <class Work>
inline void by_eights(int64_t m, const Work& work) {
  for (int64_t i = 0; i < m; i += 8) work(i, std::min<int64_t>(m - i, 8));
}

// An operand as it is stored.
template <class Format>
struct Stored {
  using Bits = typename Format::Bits;
  Stored(Op op, int64_t rows_of_op, int64_t cols_of_op, const Bits* x, int64_t ld)
      : first(x), rows(rows_of_op), cols(cols_of_op), ld(ld), transposed(is_transposed(op)) {
    if (transposed) std::swap(rows, cols);
  }

  int64_t wide_ld() const { return (rows + 3) / 4 * 4; }
  int64_t wide_size() const { return wide_ld() * cols; }
  void widen_into(float* out) const {
    for (int64_t j = 0; j < cols; ++j)
      by_eights(rows, [&](int64_t i, int64_t count) {
        store_partial(out + i + j * wide_ld(), widen<Format>(first + i + j * ld, count), count);
      });
  }

  // `count` elements, at most eight, of column j of op(X), from row i on.
  Vec<float> column(int64_t i, int64_t j, int64_t count) const {
    return transposed ? widen<Format>(first + j + i * ld, count, ld)
                      : widen<Format>(first + i + j * ld, count);
  }

  const Bits* first;
  int64_t rows, cols, ld;
  bool transposed;
};

// ---- C is of floats or of halves ----

Vec<float> get(const float* c, int64_t count) { return load_partial<Vec<float>>(c, count); }
Vec<float> get(const uint16_t* c, int64_t count) { return widen<Half>(c, count); }
void put(float* c, Vec<float> x, int64_t count) { store_partial(c, x, count); }
void put(uint16_t* c, Vec<float> x, int64_t count) {
  uint16_t some[8];
  Half::narrow(x, some);
  std::copy_n(some, count, c);
}

template <class T>
void scale(int64_t m, int64_t n, float beta, T* c, int64_t ldc) {
  const Vec<float> factor = splat<Vec<float>>(beta);
  for (int64_t j = 0; j < n && beta != 1; ++j, c += ldc)
    by_eights(m, [&](int64_t i, int64_t count) {
      put(c + i, beta == 0 ? Vec<float>{} : get(c + i, count) * factor, count);
    });
}

// Without copies. Single results take every term as it comes, halves the finished sum.
template <class Format, class T>
void multiply_directly(const Stored<Format>& a, const Stored<Format>& b, int64_t m, int64_t n,
                       int64_t k, float alpha, T* c, int64_t ldc) {
  constexpr bool at_once = std::same_as<T, float>;
  const Vec<float> factor = splat<Vec<float>>(alpha);
  for (int64_t j = 0; j < n; ++j, c += ldc)
    by_eights(m, [&](int64_t i, int64_t count) {
      const Vec<float> before = get(c + i, count);
      Vec<float> sum = at_once ? before : Vec<float>{};
      for (int64_t p = 0; p < k; ++p) {
        const Vec<float> rows = a.column(i, p, count);
        sum = fma(at_once ? factor * rows : rows, splat<Vec<float>>(b.column(p, j, 1)[0]), sum);
      }
      put(c + i, at_once ? sum : fma(factor, sum, before), count);
    });
}

template <class Format, class T>
void narrow_gemm(const char* name, char transa, char transb, int64_t m, int64_t n, int64_t k,
                 float alpha, const typename Format::Bits* a, int64_t lda,
                 const typename Format::Bits* b, int64_t ldb, float beta, T* c, int64_t ldc) {
  if (k < 1) return scale(m, n, beta, c, ldc);
  const Op opa = decode_op(transa, Op::transpose), opb = decode_op(transb, Op::transpose);
  const Stored<Format> left(opa, m, k, a, lda), right(opb, k, n, b, ldb);
  constexpr bool halves = std::same_as<T, uint16_t>;
  const int64_t wide_ldc = (m + 3) / 4 * 4;

  const int64_t size = left.wide_size() + right.wide_size() + halves * wide_ldc * n;
  const core::Work<float> wide(size, 4096, name);
  if (!wide.data) {
    scale(m, n, beta, c, ldc);
    return multiply_directly(left, right, m, n, k, alpha, c, ldc);
  }
  float* const wide_a = wide.data;
  float* const wide_b = wide_a + left.wide_size();
  left.widen_into(wide_a);
  right.widen_into(wide_b);
  const auto multiply = [&](float* out, int64_t ld) {
    gemm(opa, opb, m, n, k, alpha, wide_a, left.wide_ld(), wide_b, right.wide_ld(), beta, out, ld);
  };
  if constexpr (halves) {
    float* const wide_c = wide_b + right.wide_size();
    if (beta != 0) Stored<Half>(Op::none, m, n, c, ldc).widen_into(wide_c);
    multiply(wide_c, wide_ldc);
    for (int64_t j = 0; j < n; ++j)
      by_eights(m, [&](int64_t i, int64_t count) {
        put(c + i + j * ldc, get(wide_c + i + j * wide_ldc, count), count);
      });
  } else {
    multiply(c, ldc);
  }
}

}  // namespace
}  // namespace qel

#define NARROW_GEMM(name, text, Format)                                                            \
  QEL_EXPORT void qel_blas_avx2_xgemm_##name(                                                      \
      const char* transa, const char* transb, const void*, const int64_t* m, const int64_t* n,     \
      const int64_t* k, const float* alpha, const qel::Format::Bits* a, const int64_t* lda,        \
      const void*, const qel::Format::Bits* b, const int64_t* ldb, const void*, const float* beta, \
      float* c, const int64_t* ldc) {                                                              \
    if (*m > 0 && *n > 0)                                                                          \
      qel::narrow_gemm<qel::Format>(text, *transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb,  \
                                    *beta, c, *ldc);                                               \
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
  if (*m > 0 && *n > 0)
    narrow_gemm<Half>("HGEMM", *transa, *transb, *m, *n, *k, widen<Half>(*alpha), a, *lda, b, *ldb,
                      widen<Half>(*beta), c, *ldc);
}
