// Triangular solves with a sparse matrix behind a handle, row by row on one thread.
//
// An export calls solve(), which finds the plan or makes one (sparse_system.hpp); Solve goes
// through the rows, with the kernels of src/sparse/solves/row_solves.cpp where they are blocks.
// Several right-hand sides go through sparse_columns.hpp.

#include "core/sparse_columns.hpp"
#include "core/sparse_system.hpp"
#include "kernel_api/trans.hpp"

using namespace qel;
using namespace qel::sparse;

namespace {

// ---- triangles of single entries, one right-hand side ----

// Each row of x needs those before it. All that the loops need has to fit into registers, so they
// share their functions with nothing else.
template <bool upper, bool unit, class Unknowns, class T, class Int>
[[gnu::flatten, gnu::noinline]] void solve_by_rows(const MatrixRecord<Int>& m, const Int* at,
                                                   T alpha, const T* b, T* x) {
  const Int base = m.index_base;
  const int64_t n = m.rows;
  const Int *const column = m.col_index.data, *const ends = (upper ? m.row_end : m.row_begin).data;
  const T* const value = static_cast<const T*>(m.values.data);
  Unknowns found{x - base};
  for (int64_t k = 0; k < n; ++k) {
    const int64_t r = upper ? n - 1 - k : k, end = int64_t{ends[r]} - base;
    // ends holds the outer bound of the part that counts, and the diagonal is the inner one. With
    // the diagonal at 7, a lower row that begins at 4 takes entries 4 to 6 and divides by
    // value[to]; an upper row that ends at 10 takes 8 and 9 and divides by value[from - 1]. Both
    // divisors are value[7].
    const auto [from, to] = range_of<upper, !unit>(r, end, at[r], column, base);
    const Row<T, Int> row{value + from, column + from, to - from};
    const T left = subtract_entries<upper>(row, alpha, b[r], found),
            own = unit ? left : quotient(left, value[upper ? from - 1 : to]);
    // b[r] is read before x[r] is written, and no later row reads it again, so b and x may be one
    // vector, as they are for conjugated solves. found has to learn of each unknown before the
    // next row asks for it; it gets the column as stored, base included.
    store_whole(x + r, own);
    found.add(r + base, own);
  }
}
// Each unknown leaves the later ones as soon as it is found.
template <bool upper, bool unit, class T, class Int>
[[gnu::flatten, gnu::noinline]] void solve_by_columns(const MatrixRecord<Int>& m, const Int* at,
                                                      T alpha, const T* b, T* x) {
  const Int base = m.index_base;
  const int64_t n = m.rows;
  // The mirror of solve_by_rows: what is stored as a row is a column of the system here, so the
  // part of an upper triangle that counts lies before the diagonal, from row_begin on.
  const Int *const column = m.col_index.data, *const ends = (upper ? m.row_begin : m.row_end).data;
  const T* const value = static_cast<const T*>(m.values.data);
  for (int64_t i = 0; i < n; ++i) x[i] = mul(alpha, b[i]);
  for (int64_t k = 0; k < n; ++k) {
    const int64_t c = upper ? n - 1 - k : k, end = int64_t{ends[c]} - base;
    const auto [from, to] = range_of<!upper, !unit>(c, end, at[c], column, base);
    if (!unit) x[c] = quotient(x[c], value[upper ? to : from - 1]);
    // Negated once, so that adding products subtracts. With 2 and 4 on the diagonal, 1 below the
    // 2, alpha = 1 and b = (2, 9), x[0] becomes 1, x[1] drops from 9 to 8 and then becomes 2.
    const T found = -x[c];
    for (int64_t p = from; p < to; ++p) {
      T& left = x[column[p] - base];
      left = add_product<true>(left, value[p], found);
    }
  }
}

template <bool upper, bool unit, class T, class Int>
void solve_entries(bool by_columns, const MatrixRecord<Int>& m, const Diagonals<Int>& d, T alpha,
                   const T* b, T* x) {
  const Int* const at = d.at.data;
  if (by_columns) return solve_by_columns<upper, unit>(m, at, alpha, b, x);
  if constexpr (!Complex<T>)
    if (d.chained) return solve_by_rows<upper, unit, FoundInChain<T>>(m, at, alpha, b, x);
  solve_by_rows<upper, unit, Found<T>>(m, at, alpha, b, x);
}
template <class T, class Int>
void solve_entries(const Shape& shape, const MatrixRecord<Int>& m, const Diagonals<Int>& d, T alpha,
                   const T* b, T* x) {
  // Flags known at run time become template arguments here: upper is a true_type or false_type,
  // whose value follows from its type, so the loops need not test it.
  const auto solve = [&](auto upper) {
    shape.unit ? solve_entries<upper, true>(shape.by_columns, m, d, alpha, b, x)
               : solve_entries<upper, false>(shape.by_columns, m, d, alpha, b, x);
  };
  shape.upper ? solve(std::true_type()) : solve(std::false_type());
}

// ---- all kinds of matrices, one right-hand side ----

template <class T, class Int>
struct Solve : System<T, Int> {
  using K = Kernels<T, Int>;
  using Base = System<T, Int>;
  using Base::alpha, Base::conjugated, Base::diagonals, Base::m, Base::shape, Base::values;

