// Products of a sparse matrix behind a handle with a dense matrix. How the threads share the rows
// shows in no result of the first road, and in the second one as in products with a vector.

#include "kernel_api/sparse_mm.hpp"

#include "core/sparse.hpp"
#include "sparse/handles/convert.hpp"

using namespace qel;
using namespace qel::sparse;

#define FOR_KERNELS(M, w, Int, p, T)                             \
  M(int32_t, csr_ng_n_mm_c_ker, w, p, QEL_SPARSE_CSR_MM(T, Int)) \
  M(int32_t, csr_ng_n_mm_f_ker, w, p, QEL_SPARSE_CSR_MM(T, Int)) \
  M(int32_t, bsr_ng_n_mm_rows, w, p, QEL_SPARSE_BSR_MM(T, Int))
QEL_SPARSE_KERNELS

namespace {

// C := alpha * op(A) * B + beta * C
template <class T, class Int>
struct Product : Kernels<T, Int> {
  SparseOp operation;
  const SparseMatrixDescriptor& matrix;
  const SparseMatrixHandle<Int>& a;
  T alpha;
  bool by_columns;
  const T* b;
  Int columns, ldb;
  T beta;
  T* c;
  Int ldc;

  // Rows of op(A) as they are stored; null when they are not at hand.
  const MatrixRecord<Int>* rows() const {
    const MatrixRecord<Int>* m = a.by_rows(operation != SparseOp::none);
    const bool whole =
        matrix.matrix_kind == SparseMatrixKind::general && m && follow(*m) && values_of(*m);
    return whole ? m : nullptr;
  }
  const T* values_of(const MatrixRecord<Int>& m) const {
    return sparse::values_of<T>(m, operation);
  }

  void multiply(const MatrixRecord<Int>& m) const {
    const Int base = m.index_base, *const begin = m.row_begin.data,
              *const column = m.col_index.data;
    const T* const values = values_of(m);
    const Pieces<Int> pieces(begin, m.rows, (int64_t{begin[m.rows]} - base) * columns);
    // Rows may reach for any row of B: by columns the caches have to hold as many as go together.
    constexpr int64_t cached = 8 << 20;
    const int64_t fit = cached / (int64_t{m.cols} * sizeof(T) + 1) & -4;
    const bool in_panels = by_columns && a.format != SparseFormat::bsr;
    const int64_t some =
        in_panels ? std::min<int64_t>(std::max<int64_t>(fit, 4), columns) : columns;
    const int64_t panels = (columns + some - 1) / some;
    threads::run(pieces.count * panels, [&](int64_t k) {
      const int64_t i = k % pieces.count, j = k / pieces.count * some;
      const Int first = pieces[i], last = pieces[i + 1], n = std::min(some, columns - j);
      if (a.format == SparseFormat::bsr)
        this->bsr_ng_n_mm_rows(first, last, m.rows, columns, m.block_size, m.col_major_blocks,
                               begin, column, values, alpha, by_columns, b, ldb, beta, c, ldc,
                               base);
      else if (by_columns)
        this->csr_ng_n_mm_f_ker(first, last, n, alpha, values, column, begin, begin + 1,
                                b + j * ldb - base, ldb, c + j * ldc, ldc, beta, base);
      else
        this->csr_ng_n_mm_c_ker(first, last, columns, alpha, values, column, begin, begin + 1, b,
                                ldb, c, ldc, beta, base);
    });
  }

