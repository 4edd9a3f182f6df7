#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/one_block.hpp"
#include "blas/level3/gemm.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/level3/operations.hpp"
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

constexpr int64_t most_in_work_block = 128, work_ld = 192;
constexpr int64_t most_at_hand = 32;  // orders at which an allocation shows

// C := alpha * W + alpha * W^T + beta * C on one triangle, or with conj(alpha) * W^H. A zero beta
// does not read C.
template <class T, bool hermitian>
void add_with_transpose(Uplo uplo, int64_t n, T alpha, const T* w, int64_t ldw,
                        ScalarOf<T, hermitian> beta, T* c, int64_t ldc) {
  const bool upper = uplo == Uplo::upper, clear = is_zero(beta);
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
      const T here = w[i + j * ldw], there = w[j + i * ldw];
      if constexpr (hermitian) {
        const T sum = mul(alpha, here) + conj(mul(alpha, there));
        c[i] = clear ? sum : T{fma(beta, c[i].re, sum.re), fma(beta, c[i].im, sum.im)};
      } else if constexpr (Complex<T>) {
        const T sum = mul(alpha, here + there);
        c[i] = clear ? sum : sum + mul(beta, c[i]);
      } else {
        const T sum = alpha * (there + here);
        c[i] = clear ? sum : fma(beta, c[i], sum);
      }
    }
    if constexpr (hermitian) c[j].im = 0;
  }
}

template <bool hermitian>
constexpr Op mirror = hermitian ? Op::conjugate_transpose : Op::transpose;

}  // namespace

template <class T, bool hermitian>
void symm(Side side, Uplo uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
          int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  if (std::max(m, n) <= most_unpacked<T> && !core::is_strict())
    return symm_unpacked<T, hermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  if (symm_in_one_block<T, hermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc))
    return;
  const int64_t order = side == Side::left ? m : n;
  BlockedCall<T>{{.alpha = alpha,
                  .beta = beta,
                  .side = code(side),
                  .uplo = code(uplo),
                  .diag = no_diag,
                  .transa = no_operand,
                  .transb = no_operand,
                  .op = hermitian ? Operation::hemm : Operation::symm},
                 describe(a, order, order, lda, Op::none, triangle_flag(uplo)),
                 describe(b, m, n, ldb),
                 describe(c, m, n, ldc)}
      .run();
}

template <class T, bool hermitian>
void syrk(Uplo uplo, bool transposed, int64_t n, int64_t k, ScalarOf<T, hermitian> alpha,
          const T* a, int64_t lda, ScalarOf<T, hermitian> beta, T* c, int64_t ldc) {
  if (n < 1 || (is_one(beta) && (k < 1 || is_zero(alpha)))) return;
  const Op left = transposed ? mirror<hermitian> : Op::none;
  const Op right = transposed ? Op::none : mirror<hermitian>;
  if (gemmt_in_one_block(uplo, hermitian, left, right, n, k, T{alpha}, a, lda, a, lda, T{beta}, c,
                         ldc))
    return;
  auto call = blocked_product(hermitian ? Operation::herk : Operation::syrk, code(uplo),
                              triangle_flag(uplo), left, right, n, n, k, T{alpha}, a, lda, a, lda,
                              T{beta}, c, ldc);
  if (!call.update_triangle(call.a, call.b)) call.run_unpacked();
}

template <class T, bool hermitian>
void syr2k(Uplo uplo, bool transposed, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
           const T* b, int64_t ldb, ScalarOf<T, hermitian> beta, T* c, int64_t ldc) {
  if (n < 1 || (is_one(beta) && (k < 1 || is_zero(alpha)))) return;
  const Op left = transposed ? mirror<hermitian> : Op::none;
  const Op right = transposed ? Op::none : mirror<hermitian>;
  const auto through = [&](T* w, int64_t ldw) {
    gemm(left, right, n, n, k, T{1}, a, lda, b, ldb, T{}, w, ldw);
    add_with_transpose<T, hermitian>(uplo, n, alpha, w, ldw, beta, c, ldc);
  };
  if (n <= most_in_work_block && k > 0 && !is_zero(alpha)) {
    if (n <= most_at_hand) {
      alignas(64) T w[most_at_hand * most_at_hand];
      return through(w, most_at_hand);
    }
    void* const block = core::qel_serv_allocate(most_in_work_block * work_ld * sizeof(T), 4096);
    if (T* const w = static_cast<T*>(block)) {
      through(w, work_ld);
      return core::qel_serv_deallocate(block);
    }
  }
  auto call = blocked_product(hermitian ? Operation::her2k : Operation::syr2k, code(uplo),
                              triangle_flag(uplo), left, right, n, n, k, alpha, a, lda, b, ldb,
                              T{beta}, c, ldc);
  if (!call.update_triangle(call.a, call.b)) return call.run_unpacked();
  call.op.beta = T{1};
  if (hermitian) call.op.alpha = conj(alpha);
  if (call.update_triangle(describe(b, n, k, ldb, left), describe(a, k, n, lda, right))) return;
  core::qel_serv_check_ptr_and_warn(nullptr, hermitian ? "her2k" : "syr2k");
  call.op.op = hermitian ? Operation::her2k_ba : Operation::syr2k_ba;
  call.run_unpacked();
}

