/*
 * Measures the matrix-matrix routines other than the general product. OPERATION builds square
 * operands, times one GEMM call on them as the reference, and then measures the routine beside it,
 * so that the result is a share of GEMM's speed on the same machine and operands. SKINNY instead
 * rates symm and trmm by arithmetic alone on a small A: with sizes 8 and 200, A has order 8 and
 * stands on the left, while symm with 200 and 1 puts an A of order 1 on the right.
 */
#include "kernel_api/level3.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Operations on square matrices, with a goal for large ones. The share is that of our own GEMM's
// speed, operation for operation; a triangle needs half of them.
#define OPERATION(name, p, T, products, ...)                                                      \
  void name(benchmark::State& state) {                                                            \
    const int64_t n = state.range(0);                                                             \
    const T one{1};                                                                               \
    std::vector<T> unit(n*n), b(n*n, one), c(n*n); /* a unit matrix keeps B as it is */           \
    for (int64_t i = 0; i < n; ++i) unit[i * (n + 1)] = one;                                      \
    const double operations = flops<T> * n * n * n;                                               \
    const auto gemm = [&] {                                                                       \
      const double begin = now();                                                                 \
      qel_blas_avx2_x##p##gemm("N", "N", &n, &n, &n, &one, unit.data(), &n, b.data(), &n, &one,   \
                               c.data(), &n);                                                     \
      return Probe{now() - begin, operations};                                                    \
    };                                                                                            \
    measure(state, products* operations, "GFlop/s", gemm, [&] { qel_blas_avx2_x##__VA_ARGS__; }); \
    if (n >= 512) set_goal(state, 0.85);                                                          \
  }                                                                                               \
  BENCHMARK(name)->Arg(512)->MinTime(0.2);

// The call is passed as text and expanded inside OPERATION, so n, one, unit, b and c are the
// variables of that macro's body; renaming them there breaks the calls here. The prefix up to the
// x is pasted onto the first token, which must therefore be the bare routine name. With the unit
// matrix as the triangle, both the product and the solve return b unchanged, and no division by
// zero can occur even though the diagonal is read. Half of n^3 multiply-adds are counted,
// 67,108,864 for n = 512.
#define TRIANGULAR(p, T, routine, side)     \
  OPERATION(p##routine##_##side, p, T, 0.5, \
            p##routine(#side, "L", "N", "N", &n, &n, &one, unit.data(), &n, b.data(), &n))
// The fourth argument is the work in units of n^3 multiply-adds. syrk computes one triangle of a
// product and gets 0.5; syr2k computes one triangle of the sum of two products, which makes 1
// again. OPERATION already registers each routine at order 512 with its goal. The further
// BENCHMARK lines register the same function a second time for small orders, which are below 512
// and so run without a goal.
#define OPERATIONS(p, T)                                                                           \
  OPERATION(p##symm, p, T, 1,                                                                      \
            p##symm("L", "L", &n, &n, &one, unit.data(), &n, b.data(), &n, &one, c.data(), &n))    \
  BENCHMARK(p##symm)->Arg(32);                                                                     \
  OPERATION(p##syrk, p, T, 0.5, p##syrk("L", "N", &n, &n, &one, b.data(), &n, &one, c.data(), &n)) \
  OPERATION(p##syr2k, p, T, 1,                                                                     \
            p##syr2k("L", "N", &n, &n, &one, unit.data(), &n, b.data(), &n, &one, c.data(), &n))   \
  BENCHMARK(p##syr2k)->Arg(33)->Arg(100);                                                          \
  TRIANGULAR(p, T, trmm, L)                                                                        \
  TRIANGULAR(p, T, trmm, R)                                                                        \
  TRIANGULAR(p, T, trsm, L)                                                                        \
  BENCHMARK(p##trsm_L)->Arg(15)->Arg(16)->Arg(31)->Arg(32);                                        \
  TRIANGULAR(p, T, trsm, R)
// Each element type gets its own set of functions, told apart by the prefix letter, and the GEMM
// reference uses the same type as the routine beside it.
QEL_FOR_SDCZ(OPERATIONS)

// A small A beside many columns or rows.
#define SKINNY(p, T)                                                                             \
  void p##symm_skinny(benchmark::State& state) {                                                 \
    const int64_t m = state.range(0), n = state.range(1), order = n > 1 ? m : n;                 \
    const T one{1};                                                                              \
    std::vector<T> a(order*order), b(m*n), c(m*n);                                               \
    compute<T>(state, flops<T> * m * n * order, [&] {                                            \
      qel_blas_avx2_x##p##symm(n > 1 ? "L" : "R", "U", &m, &n, &one, a.data(), &order, b.data(), \
                               &m, &one, c.data(), &m);                                          \
    });                                                                                          \
  }                                                                                              \
  BENCHMARK(p##symm_skinny)->Args({8, 200})->Args({32, 200})->Args({200, 1});                    \
  void p##trmm_skinny(benchmark::State& state) {                                                 \
    const int64_t m = state.range(0), n = state.range(1);                                        \
    const T half{0.5};                                                                           \
    std::vector<T> a(m*m), b(m*n);                                                               \
    compute<T>(state, flops<T> * m * n * m / 2, [&] {                                            \
      qel_blas_avx2_x##p##trmm("L", "U", "N", "U", &m, &n, &half, a.data(), &m, b.data(), &m);   \
    });                                                                                          \
  }                                                                                              \
  BENCHMARK(p##trmm_skinny)->Args({8, 200})->Args({32, 200});
QEL_FOR_SDCZ(SKINNY)

}  // namespace
}  // namespace qel::bench
