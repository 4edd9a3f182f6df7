#include "blas/level3/unpacked/unpacked.hpp"

#include <vector>

#include "bench/support.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/triangles/trmm_small.hpp"
#include "blas/level3/triangles/trsm_recursive.hpp"

namespace qel::bench {
namespace {

// Few columns by updates, and few rows by sums over a transposed A, long ones and short ones.
template <class T>
void gemm_narrow(benchmark::State& state) {
  const int64_t m = state.range(0), n = state.range(1), k = state.range(2);
  const bool transposed = m < n;
  std::vector<T> a(m * k, T{1}), b(k * n, T{1}), c(m * n);
  compute<T>(state, flops<T> * m * n * k, [&] {
    gemm_unpacked<T>({transposed ? Op::transpose : Op::none, Op::none, m, n, k, T{1}, a.data(),
                      transposed ? k : m, b.data(), k, T{}, c.data(), m});
  });
}
BENCHMARK(gemm_narrow<double>)->Args({200, 3, 200})->Args({4, 200, 200});
BENCHMARK(gemm_narrow<ComplexFloat>)
    ->Args({200, 3, 200})
    ->Args({4, 200, 200})
    ->Args({3, 200, 200})
    ->Args({5, 24, 5});
BENCHMARK(gemm_narrow<ComplexDouble>)
    ->Args({200, 3, 200})
    ->Args({4, 200, 200})
    ->Args({3, 200, 200})
    ->Args({5, 24, 5});

// The largest square that the entry points hand over.
template <class T, Side side>
void symm(benchmark::State& state) {
  const int64_t n = state.range(0);
  std::vector<T> a(n * n, T{1}), b(n * n, T{1}), c(n * n);
  compute<T>(state, flops<T> * n * n * n, [&] {
    symm_unpacked<T, false>(
        {side, Uplo::lower, n, n, T{1}, a.data(), n, b.data(), n, T{}, c.data(), n});
  });
}
BENCHMARK(symm<double, Side::left>)->Arg(5)->Arg(7);
BENCHMARK(symm<double, Side::right>)->Arg(5)->Arg(7);
BENCHMARK(symm<ComplexDouble, Side::left>)->Arg(8)->Arg(9);
BENCHMARK(symm<ComplexDouble, Side::right>)->Arg(8)->Arg(9);

// A triangle of some order with some lines: columns of B for one on the left, rows for one on the
// right. It is the identity, so that doing it again and again stays in range.
template <class T>
void triangular(benchmark::State& state, Side side, void (*work)(const TriangularCall<T>&)) {
  const int64_t order = state.range(0), lines = state.range(1);
  const int64_t m = side == Side::left ? order : lines, n = order + lines - m;
  std::vector<T> a(order * order), b(m * n, T{1});
  for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = T{1};
  compute<T>(state, flops<T> / 2 * order * order * lines, [&] {
    work({side,
          Op::none,
          Diag::non_unit,
          m,
          n,
          T{1},
          {a.data(), order, order, Uplo::lower},
          b.data(),
          m});
  });
}

template <class T, Side side>
void trmm(benchmark::State& state) {
  triangular<T>(state, side, trmm_small<T>);
}
BENCHMARK(trmm<double, Side::left>)->Args({4, 40})->Args({10, 40});
BENCHMARK(trmm<double, Side::right>)->Args({4, 40})->Args({10, 40});

template <class T, Side side>
void trsm(benchmark::State& state) {
  triangular<T>(state, side, trsm_recursive<T>);
}
#define TRSM_LEFT(T) BENCHMARK(trsm<T, Side::left>)->Args({12, 100})->Args({1000, 1000})
TRSM_LEFT(float)->Args({23, 24})->Args({24, 7})->Args({24, 100});
TRSM_LEFT(double)->Args({11, 24})->Args({12, 1})->Args({88, 100});
TRSM_LEFT(ComplexFloat)->Args({7, 24});
TRSM_LEFT(ComplexDouble)->Args({7, 24})->Args({24, 7});
BENCHMARK(trsm<float, Side::right>)->Args({15, 7})->Args({15, 8});
BENCHMARK(trsm<double, Side::right>)->Args({11, 3})->Args({11, 4});
BENCHMARK(trsm<ComplexFloat, Side::right>)->Args({13, 7})->Args({13, 8});

// Odd orders on whatever road suits them, each beside the next whole one.
template <class T, Side side>
void any_trmm(benchmark::State& state) {
  triangular<T>(state, side, qel::trmm<T>);
}
BENCHMARK(any_trmm<float, Side::left>)->Args({15, 5})->Args({16, 5});
BENCHMARK(any_trmm<double, Side::left>)->Args({51, 3})->Args({52, 3})->Args({52, 8});
BENCHMARK(any_trmm<double, Side::right>)->Args({33, 3})->Args({33, 4});

template <class T, Side side>
void any_trsm(benchmark::State& state) {
  triangular<T>(state, side, qel::trsm<T>);
}
BENCHMARK(any_trsm<float, Side::left>)->Args({47, 1})->Args({48, 1});
BENCHMARK(any_trsm<double, Side::left>)->Args({3, 128})->Args({15, 24})->Args({16, 24});

// A tall matrix with few columns times itself.
template <class T>
void tall_syrk(benchmark::State& state) {
  const int64_t n = state.range(0), k = 1000;
  std::vector<T> a(k * n, T{1}), c(n * n);
  compute<T>(state, flops<T> / 2 * n * n * k, [&] {
    qel::syrk<T, false>(Uplo::lower, {Op::transpose, Op::none, n, n, k, T{1}, a.data(), k, a.data(),
                                      k, T{}, c.data(), n});
  });
}
BENCHMARK(tall_syrk<float>)->Arg(7)->Arg(8);
BENCHMARK(tall_syrk<double>)->Arg(3)->Arg(4);
BENCHMARK(tall_syrk<ComplexDouble>)->Arg(3)->Arg(4);

}  // namespace
}  // namespace qel::bench
