// Products with one vector for matrices of small dense blocks behind a handle.
//
// The descriptor picks a case (shared/cases.hpp), block_use() says which blocks take part in it,
// and block_rows.hpp has the loops.

#include "base/export.hpp"
#include "kernel_api/sparse_mv.hpp"
#include "sparse/products/block_rows.hpp"
#include "sparse/shared/cases.hpp"

namespace qel::sparse {
namespace {

using enum SparseMatrixKind;

// Which blocks count and where they act. The ones of a block triangle or diagonal take the place of
// whole diagonal blocks.
constexpr BlockUse block_use(SparseMatrixKind kind, const Case& c, bool optimised) {
  // In a diagonal walk the blocks beside the diagonal play no part, so both sides are switched off
  // below. In a scatter walk a block in row i and column c does not act on row i but adds to the
  // rows of c.
  const bool beside = c.walk != Walk::diagonal, scatter = c.walk == Walk::scatter;
  const bool whole =
      kind == block_triangular || kind == block_diagonal || (beside && c.part == Part::all);
  // With unit, a block triangle drops its diagonal blocks and gets ones instead, while a plain
  // triangle keeps what its side of each diagonal block holds and replaces only the diagonal
  // itself. In a mirror walk a block acts twice: one stored at row 5, column 2 counts for row 5
  // and, transposed, for row 2. These two uses have separate conjugation flags. The diagonal of a
  // Hermitian matrix is taken as it is stored.
  return {.lower = beside && c.part != Part::upper,
          .upper = beside && c.part != Part::lower,
          .diagonal = whole    ? c.unit ? Diagonal::ignored : Diagonal::whole
                      : c.unit ? Diagonal::strict
                               : Diagonal::stored,
          .identity = c.unit,
          .own = !scatter,
          .mirrored = scatter || c.walk == Walk::mirror,
          .conj_own = c.conjugated,
          .conj_mirrored = scatter ? c.conjugated : c.mirror_conjugated,
          .conj_diagonal = c.conjugated && kind != hermitian,
          .adds = scatter || c.walk == Walk::mirror,
          .optimised = optimised};
}

// D * x, D being the identity or the diagonals of the diagonal blocks: of several in a row the
// first. alpha joins the diagonal.
template <class T>
void multiply_diagonal(const Bsr<T>& a, int64_t b, bool ones, bool conjugated,
                       const Update<T>& update) {
  const auto [first, last, alpha, x, beta, y] = update;
  const bool overwrite = is_zero(beta);
  for (int64_t i = first; i < last; ++i) {
    // Null has two meanings here: an identity, which reads no blocks, or a block row that has no
    // diagonal block. The flag `ones` tells them apart below.
    const T* const diagonal = ones ? nullptr : find_diagonal(a, i, b);
    for (int64_t r = 0; r < b; ++r) {
      T &to = y[i * b + r], factor = alpha;
      // When beta is zero y is not read at all, so a NaN or an infinity left in it cannot reach
      // the result.
      const T from = x[i * b + r], old = overwrite ? T{} : mul(beta, to);
      if (diagonal) {
        // Element r of the diagonal lies at r * b + r whether the block is stored by rows or by
        // columns, for b = 3 at 0, 4 and 8. That is why this function needs no layout argument.
        const T d = diagonal[r * (b + 1)];
        factor = mul(alpha, conjugated ? conj(d) : d);
      }
      // Without a diagonal block the row counts as zero and only beta * y remains. In the last
      // case the product that is fused differs: beta * y for conjugated products, alpha * d * x
      // for the others. Swapping them would change the last bits of results.
      if (!diagonal && !ones)
        to = old;
      else if (overwrite)
        to = mul(factor, from);
      else
        to = conjugated ? add_product<true>(mul(factor, from), beta, to)
                        : add_product<true>(old, factor, from);
    }
  }
}

// The optimised kernels have an order of their own for general matrices. They take the stored
// diagonal, whatever the descriptor says of it.
template <bool optimised, class T>
void multiply(SparseMatrixDescriptor matrix, SparseOp operation, const Bsr<T>& a, int64_t size,
              bool by_columns, const Update<T>& update) {
  if (optimised) matrix.diag = SparseDiag::non_unit;
  const SparseMatrixKind kind = matrix.matrix_kind;
  // The layout inside the blocks does not exchange block rows and block columns, so the case is
  // asked for as for a matrix by rows. The layout goes to the loops instead.
  const Case c = case_of(matrix, operation, false);
  // These returns leave y as it is, without even applying beta.
  if (c.walk == Walk::none || update.first >= update.last || size < 1) return;
  const bool ones = c.walk == Walk::identity;
  if (ones || kind == diagonal)
    return multiply_diagonal(a, size, ones, c.conjugated && !ones, update);
  // A transposed diagonal block is one that is stored the other way round.
  if (kind == block_diagonal && operation != SparseOp::none) by_columns = !by_columns;
  const BlockUse use = block_use(kind, c, optimised);
  // Turns the layout and the block size from run-time values into types, so that the loops are
  // compiled for each combination. A size without a version of its own arrives as an ordinary
  // number, which the loops see as constant_size 0. The default kernel sends general matrices
  // through BlockRows too, because its order of additions is not that of multiply_general().
  const auto run = [&](auto columns) {
    spblas::with_size(size, [&](auto b) {
      if (optimised && kind == general)
        multiply_general<columns>(a, b, update);
      else
        BlockRows<columns, T, decltype(b)>{
            use, a, b, update.alpha, update.x, update.beta, update.y}(update.first, update.last);
    });
  };
  by_columns ? run(Constant<true>{}) : run(Constant<false>{});
}

// Rows that follow each other.
template <class T, class Int>
Bsr<T> following(const T* values, const Int* column, const Int* begin, Int base) {
  // Each row ends where the next begins, so `begin` must hold one element more than there are
  // rows: 0, 2, 5 describes two rows with two and three blocks.
  return {values, column, begin, begin + 1, base, base};
}

}  // namespace
}  // namespace qel::sparse

