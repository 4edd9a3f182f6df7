// Triangular solves, a row or a row of blocks in each call, and those with small dense triangles.

#include "core_api/lapack.hpp"
#include "kernel_api/sparse_solves.hpp"
#include "sparse/shared/handle.hpp"
#include "sparse/shared/unknown.hpp"
#include "spblas/bsr/solve.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
using namespace spblas;
namespace {

// ---- rows of single entries ----

template <bool upper, class T, class Int>
[[gnu::flatten]] int32_t solve_row(QEL_SPARSE_SV_ROW(T, Int)) {
  const int64_t r = order[k], diagonal = at[r];
  const Range range = range_of<upper>(r, int64_t{ends[r]} - base, diagonal, columns, base);
  const Row<T, Int> row{values + range.from, columns + range.from, range.to - range.from};
  fetch_next(row, upper);
  store_whole(x + r,
              find_unknown<upper>(row, unit ? nullptr : values + diagonal, alpha, b[r], x - base));
  return 0;
}

template <bool conjugated, class T, class Int>
int32_t solve_diagonal(Int unit, Int row, T alpha, const T* values, const Int* at, const T* b,
                       T* x) {
  const T left = mul(alpha, b[row]);
  x[row] = unit         ? left
           : conjugated ? quotient(left, conj(values[at[row]]))
                        : quotient(left, values[at[row]]);
  return 0;
}

// ---- rows of blocks ----

// `count` columns of x, which lie `step` apart, by the factors of diagonal block `row`.
template <class T>
void solve_factored(const DiagBlockFactors& f, char trans, int64_t row, int64_t size, int64_t count,
                    T* x, int64_t step) {
  int64_t info = 0;
  core::Lu<T>::solve(&trans, &size, &count,
                     static_cast<const T*>(f.factors.data) + row * size * size, &size,
                     f.pivots.data + row * size, x, &step, &info);
}

template <class T>
void multiply(int64_t n, T alpha, const T* b, T* x) {
  for (int64_t i = 0; i < n; ++i) x[i] = mul(alpha, b[i]);
}

// alpha * b less the blocks of a row, the one beside the diagonal last.
template <bool by_columns, bool upper, class T, class Size>
[[gnu::noinline, gnu::noclone]] void subtract_row(const Bsr<T>& a, Range range, Size size, T alpha,
                                                  const T* b, const T* x, T* own) {
  const auto scaled = [=]<class V>(V b) { return mul(splat<V>(alpha), b); };
  // Three large blocks, or more small ones.
  const int64_t ahead = std::max<int64_t>(1024, 3 * size * size * sizeof(T));
  subtract_blocks<by_columns, T>(
      size, b, own, scaled, [&](const auto& take) __attribute__((always_inline)) {
        for (int64_t i = range.from; i < range.to; ++i) {
          const int64_t p = upper ? range.from + range.to - 1 - i : i;
          const auto block = a.block(p, size);
          fetch_ahead(block, upper ? -ahead : ahead);
          take(block, x + a.column(p) * size);
        }
      });
}

template <bool upper, class T, class Int>
int32_t solve_block_row(QEL_SPARSE_BSR_SV_ROW(T, Int)) {
  const int64_t r = order[k], diagonal = at[r], n = size;
  const Range range = range_of<upper>(r, int64_t{ends[r]} - base, diagonal, columns, base);
  const Bsr<T> a{values, columns, ends, ends, base, base};
  const bool whole =
      kind == SparseMatrixKind::block_triangular || kind == SparseMatrixKind::block_diagonal;
  const T* const reciprocals =
      whole || unit ? nullptr : static_cast<const T*>(factors->reciprocals.data) + r * n;
  T* const own = x + r * n;
  with_size(n, [&](auto constant) {
    by_columns ? subtract_row<true, upper>(a, range, constant, alpha, b + r * n, x, own)
               : subtract_row<false, upper>(a, range, constant, alpha, b + r * n, x, own);
    if (!whole) substitute<upper>(a.block(diagonal, constant), by_columns != 0, reciprocals, own);
  });
  if (whole && !unit) solve_factored(*factors, !by_columns != !turned ? 'N' : 'T', r, n, 1, own, n);
  return 0;
}

template <class T, class Int>
int32_t solve_block(QEL_SPARSE_BSR_SV_DIAGONAL(T, Int)) {
  const int64_t n = size, first = row * n;
  multiply(n, alpha, b + first, x + first);
  solve_factored(*factors, trans, row, n, 1, x + first, n);
  return 0;
}

template <class T, class Int>
int32_t solve_block_columns(QEL_SPARSE_BSR_SM_DIAGONAL(T, Int)) {
  const int64_t n = size, first = row * n;
  if (layout != MatrixLayout::row_major || count == 1) {
    const int64_t step = rows * n;
    for (int64_t j = 0; j < count; ++j)
      multiply(n, alpha, b + first + j * step, x + first + j * step);
    solve_factored(*factors, 'N', row, n, count, x + first, step);
    return 0;
  }
  Array<T> column;
  if (!column.make(n * sizeof(T))) return int32_t(SparseStatus::no_memory);
  for (int64_t j = 0; j < count; ++j) {
    const int64_t at = first * count + j;
    for (int64_t i = 0; i < n; ++i) column.data[i] = mul(alpha, b[at + i * count]);
    solve_factored(*factors, 'N', row, n, 1, column.data, n);
    for (int64_t i = 0; i < n; ++i) x[at + i * count] = column.data[i];
  }
  return 0;
}

// ---- the whole matrix, with nothing prepared ----

// Rounds as the kernels without a sum for each block always have: column by column, the products of
// imaginary parts first.
template <class T>
T subtract_product(T left, T element, T x) {
  if constexpr (Complex<T>)
    return {fma(-x.re, element.re, fma(x.im, element.im, left.re)),
            left.im - fma(element.re, x.im, rounded(element.im * x.re))};
  else
    return fnma(element, x, left);
}

template <class T, class Int>
int32_t solve_blocks(QEL_SPARSE_BSR_SV(T, Int)) {
  const int64_t n = size, down = by_columns ? 1 : n, across = by_columns ? n : 1;
  Array<T> copy;
  Array<int64_t> pivots;
  if (!copy.make(n * n * sizeof(T)) || !pivots.make(n * sizeof(int64_t)))
    return int32_t(SparseStatus::no_memory);
  for (int64_t k = 0; k < rows; ++k) {
    const int64_t r = fill == 'U' ? rows - 1 - k : k;
    T* const own = x + r * n;
    const T* diagonal = nullptr;
    multiply(n, alpha, b + r * n, own);
    for (int64_t p = int64_t{begin[r]} - base; p < int64_t{end[r]} - base; ++p) {
      const int64_t c = int64_t{columns[p]} - base;
      const T* const block = values + p * n * n;
      if (c == r) diagonal = block;
      if (fill == 'L' ? c >= r : fill != 'U' || c <= r) continue;
      for (int64_t i = 0; i < n; ++i) {
        T left = own[i];
        for (int64_t j = 0; j < n; ++j)
          left = subtract_product(left, block[i * down + j * across], x[c * n + j]);
        own[i] = left;
      }
    }
    if (!diagonal || diag == SparseDiag::unit) continue;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j) copy.data[i * n + j] = diagonal[i * down + j * across];
    const int64_t one = 1;
    int64_t info = 0;
    core::Lu<T>::factor(&n, &n, copy.data, &n, pivots.data, &info);
    core::Lu<T>::solve("T", &n, &one, copy.data, &n, pivots.data, own, &n, &info);
  }
  return 0;
}

