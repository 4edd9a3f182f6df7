#include "kernel_api/level3.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Operations on square matrices, with a goal for large ones. The share is that of our own GEMM's
// speed, operation for operation; a triangle needs half of them.
#define OPERATION(name, p, T, products, ...)                                                      \
  void name(benchmark::State& state) {                                                            \
    const int64_t n = state.range(0);                                                             \
    const T one{1};                                                                               \
    std::vector<T> unit(n*n), b(n*n, one), c(n*n); /* a unit matrix keeps B as it is */           \
    for (int64_t i = 0; i < n; ++i) unit[i * (n + 1)] = one;                                      \
    const double operations = flops<T> * n * n * n;                                               \
    const auto gemm = [&] {                                                                       \
      const double begin = now();                                                                 \
      qel_blas_avx2_x##p##gemm("N", "N", &n, &n, &n, &one, unit.data(), &n, b.data(), &n, &one,   \
                               c.data(), &n);                                                     \
      return Probe{now() - begin, operations};                                                    \
    };                                                                                            \
    measure(state, products* operations, "GFlop/s", gemm, [&] { qel_blas_avx2_x##__VA_ARGS__; }); \
    if (n >= 512) set_goal(state, 0.85);                                                          \
  }                                                                                               \
  BENCHMARK(name)->Arg(512)->MinTime(0.2);

#define TRIANGULAR(p, T, routine, side)     \
  OPERATION(p##routine##_##side, p, T, 0.5, \
            p##routine(#side, "L", "N", "N", &n, &n, &one, unit.data(), &n, b.data(), &n))
#define OPERATIONS(p, T)                                                                           \
  OPERATION(p##symm, p, T, 1,                                                                      \
            p##symm("L", "L", &n, &n, &one, unit.data(), &n, b.data(), &n, &one, c.data(), &n))    \
  BENCHMARK(p##symm)->Arg(32);                                                                     \
  OPERATION(p##syrk, p, T, 0.5, p##syrk("L", "N", &n, &n, &one, b.data(), &n, &one, c.data(), &n)) \
  OPERATION(p##syr2k, p, T, 1,                                                                     \
            p##syr2k("L", "N", &n, &n, &one, unit.data(), &n, b.data(), &n, &one, c.data(), &n))   \
  BENCHMARK(p##syr2k)->Arg(33)->Arg(100);                                                          \
  TRIANGULAR(p, T, trmm, L)                                                                        \
  TRIANGULAR(p, T, trmm, R)                                                                        \
  TRIANGULAR(p, T, trsm, L)                                                                        \
  TRIANGULAR(p, T, trsm, R)
QEL_FOR_SDCZ(OPERATIONS)

}  // namespace
}  // namespace qel::bench
