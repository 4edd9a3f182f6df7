// Complex products by three real ones, and products of a real and a complex matrix, beside the full
// complex product of the same size: unless they are faster they have no use.

#include "kernel_api/mixed_gemm.hpp"

#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

template <class A, class T, class Gemm>
void beside_full(benchmark::State& state, Gemm full, auto gemm) {
  const int64_t n = state.range(0);
  const T one{1};
  const std::vector<A> a(n * n, A{1});
  const std::vector<T> b(n * n, one);
  std::vector<T> c = b;
  const double operations = flops<T> * n * n * n;
  const auto probe = [&] {
    const double begin = now();
    full("N", "N", &n, &n, &n, &one, b.data(), &n, b.data(), &n, &one, c.data(), &n);
    return Probe{now() - begin, operations};
  };
  measure(state, operations, "GFlop/s", probe, [&] {
    gemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &one, c.data(), &n);
  });
  set_goal(state, 1);
}

#define PRODUCT(name, A, p, T)                                                \
  void name(benchmark::State& state) {                                        \
    beside_full<A, T>(state, qel_blas_avx2_x##p##gemm, qel_blas_avx2_##name); \
  }                                                                           \
  BENCHMARK(name)->Arg(100)->Arg(1000);
PRODUCT(xcgemm3m, ComplexFloat, c, ComplexFloat)
PRODUCT(xscgemm, float, c, ComplexFloat)
PRODUCT(xzgemm3m, ComplexDouble, z, ComplexDouble)
PRODUCT(xdzgemm, double, z, ComplexDouble)

}  // namespace
}  // namespace qel::bench
