// Complex products by three real ones, and products of a real and a complex matrix. All count the
// operations of the full complex product, so the speeds compare with its own in the first rows.

#include "kernel_api/mixed_gemm.hpp"

#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

template <class A, class T, class Gemm>
void multiply(benchmark::State& state, Gemm gemm) {
  const int64_t n = state.range(0);
  const T one{1};
  const std::vector<A> a(n * n, A{1});
  const std::vector<T> b(n * n, one);
  std::vector<T> c = b;
  compute<T>(state, flops<T> * n * n * n, [&] {
    gemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &one, c.data(), &n);
  });
}

#define PRODUCT(name, A, T)                                                           \
  void name(benchmark::State& state) { multiply<A, T>(state, qel_blas_avx2_##name); } \
  BENCHMARK(name)->Arg(100)->Arg(1000);
PRODUCT(xcgemm, ComplexFloat, ComplexFloat)
PRODUCT(xcgemm3m, ComplexFloat, ComplexFloat)
PRODUCT(xscgemm, float, ComplexFloat)
PRODUCT(xzgemm, ComplexDouble, ComplexDouble)
PRODUCT(xzgemm3m, ComplexDouble, ComplexDouble)
PRODUCT(xdzgemm, double, ComplexDouble)

}  // namespace
}  // namespace qel::bench
