/*
 * Computes small products with both operands packed whole into arrays on the stack, so that no
 * panel memory has to be obtained. Each entry point first tests sizes and alpha and returns false
 * before it has written anything, which leaves the call to another route; true means the result is
 * complete. The packing routines and kernels are those of the blocked calls. PackedFactors holds
 * the two arrays, and a triangle too large for one multiplication is worked off in diagonal
 * blocks.
 */
#include "blas/level3/blocked/one_block.hpp"

#include "base/export.hpp"
#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/multiply_into_triangle.hpp"
#include "blas/level3/blocked/symmetric_pack.hpp"
#include "blas/level3/triangles/reciprocal.hpp"
#include "blas/level3/triangles/triangular.hpp"
#include "blas/scale.hpp"
#include "core_api/mode.hpp"

namespace qel {
namespace {

template <class T>
struct PackedFactors {
  // Each array takes 32 KiB, or 4096 doubles, so one object puts 64 KiB on the stack.
  static constexpr int64_t most = 32768 / sizeof(T);
  // For doubles a depth of 32 allows up to 128 rows and columns, provided least_depth admits it.
  // Testing the larger of m and n covers both arrays. A depth of 0 is refused.
  static bool hold(int64_t m, int64_t n, int64_t k) {
    return k > 0 && k <= least_depth && std::max(m, n) * k <= most;
  }
  alignas(64) T a[most], b[most];

  void pack_a(Op op, int64_t m, int64_t k, T alpha, const T* x, int64_t ld) {
    pack<T, tile_rows<T>>(k, m, x, ld, alpha, a, is_transposed(op), is_conjugated(op));
  }
  void pack_b(Op op, int64_t k, int64_t n, T alpha, const T* x, int64_t ld) {
    pack<T, tile_columns<T>>(k, n, x, ld, alpha, b, !is_transposed(op), is_conjugated(op));
  }

  // C := A * B + beta * C
  void multiply_into(int64_t m, int64_t n, int64_t k, T beta, T* c, int64_t ldc) const {
    // The kernel can only overwrite or add, so any other beta is applied first. With beta = 0 the
    // old C is not added in.
    if (!is_zero(beta) && !is_one(beta)) scale(m, n, beta, c, ldc);
    multiply<T>(m, n, k, a, b, !is_zero(beta), core::is_strict(), c, ldc);
  }
};

// B := factor * op(A) * B or B * op(A), or the solution; that takes B as it is.
template <class T, bool solve, Side side>
void apply_triangle(const GemmMatDesc& a, int64_t m, int64_t n, T factor, T* b, int64_t ldb,
                    PackedFactors<T>& packed) {
  const int64_t k = a.rows, d = 0;
  const T sign{solve ? -1 : 1};
  // The triangle fills the array of the factor it stands for: the first on the left, the second on
  // the right.
  GemmMatDesc panel{.base = side == Side::left ? packed.a : packed.b};
  pack_triangle<T, side>(&a, &panel, &sign, &d);
  // Works on the packed copy, so it has to follow the packing; null means there is nothing to fix.
  if (const auto fix = diagonal_fix<T, side, solve>(a)) fix(&panel, d);
  // A solve skips this and ignores factor, so alpha must already be in B. A multiplication reads
  // the copy, which lets it overwrite B.
  if (!solve)
    side == Side::left ? packed.pack_b(Op::none, k, n, factor, b, ldb)
                       : packed.pack_a(Op::none, m, k, factor, b, ldb);
  constexpr auto run = solve ? solve_triangular<T, side> : multiply_triangular<T, side>;
  run(is_forward(side, is_lower(a)), m, n, k, packed.a, packed.b, core::is_strict(), b, ldb, d);
}

// B := op(A) * B for a triangle that is cut into blocks: each adds what the others get from its
// rows, and then changes these.
template <class T>
void multiply_in_blocks(const GemmMatDesc& a, int64_t block, int64_t n, T* b, int64_t ldb,
                        PackedFactors<T>& packed) {
  const bool forward = is_forward(Side::left, is_lower(a));
  // Start of the last block, which may be short: 100 rows in blocks of 40 give 80. Going forward,
  // k is then 80, 40, 0 with depths 20, 40, 40.
  const int64_t last = (a.rows - 1) / block * block;
  const T one{1};
  for (int64_t i = 0; i <= last; i += block) {
    const int64_t k = forward ? last - i : i, depth = std::min(block, a.rows - k), end = k + depth;
    // The rows that still need a share of this block: those below it going forward, those above it
    // otherwise. For k = 40 in that example begin is 80, m is 20 and d is 40, so the diagonal
    // misses the rectangle.
    const int64_t begin = forward ? end : 0, m = forward ? a.rows - end : k, d = begin - k;
    if (m > 0) {
      GemmMatDesc panel{.base = packed.a};
      const GemmMatDesc others = part(a, begin, k, m, depth);
      pack_triangle<T, Side::left>(&others, &panel, &one, &d);
      packed.pack_b(Op::none, depth, n, one, b + k, ldb);
      packed.multiply_into(m, n, depth, one, b + begin, ldb);
    }
    // Must come after the product above, which needs these rows of B unchanged.
    apply_triangle<T, false, Side::left>(part(a, k, k, depth, depth), depth, n, one, b + k, ldb,
                                         packed);
  }
}

}  // namespace

template <class T>
bool gemm_in_one_block(const MatrixProduct<T>& x) {
  if (!PackedFactors<T>::hold(x.m, x.n, x.k) || is_zero(x.alpha)) return false;
  PackedFactors<T> packed;
  packed.pack_a(x.opa, x.m, x.k, x.alpha, x.a, x.lda);
  // Alpha is already in A, so B is packed with 1.
  packed.pack_b(x.opb, x.k, x.n, T{1}, x.b, x.ldb);
  packed.multiply_into(x.m, x.n, x.k, x.beta, x.c, x.ldc);
  return true;
}

template <class T>
bool gemmt_in_one_block(Uplo uplo, bool hermitian, const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, given_beta, c, ldc] = x;
  if (!PackedFactors<T>::hold(n, n, k) || is_zero(alpha)) return false;
  const bool upper = uplo == Uplo::upper;
  T beta = given_beta;
  PackedFactors<T> packed;
  packed.pack_a(opa, n, k, alpha, a, lda);
  packed.pack_b(opb, k, n, T{1}, b, ldb);
  // multiply_into_triangle() takes only 0 or 1 for a Hermitian C. A beta of 0.5 therefore halves
  // the triangle here, and the product is then added with beta 1.
  if (hermitian && !is_zero(beta) && !is_one(beta)) {
    scale_triangle(upper, hermitian, n, n, 0, beta, c, ldc);
    beta = T{1};
  }
  multiply_into_triangle(upper, hermitian, n, n, k, packed.a, packed.b, beta, core::is_strict(), c,
                         ldc, 0);
  return true;
}

