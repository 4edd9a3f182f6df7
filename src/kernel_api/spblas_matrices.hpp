#pragma once

// Argument lists of the classic kernels that make sparse matrices from others, and of what their
// callers need around them. Rows, columns and positions count from 1 unless a job says otherwise.

#include "kernel_api/function.hpp"

#define QEL_CSR_IN(T, Int, a) const T *a, const Int *j##a, const Int *i##a
#define QEL_CSR_OUT(T, Int, a) T *a, Int *j##a, Int *i##a

// C := A * B in mcsr_notr, A' * B in multcsr_*. In `request` 0 does all at once within nzmax
// entries, 1 counts, 2 fills. Counting leaves in ic where rows begin, but mcsr_notr and mcsradd_*
// leave the size of row r in ic[r]. `info` is 0, or names the row that found no room, or is below 0
// without memory.
#define QEL_MCSR_NOTR(T, Int)                                                                 \
  const Int *first, const Int *last, const Int *n, const Int *request, const void *,          \
      QEL_CSR_IN(T, Int, a), QEL_CSR_IN(T, Int, b), QEL_CSR_OUT(T, Int, c), const Int *nzmax, \
      const Int *nnz_before, const void *, Int *info
#define QEL_MULTCSR_TROM(T, Int)                                                       \
  const Int *conjugate, const Int *m, const Int *k, const Int *n, const Int *request,  \
      const Int *sort, const Int *block, QEL_CSR_IN(T, Int, a), QEL_CSR_IN(T, Int, b), \
      QEL_CSR_OUT(T, Int, c), const Int *nzmax, Int *blocks, Int *info
#define QEL_MULTCSR_TR(T, Int)                                                        \
  const Int *conjugate, const Int *m, const Int *k, const Int *n, const Int *request, \
      const Int * /* block */, QEL_CSR_IN(T, Int, a), QEL_CSR_IN(T, Int, b),          \
      QEL_CSR_OUT(T, Int, c), const Int *nzmax, Int *info
// The same into a dense matrix: rows first to last of A, or all m rows of a transposed A with k
// columns.
#define QEL_CSRMULTD_KER(T, Int)                                                                \
  const Int *conjugate, const Int *first, const Int *last, const Int *n, QEL_CSR_IN(T, Int, a), \
      QEL_CSR_IN(T, Int, b), T *c, const Int *ldc
#define QEL_CSRMULTD_KER_T(T, Int)                                                       \
  const Int *conjugate, const Int *m, const Int *k, const Int *n, QEL_CSR_IN(T, Int, a), \
      QEL_CSR_IN(T, Int, b), T *c, const Int *ldc

// C := A + beta * op(B), where columns have to ascend in each row: unless `request` is 2, `sort` 1
// sorts the rows of A first, 2 those of B, 3 both. In mcsradd_notr ia, ib and ic begin with row
// `first`, and rows count from there.
#define QEL_MCSRADD_NOTR(T, Int)                                                          \
  const Int *first, const Int *last, const Int *request, const Int *sort, T *a, Int *ja,  \
      const Int *ia, const T *beta, T *b, Int *jb, const Int *ib, QEL_CSR_OUT(T, Int, c), \
      const Int *nzmax, Int *info
#define QEL_MCSRADD_TR(T, Int)                                                                     \
  const Int *conjugate, const Int *m, const Int *n, const Int *request, const Int *sort, T *a,     \
      Int *ja, const Int *ia, const T *beta, T *b, Int *jb, const Int *ib, QEL_CSR_OUT(T, Int, c), \
      const Int *nzmax, const Int * /* block */, Int *info
#define QEL_SORTROW(T, Int) const Int *first, const Int *last, const Int *ia, Int *ja, T *a

// C += alpha * A * B for a triangle in skyline storage and what it stands for. Rows of a lower
// triangle, or columns of an upper one, are stored from their first entry to the diagonal, which
// counts as 0 if `diagonal` is 0, but in skysvk as 1.
#define QEL_SKYMMGK(T, Int)                                                          \
  const Int *transposed, const void *, const Int *m, const Int *n, const Int *upper, \
      const Int *diagonal, QEL_SKYLINE_MM(T, Int)
