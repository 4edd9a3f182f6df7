// SYMM, SYRK, SYR2K and their Hermitian forms. An export makes the record of its call. Small ones
// are computed where they lie (unpacked/symmetric.cpp) or in one packed block
// (blocked/one_block.cpp), the others by the drivers of blocked/driver.hpp.

#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/one_block.hpp"
#include "blas/level3/gemm.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "core_api/memory.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

// The largest sizes of a product that is not worth packing.
template <class T>
constexpr int64_t most_unpacked = std::same_as<T, float>           ? 10
                                  : std::same_as<T, ComplexDouble> ? 9
                                                                   : 7;

// Columns lie 192 elements apart in the allocated block, so an order of up to 128 fits. An order
// limit above that distance would make columns overlap.
constexpr int64_t most_in_work_block = 128, work_ld = 192;
// Up to this order the work block is a local array, for double precision complex elements 32 * 32
// * 16 = 16384 bytes of stack.
constexpr int64_t most_at_hand = 32;  // orders at which an allocation shows

// C := alpha * W + alpha * W^T + beta * C on one triangle, or with conj(alpha) * W^H. A zero beta
// does not read C.
template <class T, bool hermitian>
void add_with_transpose(Uplo uplo, int64_t n, T alpha, const T* w, int64_t ldw, T beta, T* c,
                        int64_t ldc) {
  const bool upper = uplo == Uplo::upper, clear = is_zero(beta);
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    // Column j covers rows 0 to j of an upper triangle and rows j to n - 1 of a lower one. The
    // other triangle of C is neither read nor written.
    for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
      const T here = w[i + j * ldw], there = w[j + i * ldw];
      if constexpr (hermitian) {
        // Conjugating the whole second product gives conj(alpha) times the element of W^H, so one
        // alpha serves both terms.
        const T sum = mul(alpha, here) + conj(mul(alpha, there));
        // Only the real part of beta counts here; the Hermitian exports take beta as a real
        // number.
        c[i] = clear ? sum : fma(T{beta.re, beta.re}, c[i], sum);
      } else if constexpr (Complex<T>) {
        const T sum = mul(alpha, here + there);
        c[i] = clear ? sum : sum + mul(beta, c[i]);
      } else {
        const T sum = alpha * (there + here);
        c[i] = clear ? sum : fma(beta, c[i], sum);
      }
    }
    // The two terms cancel in the imaginary part of the diagonal: 2 + 3i and 2 - 3i give 4. An
    // imaginary part that C held before would survive a nonzero beta, so it is cleared.
    if constexpr (hermitian) c[j].im = 0;
  }
}

// The product is made once, in a work block, and added with its mirror image. False without memory.
template <class T, bool hermitian>
bool syr2k_in_work_block(Uplo uplo, const MatrixProduct<T>& x) {
  // GEMM fills all of W with the plain product, because each element of the triangle also needs
  // its mirror image. Its beta is zero, so W may start uninitialized. The caller's alpha and beta
  // come in only when W is added to C.
  const auto through = [&](T* w, int64_t ldw) {
    MatrixProduct<T> product = x;
    product.alpha = T{1}, product.beta = T{}, product.c = w, product.ldc = ldw;
    gemm(product);
    add_with_transpose<T, hermitian>(uplo, x.n, x.alpha, w, ldw, x.beta, x.c, x.ldc);
  };
  if (x.n <= most_at_hand) {
    alignas(64) T w[most_at_hand * most_at_hand];
    through(w, most_at_hand);
    return true;
  }
  // The size does not depend on n, so x.n must not exceed most_in_work_block, which syr2k checks
  // before it calls.
  void* const block = core::qel_serv_allocate(most_in_work_block * work_ld * sizeof(T), 4096);
  // C is still untouched at this point, so the caller can start again on another path.
  if (!block) return false;
  through(static_cast<T*>(block), work_ld);
  core::qel_serv_deallocate(block);
  return true;
}

}  // namespace

