// Sine and cosine transforms of one line. Their limit is the real Fourier transform of as many
// values.

#include "kernel_api/trig.hpp"

#include "bench/support.hpp"
#include "dft/line/line.hpp"

namespace qel::bench {
namespace {

// A real transform of n values gives n / 2 + 1 complex ones, the rest following by symmetry: 501
// for n = 1000 and 500 for n = 999. The object owns its buffers and is itself the probe that
// measure calls.
template <class C>
struct RealDft {
  explicit RealDft(int64_t n) : in(elements<Real<C>>(n)), out(elements<C>(n / 2 + 1)) {
    make_line(n, memory, &line);
    work = elements<char>(line.work_bytes);
  }
  Probe operator()() const {
    // A single short transform would be hard to time, so 20 are timed together and reported as an
    // amount of 20.
    constexpr int times = 20;
    const double begin = now();
    for (int i = 0; i < times; ++i) {
      line.forward_row(in.get(), out.get(), 1, work.get());
      benchmark::ClobberMemory();
    }
    return {now() - begin, times};
  }
  // The line is made with this memory, so it is declared first and destroyed last.
  dft::Memory memory;
  dft::RealLine<C> line{};
  std::unique_ptr<Real<C>[], Free> in;
  std::unique_ptr<C[], Free> out;
  std::unique_ptr<char[], Free> work;
};

// A call runs forward and backward on the same f, hence the amount of 2 DFTs; init and commit stay
// outside the timing. The probe goes in by std::cref, since its unique_ptr members can't be
// copied. The goal asks for 0.4 of the speed of the real DFT. Type 0 alone also runs at 2294 = 2 *
// 31 * 37, whose large prime factors 750 and 1000 don't have.
#define TRANSFORM(p, T, C)                                                                     \
  void trig_##p(benchmark::State& state) {                                                     \
    const int64_t type = state.range(0), n = state.range(1);                                   \
    const auto f = elements<T>(n + 1);                                                         \
    TrigParams params;                                                                         \
    T reals[2];                                                                                \
    void* handle;                                                                              \
    int64_t status;                                                                            \
    qel_pdett_avx2_##p##_init_trig_transform(&n, &type, &params, reals, &status);              \
    qel_pdett_avx2_##p##_commit_trig_transform(f.get(), &handle, &params, reals, &status);     \
    const RealDft<C> dft(n);                                                                   \
    measure(state, 2, "DFTs", std::cref(dft), [&] {                                            \
      qel_pdett_avx2_##p##_forward_trig_transform(f.get(), &handle, &params, reals, &status);  \
      qel_pdett_avx2_##p##_backward_trig_transform(f.get(), &handle, &params, reals, &status); \
    });                                                                                        \
    set_goal(state, .4);                                                                       \
    qel_pdett_avx2_free_trig_transform(&handle, &params, &status);                             \
  }                                                                                            \
  BENCHMARK(trig_##p)->ArgsProduct({{0, 1, 2, 3, 4, 5}, {750, 999, 1000}})->Args({0, 2294});
TRANSFORM(s, float, ComplexFloat)
TRANSFORM(d, double, ComplexDouble)

}  // namespace
}  // namespace qel::bench
