#include "kernel_api/lapack_auxiliary.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Every rotation reads and writes its two rows; together they are one pass over the matrix.
#define SEQUENCE(name, T)                                                                 \
  void name(benchmark::State& state) {                                                    \
    const int64_t n = state.range(0);                                                     \
    const std::vector<Real<T>> c(n, Real<T>(0.8)), s(n, Real<T>(0.6));                    \
    std::vector<T> a(n* n, T{1});                                                         \
    update(state, n* n * sizeof(T),                                                       \
           [&] { qel_lapack_ps_avx2_##name(&n, &n, c.data(), s.data(), a.data(), &n); }); \
  }                                                                                       \
  BENCHMARK(name)->Arg(40)->Arg(1000);
SEQUENCE(dlasr_lvf, double)
SEQUENCE(dlasr_ltf, double)
SEQUENCE(dlasr_lbf, double)
SEQUENCE(slasr_lvf, float)
SEQUENCE(zlasr_lvf, ComplexDouble)

}  // namespace
}  // namespace qel::bench
