/*
 * Measures vector kernels by the bytes they move, and a sparse dot product by its arithmetic. The
 * dense benchmarks take their operands from Vectors, which fixes where x and y lie in memory, and
 * pass the kernel call to a helper that matches its traffic: read, update, copy or, for daxpy,
 * measure with an explicit reference.
 */
#include "kernel_api/level1.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

constexpr int64_t one = 1;

// Two vectors of n doubles; x begins at a page, y `off` elements behind a boundary of 64 bytes.
struct Vectors {
  // The extra 512 doubles are one page, for moving x to a page boundary; the other 32 cover the
  // gap before y and its offset, which may be at most 18.
  explicit Vectors(int64_t n, int64_t off = 0) : n(n), all(2 * n + 512 + 32, 1.0) {
    x = all.data() + -reinterpret_cast<uintptr_t>(all.data()) % 4096 / sizeof(double);
    // Leaves 8 to 15 doubles between the end of x and an unshifted y. For n = 1024, y starts 1032
    // doubles after x, 64 bytes past a page boundary.
    y = x + (n + 15) / 8 * 8 + off;
  }
  int64_t n;
  std::vector<double> all;
  double *x, *y;
};

// The arguments are the elements of each vector and how far y is off a boundary.
void daxpy(benchmark::State& state) {
  const Vectors v(state.range(0), state.range(1));
  const double alpha = 0.5;
  measure(
      state, 24.0 * v.n, "GB/s", [&] { return plain_update(16.0 * v.n); },
      [&] { qel_blas_avx2_xdaxpy(&v.n, &alpha, v.x, &one, v.y, &one); });
}
BENCHMARK(daxpy)->Args({4, 0})->Args({16, 0})->Args({64, 0})->Args({1024, 0})->Args({1024, 1});
// Two vectors of 8-byte elements share in_memory bytes, hence 16; benchmarks of one vector divide
// by 8.
BENCHMARK(daxpy)->Args({in_memory / 16, 0})->Args({in_memory / 16, 1});

void dscal(benchmark::State& state) {
  const Vectors v(state.range(0));
  // A factor of -1 only flips signs, so values neither overflow nor fade to zero over many runs.
  const double alpha = -1;
  update(state, 8.0 * v.n, [&] { qel_blas_avx2_xdscal(&v.n, &alpha, v.x, &one); });
}
BENCHMARK(dscal)->Arg(10)->Arg(1024);

void dcopy(benchmark::State& state) {
  const Vectors v(state.range(0));
  copy(state, 16.0 * v.n, [&] { qel_blas_avx2_xdcopy(&v.n, v.x, &one, v.y, &one); });
}
BENCHMARK(dcopy)->Arg(10)->Arg(1024);

void dswap(benchmark::State& state) {
  const Vectors v(state.range(0));
  update(state, 16.0 * v.n, [&] { qel_blas_avx2_xdswap(&v.n, v.x, &one, v.y, &one); });
}
BENCHMARK(dswap)->Arg(in_memory / 16);

void ddot(benchmark::State& state) {
  const Vectors v(state.range(0));
  read(state, 16.0 * v.n,
       [&] { benchmark::DoNotOptimize(qel_blas_avx2_xddot(&v.n, v.x, &one, v.y, &one)); });
}
BENCHMARK(ddot)->Arg(4)->Arg(16)->Arg(64)->Arg(1024)->Arg(in_memory / 16);

// Reductions of one vector.
template <auto reduce>
void one_vector(benchmark::State& state) {
  const Vectors v(state.range(0));
  read(state, 8.0 * v.n, [&] { benchmark::DoNotOptimize(reduce(&v.n, v.x, &one)); });
}
void dasum(benchmark::State& state) { one_vector<qel_blas_avx2_xdasum>(state); }
void dnrm2(benchmark::State& state) { one_vector<qel_blas_avx2_xdnrm2>(state); }
void idamax(benchmark::State& state) { one_vector<qel_blas_avx2_xidamax>(state); }
BENCHMARK(dasum)->Arg(in_memory / 8);
BENCHMARK(dnrm2)->Arg(in_memory / 8);
BENCHMARK(idamax)->Arg(10)->Arg(16)->Arg(100)->Arg(1024)->Arg(in_memory / 8);

// Compressed vectors: every second element of the full one.
void zdotui(benchmark::State& state) {
  const int64_t n = state.range(0);
  const std::vector<ComplexDouble> x(n, {1, 1}), y(2 * n, {1, 1});
  std::vector<int64_t> at(n);
  // Gives 1, 3, 5 and so on up to 2n - 1, which stays within the 2n elements of y.
  for (int64_t i = 0; i < n; ++i) at[i] = 2 * i + 1;
  ComplexDouble result;
  compute<ComplexDouble>(state, flops<ComplexDouble> * n,
                         [&] { qel_blas_avx2_zdotui(&result, &n, x.data(), at.data(), y.data()); });
}
BENCHMARK(zdotui)->Arg(1024);

}  // namespace
}  // namespace qel::bench