// Tries the cheapest way first: unpacked if both sizes are small, then one packed block, then the
// blocked call. A 7 by 7 product of doubles may stay unpacked, a 7 by 8 one goes on. In strict
// mode the unpacked way is not taken at any size.
template <class T, bool hermitian>
void symm(const SymmetricProduct<T>& x) {
  if (x.m < 1 || x.n < 1) return;
  if (std::max(x.m, x.n) <= most_unpacked<T> && !core::is_strict())
    return symm_unpacked<T, hermitian>(x);
  if (symm_in_one_block<T, hermitian>(x)) return;
  // A is square and has the order of the side of B that it multiplies: m on the left, n on the
  // right.
  const int64_t order = x.side == Side::left ? x.m : x.n;
  BlockedCall<T> call{{.alpha = x.alpha,
                       .beta = x.beta,
                       .side = code(x.side),
                       .uplo = code(x.uplo),
                       .diag = no_diag,
                       .transa = no_operand,
                       .transb = no_operand,
                       .op = hermitian ? Operation::hemm : Operation::symm},
                      describe(x.a, order, order, x.lda, Op::none, triangle_flag(x.uplo)),
                      describe(x.b, x.m, x.n, x.ldb),
                      describe(x.c, x.m, x.n, x.ldc)};
  call.choose_routines();
  call.run();
}

template <class T, bool hermitian>
void syrk(Uplo uplo, const MatrixProduct<T>& x) {
  // With k = 0 or a zero alpha there is nothing to add, but C must still be scaled unless beta is
  // one. Only then is the call over at once.
  if (x.n < 1 || (is_one(x.beta) && (x.k < 1 || is_zero(x.alpha)))) return;
  if (gemmt_in_one_block(uplo, hermitian, x)) return;
  auto call = blocked_product(hermitian ? Operation::herk : Operation::syrk, code(uplo),
                              triangle_flag(uplo), x);
  // Both factors come from x, where the export has entered the same matrix twice. If the packed
  // update reports failure, the call is done unpacked.
  if (!call.update_triangle(call.a, call.b)) call.run_unpacked();
}

template <class T, bool hermitian>
void syr2k(Uplo uplo, const MatrixProduct<T>& x) {
  if (x.n < 1 || (is_one(x.beta) && (x.k < 1 || is_zero(x.alpha)))) return;
  // Without a product to add, the work block would gain nothing, so those calls go on to the
  // blocked path. So does a call whose block could not be allocated.
  if (x.n <= most_in_work_block && x.k > 0 && !is_zero(x.alpha) &&
      syr2k_in_work_block<T, hermitian>(uplo, x))
    return;
  auto call = blocked_product(hermitian ? Operation::her2k : Operation::syr2k, code(uplo),
                              triangle_flag(uplo), x);
  // The first of two updates adds op(A) * op(B) and applies beta. If it fails, the unpacked run
  // takes over the whole operation.
  if (!call.update_triangle(call.a, call.b)) return call.run_unpacked();
  // C has been multiplied by beta already; a second time would scale the first product too.
  call.op.beta = T{1};
  if (hermitian) call.op.alpha = conj(x.alpha);
  // The second update swaps the factors: B takes the place and the op of A, and A those of B.
  if (call.update_triangle(describe(x.b, x.n, x.k, x.ldb, x.opa),
                           describe(x.a, x.k, x.n, x.lda, x.opb)))
    return;
  core::qel_serv_check_ptr_and_warn(nullptr, hermitian ? "her2k" : "syr2k");
  // The first product is in C by now. The record therefore changes to the operation for the second
  // one alone, with the alpha and beta set above, before the unpacked run finishes the call.
  call.op.op = hermitian ? Operation::her2k_ba : Operation::syr2k_ba;
  call.run_unpacked();
}

