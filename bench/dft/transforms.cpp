// Whole transforms through descriptors, beside the lines they consist of. A complex transform
// counts 5 n log2(n) operations over all its dimensions, a real one half of that.

#include <cmath>
#include <string>
#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "kernel_api/dft.hpp"

namespace qel::bench {
namespace {

// Calls below fill this by position, so the order of the fields matters: {{1024}, 64, false, 4} is
// one length, 64 rows, forward, on 4 threads. The inner braces make a list holding one length, not
// a vector of that many zeros.
struct Transform {
  std::vector<int64_t> lengths;
  int64_t count = 1;
  bool is_backward = false;
  int32_t threads = 1;
  bool is_separate = false;
  int64_t step = 1;  // between the elements of a line
};

// Out of place, without other gaps. Real if T is.
template <class T>
void transform(benchmark::State& state, const Transform& t) {
  constexpr bool is_real = !Complex<T>, single = sizeof(Real<T>) == 4;
  const auto create =
      is_real ? (single ? qel_dft_avx2_dfti_create_srmd : qel_dft_avx2_dfti_create_drmd)
              : (single ? qel_dft_avx2_dfti_create_scmd : qel_dft_avx2_dfti_create_dcmd);
  DftDescriptor* d;
  create(&d, t.lengths.size(), t.lengths.data(), nullptr);
  d->config.placement = DFT_OUT_OF_PLACE;
  // `all` counts elements on the signal side and `half` on the spectrum side; each serves as the
  // stride of the next dimension, dimension 0 being the densest. Only dimension 0 of a real
  // transform shrinks, to n / 2 + 1 complex values: 1024 by 1024 gives strides 1 and 1024 for the
  // signal, 1 and 513 for the spectrum, and the products end at 1048576 and 525312.
  int64_t all = t.step, half = t.step;
  for (size_t k = 0; k < t.lengths.size(); ++k) {
    DftDimension& dimension = d->config.dims[k];
    dimension.input_stride = all, dimension.output_stride = half;
    if (t.is_backward) std::swap(dimension.input_stride, dimension.output_stride);
    all *= t.lengths[k], half *= is_real && k == 0 ? t.lengths[k] / 2 + 1 : t.lengths[k];
  }
  // After the loop the two products are the distances between successive transforms, with the gaps
  // from `step` included. They trade places for a backward transform just as the strides did.
  d->config.batch = {t.count, t.is_backward ? half : all, t.is_backward ? all : half, 0, 0};
  d->config.thread_limit = t.threads;
  if (t.is_separate) d->config.complex_storage = DFT_SEPARATE_PARTS;
  qel_core_set_threads(t.threads);
  // Settings take effect at commit, so everything above has to be in place before it.
  d->methods->commit(d);
  // The step is divided out again, since skipped elements are no work: length 8 by steps of 3 has
  // `all` = 24 but n = 8, so a complex line counts 5 * 8 * 3 = 120 operations.
  const double n = all / t.step, operations = (is_real ? 2.5 : 5) * t.count * n * std::log2(n);
  const auto signal = elements<T>(all * t.count);
  // Counted in real numbers, two for each complex value of the spectrum.
  const auto spectrum = elements<Real<T>>(2 * half * t.count);
  if (t.is_separate) {
    // Real parts fill the first half of each buffer and imaginary parts the second. The split at
    // `all * t.count` suits the spectrum too because `half` equals `all` for complex T, the only
    // kind added with separate parts.
    auto* const in = reinterpret_cast<Real<T>*>(signal.get());
    return compute<T>(state, operations, [&] {
      d->compute_forward(d, in, in + all * t.count, spectrum.get(), spectrum.get() + all * t.count);
    });
  }
  compute<T>(state, operations, [&] {
    if (t.is_backward)
      d->compute_backward(d, spectrum.get(), signal.get(), nullptr, nullptr);
    else
      d->compute_forward(d, signal.get(), spectrum.get(), nullptr, nullptr);
  });
  d->methods->destroy(d);
  qel_core_set_threads(0);
}

template <class T>
void add(const std::string& name, const Transform& t, double goal = 0) {
  // Captures by value, because the benchmark runs after the Transform passed in is gone. A goal of
  // zero sets none.
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    transform<T>(state, t);
    if (goal) set_goal(state, goal);
  });
}

