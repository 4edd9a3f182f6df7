/*
 * Times updates of a square matrix by two vectors, each through one kernel call on a Problem that
 * lives as long as the run. The amount given to update is the bytes of the matrix that change: all
 * of them for dger, one triangle, about half, for the others.
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level2.hpp"

namespace qel::bench {
namespace {

constexpr int64_t one = 1;
constexpr char upper = 'U';

// A square matrix of doubles or of half as many complex elements, beside two vectors.
template <class T>
struct Problem {
  explicit Problem(int64_t n) : n(n), a(n * n), x(n, T{0.5}), y(n, T{0.25}) {}
  int64_t n;
  std::vector<T> a, x, y;
};

void dger(benchmark::State& state) {
  Problem<double> p(state.range(0));
  // The matrix accumulates over all the calls, so each adds just 1e-9 * 0.5 * 0.25 = 1.25e-10.
  const double alpha = 1e-9;
  update(state, 8.0 * p.n * p.n, [&] {
    qel_blas_avx2_xdger(&p.n, &p.n, &alpha, p.x.data(), &one, p.y.data(), &one, p.a.data(), &p.n);
  });
}
void dsyr2(benchmark::State& state) {
  Problem<double> p(state.range(0));
  const double alpha = 1e-9;
  update(state, 4.0 * p.n * p.n, [&] {
    qel_blas_avx2_xdsyr2(&upper, &p.n, &alpha, p.x.data(), &one, p.y.data(), &one, p.a.data(),
                         &p.n);
  });
}
void zher2(benchmark::State& state) {
  Problem<ComplexDouble> p(state.range(0));
  const ComplexDouble alpha{1e-9, 0};
  update(state, 8.0 * p.n * p.n, [&] {
    qel_blas_avx2_zher2(&upper, &p.n, &alpha, p.x.data(), &one, p.y.data(), &one, p.a.data(), &p.n);
  });
}
BENCHMARK(dger)->Arg(16)->Arg(5000);
BENCHMARK(dsyr2)->Arg(16)->Arg(1000)->Arg(7000);
BENCHMARK(zher2)->Arg(5000);

}  // namespace
}  // namespace qel::bench
