// The arrays behind a handle, and changes of their values.

#include "kernel_api/sparse_handles.hpp"
#include "sparse/shared/convert.hpp"

using namespace qel::sparse;

namespace qel::sparse {
namespace {

// A matrix by columns gives the sizes of its transpose.
template <class T, class Int>
SparseStatus export_arrays(const SparseMatrixHandle<Int>* a, SparseFormat format, uint32_t* base,
                           MatrixLayout* layout, Int* rows, Int* columns, Int* block, Int** begin,
                           Int** end, Int** index, T** values) {
  // The loop converts pointers of different types to const void* so that one test covers them. It
  // and the later checks run before any output is written, so a refused call leaves the caller's
  // variables as they were.
  for (const void* given : std::initializer_list<const void*>{a, base, layout, rows, columns, block,
                                                              begin, end, index, values})
    if (!given) return SparseStatus::null_pointer;
  // create() files a BSR matrix with blocks of 1 as CSR, so an export as BSR has to accept a CSR
  // handle too and then reports the record's block size. The reverse is refused: a BSR handle
  // cannot be exported as CSR without convert_csr().
  const bool in_blocks = a->format == SparseFormat::csr && format == SparseFormat::bsr;
  if (a->format != format && !in_blocks) return SparseStatus::invalid_value;
  if (!a->matrix) return SparseStatus::internal_error;
  // The caller gets the record's own pointers, not copies, with indices still in the base that is
  // reported.
  const MatrixRecord<Int>& m = *a->matrix;
  *base = m.index_base, *rows = m.rows, *columns = m.cols, *block = m.block_size;
  *layout = m.col_major_blocks ? MatrixLayout::column_major : MatrixLayout::row_major;
  *begin = m.row_begin.data, *end = m.row_end.data, *index = m.col_index.data;
  *values = static_cast<T*>(m.values.data);
  return SparseStatus::success;
}

// Where the first element of that row and column lies in `values`; -1 when it is not stored.
template <class Int>
int64_t find(const MatrixRecord<Int>& m, int64_t row, int64_t column) {
  // The result is an offset in elements, not in blocks, and row and column are given in the
  // matrix's own index base.
  const Int* const index = m.col_index.data;
  // A matrix may hold a pattern without values; then there is nothing to point at.
  if (!m.values.data) return -1;
  // create_coo() leaves row_end unset, and that marks the form here: row_begin then holds one row
  // index for each entry. Both sides are in the same base, so none is subtracted. Of duplicates,
  // the first is found.
  if (!m.row_end.data) {
    for (int64_t i = 0; i < m.nnz; ++i)
      if (m.row_begin.data[i] == row && index[i] == column) return i;
    return -1;
  }
  // With base 1, blocks of 2, row 4 and column 3, r is 3 and c is 2: block row 1, block column 1,
  // and within the block row 1, column 0. If that is block i, the offset is (2i + 1) * 2 + 0 = 4i
  // + 2 by rows and (2i + 0) * 2 + 1 = 4i + 1 by columns.
  const int64_t base = m.index_base, block = m.block_size, r = row - base, c = column - base;
  // Negative values must go before the divisions: row 0 in base 1 gives r = -1, and -1 / 2 is 0,
  // which would pass for the first block row. A column too far right needs no test, as it simply
  // matches no stored index.
  if (r < 0 || c < 0 || r / block >= m.rows) return -1;
  const int64_t end = m.ends()[r / block] - base;
  // Every block of the row is compared until one matches, so the column indices need not be
  // sorted.
  for (int64_t i = m.row_begin.data[r / block] - base; i < end; ++i)
    if (index[i] - base == c / block)
      return (i * block + (m.col_major_blocks ? c : r) % block) * block +
             (m.col_major_blocks ? r : c) % block;
  return -1;
}

// Only an element that is already stored can be changed; the pattern stays as it is. For BSR, row
// and column count elements, not blocks.
template <class T, class Int>
SparseStatus set_value(SparseMatrixHandle<Int>* a, Int row, Int column, T value) {
  using enum SparseStatus;
  if (!a) return null_pointer;
  if (row < 0 || column < 0) return invalid_value;
  if (!a->matrix) return internal_error;
  // The values are kept without a type, so this test is what makes the cast below valid.
  if (a->value_type != value_type_of<T>) return invalid_value;
  // A CSC handle holds the transpose by rows, so the caller's column is the record's row.
  if (a->format == SparseFormat::csc) std::swap(row, column);
  const int64_t at = find(*a->matrix, row, column);
  if (at < 0) return invalid_value;
  // If the record still views the caller's arrays, this writes into the caller's memory.
  static_cast<T*>(a->matrix->values.data)[at] = value;
  // What was made from the old values no longer matches the matrix.
  a->drop_derived();
  return success;
}

// Replaces all values at once, in the order in which they are stored. Lists of single positions
// are refused, and so are COO and CSC handles.
template <class T, class Int>
SparseStatus update_values(SparseMatrixHandle<Int>* a, Int count, const Int* rows,
                           const Int* columns, const T* values) {
  using enum SparseStatus;
  if (!a) return null_pointer;
  if (count < 0) return invalid_value;
  if (rows || columns) return not_supported;
  if (a->format != SparseFormat::csr && a->format != SparseFormat::bsr) return not_supported;
  if (!a->matrix) return internal_error;
  MatrixRecord<Int>& m = *a->matrix;
  // Each stored block has block_size squared values: 3 blocks of 2 give n = 12. A count of 12 is
  // then accepted, and so is 0, which stands for all of them; 4 is not.
  const int64_t n = stored(m) * m.block_size * m.block_size;
  if ((count && count != n) || a->value_type != value_type_of<T>) return invalid_value;
  if (!values && n) return null_pointer;
  // While the index arrays are the caller's, the new values are only viewed as well, and the
  // caller must keep them alive. Once the record has arrays of its own, they are copied instead,
  // into memory made here if the matrix had no values so far.
  if (n && !m.row_begin.own) {
    m.values = Array<void>(values);
  } else if (n) {
    if (!m.values.data && !m.values.make(n * sizeof(T))) return no_memory;
    std::copy_n(values, n, static_cast<T*>(m.values.data));
  }
  // Derived data and hints go even when n is 0. After this call optimize() has nothing to prepare
  // until hints are set again.
  a->drop_derived();
  a->drop_hints();
  return success;
}

// The parameters that are not 0 at first.
template <class Int>
SparseStatus ee_init(Int* parameters) {
  // A null pointer gives invalid_value here, not null_pointer as in the functions above.
  if (!parameters) return SparseStatus::invalid_value;
  // The caller's array must have room for 128 entries. The fill comes first, since it would wipe
  // out the three values set after it.
  std::fill_n(parameters, 128, 0);
  parameters[1] = 6, parameters[5] = 512, parameters[6] = 1;
  return SparseStatus::success;
}

}  // namespace
}  // namespace qel::sparse