using namespace qel;
using namespace qel::sparse;

// The kernels for one layout, where the digit 0 or 1 in the name is also passed on as by_columns.
// The ones with a descriptor do nothing, and leave y alone, if its kind is not among those they
// handle. The operation is fixed to none, so a transposed product cannot be asked for here.
#define BY_LAYOUT(layout, w, Int, p, T)                                                        \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##ng_n_mv_ker_##w##_avx2(                        \
      QEL_SPARSE_BSR_MV(T, Int)) {                                                             \
    multiply<true>({general}, SparseOp::none, following(values, column, begin, base), size,    \
                   layout, {first, last, alpha, x, beta, y});                                  \
  }                                                                                            \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##nt_n_mv_ker_##w##_avx2(                        \
      QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor* a) {                            \
    if (a->matrix_kind == triangular)                                                          \
      multiply<true>(*a, SparseOp::none, following(values, column, begin, base), size, layout, \
                     {first, last, alpha, x, beta, y});                                        \
  }                                                                                            \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##nblt_n_mv_ker_##w##_avx2(                      \
      QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor* a) {                            \
    if (a->matrix_kind == block_triangular || a->matrix_kind == block_diagonal)                \
      multiply<true>(*a, SparseOp::none, following(values, column, begin, base), size, layout, \
                     {first, last, alpha, x, beta, y});                                        \
  }
// Adds the exports that learn the layout at run time. The first takes all rows from 0 on, the
// second a range. Only the default kernel has separate arrays for the begins and ends of rows, so
// its rows may have gaps between them or be out of order.
#define EXPORTS(w, Int, p, T)                                                                    \
  BY_LAYOUT(0, w, Int, p, T)                                                                     \
  BY_LAYOUT(1, w, Int, p, T)                                                                     \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_avx512_sp_mv_##w##_avx2(                            \
      QEL_SPARSE_BSR_SP_MV(T, Int)) {                                                            \
    multiply<true>({general}, SparseOp::none, following(values, column, begin, base), size,      \
                   by_columns != 0, {0, rows, alpha, x, beta, y});                               \
    return 0;                                                                                    \
  }                                                                                              \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_mv_def_ker_##w##_avx2(                                 \
      QEL_SPARSE_BSR_MV_DEFAULT(T, Int)) {                                                       \
    multiply<false>(*descriptor, operation, Bsr<T>{values, index, begin, end, base, base}, size, \
                    by_columns != 0, {first, last, alpha, x, beta, y});                          \
    return 0;                                                                                    \
  }
QEL_SPARSE_SDCZ(EXPORTS)
