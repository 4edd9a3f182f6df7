// Copies, out of place and in place. Large ones go to the core library, which shares them among
// threads and comes back through the _seq forms and the square worker.

#include "core_api/trans.hpp"
#include "kernel_api/trans.hpp"
#include "trans/copy.hpp"
#include "trans/in_place.hpp"

using namespace qel;
using namespace qel::trans;

namespace {

// Handed to the core library as a callback by imatcopy; a call does the share of one thread out of
// `threads`. It has no parameter for alpha or conjugation, so is_shared_square has to rule both
// out beforehand.
template <class T>
void square_worker(size_t n, T* ab, size_t lda, int32_t thread, int32_t threads) {
  transpose_square_share(n, Keep{}, ab, lda, thread, threads);
}

// A square that is moved, and large enough to be shared.
template <class T>
bool is_shared_square(char trans, size_t rows, size_t cols, T alpha, size_t lda, size_t ldb) {
  // For real elements 'C' is the same as 'T'. Complex ones would have to be conjugated, which the
  // worker does not do.
  const bool transposed = same_letter(trans, 'T') || (!Complex<T> && same_letter(trans, 'C'));
  // An edge of 256 still stays on this thread. lda >= rows keeps the lines from overlapping, so
  // that shares do not meet.
  return transposed && rows == cols && lda == ldb && lda >= rows && rows >= 257 && is_one(alpha);
}

// Squares whose layout does not depend on the ordering do not look at its letter.
template <class T>
void copy_in_place(char ordering, char trans, size_t rows, size_t cols, T alpha, T* ab, size_t lda,
                   size_t ldb) {
  const auto op = op_of(trans);
  if (!op || rows == 0 || cols == 0) return;
  // Swapping (i, j) with (j, i) is the same by rows and by columns, gaps or not: 3 by 3 with lda 5
  // and 'T' qualifies. With 'N' it does not, but with lda 3 it does.
  const bool moved = is_transposed(*op) && !(Complex<T> && is_conjugated(*op)),
             any_ordering = rows == cols && lda == ldb && (moved || lda == rows);
  const auto shape = lines_of(any_ordering ? 'C' : ordering, rows, cols);
  // The qualified name selects the function of in_place.hpp, not this one. Without a shape the
  // matrix stays as it is.
  if (shape) trans::copy_in_place(*op, *shape, alpha, ab, lda, ldb);
}

}  // namespace

// omatcopy is omatcopy2 with strides of 1. The _seq form must not go back to omatcopy2, since
// threads arrive there with their parts. The limit is 32768 bytes counted in elements, 4096 for
// double. In imatcopy the core library is asked after the test has passed, and if it returns false
// the square is done here.
#define COPY(p, T)                                                                                \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatcopy2_seq(QEL_OMATCOPY2(T)) {                       \
    const auto op = op_of(trans);                                                                 \
    const auto shape = lines_of(ordering, rows, cols);                                            \
    if (op && shape) copy<T>(*op, *shape, alpha, {a, lda, stridea}, {b, ldb, strideb});           \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatcopy2(QEL_OMATCOPY2(T)) {                           \
    if (is_shared(rows, cols, 32768 / sizeof(T)))                                                 \
      core::qel_trans_qel_##p##omatcopy2_par(ordering, trans, rows, cols, alpha, a, lda, stridea, \
                                             b, ldb, strideb);                                    \
    else                                                                                          \
      qel_trans_avx2_qel_##p##omatcopy2_seq(ordering, trans, rows, cols, alpha, a, lda, stridea,  \
                                            b, ldb, strideb);                                     \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##omatcopy(QEL_OMATCOPY(T)) {                             \
    qel_trans_avx2_qel_##p##omatcopy2(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);  \
  }                                                                                               \
  QEL_EXPORT void qel_trans_avx2_qel_##p##imatcopy(QEL_IMATCOPY(T)) {                             \
    if (is_shared_square(trans, rows, cols, alpha, lda, ldb) &&                                   \
        core::qel_trans_qel_##p##imatcopy_square_t_par(rows, ab, lda, square_worker<T>))          \
      return;                                                                                     \
    copy_in_place(ordering, trans, rows, cols, alpha, ab, lda, ldb);                              \
  }
QEL_FOR_SDCZ(COPY)
