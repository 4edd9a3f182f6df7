// Complex products by three real ones instead of four: with op(A) = Ar + i * Ai and op(B) alike,
// Ar * Br, Ai * Bi and (Ar + Ai) * (Br + Bi) have all that the result needs.

#include "blas/level3/gemm.hpp"
#include "blas/level3/split_complex.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/mixed_gemm.hpp"

namespace qel {
namespace {

// A block of op(X), in the three real matrices that go into the products.
template <Complex T>
void copy_block(Op op, int64_t rows, int64_t cols, const T* x, int64_t ld, int64_t row, int64_t col,
                Real<T>* re, Real<T>* im, Real<T>* sum) {
  // An empty block returns before any pointer is formed or any of the three outputs is touched.
  if (rows < 1 || cols < 1) return;
  const Change<T> change{is_conjugated(op)};
  // Row and col count in op(X), so a transposed op swaps them in the array. With row 2, col 5 and
  // ld 10 the block begins at x + 52 without a transpose and at x + 25 with one. The outputs are
  // packed without gaps, with rows as their leading dimension.
  if (op == Op::none)
    split(rows, cols, x + row + col * ld, ld, change, {re, im, rows, sum});
  else
    split_transposed(rows, cols, x + col + row * ld, ld, change, {re, im, rows, sum});
}

// C := beta * C, the element leading in both precisions.
template <Complex T>
void scale_leading(int64_t m, int64_t n, T beta, T* c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j, c += ldc)
    each_row<T>(0, m, [&]<class V>(int64_t i) {
      // A zero beta stores zeros without loading C, so a NaN or an infinity in the old C does not
      // survive.
      store(c + i, is_zero(beta) ? V{} : mul(load<V>(c + i), splat<V>(beta)));
    });
}

// C := alpha * P + beta * C, where P comes from the three products. The order of the roundings is
// not that of two multiplications. With beta = 1, nothing of C is multiplied.
template <Complex T, class R = Real<T>>
void combine(int64_t rows, int64_t cols, const R* t1, const R* t2, const R* t3, T alpha, T beta,
             T* c, int64_t ldc) {
  const bool overwrite = is_zero(beta), plain = is_one(beta);
  // The products step by rows because they are packed, while C steps by its own ldc.
  for (int64_t j = 0; j < cols; ++j, t1 += rows, t2 += rows, t3 += rows, c += ldc)
    each_row<R>(0, rows, [&]<class V>(int64_t i) {
      const V first = load<V>(t1 + i), second = load<V>(t2 + i);
      // The real part is Ar * Br - Ai * Bi, and the imaginary part is what the third product holds
      // beyond the other two. For (1 + 2i) * (3 + 4i) the products are 3, 8 and 3 * 7 = 21, which
      // gives 3 - 8 = -5 and 21 - 11 = 10.
      const Parts<V> p{first - second, load<V>(t3 + i) - (first + second)};
      const Parts<V> a = splat_parts<V>(alpha), b = splat_parts<V>(beta);
      // This leaves before C is loaded, so its old content has no influence when beta is zero.
      if (overwrite) return store_parts(c + i, mul(p, a));
      const Parts<V> old = load_parts<V>(c + i);
      // re and im gather everything except the last fused steps below: the share of beta * C, and
      // in re also the product of the two imaginary parts with its minus sign.
      V re = -(a.im * p.im), im = old.im;
      if (plain) {
        re = old.re + re;
      } else {
        re = fma(old.re, b.re, fma(-a.im, p.im, -(old.im * b.im)));
        im = fma(b.re, old.im, old.re * b.im);
      }
      store_parts(c + i, Parts<V>{fma(a.re, p.re, re), fma(a.im, p.re, fma(a.re, p.im, im))});
    });
}

// An op of Op::conjugate stands for an unknown letter.
template <Complex T, class R = Real<T>>
void gemm3m(const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  // Without terms A and B are not read and only beta matters. This comes before the ops are
  // tested, so C is scaled here whatever the letters were.
  if (k < 1 || is_zero(alpha)) {
    if (!is_one(beta)) scale_leading(m, n, beta, c, ldc);
    return;
  }
  if (opa == Op::conjugate || opb == Op::conjugate) return;
  constexpr int64_t most = 1000, most_depth = 128;
  // The blocks never exceed the problem, and the limits bound the workspace: at most 3 * (128000 +
  // 128000 + 1000000) = 3768000 reals, however large the matrices are.
  const int64_t mb = std::min(m, most), nb = std::min(n, most), kb = std::min(k, most_depth);
  // With any dimension below 9 no workspace is asked for. Calls that have none go to the ordinary
  // gemm below.
  const bool small = m < 9 || n < 9 || k < 9;
  const core::Work<R> work(small ? 0 : 3 * (mb * kb + kb * nb + mb * nb), 128,
                           std::same_as<R, float> ? "CGEMM3M" : "ZGEMM3M");
  if (!work.data) return gemm(x);
  const int64_t a_size = mb * kb, b_size = kb * nb, size = mb * nb;
  // One allocation holds three blocks of A, three of B and three products, in that order. Within
  // each group the order is real part, imaginary part, sum, so index p in the loop below pairs
  // matching blocks.
  R *const ap = work.data, *const bp = ap + 3 * a_size, *const product = bp + 3 * b_size;
  for (int64_t j = 0; j < n; j += most)
    for (int64_t i = 0; i < m; i += most) {
      const int64_t rows = std::min(most, m - i), cols = std::min(most, n - j);
      // Alpha and beta stay out of this loop. They are applied once per block of C, after all
      // depths have been added up; inside it beta would scale C once per depth.
      for (int64_t l = 0; l < k; l += most_depth) {
        const int64_t depth = std::min(most_depth, k - l);
        copy_block(opa, rows, depth, a, lda, i, l, ap, ap + a_size, ap + 2 * a_size);
        copy_block(opb, depth, cols, b, ldb, l, j, bp, bp + b_size, bp + 2 * b_size);
        // R(l > 0) is the beta of the real product: 0 at the first depth, which overwrites the
        // uninitialised workspace, and 1 afterwards, which accumulates. For k = 300 the depths are
        // 128, 128 and 44.
        for (int p = 0; p < 3; ++p)
          gemm<R>({Op::none, Op::none, rows, cols, depth, 1, ap + p * a_size, rows, bp + p * b_size,
                   depth, R(l > 0), product + p * size, rows});
      }
      combine(rows, cols, product, product + size, product + 2 * size, alpha, beta, c + i + j * ldc,
              ldc);
    }
}

}  // namespace
}  // namespace qel

