// Handles over the caller's arrays, copies, and matrices in other forms.

#include "kernel_api/sparse_handles.hpp"
#include "sparse/shared/convert.hpp"

using namespace qel::sparse;

namespace qel::sparse {
namespace {

// The caller's pointers for a compressed matrix, none of them owned.
template <class Int>
struct Arrays {
  // Row i runs from begin[i] up to, but not including, end[i]. With two arrays rows may have gaps
  // between them, and a caller with one array of n + 1 starts can pass it and the same pointer
  // plus one.
  const Int *begin, *end, *index;
  const void* values;
};

// Checks only which pointers are present, not what they point to.
template <class Int>
SparseStatus check_arrays(Int rows, Int columns, const Arrays<Int>& arrays) {
  using enum SparseStatus;
  const auto& [begin, end, index, values] = arrays;
  // Without rows, every pointer has to be null; a stray one is taken as a mistake in the sizes.
  if (rows == 0) return begin || end || index || values ? invalid_value : success;
  if (!begin || !end) return null_pointer;
  // Without columns, begin and end are still required but indices and values are refused.
  // Otherwise values need indices, while indices without values are accepted as a pattern.
  return (columns == 0 ? index || values : values && !index) ? invalid_value : success;
}

// Moves a record built on the stack to the heap. If memory runs out, `kept` is null and the other
// publish() receives that.
template <class Int>
SparseStatus publish(MatrixRecord<Int> m, SparseValueType type, SparseFormat format,
                     SparseMatrixHandle<Int>** out) {
  std::unique_ptr<MatrixRecord<Int>> kept(new (std::nothrow) MatrixRecord<Int>(std::move(m)));
  return publish(std::move(kept), type, format, out);
}

// A matrix by columns comes as its transpose by rows.
template <class Int>
SparseStatus create(SparseMatrixHandle<Int>** out, SparseValueType type, SparseFormat format,
                    uint32_t base, Int rows, Int columns, const Arrays<Int>& arrays, Int block = 1,
                    MatrixLayout layout = {}) {
  if (!out) return SparseStatus::null_pointer;
  // The base is unsigned, so this leaves just 0 and 1.
  if (base > 1 || rows < 0 || columns < 0 || block <= 0) return SparseStatus::invalid_value;
  const SparseStatus status = check_arrays(rows, columns, arrays);
  if (status != SparseStatus::success) return status;
  // The order within a block means nothing for a single element, so layout is looked at only for
  // larger blocks, and blocks of 1 are always recorded as by rows.
  if (block > 1 && !known(layout)) return SparseStatus::invalid_value;
  MatrixRecord<Int> m;
  m.rows = rows, m.cols = columns, m.index_base = base, m.block_size = block;
  m.col_major_blocks = block > 1 && layout == MatrixLayout::column_major;
  // These are views: the caller's arrays must stay alive as long as the record uses them.
  // optimize() may later replace them by a copy.
  m.row_begin = Array<Int>(arrays.begin), m.row_end = Array<Int>(arrays.end);
  m.col_index = Array<Int>(arrays.index), m.values = Array<void>(arrays.values);
  // stored() needs the sizes and arrays above, so it comes after them. It is called with nnz at
  // -1, and its result becomes nnz. A negative result refuses the matrix before any handle is
  // made.
  m.nnz = -1;
  m.nnz = stored(m);
  if (m.nnz < 0) return SparseStatus::invalid_value;
  // Blocks of 1 are the same as CSR, so they are filed as such and use the CSR routines. A BSR
  // handle made here therefore has blocks of at least 2.
  if (format == SparseFormat::bsr && block == 1) format = SparseFormat::csr;
  return publish(std::move(m), type, format, out);
}

// Entries may come without values, but row and column indices are required as soon as there is one
// entry.
template <class Int>
SparseStatus create_coo(SparseMatrixHandle<Int>** out, SparseValueType type, uint32_t base,
                        Int rows, Int columns, Int entries, const Int* row, const Int* column,
                        const void* values) {
  if (!out) return SparseStatus::null_pointer;
  if (base > 1 || rows < 0 || columns < 0 || entries < 0) return SparseStatus::invalid_value;
  // If any of the three sizes is 0 the matrix is empty, and then no array may be given: 5 by 0
  // with a row array is refused.
  if (!(rows && columns && entries) && (row || column || values))
    return SparseStatus::invalid_value;
  if (entries > 0 && !(row && column)) return SparseStatus::null_pointer;
  MatrixRecord<Int> m;
  m.rows = rows, m.cols = columns, m.index_base = base, m.nnz = entries;
  // row_begin takes the row index of each entry here, not the start of a row. row_end stays unset,
  // by which find() tells this form from the compressed ones.
  m.row_begin = Array<Int>(row), m.col_index = Array<Int>(column);
  m.values = Array<void>(values);
  return publish(std::move(m), type, SparseFormat::coo, out);
}

// The descriptor must be valid but has no influence on the copy. It is checked in a local
// variable, so the caller's stays untouched.
template <class Int>
SparseStatus copy(const SparseMatrixHandle<Int>* a, const SparseMatrixDescriptor* descriptor,
                  SparseMatrixHandle<Int>** out) {
  if (!a || !descriptor || !out) return SparseStatus::null_pointer;
  SparseMatrixDescriptor matrix = *descriptor;
  if (const SparseStatus s = check(matrix); s != SparseStatus::success) return s;
  // A handle without a matrix gives null_pointer here, while the conversions and updates answer
  // internal_error.
  if (!a->matrix) return SparseStatus::null_pointer;
  return copy(*a, out);
}

}  // namespace
}  // namespace qel::sparse

