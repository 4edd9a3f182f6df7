#pragma once

// Argument lists of the classic sparse kernels. The exports are many and alike, so whoever needs
// one declares it: QEL_KERNEL_FUNCTION(void, NAME, QEL_CSR_MVOUT_PAR(double, int64_t))
//
// A name tells what the kernel does, as in qel_spblas_avx2_dcsr0ntlnc__svout_seq (lp64_avx2_ where
// integers have 32 bits). Between precision and storage and the kind of product stand six
// characters:
//
//   0 1          index base
//   n t c s      operation: none, transposed, conjugate transposed, conjugated
//   g s h a t d  matrix: general, symmetric, Hermitian, anti-symmetric, triangular, diagonal
//   l u _        stored triangle
//   n u _        diagonal: stored, unit
//   c f          dense operands by rows, by columns
//
// On anti-symmetric matrices c only conjugates, and dia1ta[lu]_f names the triangle of the
// transpose. Behind the six characters stands what is done:
//
//   mv mm   products with one vector, with many
//   sv sm   solves in place, for one right-hand side, for many
//
// and then whether a call gets a range, for one of several threads (par), or does all (seq). Ranges
// go from `first` to `last` and count from 1, whatever the index base. Where a call adds outside
// its range, each thread needs a result of its own. In compressed rows val[0] and indx[0] have the
// position pntrb[0]. Not every name exists: `nm -D libqel_avx2.so` lists those that do.

#include "kernel_api/function.hpp"

// y := beta * y + alpha * op(A) * x, for a range of rows of A or for all. General and triangular
// matrices that are not transposed change y in these rows alone. Others scale k elements of y, and
// add anywhere. Those with nsun take x, y and k from row `first` on.
#define QEL_CSR_MVOUT_PAR(T, Int) const Int *first, const Int *last, QEL_CSR_MVOUT_SEQ(T, Int)
#define QEL_CSR_MVOUT_SEQ(T, Int)                                                              \
  const Int *m, const Int *k, const T *alpha, const T *val, const Int *indx, const Int *pntrb, \
      const Int *pntre, const T *x, T *y, const T *beta
// y := A * x. Row r ends where row r + 1 begins.
#define QEL_CSR_GEMVOUT_PAR(T, Int)                                            \
  const Int *first, const Int *last, const Int * /* m */, const Int * /* k */, \
      const T * /* alpha */, const T *val, const Int *indx, const Int *pntr,   \
      const Int * /* pntre */, const T *x, T *y
// y += A * x for a symmetric A, of which one triangle is stored. Columns count from `base`,
// positions from 0, and `diagonal_last` is only a hint.
#define QEL_CSRSYMMVS(T, Int)                                                             \
  const Int *diagonal_last, const Int *m, const T *val, const Int *indx, const Int *pntr, \
      const T *x, T *y, const void *, const Int *base

// C := beta * C + alpha * op(A) * B, for a range or for all. With ng__c and sg__c it holds rows of
// C, else columns.
#define QEL_CSR_MMOUT_PAR(T, Int)                                                              \
  const Int *first, const Int *last, const Int *m, const Int *n, const Int *k, const T *alpha, \
      const T *val, const Int *indx, const Int *pntrb, const Int *pntre, const T *b,           \
      const Int *ldb, T *c, const Int *ldc, const T *beta
#define QEL_CSR_MMOUT_SEQ(T, Int)                                                                 \
  const Int *m, const Int *n, const Int * /* k */, const T *alpha, const T *val, const Int *indx, \
      const Int *pntrb, const Int *pntre, const T *b, const Int *ldb, T *c, const Int *ldc,       \
      const T *beta

// Matrices stored by diagonals: counted from 0, row i has val[i + d * ld] in column i + dist[d].
// op(A) has m rows and k columns. y += alpha * op(A) * x, whatever the range, and
// C += alpha * op(A) * B for the columns first to last.
#define QEL_DIA_MVOUT_PAR(T, Int)                                                                 \
  const Int * /* first */, const Int * /* last */, const Int *m, [[maybe_unused]] const Int *k,   \
      const T *alpha, const T *val, const Int *ld, const Int *dist, const Int *ndiag, const T *x, \
      T *y
#define QEL_DIA_MMOUT_PAR(T, Int)                                                                 \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, \
      const T *val, const Int *ld, const Int *dist, const Int *ndiag, const T *b, const Int *ldb, \
      const void *, T *c, const Int *ldc
// op(A) * x = y in place, for one vector or the columns from..to. `first` to `last` are the places
// in dist, counted from 1, of the triangle without its main diagonal, where distances have to
// ascend. The place of a stored main diagonal is one more argument, in lower triangles behind an
// ignored one. Diagonal matrices take m, val, ld, dist, ndiag, y, or m, n, val, ld, dist, ndiag, y,
// ldy.
#define QEL_DIA_SVOUT_SEQ(T, Int)                                                     \
  const Int *m, const T *val, const Int *ld, const Int *dist, T *y, const Int *first, \
      const Int *last
#define QEL_DIA_SMOUT_PAR(T, Int)                                                             \
  const Int *from, const Int *to, const Int *m, const T *val, const Int *ld, const Int *dist, \
      const Int * /* ndiag */, T *y, const Int *ldy, const Int *first, const Int *last

