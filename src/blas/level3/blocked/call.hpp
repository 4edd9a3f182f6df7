#pragma once

#include "kernel_api/gemm_records.hpp"

namespace qel {

// The records of one call on the blocked road, made in place: copies show in small products.
template <class T>
struct BlockedCall {
  GemmOpDesc<T> op;
  GemmMatDesc a, b, c;
  kernel_info<T> info = choose_routines();

  kernel_info<T> choose_routines() const {
    kernel_info<T> result;
    default_blocking<T>(&result.blocking);
    initialize_kernel_info(&op, &a, &b, &c, &result.blocking, &result);
    return result;
  }

  void run() { info.driver(&op, &a, &b, &c, nullptr, &info); }

  // C := alpha * A * B + beta * C on one triangle, or false without memory. C is then scaled as far
  // as op.beta does not say.
  bool update_triangle(const GemmMatDesc& left, const GemmMatDesc& right) {
    const int64_t diagonal = 0;
    return !info.triangle_driver(&op, &left, &right, &c, &diagonal, nullptr, &info);
  }
  void run_unpacked() { info.fallback(&op, &a, &b, &c); }
};

constexpr int32_t code(Op op) { return op == Op::none ? 0 : op == Op::transpose ? 1 : 2; }
constexpr Op op_of(int32_t code) {
  return code == 0 ? Op::none : code == 1 ? Op::transpose : Op::conjugate_transpose;
}
constexpr int32_t code(Side side) { return side == Side::right; }
constexpr int32_t code(Uplo uplo) { return uplo == Uplo::lower; }
constexpr int32_t code(Diag diag) { return diag == Diag::non_unit; }
inline constexpr int32_t no_side = 2, no_uplo = 2, no_diag = 2, no_operand = 3;

constexpr uint32_t triangle_flag(Uplo uplo) {
  return uplo == Uplo::upper ? GemmMatDesc::upper_triangle : GemmMatDesc::lower_triangle;
}
constexpr uint32_t diagonal_flag(Diag diag) {
  return diag == Diag::unit ? GemmMatDesc::unit_diagonal : GemmMatDesc::non_unit_diagonal;
}

// A call for C := alpha * op(A) * op(B) + beta * C, of which `triangle` names the part.
template <class T>
BlockedCall<T> blocked_product(Operation operation, int32_t uplo, uint32_t triangle, Op opa, Op opb,
                               int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                               const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  return {{.alpha = alpha,
           .beta = beta,
           .side = no_side,
           .uplo = uplo,
           .diag = no_diag,
           .transa = code(opa),
           .transb = code(opb),
           .op = operation},
          describe(a, m, k, lda, opa),
          describe(b, k, n, ldb, opb),
          describe(c, m, n, ldc, Op::none, triangle)};
}

}  // namespace qel
