// Additions. `add_terms` goes to the kernel (add.hpp), by way of the core library for large sums,
// which shares them among threads and comes back through the _seq forms. C may be an operand: where
// that operand lies as C does, every element is read before it is written; else the sum is formed
// elsewhere.

#include <utility>

#include "core_api/memory.hpp"
#include "core_api/trans.hpp"
#include "kernel_api/trans.hpp"
#include "trans/add.hpp"
#include "trans/in_place.hpp"

using namespace qel;
using namespace qel::trans;

namespace {

// What is added, and where to, as the caller says it.
template <class T>
struct Given {
  char trans;
  T factor;
  const T* x;
  size_t ld;

  Term<T> term(Op op) const { return {op, factor, x, ld}; }
};
template <class T>
struct Sum {
  char ordering;
  size_t rows, cols;
  T* c;
  size_t ldc;

  // Any ordering but 'C' is read as 'R' here.
  Lines shape() const { return *lines_of(same_letter(ordering, 'C') ? 'C' : 'R', rows, cols); }
};

// Names by type.
template <class T>
struct Routines;
#define ROUTINES(p, T)                                                           \
  template <>                                                                    \
  struct Routines<T> {                                                           \
    static constexpr char name[] = "qel_" #p "omatadd";                          \
    static constexpr auto copy = qel_trans_avx2_qel_##p##omatcopy;               \
    static constexpr auto copy_in_place = qel_trans_avx2_qel_##p##imatcopy;      \
    static constexpr auto add_on_threads = core::qel_trans_qel_##p##omatadd_par; \
  };
QEL_FOR_SDCZ(ROUTINES)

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
void add_displaced(Lines shape, Term<T> a, Term<T> b, T* c, size_t ldc) {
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
    core::qel_serv_check_ptr_and_warn(sum, Routines<T>::name);
    return;
  }
  const Lines source = is_transposed(a.op) ? Lines{n, m} : shape;
  copy_in_place(a.op, source, T{1}, c, a.ld, ldc);
  a = {Op::none, a.factor, c, ldc};
  add(shape, a, twice ? Term<T>{Op::none, b.factor, c, ldc} : b, c, ldc);
}

// The other factor is 0. Copies take the shape of their source.
template <class T>
void copy_term(Given<T> term, Sum<T> sum) {
  const auto [trans, factor, x, ld] = term;
  const bool exchanged = same_letter(trans, 'T') || same_letter(trans, 'C');
  const size_t m = exchanged ? sum.cols : sum.rows, n = exchanged ? sum.rows : sum.cols;
  if (x == sum.c)
    Routines<T>::copy_in_place(sum.ordering, trans, m, n, factor, sum.c, ld, sum.ldc);
  else
    Routines<T>::copy(sum.ordering, trans, m, n, factor, x, ld, sum.c, sum.ldc);
}

template <class T>
void add_terms(Given<T> a, Given<T> b, Sum<T> sum) {
  const auto [ordering, rows, cols, c, ldc] = sum;
  if (rows == 0 || cols == 0) return;
  if (c == b.x && c != a.x) std::swap(a, b);  // C's own term comes first
  if (is_zero(a.factor)) return copy_term(b, sum);
  if (is_zero(b.factor)) return copy_term(a, sum);
  const auto opa = op_of(a.trans), opb = op_of(b.trans);
  if (!opa || !opb) return;
  const Term<T> first = a.term(*opa), second = b.term(*opb);
  if (is_displaced(first, c, ldc) || is_displaced(second, c, ldc))
    add_displaced(sum.shape(), first, second, c, ldc);
  else if (is_shared(rows, cols, 131072 / sizeof(T)))
    Routines<T>::add_on_threads(ordering, a.trans, b.trans, rows, cols, a.factor, a.x, a.ld,
                                b.factor, b.x, b.ld, c, ldc);
  else
    add_in_order(sum.shape(), first, second, c, ldc);
}

template <class T>
void add_on_this_thread(Given<T> a, Given<T> b, Sum<T> sum) {
  const auto opa = op_of(a.trans), opb = op_of(b.trans);
  if (sum.rows && sum.cols && opa && opb)
    add_in_order(sum.shape(), a.term(*opa), b.term(*opb), sum.c, sum.ldc);
}

}  // namespace

#define ADD(p, T)                                                                                  \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatadd_seq(QEL_OMATADD(T)) {                            \
    add_on_this_thread<T>({transa, alpha, a, lda}, {transb, beta, b, ldb},                         \
                          {ordering, rows, cols, c, ldc});                                         \
  }                                                                                                \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatadd(QEL_OMATADD(T)) {                                \
    add_terms<T>({transa, alpha, a, lda}, {transb, beta, b, ldb}, {ordering, rows, cols, c, ldc}); \
  }
QEL_FOR_SDCZ(ADD)