// ---- dense triangles ----

template <int n, bool upper, class T>
void solve_dense(QEL_SPARSE_DENSE_SV(T)) {
  std::copy_n(b, n, x);
  substitute<upper>(Block<T, Constant<n>>{a}, true, reciprocals, x);
}

}  // namespace
}  // namespace qel::sparse

#define KERNELS(w, Int, p, T)                                                                     \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ntl_sv_ker_##w##_avx2(QEL_SPARSE_SV_ROW(T, Int)) {      \
    return solve_row<false>(unit, k, alpha, values, columns, ends, order, at, b, x, base);        \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ntu_sv_ker_##w##_avx2(QEL_SPARSE_SV_ROW(T, Int)) {      \
    return solve_row<true>(unit, k, alpha, values, columns, ends, order, at, b, x, base);         \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ntd_sv_ker_##w##_avx2(QEL_SPARSE_SV_DIAGONAL(T, Int)) { \
    return solve_diagonal<false>(unit, row, alpha, values, at, b, x);                             \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ctd_sv_ker_##w##_avx2(QEL_SPARSE_SV_DIAGONAL(T, Int)) { \
    return solve_diagonal<true>(unit, row, alpha, values, at, b, x);                              \
  }
QEL_SPARSE_SDCZ(KERNELS)

#define BLOCK_KERNELS(w, Int, p, T)                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntl_sv_ker_##w##_avx2(QEL_SPARSE_BSR_SV_ROW(T, Int)) {  \
    return solve_block_row<false>(unit, k, size, by_columns, alpha, values, columns, ends, order, \
                                  at, b, x, base, factors, kind, turned);                         \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntu_sv_ker_##w##_avx2(QEL_SPARSE_BSR_SV_ROW(T, Int)) {  \
    return solve_block_row<true>(unit, k, size, by_columns, alpha, values, columns, ends, order,  \
                                 at, b, x, base, factors, kind, turned);                          \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntd_sv_ker_##w##_avx2(                                  \
      QEL_SPARSE_BSR_SV_DIAGONAL(T, Int)) {                                                       \
    return solve_block<T, Int>(trans, row, size, alpha, nullptr, b, x, factors);                  \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntd_sm_ker_##w##_avx2(                                  \
      QEL_SPARSE_BSR_SM_DIAGONAL(T, Int)) {                                                       \
    return solve_block_columns<T, Int>(row, rows, size, layout, count, alpha, b, x, factors);     \
  }                                                                                               \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_nt_sv_noopt_##w##_avx2(QEL_SPARSE_BSR_SV(T, Int)) {     \
    return solve_blocks<T, Int>(rows, size, by_columns, alpha, values, columns, begin, end, b, x, \
                                diag, base, fill);                                                \
  }
QEL_SPARSE_SDCZ(BLOCK_KERNELS)

#define DENSE(w, Int, p, T, side, upper, n)                                 \
  QEL_EXPORT void qel_sparse_##p##_dense_##side##_sv##n##x##n##_##w##_avx2( \
      QEL_SPARSE_DENSE_SV(T)) {                                             \
    solve_dense<n, upper>(a, b, x, reciprocals);                            \
  }
#define DENSE_KERNELS(...)        \
  DENSE(__VA_ARGS__, l, false, 8) \
  DENSE(__VA_ARGS__, u, true, 8) DENSE(__VA_ARGS__, l, false, 64) DENSE(__VA_ARGS__, u, true, 64)
QEL_SPARSE_SDCZ(DENSE_KERNELS)
