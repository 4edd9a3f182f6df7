#pragma once

// Kernels that bring x closer to the solution of A * x = b, a step in each call. They check nothing
// but what is said here, and a zero on the diagonal gives what IEEE arithmetic makes of it. Whoever
// needs one declares it, as with products.

#include "kernel_api/function.hpp"
#include "kernel_api/jit_records.hpp"
#include "kernel_api/sparse.hpp"

namespace qel::sparse {

// A generated kernel that multiplies a block by a vector, in the plan for a matrix of blocks.
template <class T, class Int>
struct BlockPlan {
  const void* reserved[sizeof(Int) == 4 ? 11 : 13];
  JitGemmHandle<T>* product;
};
static_assert(sizeof(BlockPlan<double, int32_t>) == 96);
static_assert(sizeof(BlockPlan<double, int64_t>) == 112);

}  // namespace qel::sparse

// ---- symmetric Gauss-Seidel ----

// From alpha * x on, with one triangle of a symmetric matrix: the lower one for that fill, else the
// upper one. Entries may stand in any order, and of several on the diagonal the last one counts. 3
// when a row has none, 2 when memory is refused: nothing is written then. The second form also
// gives y := A * x.
#define QEL_SPARSE_SYMGS(T, Int)                                                                   \
  Int n, Int base, const T *values, const Int *begin, const Int *end, const Int *columns, T alpha, \
      const T *b, T *x
#define QEL_SPARSE_SYMGS_DEF(T, Int) \
  QEL_SPARSE_SYMGS(T, Int), const qel::sparse::SparseMatrixDescriptor* descriptor
#define QEL_SPARSE_SYMGS_MV_DEF(T, Int) \
  QEL_SPARSE_SYMGS(T, Int), T *y, const qel::sparse::SparseMatrixDescriptor *descriptor

// ---- LU ----

// x solves (L + D) * inverse(D) * (D + U) * x = b if it begins with 0; else it takes a step of
// Gauss-Seidel down and one up. The rows hold L and U without D. Only the difference of `first` and
// `last` counts: all arrays begin with row 0 and position 0.
#define QEL_SPARSE_LU_ROWS(T, Int)                                                         \
  Int first, Int last, const void *, const T *diagonal, const T *values, const Int *begin, \
      const Int *columns, T *x, const T *b
// The same in rows that follow each other: first the entries whose column is the row's number plus
// their offset, then those whose column is n plus their offset.
#define QEL_SPARSE_LU_PACKED(T, Int)                                          \
  Int n, const void *, const uint8_t *near_counts, const uint8_t *far_counts, \
      const int16_t *offsets, const T *values, const T *diagonal, T *x, const T *b

// For blocks by rows, one half of the step in each call, and some rows of blocks. `inverses` are
// those of all diagonal blocks. Down: b -= L * z and z := inverse * b. Up: z -= inverse * (U * z)
// and y += z. All calls down set row 0 of z. The first element of `begin` is the base.
#define QEL_SPARSE_LU_DOWN(T, Int)                                                 \
  Int first, Int last, const T *inverses, Int size, const void *, const T *values, \
      const Int *begin, const Int *columns, T *b, T *z
// Columns from `limit` on do not count. 2 when memory is refused, and nothing is written.
#define QEL_SPARSE_LU_UP(T, Int)                                                              \
  Int first, Int last, Int limit, const T *inverses, Int size, const void *, const T *values, \
      const Int *begin, const Int *columns, T *z, T *y

// The same from lists that hold the blocks of L, or U, alone, in the order in which their rows are
// visited. `counts` has an element for each row of the matrix; the others begin with the first row
// of the call, which is the last one upwards. `sum` has two blocks' rows of elements, for complex
// numbers one; the first are zero before and after. The inverse is applied by the generated kernel
// of the plan: 5 without one, and nothing is written. Complex numbers have no plan. Downwards their
// callers apply the inverse, and z is not written.
#define QEL_SPARSE_LU_LIST(T, Int)                                                           \
  Int first, Int last, [[maybe_unused]] const T *inverses, Int size, const void *, Int base, \
      const T *values, const Int *counts, const Int *columns
#define QEL_SPARSE_LU_LIST_DOWN(T, Int) QEL_SPARSE_LU_LIST(T, Int), T *b, T *z
#define QEL_SPARSE_LU_LIST_UP(T, Int) QEL_SPARSE_LU_LIST(T, Int), T *z, T *y, T *sum

// ---- successive over-relaxation ----

// One sweep down from alpha * x on. With `unit` the diagonal is 1, stored or not.
#define QEL_SPARSE_SOR(T, Int)                                                                 \
  Int n, const void *, T alpha, T omega, Int unit, Int base, const Int *begin, const Int *end, \
      const Int *columns, const T *values, T *x, const T *b

// For a symmetric matrix with ones on its diagonal, of which the n rows of the upper triangle are
// stored, and m - n columns behind it. Their entries follow each other; a row has counts[i], whose
// column is n plus their offset. b loses the products with what is found.
#define QEL_SPARSE_SOR_UPPER(T, Int)                                                     \
  Int n, Int m, T alpha, T omega, const Int *begin, const Int *columns, const T *values, \
      const uint8_t *counts, const int16_t *offsets, const T *outer, T *x, T *b
// y := beta * y + alpha * A * x for the same matrix.
#define QEL_SPARSE_MV_UPPER(T, Int)                                                            \
  Int n, Int m, T alpha, T beta, const Int *begin, const Int *columns, const T *values,        \
      const void *, const uint8_t *counts, const int16_t *offsets, const T *outer, const T *x, \
      T *y