// x := inverse of op(A) * x in place, for one vector. Columns have to ascend in each row. Diagonal
// matrices take alpha, too.
#define QEL_CSR_SVOUT_SEQ(T, Int)                                                                \
  const Int *m, const void *, const T *val, const Int *indx, const Int *pntrb, const Int *pntre, \
      T *x
#define QEL_CSR_DIAGONAL_SVOUT_SEQ(T, Int)                                                         \
  const Int *m, const T *alpha, const T *val, const Int *indx, const Int *pntrb, const Int *pntre, \
      T *x
// The same for the columns first to last. `shift` is taken from columns that count from 0, and
// added to those that count from 1.
#define QEL_CSR_SMOUT_PAR(T, Int)                                                              \
  const Int *first, const Int *last, const Int *m, const Int * /* n */, const T *alpha,        \
      const T *val, const Int *indx, const Int *pntrb, const Int *pntre, T *c, const Int *ldc, \
      const Int *shift
// Matrices of lb by lb blocks in compressed rows. With cspblas or base 0 in the name, blocks and
// dense matrices lie by rows, else by columns. For a range of block rows:
// y := beta * y + alpha * A * x, and y += alpha * A * x for a symmetric A, which adds anywhere and
// with nsun takes x and y from the first of these rows on.
#define QEL_BSR_GEMVOUT_PAR(T, Int)                                                              \
  const Int *first, const Int *last, const Int * /* m */, const Int *lb, const T *alpha,         \
      const T *val, const Int *col, const Int *ptrb, const Int *ptre, const T *x, const T *beta, \
      T *y
#define QEL_BSR_MVOUT_PAR(T, Int)                                                        \
  const Int *first, const Int *last, const Int * /* m */, const Int *lb, const T *alpha, \
      const T *val, const Int *col, const Int *ptrb, const Int *ptre, const T *x, T *y
// C += alpha * op(A) * B. Codes stand before it: op, fill and diag of symmetric, Hermitian and
// triangular matrices, op of general, fill of anti-symmetric and diag of diagonal ones. op is 1 for
// A and 0 for its transpose, in Hermitian matrices the reverse; 2 is the conjugate transpose, of
// general and symmetric ones alone. fill is 1 for the lower triangle, diag 1 for a stored diagonal
// and 0 for ones, but in symmetric and Hermitian matrices for none. Triangles have these ones only
// where a block on the diagonal is stored. One-based diagonal, triangular and anti-symmetric
// products take a single column, whatever n says. By rows a single column is a contiguous vector,
// whatever ldb and ldc say.
#define QEL_BSRMM(T, Int)                                                                  \
  const Int *m, const Int *n, const Int *lb, const T *alpha, const T *val, const Int *col, \
      const Int *ptrb, const Int *ptre, const T *b, const Int *ldb, T *c, const Int *ldc,  \
      const Int *shift
// Solves in place with a triangle of A, or of its transpose with bsc in the name, and divides by
// the diagonal. One-based divisions take only the first column.
#define QEL_BSR_SOLVE(T, Int) const Int *lower, const Int *nonunit, QEL_BSR_DIVIDE(T, Int)
#define QEL_BSR_DIVIDE(T, Int)                                                              \
  const Int *m, const Int *n, const Int *lb, const T *val, const Int *col, const Int *ptrb, \
      const Int *ptre, T *x, const Int *ldx, const Int *shift
// Lists of entries. Products with one vector add to y, those with many columns give C := beta * C +
// alpha * A * B; solves are in place. A range holds columns, or with one vector places in the list.
// With one vector, triangular matrices, 0ng__c and 0sg__c take the whole list in every call, and
// each call adds the whole of a unit diagonal.
#define QEL_COO_MVOUT_SEQ(T, Int)                                                     \
  const Int *m, const Int * /* k */, const T *alpha, const T *val, const Int *rowind, \
      const Int *colind, const Int *nnz, const T *x, T *y
#define QEL_COO_MVOUT_PAR(T, Int) const Int *first, const Int *last, QEL_COO_MVOUT_SEQ(T, Int)
#define QEL_COO_MMOUT_PAR(T, Int)                                                              \
  const Int *first, const Int *last, const Int *m, const Int *k, const T *alpha, const T *val, \
      const Int *rowind, const Int *colind, const Int *nnz, const T *b, const Int *ldb, T *c,  \
      const Int *ldc, const T *beta
// 1ng__c__mmout_par alone: sums += alpha * A * B, where B comes by columns and the sums by rows of
// `last` elements. `work` and `sums` have room for max(m, k) of these rows; `work` returns the sums
// by columns, max(m, k) apart.
#define QEL_COO_MMOUT_WORK_PAR(T, Int)                                                         \
  const Int *first, const Int *last, const Int *m, const Int *k, const T *alpha, const T *val, \
      const Int *rowind, const Int *colind, const Int *nnz, const T *b, const Int *ldb,        \
      const void *, const void *, T *work, T *sums
#define QEL_COO_SVOUT_SEQ(T, Int)                                                               \
  const Int *m, const void *, const void *, const T *val, const Int *rowind, const Int *colind, \
      const Int *nnz, const void *, T *x
#define QEL_COO_SMOUT_PAR(T, Int)                                                            \
  const Int *first, const Int *last, const Int *m, const void *, const void *, const T *val, \
      const Int *rowind, const Int *colind, const Int *nnz, T *b, const Int *ldb
