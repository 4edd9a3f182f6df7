/*
 * Times matrix-vector products in extended precision for full, band and symmetric matrices,
 * against a plain scalar loop. Each benchmark fills its matrix and x with ones and hands measure
 * the number of matrix elements, scalar_sums as the yardstick, and the call to time. The kernels
 * take sizes, steps and modes by address, hence the named constants.
 */
#include "kernel_api/xblas.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// The sum of one row in twice double precision, one term after the other: what the kernels are
// measured by.
Probe scalar_sums() {
  constexpr int terms = 4000;
  // Built on the first call and before the clock starts, so the time covers the sums alone.
  static const std::vector<double> a(terms, 0.3), x(terms, 0.7);
  double h = 0, l = 0;
  const double begin = now();
  for (int j = 0; j < terms; ++j) {
    // The fused operation rounds once, so e is just what rounding took from p: p + e is the exact
    // product.
    const double p = a[j] * x[j], e = __builtin_fma(a[j], x[j], -p);
    // s + r equals h + p exactly, whichever of the two is larger. The next line does the same for
    // the low parts.
    const double s = h + p, v = s - h, r = (p - v) + (h - (s - v));
    const double t = l + e, w = t - l, q = (e - w) + (l - (t - w));
    // The errors are folded back in two steps, so that h again holds the rounded sum and l the
    // small remainder that the next term needs.
    const double u = r + t, s1 = s + u, u1 = u - (s1 - s), u2 = q + u1;
    h = s1 + u2;
    l = u2 - (h - s1);
    // Keeps the compiler from dropping a loop whose result nobody reads.
    benchmark::DoNotOptimize(h);
  }
  return {now() - begin, terms};
}

// Elements of the matrix per second beside the scalar sum. The arguments are the precision and, for
// a band, the diagonals on either side.
#define GEMV(p, T)                                                                                 \
  void p##gemv_x(benchmark::State& state) {                                                        \
    const int32_t prec = state.range(0), trans = 111;                                              \
    const int64_t n = 1000, one = 1;                                                               \
    const T alpha{2}, beta{1};                                                                     \
    std::vector<T> a(n*n, T{1}), x(n, T{1}), y(n);                                                 \
    measure(state, n* n, "G/s", scalar_sums, [&] {                                                 \
      qel_xblas_avx2_blas_##p##gemv_x(&trans, &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, \
                                      y.data(), &one, &prec);                                      \
    });                                                                                            \
  }                                                                                                \
  BENCHMARK(p##gemv_x)->Arg(211)->Arg(214);
QEL_FOR_SDCZ(GEMV)

void dgbmv_x(benchmark::State& state) {
  const int32_t prec = 214, trans = 111;
  const int64_t m = 20000, one = 1, k = state.range(0), n = state.range(1);
  // A matrix of n columns has at most n - 1 diagonals above the main one. With k = 19999 and n =
  // 20, above is 19 and lda is 20019.
  const int64_t above = std::min(k, n - 1), lda = k + above + 1;
  const double alpha = 2, beta = 1;
  std::vector<double> a(n * lda, 1), x(n, 1), y(m);
  // A column holds no more than m elements, however wide the band: k = 2 counts 5 for each column,
  // k = 19999 counts 20000 and not 20019.
  measure(state, n * std::min(m, lda), "G/s", scalar_sums, [&] {
    qel_xblas_avx2_blas_dgbmv_x(&trans, &m, &n, &k, &above, &alpha, a.data(), &lda, x.data(), &one,
                                &beta, y.data(), &one, &prec);
  });
}
BENCHMARK(dgbmv_x)->Args({2, 20000})->Args({50, 20000})->Args({19999, 20});

void dsymv_x(benchmark::State& state) {
  const int32_t prec = 214, uplo = 121;
  const int64_t n = 1000, one = 1;
  const double alpha = 2, beta = 1;
  std::vector<double> a(n * n, 1), x(n, 1), y(n);
  // Counts the full square, since each element off the diagonal takes part twice, once for its row
  // and once for its column.
  measure(state, n * n, "G/s", scalar_sums, [&] {
    qel_xblas_avx2_blas_dsymv_x(&uplo, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(),
                                &one, &prec);
  });
}
BENCHMARK(dsymv_x);

}  // namespace
}  // namespace qel::bench
