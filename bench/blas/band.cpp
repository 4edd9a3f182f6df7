/*
 * Measures matrix-vector products and triangular solves of the AVX2 kernels on band and packed
 * storage. The macros define one benchmark function per routine and element type. Each works out
 * how many elements its storage takes and hands a lambda with the kernel call to over_matrix,
 * which owns the matrix and both vectors and passes the call to read together with the size of the
 * matrix in bytes. The BENCHMARK lines choose the number of diagonals or the order, which arrives
 * as state.range(0).
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel::bench {
namespace {

// The kernels take their arguments by address, so even an increment of 1 needs an object to point
// to.
const int64_t one = 1;

// The matrix is read once, and more is not needed: all speeds are its bytes beside a plain read.
template <class T, class Work>
void over_matrix(benchmark::State& state, int64_t elements, int64_t n, Work work) {
  // All three start as zeros and stay zeros: the products add nothing to y, and the triangular
  // routines write zeros back to x. Repeated runs therefore work on the same data.
  std::vector<T> a(elements), x(n), y(n);
  read(state, elements * sizeof(T), [&] { work(a.data(), x.data(), y.data()); });
}

// A column holds the diagonal and k elements below it, so k = 8 gives ld = 9 and 900,000 elements.
// "U" declares a unit diagonal, which keeps tbsv from dividing by the stored zeros and filling x
// with NaN. Both routines work in place on x, so the last vector stays unnamed.
#define BAND_TRIANGLE(name, T)                                         \
  void name(benchmark::State& state, char trans) {                     \
    const int64_t n = 100'000, k = state.range(0), ld = k + 1;         \
    over_matrix<T>(state, ld * n, n, [&](const T* a, T* x, T*) {       \
      qel_blas_avx2_##name("L", &trans, "U", &n, &k, a, &ld, x, &one); \
    });                                                                \
  }
// A general band has k diagonals on both sides of the main one, so k = 8 needs ld = 17; the
// symmetric form stores one side and needs 9. `symmetric` is the letter pasted into the routine's
// name: s gives dsbmv. `factor` scales both the product and the old y, so y is read as well as
// written.
#define BAND(p, T, symmetric)                                                                      \
  void p##gbmv(benchmark::State& state, char trans) {                                              \
    const int64_t n = 100'000, k = state.range(0), ld = 2 * k + 1;                                 \
    const T factor{1};                                                                             \
    over_matrix<T>(state, ld * n, n, [&](const T* a, const T* x, T* y) {                           \
      qel_blas_avx2_##p##gbmv(&trans, &n, &n, &k, &k, &factor, a, &ld, x, &one, &factor, y, &one); \
    });                                                                                            \
  }                                                                                                \
  void p##symmetric##bmv(benchmark::State& state) {                                                \
    const int64_t n = 100'000, k = state.range(0), ld = k + 1;                                     \
    const T factor{1};                                                                             \
    over_matrix<T>(state, ld * n, n, [&](const T* a, const T* x, T* y) {                           \
      qel_blas_avx2_##p##symmetric##bmv("L", &n, &k, &factor, a, &ld, x, &one, &factor, y, &one);  \
    });                                                                                            \
  }                                                                                                \
  BAND_TRIANGLE(p##tbmv, T) BAND_TRIANGLE(p##tbsv, T)
// Packed columns of a triangle follow each other without gaps, hence no leading dimension: order 8
// takes 36 elements, order 200 takes 20,100.
#define PACKED(p, T, symmetric)                                                          \
  void p##symmetric##pmv(benchmark::State& state) {                                      \
    const int64_t n = state.range(0);                                                    \
    const T factor{1};                                                                   \
    over_matrix<T>(state, n * (n + 1) / 2, n, [&](const T* a, const T* x, T* y) {        \
      qel_blas_avx2_##p##symmetric##pmv("L", &n, &factor, a, x, &one, &factor, y, &one); \
    });                                                                                  \
  }                                                                                      \
  void p##tpsv(benchmark::State& state) {                                                \
    const int64_t n = state.range(0);                                                    \
    over_matrix<T>(state, n * (n + 1) / 2, n, [&](const T* a, T* x, T*) {                \
      qel_blas_avx2_##p##tpsv("L", "N", "U", &n, a, x, &one);                            \
    });                                                                                  \
  }

BAND(d, double, s)
PACKED(d, double, s)
PACKED(z, ComplexDouble, h)

// Diagonals on either side: what a short column costs, and the speed of a long one.
BENCHMARK_CAPTURE(dgbmv, plain, 'N')->Arg(1)->Arg(8)->Arg(64);
BENCHMARK_CAPTURE(dgbmv, transposed, 'T')->Arg(1)->Arg(8)->Arg(64);
// A symmetric matrix is its own transpose, so there is no second variant to capture.
BENCHMARK(dsbmv)->Arg(1)->Arg(8)->Arg(64);
BENCHMARK_CAPTURE(dtbmv, plain, 'N')->Arg(1)->Arg(8)->Arg(64);
BENCHMARK_CAPTURE(dtbmv, transposed, 'T')->Arg(8);
BENCHMARK_CAPTURE(dtbsv, plain, 'N')->Arg(1)->Arg(8)->Arg(64);
BENCHMARK_CAPTURE(dtbsv, transposed, 'T')->Arg(8)->Arg(64);

// In the caches bands count as narrow up to more diagonals.
void cgbmv_cached(benchmark::State& state) {
  // With n = 1000 the matrix takes 17,000 elements or 136 kB for k = 8, and 81,000 or 648 kB for k
  // = 40.
  const int64_t n = 1000, k = state.range(0), ld = 2 * k + 1;
  const ComplexFloat factor{1};
  over_matrix<ComplexFloat>(state, ld * n, n, [&](const auto* a, const auto* x, auto* y) {
    qel_blas_avx2_cgbmv("N", &n, &n, &k, &k, &factor, a, &ld, x, &one, &factor, y, &one);
  });
}
BENCHMARK(cgbmv_cached)->Arg(8)->Arg(20)->Arg(40);

// Orders: what a call costs, within the second cache, beyond the last one.
BENCHMARK(dspmv)->Arg(8)->Arg(200)->Arg(8000);
// Order 8000 means 32,004,000 stored elements, about 512 MB in double complex.
BENCHMARK(zhpmv)->Arg(8000);
BENCHMARK(dtpsv)->Arg(8)->Arg(200)->Arg(8000);
BENCHMARK(ztpsv)->Arg(8000);

}  // namespace
}  // namespace qel::bench
