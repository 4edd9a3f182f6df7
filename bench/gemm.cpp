/*
 * Measures the general matrix product for several element types, on three cubes and on one shape
 * with many more rows than columns.
 */
#include "kernel_api/gemm.hpp"

#include <cstdlib>
#include <memory>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

// The arguments are m, n and k: a is m by k, b is k by n and c is m by n, stored by columns
// without gaps, hence the leading dimensions m, k and m. Beta is one as well, so c is added to
// rather than overwritten: with a and b all ones, a call adds k to each element, 64 in the first
// case.
#define GEMM(p, T)                                                                           \
  void x##p##gemm(benchmark::State& state) {                                                 \
    const int64_t m = state.range(0), n = state.range(1), k = state.range(2);                \
    const T one{1};                                                                          \
    std::vector<T> a(m*k, one), b(k*n, one), c(m*n, one);                                    \
    compute<T>(state, flops<T> * m * n * k, [&] {                                            \
      qel_blas_avx2_x##p##gemm("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k, &one, \
                               c.data(), &m);                                                \
    });                                                                                      \
  }                                                                                          \
  BENCHMARK(x##p##gemm)                                                                      \
      ->Args({64, 64, 64})                                                                   \
      ->Args({256, 256, 256})                                                                \
      ->Args({1000, 1000, 1000})                                                             \
      ->Args({2000, 100, 100});
QEL_FOR_SDCZ(GEMM)

}  // namespace
}  // namespace qel::bench
