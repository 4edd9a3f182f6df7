#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/one_block.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/triangles/trmm_small.hpp"
#include "blas/level3/triangles/trsm_recursive.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

template <class T>
void run_blocked(Operation operation, Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n,
                 T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {
  const int64_t order = side == Side::left ? m : n;
  BlockedCall<T>{{.alpha = alpha,
                  .beta = T{1},
                  .side = code(side),
                  .uplo = code(uplo),
                  .diag = code(diag),
                  .transa = code(op),
                  .transb = no_operand,
                  .op = operation},
                 describe(a, order, order, lda, op, triangle_flag(uplo) | diagonal_flag(diag)),
                 describe(b, m, n, ldb),
                 {}}
      .run();
}

// Orders of triangles for which the recursive solve is faster.
template <class T>
bool solves_recursively(Side side, int64_t order) {
  struct Rule {
    int64_t below, multiple, most;
    bool right;  // whether multiples count on the right side too
  };
  constexpr Rule rule = std::same_as<T, float>          ? Rule{25, 8, 128, true}
                        : std::same_as<T, double>       ? Rule{13, 4, 88, true}
                        : std::same_as<T, ComplexFloat> ? Rule{15, 4, 128, false}
                                                        : Rule{15, 2, 80, false};
  return order < rule.below ||
         (order % rule.multiple == 0 && order <= rule.most && (rule.right || side == Side::left));
}

}  // namespace

template <class T>
void trmm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
          int64_t lda, T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if constexpr (!Complex<T>)
    if ((side == Side::left ? m : n) < 11)
      return trmm_small(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
  if (triangular_in_one_block<T, false>(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb)) return;
  run_blocked(Operation::trmm, side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
}

template <class T>
void trsm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
          int64_t lda, T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (solves_recursively<T>(side, side == Side::left ? m : n) && !core::is_strict())
    return trsm_recursive(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
  if (triangular_in_one_block<T, true>(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb)) return;
  run_blocked(Operation::trsm, side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
}

#define TRIANGULAR(p, T)                                                                         \
  template void trmm(Side, Uplo, Op, Diag, int64_t, int64_t, T, const T*, int64_t, T*, int64_t); \
  template void trsm(Side, Uplo, Op, Diag, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);
QEL_FOR_SDCZ(TRIANGULAR)

}  // namespace qel

#define TRIANGULAR_EXPORT(name, routine, T)                                                      \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* side, const char* uplo, const char* transa,  \
                                        const char* diag, const int64_t* m, const int64_t* n,    \
                                        const T* alpha, const T* a, const int64_t* lda, T* b,    \
                                        const int64_t* ldb) {                                    \
    using namespace qel;                                                                         \
    if (*m > 0 && *n > 0)                                                                        \
      routine(decode_side(*side), decode_uplo(*uplo), decode_op(*transa, Op::transpose),         \
              same_letter(*diag, 'U') ? Diag::unit : Diag::non_unit, *m, *n, *alpha, a, *lda, b, \
              *ldb);                                                                             \
  }
#define TRIANGULAR_EXPORTS(p, T) \
  TRIANGULAR_EXPORT(p##trmm, trmm, T) TRIANGULAR_EXPORT(p##trsm, trsm, T)
QEL_FOR_SDCZ(TRIANGULAR_EXPORTS)
