// A commit puts a plan behind a descriptor. Down from there: make_plan (plan/plan.cpp) lays out a
// route through the dimensions, a Worker goes along it line by line, a Line (line/line.cpp) has
// what serves its length, and the butterflies are those of line/small.hpp. Short lines take a short
// cut from the descriptor to their kernels (plan/direct.cpp).

#include <algorithm>
#include <utility>

#include "core_api/threads.hpp"
#include "dft/descriptor/record.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/settings.hpp"

namespace qel::dft {
namespace {

constexpr int32_t not_served = 100;

template <Dir dir>
int32_t compute(DftDescriptor* d, void* first, void* second, void* third, void* fourth) {
  void* const arrays[] = {first, second, third, fourth};
  return run(*static_cast<const Plan*>(d->plan), dir, arrays);
}

int32_t make(const DftBackend*, DftDescriptor* d) {
  Memory& memory = static_cast<Record*>(d)->kept;
  memory = Memory(place_in(d->arena));
  Plan* plan = nullptr;
  if (const Status status = make_plan(d->config, d->threads, memory, &plan)) return status;
  measure(d->arena, memory);
  if (measures(d->arena)) {
    memory = Memory();
    return ok;
  }
  d->plan = plan;
  fill_nodes(*plan, d);
  d->compute_forward = compute<Dir::forward>;
  d->compute_backward = compute<Dir::backward>;
  d->array_count = (is_in_place(d->config) ? 1 : 2) * (is_separate(d->config) ? 2 : 1);
  serve_directly(*plan, d);
  return ok;
}

void forget(const DftBackend*, DftDescriptor* d) {
  Record& record = *static_cast<Record*>(d);
  record.kept = Memory(), record.added = Memory();
  d->plan = nullptr;
  d->node = {};
}

constexpr DftBackend plans = {make, forget};

// One thread for every 256 KiB of data: less is transformed before another thread wakes up.
int32_t threads_for(const DftConfig& config) {
  constexpr double share = 256 << 10;
  if (config.user_threads > 1) return 1;
  const int32_t most = config.thread_limit ? config.thread_limit : core::qel_core_get_threads();
  double bytes = config.batch.length * (is_single(config) ? 4.0 : 8.0);
  if (!is_real(config)) bytes *= 2;
  const int32_t rank = std::min<int32_t>(config.rank, std::size(config.dims));  // not yet checked
  for (int k = 0; k < rank; ++k) bytes *= config.dims[k].length;
  return static_cast<int32_t>(std::clamp(bytes / share, 1.0, std::max<double>(most, 1)));
}

}  // namespace

const DftBackend* const backends[] = {&plans, nullptr};

void release(DftDescriptor* d) {
  if (const DftBackend* const backend = std::exchange(d->backend, nullptr))
    backend->release(backend, d);
  d->compute_forward = d->compute_backward = nullptr;
  d->status = DFT_UNCOMMITTED;
}

// The first real failure is the answer when nobody takes it.
int32_t commit(DftDescriptor* d, const DftBackend* const* list) {
  release(d);
  d->threads = threads_for(d->config);
  int32_t failure = not_served;
  for (; list && *list; ++list) {
    d->backend = *list;
    const int32_t status = (*list)->commit(*list, d);
    if (status == ok) {
      d->status = DFT_COMMITTED;
      return ok;
    }
    release(d);
    if (failure == not_served) failure = status;
  }
  return failure == not_served ? invalid : failure;
}

}  // namespace qel::dft

using namespace qel;

#define COMMIT(p)                                                                     \
  QEL_EXPORT int32_t qel_dft_avx2_commit_descriptor_core_##p##_1d(DftDescriptor* d) { \
    return dft::commit(d, dft::backends);                                             \
  }                                                                                   \
  QEL_EXPORT int32_t qel_dft_avx2_commit_descriptor_core_##p##_md(DftDescriptor* d) { \
    return dft::commit(d, dft::backends);                                             \
  }
COMMIT(s_c2c)
COMMIT(s_r2c)
COMMIT(d_c2c)
COMMIT(d_r2c)