// Calls that are over in nanoseconds, and thousands of lines as short in one call.
template <class T>
void add_short_lines(const std::string& name) {
  const auto with = [&](int64_t n, const char* what) {
    return name + " " + std::to_string(n) + what;
  };
  for (const int64_t n : {8, 13, 28, 60}) add<T>(with(n, ""), {{n}});
  for (const int64_t n : {8, 100}) add<T>(with(n, " by steps of 3"), {.lengths = {n}, .step = 3});
  for (const int64_t n : {3, 5, 8, 16, 25, 32, 60}) add<T>(with(n, ", 4096 rows"), {{n}, 4096});
}

// Initializing this constant is what registers the benchmarks, ahead of main; its value is of no
// use.
const int registered = [] {
  using Z = ComplexDouble;
  using C = ComplexFloat;
  const struct {
    const char *z, *c;
    std::vector<int64_t> lengths;
    double goal_z, goal_c;
  } complex[] = {
      {"dft_z 4^2", "dft_c 4^2", {4, 4}, 0, 0},
      {"dft_z 8^2", "dft_c 8^2", {8, 8}, 0, 0},
      {"dft_z 64^2", "dft_c 64^2", {64, 64}, .42, .55},
      {"dft_z 256^2", "dft_c 256^2", {256, 256}, .37, .39},
      {"dft_z 1024^2", "dft_c 1024^2", {1024, 1024}, .22, .32},
      {"dft_z 3 x 4096", "dft_c 3 x 4096", {3, 4096}, 0, 0},
      {"dft_z 4^3", "dft_c 4^3", {4, 4, 4}, 0, 0},
      {"dft_z 64^3", "dft_c 64^3", {64, 64, 64}, .37, .43},
      {"dft_z 128^3", "dft_c 128^3", {128, 128, 128}, .26, .26},
      {"dft_z 256^3", "dft_c 256^3", {256, 256, 256}, .22, .23},
  };
  for (const auto& c : complex) {
    add<Z>(c.z, {c.lengths}, c.goal_z);
    add<C>(c.c, {c.lengths}, c.goal_c);
  }
  add_short_lines<Z>("dft_z"), add_short_lines<C>("dft_c");
  add_short_lines<double>("dft_d"), add_short_lines<float>("dft_s");
  add<double>("dft_d 1024^2", {{1024, 1024}}, .28);
  add<double>("dft_d 1024^2 backward", {{1024, 1024}, 1, true}, .28);
  add<double>("dft_d 128^3", {{128, 128, 128}}, .25);
  add<double>("dft_d 128^3 backward", {{128, 128, 128}, 1, true}, .25);
  add<double>("dft_d 8^2", {{8, 8}});
  add<double>("dft_d 10^4", {{10, 10, 10, 10}});
  add<double>("dft_d 100^3", {{100, 100, 100}});
  add<double>("dft_d 100^3 backward", {{100, 100, 100}, 1, true});
  add<float>("dft_s 1024^2", {{1024, 1024}}, .30);
  add<float>("dft_s 1024^2 backward", {{1024, 1024}, 1, true}, .30);
  add<float>("dft_s 128^3", {{128, 128, 128}}, .30);
  add<float>("dft_s 128^3 backward", {{128, 128, 128}, 1, true}, .30);
  add<Z>("dft_z 64 rows of 7", {{7}, 64});
  add<C>("dft_c 64 rows of 7", {{7}, 64});
  add<Z>("dft_z 64 rows of 16", {{16}, 64});
  add<Z>("dft_z 64 rows of 64", {{64}, 64});
  add<Z>("dft_z 64 rows of 256", {{256}, 64});
  add<Z>("dft_z 64 rows of 1000", {{1000}, 64});
  add<Z>("dft_z 64 rows of 1024", {{1024}, 64});
  // Differs from the line above only in its thread count, so the two together show what threads
  // gain.
  add<Z>("dft_z 64 rows of 1024, 4 threads", {{1024}, 64, false, 4});
  add<Z>("dft_z 256^2, 4 threads", {{256, 256}, 1, false, 4});
  add<Z>("dft_z 1024^2, 4 threads", {{1024, 1024}, 1, false, 4});
  add<Z>("dft_z 128^3, 4 threads", {{128, 128, 128}, 1, false, 4});
  add<Z>("dft_z 1024, separate parts", {{1024}, 1, false, 1, true});
  add<C>("dft_c 1024, separate parts", {{1024}, 1, false, 1, true});
  add<Z>("dft_z 256^2, separate parts", {{256, 256}, 1, false, 1, true});
  add<C>("dft_c 256^2, separate parts", {{256, 256}, 1, false, 1, true});
  return 0;
}();

}  // namespace
}  // namespace qel::bench