// For CSC the sizes are passed in swapped places: a 3 by 5 matrix becomes a record of 5 rows and 3
// columns, with begin and end running over the caller's columns.
#define CREATE(w, Int, p, T)                                                                      \
  QEL_EXPORT SparseStatus qel_sparse_##p##_create_coo_##w##_avx2(QEL_SPARSE_CREATE_COO(T, Int)) { \
    return create_coo(out, value_type_of<T>, base, rows, columns, entries, row, column, values);  \
  }                                                                                               \
  QEL_EXPORT SparseStatus qel_sparse_##p##_create_csr_##w##_avx2(QEL_SPARSE_CREATE(T, Int)) {     \
    return create<Int>(out, value_type_of<T>, SparseFormat::csr, base, rows, columns,             \
                       {begin, end, index, values});                                              \
  }                                                                                               \
  QEL_EXPORT SparseStatus qel_sparse_##p##_create_csc_##w##_avx2(QEL_SPARSE_CREATE(T, Int)) {     \
    return create<Int>(out, value_type_of<T>, SparseFormat::csc, base, columns, rows,             \
                       {begin, end, index, values});                                              \
  }                                                                                               \
  QEL_EXPORT SparseStatus qel_sparse_##p##_create_bsr_##w##_avx2(QEL_SPARSE_CREATE_BSR(T, Int)) { \
    return create<Int>(out, value_type_of<T>, SparseFormat::bsr, base, rows, columns,             \
                       {begin, end, column, values}, block, layout);                              \
  }
QEL_SPARSE_SDCZ(CREATE)

#define HANDLES(w, Int)                                                                        \
  QEL_EXPORT SparseStatus qel_sparse_copy_##w##_avx2(QEL_SPARSE_HANDLE(Int) a,                 \
                                                     const SparseMatrixDescriptor* descriptor, \
                                                     QEL_SPARSE_HANDLE(Int) * out) {           \
    return copy(a, descriptor, out);                                                           \
  }                                                                                            \
  QEL_EXPORT SparseStatus qel_sparse_destroy_##w##_avx2(QEL_SPARSE_HANDLE(Int) a) {            \
    delete a;                                                                                  \
    return a ? SparseStatus::success : SparseStatus::null_pointer;                             \
  }
QEL_SPARSE_WIDTHS(HANDLES)
