/*
 * Times LU factorisation, solving with the factors, and inversion from them for small matrices,
 * each through the exported AVX2 kernel and, under a name ending in _loops, through the header
 * templates. Each group has one generic function that owns the data and restores whatever a call
 * overwrites, and small lambdas that adapt the two call forms to it. The restoring happens inside
 * the timed work, so it weighs on the figures at the smallest orders.
 */
#include "kernel_api/lu.hpp"

#include <vector>

#include "bench/support.hpp"
#include "lapack/lu.hpp"
#include "lapack/lu_inverse.hpp"
#include "lapack/lu_solve.hpp"

namespace qel::bench {
namespace {

// Off the diagonal the values lie between -50 and 50, and the diagonal is 200. For n = 2 the array
// is 200, -9, 32, 200, since 7919 % 101 is 41. Up to order 4 the diagonal outweighs the rest of
// its row and column, at most 3 * 50.
template <class T>
std::vector<T> sample(int64_t n) {
  std::vector<T> a(n * n);
  for (int64_t i = 0; i < n * n; ++i) a[i] = T{static_cast<Real<T>>((i * 7919 % 101) - 50)};
  // A step of n + 1 moves one column on and one row down, in column-major order without padding.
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
  // An LU factorisation takes about n^3 / 3 multiply-add pairs, and flops<T> is the cost of one
  // pair.
  compute<T>(state, flops<T> * n * n * n / 3, [&] {
    // The factors replace the matrix, so without this copy the second call would factor the result
    // of the first.
    std::copy(source.begin(), source.end(), a.begin());
    factor(n, a.data(), ipiv.data());
  });
}

// The letter p is pasted into both the kernel's name and the benchmark's, so it has to match an
// exported kernel. In the second function DoNotOptimize takes the value returned by the template,
// so the compiler can't treat it as unused.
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

template <class Solve>
void solutions(benchmark::State& state, Solve solve) {
  const int64_t n = state.range(0), columns = state.range(1);
  std::vector<double> a = sample<double>(n), b(n * columns);
  std::vector<int64_t> ipiv(n);
  int64_t info;
  // Factored once, outside the timed part. All the solves share a and ipiv, so a solve must leave
  // both unchanged.
  qel_lapack_ps_avx2_dgetrf_small(&n, &n, a.data(), &n, ipiv.data(), &info);
  // The two triangular solves take about n * n operations each per column: 1024 for n = 8 with 8
  // columns.
  compute<double>(state, 2.0 * n * n * columns, [&] {
    // The solution overwrites b, so each call gets its right-hand sides anew.
    std::fill(b.begin(), b.end(), 1);
    solve(n, columns, a.data(), ipiv.data(), b.data());
  });
}
void dgetrs(benchmark::State& state) {
  solutions(state, [](int64_t n, int64_t columns, double* a, int64_t* ipiv, double* b) {
    int64_t info;
    qel_lapack_ps_avx2_dgetrs_small("N", &n, &columns, a, &n, ipiv, b, &n, &info);
  });
}
void dgetrs_loops(benchmark::State& state) {
  solutions(state, [](int64_t n, int64_t columns, double* a, int64_t* ipiv, double* b) {
    lapack::solve<false, false>(n, columns, a, n, ipiv, b, n);
  });
}
BENCHMARK(dgetrs)->ArgsProduct({{2, 4, 8, 32}, {1, 8}});
BENCHMARK(dgetrs_loops)->ArgsProduct({{2, 4, 8}, {1}});

template <class Invert>
void inverses(benchmark::State& state, Invert invert) {
  const int64_t n = state.range(0);
  std::vector<double> work(n);
  // No factorisation runs here: the sample itself is taken as the packed factors L and U, whose
  // diagonal of 200 makes U invertible. The closure owns its matrix and pivots, and mutable lets
  // it change them.
  compute<double>(
      state, 4.0 / 3 * n * n * n,
      [&, source = sample<double>(n), a = work, ipiv = std::vector<int64_t>(n)]() mutable {
        // Starts with n elements as a copy of work; the first assignment enlarges it to n * n, and
        // later ones can reuse that storage.
        a = source;
        // Pivots count from one, so this means no interchanges: 1, 2 for n = 2.
        for (int64_t i = 0; i < n; ++i) ipiv[i] = i + 1;
        invert(n, a.data(), ipiv.data(), work.data());
      });
}
void dgetri(benchmark::State& state) {
  inverses(state, [](int64_t n, double* a, int64_t* ipiv, double* work) {
    int64_t info;
    qel_lapack_ps_avx2_dgetri_small(&n, a, &n, ipiv, work, &n, &info);
  });
}
void dgetri_loops(benchmark::State& state) {
  inverses(state, [](int64_t n, double* a, int64_t* ipiv, double* work) {
    lapack::invert<lapack::SeparateProducts<double>>(n, a, n, ipiv, work);
  });
}
BENCHMARK(dgetri)->Arg(2)->Arg(4)->Arg(8)->Arg(10)->Arg(11)->Arg(32);
BENCHMARK(dgetri_loops)->Arg(4)->Arg(8)->Arg(10);

}  // namespace
}  // namespace qel::bench
