#pragma once

#include "blas/level3/operations.hpp"
#include "kernel_api/gemm_records.hpp"

namespace qel {

// The records of one call on the blocked road, made in place: copies show in small products.
template <class T>
struct BlockedCall {
  GemmOpDesc<T> op;
  GemmMatDesc a, b, c;
  kernel_info<T> info = {};

  void choose_routines() {
    default_blocking<T>(&info.blocking);
    initialize_kernel_info(&op, &a, &b, &c, &info.blocking, &info);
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

// `triangle` names the part of C that counts.
template <class T>
BlockedCall<T> blocked_product(Operation operation, int32_t uplo, uint32_t triangle,
                               const MatrixProduct<T>& x) {
  BlockedCall<T> call{{.alpha = x.alpha,
                       .beta = x.beta,
                       .side = no_side,
                       .uplo = uplo,
                       .diag = no_diag,
                       .transa = code(x.opa),
                       .transb = code(x.opb),
                       .op = operation},
                      describe(x.a, x.m, x.k, x.lda, x.opa),
                      describe(x.b, x.k, x.n, x.ldb, x.opb),
                      describe(x.c, x.m, x.n, x.ldc, Op::none, triangle)};
  call.choose_routines();
  return call;
}

// What the records of a TRMM or TRSM stand for.
template <class T>
TriangularCall<T> triangular_call(const GemmOpDesc<T>& op, const GemmMatDesc& a,
                                  const GemmMatDesc& b) {
  return {.side = op.side ? Side::right : Side::left,
          .op = op_of(op.transa),
          .diag = op.diag ? Diag::non_unit : Diag::unit,
          .m = b.rows,
          .n = b.cols,
          .alpha = op.alpha,
          .a = {static_cast<const T*>(a.base), op.side ? b.cols : b.rows, a.ld,
                op.uplo ? Uplo::lower : Uplo::upper},
          .b = static_cast<T*>(b.base),
          .ldb = b.ld};
}

}  // namespace qel
