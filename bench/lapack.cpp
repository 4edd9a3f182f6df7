/*
 * Measures LU factorization and the two steps that build on it, solving and inverting, at small
 * orders. Input that a kernel overwrites is restored before the next call. `dgetrs` factors once
 * beforehand and measures the solves alone, while `dgetri` inverts without factoring at all.
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/lu.hpp"
#include "lapack/lu.hpp"

namespace qel::bench {
namespace {

template <class T>
std::vector<T> sample(int64_t n) {
  std::vector<T> a(n * n);
  // Entries lie between -50 and 50; index 1 gives 7919 % 101 - 50 = -9. The diagonal is then set
  // to 200, so the first pivot is already in its place.
  for (int64_t i = 0; i < n * n; ++i) a[i] = T{static_cast<Real<T>>((i * 7919 % 101) - 50)};
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{200};
  return a;
}

// Factors of a fresh copy each time; _loops is the same template without a fixed order.
template <class T, class Factor>
void factors(benchmark::State& state, Factor factor) {
  const int64_t n = state.range(0);
  const std::vector<T> source = sample<T>(n);
  std::vector<T> a(n * n);
  std::vector<int64_t> ipiv(n);
  compute<T>(state, flops<T> * n * n * n / 3, [&] {
    std::copy(source.begin(), source.end(), a.begin());
    factor(n, a.data(), ipiv.data());
  });
}

#define LU(p, T)                                                       \
  void p##getrf(benchmark::State& state) {                             \
    factors<T>(state, [](int64_t n, T* a, int64_t* ipiv) {             \
      int64_t info;                                                    \
      qel_lapack_ps_avx2_##p##getrf_small(&n, &n, a, &n, ipiv, &info); \
    });                                                                \
  }                                                                    \
  void p##getrf_loops(benchmark::State& state) {                       \
    factors<T>(state, [](int64_t n, T* a, int64_t* ipiv) {             \
      benchmark::DoNotOptimize(lapack::lu(n, n, a, n, ipiv));          \
    });                                                                \
  }                                                                    \
  BENCHMARK(p##getrf)->Arg(2)->Arg(4)->Arg(8)->Arg(32);                \
  BENCHMARK(p##getrf_loops)->Arg(2)->Arg(4)->Arg(8);
LU(d, double)
LU(z, ComplexDouble)

void dgetrs(benchmark::State& state) {
  const int64_t n = state.range(0), one = 1;
  std::vector<double> a = sample<double>(n), b(n, 1);
  std::vector<int64_t> ipiv(n);
  int64_t info;
  qel_lapack_ps_avx2_dgetrf_small(&n, &n, a.data(), &n, ipiv.data(), &info);
  // Two triangular solves take about n^2 operations each, 128 together for n = 8. The solution
  // replaces b, so the right-hand side has to be filled in again each time.
  compute<double>(state, 2.0 * n * n, [&] {
    std::fill(b.begin(), b.end(), 1);
    qel_lapack_ps_avx2_dgetrs_small("N", &n, &one, a.data(), &n, ipiv.data(), b.data(), &n, &info);
  });
}
BENCHMARK(dgetrs)->Arg(4)->Arg(8)->Arg(32);

void dgetri(benchmark::State& state) {
  const int64_t n = state.range(0);
  std::vector<double> work(n);
  compute<double>(
      state, 4.0 / 3 * n * n * n,
      [&, source = sample<double>(n), a = work, ipiv = std::vector<int64_t>(n)]() mutable {
        int64_t info;
        // `a` starts with just n elements, copied from `work` for its type; the first assignment
        // grows it to n * n.
        a = source;
        // The sample is taken as if it already held L and U: with 200 on the diagonal of U it can
        // be inverted. Pivots count from 1, so i + 1 stands for no exchange.
        for (int64_t i = 0; i < n; ++i) ipiv[i] = i + 1;
        qel_lapack_ps_avx2_dgetri_small(&n, a.data(), &n, ipiv.data(), work.data(), &n, &info);
      });
}
BENCHMARK(dgetri)->Arg(4)->Arg(8)->Arg(32);

}  // namespace
}  // namespace qel::bench
