// Solves with sparse triangles, a row or a row of blocks in each call, and by the drivers.

#include <algorithm>
#include <cmath>
#include <vector>

#include "bench/grid.hpp"
#include "bench/support.hpp"
#include "core_api/sparse.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "kernel_api/sparse_solves.hpp"
#include "sparse/shared/handle.hpp"

#define KERNELS(p, T)                                                   \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_csr_ntl_sv_ker_i8_avx2, \
                      QEL_SPARSE_SV_ROW(T, int64_t))                    \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_csr_ntu_sv_ker_i8_avx2, \
                      QEL_SPARSE_SV_ROW(T, int64_t))                    \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_bsr_ntl_sv_ker_i8_avx2, \
                      QEL_SPARSE_BSR_SV_ROW(T, int64_t))                \
  QEL_KERNEL_FUNCTION(int32_t, qel_sparse_##p##_bsr_ntu_sv_ker_i8_avx2, \
                      QEL_SPARSE_BSR_SV_ROW(T, int64_t))
QEL_FOR_SDCZ(KERNELS)

namespace qel::bench {
namespace {

using namespace sparse;

// One triangle, with its diagonal, of a matrix of blocks.
template <class T>
struct Triangle {
  // Members are initialized in the order they are declared, so rows must stay ahead of at, whose
  // length is taken from it.
  int64_t rows, size;
  bool upper;
  // at[r] is the place in column of the diagonal entry of row r, and order lists the rows in a
  // sequence that a solve can follow.
  std::vector<int64_t> begin{0}, column, order, at;
  std::vector<T> values, b, x, reciprocals;

  // The number of rows follows from the bytes of values and indices: in double precision an entry
  // takes 16 bytes with size 1 and 80 with size 3, times the entries of a full row.
  Triangle(int64_t bytes, int64_t points, int64_t size, bool upper)
      : rows(bytes / ((sizeof(T) * size * size + 8) * triangle_width(points))),
        size(size),
        upper(upper),
        at(rows) {
    const auto steps = triangle_steps(points, rows, upper);
    for (int64_t r = 0; r < rows; ++r) {
      // The last row of an upper triangle depends on no other, so 4 rows are taken as 3, 2, 1, 0.
      order.push_back(upper ? rows - 1 - r : r);
      for (const int64_t step : steps) {
        const int64_t c = r + step;
        // column.size() is the place of this entry only until it is pushed, so the next line must
        // not come first.
        if (c == r) at[r] = column.size();
        if (c >= 0 && c < rows) column.push_back(c);
      }
      begin.push_back(column.size());
    }
    // 1 / 64 is exact in binary and small beside a diagonal of 1, so with single rows the results
    // stay near 1 even along a chain of many rows.
    values.assign(column.size() * size * size, T{1. / 64});
    for (const int64_t p : at) values[p * size * size] = T{1};
    b.assign(rows * size, T{1}), x = reciprocals = b;
  }
  int64_t bytes() const {
    // Each row adds its indices in begin, order and at and its parts of b and x: 3 * 8 + 2 * 8 =
    // 40 bytes with size 1 in double precision.
    return 8 * column.size() + sizeof(T) * values.size() + rows * (3 * 8 + 2 * size * sizeof(T));
  }
  // upper adds 0 or 1 to the pointer, so entry r is begin[r] for a lower triangle and begin[r + 1]
  // for an upper one. That is the end of the row away from the diagonal; at gives the other.
  const int64_t* ends() const { return begin.data() + upper; }

