// Products of narrow elements beside those in single precision of the same size: integers have to
// be faster, and the conversions of the floating-point formats should not show. Products with a
// vector stand beside a plain read of the matrix.

#include "kernel_api/narrow_gemm.hpp"

#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/integer_gemm.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

// The kernels take their scalars by address, so these have to be named objects. As beta, zero
// makes a product overwrite c instead of adding to it.
constexpr float one = 1, zero = 0;

// Measures work, which has to do one product of m rows, n columns and depth k, beside xsgemm on
// matrices of ones of the same sizes. Both sides count the same operations, so the ratio of the
// rates is that of the times per product.
template <class Work>
void beside_sgemm(benchmark::State& state, int64_t m, int64_t n, int64_t k, Work work) {
  // Columns lie one after another without gaps: the leading dimension of a is m and that of b is
  // k.
  const std::vector<float> a(m * k, one), b(k * n, one);
  std::vector<float> c(m * n);
  // A multiplication and an addition for each of the m * n * k terms. The leading double keeps the
  // whole chain in floating point.
  const double operations = 2.0 * m * n * k;
  // Two readings of the clock have to span enough work, so small products are repeated. One of 8
  // by 8 by 8 has 1024 operations and gets 1 + 97 = 98 calls; beyond 1e5 operations the quotient
  // truncates to zero and a single call is left.
  const int64_t calls = 1 + static_cast<int64_t>(1e5 / operations);
  const auto sgemm = [&] {
    const double begin = now();
    for (int64_t i = 0; i < calls; ++i)
      qel_blas_avx2_xsgemm("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k, &zero, c.data(),
                           &m);
    // The time covers all the calls, so the operations have to as well, or small sizes would seem
    // slower than they are.
    return Probe{now() - begin, operations * calls};
  };
  measure(state, operations, "GOp/s", sgemm, work);
}

