#pragma once

// Handles for sparse matrices: made, converted, prepared and destroyed here. What computes with
// them is in libqel_core (core_api/sparse.hpp) and in kernel_api/sparse_products.hpp.
//
// A handle stands over the caller's arrays, which have to stay as they are until it is destroyed.
// Only values may change: before `optimize` in place, and at any time by `update_values` or by
// `set_value`, which writes to the arrays that `export` gives. `optimize` may put copies in their
// place: once `export` gives other arrays than the caller's, these can be released. Indices count
// from `base`, 0 or 1. Add up entries of the same place first: with several on the diagonal, some
// routines give wrong results. The first check that fails decides the status, and nothing has
// changed then; a handle that there was no memory for is null.

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

#define QEL_SPARSE_HANDLE(Int) qel::sparse::SparseMatrixHandle<Int>*
#define QEL_SPARSE_ROUTINE(name, ...) \
  QEL_KERNEL_FUNCTION(qel::sparse::SparseStatus, qel_sparse_##name##_avx2, __VA_ARGS__)

// ---- one routine for each type of values ----

// Coordinates have to be converted before anything computes with them. Without rows, columns or
// entries all arrays have to be null (else status 3).
#define QEL_SPARSE_CREATE_COO(T, Int)                                                              \
  QEL_SPARSE_HANDLE(Int) * out, uint32_t base, Int rows, Int columns, Int entries, const Int *row, \
      const Int *column, const T *values
// Line l, for CSC a column, has the entries from begin[l] to end[l]. Without values the matrix is a
// pattern, without indices it has no entries. Without lines all arrays have to be null, and with
// lines of no length the last two (else status 3).
#define QEL_SPARSE_CREATE(T, Int)                                                       \
  QEL_SPARSE_HANDLE(Int) * out, uint32_t base, Int rows, Int columns, const Int *begin, \
      const Int *end, const Int *index, const T *values
// Rows and columns of blocks; `layout` is that of the elements in a block.
#define QEL_SPARSE_CREATE_BSR(T, Int)                                                      \
  QEL_SPARSE_HANDLE(Int) * out, uint32_t base, qel::sparse::MatrixLayout layout, Int rows, \
      Int columns, Int block, const Int *begin, const Int *end, const Int *column, const T *values

// Exported arrays stay with the handle.
#define QEL_SPARSE_EXPORT(T, Int) \
  QEL_SPARSE_HANDLE(Int)          \
  a, uint32_t *base, Int *rows, Int *columns, Int **begin, Int **end, Int **index, T **values
#define QEL_SPARSE_EXPORT_BSR(T, Int)                                                        \
  QEL_SPARSE_HANDLE(Int)                                                                     \
  a, uint32_t *base, qel::sparse::MatrixLayout *layout, Int *rows, Int *columns, Int *block, \
      Int **begin, Int **end, Int **column, T **values

#define QEL_VALUES(w, Int, p, T)                                                                   \
  QEL_SPARSE_ROUTINE(p##_create_coo_##w, QEL_SPARSE_CREATE_COO(T, Int))                            \
  QEL_SPARSE_ROUTINE(p##_create_csr_##w, QEL_SPARSE_CREATE(T, Int))                                \
  QEL_SPARSE_ROUTINE(p##_create_csc_##w, QEL_SPARSE_CREATE(T, Int))                                \
  QEL_SPARSE_ROUTINE(p##_create_bsr_##w, QEL_SPARSE_CREATE_BSR(T, Int))                            \
  QEL_SPARSE_ROUTINE(p##_export_csr_##w, QEL_SPARSE_EXPORT(T, Int))                                \
  QEL_SPARSE_ROUTINE(p##_export_csc_##w, QEL_SPARSE_EXPORT(T, Int))                                \
  QEL_SPARSE_ROUTINE(p##_export_bsr_##w, QEL_SPARSE_EXPORT_BSR(T, Int))                            \
  /* Changes the first entry that is stored at this place. What `optimize` made is dropped: call   \
     it again. */                                                                                  \
  QEL_SPARSE_ROUTINE(p##_set_value_##w, QEL_SPARSE_HANDLE(Int) a, Int row, Int column, T value)    \
  /* All values, in the places where `export` has them. `count` is the length of the array or 0,   \
     `rows` and `columns` are null. Handles with arrays of their own copy this one; else it has to \
     stay, in place of an older one. Drops the hints, too. */                                      \
  QEL_SPARSE_ROUTINE(p##_update_values_##w, QEL_SPARSE_HANDLE(Int) a, Int count, const Int* rows,  \
                     const Int* columns, const T* values)
QEL_SPARSE_SDCZ(QEL_VALUES)
#undef QEL_VALUES

// ---- one routine for all types ----

// A use of the matrix that `optimize` prepares for, and how often it is expected. For ten products
// with a vector or more the matrix is also stored in the form that is fastest for them. Status 6
// means that there is nothing to prepare, as for CSC.
#define QEL_SPARSE_HINT(Int)                                                                 \
  QEL_SPARSE_HANDLE(Int)                                                                     \
  a, qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      Int calls
#define QEL_SPARSE_DENSE_HINT(Int)                                                           \
  QEL_SPARSE_HANDLE(Int)                                                                     \
  a, qel::sparse::SparseOp operation, const qel::sparse::SparseMatrixDescriptor *descriptor, \
      qel::sparse::MatrixLayout layout, Int columns, Int calls

#define QEL_HANDLES(w, Int)                                                                       \
  QEL_SPARSE_ROUTINE(destroy_##w, QEL_SPARSE_HANDLE(Int) a)                                       \
  QEL_SPARSE_ROUTINE(copy_##w, QEL_SPARSE_HANDLE(Int) a,                                          \
                     const qel::sparse::SparseMatrixDescriptor* descriptor,                       \
                     QEL_SPARSE_HANDLE(Int) * out)                                                \
  QEL_SPARSE_ROUTINE(convert_csr_##w, QEL_SPARSE_HANDLE(Int) a, qel::sparse::SparseOp operation,  \
                     QEL_SPARSE_HANDLE(Int) * out)                                                \
  /* Rows and columns have to be multiples of `block` (else status 3). */                         \
  QEL_SPARSE_ROUTINE(convert_bsr_##w, QEL_SPARSE_HANDLE(Int) a, Int block,                        \
                     qel::sparse::MatrixLayout layout, qel::sparse::SparseOp operation,           \
                     QEL_SPARSE_HANDLE(Int) * out)                                                \
  QEL_SPARSE_ROUTINE(set_mv_hint_##w, QEL_SPARSE_HINT(Int))                                       \
  QEL_SPARSE_ROUTINE(set_dotmv_hint_##w, QEL_SPARSE_HINT(Int))                                    \
  QEL_SPARSE_ROUTINE(set_mm_hint_##w, QEL_SPARSE_DENSE_HINT(Int))                                 \
  QEL_SPARSE_ROUTINE(set_sv_hint_##w, QEL_SPARSE_HINT(Int))                                       \
  QEL_SPARSE_ROUTINE(set_sm_hint_##w, QEL_SPARSE_DENSE_HINT(Int))                                 \
  QEL_SPARSE_ROUTINE(set_symgs_hint_##w, QEL_SPARSE_HINT(Int))                                    \
  QEL_SPARSE_ROUTINE(set_lu_smoother_hint_##w, QEL_SPARSE_HINT(Int))                              \
  QEL_SPARSE_ROUTINE(set_sorv_hint_##w, uint32_t kind, QEL_SPARSE_HANDLE(Int) a,                  \
                     const qel::sparse::SparseMatrixDescriptor* descriptor, Int calls)            \
  /* 80: the handle keeps the caller's arrays, and `optimize` does nothing for products; 81: they \
     may be replaced, as at first. */                                                             \
  QEL_SPARSE_ROUTINE(set_memory_hint_##w, QEL_SPARSE_HANDLE(Int) a, uint32_t policy)              \
  QEL_SPARSE_ROUTINE(set_qr_hint_##w, QEL_SPARSE_HANDLE(Int) a, uint32_t kind)                    \
  QEL_SPARSE_ROUTINE(optimize_##w, QEL_SPARSE_HANDLE(Int) a)                                      \
  QEL_SPARSE_ROUTINE(get_error_info_##w, QEL_SPARSE_HANDLE(Int) a, void* information)             \
  QEL_SPARSE_ROUTINE(set_verbose_mode_##w, uint32_t mode)                                         \
  /* Defaults for the 128 parameters of an eigenvalue solver. */                                  \
  QEL_SPARSE_ROUTINE(ee_init_##w, Int* parameters)
QEL_SPARSE_WIDTHS(QEL_HANDLES)
#undef QEL_HANDLES
