// Triangular solves with a sparse matrix behind a handle, row by row on one thread.

#include "core/sparse.hpp"
#include "core_api/lapack.hpp"
#include "kernel_api/sparse_solves.hpp"
#include "sparse/handles/convert.hpp"
#include "sparse/orders.hpp"

using namespace qel;
using namespace qel::sparse;

#define FOR_KERNELS(M, w, Int, p, T)                               \
  M(int32_t, csr_ntd_sv_ker, w, p, QEL_SPARSE_SV_DIAGONAL(T, Int)) \
  M(int32_t, bsr_ntl_sv_ker, w, p, QEL_SPARSE_BSR_SV_ROW(T, Int))  \
  M(int32_t, bsr_ntu_sv_ker, w, p, QEL_SPARSE_BSR_SV_ROW(T, Int))  \
  M(int32_t, bsr_ntd_sv_ker, w, p, QEL_SPARSE_BSR_SV_DIAGONAL(T, Int))
QEL_SPARSE_KERNELS

namespace {

// What a call solves with.
struct Shape {
  bool turned, upper, unit;  // of op(A)
  bool diagonal;             // alone
  bool by_columns;           // those of op(A) are at hand, and no plan could keep its rows
  bool blocks, whole;        // those on the diagonal may count whole

  template <class Int>
  Shape(const SparseMatrixHandle<Int>& a, SparseOp operation, const SparseMatrixDescriptor& matrix)
      : turned(operation != SparseOp::none),
        upper((matrix.fill != SparseFill::lower) != turned),
        unit(matrix.diag == SparseDiag::unit),
        blocks(a.format == SparseFormat::bsr) {
    using Kind = SparseMatrixKind;
    const Kind kind = matrix.matrix_kind;
    diagonal = kind == Kind::diagonal || kind == Kind::block_diagonal;
    by_columns = !blocks && (a.format == SparseFormat::csc) != turned && !diagonal;
    whole = blocks && (kind == Kind::block_triangular || kind == Kind::block_diagonal);
  }
};

// The rows of op(A) as the kernels take them, or its columns; with the diagonal alone those of A as
// they are stored.
template <class Int>
struct Rows : Plan {
  const MatrixRecord<Int>* matrix;
  std::unique_ptr<MatrixRecord<Int>> own;  // where the handle does not have them so
  Array<Int> order, at;
  DiagBlockFactors diagonal;

