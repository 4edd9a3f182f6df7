// Additions. C may be an operand: where that operand lies as C does, every element is read before
// it is written; else the sum is formed elsewhere.

#include "core_api/memory.hpp"
#include "core_api/trans.hpp"
#include "kernel_api/trans.hpp"
#include "trans/add.hpp"
#include "trans/in_place.hpp"

using namespace qel;
using namespace qel::trans;

namespace {

// Any ordering but 'C' is read as 'R' here.
Lines result_lines(char ordering, size_t rows, size_t cols) {
  return *lines_of(same_letter(ordering, 'C') ? 'C' : 'R', rows, cols);
}

// Which product is rounded before the fused addition is part of a real result.
template <class T>
void add_in_order(Lines shape, Term<T> a, Term<T> b, T* c, size_t ldc) {
  const bool swapped = is_transposed(a.op) &&
                       (!is_transposed(b.op) || (a.op == Op::transpose && b.op == Op::transpose));
  swapped ? add(shape, b, a, c, ldc) : add(shape, a, b, c, ldc);
}

// Whether x is C but its elements are needed elsewhere than they lie.
template <class T>
bool is_displaced(const Term<T>& term, const T* c, size_t ldc) {
  return term.x == c && (is_transposed(term.op) || term.ld != ldc);
}

// `a` is C, displaced or not. Without memory for the sum, op(A) is brought into place first; that
// needs B to be another matrix, or the same operand again.
template <class T>
void add_displaced(const char* routine, Lines shape, Term<T> a, Term<T> b, T* c, size_t ldc) {
  const auto [m, n] = shape;
  T* const sum = static_cast<T*>(core::qel_serv_malloc(m * n * sizeof(T), 64));
  if (sum) {
    add_in_order(shape, a, b, sum, n);
    copy_lines(shape, Keep{}, Operand<const T>{sum, n, 1}, Operand<T>{c, ldc, 1});
    core::qel_serv_free(sum);
    return;
  }
  const bool twice = b.x == c;
  if (twice && (a.op != b.op || a.ld != b.ld)) {
    core::qel_serv_check_ptr_and_warn(sum, routine);
    return;
  }
  const Lines source = is_transposed(a.op) ? Lines{n, m} : shape;
  const char letter = a.op == Op::none        ? 'N'
                      : a.op == Op::conjugate ? 'R'
                      : a.op == Op::transpose ? 'T'
                                              : 'C';
  copy_in_place('R', letter, source.count, source.length, T{1}, c, a.ld, ldc);
  a = {Op::none, a.factor, c, ldc};
  add(shape, a, twice ? Term<T>{Op::none, b.factor, c, ldc} : b, c, ldc);
}

}  // namespace

// The remaining term alone, in place when it is C; copies take the shape of their source.
#define COPY_TERM(p, trans, factor, x, ldx)                                                       \
  {                                                                                               \
    const bool exchanged = same_letter(trans, 'T') || same_letter(trans, 'C');                    \
    const size_t m = exchanged ? cols : rows, n = exchanged ? rows : cols;                        \
    return x == c                                                                                 \
               ? qel_trans_avx2_qel_##p##imatcopy(ordering, trans, m, n, factor, c, ldx, ldc)     \
               : qel_trans_avx2_qel_##p##omatcopy(ordering, trans, m, n, factor, x, ldx, c, ldc); \
  }

#define ADD(p, T)                                                                                \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatadd_seq(QEL_OMATADD(T)) {                          \
    const auto opa = op_of(transa), opb = op_of(transb);                                         \
    if (rows == 0 || cols == 0 || !opa || !opb) return;                                          \
    add_in_order<T>(result_lines(ordering, rows, cols), {*opa, alpha, a, lda},                   \
                    {*opb, beta, b, ldb}, c, ldc);                                               \
  }                                                                                              \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatadd(QEL_OMATADD(T)) {                              \
    if (rows == 0 || cols == 0) return;                                                          \
    if (c == b && c != a) /* C's own term comes first */                                         \
      return qel_trans_avx2_qel_##p##omatadd(ordering, transb, transa, rows, cols, beta, b, ldb, \
                                             alpha, a, lda, c, ldc);                             \
    if (is_zero(alpha)) COPY_TERM(p, transb, beta, b, ldb)                                       \
    if (is_zero(beta)) COPY_TERM(p, transa, alpha, a, lda)                                       \
    const auto opa = op_of(transa), opb = op_of(transb);                                         \
    if (!opa || !opb) return;                                                                    \
    const Term<T> first{*opa, alpha, a, lda}, second{*opb, beta, b, ldb};                        \
    if (is_displaced(first, c, ldc) || is_displaced(second, c, ldc))                             \
      add_displaced("qel_" #p "omatadd", result_lines(ordering, rows, cols), first, second, c,   \
                    ldc);                                                                        \
    else if (is_shared(rows, cols, 131072 / sizeof(T)))                                          \
      core::qel_trans_qel_##p##omatadd_par(ordering, transa, transb, rows, cols, alpha, a, lda,  \
                                           beta, b, ldb, c, ldc);                                \
    else                                                                                         \
      qel_trans_avx2_qel_##p##omatadd_seq(ordering, transa, transb, rows, cols, alpha, a, lda,   \
                                          beta, b, ldb, c, ldc);                                 \
  }
QEL_FOR_SDCZ(ADD)
