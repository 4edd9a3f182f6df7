// Convolutions by direct sums, and through Fourier transforms. The arguments are the taps along
// each dimension.

#include "kernel_api/conv.hpp"

#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::bench {
namespace {

template <class T>
struct Job {
  ConvTask* task = nullptr;
  std::vector<T> x, y, z;
  Job(int mode, int dims, int32_t taps, const int32_t* z_shape) {
    int32_t x_shape[2], y_shape[2], start[2];
    int64_t nx = 1, ny = 1, nz = 1;
    for (int d = 0; d < dims; ++d) {
      x_shape[d] = z_shape[d] == 1 ? 1 : taps;
      start[d] = x_shape[d] - 1, y_shape[d] = z_shape[d] + start[d];
      nx *= x_shape[d], ny *= y_shape[d], nz *= z_shape[d];
    }
    x.resize(nx), y.resize(ny), z.resize(nz);
    qel_conv_avx2_newtask(&task, 1, 0, mode, Complex<T> ? 2 : 1, sizeof(Real<T>) == 4 ? 1 : 2, dims,
                          x_shape, y_shape, z_shape);
    qel_conv_avx2_edittask(task, 5, start);
  }
  ~Job() { qel_conv_avx2_deletetask(&task); }
  void operator()(const int32_t* y_stride = nullptr) {
    qel_conv_avx2_exec(task, x.data(), nullptr, y.data(), y_stride, z.data(), nullptr);
  }
  double operations() const { return (Complex<T> ? 8. : 2.) * x.size() * z.size(); }
};

// Shares of the peak of a multiplication and an addition apart, for real numbers.
template <class T, int dims>
void direct(benchmark::State& state) {
  const int32_t line[] = {100000}, image[] = {500, 200};
  Job<T> job(1, dims, state.range(0), dims == 1 ? line : image);
  compute<T>(state, job.operations(), [&] { job(); });
}
#define DIRECT(T)                                                                 \
  BENCHMARK(direct<T, 1>)->Name("conv_" #T)->Arg(5)->Arg(16)->Arg(64)->Arg(1000); \
  BENCHMARK(direct<T, 2>)->Name("conv_2d_" #T)->Arg(5)->Arg(15)->Arg(31);
DIRECT(float)
DIRECT(double)
DIRECT(ComplexFloat)
DIRECT(ComplexDouble)

// Three by three taps for rows of four results.
template <class T>
void narrow(benchmark::State& state) {
  const int32_t image[] = {4, 25000};
  Job<T> job(1, 2, 3, image);
  compute<T>(state, job.operations(), [&] { job(); });
}
BENCHMARK(narrow<float>)->Name("conv_narrow_float");
BENCHMARK(narrow<double>)->Name("conv_narrow_double");

// 64 taps over an array that is stored backwards, which is copied first.
template <class T>
void strided(benchmark::State& state) {
  const int32_t line[] = {100000}, back = -1;
  Job<T> job(1, 1, 64, line);
  compute<T>(state, job.operations(), [&] { job(&back); });
}
BENCHMARK(strided<float>)->Name("conv_strided_float");
BENCHMARK(strided<double>)->Name("conv_strided_double");

// Real transforms of one length per dimension, there and back.
template <class T>
class Transforms {
 public:
  explicit Transforms(const std::vector<int64_t>& n) {
    (sizeof(T) == 4 ? qel_dft_avx2_dfti_create_srmd : qel_dft_avx2_dfti_create_drmd)(
        &d_, n.size(), n.data(), nullptr);
    d_->config.placement = DFT_OUT_OF_PLACE;
    int64_t all = 1, half = 1;
    for (size_t k = 0; k < n.size(); ++k) {
      d_->config.dims[k].input_stride = all, d_->config.dims[k].output_stride = half;
      all *= n[k], half *= k ? n[k] : n[k] / 2 + 1;
    }
    d_->config.thread_limit = 1;
    d_->methods->commit(d_);
    signal_ = elements<T>(all), spectrum_ = elements<T>(2 * half);
  }
  ~Transforms() { d_->methods->destroy(d_); }
  double seconds(int times) {
    const double begin = now();
    for (int i = 0; i < times; ++i)
      d_->compute_forward(d_, signal_.get(), spectrum_.get(), nullptr, nullptr);
    return now() - begin;
  }

 private:
  DftDescriptor* d_;
  std::unique_ptr<T[], Free> signal_, spectrum_;
};

// Beside the transforms that it takes: one of the taps, and two of each block. In one dimension
// blocks are 8 times as long as the taps, but not shorter than 1024. Rates as if the sums were
// direct.
template <class T, int dims>
void fft(benchmark::State& state) {
  const int32_t line[] = {100000}, image[] = {500, 200}, taps = state.range(0);
  Job<T> job(2, dims, taps, dims == 1 ? line : image);
  std::vector<int64_t> n;
  if (dims == 1)
    n = {dft::good_length(std::max(1024, 8 * taps), 4)};
  else
    for (const int64_t m : image) n.push_back(dft::good_length(m + taps - 1, 4));
  const int blocks = dims == 1 ? (line[0] - 1) / (n[0] - taps + 1) + 1 : 1;
  Transforms<T> transforms(n);
  const auto probe = [&] { return Probe{transforms.seconds(1 + 2 * blocks), job.operations()}; };
  qel_core_set_threads(1);
  measure(state, job.operations(), "GFlop/s", probe, [&] { job(); });
  qel_core_set_threads(0);
  set_goal(state, 1 / 1.4);
}
// Beside the same task in another mode, or on another number of threads.
template <class T>
void beside(benchmark::State& state, Job<T>& job, int threads, Job<T>& other, int other_threads) {
  const auto probe = [&] {
    qel_core_set_threads(other_threads);
    const double begin = now();
    other();
    const double seconds = now() - begin;
    qel_core_set_threads(threads);
    return Probe{seconds, job.operations()};
  };
  probe();
  measure(state, job.operations(), "GFlop/s", probe, [&] { job(); });
  qel_core_set_threads(0);
  set_goal(state, .9);
}
// The automatic mode beside direct sums. The arguments are the taps and two lengths, of which the
// second may be missing.
template <class T>
void automatic(benchmark::State& state) {
  const int32_t taps = state.range(0), n[] = {int32_t(state.range(1)), int32_t(state.range(2))};
  const int dims = n[1] ? 2 : 1;
  Job<T> job(0, dims, taps, n), direct(1, dims, taps, n);
  beside(state, job, 1, direct, 1);
}
#define AUTOMATIC(T)               \
  BENCHMARK(automatic<T>)          \
      ->Name("conv_automatic_" #T) \
      ->Args({64, 500, 0})         \
      ->Args({64, 1, 500})         \
      ->Args({10, 256, 256})       \
      ->Args({12, 2000, 2000});
AUTOMATIC(float)
AUTOMATIC(double)
// Images on four threads beside one.
template <class T>
void threads(benchmark::State& state) {
  const int32_t n[] = {int32_t(state.range(0)), int32_t(state.range(0))};
  Job<T> job(2, 2, 31, n);
  beside(state, job, 4, job, 1);
}
BENCHMARK(threads<float>)->Name("conv_threads_float")->Arg(256)->Arg(1000);
BENCHMARK(threads<double>)->Name("conv_threads_double")->Arg(256)->Arg(1000);

BENCHMARK(fft<float, 1>)->Name("conv_fft_float")->Arg(64)->Arg(1000);
BENCHMARK(fft<double, 1>)->Name("conv_fft_double")->Arg(64)->Arg(1000);
BENCHMARK(fft<float, 2>)->Name("conv_fft_2d_float")->Arg(15)->Arg(31);
BENCHMARK(fft<double, 2>)->Name("conv_fft_2d_double")->Arg(15)->Arg(31);

}  // namespace
}  // namespace qel::bench
