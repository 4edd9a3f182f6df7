// Small products on the roads made for them, beside the same products on the blocked road: the
// strict mode takes it for every size.

#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "core_api/blas.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

template <class T, class Gemm>
void multiply(benchmark::State& state, core::Mode mode, Gemm gemm) {
  const int64_t n = state.range(0);
  const T one{1};
  const std::vector<T> a(n * n, one), b = a;
  std::vector<T> c = a;
  qel_core_set_mode(mode);
  compute<T>(state, flops<T> * n * n * n, [&] {
    gemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &one, c.data(), &n);
  });
  qel_core_set_mode(core::normal);
}

#define SMALL(p, T, most)                                       \
  void p##gemm_small(benchmark::State& state) {                 \
    multiply<T>(state, core::normal, qel_blas_avx2_x##p##gemm); \
  }                                                             \
  void p##gemm_blocked(benchmark::State& state) {               \
    multiply<T>(state, core::strict, qel_blas_avx2_x##p##gemm); \
  }                                                             \
  BENCHMARK(p##gemm_small)->Arg(4)->Arg(most);                  \
  BENCHMARK(p##gemm_blocked)->Arg(4)->Arg(most);
#define REAL(p, T) SMALL(p, T, 32)
#define COMPLEX(p, T) SMALL(p, T, 10)
QEL_FOR_SD(REAL)
QEL_FOR_CZ(COMPLEX)

// What the way through the core library costs: it binds each kernel by name at its first call.
void dgemm_direct(benchmark::State& state) {
  multiply<double>(state, core::normal, qel_blas_avx2_xdgemm);
}
void dgemm_through_core(benchmark::State& state) {
  multiply<double>(state, core::normal, qel_blas_dgemm);
}
BENCHMARK(dgemm_direct)->Arg(8)->Arg(64);
BENCHMARK(dgemm_through_core)->Arg(8)->Arg(64);

}  // namespace
}  // namespace qel::bench
