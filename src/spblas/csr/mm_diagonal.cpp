// C := beta * C + alpha * op(D) * B for a diagonal matrix in compressed rows: what lies beside the
// diagonal does not count. Exports call multiply_diagonal(), and that add_diagonal(), panel by
// panel; a unit diagonal is a matter of adding vectors.

#include "core_api/blas.hpp"
#include "spblas/products.hpp"

namespace qel::spblas {

// y(r) := beta * y(r) + (alpha * value) * x(r) for the entries on the diagonal
template <int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void add_diagonal(Range rows, const StoredCsr<T, Int>& a, int block, T alpha, X x,
                                    Y y, T beta) {
  using Part = typename X::Part;
  // Rows count from 0, stored columns from `base`. The entry that belongs to the diagonal of row r
  // therefore carries the column r + base: with base 1, row 0 looks for column 1.
  const int base = a.base;
  const bool conjugated = a.conjugated;
  // With a beta of zero the old y is not read at all, so that a NaN or an unset value in it cannot
  // reach the result.
  const bool overwrite = is_zero(beta);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    // Entries of whole blocks are summed in `apart` with separate steps, those after them in
    // `result` with fused ones. With a block of 4 and a row of 10 entries, positions 0 to 7 go to
    // `apart`, 8 and 9 to `result`. A block of 0 sends all of them to `result`.
    const int64_t in_blocks = block > 0 && row.count > 0 ? row.count - row.count % block : 0;
    Part result[count], apart[count];
    EACH(p, count) {
      result[p] = overwrite ? Part{} : scaled(load<Part>(y.at(r, p)), splat<Part>(beta));
      apart[p] = -Part{};  // -0 changes nothing that it is added to
    }
    // Compares every column up to the end of the row, so entries need no order, and a diagonal
    // entry that is stored more than once is added each time.
    const auto next = [&](int64_t i) {
      while (i < row.count && row.column[i] != own) ++i;
      return i;
    };
    for (int64_t i = next(0); i < row.count; i = next(i + 1)) {
      const T value = conjugated ? conj(row.value[i]) : row.value[i];
      // alpha meets the value once for the entry, before the columns: the same product serves all
      // of them.
      const Part factor = splat<Part>(scaled(value, alpha));
      EACH(p, count) {
        const Part element = load<Part>(x.at(own, p));
        if (i < in_blocks)
          apart[p] = add_product<false>(apart[p], element, factor);
        else
          result[p] = add_product<true>(result[p], element, factor);
      }
    }
    // Also reached by a row without a diagonal entry, which then leaves beta * y, or zero where
    // beta is zero.
    EACH(p, count) store(y.at(r, p), result[p] + apart[p]);
  }
}

namespace {

// x is read at the stored column and y at the row counted from 0, which is why b is shifted by the
// base and c is not.
template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_diagonal(Int m, Int n, T alpha, const StoredCsr<T, Int>& a,
                                         Operand<const T> b, Operand<T> c, T beta) {
  const int block = diagonal_block<T, Int>(by_columns, a.base);
  for_panels<by_columns, by_columns ? 4 : 8>({0, m}, {0, n}, b.counted_from(a.base, by_columns), c,
                                             [&](auto count, Range rows, auto x, auto y) {
                                               add_diagonal<count>(rows, a, block, alpha, x, y,
                                                                   beta);
                                             });
}

// The core library adds the columns, or the rows, one by one.
template <bool by_columns, class T, class Int, class Axpy>
[[gnu::noinline]] void add_unit_diagonal(Int m, Int n, const T* alpha, Operand<const T> b,
                                         Operand<T> c, T beta, const Axpy& axpy) {
  // The vectors are the contiguous runs, hence the strides of one: by columns n vectors of length
  // m, by rows m vectors of length n. For m = 2 and n = 3 by rows, these are two vectors of 3, ld
  // elements apart.
  const Int one = 1, length = by_columns ? m : n, vectors = by_columns ? n : m;
  for (int64_t j = 0; j < vectors; ++j) {
    T* const y = c.first + j * c.ld;
    // Must come before the call of axpy, which only adds: afterwards beta would scale the new term
    // as well.
    scale_result(length, beta, y);
    axpy(&length, alpha, b.first + j * b.ld, &one, y, &one);
  }
}

}  // namespace
}  // namespace qel::spblas

// The name is parsed at compile time and settles layout, base and conjugation, so each export
// holds one layout only.
#define MULTIPLY(name, build, Int, p, T)                                                          \
  QEL_EXPORT void build##p##csr##name##__mmout_seq(QEL_CSR_MMOUT_SEQ(T, Int)) {                   \
    constexpr auto v = qel::spblas::variant(#name);                                               \
    if (*n < 1) return;                                                                           \
    qel::spblas::multiply_diagonal<v.by_columns, T, Int>(                                         \
        *m, *n, *alpha, {{val, indx, pntrb, pntre}, v.base, qel::is_conjugated(v.op)}, {b, *ldb}, \
        {c, *ldc}, *beta);                                                                        \
  }
#define STORED(...) QEL_SPBLAS_LAYOUTS(MULTIPLY, nd_n, __VA_ARGS__)
// Complex types only, since conjugation leaves real values as they are.
#define CONJUGATED(...) QEL_SPBLAS_LAYOUTS(MULTIPLY, cd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(STORED)
QEL_SPBLAS_CZ(CONJUGATED)

#define ADD_MULTIPLE(name, build, Int, p, T, axpy)                                              \
  QEL_EXPORT void build##p##csr##name##__mmout_seq(                                             \
      const Int* m, const Int* n, const Int*, const T* alpha, const T*, const Int*, const Int*, \
      const Int*, const T* b, const Int* ldb, T* c, const Int* ldc, const T* beta) {            \
    qel::spblas::add_unit_diagonal<qel::spblas::variant(#name).by_columns, T, Int>(             \
        *m, *n, alpha, {b, *ldb}, {c, *ldc}, *beta, qel::core::axpy);                           \
  }
#define UNIT(p, T)                                                                            \
  QEL_SPBLAS_LAYOUTS(ADD_MULTIPLE, nd_u, qel_spblas_avx2_, int64_t, p, T, qel_blas_##p##axpy) \
  QEL_SPBLAS_LAYOUTS(ADD_MULTIPLE, nd_u, qel_spblas_lp64_avx2_, int32_t, p, T,                \
                     qel_blas_lp64_##p##axpy)
QEL_FOR_SDCZ(UNIT)