// The templates are defined in this source, so other sources can link only to the combinations
// instantiated here. The Hermitian ones exist for complex types alone.
#define SYMMETRIC(T, hermitian)                                    \
  template void symm<T, hermitian>(const SymmetricProduct<T>&);    \
  template void syrk<T, hermitian>(Uplo, const MatrixProduct<T>&); \
  template void syr2k<T, hermitian>(Uplo, const MatrixProduct<T>&);
#define SYMMETRIC_PRECISION(p, T) SYMMETRIC(T, false)
#define HERMITIAN_PRECISION(p, T) SYMMETRIC(T, true)
QEL_FOR_SDCZ(SYMMETRIC_PRECISION)
QEL_FOR_CZ(HERMITIAN_PRECISION)

}  // namespace qel

// The sizes are tested before the other arguments are read, so an empty product touches neither
// scalars nor matrices.
#define SYMM(name, T, hermitian)                                                                 \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* side, const char* uplo, const int64_t* m,    \
                                        const int64_t* n, const T* alpha, const T* a,            \
                                        const int64_t* lda, const T* b, const int64_t* ldb,      \
                                        const T* beta, T* c, const int64_t* ldc) {               \
    if (*m > 0 && *n > 0)                                                                        \
      qel::symm<T, hermitian>({qel::decode_side(*side), qel::decode_uplo(*uplo), *m, *n, *alpha, \
                               a, *lda, b, *ldb, *beta, c, *ldc});                               \
  }
// Any letter but N counts as transposed. A goes in as both factors, and n as both sizes of C.
// Scalar is the real type for HERK, whose alpha and beta are widened to T so that one record fits
// both forms.
#define SYRK(name, T, Scalar, hermitian)                                                           \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* uplo, const char* trans, const int64_t* n,     \
                                        const int64_t* k, const Scalar* alpha, const T* a,         \
                                        const int64_t* lda, const Scalar* beta, T* c,              \
                                        const int64_t* ldc) {                                      \
    using namespace qel;                                                                           \
    const bool transposed = !same_letter(*trans, 'N');                                             \
    if (*n > 0)                                                                                    \
      syrk<T, hermitian>(decode_uplo(*uplo),                                                       \
                         {left_op<hermitian>(transposed), right_op<hermitian>(transposed), *n, *n, \
                          *k, T{*alpha}, a, *lda, a, *lda, T{*beta}, c, *ldc});                    \
  }
// Unlike in SYRK, alpha has the full type T even in the Hermitian form; only beta is a Scalar.
#define SYR2K(name, T, Scalar, hermitian)                                                       \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* uplo, const char* trans, const int64_t* n,  \
                                        const int64_t* k, const T* alpha, const T* a,           \
                                        const int64_t* lda, const T* b, const int64_t* ldb,     \
                                        const Scalar* beta, T* c, const int64_t* ldc) {         \
    using namespace qel;                                                                        \
    const bool transposed = !same_letter(*trans, 'N');                                          \
    if (*n > 0)                                                                                 \
      syr2k<T, hermitian>(decode_uplo(*uplo),                                                   \
                          {left_op<hermitian>(transposed), right_op<hermitian>(transposed), *n, \
                           *n, *k, *alpha, a, *lda, b, *ldb, T{*beta}, c, *ldc});               \
  }
#define SYMMETRIC_EXPORTS(p, T) \
  SYMM(p##symm, T, false) SYRK(p##syrk, T, T, false) SYR2K(p##syr2k, T, T, false)
// Real needs its namespace here, because it appears in parameter lists, outside the bodies that
// open qel.
#define HERMITIAN_EXPORTS(p, T) \
  SYMM(p##hemm, T, true)        \
  SYRK(p##herk, T, qel::Real<T>, true) SYR2K(p##her2k, T, qel::Real<T>, true)
QEL_FOR_SDCZ(SYMMETRIC_EXPORTS)
QEL_FOR_CZ(HERMITIAN_EXPORTS)
