// Runs all benchmarks and prints one table: time of a call, speed, and the share of what this
// processor can do at the most.

#include <malloc.h>

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "bench/support.hpp"
#include "simd/vec.hpp"

namespace qel::bench {
namespace {

// Twelve independent chains let a new operation start while earlier ones are still in flight. With
// factor and addend they need 14 registers, which fit in the 16 of AVX2. Each step computes 1 * 1
// + 0, so the sums neither overflow nor become subnormal.
template <class V>
Probe fma_peak() {
  constexpr int chains = 12, rounds = 2000;
  V sum[chains];
#pragma GCC unroll 12
  for (V& s : sum) s = splat<V>(typename V::Element(1));
  V factor = splat<V>(typename V::Element(1)), addend = V{};
  const double begin = now();
  for (int i = 0; i < rounds; ++i) {
#pragma GCC unroll 12
    for (V& s : sum) {
      s = fma(s, factor, addend);
      // Empty, but it tells the compiler that s may have changed and has to be in a register.
      // Otherwise the steps could be merged or dropped.
      asm("" : "+x"(s.v));
    }
  }
  // Read before the chains are added up, so that the addition isn't timed.
  const double seconds = now() - begin;
  V total{};  // the address of a chain would keep it in memory
#pragma GCC unroll 12
  for (V& s : sum) total += s;
  benchmark::DoNotOptimize(total.v);
  return {seconds, 2.0 * chains * rounds * V::lanes};
}

// One block shared by the plain passes, which only grows. Growing frees the old block, so a
// pointer from an earlier call may be dangling after a larger request. Not meant for several
// threads at once, as nothing guards the statics.
char* working_set(size_t bytes) {
  static std::unique_ptr<char[]> block;
  static size_t size = 0;
  if (bytes > size) {
    block.reset(new char[size = bytes]);
    // Touches every page before anything is timed. Bytes of 1 also form normal floating-point
    // numbers, so arithmetic on them isn't slowed by subnormals.
    std::memset(block.get(), 1, size);
  }
  return block.get();
}

// Repeats a pass over a small working set until it is long enough to time.
template <class Pass>
Probe repeated(double amount, Pass pass) {
  // An amount of 1000 gives 101 passes, one above 1e5 a single pass. It must be positive, since it
  // divides.
  const int64_t times = 1 + static_cast<int64_t>(1e5 / amount);
  // Not timed: it brings the working set into the caches as far as it fits.
  pass();
  const double begin = now();
  for (int64_t i = 0; i < times; ++i) pass();
  return {now() - begin, amount * times};
}

// Since version 1.8 of the library a run with an error is "skipped".
const char* failure_of(const auto& run) {
  // The parameter is auto, which makes this a template, so the branch naming members that Run
  // lacks is never compiled.
  if constexpr (requires { run.error_occurred; })
    return run.error_occurred ? run.error_message.c_str() : nullptr;
  else
    return run.skipped ? run.skip_message.c_str() : nullptr;
}

struct Table : benchmark::BenchmarkReporter {
  bool ReportContext(const Context&) override {
    std::printf("%-52s %12s %10s %-8s %6s %6s\n", "", "time", "speed", "", "share", "goal");
    // False would keep the benchmarks from running.
    return true;
  }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (const char* const failure = failure_of(run)) {
        std::printf("%-52s %s\n", run.benchmark_name().c_str(), failure);
        continue;
      }
      // A missing counter reads as zero, so a benchmark without a goal simply gets no goal column.
      const auto value = [&](const char* name) {
        const auto found = run.counters.find(name);
        return found == run.counters.end() ? 0.0 : found->second.value;
      };
      const double seconds = value("seconds");
      // Below 10 microseconds times are shown in nanoseconds: 2e-6 s prints as 2000.00 ns, 2e-5 s
      // as 20.00 us.
      const bool small = seconds < 1e-5;
      std::string name = run.run_name.function_name;
      if (!run.run_name.args.empty()) name += "/" + run.run_name.args;
      std::printf("%-52s %9.2f %s %10.2f %-8s %5.0f%%", name.c_str(), seconds * (small ? 1e9 : 1e6),
                  small ? "ns" : "us", value("rate"), run.report_label.c_str(),
                  100 * value("share"));
      // Share and goal are both fractions and are compared before rounding, so a row can show
      // equal percentages and still be missed.
      if (const double goal = value("goal")) {
        const bool is_met = value("share") >= goal;
        std::printf(" %5.0f%%%s", 100 * goal, is_met ? "" : "  missed");
        ++goals;
        if (!is_met) missed += "  " + name;
      }
      std::printf("\n");
    }
    // Shows finished rows at once, even when the output goes to a pipe or a file.
    std::fflush(stdout);
  }
  void Finalize() override {
    if (goals)
      std::printf("\n%d goals, missed:%s\n", goals, missed.empty() ? " none" : missed.c_str());
  }

