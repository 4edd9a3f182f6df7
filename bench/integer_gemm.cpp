// Products of small integers beside those in single precision of the same size: what counts is that
// they are faster.

#include "kernel_api/integer_gemm.hpp"

#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

template <class A, class B, class Entry>
void gemm(benchmark::State& state, Entry entry) {
  const int64_t m = state.range(1), n = state.range(2), k = state.range(3);
  // The argument is twice alpha so that it can be an integer: 2 gives alpha 1 with beta 0, a plain
  // product, and 1 gives alpha 0.5 with beta 1, which brings in scaling and accumulation.
  const float alpha = state.range(4) / 2.f, beta = alpha == 1 ? 0 : 1;
  const float one = 1;
  std::vector<float> x(m * k, one), y(k * n, one), z(m * n, one);
  std::vector<A> a(m * k, 1);
  std::vector<B> b(k * n, 1);
  std::vector<int32_t> c(m * n, 1);
  const A ao = 0;
  const std::make_signed_t<B> bo = 0;
  // The setting outlives this benchmark, so the former value is kept here and put back at the end.
  const int32_t before = qel_core_set_vnni(state.range(0));
  // The reference uses the same sizes, alpha and beta as the integer product and returns its own
  // time and operations, so the two speeds can be compared.
  const auto sgemm = [&] {
    const double begin = now();
    qel_blas_avx2_xsgemm("N", "N", &m, &n, &k, &alpha, x.data(), &m, y.data(), &k, &beta, z.data(),
                         &m);
    return Probe{now() - begin, 2.0 * m * n * k};
  };
  measure(state, 2.0 * m * n * k, "GOp/s beside SGEMM", sgemm, [&] {
    entry("N", "N", nullptr, &m, &n, &k, &alpha, a.data(), &m, &ao, b.data(), &k, &bo, &beta,
          c.data(), &m, nullptr);
  });
  qel_core_set_vnni(before);
}
void gemm_s16s16s32(benchmark::State& state) {
  gemm<int16_t, int16_t>(state, qel_blas_avx2_xgemm_s16s16s32);
}
void gemm_s8u8s32(benchmark::State& state) {
  gemm<int8_t, uint8_t>(state, qel_blas_avx2_xgemm_s8u8s32);
}

// Without and with dot products; sizes; twice alpha.
void sizes(benchmark::internal::Benchmark* rows) {
  for (const int vnni : {0, 2}) {
    rows->Args({vnni, 1000, 1000, 1000, 2});
    rows->Args({vnni, 1000, 1000, 1000, 1});
    rows->Args({vnni, 100, 100, 100, 2});
    rows->Args({vnni, 23, 1000, 1000, 2});
  }
}
BENCHMARK(gemm_s16s16s32)->Apply(sizes);
BENCHMARK(gemm_s8u8s32)->Apply(sizes);

void gemv_s8u8s32(benchmark::State& state) {
  // Elements of the matrix take one byte, so this m makes it fill in_memory bytes, rounded down to
  // whole rows of 8192. The leading dimension passed below is n, which means that a row is
  // contiguous.
  const int64_t n = 8192, m = in_memory / n, one = 1;
  const float alpha = 1, beta = 0;
  std::vector<int8_t> a(m * n, 1);
  std::vector<uint8_t> x(n, 1);
  std::vector<int32_t> y(m);
  read(state, m * n, [&] {
    qel_blas_avx2_xgemv_s8u8s32(nullptr, nullptr, &m, &n, &alpha, a.data(), &n, nullptr, x.data(),
                                nullptr, nullptr, &beta, y.data(), &one, nullptr, 0);
  });
}
BENCHMARK(gemv_s8u8s32);

}  // namespace
}  // namespace qel::bench