// Rows, columns and depth; without dot-product instructions (0), with those of AVX-VNNI (1) and of
// AVX-512 (2).
#define INTEGER_GEMM(name, A, B)                                                           \
  void gemm_##name(benchmark::State& state) {                                              \
    const int64_t m = state.range(0), n = state.range(1), k = state.range(2);              \
    const std::vector<A> a(m* k, 1);                                                       \
    const std::vector<B> b(k* n, 1);                                                       \
    std::vector<int32_t> c(m* n);                                                          \
    const A ao = 0;                                                                        \
    const std::make_signed_t<B> bo = 0;                                                    \
    const int32_t form = state.range(3), before = qel_core_set_vnni(form);                 \
    if (core::qel_serv_cpuhasavxvnni() == form)                                            \
      beside_sgemm(state, m, n, k, [&] {                                                   \
        qel_blas_avx2_xgemm_##name("N", "N", nullptr, &m, &n, &k, &one, a.data(), &m, &ao, \
                                   b.data(), &k, &bo, &zero, c.data(), &m, nullptr);       \
      });                                                                                  \
    else                                                                                   \
      state.SkipWithError("the processor has no such instructions");                       \
    if (m == n) set_goal(state, 1);                                                        \
    qel_core_set_vnni(before);                                                             \
  }                                                                                        \
  BENCHMARK(gemm_##name)                                                                   \
      ->Args({8, 8, 8, 0})                                                                 \
      ->Args({16, 16, 16, 0})                                                              \
      ->Args({20, 20, 20, 0})                                                              \
      ->Args({100, 1, 100, 0})                                                             \
      ->Args({1, 100, 100, 0})                                                             \
      ->Args({100, 100, 100, 0})                                                           \
      ->Args({1000, 1000, 1000, 0})                                                        \
      ->Args({1000, 1000, 1000, 1})                                                        \
      ->Args({1000, 1000, 1000, 2});
// The form is requested first and then read back: where the two differ the run is skipped, since
// it would time other instructions under this label. The earlier setting returns at the end, so
// that later benchmarks do not inherit this one. The offset of b has the signed type of the same
// width, int8_t for uint8_t, and both offsets are zero. A goal is set where m equals n, which
// leaves out the shapes with a single row or column.
INTEGER_GEMM(s16s16s32, int16_t, int16_t)
INTEGER_GEMM(s8u8s32, int8_t, uint8_t)

// Small products show their conversions.
void set_goal_for(benchmark::State& state, int64_t order) {
  // Order 32 has to reach 0.7 and order 1000 has to reach 0.9.
  set_goal(state, order < 100 ? 0.7 : 0.9);
}

// Elements are bit patterns in unsigned integers, so the value one has to be passed in its
// encoding; a plain 1 would be a tiny subnormal number. The result is in single precision and is
// overwritten each time, as beta is zero.
#define NARROW_GEMM(name, Bits, bits_of_one)                                                 \
  void gemm_##name(benchmark::State& state) {                                                \
    const int64_t n = state.range(0);                                                        \
    const std::vector<Bits> a(n*n, bits_of_one), b(a);                                       \
    std::vector<float> c(n* n);                                                              \
    beside_sgemm(state, n, n, n, [&] {                                                       \
      qel_blas_avx2_xgemm_##name("N", "N", nullptr, &n, &n, &n, &one, a.data(), &n, nullptr, \
                                 b.data(), &n, nullptr, &zero, c.data(), &n);                \
    });                                                                                      \
    set_goal_for(state, n);                                                                  \
  }                                                                                          \
  BENCHMARK(gemm_##name)->Arg(32)->Arg(1000);
// One has a zero fraction and an exponent equal to the bias. With 10 fraction bits and bias 15
// that is 15 << 10 = 0x3c00, with 7 and 127 it is 0x3f80, with 3 and 7 it is 0x38, and with 2 and
// 15 it is 0x3c.
NARROW_GEMM(f16f16f32, uint16_t, 0x3c00)
NARROW_GEMM(bf16bf16f32, uint16_t, 0x3f80)
NARROW_GEMM(e4m3e4m3f32, uint8_t, 0x38)
NARROW_GEMM(e5m2e5m2f32, uint8_t, 0x3c)

void hgemm(benchmark::State& state) {
  const int64_t n = state.range(0);
  // Alpha and beta are in half precision too, so they are given as bits, not as the float
  // constants above.
  const uint16_t factor = 0x3c00;
  const std::vector<uint16_t> a(n * n, factor), b(a);
  std::vector<uint16_t> c(a);
  beside_sgemm(state, n, n, n, [&] {
    // Beta is one here, so c is read and added to, while the product in single precision beside it
    // overwrites its result.
    qel_blas_avx2_xhgemm("N", "N", &n, &n, &n, &factor, a.data(), &n, b.data(), &n, &factor,
                         c.data(), &n);
  });
  set_goal_for(state, n);
}
BENCHMARK(hgemm)->Arg(32)->Arg(1000);

void gemv_s8u8s32(benchmark::State& state) {
  // The matrix takes about in_memory bytes, one for each element, and m follows from the fixed n.
  // The leading dimension passed below is n, for rows of n elements end to end.
  const int64_t n = 8192, m = in_memory / n, step = 1;
  const std::vector<int8_t> a(m * n, 1);
  const std::vector<uint8_t> x(n, 1);
  std::vector<int32_t> y(m);
  // An element of int8_t is one byte, so m * n is also the number of bytes to read.
  read(state, m * n, [&] {
    qel_blas_avx2_xgemv_s8u8s32(nullptr, nullptr, &m, &n, &one, a.data(), &n, nullptr, x.data(),
                                nullptr, nullptr, &zero, y.data(), &step, nullptr, 0);
  });
}
BENCHMARK(gemv_s8u8s32);

// Not transposed (0) and transposed (1), for short columns and long ones.
#define NARROW_GEMV(name, T, bits, one)                                                          \
  void name(benchmark::State& state) {                                                           \
    const int64_t m = state.range(1), n = in_memory / m / 2, step = 1;                           \
    const T factor = one;                                                                        \
    const std::vector<uint16_t> a(m*n, bits), x(std::max(m, n), bits);                           \
    std::vector<T> y(x.size());                                                                  \
    read(state, 2 * m * n, [&] {                                                                 \
      qel_blas_avx2_x##name(state.range(0) ? "T" : "N", &m, &n, &factor, a.data(), &m, x.data(), \
                            &step, &factor, y.data(), &step);                                    \
    });                                                                                          \
    if (m > 1000) set_goal(state, 0.9);                                                          \
  }                                                                                              \
  BENCHMARK(name)->ArgsProduct({{0, 1}, {1000, 16000}});
// T is the type of y and of both factors: half precision wants the bits 0x3c00 for one, while a
// float result takes a plain 1. Halving in_memory accounts for elements of two bytes. Both vectors
// have the longer of the two lengths, because transposing swaps their roles. Only columns of 16000
// have a goal.
NARROW_GEMV(hgemv, uint16_t, 0x3c00, 0x3c00)
NARROW_GEMV(gemv_bf16bf16f32, float, 0x3f80, 1)

}  // namespace
}  // namespace qel::bench