  bool has_diagonal(int64_t r) const {
    const MatrixRecord<Int>& m = *matrix;
    return at.data[r] < m.row_end.data[r] - m.index_base &&
           m.col_index.data[at.data[r]] - m.index_base == r;
  }
  // Finds the first entry of each row that is not left of the diagonal. False when entries behind
  // it are not right of the diagonal.
  bool find_diagonal() {
    const MatrixRecord<Int>& m = *matrix;
    const Int* const column = m.col_index.data;
    if (!column) return false;
    for (int64_t r = 0; r < m.rows; ++r) {
      const Int end = m.row_end.data[r] - m.index_base, own = r + m.index_base;
      Int p = m.row_begin.data[r] - m.index_base;
      while (p < end && column[p] < own) ++p;
      at.data[r] = p;
      for (p += has_diagonal(r); p < end; ++p)
        if (column[p] <= own) return false;
    }
    return true;
  }
};

// Ascending columns, where elements that stand twice are added up.
template <class Int>
std::unique_ptr<MatrixRecord<Int>> in_order(const MatrixRecord<Int>& m, SparseValueType type) {
  const auto layout = m.col_major_blocks ? MatrixLayout::column_major : MatrixLayout::row_major;
  auto rows = compressed(m, type, true);
  if (rows) rows = compressed(*rows, type, true);
  return rows ? reblocked(*rows, type, m.block_size, layout) : nullptr;
}

// Reciprocals of the diagonal, or the factors of its blocks. False when refused.
template <class T, class Int>
bool prepare_blocks(Rows<Int>& rows, bool whole) {
  const MatrixRecord<Int>& m = *rows.matrix;
  const int64_t n = m.block_size, area = n * n;
  DiagBlockFactors& d = rows.diagonal;
  if (whole ? !d.factors.make(m.rows * area * sizeof(T)) ||
                  !d.pivots.make(m.rows * n * sizeof(int64_t))
            : !d.reciprocals.make(m.rows * n * sizeof(T)))
    return false;
  for (int64_t r = 0; r < m.rows; ++r) {
    const T* const block = static_cast<const T*>(m.values.data) + rows.at.data[r] * area;
    if (whole) {
      T* const factors = static_cast<T*>(d.factors.data) + r * area;
      int64_t info = 0;
      std::copy_n(block, area, factors);
      core::Lu<T>::factor(&n, &n, factors, &n, d.pivots.data + r * n, &info);
    } else {
      for (int64_t i = 0; i < n; ++i)
        static_cast<T*>(d.reciprocals.data)[r * n + i] = quotient(T{1}, block[i * (n + 1)]);
    }
  }
  return true;
}

template <class Int>
SparseStatus prepare(const SparseMatrixHandle<Int>& a, const Shape& shape,
                     std::unique_ptr<Rows<Int>>& rows) {
  using enum SparseStatus;
  if (!a.matrix->values.data && a.matrix->col_index.data) return not_supported;
  rows.reset(new (std::nothrow) Rows<Int>);
  if (!rows) return no_memory;
  const auto use = [&](std::unique_ptr<MatrixRecord<Int>> made) {
    rows->own = std::move(made);
    return rows->matrix = rows->own.get();
  };
  rows->matrix = shape.diagonal || shape.by_columns ? a.matrix.get() : a.by_rows(shape.turned);
  if (!rows->matrix && !use(compressed(*a.matrix, a.value_type, true))) return no_memory;
  const int64_t n = rows->matrix->rows;
  if (!rows->at.make(n * sizeof(Int)) || !rows->order.make(n * sizeof(Int))) return no_memory;
  for (int64_t r = 0; r < n; ++r) rows->order.data[shape.upper ? n - 1 - r : r] = r;
  if (!rows->find_diagonal()) {
    if (!use(in_order(*rows->matrix, a.value_type))) return no_memory;
    rows->find_diagonal();
  }
  if (shape.unit) return success;
  for (int64_t r = 0; r < n; ++r)
    if (!rows->has_diagonal(r)) return invalid_value;
  const bool prepared = !shape.blocks || with_type(a.value_type, [&]<class T>(T) {
    return prepare_blocks<T>(*rows, shape.whole);
  });
  return prepared ? success : no_memory;
}

template <class T, class Int>
struct Solve : Kernels<T, Int> {
  const Rows<Int>& rows;
  Shape shape;
  bool conjugated;
  T alpha;
  const MatrixRecord<Int>& m = *rows.matrix;
  const T* values = static_cast<const T*>(m.values.data);

  void operator()(const T* b, T* x) const {
    if (!conjugated) return solve(alpha, b, x);
    const int64_t n = int64_t{m.rows} * m.block_size;
    for (int64_t i = 0; i < n; ++i) x[i] = conj(b[i]);
    solve(conj(alpha), x, x);
    for (int64_t i = 0; i < n; ++i) x[i] = conj(x[i]);
  }

  static constexpr int64_t strip = 8;
  bool in_strips() const { return !shape.blocks && !shape.diagonal; }
  // Up to `strip` columns at once, which lie side by side; x may be b.
  template <class Count>
  void columns(Count count, const T* b, int64_t ldb, T* x, int64_t ldx) const {
    const auto own = [this](T a) { return conjugated ? conj(a) : a; };
    if (shape.by_columns)
      for (int64_t i = 0; i < m.rows; ++i)
        for (int64_t j = 0; j < count; ++j) x[i * ldx + j] = mul(alpha, b[i * ldb + j]);
    for (int64_t k = 0; k < m.rows; ++k) {
      const int64_t r = rows.order.data[k], at = rows.at.data[r];
      const int64_t begin = m.row_begin.data[r] - m.index_base,
                    end = m.row_end.data[r] - m.index_base;
      const bool behind = shape.upper != shape.by_columns;
      const int64_t from = behind ? at + rows.has_diagonal(r) : begin, to = behind ? end : at;
      T left[strip];
      for (int64_t j = 0; j < count; ++j)
        left[j] = shape.by_columns ? x[r * ldx + j] : mul(alpha, b[r * ldb + j]);
      const auto divide = [&] {
        for (int64_t j = 0; j < count && !shape.unit; ++j)
          left[j] = quotient(left[j], own(values[at]));
        for (int64_t j = 0; j < count; ++j) x[r * ldx + j] = left[j];
      };
      if (shape.by_columns) divide();
      for (int64_t p = from; p < to; ++p) {
        T* const other = x + (m.col_index.data[p] - m.index_base) * ldx;
        const T value = -own(values[p]);
        if (shape.by_columns)
          for (int64_t j = 0; j < count; ++j)
            other[j] = add_product<true>(other[j], value, left[j]);
        else
          for (int64_t j = 0; j < count; ++j) left[j] = add_product<true>(left[j], value, other[j]);
      }
      if (!shape.by_columns) divide();
    }
  }

