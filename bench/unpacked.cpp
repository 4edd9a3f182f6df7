/*
 * Times triangular solves and triangular products with the triangle on the left or on the right of
 * a block. Both benchmarks read their arguments as order, lines and side, build the operands, and
 * hand compute the work of one run and the call itself. b is not filled again between runs, so
 * each one starts from the result of the last; alpha has to stay 1 for that, like the diagonal.
 */
#include "blas/level3/unpacked.hpp"

#include <vector>

#include "bench/support.hpp"
#include "blas/level3/trmm_direct.hpp"
#include "blas/level3/trsm_recursive.hpp"

namespace qel::bench {
namespace {

// Half a multiply-add per element of the square and line. The triangle is the identity, so that
// solving again and again stays in range.
template <class T>
void trsm(benchmark::State& state) {
  const int64_t order = state.range(0), lines = state.range(1);
  const Side side = state.range(2) ? Side::right : Side::left;
  // n is whichever of the two sizes m is not. Order 12 with 100 lines gives 12 by 100 on the left
  // and 100 by 12 on the right, so the triangle fits its side.
  const int64_t m = side == Side::left ? order : lines, n = order + lines - m;
  std::vector<T> a(order * order), b(m * n, T{1});
  // A step of order + 1 walks down the diagonal: elements 0, 5, 10 and 15 for order 4. The rest
  // stays zero from the vector.
  for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = T{1};
  compute<T>(state, flops<T> / 2 * order * order * lines, [&] {
    trsm_recursive(side, Uplo::lower, Op::none, Diag::non_unit, m, n, T{1}, a.data(), order,
                   b.data(), m);
  });
}
BENCHMARK(trsm<float>)->ArgsProduct({{4, 12, 24, 64}, {1, 4, 100}, {0, 1}});
BENCHMARK(trsm<double>)->ArgsProduct({{4, 12, 24, 64}, {1, 4, 100}, {0, 1}});
BENCHMARK(trsm<ComplexFloat>)->ArgsProduct({{4, 12, 24, 64}, {1, 4, 100}, {0, 1}});
BENCHMARK(trsm<ComplexDouble>)->ArgsProduct({{4, 12, 24, 64}, {1, 4, 100}, {0, 1}});

template <class T>
void trmm(benchmark::State& state) {
  const int64_t order = state.range(0), lines = state.range(1);
  const Side side = state.range(2) ? Side::right : Side::left;
  const int64_t m = side == Side::left ? order : lines, n = order + lines - m;
  std::vector<T> a(order * order), b(m * n, T{1});
  for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = T{1};
  compute<T>(state, flops<T> / 2 * order * order * lines, [&] {
    trmm_direct(side, Uplo::lower, Op::none, Diag::non_unit, m, n, T{1}, a.data(), order, b.data(),
                m);
  });
}
BENCHMARK(trmm<float>)->ArgsProduct({{2, 4, 8, 10}, {4, 40, 400}, {0, 1}});
BENCHMARK(trmm<double>)->ArgsProduct({{2, 4, 8, 10}, {4, 40, 400}, {0, 1}});

}  // namespace
}  // namespace qel::bench
