// TRMM and TRSM. An export makes the record of its call. Small triangles go to
// triangles/trmm_small.cpp and trsm_recursive.cpp or into one packed block (blocked/one_block.cpp),
// the others to triangles/triangular_driver.cpp.

#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/one_block.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/triangles/trmm_small.hpp"
#include "blas/level3/triangles/trsm_recursive.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

// Turns the call into the general record of the blocked code, which holds the operands as
// descriptions and the options as codes. Used when no path for smaller triangles has taken the
// call.
template <class T>
void run_blocked(Operation operation, const TriangularCall<T>& x) {
  const auto& [a, order, lda, uplo] = x.a;
  // The triangle is described as a full square of its order; its flags tell which half counts and
  // whether the diagonal is unit. Beta is one and the second operand has no operation, since B is
  // both input and result.
  BlockedCall<T> call{
      {.alpha = x.alpha,
       .beta = T{1},
       .side = code(x.side),
       .uplo = code(uplo),
       .diag = code(x.diag),
       .transa = code(x.op),
       .transb = no_operand,
       .op = operation},
      describe(a, order, order, lda, x.op, triangle_flag(uplo) | diagonal_flag(x.diag)),
      describe(x.b, x.m, x.n, x.ldb),
      {}};
  // Has to come before run, which works with the routines chosen here.
  call.choose_routines();
  call.run();
}

// Orders of triangles for which the recursive solve is faster.
template <class T>
bool solves_recursively(Side side, int64_t order) {
  // An order qualifies if it lies under `below`, or if it is a multiple of `multiple` no larger
  // than `most`.
  struct Rule {
    int64_t below, multiple, most;
    bool right;  // whether multiples count on the right side too
  };
  constexpr Rule rule = std::same_as<T, float>          ? Rule{25, 8, 128, true}
                        : std::same_as<T, double>       ? Rule{13, 4, 88, true}
                        : std::same_as<T, ComplexFloat> ? Rule{15, 4, 128, false}
                                                        : Rule{15, 2, 80, false};
  // For double, orders 1 to 12 pass, then 16, 20 and so on up to 88; 18 and 92 do not. For
  // ComplexDouble, 16 passes on the left side only.
  return order < rule.below ||
         (order % rule.multiple == 0 && order <= rule.most && (rule.right || side == Side::left));
}

}  // namespace

template <class T>
void trmm(const TriangularCall<T>& x) {
  if (x.m < 1 || x.n < 1) return;
  // Complex triangles skip this test at compile time, as trmm_small is for real ones.
  if constexpr (!Complex<T>)
    if (x.a.n <= largest_small_triangle) return trmm_small(x);
  // A false result means that the call is still to be done, so exactly one of the two does the
  // work.
  if (!triangular_in_one_block<T, false>(x)) run_blocked(Operation::trmm, x);
}

template <class T>
void trsm(const TriangularCall<T>& x) {
  if (x.m < 1 || x.n < 1) return;
  // In strict mode even a qualifying order goes on to the packed paths below.
  if (solves_recursively<T>(x.side, x.a.n) && !core::is_strict()) return trsm_recursive(x);
  if (!triangular_in_one_block<T, true>(x)) run_blocked(Operation::trsm, x);
}

#define TRIANGULAR(p, T)                        \
  template void trmm(const TriangularCall<T>&); \
  template void trsm(const TriangularCall<T>&);
QEL_FOR_SDCZ(TRIANGULAR)

}  // namespace qel

// Arguments come by pointer. An empty B returns before the others are read. The triangle's order
// is m on the left and n on the right, and any `diag` other than U means a stored diagonal.
#define TRIANGULAR_EXPORT(name, routine, T)                                                        \
  QEL_EXPORT void qel_blas_avx2_x##name(const char* side, const char* uplo, const char* transa,    \
                                        const char* diag, const int64_t* m, const int64_t* n,      \
                                        const T* alpha, const T* a, const int64_t* lda, T* b,      \
                                        const int64_t* ldb) {                                      \
    using namespace qel;                                                                           \
    if (*m < 1 || *n < 1) return;                                                                  \
    const Side on = decode_side(*side);                                                            \
    const FullTriangle<const T> triangle{a, on == Side::left ? *m : *n, *lda, decode_uplo(*uplo)}; \
    routine<T>({on, decode_op(*transa, Op::transpose),                                             \
                same_letter(*diag, 'U') ? Diag::unit : Diag::non_unit, *m, *n, *alpha, triangle,   \
                b, *ldb});                                                                         \
  }
#define TRIANGULAR_EXPORTS(p, T) \
  TRIANGULAR_EXPORT(p##trmm, trmm, T) TRIANGULAR_EXPORT(p##trsm, trsm, T)
QEL_FOR_SDCZ(TRIANGULAR_EXPORTS)