 private:
  void solve(T factor, const T* b, T* x) const {
    if (shape.diagonal)
      shape.blocks ? divide_blocks(factor, b, x) : divide(factor, b, x);
    else if (shape.by_columns)
      solve_by_columns(factor, b, x);
    else if (shape.upper)
      shape.blocks ? solve_blocks(this->bsr_ntu_sv_ker, m.row_end.data, factor, b, x)
                   : solve_rows<true>(factor, b, x);
    else
      shape.blocks ? solve_blocks(this->bsr_ntl_sv_ker, m.row_begin.data, factor, b, x)
                   : solve_rows<false>(factor, b, x);
  }
  // What csr_ntl_sv_ker and csr_ntu_sv_ker do for a row, without a call for each.
  template <bool upper>
  [[gnu::flatten]] void solve_rows(T alpha, const T* b, T* x) const {
    const Int base = m.index_base;
    const T* const solved = x - base;
    const Int* const columns = m.col_index.data;
    for (int64_t k = 0; k < m.rows; ++k) {
      const int64_t r = upper ? m.rows - 1 - k : k, diagonal = rows.at.data[r];
      int64_t from, to;
      if (upper) {
        to = int64_t{m.row_end.data[r]} - base;
        from = diagonal < to && columns[diagonal] - base == r ? diagonal + 1 : diagonal;
      } else {
        from = int64_t{m.row_begin.data[r]} - base, to = diagonal;
      }
      const Row<T, Int> row{values + from, columns + from, to - from};
      fetch_next(row, upper);
      T left = std::same_as<T, ComplexDouble> ? rounded_product(alpha, b[r]) : mul(alpha, b[r]);
      if constexpr (Complex<T>)
        left = subtract_in_four(row, solved, left);
      else if constexpr (std::same_as<T, double>)
        left = subtract_fours<upper>(row, solved, left);
      else
        left = subtract<in_lanes<T>(8), upper>(row, solved, left);
      store_whole(x + r, shape.unit ? left : quotient(left, values[diagonal]));
    }
  }
  // Each unknown leaves the later ones as soon as it is found.
  void solve_by_columns(T factor, const T* b, T* x) const {
    const Int base = m.index_base;
    for (int64_t i = 0; i < m.rows; ++i) x[i] = mul(factor, b[i]);
    for (int64_t k = 0; k < m.rows; ++k) {
      const int64_t c = rows.order.data[k], at = rows.at.data[c];
      const int64_t from = shape.upper ? m.row_begin.data[c] - base : at + rows.has_diagonal(c),
                    to = shape.upper ? at : m.row_end.data[c] - base;
      if (!shape.unit) x[c] = quotient(x[c], values[at]);
      const T found = -x[c];
      for (int64_t p = from; p < to; ++p) {
        T& left = x[m.col_index.data[p] - base];
        left = add_product<true>(left, values[p], found);
      }
    }
  }
  void divide(T factor, const T* b, T* x) const {
    for (Int r = 0; r < m.rows; ++r)
      this->csr_ntd_sv_ker(shape.unit, r, factor, values, nullptr, nullptr, rows.at.data, b, x);
  }
  // A diagonal block that is not stored is 1, as whole ones are with a unit diagonal.
  void solve_blocks(const auto& kernel, const Int* ends, T factor, const T* b, T* x) const {
    for (Int k = 0; k < m.rows; ++k) {
      const bool whole = shape.whole || !rows.has_diagonal(rows.order.data[k]);
      kernel(shape.unit, k, m.block_size, m.col_major_blocks, factor, values, m.col_index.data,
             ends, rows.order.data, rows.at.data, b, x, m.index_base, &rows.diagonal,
             whole ? SparseMatrixKind::block_triangular : SparseMatrixKind::triangular, false);
    }
  }
  void divide_blocks(T factor, const T* b, T* x) const {
    const int64_t n = int64_t{m.rows} * m.block_size;
    const T* const reciprocals = static_cast<const T*>(rows.diagonal.reciprocals.data);
    if (shape.unit || !shape.whole) {
      for (int64_t i = 0; i < n; ++i) {
        const T left = mul(factor, b[i]);
        x[i] = shape.unit ? left : mul(left, reciprocals[i]);
      }
      return;
    }
    const char trans = m.col_major_blocks != shape.turned ? 'N' : 'T';
    for (Int r = 0; r < m.rows; ++r)
      this->bsr_ntd_sv_ker(trans, r, m.block_size, factor, nullptr, b, x, &rows.diagonal);
  }
};

// Calls work(solve) with the plan that is given, or one for this call.
template <class T, class Int, class Work>
SparseStatus with_solve(SparseOp operation, const SparseMatrixDescriptor& matrix,
                        const SparseMatrixHandle<Int>& a, T alpha, const Plan* plan,
                        const Work& work) {
  const Shape shape(a, operation, matrix);
  std::unique_ptr<Rows<Int>> made;
  if (!plan) {
    const SparseStatus status = prepare(a, shape, made);
    if (status != SparseStatus::success) return status;
    plan = made.get();
  }
  const bool conjugated = Complex<T> && operation == SparseOp::conjugate_transpose;
  return work(Solve<T, Int>{{}, static_cast<const Rows<Int>&>(*plan), shape, conjugated, alpha});
}

template <class T, class Int>
SparseStatus check_solve(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                         const SparseMatrixHandle<Int>* a, const T* b, const T* x,
                         SparseMatrixDescriptor& matrix) {
  using enum SparseFormat;
  const SparseStatus status = check<T>(operation, descriptor, a, {b, x}, {csr, csc, bsr}, matrix);
  const bool solvable = matrix.matrix_kind >= SparseMatrixKind::triangular;
  return status == SparseStatus::success && !solvable ? SparseStatus::not_supported : status;
}

template <class T, class Int>
SparseStatus solve(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                   const SparseMatrixHandle<Int>* a, T alpha, const T* b, T* x) {
  SparseMatrixDescriptor matrix;
  const SparseStatus status = check_solve(operation, descriptor, a, b, x, matrix);
  if (status != SparseStatus::success) return status;
  const auto work = [=](const auto& solve) {
    solve(b, x);
    return SparseStatus::success;
  };
  return with_solve(operation, matrix, *a, alpha, a->plan({Task::trsv, operation, matrix}), work);
}

// Some columns at once, by rows: those of a matrix by columns go through a strip of their own.
// Blocks and diagonals take one column after the other, in a vector of their own if they lie by
// rows.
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
  if (!known(layout) || columns < 1 || std::min(ldb, ldx) < (by_columns ? n : columns))
    return invalid_value;
  const auto work = [=](const auto& solve) {
    constexpr int64_t strip = std::decay_t<decltype(solve)>::strip;
    if (solve.in_strips() && columns > 2) {
      Array<T> some;
      if (by_columns && !some.make(n * strip * sizeof(T))) return no_memory;
      for (int64_t j = 0; j < columns; j += strip) {
        const int64_t count = std::min<int64_t>(strip, columns - j);
        const auto call = [&](const T* b, int64_t ldb, T* x, int64_t ldx) {
          count == strip ? solve.columns(std::integral_constant<int64_t, strip>{}, b, ldb, x, ldx)
                         : solve.columns(count, b, ldb, x, ldx);
        };
        if (!by_columns) {
          call(b + j, ldb, x + j, ldx);
          continue;
        }
        T* const s = some.data;
        for (int64_t i = 0; i < n; ++i)
          for (int64_t c = 0; c < count; ++c) s[i * count + c] = b[(j + c) * ldb + i];
        call(s, count, s, count);
        for (int64_t i = 0; i < n; ++i)
          for (int64_t c = 0; c < count; ++c) x[(j + c) * ldx + i] = s[i * count + c];
      }
      return success;
    }
    Array<T> column;
    if (!by_columns && !column.make(n * sizeof(T))) return no_memory;
    for (int64_t j = 0; j < columns; ++j) {
      if (by_columns) {
        solve(b + j * ldb, x + j * ldx);
        continue;
      }
      for (int64_t i = 0; i < n; ++i) column.data[i] = b[i * ldb + j];
      solve(column.data, column.data);
      for (int64_t i = 0; i < n; ++i) x[i * ldx + j] = column.data[i];
    }
    return success;
  };
  const Plan* const plan = a->plan({Task::trsm, operation, matrix, layout, columns});
  return with_solve(operation, matrix, *a, alpha,
                    plan ? plan : a->plan({Task::trsv, operation, matrix}), work);
}

template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a, HintRecord* hint) {
  std::unique_ptr<Rows<Int>> rows;
  const Shape shape(*a, hint->use.operation, hint->use.matrix);
  if (prepare(*a, shape, rows) == SparseStatus::success) hint->plan = std::move(rows);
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
