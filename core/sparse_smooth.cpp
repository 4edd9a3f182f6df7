// Smoothers with a sparse matrix behind a handle, on one thread: a row waits for the one before it.
//
// An export checks its case and calls Smoother, which has the kernels of src/sparse/solves do the
// step, or sweeps over the rows itself.

#include "core/sparse.hpp"
#include "core_api/lapack.hpp"
#include "sparse/shared/convert.hpp"
#include "sparse/shared/diagonal.hpp"
#include "sparse/shared/gauss_seidel.hpp"
#include "sparse/shared/sides.hpp"

using namespace qel;
using namespace qel::sparse;

namespace {

using enum SparseStatus;

constexpr SparseMatrixDescriptor general{SparseMatrixKind::general};

// ---- what the LU smoother works with ----

template <class T, class Int>
struct LuRows : Plan {
  std::unique_ptr<MatrixRecord<Int>> own;  // where the handle does not have them so
  // Points to the record of the handle or to own. A plan that borrows the record must not outlive
  // the matrix it belongs to.
  const MatrixRecord<Int>* rows;
  Array<Int> at;      // the diagonal of each row,
  Array<T> inverses;  // or with blocks the inverse of its block

  SparseStatus prepare(const SparseMatrixHandle<Int>& a) {
    return a.format == SparseFormat::bsr ? prepare_blocks(*a.matrix) : prepare_rows(*a.matrix);
  }

 private:
  // Elements that stand twice add up, in rows of their own.
  SparseStatus prepare_rows(const MatrixRecord<Int>& m) {
    rows = &m;
    if (!m.col_index.data) return m.rows ? invalid_value : success;
    const Diagonals<Int>* const d = diagonals_of(m);
    if (!d) return no_memory;
    if (d->in_order) {
      // Wraps the positions already found instead of asking for memory, so they have to stay where
      // they are as long as at is in use.
      at = Array<Int>(d->at.data);
      return d->complete ? success : invalid_value;
    }
    if (!at.make(m.rows * sizeof(Int))) return no_memory;
    // Rows out of order can serve as they are, because the sweep takes both sides of the diagonal.
    // A missing or repeated diagonal fails here; merging the rows mends the second case, so a
    // failure after it means a missing one. Entries 5 and 1, both at row 2 and column 2, become
    // one entry of 6, and at is filled anew with positions in own.
    if (find_diagonal()) return success;
    own = reblocked<T>(m, 1, MatrixLayout::row_major);
    rows = own.get();
    if (!rows) return no_memory;
    return find_diagonal() ? success : invalid_value;
  }
  // False unless it stands once in every row.
  bool find_diagonal() {
    const Crossings<Int> all = crossings(*rows);
    for (int64_t r = 0; r < rows->rows; ++r) {
      const int64_t p = all.find_only(r);
      if (p < 0) return false;
      at.data[r] = p;
    }
    return true;
  }

  SparseStatus prepare_blocks(const MatrixRecord<Int>& m) {
    const int64_t n = m.block_size;
    const bool turned = m.col_major_blocks && n > 1;
    // The kernels get row_begin without the row ends, so each row has to end where the next
    // begins. The first element also has to equal the index base: 1 with base 1 will do, 5 with
    // base 1 calls for a compressed copy.
    const bool fit =  // for kernels that take the base from the first row
        !turned && m.contiguous() && *m.row_begin.data == m.index_base;
    if (turned)
      own = reblocked<T>(m, n, MatrixLayout::row_major);
    else if (!fit)
      own = compressed(m, value_type_of<T>, false);
    rows = fit ? &m : own.get();
    if (!rows || !inverses.make(m.rows * n * n * sizeof(T))) return no_memory;
    if (!take_diagonal()) return invalid_value;
    return invert_diagonal(n) ? success : no_memory;
  }
  // Blocks that stand twice add up. False when a row has none.
  bool take_diagonal() {
    const int64_t area = int64_t{rows->block_size} * rows->block_size;
    const T* const value = static_cast<const T*>(rows->values.data);
    std::fill_n(inverses.data, rows->rows * area, T{});
    int64_t found = 0;  // rows
    for_entries<false>(*rows, [&](int64_t r, int64_t c, int64_t from) {
      // Relies on rows coming in ascending order. A repeated block has r equal to found - 1 and is
      // added; a row beyond found means that an earlier one had none, and found then stays behind
      // for good. If row 1 of 3 has no block, row 2 is passed over and found ends at 1, not 3.
      if (c != r || r > found) return;
      for (int64_t i = 0; i < area; ++i) inverses.data[r * area + i] += value[from * area + i];
      found = r + 1;
    });
    return found == rows->rows;
  }

