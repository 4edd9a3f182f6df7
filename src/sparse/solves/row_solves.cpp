// Triangular solves, a row or a row of blocks in each call, and those with small dense triangles.
//
// Rows of single entries are solved by shared/unknown.hpp, triangles of blocks by
// spblas/bsr/solve.hpp.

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

// A triangle as the calls tell it, each of which solves for a row. `ends` are where the rows end on
// the other side of the diagonal, and `at` has the first entry of each that is not left of it.
template <class T, class Int>
struct Triangle {
  const T* values;
  // The values of at are plain positions counted from zero, while those of ends and columns still
  // include base. Mixing them up shifts the row by one when base is 1.
  const Int *columns, *ends, *at;
  Int base;
  bool unit;
  // The entries of row r beside the diagonal, right of it if upper and left of it otherwise, as
  // positions from zero.
  template <bool upper>
  Range range(int64_t r) const {
    return range_of<upper>(r, int64_t{ends[r]} - base, at[r], columns, base);
  }
};

// ---- rows of single entries ----

template <bool upper, class T, class Int>
[[gnu::flatten]] int32_t solve_row(const Triangle<T, Int>& a, int64_t r, T alpha, const T* b,
                                   T* x) {
  // The elements of x that these columns name must be solved already. The order of the calls has
  // to ensure it, as nothing here checks.
  const Range range = a.template range<upper>(r);
  const Row<T, Int> row{a.values + range.from, a.columns + range.from, range.to - range.from};
  fetch_next(row, upper);
  // Shifting x by the base once lets columns be used as they are: with base 1, column 3 reads
  // x[2].
  const T left = subtract_entries<upper>(row, alpha, b[r], Found<T>{x - a.base});
  // With a unit diagonal the entry at at[r] isn't read, so it need not be there.
  store_whole(x + r, a.unit ? left : quotient(left, a.values[a.at[r]]));
  return 0;
}

// Handles one element: b and x already point at the row.
template <bool conjugated, class T>
int32_t solve_diagonal(const T* diagonal, T alpha, const T* b, T* x) {  // null: 1
  const T left = mul(alpha, *b);
  *x = !diagonal ? left : quotient(left, conjugated ? conj(*diagonal) : *diagonal);
  return 0;
}

// ---- rows of blocks ----

// `count` columns of x, which lie `step` apart, by the factors of diagonal block `row`.
template <class T>
void solve_factored(const DiagBlockFactors& f, char trans, int64_t row, int64_t size, int64_t count,
                    T* x, int64_t step) {
  // The solver takes its arguments by address and needs somewhere to put its status.
  int64_t info = 0;
  // Factors of the diagonal blocks lie one after the other, size * size elements each, with size
  // pivots each. For size 3, row 2 starts at element 18 and pivot 6. The solution replaces x.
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
  // Applied to b as it is loaded, for full registers and shorter ones alike, so b needs no scaled
  // copy.
  const auto scaled = [=]<class V>(V b) { return mul(splat<V>(alpha), b); };
  // Three large blocks, or more small ones.
  const int64_t ahead = std::max<int64_t>(1024, 3 * size * size * sizeof(T));
  // The lambda feeds the blocks of the row to take one by one, and the remainder ends up in own.
  subtract_blocks<by_columns, T>(
      size, b, own, scaled, [&](const auto& take) __attribute__((always_inline)) {
        for (int64_t i = range.from; i < range.to; ++i) {
          // The upper side is walked from its far end: for positions 10 to 12 the order is 12, 11,
          // 10. The lower side runs upwards, so both finish beside the diagonal.
          const int64_t p = upper ? range.from + range.to - 1 - i : i;
          const auto block = a.block(p, size);
          // The distance has the sign of the walk. For doubles, blocks of size 4 fill 384 bytes in
          // threes and so get 1024, while size 8 gets 1536.
          fetch_ahead(block, upper ? -ahead : ahead);
          take(block, x + a.column(p) * size);
        }
      });
}

// What calls say of the blocks beside.
struct BlockShape {
  int64_t size;
  bool by_columns, whole, turned;  // whole diagonal blocks count, or their triangles
  // solve_block_row reads these just for diagonals that aren't unit.
  const DiagBlockFactors* factors;
};
template <class Int>
BlockShape shape_of(Int size, Int by_columns, SparseMatrixKind kind, Int turned,
                    const DiagBlockFactors* factors) {
  using enum SparseMatrixKind;
  // Other kinds than these two use a triangle inside each diagonal block.
  return {size, by_columns != 0, kind == block_triangular || kind == block_diagonal, turned != 0,
          factors};
}

