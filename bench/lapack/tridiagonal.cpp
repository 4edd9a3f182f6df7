/*
 * Times tridiagonal solvers on the identity matrix and compares them with a plain pass that
 * rewrites as much memory as the right-hand sides take. All benchmarks share one driver, which
 * owns the diagonals and right-hand sides, while their lambdas only put the arguments in each
 * kernel's order. One array of zeros stands for every off-diagonal.
 */
#include "kernel_api/tridiagonal.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Right-hand sides are read and written twice, beside what is as long as one of them. The identity
// keeps them as they are.
template <class Solve>
void solves(benchmark::State& state, Solve solve) {
  const int64_t n = state.range(0), columns = state.range(1);
  std::vector<double> zero(n, 0), one(n, 1), b(n * columns, 1);
  // Bytes of all right-hand sides: 1600 for n = 100 with 2 columns, so a call counts as 6400 bytes
  // moved.
  const double set = 8.0 * n * columns;
  measure(
      state, 4 * set, "GB/s", [=] { return plain_update(set); },
      [&] { solve(n, columns, zero.data(), one.data(), b.data()); });
}

void ddttrsb(benchmark::State& state) {
  solves(state, [](int64_t n, int64_t columns, const double* off, const double* d, double* b) {
    int64_t info;
    qel_lapack_ps_avx2_xddttrsb("N", &n, &columns, off, d, off, b, &n, &info);
  });
}
void dptts2(benchmark::State& state) {
  solves(state, [](int64_t n, int64_t columns, const double* off, const double* d, double* b) {
    qel_lapack_ps_avx2_dptts2(&n, &columns, d, off, b, &n);
  });
}
void dgtts2(benchmark::State& state) {
  std::vector<int64_t> ipiv(state.range(0));
  // Each row is its own pivot, counted from one, so that no rows are exchanged.
  for (size_t i = 0; i < ipiv.size(); ++i) ipiv[i] = i + 1;
  solves(state, [&](int64_t n, int64_t columns, const double* off, const double* d, double* b) {
    // Zero selects the system that is not transposed.
    const int64_t plain = 0;
    qel_lapack_ps_avx2_dgtts2(&plain, &n, &columns, off, d, off, off, ipiv.data(), b, &n);
  });
}
void dgtsv_small(benchmark::State& state) {
  // This kernel also factors, so it takes writable diagonals. Eliminating in the identity leaves
  // the ones and zeros as they were, and the next call finds the same matrix.
  solves(state, [](int64_t n, int64_t columns, double* off, double* d, double* b) {
    int64_t info;
    qel_lapack_ps_avx2_dgtsv_small(&n, &columns, off, d, off, b, &n, &info);
  });
}
// Begins without an arrow because the lines below write it. The last pair makes right-hand sides
// of 64 MB, the first only 16 bytes.
#define ORDERS \
  Args({2, 1})->Args({2, 2})->Args({100, 1})->Args({100, 2})->Args({100, 64})->Args({1000000, 8})
BENCHMARK(ddttrsb)->ORDERS;
BENCHMARK(dptts2)->ORDERS;
BENCHMARK(dgtts2)->ORDERS;
BENCHMARK(dgtsv_small)->ORDERS;

}  // namespace
}  // namespace qel::bench
