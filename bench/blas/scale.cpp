/*
 * Times the scaling of a matrix of 16 columns in place, once within the cache and once in memory.
 * The argument is its size in bytes, from which the rows follow, so the four element types touch
 * equally much memory.
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

#define SCALE(p, T)                                                               \
  void p##gemm_mscale(benchmark::State& state) {                                  \
    const int64_t n = 16, m = state.range(0) / n / sizeof(T);                     \
    const T beta{1};                                                              \
    std::vector<T> c(m* n);                                                       \
    update(state, state.range(0),                                                 \
           [&] { qel_blas_avx2_##p##gemm_mscale(&m, &n, &beta, c.data(), &m); }); \
  }                                                                               \
  BENCHMARK(p##gemm_mscale)->Arg(in_cache)->Arg(in_memory);
QEL_FOR_SDCZ(SCALE)

}  // namespace
}  // namespace qel::bench