  // k is a place in order, not a row. The calls must keep to rising k, since a row needs the
  // elements of x that earlier calls wrote.
  void solve(int32_t (*kernel)(QEL_SPARSE_SV_ROW(T, int64_t))) {
    for (int64_t k = 0; k < rows; ++k)
      kernel(0, k, T{1}, values.data(), column.data(), ends(), order.data(), at.data(), b.data(),
             x.data(), 0);
  }
  void solve(int32_t (*kernel)(QEL_SPARSE_BSR_SV_ROW(T, int64_t)), const DiagBlockFactors& factors,
             bool by_columns) {
    for (int64_t k = 0; k < rows; ++k)
      kernel(0, k, size, by_columns, T{1}, values.data(), column.data(), ends(), order.data(),
             at.data(), b.data(), x.data(), 0, &factors, SparseMatrixKind::triangular, 0);
  }
};

template <class T>
void rows(benchmark::State& state, bool upper, int32_t (*kernel)(QEL_SPARSE_SV_ROW(T, int64_t))) {
  const int64_t points = state.range(0);
  Triangle<T> a(in_memory, points, 1, upper);
  read(state, a.bytes(), [&] { a.solve(kernel); });
  // Rows of 5 points get no goal here; in_chain sets one for them.
  if (std::same_as<T, double> && points > 5) set_goal(state, points == 27 ? 0.45 : 0.75);
}

// A chain of as many steps: what each row waits for.
template <class T>
Probe chain(int64_t steps) {
  // volatile makes each step load what the last one stored, so the steps can neither overlap nor
  // be dropped.
  volatile T x = T{1};
  T factor = 1. / 64, diagonal = 1;
  // Hides from the compiler that the diagonal is 1, or it could leave out the division.
  benchmark::DoNotOptimize(factor), benchmark::DoNotOptimize(diagonal);
  const double begin = now();
  // x goes 1, 1.015625, 1.015869 and settles at 64 / 63, so it neither grows nor fades however
  // many steps are run.
  for (int64_t i = 0; i < steps; ++i) x = fma(factor, x, diagonal) / diagonal;
  return {now() - begin, double(steps)};
}
template <class T>
void in_chain(benchmark::State& state, bool upper,
              int32_t (*kernel)(QEL_SPARSE_SV_ROW(T, int64_t))) {
  Triangle<T> a(16 * in_cache, 5, 1, upper);
  measure(
      state, a.rows, "Grows/s", [&] { return chain<T>(a.rows); }, [&] { a.solve(kernel); });
  // Lets a row take one and a half times as long as a step of the chain.
  set_goal(state, 1 / 1.5);
}

template <class T>
void blocks(benchmark::State& state, bool upper, bool by_columns,
            int32_t (*kernel)(QEL_SPARSE_BSR_SV_ROW(T, int64_t))) {
  Triangle<T> a(in_memory, 27, state.range(0), upper);
  DiagBlockFactors factors;
  factors.reciprocals = Array<void>(a.reciprocals.data());
  read(state, a.bytes(), [&] { a.solve(kernel, factors, by_columns); });
}

// letter picks the kernel, while upper sets the shape of the matrix and the order of its rows, so
// l must go with false and u with true.
#define ROWS(p, T, side, letter, upper)                                          \
  void sparse_rows_##p##_##side(benchmark::State& state) {                       \
    rows<T>(state, upper, qel_sparse_##p##_csr_nt##letter##_sv_ker_i8_avx2);     \
  }                                                                              \
  BENCHMARK(sparse_rows_##p##_##side)->Arg(5)->Arg(27)->Arg(64);                 \
  void sparse_chain_##p##_##side(benchmark::State& state) {                      \
    in_chain<T>(state, upper, qel_sparse_##p##_csr_nt##letter##_sv_ker_i8_avx2); \
  }                                                                              \
  BENCHMARK(sparse_chain_##p##_##side);
ROWS(d, double, lower, l, false)
ROWS(d, double, upper, u, true)
ROWS(s, float, lower, l, false)
ROWS(s, float, upper, u, true)

#define BLOCKS(layout, by_columns, side, letter, upper)                                     \
  void sparse_blocks_##layout##_##side(benchmark::State& state) {                           \
    blocks<double>(state, upper, by_columns, qel_sparse_d_bsr_nt##letter##_sv_ker_i8_avx2); \
  }                                                                                         \
  BENCHMARK(sparse_blocks_##layout##_##side)->Arg(3)->Arg(4)->Arg(9);
BLOCKS(rows, false, lower, l, false)
BLOCKS(rows, false, upper, u, true)
BLOCKS(columns, true, lower, l, false)
BLOCKS(columns, true, upper, u, true)

// ---- drivers ----

constexpr SparseMatrixDescriptor lower{SparseMatrixKind::triangular, SparseFill::lower,
                                       SparseDiag::non_unit};

// The handle is made from pointers into a, so a must be declared before it and outlive it. Blocks
// of size 1 are passed as plain rows.
struct Handle {
  SparseMatrixHandle<int64_t>* at;
  explicit Handle(const Triangle<double>& a) {
    const int64_t *const begin = a.begin.data(), *const column = a.column.data();
    if (a.size == 1)
      qel_sparse_d_create_csr_i8_avx2(&at, 0, a.rows, a.rows, begin, begin + 1, column,
                                      a.values.data());
    else
      qel_sparse_d_create_bsr_i8_avx2(&at, 0, MatrixLayout::row_major, a.rows, a.rows, a.size,
                                      begin, begin + 1, column, a.values.data());
  }
  ~Handle() { qel_sparse_destroy_i8_avx2(at); }
};

// Without a plan and with one, for the matrix and its transpose.
void sparse_trsv(benchmark::State& state) {
  Triangle<double> a(in_memory, 27, 1, false);
  const Handle handle(a);
  const auto operation = state.range(1) ? SparseOp::transpose : SparseOp::none;
  // Hint and solve must name the same operation and descriptor, and the hint goes before the call
  // that optimizes.
  if (state.range(0)) {
    qel_sparse_set_sv_hint_i8_avx2(handle.at, operation, &lower, 100);
    qel_sparse_optimize_i8_avx2(handle.at);
  }
  read(state, a.bytes(),
       [&] { qel_sparse_d_trsv_i8(operation, &lower, handle.at, 1, a.b.data(), a.x.data()); });
}
BENCHMARK(sparse_trsv)->ArgsProduct({{0, 1}, {0, 1}});
// In the caches each row waits for the one before.
void sparse_trsv_chain(benchmark::State& state) {
  // The same triangle as in sparse_chain_d_lower, so the driver can be set beside the bare row
  // kernel.
  Triangle<double> a(16 * in_cache, 5, 1, false);
  const Handle handle(a);
  measure(
      state, a.rows, "Grows/s", [&] { return chain<double>(a.rows); },
      [&] { qel_sparse_d_trsv_i8(SparseOp::none, &lower, handle.at, 1, a.b.data(), a.x.data()); });
  set_goal(state, 1 / 1.5);
}
BENCHMARK(sparse_trsv_chain);

// Many right-hand sides by rows or by columns, with blocks of any size.
void sparse_trsm(benchmark::State& state, MatrixLayout layout) {
  const int64_t size = state.range(0), columns = state.range(1);
  Triangle<double> a(16 * in_cache, 27, size, false);
  const Handle handle(a);
  // ld is the distance between rows or between columns: 1000 rows of blocks of 3 with 8 right-hand
  // sides give 8 by rows and 3000 by columns.
  const int64_t n = a.rows * size, ld = layout == MatrixLayout::row_major ? columns : n;
  const auto b = elements<double>(n * columns), x = elements<double>(n * columns);
  compute<double>(state, flops<double> * a.values.size() * columns, [&] {
    qel_sparse_d_trsm_i8(SparseOp::none, &lower, handle.at, 1, layout, b.get(), columns, ld,
                         x.get(), ld);
  });
}
// layout serves both as the name of the run and as the enumerator, so it must be spelled as in
// MatrixLayout.
#define TRSM(layout)                                           \
  BENCHMARK_CAPTURE(sparse_trsm, layout, MatrixLayout::layout) \
      ->ArgsProduct({{1, 3}, {8, 64}})                         \
      ->ArgNames({"block", "columns"});
TRSM(row_major)
TRSM(column_major)

}  // namespace
}  // namespace qel::bench
