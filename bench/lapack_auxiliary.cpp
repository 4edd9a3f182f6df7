/*
 * Times plane rotations applied to a matrix and matrix norms, both against the speed of memory.
 * The rotations work in place and count as an update of the whole matrix, while norms only read
 * it, or one triangle for the symmetric case. Benchmark arguments are integers, so the letter of a
 * norm travels as its character code and is turned back into a char before the call. Each norm
 * goes to DoNotOptimize, which keeps the result in use.
 */
#include "kernel_api/lapack_auxiliary.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Every rotation reads and writes its two rows; together they are one pass over the matrix.
#define SEQUENCE(name, T)                                                                 \
  void name(benchmark::State& state) {                                                    \
    const int64_t n = state.range(0);                                                     \
    const std::vector<Real<T>> c(n, Real<T>(0.8)), s(n, Real<T>(0.6));                    \
    std::vector<T> a(n* n, T{1});                                                         \
    update(state, n* n * sizeof(T),                                                       \
           [&] { qel_lapack_ps_avx2_##name(&n, &n, c.data(), s.data(), a.data(), &n); }); \
  }                                                                                       \
  BENCHMARK(name)->Arg(40)->Arg(1000);
// The cosine 0.8 and sine 0.6 satisfy 0.64 + 0.36 = 1, so the rotations keep the length of each
// column and the matrix can be rotated again and again without growing or fading.
SEQUENCE(dlasr_lvf, double)
SEQUENCE(dlasr_ltf, double)
SEQUENCE(dlasr_lbf, double)
SEQUENCE(slasr_lvf, float)
SEQUENCE(zlasr_lvf, ComplexDouble)

#define NORM(name, T)                                                              \
  void name(benchmark::State& state) {                                             \
    const int64_t n = state.range(0);                                              \
    const char letter = state.range(1);                                            \
    const std::vector<T> a(n* n, T{1});                                            \
    std::vector<Real<T>> work(n);                                                  \
    read(state, n* n * sizeof(T), [&] {                                            \
      benchmark::DoNotOptimize(                                                    \
          qel_lapack_ps_avx2_x##name(&letter, &n, &n, a.data(), &n, work.data())); \
    });                                                                            \
  }                                                                                \
  BENCHMARK(name)->ArgsProduct({{40, 4000}, {'M', 'O', 'I', 'F'}});
NORM(dlange, double)
NORM(slange, float)
NORM(clange, ComplexFloat)
NORM(zlange, ComplexDouble)

void dlansy(benchmark::State& state) {
  const int64_t n = state.range(0);
  const std::vector<double> a(n * n, 1);
  std::vector<double> work(n);
  // Only the upper triangle with its diagonal counts: 820 elements, or 6560 bytes, for n = 40.
  read(state, n * (n + 1) / 2 * sizeof(double), [&] {
    benchmark::DoNotOptimize(qel_lapack_ps_avx2_xdlansy("O", "U", &n, a.data(), &n, work.data()));
  });
}
// 4003 is no multiple of the four doubles in an AVX2 register, so full columns leave a remainder
// there that 4000 doesn't.
BENCHMARK(dlansy)->Arg(40)->Arg(1000)->Arg(4000)->Arg(4003);

}  // namespace
}  // namespace qel::bench
