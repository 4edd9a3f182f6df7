#include "kernel_api/factorizations.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Factors a fresh copy of a symmetric matrix each time. `cubes` is the count of multiply-adds over
// n^3. Columns do not start a power of two apart, where they would push each other out of the
// cache.
template <class T, class Factor>
void factors(benchmark::State& state, double cubes, double diagonal, Factor factor) {
  const int64_t n = state.range(0), ld = n < 64 ? n : n + 8;
  std::vector<T> source(n * ld);
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j)
      source[i + j * ld] =
          T{static_cast<Real<T>>(i == j ? diagonal * n : (i * j * 7919 + i + j) % 101 / 100.)};
  std::vector<T> a = source;
  compute<T>(state, flops<T> * cubes * n * n * n, [&] {
    std::copy(source.begin(), source.end(), a.begin());
    factor(n, a.data(), ld);
  });
}

void orders(benchmark::internal::Benchmark* b) {
  for (int64_t n : {2, 4, 6, 9, 11, 16, 32, 128, 256}) b->Arg(n);
}

#define POTRF(name, T, uplo)                                       \
  void name##_##uplo(benchmark::State& state) {                    \
    factors<T>(state, 1. / 6, 2, [](int64_t n, T* a, int64_t ld) { \
      int64_t info;                                                \
      qel_lapack_ps_avx2_##name(#uplo, &n, a, &ld, &info);         \
    });                                                            \
  }                                                                \
  BENCHMARK(name##_##uplo)->Apply(orders);
POTRF(spotrf_small, float, L)
POTRF(dpotrf_small, double, U)
POTRF(dpotrf_small, double, L)
POTRF(cpotrf_small, ComplexFloat, L)

// With a zero diagonal columns are exchanged, and blocks of both orders occur.
void dsytrf_l_small(benchmark::State& state) {
  std::vector<int64_t> ipiv(state.range(0));
  factors<double>(state, 1. / 6, 0, [&](int64_t n, double* a, int64_t ld) {
    int64_t info = 0;
    qel_lapack_ps_avx2_dsytrf_l_small("L", &n, a, &ld, ipiv.data(), &info);
  });
}
BENCHMARK(dsytrf_l_small)->Apply(orders);

#define GEQRF(p, T)                                                                            \
  void p##geqrf_small(benchmark::State& state) {                                               \
    std::vector<T> tau(state.range(0)), work(state.range(0));                                  \
    factors<T>(state, 2. / 3, 1, [&](int64_t n, T* a, int64_t ld) {                            \
      int64_t info;                                                                            \
      qel_lapack_ps_avx2_##p##geqrf_small(&n, &n, a, &ld, tau.data(), work.data(), &n, &info); \
    });                                                                                        \
  }                                                                                            \
  BENCHMARK(p##geqrf_small)->Apply(orders);
GEQRF(d, double)
GEQRF(c, ComplexFloat)

// The speed counts a single sweep over all pairs; it takes about six to ten.
void dgesvd_square_small(benchmark::State& state) {
  const int64_t size = state.range(0) * state.range(0);
  std::vector<double> u(size), vt(size), s(size);
  factors<double>(state, 4, 0.1, [&](int64_t n, double* a, int64_t ld) {
    int64_t info;
    qel_lapack_ps_avx2_dgesvd_square_small("Y", "Y", &n, &n, a, &ld, s.data(), &n, u.data(), &n, &n,
                                           vt.data(), &n, nullptr, nullptr, &info);
  });
}
BENCHMARK(dgesvd_square_small)->RangeMultiplier(2)->Range(2, 32);

}  // namespace
}  // namespace qel::bench
