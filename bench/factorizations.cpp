/*
 * Measures small factorizations (Cholesky, symmetric indefinite, QR) and a singular value
 * decomposition over a range of orders. Macros generate a benchmark function for each kernel and
 * register it; the function hands `factors` a callback that makes the call, with pivots and
 * workspace allocated once outside that callback. `factors` builds the input, restores it before
 * each call since the kernels overwrite it, and passes the count of operations to `compute`.
 */
#include "kernel_api/factorizations.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Symmetric and far from singular.
template <class T>
std::vector<T> sample(int64_t n) {
  // Entries off the diagonal lie between 0 and 1 and those on it are 2 n, so the diagonal
  // outweighs the rest of its row, which sums to at most n - 1. That makes the matrix positive
  // definite, which Cholesky needs to run to its end. For n = 2 the diagonal is 4 and both other
  // entries are 1 % 101 / 100 = 0.01. Complex entries have no imaginary part, so the matrix is
  // Hermitian too.
  std::vector<T> a(n * n);
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j)
      a[i + j * n] = T{static_cast<Real<T>>(i == j ? 2 * n : (i * j * 7919 + i + j) % 101 / 100.)};
  return a;
}

// Factors a fresh copy each time. `cubes` is the count of multiply-adds over n^3.
template <class T, class Factor>
void factors(benchmark::State& state, double cubes, Factor factor) {
  const int64_t n = state.range(0);
  const std::vector<T> source = sample<T>(n);
  std::vector<T> a(n * n);
  // With `cubes` = 1/6 for Cholesky and n = 8 this is 512 / 6, about 85 multiply-adds, which
  // flops<T> turns into operations for the element type.
  compute<T>(state, flops<T> * cubes * n * n * n, [&] {
    // Without this the second call would factor the output of the first, which need not be
    // positive definite. The copy runs along with each factorization and weighs most at the
    // smallest orders.
    std::copy(source.begin(), source.end(), a.begin());
    factor(n, a.data());
  });
}

void orders(benchmark::internal::Benchmark* b) {
  for (int64_t n : {2, 4, 8, 16, 32, 64, 128, 256}) b->Arg(n);
}

// `uplo` is used twice: pasted into the name of the function and, as a string, passed as the
// triangle to factor. The leading dimension is n itself, so columns are packed without gaps.
#define POTRF(name, T, uplo)                              \
  void name##_##uplo(benchmark::State& state) {           \
    factors<T>(state, 1. / 6, [](int64_t n, T* a) {       \
      int64_t info;                                       \
      qel_lapack_ps_avx2_##name(#uplo, &n, a, &n, &info); \
    });                                                   \
  }                                                       \
  BENCHMARK(name##_##uplo)->Apply(orders);
POTRF(dpotrf_small, double, U)
POTRF(dpotrf_small, double, L)
POTRF(dpotrf_u_small, double, U)
POTRF(dpotrf_l_small, double, L)
POTRF(cpotrf_small, ComplexFloat, U)
POTRF(cpotrf_small, ComplexFloat, L)
POTRF(cpotrf_u_small, ComplexFloat, U)
POTRF(spotrf_small, float, U)
POTRF(spotrf_small, float, L)

// With a zero diagonal, so that columns are exchanged and blocks of both orders occur.
#define SYTRF(name, R)                                              \
  void name(benchmark::State& state) {                              \
    std::vector<int64_t> ipiv(state.range(0));                      \
    factors<R>(state, 1. / 6, [&](int64_t n, R* a) {                \
      int64_t info = 0;                                             \
      for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 0;           \
      qel_lapack_ps_avx2_##name("", &n, a, &n, ipiv.data(), &info); \
    });                                                             \
  }                                                                 \
  BENCHMARK(name)->Apply(orders);
SYTRF(dsytrf_u_small, double)
SYTRF(dsytrf_l_small, double)
SYTRF(ssytrf_l_small, float)

#define GEQRF(p, T)                                                                           \
  void p##geqrf_small(benchmark::State& state) {                                              \
    std::vector<T> tau(state.range(0)), work(state.range(0));                                 \
    factors<T>(state, 2. / 3, [&](int64_t n, T* a) {                                          \
      int64_t info;                                                                           \
      qel_lapack_ps_avx2_##p##geqrf_small(&n, &n, a, &n, tau.data(), work.data(), &n, &info); \
    });                                                                                       \
  }                                                                                           \
  BENCHMARK(p##geqrf_small)->Apply(orders);
QEL_FOR_SDCZ(GEQRF)

// The speed counts a single sweep over all pairs; it takes about six to ten.
#define GESVD(p, T, ...)                                                                          \
  void p##gesvd_square_small(benchmark::State& state) {                                           \
    const int64_t size = state.range(0) * state.range(0);                                         \
    std::vector<T> u(size), vt(size);                                                             \
    std::vector<Real<T>> s(state.range(0));                                                       \
    factors<T>(state, 4, [&](int64_t n, T* a) {                                                   \
      int64_t info;                                                                               \
      qel_lapack_ps_avx2_##p##gesvd_square_small("Y", "Y", &n, &n, a, &n, s.data(), &n, u.data(), \
                                                 &n, &n, vt.data(), &n, nullptr, nullptr,         \
                                                 __VA_ARGS__& info);                              \
    });                                                                                           \
  }                                                                                               \
  BENCHMARK(p##gesvd_square_small)->RangeMultiplier(2)->Range(2, 64);
GESVD(s, float)
GESVD(d, double)
GESVD(z, ComplexDouble, nullptr, )

}  // namespace
}  // namespace qel::bench
