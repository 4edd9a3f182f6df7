// Sums of sparse matrices behind handles, and their symmetric products with a dense result.
//
// Sums are built row by row, as sparse/shared/build.hpp tells, with the kernels of
// src/sparse/results/sums.cpp; dense results with those of dense_results.cpp.

#include "core_api/sparse_products.hpp"

#include "core/sparse.hpp"
#include "sparse/shared/build.hpp"

using namespace qel;
using namespace qel::sparse;

namespace {

using enum SparseStatus;

// Makes a new sparse matrix alpha * op(A) + B, or adds a symmetric product of op(A), with or
// without a dense matrix in the middle, to beta * C. Each export checks its arguments first, then
// finds op(A) in the form that the kernels read, and last shares out the lines of the result. A
// sum takes two stages, counting and filling, with a Sum object that carries what the counting
// learned about the order of columns into the filling. Dense products need no counting, as the
// caller brings C.
template <class T, class Int>
SparseStatus check_sum(SparseOp op, const SparseMatrixHandle<Int>* a,
                       const SparseMatrixHandle<Int>* b) {
  if (!a || !b) return null_pointer;
  if (!known(op)) return invalid_value;
  if (a->format == SparseFormat::coo || a->format != b->format) return not_supported;
  // The sizes below may be asked for only once both handles are known to have a matrix.
  if (!a->matrix || !b->matrix) return internal_error;
  if (a->value_type != value_type_of<T> || b->value_type != value_type_of<T>) return invalid_value;
  if (a->matrix->block_size != b->matrix->block_size) return not_supported;
  // B is taken as it stands, so op(A) has to have its shape: a 3 by 5 matrix A that is transposed
  // needs a 5 by 3 matrix B.
  if (sizes(*a, op != SparseOp::none) != sizes(*b, false)) return invalid_value;
  return lacks_values(*a) || lacks_values(*b) ? not_supported : success;
}

// The rows of C := alpha * A + B.
template <class T, class Int>
struct Sum {
  // These are references, so the records have to outlive the sum. Here a is already op(A), and the
  // lines of all three are columns where the format is CSC.
  const MatrixRecord<Int>&a, &b, &c;
  const Entries<T, Int> x, y;
  T alpha;
  // Whether counts mark the columns of a row, each in its place. Where these outnumber the entries,
  // rows that ascend are merged, and only others need a second count.
  bool marks = int64_t{c.cols} <= stored(a) + stored(b);
  // It only ever goes from true to false, so a second count can't undo what the first one found.
  std::atomic<bool> sorted = true;  // all rows ascend
  using Own = Scratch<T, Int>;

