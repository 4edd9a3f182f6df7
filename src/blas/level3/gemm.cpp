// GEMM and GEMMT. An export makes the record of its product, and gemm() picks a road for it by the
// sizes: unpacked/ multiplies the caller's arrays as they are, blocked/ packs them first. There,
// call.hpp makes the records of the call, and kernel_info.cpp chooses the routines for them. The
// driver (driver.hpp) packs panels (pack.cpp) and multiplies them (multiply.cpp) tile by tile
// (tile.hpp).

#include "blas/level3/gemm.hpp"

#include <immintrin.h>

#include "blas/level3/blocked/blocking.hpp"
#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/one_block.hpp"
#include "blas/level3/blocked/panels.hpp"
#include "blas/level3/unpacked/flat.hpp"
#include "blas/level3/unpacked/no_copy.hpp"
#include "blas/level3/unpacked/small_k.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/gemm.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

// Whether a real product is faster in place.
template <class T>
bool no_copy_serves(Op opa, Op opb, int64_t m, int64_t n, int64_t k, T beta) {
  if constexpr (std::same_as<T, double>) {
    if (m == k && (m == 9 || m == 12) && is_zero(beta)) return true;
    if (k <= 128) {
      if (m * n < 11 * (m + n)) return m < 101 || (n < 4 && k < 4);
      if (k <= 6 && m <= 40 && n <= 40 && (opa == Op::none || opb != Op::none)) return true;
    }
  }
  const int64_t large = opa == Op::none ? 72 : 56;
  return m < large || n < large;
}

// In double precision the roads in place are for callers who trap no floating-point exception.
bool exceptions_are_masked() { return (_mm_getcsr() & _MM_MASK_MASK) == _MM_MASK_MASK; }

// One or two rows on the blocked road, added as its tiles of two columns add them; that of a last
// column has one sum.
template <int rows, Complex T>
void gemm_flat(const MatrixProduct<T>& x) {
  auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  const int64_t depth = depth_of_block(k, (k + 1) / 2), right = is_transposed(opa) ? 1 : lda;
  const int64_t down = is_transposed(opb) ? ldb : 1, across = is_transposed(opb) ? 1 : ldb;
  T packed[rows * uncut_depth];
  for (int64_t p = 0; p < k; p += depth, beta = T{1}) {
    const int64_t terms = std::min(depth, k - p);
    pack<T, tile_rows<T>>(terms, rows, a + p * right, lda, alpha, packed, is_transposed(opa),
                          is_conjugated(opa));
    const bool clear = is_zero(beta), keep = is_one(beta);
    const auto put = [=](int64_t i, int64_t j, T sum) {
      T& out = c[i + j * ldc];
      out = clear ? sum : (keep ? out : scaled(out, beta)) + sum;
    };
    FlatFactors<T> factors{terms,  terms / 4 * 4,     packed, b + p * down, down,
                           across, is_conjugated(opb)};
    multiply_flat<rows>(n / 2 * 2, factors, put);
    if (n % 2 == 0) continue;
    factors.in_turn = 0, factors.b += (n - 1) * across;
    multiply_flat<rows>(1, factors, [&](int64_t i, int64_t, T sum) { put(i, n - 1, sum); });
  }
}

// Not inlined: its panels would take stack from the other roads.
template <class T>
[[gnu::noinline]] void gemm_blocked(const MatrixProduct<T>& x) {
  if constexpr (Complex<T>)
    if ((x.m == 1 || (x.m == 2 && x.n >= 16 && x.k >= 8)) && !core::is_strict())
      return x.m == 1 ? gemm_flat<1>(x) : gemm_flat<2>(x);
  if (!gemm_in_one_block(x)) blocked_product(Operation::gemm, no_uplo, 0, x).run();
}

}  // namespace

template <class T>
void gemm(const MatrixProduct<T>& x) {
  const auto& [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  if (m < 1 || n < 1 || has_no_terms(m, n, k, alpha, beta, c, ldc)) return;
  if (core::is_strict()) return gemm_blocked(x);
  if constexpr (Complex<T>) {
    if (small_k_serves(m, n, k, beta)) return gemm_small_k(x);
  } else if ((std::same_as<T, float> || exceptions_are_masked()) &&
             no_copy_serves(opa, opb, m, n, k, beta)) {
    const bool six = m == 6 && k == 6 && opa == Op::none && opb == Op::none;
    return six ? gemm_six(x) : gemm_no_copy(x);
  }
  const bool narrow =
      is_transposed(opa) && !is_transposed(opb) ? m < packed_rows<T> : n < packed_columns<T>;
  return narrow ? gemm_unpacked(x) : gemm_blocked(x);
}

template <class T>
void gemmt(Uplo uplo, const MatrixProduct<T>& x) {
  if (x.n < 1 || (is_one(x.beta) && (x.k < 1 || is_zero(x.alpha)))) return;
  if (gemmt_in_one_block(uplo, false, x)) return;
  auto call = blocked_product(Operation::gemmt, code(uplo), triangle_flag(uplo), x);
  if (!call.update_triangle(call.a, call.b)) call.run_unpacked();
}

#define GEMM(p, T)                             \
  template void gemm(const MatrixProduct<T>&); \
  template void gemmt(Uplo, const MatrixProduct<T>&);
QEL_FOR_SDCZ(GEMM)

}  // namespace qel

#define GEMM_EXPORTS(p, T)                                                                       \
  QEL_EXPORT void qel_blas_avx2_x##p##gemm(                                                      \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,              \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                             \
    using namespace qel;                                                                         \
    if (*m > 0 && *n > 0)                                                                        \
      gemm<T>({decode_op(*transa, Op::transpose), decode_op(*transb, Op::transpose), *m, *n, *k, \
               *alpha, a, *lda, b, *ldb, *beta, c, *ldc});                                       \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_x##p##gemmt(                                                     \
      const char* uplo, const char* transa, const char* transb, const int64_t* n,                \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,              \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                             \
    using namespace qel;                                                                         \
    if (*n > 0)                                                                                  \
      gemmt<T>(decode_uplo(*uplo), {decode_op(*transa, Op::none), decode_op(*transb, Op::none),  \
                                    *n, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc});      \
  }
QEL_FOR_SDCZ(GEMM_EXPORTS)