// The CSC export passes columns and rows in swapped places, which undoes the transposing of the
// record. CSR and CSC callers get no layout or block size, so locals take these and satisfy the
// null test.
#define VALUES(w, Int, p, T)                                                                       \
  QEL_EXPORT SparseStatus qel_sparse_##p##_export_csr_##w##_avx2(QEL_SPARSE_EXPORT(T, Int)) {      \
    MatrixLayout layout;                                                                           \
    Int block;                                                                                     \
    return export_arrays(a, SparseFormat::csr, base, &layout, rows, columns, &block, begin, end,   \
                         index, values);                                                           \
  }                                                                                                \
  QEL_EXPORT SparseStatus qel_sparse_##p##_export_csc_##w##_avx2(QEL_SPARSE_EXPORT(T, Int)) {      \
    MatrixLayout layout;                                                                           \
    Int block;                                                                                     \
    return export_arrays(a, SparseFormat::csc, base, &layout, columns, rows, &block, begin, end,   \
                         index, values);                                                           \
  }                                                                                                \
  QEL_EXPORT SparseStatus qel_sparse_##p##_export_bsr_##w##_avx2(QEL_SPARSE_EXPORT_BSR(T, Int)) {  \
    return export_arrays(a, SparseFormat::bsr, base, layout, rows, columns, block, begin, end,     \
                         column, values);                                                          \
  }                                                                                                \
  QEL_EXPORT SparseStatus qel_sparse_##p##_set_value_##w##_avx2(QEL_SPARSE_HANDLE(Int) a, Int row, \
                                                                Int column, T value) {             \
    return set_value(a, row, column, value);                                                       \
  }                                                                                                \
  QEL_EXPORT SparseStatus qel_sparse_##p##_update_values_##w##_avx2(                               \
      QEL_SPARSE_HANDLE(Int) a, Int count, const Int* rows, const Int* columns, const T* values) { \
    return update_values(a, count, rows, columns, values);                                         \
  }
QEL_SPARSE_SDCZ(VALUES)

#define HANDLES(w, Int)                                                                  \
  QEL_EXPORT SparseStatus qel_sparse_get_error_info_##w##_avx2(QEL_SPARSE_HANDLE(Int) a, \
                                                               void* information) {      \
    return a && information ? SparseStatus::success : SparseStatus::null_pointer;        \
  }                                                                                      \
  QEL_EXPORT SparseStatus qel_sparse_set_verbose_mode_##w##_avx2(uint32_t) {             \
    return SparseStatus::not_supported;                                                  \
  }                                                                                      \
  QEL_EXPORT SparseStatus qel_sparse_ee_init_##w##_avx2(Int* parameters) {               \
    return ee_init(parameters);                                                          \
  }
QEL_SPARSE_WIDTHS(HANDLES)
