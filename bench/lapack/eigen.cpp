#include "kernel_api/eigen.hpp"

#include <cmath>
#include <numeric>
#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// The usual count of operations: 10 n^3 for the eigenvalues alone, 26 n^3 with right vectors.
void dgeev(benchmark::State& state, const char* vectors) {
  const int64_t n = state.range(0), lwork = 4 * n;
  std::vector<double> source(n * n), a(n * n), wr(n), wi(n), v(n * n), work(lwork);
  for (int64_t i = 0; i < n * n; ++i) source[i] = static_cast<double>(i * i * 7919 % 1009) - 500;
  compute<double>(state, (*vectors == 'V' ? 26.0 : 10.0) * n * n * n, [&] {
    int64_t info;
    a = source;
    qel_lapack_ps_avx2_dgeev_small("N", vectors, &n, a.data(), &n, wr.data(), wi.data(), nullptr,
                                   &n, v.data(), &n, work.data(), &lwork, &info);
  });
}
BENCHMARK_CAPTURE(dgeev, values, "N")->Arg(4)->Arg(16)->Arg(64)->Arg(128);
BENCHMARK_CAPTURE(dgeev, vectors, "V")->Arg(4)->Arg(16)->Arg(64)->Arg(128);

// A merge step without deflation, the two halves of order k / 2. Counted are the products with the
// singular vectors of the halves; the rest is what the secular equation costs.
void dlasd3(benchmark::State& state) {
  const int64_t k = state.range(0), nl = k / 2, nr = k - nl - 1, sqre = 0;
  const int64_t both = 0, ctot[4] = {nl, nr, both, 0};
  std::vector<double> d(k), poles(k), weights(k), z, dsigma(k);
  std::vector<double> q(k * k), u(k * k), u2(k * k, 0.01), vt(k * k), vt2(k * k, 0.01);
  std::vector<int64_t> idxc(k);
  std::iota(idxc.begin(), idxc.end(), 1);
  for (int64_t i = 0; i < k; ++i)
    poles[i] = i + 0.3 * std::sin(i), weights[i] = 1 + std::cos(i) / 2;
  poles[0] = 0;
  compute<double>(state, 2.0 * k * (nl * nl + nr * nr + (nl + 1) * (nl + 1) + nr * (nr + 1)), [&] {
    int64_t info;
    dsigma = poles, z = weights;
    qel_lapack_ps_avx2_dlasd3(&nl, &nr, &sqre, &k, d.data(), q.data(), &k, dsigma.data(), u.data(),
                              &k, u2.data(), &k, vt.data(), &k, vt2.data(), &k, idxc.data(), ctot,
                              z.data(), &info);
  });
}
BENCHMARK(dlasd3)->Arg(60)->Arg(500);

}  // namespace
}  // namespace qel::bench
