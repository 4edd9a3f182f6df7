/*
 * Times products and updates with symmetric and triangular matrices as a share of GEMM's speed.
 * Nested macros turn a type, a side and a triangle into one benchmark function, whose kernel call
 * becomes the body of a lambda for beside_gemm. The rank updates count half of n * n * k
 * multiply-add pairs for one product and twice that for syr2k, as only one triangle is computed:
 * 5e7 and 1e8 for n = 1000 and k = 100.
 */
#include <algorithm>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"

namespace qel::bench {
namespace {

// How fast an operation is beside our own GEMM, as a share of its speed on the same number of
// floating-point operations. The arguments are the order of the symmetric or triangular matrix and
// the other size of the product.
template <class T, class Gemm, class Work>
void beside_gemm(benchmark::State& state, double operations, Gemm gemm, Work work) {
  // GEMM always runs at this order, whatever the shape of the operation beside it, so its speed is
  // a common yardstick.
  constexpr int64_t n = 512;
  const std::vector<T> a(n * n, T{1}), b(n * n, T{1});
  std::vector<T> c(n * n);
  measure(
      state, operations * flops<T>, "of GEMM",
      [&] {
        // With beta zero, c is overwritten, so repeated probes don't build on each other.
        const T one{1}, zero{};
        const double begin = now();
        gemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
        // The probe returns time and operations, and only their ratio matters. So it need not do
        // as much work as the operation itself, but both must count with the same flops<T>.
        return Probe{now() - begin, flops<T> * n * n * n};
      },
      work);
}

// For products, order belongs to the symmetric or triangular matrix. For rank updates the same two
// numbers are the order of the result and the inner size k.
struct Shape {
  int64_t order, other;
};
Shape shape(const benchmark::State& state) { return {state.range(0), state.range(1)}; }

// A triangle of ones on the diagonal and nothing beside it keeps B as it is.
template <class T>
std::vector<T> unit_matrix(int64_t n) {
  std::vector<T> a(n * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{1};
  return a;
}

// The matrix a stands on the given side, so its order becomes m on the left and n on the right; n
// is whatever m did not take. The pair 2000, 100 gives m = 2000, n = 100 for L and m = 100, n =
// 2000 for R. The argument routine is pasted into the lambda and relies on the local names here:
// m, n, one, a, b, c and order. The argument side must be a string, because its first character is
// read.
#define PRODUCT(name, routine, p, T, side, uplo, share)                                            \
  void name(benchmark::State& state) {                                                             \
    const auto [order, other] = shape(state);                                                      \
    const int64_t m = *side == 'L' ? order : other, n = order + other - m;                         \
    const T one{1};                                                                                \
    const std::vector<T> a = unit_matrix<T>(order);                                                \
    std::vector<T> b(m* n, one), c(m* n);                                                          \
    beside_gemm<T>(state, share * order * order * other, qel_blas_avx2_x##p##gemm, [&] { routine; }); \
  }                                                                                                \
  BENCHMARK(name)->Args({512, 512})->Args({2000, 100});

// A symmetric matrix takes part in full, though one triangle is stored, so the share is 1: 4e8
// multiply-add pairs for 2000, 100. Since a is the identity and beta is one, each call adds one to
// every element of c.
#define SYMM(p, T, side, uplo)                                                                   \
  PRODUCT(p##symm_##side##uplo,                                                                  \
          qel_blas_avx2_x##p##symm(#side, #uplo, &m, &n, &one, a.data(), &order, b.data(), &m, \
                                   &one, c.data(), &m),                                          \
          p, T, #side, #uplo, 1.0)
// Half of the matrix is zero, so the share is 0.5: 2e8 pairs for 2000, 100. The result replaces b,
// which stays all ones because a is the identity. The second "N" says that the diagonal is not
// implied to be one, so it is read from a.
#define TRIANGULAR(routine, p, T, side, uplo)                                                   \
  PRODUCT(p##routine##_##side##uplo,                                                            \
          qel_blas_avx2_x##p##routine(#side, #uplo, "N", "N", &m, &n, &one, a.data(), &order, \
                                      b.data(), &m),                                            \
          p, T, #side, #uplo, 0.5)
// Both triangles are run on both sides for trmm and trsm, but symm only with the lower one on the
// left and the upper one on the right.
#define PRODUCTS(p, T)                                               \
  SYMM(p, T, L, L)                                                   \
  SYMM(p, T, R, U)                                                   \
  TRIANGULAR(trmm, p, T, L, L)                                       \
  TRIANGULAR(trmm, p, T, L, U)                                       \
  TRIANGULAR(trmm, p, T, R, L)                                       \
  TRIANGULAR(trmm, p, T, R, U)                                       \
  TRIANGULAR(trsm, p, T, L, L)                                       \
  TRIANGULAR(trsm, p, T, L, U)                                       \
  TRIANGULAR(trsm, p, T, R, L)                                       \
  TRIANGULAR(trsm, p, T, R, U)
QEL_FOR_SDCZ(PRODUCTS)

#define UPDATE(name, p, T, products, routine)                                              \
  void name(benchmark::State& state) {                                                     \
    const auto [n, k] = shape(state);                                                      \
    const T one{1};                                                                        \
    const std::vector<T> a(n* k, one), b(n* k, one);                                       \
    std::vector<T> c(n* n);                                                                \
    beside_gemm<T>(state, products * 0.5 * n * n * k, qel_blas_avx2_x##p##gemm, [&] { routine; }); \
  }                                                                                        \
  BENCHMARK(name)->Args({512, 512})->Args({1000, 100});
#define UPDATES(p, T)                                                                           \
  UPDATE(p##syrk, p, T, 1,                                                                      \
         qel_blas_avx2_x##p##syrk("L", "N", &n, &k, &one, a.data(), &n, &one, c.data(), &n))  \
  UPDATE(p##syrk_pst, p, T, 1,                                                                  \
         qel_blas_avx2_##p##syrk_pst("L", "N", &n, &k, &one, a.data(), &n, &one, c.data(), &n)) \
  UPDATE(p##syr2k, p, T, 2,                                                                     \
         qel_blas_avx2_x##p##syr2k("U", "N", &n, &k, &one, a.data(), &n, b.data(), &n, &one,  \
                                   c.data(), &n))
QEL_FOR_SDCZ(UPDATES)

}  // namespace
}  // namespace qel::bench
