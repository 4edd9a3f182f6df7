// Convolutions by direct sums, and through Fourier transforms. The arguments are the taps along
// each dimension.

#include "kernel_api/conv.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

template <class T>
struct Job {
  ConvTask* task = nullptr;
  std::vector<T> x, y, z;
  Job(int mode, int dims, int32_t taps, const int32_t* z_shape) {
    const int32_t x_shape[] = {taps, taps}, start[] = {taps - 1, taps - 1};
    int32_t y_shape[2];
    int64_t nx = 1, ny = 1, nz = 1;
    for (int d = 0; d < dims; ++d) {
      y_shape[d] = z_shape[d] + taps - 1;
      nx *= taps, ny *= y_shape[d], nz *= z_shape[d];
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

// Rates as if the sums were direct.
template <class T, int dims>
void fft(benchmark::State& state) {
  const int32_t line[] = {100000}, image[] = {500, 200};
  Job<T> job(2, dims, state.range(0), dims == 1 ? line : image);
  compute<T>(state, job.operations(), [&] { job(); });
}
BENCHMARK(fft<float, 1>)->Name("conv_fft_float")->Arg(64)->Arg(1000);
BENCHMARK(fft<double, 1>)->Name("conv_fft_double")->Arg(64)->Arg(1000);
BENCHMARK(fft<float, 2>)->Name("conv_fft_2d_float")->Arg(15)->Arg(31);
BENCHMARK(fft<double, 2>)->Name("conv_fft_2d_double")->Arg(15)->Arg(31);

}  // namespace
}  // namespace qel::bench
