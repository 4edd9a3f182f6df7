// Matrix copies on several threads: each takes some lines of the result, or some matrices of a
// batch.

#include "core_api/trans.hpp"

#include <algorithm>
#include <utility>

#include "base/options.hpp"
#include "core/threads.hpp"
#include "kernel_api/trans.hpp"

using namespace qel;

namespace {

// Waking a thread takes about as long as copying this many bytes.
constexpr size_t worthwhile = 512 << 10;

// One thread for each whole 512 KiB, within what others leave: 3 MiB ask for 6, anything below 1
// MiB for 1. Within a task count_now() is 1, so work that is already shared is not split again.
size_t threads_for(size_t bytes) {
  return std::clamp<size_t>(bytes / worthwhile, 1, threads::count_now());
}

// part(first, count) for all of n lines or matrices, `unit` or a multiple of it at a time.
template <class Part>
void share(size_t n, size_t unit, size_t bytes, Part part) {
  // Below 1 MiB there would be one thread anyway, so threads::run and its count of callers are
  // left out. An empty operand ends here too, as part(0, 0), which keeps `team` below from being
  // 0.
  if (bytes < 2 * worthwhile) return part(0, n);
  const size_t units = (n + unit - 1) / unit, team = std::min(units, threads_for(bytes));
  threads::run(team, [&](int64_t i) {
    // Multiplying before dividing keeps the shares within one unit of each other, and each begins
    // where the one before ends. 100 lines by 16 are 7 units; a team of 3 begins at 0, 32 and 64,
    // and the last end, 112, is cut to 100. The bounds depend on `team` alone, so fewer threads
    // than that still cover all lines.
    const size_t first = units * i / team * unit, end = units * (i + 1) / team * unit;
    part(first, std::min(end, n) - first);
  });
}
// Whether a matrix is several threads' part of its batch. All threads share it then.
bool outweighs(size_t matrix, size_t batch, size_t threads) {
  // The limit is three times an even share: with 8 threads and a batch of 16 MiB, a matrix has to
  // exceed 6 MiB. With up to 3 threads the limit is at least the whole batch, so no matrix passes.
  return matrix > std::max(3 * batch / threads, worthwhile);
}
constexpr size_t line_unit = 16;  // lines that lie in one cache line of a transposed operand

// Whether elements are conjugated as well makes no difference to where the lines lie.
bool is_transposed(char letter) { return same_letter(letter, 'T') || same_letter(letter, 'C'); }

// Elements of a line lie `stride` apart.
template <class T>
struct Operand {
  T* at;
  size_t ld, stride;
};

// `rows` and `cols` are those of a, before the transposition. The result is cut into whole lines,
// so no two threads write to the same one.
template <class T, class Copy>
void copy(Copy sequential, char ordering, char trans, size_t rows, size_t cols, T alpha,
          Operand<const T> a, Operand<T> b) {
  // The lines of b are rows of a if b lies by columns and is transposed, or if neither holds;
  // otherwise they are columns of a.
  const bool by_rows = same_letter(ordering, 'C') == is_transposed(trans);
  // The way in a from one line of the result to the next. Transposed, a line of b runs across the
  // lines of a, so its neighbour is one element on, not one line.
  const size_t step = is_transposed(trans) ? a.stride : a.ld;
  share(by_rows ? rows : cols, line_unit, rows * cols * sizeof(T), [=](size_t at, size_t count) {
    sequential(ordering, trans, by_rows ? count : rows, by_rows ? cols : count, alpha,
               a.at + at * step, a.ld, a.stride, b.at + at * b.ld, b.ld, b.stride);
  });
}

template <class T>
struct Summand {
  char trans;
  T factor;
  const T* at;
  size_t ld;
  // Where the operand's part for line i of the result begins: i elements along if transposed, else
  // i lines on.
  const T* line(size_t i) const { return at + i * (is_transposed(trans) ? 1 : ld); }
};

template <class T, class Add>
void add(Add sequential, char ordering, size_t rows, size_t cols, Summand<T> a, Summand<T> b, T* c,
         size_t ldc) {
  // Unlike in copy(), `rows` and `cols` are those of the result, so the ordering alone tells which
  // of them counts its lines. Each summand finds its own start by its own letter.
  const bool by_rows = !same_letter(ordering, 'C');
  share(by_rows ? rows : cols, line_unit, rows * cols * sizeof(T), [=](size_t at, size_t count) {
    sequential(ordering, a.trans, b.trans, by_rows ? count : rows, by_rows ? cols : count, a.factor,
               a.line(at), a.ld, b.factor, b.line(at), b.ld, c + at * ldc, ldc);
  });
}

// The workers leave out the lines behind the last whole block, which are exchanged here.
template <class T>
int32_t transpose_square(size_t n, T* ab, size_t lda, SquareWorker<T> worker) {
  const size_t team = threads_for(n * n * sizeof(T));
  // 0 means that nothing has been touched and the matrix is still to be transposed; 1 below means
  // that it is done.
  if (team == 1) return 0;
  threads::run(team, [=](int64_t i) { worker(n, ab, lda, i, team); });
  for (size_t i = n - n % (64 / sizeof(T)); i < n; ++i)
    for (size_t j = 0; j < i; ++j) std::swap(ab[i * lda + j], ab[j * lda + i]);
  return 1;
}

// part(first, count) for n matrices of one size: all on this thread if each is to be shared.
template <class Part>
void share_equal(size_t n, size_t bytes, Part part) {
  // With 8 threads, two matrices of 4 MiB go one after another, since 4 exceeds 3 * 8 / 8; of four
  // such matrices each goes whole to one thread, since 4 does not exceed 3 * 16 / 8. The first
  // case must stay outside a task, where count_now() would leave a matrix only one thread.
  outweighs(bytes, n * bytes, threads_for(n * bytes)) ? part(0, n) : share(n, 1, n * bytes, part);
}

// matrix(g, i) for every matrix i of every group g; matrices are counted through all groups.
// `divisible`: threads can share a matrix.
template <class Matrix>
void for_groups(size_t element, const size_t* rows, const size_t* cols, size_t group_count,
                const size_t* group_size, bool divisible, Matrix matrix) {
  size_t matrices = 0, bytes = 0;
  for (size_t g = 0; g < group_count; ++g) {
    matrices += group_size[g];
    bytes += group_size[g] * rows[g] * cols[g] * element;
  }
  // Found once: other calls begin and end meanwhile.
  const auto apart = [=, threads = threads_for(bytes)](size_t g) {
    // Both passes below ask this, and have to get the same answer for a group, or its matrices
    // would be done twice or not at all.
    return divisible && outweighs(rows[g] * cols[g] * element, bytes, threads);
  };
  // What is left for the second pass. The large matrices are taken off, so that they do not call
  // up threads for a small rest.
  size_t others = bytes;
  for (size_t g = 0, i = 0; g < group_count; i += group_size[g++])
    if (apart(g)) {
      // On the calling thread and outside any task, so that the threads are still there for each
      // matrix.
      for (size_t k = 0; k < group_size[g]; ++k) matrix(g, i + k);
      others -= group_size[g] * rows[g] * cols[g] * element;
    }
  // Shares are cut by the number of matrices, not by their bytes. Those done above keep their
  // numbers, since i also selects the operands, and are passed over.
  share(matrices, 1, others, [=](size_t first, size_t count) {
    // A share may begin within any group, so the search starts at the first. The loop also steps
    // over empty groups: with sizes 3, 0, 2 matrix 3 belongs to group 2.
    size_t g = 0, end = group_size[0];  // the end of group g
    for (size_t i = first; i < first + count; ++i) {
      while (i >= end) end += group_size[++g];
      if (!apart(g)) matrix(g, i);
    }
  });
}

}  // namespace