template <class T, bool hermitian>
bool symm_in_one_block(const SymmetricProduct<T>& x) {
  const auto [side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  // A is square, of the order of the side it stands on. Alpha goes into the first factor: A on the
  // left, B on the right.
  const int64_t k = side == Side::left ? m : n, d = 0;
  if (!PackedFactors<T>::hold(m, n, k) || is_zero(alpha)) return false;
  PackedFactors<T> packed;
  const GemmMatDesc source = describe(a, k, k, lda, Op::none, triangle_flag(uplo));
  const T one{1};
  if (side == Side::left) {
    GemmMatDesc panel{.base = packed.a};
    pack_symmetric<T, Side::left, hermitian>(&source, &panel, &alpha, &d);
    packed.pack_b(Op::none, k, n, one, b, ldb);
  } else {
    GemmMatDesc panel{.base = packed.b};
    packed.pack_a(Op::none, m, k, alpha, b, ldb);
    pack_symmetric<T, Side::right, hermitian>(&source, &panel, &one, &d);
  }
  packed.multiply_into(m, n, k, beta, c, ldc);
  return true;
}

template <class T, bool solve>
bool triangular_in_one_block(const TriangularCall<T>& x) {
  const auto [side, op, diag, m, n, alpha, triangle, b, ldb] = x;
  const auto [a, k, lda, uplo] = triangle;
  // A solve is not cut, so its whole triangle must fit; a multiplication needs room for one block
  // only. Since multiply_in_blocks() works from the left, k may exceed block on that side alone.
  const int64_t block = solve ? k : diagonal_block<T>(side, n, least_depth);
  if (k > least_depth || !PackedFactors<T>::hold(m, n, std::min(k, block)) || is_zero(alpha))
    return false;
  // Has to precede the scaling of B, because returning false promises an untouched B. A unit
  // diagonal is not read.
  if (solve && diag == Diag::non_unit)
    for (int64_t i = 0; i < k; ++i)
      if (has_poor_reciprocal(a[i * (lda + 1)])) return false;
  // Packing rounds real products as scaling does, and complex ones otherwise.
  const bool packs_alpha = !solve && !Complex<T> && k <= block;
  if (!is_one(alpha) && !packs_alpha) scale(m, n, alpha, b, ldb);
  const GemmMatDesc factors = describe(a, k, k, lda, op, triangle_flag(uplo) | diagonal_flag(diag));
  PackedFactors<T> packed;
  if (k > block) return multiply_in_blocks(factors, block, n, b, ldb, packed), true;
  const T factor = packs_alpha ? alpha : T{1};
  side == Side::left ? apply_triangle<T, solve, Side::left>(factors, m, n, factor, b, ldb, packed)
                     : apply_triangle<T, solve, Side::right>(factors, m, n, factor, b, ldb, packed);
  return true;
}

#define PRODUCTS(p, T)                                                       \
  template bool gemm_in_one_block(const MatrixProduct<T>&);                  \
  template bool gemmt_in_one_block(Uplo, bool, const MatrixProduct<T>&);     \
  template bool symm_in_one_block<T, false>(const SymmetricProduct<T>&);     \
  template bool triangular_in_one_block<T, false>(const TriangularCall<T>&); \
  template bool triangular_in_one_block<T, true>(const TriangularCall<T>&);
// Kept apart because the Hermitian form is instantiated for complex elements only.
#define HERMITIAN(p, T) template bool symm_in_one_block<T, true>(const SymmetricProduct<T>&);
QEL_FOR_SDCZ(PRODUCTS)
QEL_FOR_CZ(HERMITIAN)

}  // namespace qel