#define QEL_SKYMMKK(T, Int)                                                          \
  const Int *transposed, const void *, const Int *m, const Int *n, const Int *upper, \
      QEL_SKYLINE_MM(T, Int)
#define QEL_SKYMMSK(T, Int) \
  const void *, const Int *m, const Int *n, const Int *diagonal, QEL_SKYLINE_MM(T, Int)
#define QEL_SKYLINE_MM(T, Int) \
  const T *alpha, const T *val, const Int *pntr, const T *b, const Int *ldb, T *c, const Int *ldc
#define QEL_SKYSVK(T, Int)                                                                  \
  const Int *transposed, const void *, const Int *upper, const Int *diagonal, const Int *m, \
      const T *val, const Int *pntr, T *x

// B := beta * B + A.
#define QEL_MATCOPY(T, Int) \
  const Int *m, const Int *n, T *b, const Int *ldb, const T *a, const Int *lda, const T *beta
// y += the vectors that other threads made; `parts` counts y, too.
#define QEL_SPLIT_PAR(T, Int) \
  const Int *first, const Int *last, const Int *parts, const Int *ld, const T *work, T *y
#define QEL_SPLIT_SYML_PAR(T, Int) \
  const Int *parts, const Int *n, const Int *block, const void *, const T *const *part, T *y
#define QEL_SPLIT_SYMU_PAR(T, Int) \
  const Int *n, const Int *length, const Int *before, const void *, const T *const *part, T *y

// Between compressed rows (a, ja, ia) and other storages, as the six integers of `job` say. job[0]
// is 0 from compressed rows, else 1; for dense matrices it is the other way round. job[1] is the
// base of the rows, job[2] that of the other storage, job[4] the room for entries, which only
// coordinates, skylines and rows from dense matrices respect. The others, first from compressed
// rows and then to them:
//   csrcoo  job[5] = 3. To rows 0; job[0] = 2 sorts them.
//   csrcsc  job[5] = 1 with values, 0 without.
//   dnscsr  job[1] = 0 for a dense matrix by rows, 1 by columns; job[2] is the base; job[3] = 0
//           lower triangle, 1 upper, 2 all. To rows job[5] = 1, or 0 for ia alone. Dense matrices
//           get all entries, and job[3] says what is cleared before.
//   csrsky  job[3] = 0 lower triangle, 1 upper; job[5] = 0, or 1 for `start` alone.
//   csrdia  job[5] = 10 finds the diagonals, at most 2m - 1 of them, the fullest first, 0 takes
//           those of `distance`; 1 more puts the others into `rem`, with base job[2]. To rows 0
//           leaves out zeros, and columns come in the order of `distance`.
//   csrbsr  job[5] = 1, or -1 to count the blocks in start[0]. Blocks lie by rows for base 0, by
//           columns for base 1. To rows m counts rows of blocks, and job[3] = 1 leaves out zeros.
// Of elements that stand twice, dense matrices, skylines, diagonals and blocks keep the last.
// `info` is 0 when all went well.
#define QEL_CSRCOO(T, Int)                                                                       \
  const Int *job, const Int *m, QEL_CSR_OUT(T, Int, a), Int *nnz, T *val, Int *row, Int *column, \
      Int *info
#define QEL_CSRCSC(T, Int) \
  const Int *job, const Int *m, QEL_CSR_OUT(T, Int, a), T *val, Int *row, Int *start, Int *info
#define QEL_DNSCSR(T, Int)                                                                     \
  const Int *job, const Int *m, const Int *n, T *dense, const Int *ld, QEL_CSR_OUT(T, Int, a), \
      Int *info
#define QEL_CSRSKY(T, Int) \
  const Int *job, const Int *m, QEL_CSR_OUT(T, Int, a), T *val, Int *start, Int *info
#define QEL_CSRDIA(T, Int)                                                                    \
  const Int *job, const Int *m, QEL_CSR_OUT(T, Int, a), T *val, const Int *ld, Int *distance, \
      Int *ndiag, T *rem_a, Int *rem_ja, Int *rem_ia, Int *info
#define QEL_CSRBSR(T, Int)                                                                      \
  const Int *job, const Int *m, const Int *size, const Int *ld, QEL_CSR_OUT(T, Int, a), T *val, \
      Int *column, Int *start, Int *info