  // Conjugating both sides of conj(A)^T * x = alpha * b gives A^T * conj(x) = conj(alpha) *
  // conj(b), a solve with the plain transpose. The right-hand side is conjugated into x, solved
  // for in place and conjugated back, so whatever solve() calls must bear b and x being the same.
  void operator()(const T* b, T* x) const {
    if (!conjugated) return solve(alpha, b, x);
    const int64_t n = int64_t{m.rows} * m.block_size;
    for (int64_t i = 0; i < n; ++i) x[i] = conj(b[i]);
    solve(conj(alpha), x, x);
    for (int64_t i = 0; i < n; ++i) x[i] = conj(x[i]);
  }

 private:
  void solve(T factor, const T* b, T* x) const {
    if (shape.diagonal)
      shape.blocks ? divide_blocks(factor, b, x) : divide(factor, b, x);
    else if (!shape.blocks)
      solve_entries(shape, m, diagonals, factor, b, x);
    else
      shape.upper ? solve_blocks(K::bsr_ntu_sv_ker, m.row_end.data, factor, b, x)
                  : solve_blocks(K::bsr_ntl_sv_ker, m.row_begin.data, factor, b, x);
  }
  void divide(T factor, const T* b, T* x) const {
    for (int64_t r = 0; r < m.rows; ++r) {
      const T left = mul(factor, b[r]);
      x[r] = shape.unit ? left : quotient(left, values[this->at(r)]);
    }
  }
  // A diagonal block that is not stored is 1, as whole ones are with a unit diagonal.
  void solve_blocks(const auto& kernel, const Int* ends, T factor, const T* b, T* x) const {
    for (Int k = 0; k < m.rows; ++k) {
      const Int r = shape.upper ? m.rows - 1 - k : k;
      const bool whole = shape.whole || !this->has_diagonal(r);
      kernel(shape.unit, 0, m.block_size, m.col_major_blocks, factor, values, m.col_index.data,
             ends, &r, diagonals.at.data, b, x, m.index_base, this->factors,
             whole ? SparseMatrixKind::block_triangular : SparseMatrixKind::triangular, false);
    }
  }
  void divide_blocks(T factor, const T* b, T* x) const {
    const int64_t n = int64_t{m.rows} * m.block_size;
    // Blocks do not come here without factors: ready() refuses them, and with_system then passes
    // the factors of a plan or of rows made for the call.
    const T* const reciprocals = static_cast<const T*>(this->factors->reciprocals.data);
    // Unless whole diagonal blocks count, one number is left for each unknown, so the reciprocals
    // are indexed by unknown and the blocks play no part.
    if (shape.unit || !shape.whole) {
      for (int64_t i = 0; i < n; ++i) {
        const T left = mul(factor, b[i]);
        x[i] = shape.unit ? left : mul(left, reciprocals[i]);
      }
      return;
    }
    // A block stored by rows is its transpose by columns, so each of the two flags swaps once: 'N'
    // when exactly one of them holds, 'T' when both or neither do.
    const char trans = m.col_major_blocks != shape.turned ? 'N' : 'T';
    for (Int r = 0; r < m.rows; ++r)
      K::bsr_ntd_sv_ker(trans, r, m.block_size, factor, nullptr, b, x, this->factors);
  }
};

// The diagonals of a matrix that serves as it is stored, else null.
template <class Int>
const Diagonals<Int>* ready(const SparseMatrixHandle<Int>& a, const Shape& shape) {
  if (shape.blocks || !a.matrix->values.data) return nullptr;
  const Diagonals<Int>* const d = diagonals_of(*a.matrix);
  // With a unit diagonal the stored one is not needed, so gaps in it are allowed. Null sends the
  // caller on to a plan or to prepare.
  return d && d->in_order && (shape.unit || d->complete) ? d : nullptr;
}

// Calls work(system), where need be with the plan for the use, or one for this call.
template <class T, class Int, class Work>
SparseStatus with_system(const Use& use, const SparseMatrixHandle<Int>& a, T alpha,
                         const Work& work) {
  const Shape shape(a, use.operation, use.matrix);
  const bool conjugated = Complex<T> && use.operation == SparseOp::conjugate_transpose;
  if (const Diagonals<Int>* const d = ready(a, shape))
    return work(System<T, Int>{*a.matrix, *d, nullptr, shape, conjugated, alpha});
  const auto solve = [&](const Rows<Int>& rows) {
    return work(
        System<T, Int>{*rows.matrix, *rows.diagonals, &rows.factors, shape, conjugated, alpha});
  };
  const Plan* plan = a.plan(use);
  // There may be no plan for several right-hand sides where there is one for a single one. Both
  // are Rows for the same operation and matrix, so it serves as well.
  if (!plan) plan = a.plan({Task::trsv, use.operation, use.matrix});
  if (plan) return solve(static_cast<const Rows<Int>&>(*plan));
  Rows<Int> made;
  const SparseStatus status = prepare(a, shape, made);
  return status == SparseStatus::success ? solve(made) : status;
}

template <class T, class Int>
SparseStatus check_solve(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                         const SparseMatrixHandle<Int>* a, const T* b, const T* x,
                         SparseMatrixDescriptor& matrix) {
  using enum SparseFormat;
  const SparseStatus status = check<T>(operation, descriptor, a, {b, x}, {csr, csc, bsr}, matrix);
  // Rests on the order of SparseMatrixKind: the kinds from triangular on can be solved for. A
  // failure of check goes before this one, whatever the kind.
  const bool solvable = matrix.matrix_kind >= SparseMatrixKind::triangular;
  return status == SparseStatus::success && !solvable ? SparseStatus::not_supported : status;
}

template <class T, class Int>
[[gnu::noinline]] SparseStatus solve_with_system(const Use& use, const SparseMatrixHandle<Int>& a,
                                                 T alpha, const T* b, T* x) {
  return with_system(use, a, alpha, [=](const auto& system) {
    Solve<T, Int>{system}(b, x);
    return SparseStatus::success;
  });
}

template <class T, class Int>
SparseStatus solve(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                   const SparseMatrixHandle<Int>* a, T alpha, const T* b, T* x) {
  SparseMatrixDescriptor matrix;
  const SparseStatus status = check_solve(operation, descriptor, a, b, x, matrix);
  if (status != SparseStatus::success) return status;
  const Shape shape(*a, operation, matrix);
  // Diagonal matrices and conjugated solves need what Solve does beside the row loops, so they
  // take the long way even when the rows are ready.
  if (!shape.diagonal && !(Complex<T> && operation == SparseOp::conjugate_transpose))
    if (const Diagonals<Int>* const d = ready(*a, shape)) {  // the short way for small matrices
      solve_entries(shape, *a->matrix, *d, alpha, b, x);
      return SparseStatus::success;
    }
  return solve_with_system({Task::trsv, operation, matrix}, *a, alpha, b, x);
}

template <class T>
constexpr auto copy_matrix = nullptr;
#define COPY(p, T) \
  template <>      \
  constexpr auto copy_matrix<T> = kernel::qel_trans_avx2_qel_##p##omatcopy;
QEL_FOR_SDCZ(COPY)

// Right-hand sides by rows are solved for where they are, as far as they fill registers. Others go
// by rows through work memory, a few registers of them at a time.
template <class T, class Int>
SparseStatus solve_columns(const System<T, Int>& system, MatrixLayout layout, const T* b,
                           int64_t columns, int64_t ldb, T* x, int64_t ldx) {
  constexpr int64_t lanes = Vec<T>::lanes;
  const bool by_columns = layout == MatrixLayout::column_major;
  const MatrixRecord<Int>& m = system.m;
  const int64_t n = int64_t{m.rows} * m.block_size,
                whole = by_columns ? 0 : columns / lanes * lanes;
  // With 4 lanes and 10 columns by rows, whole is 8 and the 2 left go through a strip 4 wide. By
  // columns whole is 0 and the strip is 12 wide, 10 rounded up to full registers. 20 columns reach
  // the limit of 16, which makes one full strip and one with 4 columns and 12 idle lanes. When
  // whole takes all columns, width is 0 and the loop below does not run.
  const int64_t width = std::min(4 * lanes, (columns - whole + lanes - 1) / lanes * lanes);
  T few[256];  // small ones need no memory
  Array<T> strip(few), block;
  if ((n * width > std::ssize(few) && !strip.make(n * width * sizeof(T))) ||
      (system.shape.whole && !block.make(m.block_size * std::max(whole, width) * sizeof(T))))
    return SparseStatus::no_memory;
  if (whole) SolveColumns<T, Int>{system, whole, {b, ldb, 1}, {x, ldx, 1}, block.data}();
  for (int64_t j = whole; j < columns; j += width) {
    const int64_t count = std::min(width, columns - j);
    const char trans = by_columns ? 'T' : 'N';
    // Both copies keep the factor at 1, since alpha travels in the system.
    copy_matrix<T>(by_columns ? 'C' : 'R', trans, n, count, T{1}, b + j * (by_columns ? ldb : 1),
                   ldb, strip.data, width);
    // Idle lanes are computed with the rest, so they get the first column of the strip rather than
    // whatever the memory holds. The copy back takes count columns and drops them.
    for (int64_t i = 0; i < n && count < width; ++i)  // idle lanes: some column once more
      std::fill_n(strip.data + i * width + count, width - count, strip.data[i * width]);
    const Dense<T> s{strip.data, width, 1};
    SolveColumns<T, Int>{system, width, {s.at, width, 1}, s, block.data}();
    copy_matrix<T>('R', trans, n, count, T{1}, strip.data, width, x + j * (by_columns ? ldx : 1),
                   ldx);
  }
  return SparseStatus::success;
}

template <class T, class Int>
SparseStatus solve_columns(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                           const SparseMatrixHandle<Int>* a, T alpha, MatrixLayout layout,
                           const T* b, Int columns, Int ldb, T* x, Int ldx) {
  using enum SparseStatus;
  SparseMatrixDescriptor matrix;
  const SparseStatus status = check_solve(operation, descriptor, a, b, x, matrix);
  if (status != success) return status;
  const int64_t n = int64_t{a->matrix->rows} * a->matrix->block_size;
  const bool by_columns = layout == MatrixLayout::column_major;
  // A stride has to span a whole column or row: 5 rows and 3 columns need at least 5 by columns
  // and 3 by rows.
  if (!known(layout) || columns < 1 || std::min(ldb, ldx) < (by_columns ? n : columns))
    return invalid_value;
  const auto work = [=](const auto& system) {
    // One column whose elements lie side by side is an ordinary vector. By columns that is so
    // whatever the strides; by rows the stride lies between its elements, so both have to be 1.
    if (columns > 1 || (!by_columns && std::max(ldb, ldx) > 1))
      return solve_columns(system, layout, b, columns, ldb, x, ldx);
    Solve<T, Int>{system}(b, x);
    return success;
  };
  return with_system({Task::trsm, operation, matrix}, *a, alpha, work);
}

template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a, HintRecord* hint) {
  const Shape shape(*a, hint->use.operation, hint->use.matrix);
  std::unique_ptr<Rows<Int>> rows(new (std::nothrow) Rows<Int>);
  // A failure leaves the hint without a plan and is not reported here; the solve then prepares
  // rows of its own and returns the status.
  if (rows && prepare(*a, shape, *rows) == SparseStatus::success) hint->plan = std::move(rows);
  return SparseStatus::success;
}

}  // namespace

#define SOLVES(w, Int, p, T)                                                                \
  QEL_EXPORT SparseStatus qel_sparse_##p##_trsv_##w(QEL_SPARSE_TRSV(T, Int)) {              \
    return solve(operation, descriptor, a, alpha, b, x);                                    \
  }                                                                                         \
  QEL_EXPORT SparseStatus qel_sparse_##p##_trsm_##w(QEL_SPARSE_TRSM(T, Int)) {              \
    return solve_columns(operation, descriptor, a, alpha, layout, b, columns, ldb, x, ldx); \
  }
QEL_SPARSE_SDCZ(SOLVES)

QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_trsv)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, bsr_trsv)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, bsr_trsm)
