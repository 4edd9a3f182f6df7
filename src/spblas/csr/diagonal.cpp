// y := beta * y + alpha * D * x for a diagonal matrix in compressed rows: what lies beside the
// diagonal does not count.

#include "core_api/blas.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {
namespace {

// Entries in whole blocks are added up lane by lane and join y after the rest of the row, which is
// fused into y entry by entry.
template <class T, class Int, bool conjugated>
[[gnu::noinline, gnu::noclone]] void add_diagonal(Int m, T alpha, const Csr<T, Int>& a, int base,
                                                  const T* x, T* y) {
  // A width of 1 turns the lanes off: the complex types, and double with narrow indices, fuse
  // every entry straight into y.
  constexpr int block = std::same_as<T, float> ? 8 : std::same_as<T, double> && wide<Int> ? 4 : 1;
  for (int64_t r = 0; r < m; ++r) {
    const Row<T, Int> row = a[r];
    // With 11 entries and a width of 8, entries 0 to 7 go to the lanes and 8 to 10 straight into
    // y.
    const int64_t in_blocks = block > 1 ? row.count - row.count % block : 0;
    Pack<T, block> blocks{};
    bool found = false;
    for (int64_t i = 0; i < row.count; ++i) {
      // The whole row is searched, as its columns need not be sorted, and repeated diagonal
      // entries add up.
      if (row.column[i] != r + base) continue;
      const T value = scaled(conjugated ? conj(row.value[i]) : row.value[i], alpha);
      if constexpr (block > 1) {
        if (i < in_blocks) {
          // The lane follows the position in the row, not the number of hits: entry 13 goes to
          // lane 5 of 8.
          blocks.v[i % block] += x[r] * value;
          found = true;
          continue;
        }
      }
      y[r] = add_product<true>(y[r], x[r], value);
    }
    // Without a hit in the lanes y is left alone, because adding a zero sum would turn -0 into +0.
    if (found) y[r] += sum_halves(blocks);
  }
}

}  // namespace
}  // namespace qel::spblas

// beta is applied to *k elements of y before *m rows are added, so y must be long enough for both
// counts.
#define MULTIPLY(name, build, Int, p, T)                                        \
  QEL_EXPORT void build##p##csr##name##__mvout_seq(QEL_CSR_MVOUT_SEQ(T, Int)) { \
    constexpr auto v = qel::spblas::variant(#name);                             \
    qel::spblas::scale_result(*k, *beta, y);                                    \
    qel::spblas::add_diagonal<T, Int, qel::is_conjugated(v.op)>(                \
        *m, *alpha, {val, indx, pntrb, pntre}, v.base, x, y);                   \
  }
#define STORED(...) QEL_SPBLAS_BASES(MULTIPLY, nd_n, __VA_ARGS__)
// Conjugation changes nothing for real values, so these names are exported for the complex types
// only.
#define CONJUGATED(...) QEL_SPBLAS_BASES(MULTIPLY, cd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(STORED)
QEL_SPBLAS_CZ(CONJUGATED)

#define ADD_MULTIPLE(name, build, Int, p, T, axpy)                                               \
  QEL_EXPORT void build##p##csr##name##__mvout_seq(const Int* m, const Int* k, const T* alpha,   \
                                                   const T*, const Int*, const Int*, const Int*, \
                                                   const T* x, T* y, const T* beta) {            \
    const Int one = 1;                                                                           \
    qel::spblas::scale_result(*k, *beta, y);                                                     \
    qel::core::axpy(m, alpha, x, &one, y, &one);                                                 \
  }
#define UNIT(p, T)                                                                          \
  QEL_SPBLAS_BASES(ADD_MULTIPLE, nd_u, qel_spblas_avx2_, int64_t, p, T, qel_blas_##p##axpy) \
  QEL_SPBLAS_BASES(ADD_MULTIPLE, nd_u, qel_spblas_lp64_avx2_, int32_t, p, T,                \
                   qel_blas_lp64_##p##axpy)
QEL_FOR_SDCZ(UNIT)
