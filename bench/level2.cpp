/*
 * Times the matrix-vector product, plain and transposed, by the bytes of the matrix it reads.
 * Matrix and vectors are all zeros, so y stays zero although beta is one and each call adds to it.
 */
#include "kernel_api/level2.hpp"

#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// The matrix is read once; everything else stays in the caches.
#define GEMV(p, T, trans)                                                                   \
  void p##gemv_##trans(benchmark::State& state) {                                           \
    const int64_t n = state.range(0), one = 1;                                              \
    const T alpha{1}, beta{1};                                                              \
    std::vector<T> a(n*n), x(n), y(n);                                                      \
    read(state, double(n * n * sizeof(T)), [&] {                                            \
      qel_blas_avx2_x##p##gemv(#trans, &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, \
                               y.data(), &one);                                             \
    });                                                                                     \
  }                                                                                         \
  BENCHMARK(p##gemv_##trans)
// The macro ends in an open registration, so each use adds its own sizes. Order 16 takes 2 KiB,
// order 4096 takes 128 MiB.
GEMV(d, double, N)->Arg(16)->Arg(4096);
// This T is the transposition letter, not the macro's type parameter of that name.
GEMV(d, double, T)->Arg(16)->Arg(4096);
GEMV(z, ComplexDouble, N)->Arg(4096);

}  // namespace
}  // namespace qel::bench
