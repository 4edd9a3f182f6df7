/*
 * Carries out a whole level-3 operation without packing by rewriting the operand records as the
 * arguments of the unpacked routines. UnpackedCall borrows the records for the length of one call,
 * and its run() picks the routine by the operation code. Hermitian codes are looked at first and
 * for complex elements alone; the second switch takes the others, and what it does not name runs
 * as GEMM. The result is written through the records into C, or into the operands themselves for
 * TRMM and TRSM.
 */
#include "blas/level3/blocked/fallback.hpp"

#include "blas/level3/blocked/call.hpp"
#include "blas/level3/unpacked/unpacked.hpp"

namespace qel {
namespace {

// One call on the operands as they are; TRMM and TRSM have no C.
template <class T>
struct UnpackedCall {
  const GemmOpDesc<T>& op;
  const GemmMatDesc &a, &b;
  // Read by product(), symm() and across_hermitian() without a null test, so the trmm and trsm
  // cases must stay clear of these helpers.
  const GemmMatDesc* c;

  Side side() const { return op.side == 0 ? Side::left : Side::right; }
  Uplo uplo() const { return op.uplo == 0 ? Uplo::upper : Uplo::lower; }
  Op opa() const { return op_of(op.transa); }
  Op opb() const { return op_of(op.transb); }
  static T* data(const GemmMatDesc& x) { return static_cast<T*>(x.base); }

  // The depth is a.cols even for a transposed A: the records hold the sizes of op(A), not those of
  // the stored matrix. It stays a.cols when x is b, so both operands must share their depth.
  MatrixProduct<T> product(Op op1, Op op2, const GemmMatDesc& x, const GemmMatDesc& y) const {
    return {op1,  op2,     c->rows, c->cols, a.cols,   op.alpha, data(x),
            x.ld, data(y), y.ld,    op.beta, data(*c), c->ld};
  }
  MatrixProduct<T> product() const { return product(opa(), opb(), a, b); }

  // X times the transpose of Y; for a transposed A the transpose of X times Y.
  void across(Op transpose, const GemmMatDesc& x, const GemmMatDesc& y) const {
    gemmt_unpacked(uplo(), opa() == Op::none ? product(Op::none, transpose, x, y)
                                             : product(transpose, Op::none, x, y));
  }
  template <bool hermitian>
  void symm() const {
    symm_unpacked<T, hermitian>({side(), uplo(), c->rows, c->cols, op.alpha, data(a), a.ld, data(b),
                                 b.ld, op.beta, data(*c), c->ld});
  }
  void across_hermitian(const GemmMatDesc& x, const GemmMatDesc& y) const {
    across(Op::conjugate_transpose, x, y);
    // X times the conjugate transpose of Y need not have a real diagonal, so the imaginary parts
    // are cleared afterwards. With ld = 5 the elements visited are 0, 6, 12 and so on.
    for (int64_t i = 0; i < c->rows; ++i) data(*c)[i * (c->ld + 1)].im = 0;
  }

  void run() const {
    // The Hermitian cases touch .im and must not be compiled for real elements. There such a code
    // reaches the default below and runs as GEMM.
    if constexpr (Complex<T>) switch (op.op) {
        case Operation::hemm:
          return symm<true>();
        case Operation::herk:
          return herk_unpacked(uplo(), product(opa(), opb(), a, a));
        case Operation::her2k:
          return rank2k_unpacked<T, true>(uplo(), product());
        case Operation::her2k_ab:
          return across_hermitian(a, b);
        case Operation::her2k_ba:
          return across_hermitian(b, a);
        default:
          break;
      }
    switch (op.op) {
      case Operation::symm:
        return symm<false>();
      case Operation::syrk:
        return across(Op::transpose, a, a);
      case Operation::syr2k:
        return rank2k_unpacked<T, false>(uplo(), product());
      case Operation::trmm:
        return trmm_unpacked(triangular_call(op, a, b));
      case Operation::trsm:
        return trsm_unpacked(triangular_call(op, a, b));
      case Operation::gemmt:
        return gemmt_unpacked(uplo(), product());
      case Operation::syr2k_ab:
        return across(Op::transpose, a, b);
      case Operation::syr2k_ba:
        return across(Op::transpose, b, a);
      default:
        return gemm_unpacked(product());
    }
  }
};

}  // namespace

template <class T>
int32_t fallback(const GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                 const GemmMatDesc* c) {
  UnpackedCall<T>{*op, *a, *b, c}.run();
  return 0;
}

#define FALLBACK(p, T)                                                                    \
  template int32_t fallback(const GemmOpDesc<T>*, const GemmMatDesc*, const GemmMatDesc*, \
                            const GemmMatDesc*);
QEL_FOR_SDCZ(FALLBACK)

}  // namespace qel
