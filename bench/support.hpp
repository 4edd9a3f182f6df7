#pragma once

// A figure here is the best of many short runs, as a share of a limit of this processor that is
// measured between those runs. Both see the same neighbours on the machine, so the share holds when
// the speed does not.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <memory>

#include "base/types.hpp"

namespace qel::bench {

// Seconds of one call of a probe and what it did in it: floating-point operations, or bytes moved.
struct Probe {
  double seconds, amount;
};
Probe fma_peak_float();
Probe fma_peak_double();
Probe plain_copy(double bytes);  // read and written, within a working set of that size
Probe plain_read(double bytes);
Probe plain_update(double bytes);  // read, changed and written in place

inline double now() {
  using namespace std::chrono;
  return duration<double>(steady_clock::now().time_since_epoch()).count();
}

// Runs `work`, which does `amount` of what `probe` does, and reports rate and share of the limit.
template <class Work, class Limit>
void measure(benchmark::State& state, double amount, const char* unit, Limit probe, Work work) {
  const auto sample = [&](int64_t calls) {
    work();  // as the probe does: what the other one pushed out of the caches comes back first
    const double begin = now();
    for (int64_t i = 0; i < calls; ++i) {
      work();
      benchmark::ClobberMemory();
    }
    return now() - begin;
  };
  int64_t calls = 1;
  while (sample(calls) < 20e-6) calls *= 2;
  double best = std::numeric_limits<double>::infinity(), limit = 0, worked = 0, probed = 0;
  for (auto _ : state) {
    const double seconds = sample(calls);
    worked += seconds;
    best = std::min(best, seconds / calls);
    while (probed <= worked) {
      const Probe p = probe();
      probed += p.seconds;
      limit = std::max(limit, p.amount / p.seconds);
    }
  }
  state.SetLabel(unit);
  state.counters["seconds"] = best;
  state.counters["rate"] = amount / best / 1e9;
  state.counters["share"] = amount / best / limit;
}

// The share that a row has to reach. The table marks those that fall short.
inline void set_goal(benchmark::State& state, double share) { state.counters["goal"] = share; }

// Floating-point work on elements of T: a complex multiply-add counts 8 operations, a real one 2.
template <class T, class Work>
void compute(benchmark::State& state, double operations, Work work) {
  measure(state, operations, "GFlop/s",
          std::is_same_v<Real<T>, float> ? fma_peak_float : fma_peak_double, work);
}
template <class T>
inline constexpr double flops = sizeof(T) == sizeof(Real<T>) ? 2 : 8;

// Work that moves bytes, beside the plainest loop of its kind over a working set of the same size:
// a copy from one half to the other, a read, an update in place.
template <class Work>
void copy(benchmark::State& state, double set, Work work) {
  measure(
      state, set, "GB/s", [=] { return plain_copy(set); }, work);
}
template <class Work>
void read(benchmark::State& state, double set, Work work) {
  measure(
      state, set, "GB/s", [=] { return plain_read(set); }, work);
}
template <class Work>
void update(benchmark::State& state, double set, Work work) {
  measure(
      state, 2 * set, "GB/s", [=] { return plain_update(set); }, work);
}

// n zeros from a boundary of 64 bytes on.
struct Free {
  void operator()(void* block) const { std::free(block); }
};
template <class T>
std::unique_ptr<T[], Free> elements(int64_t n) {
  const size_t bytes = (n * sizeof(T) + 63) / 64 * 64;
  std::unique_ptr<T[], Free> all(static_cast<T*>(std::aligned_alloc(64, bytes)));
  std::fill_n(all.get(), n, T{});
  return all;
}

// Working sets within the first cache and far beyond the last one.
inline constexpr int64_t in_cache = 16 << 10, in_memory = 256 << 20;

}  // namespace qel::bench
