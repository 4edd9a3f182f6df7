// What a descriptor costs beyond the plan and the line that it stands for.

#include "bench/support.hpp"
#include "dft/plan/plan.hpp"

namespace qel::bench {
namespace {

// The thread limit has to be set before the commit, which works from the configuration. The caller
// destroys the result.
DftDescriptor* descriptor(int64_t n) {
  DftDescriptor* d;
  qel_dft_avx2_dfti_create_dc1d(&d, n, nullptr);
  d->config.thread_limit = 1;
  d->methods->commit(d);
  return d;
}

void dft_plan_alone(benchmark::State& state) {
  DftDescriptor* const d = descriptor(state.range(0));
  // Zero operations, as there is no transform here. Memory is new in each pass, so every plan is
  // built from nothing.
  compute<ComplexDouble>(state, 0, [&] {
    dft::Memory memory;
    dft::Plan* plan;
    make_plan(d->config, 1, memory, &plan);
  });
  d->methods->destroy(d);
}
BENCHMARK(dft_plan_alone)->Arg(16)->Arg(1024);

void dft_descriptor(benchmark::State& state) {
  compute<ComplexDouble>(state, 0, [&] {
    DftDescriptor* const d = descriptor(state.range(0));
    d->methods->destroy(d);
  });
}
BENCHMARK(dft_descriptor)->Arg(16)->Arg(999)->Arg(1024)->Arg(177147)->Arg(1 << 18);

void dft_line_of_8(benchmark::State& state) {
  DftDescriptor* const d = descriptor(8);
  const auto& line = *static_cast<const dft::Line<ComplexDouble>*>(d->node.line);
  alignas(64) ComplexDouble x[8] = {}, work[512];
  // The line is called directly, past the descriptor's own entry. The count is 5 * 8 * log2(8) =
  // 120.
  compute<ComplexDouble>(state, 120, [&] { line.row(dft::Dir::forward, x, x, 1, work); });
  d->methods->destroy(d);
}
BENCHMARK(dft_line_of_8);

void dft_call_of_8(benchmark::State& state) {
  DftDescriptor* const d = descriptor(8);
  alignas(64) ComplexDouble x[8] = {};
  // The same 120 operations through the descriptor, so the difference from the line alone is the
  // cost of the call.
  compute<ComplexDouble>(state, 120, [&] { d->compute_forward(d, x, nullptr, nullptr, nullptr); });
  d->methods->destroy(d);
}
BENCHMARK(dft_call_of_8);

}  // namespace
}  // namespace qel::bench
