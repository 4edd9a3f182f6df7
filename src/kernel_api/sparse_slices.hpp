#pragma once

// Kernels for square matrices whose parts are stored in slices, and the vectors that solves and
// smoothers pass between them. A call has a run of slices: row arrays and parts begin with it, x is
// whole, and columns address x as they are. Callers share the runs among their threads. The kernels
// check nothing. They are many and alike, so whoever needs one declares it, as with products.

#include "kernel_api/function.hpp"
#include "kernel_api/sparse.hpp"

namespace qel::sparse {

struct DiagBlockFactors;

// Slices of `height` rows one behind the other, each stored column by column in full height. Slice
// s has begin[s + 1] - begin[s] columns. Short rows are padded with zeros in any column of x.
template <class T, class Int>
struct SlicedPart {
  const Int* column;
  const T* value;
  const Int* begin;
};

// Both triangles of a matrix without its diagonal, whose rows are shared among threads by groups.
// Each group begins a slice, and the slices of a thread lie in the order in which it takes them.
template <class T, class Int>
struct SymgsOptRecord {
  Int slice_height;
  const Int* group_row_start;     // group g has the rows up to group_row_start[g + 1]
  const Int* thread_group_start;  // thread t takes the entries of group_list up to that of t + 1
  const Int* group_list;
  const Int* thread_first_slice;
  SlicedPart<T, Int> lower, upper;
  Int dense_size;         // 8 or 64: the lower triangle of a symmetric matrix
  const T* dense_values;  // is there as well, by rows
};

}  // namespace qel::sparse

// The last slice has `partial_rows` rows if that is more than 0.
#define QEL_SPARSE_SLICES(T, Int) \
  Int height, Int slices, Int partial_rows, const Int *column, const T *values, const Int *begin
// The entries whose columns lie in the same slice, by rows. They are whole but for `row_begin`.
#define QEL_SPARSE_WITHIN_SLICES(T, Int) \
  const void *, const Int *row_begin, const Int *row_column, const T *row_values

// ---- solves ----

// y[r] := b[r] less the products of row r with x, where y is the part of x that the run solves for;
// b may be y. Behind these come vectors that the names ending in _n, 0 and 1 take. The last one has
// the reciprocals of the diagonal, by which each row is multiplied, and `reduced` gets what it was
// before. A `correction` is subtracted in between and cleared.

// Downwards: 0 and 1 take `reduced`, and then 1 a `correction`. Of slice s the first applied[s]
// columns count, which are solved before it.
#define QEL_SPARSE_SV_FORWARD(T, Int)                                                          \
  QEL_SPARSE_SLICES(T, Int), const Int *applied, QEL_SPARSE_WITHIN_SLICES(T, Int), const T *b, \
      const T *x, T *y
// Upwards: the slices are stored from the last one on, which is the partial one. Row arrays begin
// with its first row, and the other slices lie in front of it. 1 takes `sums`, which gets the
// products.
#define QEL_SPARSE_SV_BACKWARD(T, Int) \
  QEL_SPARSE_SLICES(T, Int), QEL_SPARSE_WITHIN_SLICES(T, Int), const T *b, const T *x, T *y

// ---- products ----

// y := A * x; and y += A * x + own * diagonal, row by row, where `own` is x in the rows of the run.
#define QEL_SPARSE_MV_FORWARD(T, Int) QEL_SPARSE_SLICES(T, Int), const T *x, T *y
#define QEL_SPARSE_MV_BACKWARD(T, Int) \
  QEL_SPARSE_MV_FORWARD(T, Int), const T *own, const T *diagonal
// One after the other with two parts. `dotmv` adds the sum of own * y to `dot`.
#define QEL_SPARSE_MV_ALL(T, Int)                                                                 \
  QEL_SPARSE_SLICES(T, Int), const Int *column2, const T *values2, const Int *begin2, const T *x, \
      T *y, const T *own, const T *diagonal

// One thread's groups, with x and y whole; the diagonal comes first among the arguments, and the
// thread follows. An upper triangle gives y := U * x, a lower one y += (L + D) * x, and all other
// kinds y := (U + L + D) * x, where `dotmv` adds the sum of x * y. The names with _1thr multiply by
// the dense matrix alone, without such a sum: y += (L + D) * x of order 64 and y := U * x of
// order 8. They do nothing for any other kind, triangle or order.
#define QEL_SPARSE_MV_GROUPS(T, Int)                \
  const qel::sparse::SymgsOptRecord<T, Int>*groups, \
      const qel::sparse::SparseMatrixDescriptor *descriptor, const T *x, T *y