  // Merging needs no memory. Marks need a place for each column, and so does the kernel for rows
  // that don't ascend.
  bool memory(Own& own) const { return !marks || own.make(c.cols, c.cols); }
  // The count of row i goes to size[i + 1]. Without marks, a row that doesn't ascend adds nothing
  // there, which leaves the sizes unfinished until add() counts again.
  void count(Own& own, Int first, Int last, Int* size) {
    const auto ascends = [](const Row<T, Int>& row) {
      const Int* const end = row.column + row.count;
      // Equal neighbours count as out of order too: columns 2, 5, 5 don't ascend, because a merge
      // expects each column once.
      return row.count < 2 || std::adjacent_find(row.column, end, std::greater_equal<>()) == end;
    };
    // Gathered here first, so that the threads share a write to the atomic at most once for their
    // rows.
    bool all = true;
    for (Int i = first; i < last; ++i) {
      const Row<T, Int> left = x[i], right = y[i];
      const bool ascend = ascends(left) && ascends(right);
      if (marks)
        size[i + 1] = count_marked(left, right, own.place.data, i);
      else if (ascend)
        merge(left, right, Int(a.index_base - b.index_base), [&](auto...) { ++size[i + 1]; });
      all &= ascend;
    }
    if (!all) sorted = false;
  }
  // The mark is the number of the row, so places needn't be cleared between rows. Columns 1, 4 on
  // the left and 4, 6 on the right give 2 + 1 = 3. Repeated entries on the left, and those on the
  // right that the left lacks, are counted each time.
  Int count_marked(const Row<T, Int>& left, const Row<T, Int>& right, Int* place, Int mark) const {
    for (int64_t k = 0; k < left.count; ++k) place[left.column[k] - a.index_base] = mark;
    int64_t count = left.count;
    for (int64_t k = 0; k < right.count; ++k)
      count += place[right.column[k] - b.index_base] != mark;
    return count;
  }
  void fill(Own& own, Int first, Int last, const Result<T, Int>& to, bool) const {
    // Values of a block lie together: with blocks of size 2, entry 5 of the result has its values
    // from place 20 on.
    const int64_t area = int64_t{c.block_size} * c.block_size;
    for (Int i = first; i < last; ++i) {
      const Row<T, Int> left = x[i], right = y[i];
      const int64_t at = int64_t{to.start[i]} - to.base;
      const auto call = [&](auto kernel, auto... marker) {
        kernel(c.block_size, c.cols, a.index_base, b.index_base, c.index_base, a.col_major_blocks,
               b.col_major_blocks, c.col_major_blocks, &a.row_begin.data[i], &a.ends()[i],
               left.column, left.value, &b.row_begin.data[i], &b.ends()[i], right.column,
               right.value, to.column + at, to.value + at * area, alpha, marker...);
      };
      using K = Kernels<T, Int>;
      // The second kernel reads own.passed, which memory() provides only with marks. A sum that
      // isn't sorted must therefore have marks by now.
      sorted ? call(K::add_sorted_ker) : call(K::add_unsorted_ker, own.passed.data);
    }
  }
};

template <class T, class Int>
SparseStatus add(SparseOp op, const SparseMatrixHandle<Int>* a, T alpha,
                 const SparseMatrixHandle<Int>* b, SparseMatrixHandle<Int>** out) {
  if (!out) return null_pointer;
  QEL_TRY(check_sum<T>(op, a, b));
  const bool csc = a->format == SparseFormat::csc;
  Operand<T, Int> left, right;
  // Lines of a CSC sum are columns. Those of a transposed CSC matrix are the rows of A, so the two
  // turns cancel out.
  QEL_TRY(left.find(*a, (op != SparseOp::none) != csc, op == SparseOp::conjugate_transpose));
  QEL_TRY(right.find(*b, csc, false));
  const MatrixRecord<Int>&l = *left.record, &r = *right.record;

  MatrixRecord<Int> c;
  c.rows = l.rows, c.cols = l.cols, c.block_size = l.block_size;
  // Bases 1 and 1 give 1, while 1 and 0 give 0: the result counts from one only if both operands
  // do.
  c.index_base = l.index_base & r.index_base;
  c.col_major_blocks = l.col_major_blocks && r.col_major_blocks;
  const int64_t area = int64_t{l.block_size} * l.block_size;
  // The sizes of c have to be set before this line, since marks is worked out from c.cols as the
  // sum is made.
  Sum<T, Int> sum{l, r, c, left.rows().rows(0, area), right.rows().rows(0, area), alpha};
  const auto go_on = [&](Stage stage) {
    return build<T, Int>(stage, true, c, stored(l) + stored(r), sum);
  };
  QEL_TRY(go_on(Stage::count));
  // Some row was out of order and has no count yet. With marks on, the second count assigns every
  // size anew, and the filling gets its memory.
  if (!sum.sorted && !sum.marks) {
    sum.marks = true;
    QEL_TRY(go_on(Stage::count));
  }
  QEL_TRY(go_on(Stage::finish));
  // The sum still refers to c, whose contents move away here, so no stage may follow.
  std::unique_ptr<MatrixRecord<Int>> made(new (std::nothrow) MatrixRecord<Int>(std::move(c)));
  // Rows lie without gaps, so each one ends where the next begins.
  if (made) made->row_end = Array<Int>(made->row_begin.data + 1);
  SparseMatrixHandle<Int>* handle;
  // The caller's handle is written only after this succeeds; any earlier return leaves it as it
  // was.
  QEL_TRY(publish(std::move(made), a->value_type, a->format, &handle));
  *out = handle;
  return success;
}

// The checks of both dense products.
template <class T, class Int>
SparseStatus check(SparseOp op, const SparseMatrixHandle<Int>* a, const void* c,
                   MatrixLayout layout, Int ldc) {
  if (!a || !c) return null_pointer;
  if (!known(op) || !known(layout)) return invalid_value;
  if (a->format != SparseFormat::csr) return not_supported;
  if (!a->matrix) return internal_error;
  if (a->value_type != value_type_of<T>) return invalid_value;
  // C is square, with as many rows as op(A), so the same limit holds for both layouts.
  if (ldc < sizes(*a, op != SparseOp::none).first) return invalid_value;
  return lacks_values(*a) ? not_supported : success;
}

template <class T, class Int>
SparseStatus syrkd(SparseOp op, const SparseMatrixHandle<Int>* a, T alpha, T beta, T* c,
                   MatrixLayout layout, Int ldc) {
  QEL_TRY(check<T>(op, a, c, layout, ldc));
  using K = Kernels<T, Int>;
  const bool by_columns = layout == MatrixLayout::column_major;
  const Int n = sizes(*a, op != SparseOp::none).first;
  Operand<T, Int> rows, turned;
  // With B = conj(A), the product A^T * conj(A) is B^H * B. That is why a plain transpose
  // conjugates here and the conjugate one doesn't.
  QEL_TRY(rows.find(*a, false, op == SparseOp::transpose));
  const Factor<T, Int> x = rows.rows();
  if (op != SparseOp::none) {  // adds anywhere in C: on one thread
    const auto call = [&](auto kernel) {
      // The rows walked are those of A, while n, the order of C, is the number of its columns.
      kernel(0, a->matrix->rows, n, x.base, x.value, x.column, x.start, x.end, alpha, beta, c, ldc);
    };
    by_columns ? call(K::csr__g_t_syrkd_alf_f_ker) : call(K::csr__g_t_syrkd_alf_c_ker);
    return success;
  }
  // The right factor is A^H by rows, so each row of C can be summed up on its own and threads can
  // share them.
  QEL_TRY(turned.find(*a, true, true));
  const Factor<T, Int> t = turned.rows();
  return for_rows<Scratch<T, Int>>(
      n, terms_of(*rows.record, *turned.record),
      [&](auto& own) { return own.make(0, turned.record->rows); },
      [&](auto& own, int64_t first, int64_t last) {
        const auto call = [&](auto kernel) {
          kernel(first, last, n, x.base, x.value, x.column, x.start, x.end, t.base, t.value,
                 t.column, t.start, t.end, own.passed.data, alpha, beta, c, ldc);
        };
        by_columns ? call(K::csr__g_n_syrkd_alf_f_ker) : call(K::csr__g_n_syrkd_alf_c_ker);
      });
}

template <class T, class Int>
SparseStatus syprd(SparseOp op, const SparseMatrixHandle<Int>* a, const T* b, MatrixLayout layout_b,
                   Int ldb, T alpha, T beta, T* c, MatrixLayout layout, Int ldc) {
  if (!b) return null_pointer;
  QEL_TRY(check<T>(op, a, c, layout, ldc));
  // op(A) is n by k, so B has to be k by k and C is n by n.
  const auto [n, k] = sizes(*a, op != SparseOp::none);
  if (!known(layout_b) || ldb < k) return invalid_value;
  if (layout_b != layout) return not_supported;
  Operand<T, Int> rows;
  QEL_TRY(rows.find(*a, op != SparseOp::none, op == SparseOp::conjugate_transpose));
  const Factor<T, Int> x = rows.rows();
  using K = Kernels<T, Int>;
  // The work is estimated from both steps, a row of op(A) times B and that times op(A)^H: 100
  // entries with n = 10 and k = 20 give (100 + 10) * 30 = 3300. Each thread keeps k values for the
  // row in between.
  return for_rows<Scratch<T, Int>>(
      n, (stored(*rows.record) + n) * (k + n),
      [&, k = k](auto& own) { return own.make(0, 0, 0, k); },
      [&, n = n, k = k](auto& own, int64_t first, int64_t last) {
        const auto call = [&](auto kernel) {
          kernel(first, last, n, k, x.base, x.value, x.column, x.start, x.end, b, ldb, alpha, beta,
                 c, ldc, own.value.data);
        };
        // One layout picks the kernel for B and C alike, which is why they had to agree above.
        layout == MatrixLayout::column_major ? call(K::csr__g_n_syprd_f_ker)
                                             : call(K::csr__g_n_syprd_c_ker);
      });
}

}  // namespace

// Here w and p only form the names; the functions deduce T and Int from the arguments.
#define PRODUCTS(w, Int, p, T)                                                   \
  QEL_EXPORT SparseStatus qel_sparse_##p##_add_##w(QEL_SPARSE_ADD(T, Int)) {     \
    return add(operation, a, alpha, b, out);                                     \
  }                                                                              \
  QEL_EXPORT SparseStatus qel_sparse_##p##_syrkd_##w(QEL_SPARSE_SYRKD(T, Int)) { \
    return syrkd(operation, a, alpha, beta, c, layout, ldc);                     \
  }                                                                              \
  QEL_EXPORT SparseStatus qel_sparse_##p##_syprd_##w(QEL_SPARSE_SYPRD(T, Int)) { \
    return syprd(operation, a, b, layout_b, ldb, alpha, beta, c, layout, ldc);   \
  }
QEL_SPARSE_SDCZ(PRODUCTS)