  // Column by column, in work memory: C changes when all of them are there.
  SparseStatus multiply_singly(int64_t length, int64_t depth) const {
    const int64_t size = length * columns;
    Array<T> result, x;
    if (!result.make(size * sizeof(T)) || !(by_columns || x.make(depth * sizeof(T))))
      return SparseStatus::no_memory;
    const int64_t row = by_columns ? 1 : ldc, across = by_columns ? ldc : 1;
    for (Int j = 0; j < columns; ++j) {
      T* const y = result.data + j * length;
      if (!is_zero(beta))
        for (int64_t i = 0; i < length; ++i) y[i] = c[i * row + j * across];
      if (!by_columns)
        for (int64_t i = 0; i < depth; ++i) x.data[i] = b[i * ldb + j];
      const SparseStatus status = multiply_vector<T, Int>(
          operation, &matrix, &a, alpha, by_columns ? b + int64_t{j} * ldb : x.data, beta, y);
      if (status != SparseStatus::success) return status;
    }
    for (Int j = 0; j < columns; ++j)
      for (int64_t i = 0; i < length; ++i) c[i * row + j * across] = result.data[j * length + i];
    return SparseStatus::success;
  }
};

// op(A) as its descriptor tells it, by rows in arrays of its own. Not for diagonals.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> meant(const SparseMatrixHandle<Int>& a, SparseOp operation,
                                         const SparseMatrixDescriptor& d) {
  using enum SparseMatrixKind;
  const MatrixRecord<Int>& m = *a.matrix;
  const bool by_columns = a.format == SparseFormat::csc, turned = operation != SparseOp::none;
  const bool conjugated = operation == SparseOp::conjugate_transpose;
  const bool unit = d.diag == SparseDiag::unit, lower = d.fill == SparseFill::lower;
  const bool one_triangle = d.matrix_kind == symmetric || d.matrix_kind == hermitian;
  const bool all = d.matrix_kind == general || (one_triangle && d.fill == SparseFill::full);
  const bool mirrors = one_triangle && !all;
  const auto entries = [&](const auto& take) {
    for_entries<false>(m, [&](int64_t line, int64_t index, int64_t from) {
      const int64_t r = by_columns != turned ? index : line,
                    c = by_columns != turned ? line : index;
      const bool below = turned ? r < c : c < r;  // in A
      if (r == c ? unit : !all && below != lower) return;
      take(r, c, from, conjugated);
      if (mirrors && r != c) take(c, r, from, conjugated != (d.matrix_kind == hermitian));
    });
    for (int64_t r = 0; unit && r < m.rows; ++r) take(r, r, int64_t{-1}, false);
  };
  int64_t count = 0;
  entries([&](auto&&...) { ++count; });
  const bool across = by_columns != turned;
  auto made = new_rows<Int>(across ? m.cols : m.rows, across ? m.rows : m.cols, m.index_base, 1,
                            count, sizeof(T));
  if (!made) return nullptr;
  const T* const old = static_cast<const T*>(m.values.data);
  T* const value = static_cast<T*>(made->values.data);
  sort_into_groups(made->rows, m.index_base, made->row_begin.data, entries,
                   [&, column = made->col_index.data, base = m.index_base](
                       int64_t to, int64_t c, int64_t from, bool turn) {
                     column[to] = c + base;
                     value[to] = from < 0 ? T{1} : turn ? conj(old[from]) : old[from];
                   });
  return made;
}

template <class T, class Int>
SparseStatus multiply(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                      const SparseMatrixHandle<Int>* a, T alpha, MatrixLayout layout, const T* b,
                      Int columns, Int ldb, T beta, T* c, Int ldc) {
  using enum SparseFormat;
  SparseMatrixDescriptor matrix;
  const SparseStatus status = check<T>(operation, descriptor, a, {b, c}, {csr, csc, bsr}, matrix);
  if (status != SparseStatus::success) return status;
  const bool by_columns = layout == MatrixLayout::column_major;
  if (!by_columns && layout != MatrixLayout::row_major) return SparseStatus::invalid_value;
  const MatrixRecord<Int>& m = *a->matrix;
  int64_t length = int64_t{m.rows} * m.block_size, depth = int64_t{m.cols} * m.block_size;
  if ((operation != SparseOp::none) != (a->format == csc)) std::swap(length, depth);
  if (columns < 1 || ldb < (by_columns ? depth : columns) || ldc < (by_columns ? length : columns))
    return SparseStatus::invalid_value;
  const Product<T, Int> product{{}, operation, matrix, *a,   alpha, by_columns,
                                b,  columns,   ldb,    beta, c,     ldc};
  if (const auto* rows = columns > 1 ? product.rows() : nullptr) {
    product.multiply(*rows);
    return SparseStatus::success;
  }
  // From some columns on it pays to put op(A) into rows for this call.
  const bool diagonal = matrix.matrix_kind == SparseMatrixKind::diagonal ||
                        matrix.matrix_kind == SparseMatrixKind::block_diagonal;
  if (columns >= 6 && a->format != bsr && !diagonal && m.values.data)
    if (const auto made = meant<T>(*a, operation, matrix)) {
      Product<T, Int>{{}, SparseOp::none, matrix, *a,   alpha, by_columns,
                      b,  columns,        ldb,    beta, c,     ldc}
          .multiply(*made);
      return SparseStatus::success;
    }
  return product.multiply_singly(length, depth);
}

}  // namespace

#define PRODUCT(w, Int, p, T)                                                                  \
  QEL_EXPORT SparseStatus qel_sparse_##p##_mm_##w(QEL_SPARSE_MM(T, Int)) {                     \
    return multiply<T, Int>(operation, descriptor, a, alpha, layout, b, columns, ldb, beta, c, \
                            ldc);                                                              \
  }
QEL_SPARSE_SDCZ(PRODUCT)
