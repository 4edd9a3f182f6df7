#include "bench/support.hpp"
#include "core_api/jit.hpp"
#include "core_api/mode.hpp"

namespace qel::bench {
namespace {

// From here to the kernel library, on to the core library and back, beside a plain call to the
// core.
void bound_call(benchmark::State& state) {
  const auto plain = [] {
    const double begin = now();
    for (int i = 0; i < 1000; ++i) benchmark::DoNotOptimize(qel_serv_cbwr_get(-1));
    return Probe{now() - begin, 1000};
  };
  measure(state, 1, "G/s", plain, [] { benchmark::DoNotOptimize(qel__blas_get_total_jits()); });
}
BENCHMARK(bound_call);

}  // namespace
}  // namespace qel::bench