  // Blocks by rows are their transposes by columns, and so are their inverses.
  bool invert_diagonal(int64_t n) {
    Array<T> factors;
    Array<int64_t> pivots;
    // Each block is factored in a copy and solved against the identity written in its place, so
    // the inverse ends up where the block was. False means that memory ran out.
    if (!factors.make(n * n * sizeof(T)) || !pivots.make(n * sizeof(int64_t))) return false;
    for (int64_t r = 0; r < rows->rows; ++r) {
      T* const block = inverses.data + r * n * n;
      int64_t info = 0;
      std::copy_n(block, n * n, factors.data);
      std::fill_n(block, n * n, T{});
      for (int64_t i = 0; i < n; ++i) block[i * (n + 1)] = T{1};
      core::Lu<T>::factor(&n, &n, factors.data, &n, pivots.data, &info);
      core::Lu<T>::solve("N", &n, &n, factors.data, &n, pivots.data, block, &n, &info);
    }
    return true;
  }
};

// Makes a LuRows ahead of the steps. A hint for another kind of matrix or operation, or a handle
// without values, is passed over with success, since lu prepares rows of its own when it finds no
// plan.
template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a, HintRecord* hint) {
  const Use& use = hint->use;
  if (use.matrix != general || use.operation != SparseOp::none || !a->matrix->values.data)
    return success;
  return with_type(a->value_type, [&]<class T>(T) {
    std::unique_ptr<LuRows<T, Int>> made(new (std::nothrow) LuRows<T, Int>);
    const SparseStatus status = made ? made->prepare(*a) : no_memory;
    if (status == success) hint->plan = std::move(made);
    return status;
  });
}

// ---- steps ----

template <class T, class Int>
struct Smoother {
  using K = Kernels<T, Int>;
  // The members are initialised from each other in this order, a, then m, then values, so they
  // must not be rearranged.
  const SparseMatrixHandle<Int>& a;
  const MatrixRecord<Int>& m = *a.matrix;
  const T* values = static_cast<const T*>(m.values.data);

  // x := alpha * x, and a step. Rows in order need no plan; either smoother's serves both.
  SparseStatus lu(T alpha, const T* b, T* x) const {
    if (const Diagonals<Int>* const d = in_order()) return lu_of_rows(m, d->at.data, alpha, b, x);
    const Plan* plan = a.plan({Task::lu_smoother, SparseOp::none, general});
    if (!plan) plan = a.plan({Task::symgs, SparseOp::none, general});
    // The cast rests on optimize above making the plans of both tasks, with T as the value type of
    // the handle.
    const auto* rows = static_cast<const LuRows<T, Int>*>(plan);
    LuRows<T, Int> made;
    if (!rows) {
      if (const SparseStatus status = made.prepare(a); status != success) return status;
      rows = &made;
    }
    // alpha does not reach the blocks and need not: only lu_smoother lets bsr in, and it passes 1.
    return a.format == SparseFormat::bsr ? lu_of_blocks(*rows, b, x)
                                         : lu_of_rows(*rows->rows, rows->at.data, alpha, b, x);
  }

  // With one triangle of a symmetric matrix. Small ones need no memory.
  SparseStatus symgs(const SparseMatrixDescriptor& matrix, T alpha, const T* b, T* x, T* y) const {
    if (const Diagonals<Int>* const d = in_order()) {
      constexpr int64_t few = 64;
      T some[few];
      // Up to 64 rows the scratch vector is on the stack and work is asked for 0 elements; from 65
      // on it has one element a row. refused() tells a failed request from that empty one.
      const core::Work<T> work(m.rows <= few ? 0 : m.rows, 64);
      if (work.refused()) return no_memory;
      const PlacedRows<T, Int> rows{values,         m.col_index.data, m.row_begin.data,
                                    m.row_end.data, d->at.data,       m.index_base};
      smooth(rows, matrix.fill == SparseFill::lower, m.rows, alpha, b, x, y,
             m.rows <= few ? some : work.data);
      return success;
    }
    const auto call = [&](const auto& kernel, auto... result) {
      return SparseStatus(kernel(m.rows, m.index_base, values, m.row_begin.data, m.ends(),
                                 m.col_index.data, alpha, b, x, result..., &matrix));
    };
    return y ? call(K::csr__g_n_symgs_mv_def, y) : call(K::csr__g_n_symgs_def);
  }