#define SYMMETRIC(T, hermitian)                                                                    \
  template void symm<T, hermitian>(Side, Uplo, int64_t, int64_t, T, const T*, int64_t, const T*,   \
                                   int64_t, T, T*, int64_t);                                       \
  template void syrk<T, hermitian>(Uplo, bool, int64_t, int64_t, ScalarOf<T, hermitian>, const T*, \
                                   int64_t, ScalarOf<T, hermitian>, T*, int64_t);                  \
  template void syr2k<T, hermitian>(Uplo, bool, int64_t, int64_t, T, const T*, int64_t, const T*,  \
                                    int64_t, ScalarOf<T, hermitian>, T*, int64_t);
#define SYMMETRIC_PRECISION(p, T) SYMMETRIC(T, false)
#define HERMITIAN_PRECISION(p, T) SYMMETRIC(T, true)
QEL_FOR_SDCZ(SYMMETRIC_PRECISION)
QEL_FOR_CZ(HERMITIAN_PRECISION)

}  // namespace qel

#define SYMM(name, T, hermitian)                                                                   \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* side, const char* uplo, const int64_t* m,      \
                                        const int64_t* n, const T* alpha, const T* a,              \
                                        const int64_t* lda, const T* b, const int64_t* ldb,        \
                                        const T* beta, T* c, const int64_t* ldc) {                 \
    if (*m > 0 && *n > 0)                                                                          \
      qel::symm<T, hermitian>(qel::decode_side(*side), qel::decode_uplo(*uplo), *m, *n, *alpha, a, \
                              *lda, b, *ldb, *beta, c, *ldc);                                      \
  }
#define SYRK(name, T, Scalar, hermitian)                                                       \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* uplo, const char* trans, const int64_t* n, \
                                        const int64_t* k, const Scalar* alpha, const T* a,     \
                                        const int64_t* lda, const Scalar* beta, T* c,          \
                                        const int64_t* ldc) {                                  \
    if (*n > 0)                                                                                \
      qel::syrk<T, hermitian>(qel::decode_uplo(*uplo), !qel::same_letter(*trans, 'N'), *n, *k, \
                              *alpha, a, *lda, *beta, c, *ldc);                                \
  }
#define SYR2K(name, T, Scalar, hermitian)                                                       \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* uplo, const char* trans, const int64_t* n,  \
                                        const int64_t* k, const T* alpha, const T* a,           \
                                        const int64_t* lda, const T* b, const int64_t* ldb,     \
                                        const Scalar* beta, T* c, const int64_t* ldc) {         \
    if (*n > 0)                                                                                 \
      qel::syr2k<T, hermitian>(qel::decode_uplo(*uplo), !qel::same_letter(*trans, 'N'), *n, *k, \
                               *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                       \
  }
#define SYMMETRIC_EXPORTS(p, T) \
  SYMM(p##symm, T, false) SYRK(p##syrk, T, T, false) SYR2K(p##syr2k, T, T, false)
#define HERMITIAN_EXPORTS(p, T) \
  SYMM(p##hemm, T, true)        \
  SYRK(p##herk, T, qel::Real<T>, true) SYR2K(p##her2k, T, qel::Real<T>, true)
QEL_FOR_SDCZ(SYMMETRIC_EXPORTS)
QEL_FOR_CZ(HERMITIAN_EXPORTS)