// The exported copies run the same code as the blocks above. The names for A and B differ, but for
// equal ops their work does not.
#define COPY(name, T, op)                                                                       \
  QEL_EXPORT void qel_blas_avx2_##name(int64_t rows, int64_t cols, const T* source, int64_t ld, \
                                       int64_t row, int64_t col, qel::Real<T>* re,              \
                                       qel::Real<T>* im, qel::Real<T>* sum) {                   \
    qel::copy_block(qel::Op::op, rows, cols, source, ld, row, col, re, im, sum);                \
  }
// Letters that cannot be decoded become Op::conjugate, on which gemm3m returns without the
// product. The test of m and n keeps empty results away from the block sizes.
#define THREE_PRODUCTS(p, T)                                                                       \
  COPY(p##gemm3m_copyan, T, none)                                                                  \
  COPY(p##gemm3m_copyat, T, transpose)                                                             \
  COPY(p##gemm3m_copyac, T, conjugate_transpose)                                                   \
  COPY(p##gemm3m_copybn, T, none)                                                                  \
  COPY(p##gemm3m_copybt, T, transpose)                                                             \
  COPY(p##gemm3m_copybc, T, conjugate_transpose)                                                   \
  QEL_EXPORT void qel_blas_avx2_x##p##gemm3m(                                                      \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                  \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,                \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                               \
    using namespace qel;                                                                           \
    if (*m > 0 && *n > 0)                                                                          \
      gemm3m<T>({decode_op(*transa, Op::conjugate), decode_op(*transb, Op::conjugate), *m, *n, *k, \
                 *alpha, a, *lda, b, *ldb, *beta, c, *ldc});                                       \
  }
QEL_FOR_CZ(THREE_PRODUCTS)