  SparseStatus sor(bool unit, T omega, T alpha, const T* b, T* x) const {
    const Crossings<Int> rows = crossings(m);
    // With a unit diagonal a missing entry is no error, and rows in order have proved complete, so
    // the search is left for the others. It comes before the kernel, so x is untouched when a
    // diagonal is missing.
    const bool complete = unit || in_order();
    for (int64_t r = 0; r < m.rows && !complete; ++r)
      if (rows.find_last(r) < 0) return invalid_value;
    return SparseStatus(K::csr_seq_fw_sor_def(m.rows, nullptr, alpha, omega, unit, m.index_base,
                                              m.row_begin.data, m.ends(), m.col_index.data, values,
                                              x, b));
  }

 private:
  // Null unless the rows are, each with its diagonal.
  const Diagonals<Int>* in_order() const {
    const Diagonals<Int>* const d = a.format == SparseFormat::csr ? diagonals_of(m) : nullptr;
    return d && d->in_order && d->complete ? d : nullptr;
  }
  static SparseStatus lu_of_rows(const MatrixRecord<Int>& m, const Int* at, T alpha, const T* b,
                                 T* x) {
    // x holds the starting guess. A zero alpha sets it to zero instead of multiplying, so
    // infinities and NaNs in it do not survive.
    if (!is_one(alpha))
      for (int64_t i = 0; i < m.rows; ++i) x[i] = is_zero(alpha) ? T{} : mul(alpha, x[i]);
    sweep(m, at, b, x);
    return success;
  }
  // Down and up. All that the loop needs has to fit into registers.
  [[gnu::flatten, gnu::noinline]] static void sweep(const MatrixRecord<Int>& m, const Int* at,
                                                    const T* b, T* x) {
    const Int* const column = m.col_index.data;
    const T* const value = static_cast<const T*>(m.values.data);
    const Crossings<Int> rows = crossings(m);
    const auto solve = [&](int64_t i, bool backward) {
      // at counts from the start of the arrays, left from the start of the row. With from = 10,
      // at[i] = 12 and an end of 15 the row has 5 entries and left is 2: entries 0, 1, 3 and 4 are
      // subtracted from b[i], and entry 2 divides.
      const int64_t from = rows.from(i), left = at[i] - from;
      const Row<T, Int> row{value + from, column + from, rows.to(i) - from};
      const T sum = subtract_sides(row, {left, left + 1}, backward, x - rows.base, b[i]);
      store_whole(x + i, quotient(sum, row.value[left]));
    };
    // Each new x is used at once by the rows after it, so the order of the rows matters. For rows
    // (2 1) and (1 2), b = (3, 3) and x = 0, the way down gives 1.5 and 0.75; the way up keeps
    // 0.75 and turns 1.5 into 1.125.
    for (int64_t i = 0; i < m.rows; ++i) solve(i, false);
    for (int64_t i = m.rows; --i >= 0;) solve(i, true);
  }
  // x += what solves for b - A * x.
  SparseStatus lu_of_blocks(const LuRows<T, Int>& rows, const T* b, T* x) const {
    const MatrixRecord<Int>& r = *rows.rows;
    const int64_t n = int64_t{r.rows} * r.block_size;
    const core::Work<T> work(2 * n, 64);
    if (!work.data) return n ? no_memory : success;
    T *const left = work.data, *const z = left + n;
    // The product overwrites its result, so b is copied first. left becomes b - A * x, with the
    // matrix of the handle rather than the reworked rows.
    std::copy_n(b, n, left);
    if (const SparseStatus status =
            multiply_vector<T, Int>(SparseOp::none, &general, &a, T{-1}, x, T{1}, left);
        status != success)
      return status;
    const T* const blocks = static_cast<const T*>(r.values.data);
    // The lower solve has to come first: it leaves z, from which the upper one finds the
    // correction and adds it to x. Both get the inverses of the diagonal blocks.
    K::bsr_ng_lu_smoother_lower_solve_def(0, r.rows, rows.inverses.data, r.block_size, nullptr,
                                          blocks, r.row_begin.data, r.col_index.data, left, z);
    return SparseStatus(K::bsr_ng_lu_smoother_upper_solve_def(
        0, r.rows, r.rows, rows.inverses.data, r.block_size, nullptr, blocks, r.row_begin.data,
        r.col_index.data, z, x));
  }
};

template <class T, class Int>
SparseStatus check_square(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                          const SparseMatrixHandle<Int>* a,
                          std::initializer_list<const void*> operands,
                          std::initializer_list<SparseFormat> formats,
                          SparseMatrixDescriptor& matrix) {
  const SparseStatus status = check<T>(operation, descriptor, a, operands, formats, matrix);
  if (status != success) return status;
  const MatrixRecord<Int>& m = *a->matrix;
  if (m.rows != m.cols) return invalid_value;
  return m.values.data || !m.col_index.data ? success : not_supported;
}