// Single matrices go to the _seq kernels, already cut into lines. In batches, those transposed in
// place are never divided among threads: the strided form calls share() directly, and the grouped
// one passes false for `divisible`.
#define TRANS(p, T)                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##omatcopy2_par(QEL_OMATCOPY2(T)) {                          \
    copy<T>(kernel::qel_trans_avx2_qel_##p##omatcopy2_seq, ordering, trans, rows, cols, alpha,  \
            {a, lda, stridea}, {b, ldb, strideb});                                              \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##omatadd_par(QEL_OMATADD(T)) {                              \
    add<T>(kernel::qel_trans_avx2_qel_##p##omatadd_seq, ordering, rows, cols,                   \
           {transa, alpha, a, lda}, {transb, beta, b, ldb}, c, ldc);                            \
  }                                                                                             \
  QEL_EXPORT int32_t qel_trans_qel_##p##imatcopy_square_t_par(size_t n, T* ab, size_t lda,      \
                                                              SquareWorker<T> worker) {         \
    return transpose_square(n, ab, lda, worker);                                                \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##imatcopy_batch_strided_par(QEL_IMATCOPY_STRIDED(T)) {      \
    share(batch_size, 1, batch_size* rows* cols * sizeof(T), [=](size_t i, size_t count) {      \
      for (const size_t end = i + count; i < end; ++i)                                          \
        kernel::qel_trans_avx2_qel_##p##imatcopy(ordering, trans, rows, cols, alpha,            \
                                                 ab + i * matrix_stride, lda, ldb);             \
    });                                                                                         \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##omatcopy_batch_strided_par(QEL_OMATCOPY_STRIDED(T)) {      \
    share_equal(batch_size, rows* cols * sizeof(T), [=](size_t i, size_t count) {               \
      for (const size_t end = i + count; i < end; ++i)                                          \
        kernel::qel_trans_avx2_qel_##p##omatcopy(ordering, trans, rows, cols, alpha,            \
                                                 a + i * matrix_stride_a, lda,                  \
                                                 b + i * matrix_stride_b, ldb);                 \
    });                                                                                         \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##omatadd_batch_strided_par(QEL_OMATADD_STRIDED(T)) {        \
    share_equal(batch_size, rows* cols * sizeof(T), [=](size_t i, size_t count) {               \
      for (const size_t end = i + count; i < end; ++i)                                          \
        kernel::qel_trans_avx2_qel_##p##omatadd(                                                \
            ordering, transa, transb, rows, cols, alpha, a + i * matrix_stride_a, lda, beta,    \
            b + i * matrix_stride_b, ldb, c + i * matrix_stride_c, ldc);                        \
    });                                                                                         \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##imatcopy_batch_par(QEL_IMATCOPY_GROUPS(T)) {               \
    for_groups(sizeof(T), rows, cols, group_count, group_size, false, [=](size_t g, size_t i) { \
      kernel::qel_trans_avx2_qel_##p##imatcopy(ordering, trans[g], rows[g], cols[g], alpha[g],  \
                                               ab[i], lda[g], ldb[g]);                          \
    });                                                                                         \
  }                                                                                             \
  QEL_EXPORT void qel_trans_qel_##p##omatcopy_batch_par(QEL_OMATCOPY_GROUPS(T)) {               \
    for_groups(sizeof(T), rows, cols, group_count, group_size, true, [=](size_t g, size_t i) {  \
      kernel::qel_trans_avx2_qel_##p##omatcopy(ordering, trans[g], rows[g], cols[g], alpha[g],  \
                                               a[i], lda[g], b[i], ldb[g]);                     \
    });                                                                                         \
  }
QEL_FOR_SDCZ(TRANS)
