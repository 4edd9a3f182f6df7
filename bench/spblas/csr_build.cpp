// Sparse matrices made from others: products and sums of grids, conversions of bands.

#include "bench/grid.hpp"
#include "bench/support.hpp"
#include "kernel_api/spblas_matrices.hpp"

// Each kernel declared through this macro takes double values and int64_t indices, so the arrays
// and scalars handed over below need exactly these types.
#define KERNEL(name, arguments) \
  QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_##name, arguments(double, int64_t))
KERNEL(dmcsr_notr, QEL_MCSR_NOTR)
KERNEL(dmultcsr_trom, QEL_MULTCSR_TROM)
KERNEL(dmcsradd_notr, QEL_MCSRADD_NOTR)
KERNEL(qel_dcsrcsc, QEL_CSRCSC)
KERNEL(qel_dcsrcoo, QEL_CSRCOO)
KERNEL(qel_dcsrsky, QEL_CSRSKY)
KERNEL(dsortrow, QEL_SORTROW)
KERNEL(dsplit_par, QEL_SPLIT_PAR)
KERNEL(dmatcopy, QEL_MATCOPY)

namespace qel::bench {
namespace {

// Kernels take their scalars by address, so even a flag of 0 or 1 needs an object to point at.
const int64_t zero = 0, one = 1;

// A grid times itself. Each term counts an element and an index of the second factor.
template <bool transposed>
void grid_product(benchmark::State& state) {
  const int64_t points = state.range(0), sort = state.range(1), side = points == 27 ? 40 : 80;
  const Banded a = grid(side, points, 1);
  // Room for the product is reserved up front, from what two steps on the grid can reach. With 27
  // points that is a cube of 5 * 5 * 5 = 125. With 7 it is the point itself, 6 at one step, 6 at
  // two steps straight on and 12 round a corner, 25 in all.
  const int64_t n = a.rows(), nzmax = n * (points == 27 ? 125 : 25);
  std::vector<double> c(nzmax);
  std::vector<int64_t> jc(nzmax), ic(n + 1);
  int64_t info, blocks = 1;
  // An element of the first factor meets one row of the second, taken as `points` entries long,
  // hence elements times points times the size of an entry.
  read(state, a.column.size() * points * entry, [&] {
    if (transposed)
      qel_spblas_avx2_dmultcsr_trom(&zero, &n, &n, &n, &zero, &sort, &n, a.value.data(),
                                    a.column.data(), a.start.data(), a.value.data(),
                                    a.column.data(), a.start.data(), c.data(), jc.data(), ic.data(),
                                    &nzmax, &blocks, &info);
    else
      qel_spblas_avx2_dmcsr_notr(&one, &n, &n, &zero, nullptr, a.value.data(), a.column.data(),
                                 a.start.data(), a.value.data(), a.column.data(), a.start.data(),
                                 c.data(), jc.data(), ic.data(), &nzmax, &zero, nullptr, &info);
  });
  // Of the transposed runs only those with a sort of 4 get a goal: .4 / 1.5 = .27 for 27 points
  // and .25 / 1.5 = .17 for 7.
  if (!transposed || sort > 3)  // sorted rows have no goal
    set_goal(state, (points == 27 ? .4 : .25) / (transposed ? 1.5 : 1));
}
void csr_product(benchmark::State& state) { grid_product<false>(state); }
void csr_product_transposed(benchmark::State& state) { grid_product<true>(state); }
// grid_product reads a second argument in both forms, so one must be given here although the
// kernel without transposition is not passed it.
BENCHMARK(csr_product)->Args({27, 0})->Args({7, 0});
BENCHMARK(csr_product_transposed)->Args({27, 4})->Args({7, 4})->Args({27, 0})->Args({7, 0});

// The number of entries in each row of the product, which callers ask for first.
void csr_product_sizes(benchmark::State& state) {
  const int64_t points = state.range(0);
  const Banded a = grid(points == 27 ? 40 : 80, points, 1);
  const int64_t n = a.rows();
  std::vector<int64_t> sizes(n + 1);
  int64_t info;
  // Counted like the whole product, so the rates of the two benchmarks compare directly as their
  // times do.
  read(state, a.column.size() * points * entry, [&] {
    // The fourth argument is one where grid_product passes zero, and the arrays for values and
    // columns are null: only `sizes` is there to take the result.
    qel_spblas_avx2_dmcsr_notr(&one, &n, &n, &one, nullptr, a.value.data(), a.column.data(),
                               a.start.data(), a.value.data(), a.column.data(), a.start.data(),
                               nullptr, nullptr, sizes.data(), nullptr, nullptr, nullptr, &info);
  });
}
BENCHMARK(csr_product_sizes)->Arg(27)->Arg(7);

void csr_sum(benchmark::State& state) {
  Banded a = band(100, 8, 0, 1, 1), b = band(100, 8, 4, 1, 1);
  // Two bands of 8 that lie 4 apart share 4 columns, so a row of the sum has at most 8 + 8 - 4 =
  // 12 entries.
  const int64_t n = a.rows(), nzmax = 12 * n;
  std::vector<double> c(nzmax);
  std::vector<int64_t> jc(nzmax), ic(n + 1);
  const double beta = 2;
  int64_t info;
  copy(state, (a.column.size() + b.column.size() + nzmax) * entry, [&] {
    qel_spblas_avx2_dmcsradd_notr(&one, &n, &zero, &zero, a.value.data(), a.column.data(),
                                  a.start.data(), &beta, b.value.data(), b.column.data(),
                                  b.start.data(), c.data(), jc.data(), ic.data(), &nzmax, &info);
  });
  set_goal(state, .7);
}
BENCHMARK(csr_sum);

// A band of 16 into another storage: what is read and written once.
void csr_to_csc(benchmark::State& state) {
  // A transpose has as many entries as its source and the matrix is square, so a copy of `a` has
  // the right room in all three arrays.
  Banded a = band(100, 16, 0, 1, 1), b = a;
  const int64_t n = a.rows(), job[] = {0, 1, 1, 0, 0, 1};
  int64_t info;
  copy(state, 2 * a.column.size() * entry, [&] {
    qel_spblas_avx2_qel_dcsrcsc(job, &n, a.value.data(), a.column.data(), a.start.data(),
                                b.value.data(), b.column.data(), b.start.data(), &info);
  });
  set_goal(state, .3);
}
BENCHMARK(csr_to_csc);

void coordinates(benchmark::State& state, int64_t direction) {
  Banded a = band(100, 16, 0, 1, 1), b = a;
  std::vector<int64_t> row(a.column.size());
  int64_t nnz = row.size(), info;
  // The first element of a job is the direction: 0 writes coordinates from rows, 1 goes back.
  // `there` keeps it at 0 whatever is being timed.
  const int64_t n = a.rows(), there[] = {0, 1, 1, 0, nnz, 3}, job[] = {direction, 1, 1, 0, nnz, 3};
  const auto call = [&](const int64_t* job) {
    qel_spblas_avx2_qel_dcsrcoo(job, &n, a.value.data(), a.column.data(), a.start.data(), &nnz,
                                b.value.data(), row.data(), b.column.data(), &info);
  };
  // One untimed conversion fills `row` and `b`. Without it the way back would start from row
  // numbers that are all zero.
  call(there);
  // Value and column are read and written, but the row number exists on the coordinate side only
  // and so counts once.
  copy(state, nnz * (2 * entry + sizeof(int64_t)), [&] { call(job); });
  set_goal(state, direction ? .3 : .6);
}
void csr_to_coo(benchmark::State& state) { coordinates(state, 0); }
void coo_to_csr(benchmark::State& state) { coordinates(state, 1); }
BENCHMARK(csr_to_coo);
BENCHMARK(coo_to_csr);

// Lines of 16 elements that end at the diagonal, as rows (0) or as columns (1).
void skyline_to_csr(benchmark::State& state) {
  Banded a = band(100, 16, 0, 1, 1), b = a;
  const int64_t n = a.rows(), job[] = {1, 1, 1, state.range(0), 0, 0};
  int64_t info;
  copy(state, 2 * a.column.size() * entry, [&] {
    qel_spblas_avx2_qel_dcsrsky(job, &n, b.value.data(), b.column.data(), b.start.data(),
                                a.value.data(), a.start.data(), &info);
  });
}
BENCHMARK(skyline_to_csr)->Arg(0)->Arg(1);

// One row of two ascending runs.
void sort_two_runs(benchmark::State& state) {
  const int64_t n = 100000, start[] = {0, n};
  std::vector<int64_t> column(n);
  std::vector<double> value(n);
  copy(state, 2 * n * entry, [&] {
    // Even numbers, then odd ones: 0, 2, ... 99998, and from i = 50000 on 100000 - 99999 = 1, 3,
    // ... 99999. The kernel sorts in place, so the runs are laid out again before each call, or
    // the next one would find a sorted row. This loop is part of the measured time.
    for (int64_t i = 0; i < n; ++i) column[i] = 2 * i - (i < n / 2 ? 0 : n - 1);
    qel_spblas_avx2_dsortrow(&one, &one, start, column.data(), value.data());
  });
}
BENCHMARK(sort_two_runs);

void partial_vectors(benchmark::State& state) {
  // Seven vectors in `work` and `y` as the eighth fill in_memory together, at 4194304 doubles
  // each.
  const int64_t parts = 8, n = in_memory / sizeof(double) / parts;
  std::vector<double> work((parts - 1) * n, 1), y(n);
  read(state, in_memory,
       [&] { qel_spblas_avx2_dsplit_par(&one, &n, &parts, &n, work.data(), y.data()); });
  set_goal(state, .9);
}
BENCHMARK(partial_vectors);

void dense_copy(benchmark::State& state) {
  // Each matrix takes half of in_memory. The division rounds down to 4194 columns, so the set is
  // slightly smaller than the amount reported.
  const int64_t m = 4000, n = in_memory / 2 / sizeof(double) / m;
  std::vector<double> a(m * n, 1), b(m * n);
  const double beta = 0;
  copy(state, in_memory,
       [&] { qel_spblas_avx2_dmatcopy(&m, &n, b.data(), &m, a.data(), &m, &beta); });
  set_goal(state, .9);
}
BENCHMARK(dense_copy);

}  // namespace
}  // namespace qel::bench