// Takes the blocks beside the diagonal off alpha * b, then solves with the diagonal block in
// place. That is a substitution with its triangle, or a solve with its factors if the whole block
// counts. A whole block with a unit diagonal needs neither.
template <bool upper, class T, class Int>
int32_t solve_block_row(const Triangle<T, Int>& triangle, const BlockShape& shape, int64_t r,
                        T alpha, const T* b, T* x) {
  const auto& [n, by_columns, whole, turned, factors] = shape;
  const auto& [values, columns, ends, at, base, unit] = triangle;
  const Range range = triangle.template range<upper>(r);
  // The row pointers are mere fillers here, as subtract_row gets its blocks from range.
  const Bsr<T> a{values, columns, ends, ends, base, base};
  // Stays null for a unit diagonal, and for whole blocks, which are solved by factors. Otherwise
  // row r has n reciprocals of its own.
  const T* const reciprocals =
      whole || unit ? nullptr : static_cast<const T*>(factors->reciprocals.data) + r * n;
  T* const own = x + r * n;
  // Passes the size on as a type of its own, so that subtract_row and substitute can be compiled
  // for fixed sizes.
  with_size(n, [&](auto constant) {
    by_columns ? subtract_row<true, upper>(a, range, constant, alpha, b + r * n, x, own)
               : subtract_row<false, upper>(a, range, constant, alpha, b + r * n, x, own);
    // Has to follow subtract_row, because it starts from the remainder in own and overwrites it
    // with the solution.
    if (!whole) substitute<upper>(a.block(at[r], constant), by_columns, reciprocals, own);
  });
  // The solver expects factors by columns. A block kept by rows and not turned looks transposed to
  // it and needs 'T', one kept by columns 'N'; turned swaps the two.
  if (whole && !unit) solve_factored(*factors, by_columns == turned ? 'T' : 'N', r, n, 1, own, n);
  return 0;
}

// The diagonal step alone: the scaled right side is put in x and solved there, so b stays as it
// was.
template <class T>
int32_t solve_block(const DiagBlockFactors& factors, char trans, int64_t row, int64_t n, T alpha,
                    const T* b, T* x) {
  multiply(n, alpha, b + row * n, x + row * n);
  solve_factored(factors, trans, row, n, 1, x + row * n, n);
  return 0;
}

// `count` columns of dense matrices of `length` rows without gaps.
template <class T>
int32_t solve_block_columns(const DiagBlockFactors& factors, int64_t row, int64_t n, T alpha,
                            bool by_rows, int64_t length, int64_t count, const T* b, T* x) {
  const int64_t first = row * n;
  // By columns, the n elements of each right side are adjacent and the sides are length apart, so
  // one call solves them together. A single side stored by rows is adjacent too.
  if (!by_rows || count == 1) {
    for (int64_t j = 0; j < count; ++j)
      multiply(n, alpha, b + first + j * length, x + first + j * length);
    solve_factored(factors, 'N', row, n, count, x + first, length);
    return 0;
  }
  Array<T> column;
  // Refused memory is reported before x is touched.
  if (!column.make(n * sizeof(T))) return int32_t(SparseStatus::no_memory);
  for (int64_t j = 0; j < count; ++j) {
    // By rows, an element of side j is count behind the one above it. With n = 2, row 3 and count
    // 4, side 1 starts at 6 * 4 + 1 = 25 and goes on at 29. Each side is gathered, solved and
    // spread out again.
    const int64_t at = first * count + j;
    for (int64_t i = 0; i < n; ++i) column.data[i] = mul(alpha, b[at + i * count]);
    solve_factored(factors, 'N', row, n, 1, column.data, n);
    for (int64_t i = 0; i < n; ++i) x[at + i * count] = column.data[i];
  }
  return 0;
}

// ---- the whole matrix, with nothing prepared ----

// Rounds as the kernels without a sum for each block always have: column by column, the products of
// imaginary parts first.
template <class T>
T subtract_product(T left, T element, T x) {
  // For element 1 + 2i, x 3 + 4i and left 0, the real part is 8 - 3 = 5 and the imaginary one -(4
  // + 6) = -10.
  if constexpr (Complex<T>)
    return {fma(-x.re, element.re, fma(x.im, element.im, left.re)),
            left.im - fma(element.re, x.im, rounded(element.im * x.re))};
  else
    return fnma(element, x, left);
}