template <class T, class Int>
SparseStatus symgs(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                   const SparseMatrixHandle<Int>* a, T alpha, const T* b, T* x, T* y,
                   bool with_product) {
  SparseMatrixDescriptor matrix;
  SparseStatus status = check_square<T>(operation, descriptor, a, {b, x, with_product ? y : x},
                                        {SparseFormat::csr}, matrix);
  if (status != success) return status;
  const bool whole = matrix == general;
  const bool symmetrical = matrix.matrix_kind == SparseMatrixKind::symmetric ||
                           (matrix.matrix_kind == SparseMatrixKind::hermitian && !Complex<T>);
  // The comparison rests on the order of SparseOp, with none before transpose and the conjugate
  // one after both. A symmetric matrix is its own transpose, so there transpose changes nothing
  // and is let in.
  if ((!whole && !symmetrical) || matrix.diag == SparseDiag::unit ||
      operation > (whole ? SparseOp::none : SparseOp::transpose))
    return not_supported;
  const Smoother<T, Int> smoother{*a};
  if (!whole) return smoother.symgs(matrix, alpha, b, x, y);
  status = smoother.lu(alpha, b, x);
  if (status != success || !y) return status;
  // Comes after the step, so y is A times the new x.
  return multiply_vector<T, Int>(operation, &matrix, a, T{1}, x, T{}, y);
}

template <class T, class Int>
SparseStatus lu_smoother(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                         const SparseMatrixHandle<Int>* a, const T* b, T* x) {
  SparseMatrixDescriptor matrix;
  SparseStatus status = check_square<T>(operation, descriptor, a, {b, x},
                                        {SparseFormat::csr, SparseFormat::bsr}, matrix);
  if (status != success) return status;
  if (matrix != general || operation != SparseOp::none) return not_supported;
  const Smoother<T, Int> smoother{*a};
  return smoother.lu(T{1}, b, x);
}

template <class T, class Int>
SparseStatus sorv(uint32_t kind, const SparseMatrixDescriptor* descriptor,
                  const SparseMatrixHandle<Int>* a, T omega, T alpha, const T* b, T* x) {
  SparseMatrixDescriptor matrix;
  SparseStatus status =
      check_square<T>(SparseOp::none, descriptor, a, {b, x}, {SparseFormat::csr}, matrix);
  if (status != success) return status;
  // Unsigned, so one test covers both sides: 109 wraps round to 4294967295 and fails like 113. Of
  // 110 to 112, which pass, the last two end in not_supported below.
  if (kind - 110 > 2) return invalid_value;
  // A symmetric matrix with full fill has both triangles stored, so its rows can be swept like
  // general ones.
  const bool whole = matrix == general || (matrix.matrix_kind == SparseMatrixKind::symmetric &&
                                           matrix.fill == SparseFill::full);
  if (kind != 110 || !whole) return not_supported;
  const Smoother<T, Int> smoother{*a};
  return smoother.sor(matrix.diag == SparseDiag::unit, omega, alpha, b, x);
}

}  // namespace

// The names used in the bodies come from the argument macros. symgs_mv passes true so that its y
// is checked with the other operands; plain symgs has none to check.
#define SMOOTHERS(w, Int, p, T)                                                              \
  QEL_EXPORT SparseStatus qel_sparse_##p##_symgs_##w(QEL_SPARSE_SMOOTH(T, Int)) {            \
    return symgs<T, Int>(operation, descriptor, a, alpha, b, x, nullptr, false);             \
  }                                                                                          \
  QEL_EXPORT SparseStatus qel_sparse_##p##_symgs_mv_##w(QEL_SPARSE_SMOOTH(T, Int), T* y) {   \
    return symgs<T, Int>(operation, descriptor, a, alpha, b, x, y, true);                    \
  }                                                                                          \
  QEL_EXPORT SparseStatus qel_sparse_##p##_lu_smoother_##w(QEL_SPARSE_LU_SMOOTHER(T, Int)) { \
    return lu_smoother(operation, descriptor, a, b, x);                                      \
  }                                                                                          \
  QEL_EXPORT SparseStatus qel_sparse_##p##_sorv_##w(QEL_SPARSE_SORV(T, Int)) {               \
    return sorv(kind, descriptor, a, omega, alpha, b, x);                                    \
  }
QEL_SPARSE_SDCZ(SMOOTHERS)

QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_symgs)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_lu_smoother)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, bsr_lu_smoother)
