// Handles for matrices in other forms, which shared/convert.hpp makes.

#include "sparse/shared/convert.hpp"

#include "kernel_api/sparse_handles.hpp"

using namespace qel::sparse;

namespace qel::sparse {
namespace {

// In blocks of another size, or sorted by rows, or both.
template <class Int>
SparseStatus convert(const SparseMatrixHandle<Int>& a, Int block, MatrixLayout layout,
                     SparseOp operation, SparseMatrixHandle<Int>** out) {
  // A CSC record is already a transpose by rows, so the two conditions cancel out: CSC with a
  // transposing operation can use its rows as they are, while CSC with none has to be turned.
  const bool transposed = (operation != SparseOp::none) != (a.format == SparseFormat::csc);
  const MatrixRecord<Int>* from = a.matrix.get();
  std::unique_ptr<MatrixRecord<Int>> result;
  const bool other_blocks = from->block_size != block;
  // compressed() also serves when nothing but a new record is needed, with the same blocks and no
  // turning. Only a CSR or BSR matrix that changes its block size alone skips it and is read
  // directly by reblocked().
  if (transposed || a.format == SparseFormat::coo || !other_blocks)
    from = (result = compressed(*from, a.value_type, transposed)).get();
  // `from` may point into `result`. That is sound because reblocked() has finished reading before
  // the assignment frees the old record. If compressed() gave null, this step is skipped and null
  // goes on to publish().
  if (from && other_blocks) result = reblocked(*from, a.value_type, block, layout);
  // Done in place on the new record, never on the source, and also for CSC, where no turning took
  // place.
  if (result && operation == SparseOp::conjugate_transpose)
    conjugate(a.value_type, elements(*result), result->values.data, result->values.data);
  return publish(std::move(result), a.value_type,
                 block == 1 ? SparseFormat::csr : SparseFormat::bsr, out);
}

// Blocks of 1 make the result CSR, so a BSR handle is taken apart into single elements here.
template <class Int>
SparseStatus convert_csr(const SparseMatrixHandle<Int>* a, SparseOp operation,
                         SparseMatrixHandle<Int>** out) {
  if (!a || !out) return SparseStatus::null_pointer;
  if (!known(operation)) return SparseStatus::invalid_value;
  if (!a->matrix) return SparseStatus::internal_error;
  return convert<Int>(*a, 1, MatrixLayout::row_major, operation, out);
}

template <class Int>
SparseStatus convert_bsr(const SparseMatrixHandle<Int>* a, Int block, MatrixLayout layout,
                         SparseOp operation, SparseMatrixHandle<Int>** out) {
  if (!a || !out) return SparseStatus::null_pointer;
  if (block <= 0 || !known(layout) || !known(operation)) return SparseStatus::invalid_value;
  if (!a->matrix) return SparseStatus::internal_error;
  const MatrixRecord<Int>& m = *a->matrix;
  // The order within blocks cannot be changed between two BSR handles, whatever the block size.
  // With the same size and no operation, a plain copy is enough.
  if (a->format == SparseFormat::bsr) {
    if (m.col_major_blocks != (layout == MatrixLayout::column_major))
      return SparseStatus::not_supported;
    if (operation == SparseOp::none && m.block_size == block) return copy(*a, out);
  }
  // A pattern without values is refused, but a compressed matrix with neither indices nor values
  // is simply empty and may pass.
  if (!m.values.data && (m.col_index.data || a->format == SparseFormat::coo))
    return SparseStatus::not_supported;
  // Sizes are counted in elements, in 64 bits so that a 32-bit Int cannot overflow. With 3 by 2
  // blocks of 2 the matrix is 6 by 4; new blocks of 3 divide 6 but not 4, so they are refused.
  // Both sizes are tested, so it does not matter whether the record is a transpose.
  const int64_t rows = int64_t{m.rows} * m.block_size, columns = int64_t{m.cols} * m.block_size;
  if (rows % block || columns % block) return SparseStatus::invalid_value;
  return convert(*a, block, layout, operation, out);
}

}  // namespace
}  // namespace qel::sparse

#define CONVERT(w, Int)                                                             \
  QEL_EXPORT SparseStatus qel_sparse_convert_csr_##w##_avx2(                        \
      QEL_SPARSE_HANDLE(Int) a, SparseOp operation, QEL_SPARSE_HANDLE(Int) * out) { \
    return convert_csr(a, operation, out);                                          \
  }                                                                                 \
  QEL_EXPORT SparseStatus qel_sparse_convert_bsr_##w##_avx2(                        \
      QEL_SPARSE_HANDLE(Int) a, Int block, MatrixLayout layout, SparseOp operation, \
      QEL_SPARSE_HANDLE(Int) * out) {                                               \
    return convert_bsr(a, block, layout, operation, out);                           \
  }
QEL_SPARSE_WIDTHS(CONVERT)