// Solves row after row straight from the matrix. The blocks of a row may be in any order, since
// each is tested against the diagonal and the diagonal block is used after all others.
template <class T>
int32_t solve_blocks(const Bsr<T>& a, int64_t rows, int64_t n, bool by_columns, char fill,
                     bool unit, T alpha, const T* b, T* x) {
  // Element (i, j) of a block lies at i * down + j * across in both layouts.
  const int64_t down = by_columns ? 1 : n, across = by_columns ? n : 1;
  Array<T> copy;
  Array<int64_t> pivots;
  if (!copy.make(n * n * sizeof(T)) || !pivots.make(n * sizeof(int64_t)))
    return int32_t(SparseStatus::no_memory);
  for (int64_t k = 0; k < rows; ++k) {
    // Upper triangles are solved from the last row up, others from the first down, so that the x
    // of the blocks beside the diagonal is final when read.
    const int64_t r = fill == 'U' ? rows - 1 - k : k;
    T* const own = x + r * n;
    const T* diagonal = nullptr;
    multiply(n, alpha, b + r * n, own);
    for (int64_t p = a.begin(r), end = a.end(r); p < end; ++p) {
      const int64_t c = a.column(p);
      const T* const block = a.block(p, n).at;
      // Remembered before the test below, which skips the diagonal block for every fill. If it is
      // stored twice, the later one counts.
      if (c == r) diagonal = block;
      // Keeps columns left of the diagonal for 'L' and right of it for 'U'. Any other fill skips
      // all blocks and leaves a solve with the diagonal alone.
      if (fill == 'L' ? c >= r : fill != 'U' || c <= r) continue;
      for (int64_t i = 0; i < n; ++i) {
        T left = own[i];
        for (int64_t j = 0; j < n; ++j)
          left = subtract_product(left, block[i * down + j * across], x[c * n + j]);
        own[i] = left;
      }
    }
    // Without a stored diagonal block, or with a unit one, the remainder is already the solution.
    if (!diagonal || unit) continue;
    // Factoring overwrites its input, so it works on a copy and the matrix stays intact.
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j) copy.data[i * n + j] = diagonal[i * down + j * across];
    const int64_t one = 1;
    int64_t info = 0;
    // The copy is by rows but is read by columns, so it is the transpose that gets factored.
    // Solving with "T" turns that back.
    core::Lu<T>::factor(&n, &n, copy.data, &n, pivots.data, &info);
    core::Lu<T>::solve("T", &n, &one, copy.data, &n, pivots.data, own, &n, &info);
  }
  return 0;
}

// ---- dense triangles ----

template <int n, bool upper, class T>
void solve_dense(const T* a, const T* b, T* x, const T* reciprocals) {
  // The substitution works in place, so x first takes over b, which isn't changed.
  std::copy_n(b, n, x);
  // The dense triangle is read by columns.
  substitute<upper>(Block<T, Constant<n>>{a}, true, reciprocals, x);
}

}  // namespace
}  // namespace qel::sparse

// Call k solves row order[k], not row k. The same scheme serves single entries and blocks.
#define ROW(side, upper, w, Int, p, T)                                                             \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_nt##side##_sv_ker_##w##_avx2(                            \
      QEL_SPARSE_SV_ROW(T, Int)) {                                                                 \
    return solve_row<upper, T, Int>({values, columns, ends, at, base, unit != 0}, order[k], alpha, \
                                    b, x);                                                         \
  }                                                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_nt##side##_sv_ker_##w##_avx2(                            \
      QEL_SPARSE_BSR_SV_ROW(T, Int)) {                                                             \
    return solve_block_row<upper, T, Int>({values, columns, ends, at, base, unit != 0},            \
                                          shape_of(size, by_columns, kind, turned, factors),       \
                                          order[k], alpha, b, x);                                  \
  }
// With a unit diagonal a null pointer is passed, and at[row] isn't read at all.
#define DIAGONAL(letter, conjugated, w, Int, p, T)                                                 \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_##letter##td_sv_ker_##w##_avx2(                          \
      QEL_SPARSE_SV_DIAGONAL(T, Int)) {                                                            \
    return solve_diagonal<conjugated>(unit ? nullptr : values + at[row], alpha, b + row, x + row); \
  }
// For the kernel with many right sides, length is the full height of the dense matrices, block
// rows times size, widened before the product so that it can't overflow a 32-bit Int.
#define KERNELS(w, Int, p, T)                                                                 \
  ROW(l, false, w, Int, p, T)                                                                 \
  ROW(u, true, w, Int, p, T)                                                                  \
  DIAGONAL(n, false, w, Int, p, T)                                                            \
  DIAGONAL(c, true, w, Int, p, T)                                                             \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntd_sv_ker_##w##_avx2(                              \
      QEL_SPARSE_BSR_SV_DIAGONAL(T, Int)) {                                                   \
    return solve_block(*factors, trans, row, size, alpha, b, x);                              \
  }                                                                                           \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ntd_sm_ker_##w##_avx2(                              \
      QEL_SPARSE_BSR_SM_DIAGONAL(T, Int)) {                                                   \
    return solve_block_columns(*factors, row, size, alpha, layout == MatrixLayout::row_major, \
                               int64_t{rows} * size, count, b, x);                            \
  }                                                                                           \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_nt_sv_noopt_##w##_avx2(QEL_SPARSE_BSR_SV(T, Int)) { \
    return solve_blocks(Bsr<T>{values, columns, begin, end, base, base}, rows, size,          \
                        by_columns != 0, fill, diag == SparseDiag::unit, alpha, b, x);        \
  }
QEL_SPARSE_SDCZ(KERNELS)

#define DENSE(w, Int, p, T, side, upper, n)                                 \
  QEL_EXPORT void qel_sparse_##p##_dense_##side##_sv##n##x##n##_##w##_avx2( \
      QEL_SPARSE_DENSE_SV(T)) {                                             \
    solve_dense<n, upper>(a, b, x, reciprocals);                            \
  }
#define DENSE_KERNELS(...)        \
  DENSE(__VA_ARGS__, l, false, 8) \
  DENSE(__VA_ARGS__, u, true, 8) DENSE(__VA_ARGS__, l, false, 64) DENSE(__VA_ARGS__, u, true, 64)
QEL_SPARSE_SDCZ(DENSE_KERNELS)
