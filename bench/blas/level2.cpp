/*
 * Measures matrix-vector kernels on full storage, choosing the yardstick by what limits them.
 * Products with large matrices are rated by the bytes of the matrix, those in the caches by their
 * arithmetic, and the triangular solve by a chain of dependent divisions that chain_of_divisions
 * times as its reference. The setup keeps operands finite over any number of runs, by zeros, a
 * unit diagonal or a fresh right-hand side.
 */
#include "kernel_api/level2.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// The matrix is read once; everything else stays in the caches.
#define GEMV(p, T, trans)                                                                   \
  void p##gemv_##trans(benchmark::State& state) {                                           \
    const int64_t n = state.range(0), one = 1;                                              \
    const T alpha{1}, beta{1};                                                              \
    std::vector<T> a(n*n), x(n), y(n);                                                      \
    read(state, double(n * n * sizeof(T)), [&] {                                            \
      qel_blas_avx2_x##p##gemv(#trans, &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, \
                               y.data(), &one);                                             \
    });                                                                                     \
  }                                                                                         \
  BENCHMARK(p##gemv_##trans)
// The macro ends in an open BENCHMARK expression, so the sizes are chained on here and each use
// can have its own. Order 16 reads 2 kB of doubles, order 4096 reads 128 MiB.
GEMV(d, double, N)->Arg(16)->Arg(4096);
GEMV(d, double, T)->Arg(16)->Arg(4096);
GEMV(z, ComplexDouble, N)->Arg(16)->Arg(32)->Arg(100)->Arg(4096);
GEMV(z, ComplexDouble, T)->Arg(16)->Arg(32)->Arg(100)->Arg(4096);

// One triangle is read once.
void dsymv(benchmark::State& state) {
  const int64_t n = state.range(0), one = 1;
  const double alpha = 1, beta = 1;
  std::vector<double> a(n * n), x(n), y(n);
  // The storage has all n * n elements, but only the triangle with its diagonal counts: 136
  // elements or 1088 bytes for n = 16.
  read(state, double(n * (n + 1) / 2 * sizeof(double)), [&] {
    qel_blas_avx2_xdsymv("L", &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
  });
}
BENCHMARK(dsymv)->Arg(16)->Arg(100)->Arg(1000)->Arg(6000);

// Arithmetic on a matrix in the caches; the vectors have an increment.
void zhemv(benchmark::State& state) {
  const int64_t n = state.range(0), inc = state.range(1);
  const ComplexDouble alpha{1}, beta{1};
  // With an increment of 2, order 8 reaches up to index 14 and the vectors have 16 elements.
  std::vector<ComplexDouble> a(n * n), x(n * inc), y(n * inc);
  // The full n * n multiply-adds count although one triangle is read, since each element off the
  // diagonal is used twice.
  compute<ComplexDouble>(state, flops<ComplexDouble> * n * n, [&] {
    qel_blas_avx2_zhemv("L", &n, &alpha, a.data(), &n, x.data(), &inc, &beta, y.data(), &inc);
  });
}
BENCHMARK(zhemv)->ArgsProduct({{8, 100}, {1, 2}});

// One triangle in the first cache; a product in place keeps its size.
#define TRMV(p, T, uplo, trans)                                                       \
  void p##trmv_##uplo##trans(benchmark::State& state) {                               \
    const int64_t n = state.range(0), one = 1;                                        \
    std::vector<T> a(n*n), x(n, T{1});                                                \
    compute<T>(state, flops<T> * n * n / 2, [&] {                                     \
      qel_blas_avx2_x##p##trmv(#uplo, #trans, "U", &n, a.data(), &n, x.data(), &one); \
    });                                                                               \
  }                                                                                   \
  BENCHMARK(p##trmv_##uplo##trans)->Arg(8)->Arg(64);
// Both apply a lower triangular matrix, stored as such or as the transpose of an upper one. "U"
// supplies the ones on the diagonal of a matrix of zeros, so the product returns x unchanged.
#define TRMVS(p, T) TRMV(p, T, l, n) TRMV(p, T, u, t)
QEL_FOR_SDCZ(TRMVS)

// The least that a solution takes: each element follows from the one before.
Probe chain_of_divisions() {
  constexpr int length = 1000;
  double x = 1, factor = 0.5, divisor = 2;
  // Hides the values from the compiler, which could otherwise compute the chain in advance or turn
  // the division by 2 into a multiplication.
  benchmark::DoNotOptimize(factor);
  benchmark::DoNotOptimize(divisor);
  const double begin = now();
  // Each x needs the one before, so the steps cannot overlap and the loop shows latency. The
  // values go 1, 0.25, 0.4375 and settle at 0.4, far from overflow.
  for (int i = 0; i < length; ++i) x = __builtin_fma(-x, factor, 1) / divisor;
  benchmark::DoNotOptimize(x);
  return {now() - begin, length};
}
void dtrsv(benchmark::State& state) {
  const int64_t n = state.range(0), one = 1;
  std::vector<double> a(n * n, 0.3), right_side(n, 0.7), x(n);
  // The amount of work is n solved elements, the same unit as the steps in the probe, so the two
  // rates compare directly.
  measure(state, n, "G/s", chain_of_divisions, [&] {
    // The solve overwrites x. Without a fresh copy the first element would be divided by 0.3 again
    // in every run, growing about 3.3 times each, until it overflowed.
    std::copy(right_side.begin(), right_side.end(), x.begin());
    qel_blas_avx2_xdtrsv("L", "N", "N", &n, a.data(), &n, x.data(), &one);
  });
}
BENCHMARK(dtrsv)->Arg(8)->Arg(32);

}  // namespace
}  // namespace qel::bench
