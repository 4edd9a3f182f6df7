// Products of a sparse matrix behind a handle with a dense matrix. How the threads share the rows
// shows in no result where op(A) is there by rows, and elsewhere as in products with a vector.
//
// An export calls multiply(), Product finds rows of op(A) or writes them out, and the threads call
// the kernels dense_products.cpp and block_mm.hpp of src/sparse/products for some rows at a time.

#include "core/sparse_rows.hpp"

using namespace qel;
using namespace qel::sparse;

namespace {

// op(A) by rows that follow each other, if the handle has them; null if not.
template <class Int>
const MatrixRecord<Int>* stored_rows(const SparseMatrixHandle<Int>& a, SparseOp operation,
                                     const SparseMatrixDescriptor& matrix) {
  const MatrixRecord<Int>* const m = a.by_rows(operation != SparseOp::none);
  return matrix.matrix_kind == SparseMatrixKind::general && m && follow(*m) ? m : nullptr;
}

// ---- what optimize prepares: op(A) written out ----

template <class Int>
struct Prepared : Plan {
  std::unique_ptr<MatrixRecord<Int>> rows;
};

template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a, HintRecord* hint) {
  const Use& use = hint->use;
  if (!a->may_copy || !a->matrix->values.data || stored_rows(*a, use.operation, use.matrix))
    return SparseStatus::success;
  std::unique_ptr<Prepared<Int>> made(new (std::nothrow) Prepared<Int>);
  if (made)
    made->rows = with_type(
        a->value_type, [&]<class T>(T) { return written_out<T>(*a, use.operation, use.matrix); });
  if (made && made->rows) hint->plan = std::move(made);
  return SparseStatus::success;
}

// ---- products ----

// C := alpha * op(A) * B + beta * C
template <class T, class Int>
struct Product {
  using K = Kernels<T, Int>;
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

  // Where rows of op(A) are at hand, or enough columns pay for writing them out. False where not.
  bool multiply_rows() const {
    if (const Plan* const plan = a.plan({Task::mm, operation, matrix}))
      return multiply(*static_cast<const Prepared<Int>&>(*plan).rows), true;
    if (const MatrixRecord<Int>* const m = stored_rows(a, operation, matrix))
      if (const T* const values = values_of<T>(*m, operation)) return multiply(*m, values), true;
    constexpr Int enough = 6;
    if (columns < enough || !a.matrix->values.data) return false;
    const auto made = written_out<T>(a, operation, matrix);
    if (made) multiply(*made);
    return made != nullptr;
  }

  void multiply(const MatrixRecord<Int>& m) const {
    multiply(m, static_cast<const T*>(m.values.data));
  }
  void multiply(const MatrixRecord<Int>& m, const T* values) const {
    const Int base = m.index_base, *const begin = m.row_begin.data,
              *const column = m.col_index.data;
    const Pieces<Int> pieces(begin, m.rows, (int64_t{begin[m.rows]} - base) * columns);
    const int64_t some = columns_at_a_time(m);
    const int64_t parts = pieces.count * ((columns + some - 1) / some);
    const auto multiply_part = [&](int64_t k) {
      const int64_t i = k % pieces.count, j = k / pieces.count * some;
      const Int first = pieces[i], last = pieces[i + 1], n = std::min(some, columns - j);
      if (m.block_size > 1)
        K::bsr_ng_n_mm_rows(first, last, m.rows, columns, m.block_size, m.col_major_blocks, begin,
                            column, values, alpha, by_columns, b, ldb, beta, c, ldc, base);
      else if (by_columns)
        K::csr_ng_n_mm_f_ker(first, last, n, alpha, values, column, begin, begin + 1,
                             b + j * ldb - base, ldb, c + j * ldc, ldc, beta, base);
      else
        K::csr_ng_n_mm_c_ker(first, last, columns, alpha, values, column, begin, begin + 1, b, ldb,
                             c, ldc, beta, base);
    };
    parts == 1 ? multiply_part(0) : threads::run(parts, multiply_part);
  }
  // Rows may reach for distant rows of B: the caches have to hold what lies between, of as many
  // columns as go together.
  int64_t columns_at_a_time(const MatrixRecord<Int>& m) const {
    if (!by_columns || m.block_size > 1 || !m.rows) return columns;
    constexpr int64_t cached = 8 << 20, samples = 64;
    int64_t reach = 0;
    for (int64_t i = 0; i < samples; ++i) {
      const int64_t r = m.rows * i / samples;
      const auto from = m.col_index.data - m.index_base;
      if (m.row_begin.data[r] >= m.row_end.data[r]) continue;
      const auto [low, high] =
          std::minmax_element(from + m.row_begin.data[r], from + m.row_end.data[r]);
      reach += *high - *low;
    }
    const int64_t fit = cached / (reach / samples * sizeof(T) + 1) + 1;
    const int64_t times = (columns + fit - 1) / fit;
    return std::max<int64_t>((columns / times + 3) & -4, 4);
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
  const Product<T, Int> product{operation, matrix, *a,   alpha, by_columns, b,
                                columns,   ldb,    beta, c,     ldc};
  if (columns > 1 && product.multiply_rows()) return SparseStatus::success;
  return product.multiply_singly(length, depth);
}

}  // namespace

#define PRODUCT(w, Int, p, T)                                                                  \
  QEL_EXPORT SparseStatus qel_sparse_##p##_mm_##w(QEL_SPARSE_MM(T, Int)) {                     \
    return multiply<T, Int>(operation, descriptor, a, alpha, layout, b, columns, ldb, beta, c, \
                            ldc);                                                              \
  }
QEL_SPARSE_SDCZ(PRODUCT)

QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_mm)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, bsr_mm)
