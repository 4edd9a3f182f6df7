#pragma once

#include "blas/level3/records.hpp"

namespace qel {

// The records of one call on the blocked road.
template <class T>
struct BlockedCall {
  GemmOpDesc<T> op;
  GemmMatDesc a, b, c;
  kernel_info<T> info;

  BlockedCall(const GemmOpDesc<T>& op, const GemmMatDesc& a, const GemmMatDesc& b,
              const GemmMatDesc& c)
      : op(op), a(a), b(b), c(c) {
    default_blocking<T>(&info.blocking);
    initialize_kernel_info(&this->op, &this->a, &this->b, &this->c, &info.blocking, &info);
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

}  // namespace qel
