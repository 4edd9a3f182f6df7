/*
 * Times the panel kernels used in reducing symmetric and Hermitian matrices to tridiagonal form: a
 * matrix-vector product, a rank-2 update and a rank-2k update. Each driver builds a Panel and
 * passes its trapezoid's size on as bytes or operations. The panel holds ones and the vectors or
 * factors hold zeros, so repeated calls leave every value as it was.
 */
#include "kernel_api/tridiagonal_reduction.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// The kernels take their increments by address, so the constant needs a name.
constexpr int64_t one = 1;

// A lower panel, and vectors or factors beside it.
template <class T>
struct Panel {
  // The vectors' sizes use n and width, so those two must stay declared before a and b.
  explicit Panel(benchmark::State& state)
      : n(state.range(0)), width(state.range(1)), a(n * width, T{1}), b(n * width, T{}) {}
  // The part above the diagonal of the first width columns is left out. For 512 by 32 doubles that
  // is 16384 - 496 = 15888 elements, or 127104 bytes.
  double bytes() const { return 1.0 * sizeof(T) * (n * width - width * (width - 1) / 2); }
  int64_t n, width;
  std::vector<T> a, b;
};

template <class T, class Kernel>
void multiply(benchmark::State& state, Kernel kernel) {
  Panel<T> p(state);
  const T alpha{1};
  std::vector<T> y(p.n);
  read(state, p.bytes(), [&] {
    kernel("L", &p.n, &p.width, &alpha, p.a.data(), &p.n, p.b.data(), &one, &alpha, y.data());
  });
}
template <class T, class Kernel>
void rank2(benchmark::State& state, Kernel kernel) {
  Panel<T> p(state);
  const T alpha{1};
  update(state, p.bytes(), [&] {
    kernel("L", &p.n, &p.width, &alpha, p.b.data(), &one, p.b.data(), &one, p.a.data(), &p.n);
  });
}
template <class T, class Kernel>
void rank2k(benchmark::State& state, Kernel kernel) {
  Panel<T> p(state);
  const T alpha{1};
  // A second copy, so that the two factors are read from separate memory.
  const std::vector<T> b = p.b;
  // Every element of the trapezoid gets two inner products of length width, hence the 2.
  compute<T>(state, 2 * flops<T> * p.width * p.bytes() / sizeof(T), [&] {
    kernel("L", "N", &p.n, &p.width, &p.width, &alpha, p.b.data(), &p.n, b.data(), &p.n, &alpha,
           p.a.data(), &p.n);
  });
}

#define PANELS Args({512, 32})->Args({2048, 64})->Args({8192, 64})
// The name serves both as the benchmark and as the end of the kernel's name; work picks one of the
// three drivers.
#define REDUCTION(T, work, name)                                                    \
  void name(benchmark::State& state) { work<T>(state, qel_lapack_ps_avx2_##name); } \
  BENCHMARK(name)->PANELS;
REDUCTION(double, multiply, dsymv_nb)
REDUCTION(ComplexDouble, multiply, zhemv_nb)
REDUCTION(double, rank2, dsyr2_nb)
REDUCTION(ComplexDouble, rank2, zher2_nb)
REDUCTION(double, rank2k, dsyr2k_nb)
REDUCTION(ComplexFloat, rank2k, cher2k_nb)
REDUCTION(ComplexDouble, rank2k, zher2k_nb)

}  // namespace
}  // namespace qel::bench
