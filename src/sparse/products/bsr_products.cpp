// Products with one vector for matrices of small dense blocks behind a handle.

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
  const bool beside = c.walk != Walk::diagonal, scatter = c.walk == Walk::scatter;
  const bool whole =
      kind == block_triangular || kind == block_diagonal || (beside && c.part == Part::all);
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

// y := beta * y + alpha * D * x, D being the identity or the diagonals of the diagonal blocks: of
// several in a row the first. alpha joins the diagonal.
template <class T>
void multiply_diagonal(const Bsr<T>& a, int64_t first, int64_t last, int64_t b, bool ones,
                       bool conjugated, T alpha, const T* x, T beta, T* y) {
  const bool overwrite = is_zero(beta);
  for (int64_t i = first; i < last; ++i) {
    const T* const diagonal = ones ? nullptr : find_diagonal(a, i, b);
    for (int64_t r = 0; r < b; ++r) {
      T &to = y[i * b + r], factor = alpha;
      const T from = x[i * b + r], old = overwrite ? T{} : mul(beta, to);
      if (diagonal) {
        const T d = diagonal[r * (b + 1)];
        factor = mul(alpha, conjugated ? conj(d) : d);
      }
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
template <bool optimised, class T, class Int>
void multiply(SparseMatrixDescriptor matrix, SparseOp operation, Int first, Int last, Int size,
              Int base, bool by_columns, T beta, T alpha, T* y, const T* x, const T* values,
              const Int* begin, const Int* end, const Int* column) {
  if (optimised) matrix.diag = SparseDiag::non_unit;
  const SparseMatrixKind kind = matrix.matrix_kind;
  const Case c = case_of(matrix, operation, false);
  if (c.walk == Walk::none || first >= last || size < 1) return;
  const Bsr<T> a{values, column, begin, end, base, base};
  const bool ones = c.walk == Walk::identity;
  if (ones || kind == diagonal)
    return multiply_diagonal(a, first, last, size, ones, c.conjugated && !ones, alpha, x, beta, y);
  // A transposed diagonal block is one that is stored the other way round.
  if (kind == block_diagonal && operation != SparseOp::none) by_columns = !by_columns;
  const BlockUse use = block_use(kind, c, optimised);
  const auto run = [&]<bool columns>(std::bool_constant<columns>) {
    spblas::with_size(size, [&](auto b) {
      if (optimised && kind == general)
        multiply_general<columns>(a, first, last, b, alpha, x, beta, y);
      else
        BlockRows<columns, T, decltype(b)>{use, a, b, alpha, x, beta, y}(first, last);
    });
  };
  by_columns ? run(std::true_type{}) : run(std::false_type{});
}

}  // namespace
}  // namespace qel::sparse

using namespace qel::sparse;

#define MULTIPLY(optimised, matrix, operation, last, by_columns, end, column)                    \
  multiply<optimised>(matrix, operation, first, last, size, base, by_columns, beta, alpha, y, x, \
                      values, begin, end, column)
#define BY_LAYOUT(layout, w, Int, p, T)                                         \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##ng_n_mv_ker_##w##_avx2(         \
      QEL_SPARSE_BSR_MV(T, Int)) {                                              \
    MULTIPLY(true, {general}, SparseOp::none, last, layout, begin + 1, column); \
  }                                                                             \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##nt_n_mv_ker_##w##_avx2(         \
      QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor* a) {             \
    if (a->matrix_kind == triangular)                                           \
      MULTIPLY(true, *a, SparseOp::none, last, layout, begin + 1, column);      \
  }                                                                             \
  QEL_EXPORT void qel_sparse_##p##_bsr##layout##nblt_n_mv_ker_##w##_avx2(       \
      QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor* a) {             \
    if (a->matrix_kind == block_triangular || a->matrix_kind == block_diagonal) \
      MULTIPLY(true, *a, SparseOp::none, last, layout, begin + 1, column);      \
  }
#define EXPORTS(w, Int, p, T)                                                            \
  BY_LAYOUT(0, w, Int, p, T)                                                             \
  BY_LAYOUT(1, w, Int, p, T)                                                             \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_avx512_sp_mv_##w##_avx2(                    \
      QEL_SPARSE_BSR_SP_MV(T, Int)) {                                                    \
    constexpr Int first = 0;                                                             \
    MULTIPLY(true, {general}, SparseOp::none, rows, by_columns != 0, begin + 1, column); \
    return 0;                                                                            \
  }                                                                                      \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_mv_def_ker_##w##_avx2(                         \
      QEL_SPARSE_BSR_MV_DEFAULT(T, Int)) {                                               \
    MULTIPLY(false, *descriptor, operation, last, by_columns != 0, end, index);          \
    return 0;                                                                            \
  }
QEL_SPARSE_SDCZ(EXPORTS)