  int goals = 0;
  std::string missed;
};

}  // namespace

Probe fma_peak_float() { return fma_peak<Vec<float>>(); }
Probe fma_peak_double() { return fma_peak<Vec<double>>(); }

// The faster of the library's copy, which goes around the caches when the set is large, and a plain
// loop.
Probe plain_copy(double bytes) {
  using V = Vec<double>;
  constexpr size_t page = 4096, step = 4 * sizeof(V);
  // Half of the bytes are read and half written, rounded up to whole steps of the loop.
  const size_t half = (static_cast<size_t>(bytes / 2) + step - 1) / step * step;
  char* from = working_set(2 * half + 2 * page);
  from += -reinterpret_cast<uintptr_t>(from) % page;
  char* to = from + (half + page - 1) / page * page - page / 2 + (half < page ? page : 0);
  const Probe library = repeated(2.0 * half, [=] {
    std::memcpy(to, from, half);
    benchmark::ClobberMemory();
  });
  const Probe loop = repeated(2.0 * half, [=] {
    for (size_t at = 0; at < half; at += step)
      EACH(i, 4) store(to + at + i * sizeof(V), load<V>(from + at + i * sizeof(V)));
    benchmark::ClobberMemory();
  });
  // Compares rates, not times, since the two probes carry their own amounts.
  return library.amount / library.seconds > loop.amount / loop.seconds ? library : loop;
}

Probe plain_update(double bytes) {
  using V = Vec<double>;
  constexpr size_t step = 4 * sizeof(V);
  const size_t size = (static_cast<size_t>(bytes) + step - 1) / step * step;
  char* block = working_set(size);
  V factor = splat<V>(1.0);
  // Hides the value 1 from the compiler, which could otherwise drop the multiplication and with it
  // the loads and stores.
  benchmark::DoNotOptimize(factor.v);
  // Every byte is read and written, so a pass counts twice the size.
  return repeated(2.0 * size, [=] {
    for (size_t at = 0; at < size; at += step)
      EACH(i, 4) {
        char* p = block + at + i * sizeof(V);
        store(p, load<V>(p) * factor);
      }
    benchmark::ClobberMemory();
  });
}

Probe plain_read(double bytes) {
  constexpr size_t step = 8 * sizeof(Vec<double>);
  const size_t size = (static_cast<size_t>(bytes) + step - 1) / step * step;
  const char* block = working_set(size);
  return repeated(size, [=] {
    // Eight separate sums, so that waiting for one addition doesn't hold up the next loads.
    Vec<double> sum[8] = {};
    for (size_t at = 0; at < size; at += step)
      EACH(i, 8) sum[i] += load<Vec<double>>(block + at + i * sizeof(Vec<double>));
    // Each sum has to be used, or its loads could be removed.
    for (auto& s : sum) benchmark::DoNotOptimize(s.v);
  });
}

}  // namespace qel::bench

int main(int count, char** arguments) {
  // Setting the threshold by hand switches off glibc's own adjustment of it.
  mallopt(M_MMAP_THRESHOLD, 128 << 10);  // else it grows with the first large row
  std::vector<char*> all(arguments, arguments + count);
  char quick[] = "--benchmark_min_time=0.05";
  // Placed before the user's arguments, so that a minimum time given on the command line is parsed
  // later and wins.
  all.insert(all.begin() + 1, quick);
  count = static_cast<int>(all.size());
  benchmark::Initialize(&count, all.data());
  qel::bench::Table table;
  benchmark::RunSpecifiedBenchmarks(&table);
}
