/*
 * Measures products of a sparse band with a dense matrix for four element types, calling the
 * kernels directly on a range of rows. The macros declare the kernels of a type, then define and
 * register its benchmarks, which hand a kernel to `rows` for single elements or to `blocks` for
 * square blocks. Both build a Band, which also owns the dense operand and the result, derive the
 * leading dimensions from the layout, and run the kernel over the whole band inside compute.
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/sparse_mm.hpp"

#define FOR_TYPES(M) M(d, double) M(s, float) M(z, ComplexDouble) M(c, ComplexFloat)
#define DECLARE(p, T)                                                      \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_csr_ng_n_mm_c_ker_i8_avx2, \
                      QEL_SPARSE_CSR_MM(T, int64_t))                       \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_csr_ng_n_mm_f_ker_i8_avx2, \
                      QEL_SPARSE_CSR_MM(T, int64_t))                       \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_bsr_ng_n_mm_rows_i8_avx2,  \
                      QEL_SPARSE_BSR_MM(T, int64_t))
FOR_TYPES(DECLARE)

namespace qel::bench {
namespace {

// Rows of `length` blocks in a band; the dense rows stay in the caches.
template <class T>
struct Band {
  // The values take at most 256 KiB: 16 doubles in a row give 262144 / 128 = 2048 rows, and 14
  // blocks of 2 by 2 doubles give 585, rounded down.
  Band(int64_t length, int64_t size, int64_t columns)
      : rows((256 << 10) / (length * size * size * sizeof(T))),
        begin(rows + 1),
        column(rows * length),
        values(rows * length * size * size, T{1}),
        b((rows + length) * size * columns, T{1}),
        c(rows * size * columns) {
    for (int64_t r = 0; r < rows; ++r) {
      begin[r + 1] = begin[r] + length;
      // Columns are not cut off at the last row but reach rows + length - 2, which is why b has
      // `length` more block rows than c.
      for (int64_t i = 0; i < length; ++i) column[r * length + i] = r + i;
    }
  }
  double operations(int64_t columns) const { return flops<T> * values.size() * columns; }
  // Stays ahead of the vectors, since members are initialised in the order of declaration and the
  // sizes are computed from rows.
  int64_t rows;
  std::vector<int64_t> begin, column;
  std::vector<T> values, b, c;
};

template <class T>
void rows(benchmark::State& state, int32_t (*multiply)(QEL_SPARSE_CSR_MM(T, int64_t)),
          bool by_columns) {
  const int64_t n = state.range(0);
  Band<T> a(16, 1, n);
  // By columns the stride is the height of the dense matrix, for doubles 2064 in b and 2048 in c.
  // By rows it is the number of dense columns. Both must match the sizes that Band allocates.
  const int64_t ldb = by_columns ? a.rows + 16 : n, ldc = by_columns ? a.rows : n;
  if (!by_columns && n == 64) set_goal(state, 0.5);
  compute<T>(state, a.operations(n), [&] {
    multiply(0, a.rows, n, T{1}, a.values.data(), a.column.data(), a.begin.data(),
             a.begin.data() + 1, a.b.data(), ldb, a.c.data(), ldc, T{1}, 0);
  });
}

template <class T>
void blocks(benchmark::State& state, int32_t (*multiply)(QEL_SPARSE_BSR_MM(T, int64_t)),
            bool by_columns) {
  const int64_t size = state.range(0), n = 16;
  Band<T> a(14, size, n);
  const int64_t ldb = by_columns ? (a.rows + 14) * size : n, ldc = by_columns ? a.rows * size : n;
  if (std::is_same_v<T, double> && size != 3)
    set_goal(state, by_columns ? (size == 4 ? 0.50 : 0.25) : size == 4 ? 0.70 : 0.60);
  compute<T>(state, a.operations(n), [&] {
    multiply(0, a.rows, a.rows, n, size, 1, a.begin.data(), a.column.data(), a.values.data(), T{1},
             by_columns, a.b.data(), ldb, T{1}, a.c.data(), ldc, 0);
  });
}

// Elements have one kernel for each layout, while the block kernel serves both and is told which
// by an argument. The number given to Arg is the count of dense columns for elements, but the
// block size for blocks.
#define PRODUCTS(p, T)                                                  \
  void sparse_mm_##p(benchmark::State& state) {                         \
    rows<T>(state, qel_sparse_##p##_csr_ng_n_mm_c_ker_i8_avx2, false);  \
  }                                                                     \
  void sparse_mm_##p##_by_columns(benchmark::State& state) {            \
    rows<T>(state, qel_sparse_##p##_csr_ng_n_mm_f_ker_i8_avx2, true);   \
  }                                                                     \
  void sparse_block_mm_##p(benchmark::State& state) {                   \
    blocks<T>(state, qel_sparse_##p##_bsr_ng_n_mm_rows_i8_avx2, false); \
  }                                                                     \
  void sparse_block_mm_##p##_by_columns(benchmark::State& state) {      \
    blocks<T>(state, qel_sparse_##p##_bsr_ng_n_mm_rows_i8_avx2, true);  \
  }                                                                     \
  BENCHMARK(sparse_mm_##p)->Arg(4)->Arg(64);                            \
  BENCHMARK(sparse_mm_##p##_by_columns)->Arg(4);                        \
  BENCHMARK(sparse_block_mm_##p)->Arg(2)->Arg(3)->Arg(4);               \
  BENCHMARK(sparse_block_mm_##p##_by_columns)->Arg(2)->Arg(3)->Arg(4);
FOR_TYPES(PRODUCTS)

}  // namespace
}  // namespace qel::bench
