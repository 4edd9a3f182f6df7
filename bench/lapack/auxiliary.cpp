/*
 * Measures helper kernels of LAPACK: sequences of plane rotations, matrix norms, and reflectors
 * applied to a matrix or a few vectors. Norms go through `read` and most updates through `update`,
 * both with the bytes of one pass, while the pairwise reflectors give `compute` a count of
 * operations. Updates work on the same buffer again and again without restoring it, so their
 * factors have to keep its values bounded.
 */
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/lapack_auxiliary.hpp"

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
  BENCHMARK(name)->Arg(1000);
// The cosine 0.8 and sine 0.6 satisfy 0.64 + 0.36 = 1, so a rotation preserves lengths and
// repeated calls do not make the values grow.
SEQUENCE(dlasr_lvf, double)
SEQUENCE(dlasr_ltf, double)
SEQUENCE(dlasr_lbf, double)
SEQUENCE(slasr_lvf, float)
SEQUENCE(zlasr_lvf, ComplexDouble)

template <class T, class Norm>
void norm(benchmark::State& state, Norm norm, char letter) {
  const int64_t n = state.range(0);
  const std::vector<T> a(n * n, T{1});
  std::vector<Real<T>> work(n);
  // One pass over the whole matrix: 4000 * 4000 * 8 bytes, or 128 MB, in double precision. `work`
  // has a place for each row, which LAPACK requires for the infinity norm.
  read(state, n * n * sizeof(T),
       [&] { benchmark::DoNotOptimize(norm(&letter, &n, &n, a.data(), &n, work.data())); });
}
#define NORM(p, T, letter)                                    \
  void p##lange_##letter(benchmark::State& state) {           \
    norm<T>(state, qel_lapack_ps_avx2_x##p##lange, *#letter); \
  }                                                           \
  BENCHMARK(p##lange_##letter)->Arg(4000);
NORM(d, double, M)
NORM(d, double, O)
NORM(d, double, I)
NORM(d, double, F)
NORM(s, float, O)
NORM(c, ComplexFloat, O)
NORM(z, ComplexDouble, O)
BENCHMARK(dlange_M)->Arg(1)->Arg(32);

void dlansy(benchmark::State& state) {
  const int64_t n = state.range(0);
  const std::vector<double> a(n * n, 1);
  std::vector<double> work(n);
  // Only one triangle with its diagonal counts as read: n = 1000 gives 500500 elements, not a
  // million.
  read(state, n * (n + 1) / 2 * sizeof(double), [&] {
    benchmark::DoNotOptimize(qel_lapack_ps_avx2_xdlansy("O", "U", &n, a.data(), &n, work.data()));
  });
}
BENCHMARK(dlansy)->Arg(1000)->Arg(4000);

// A reflector of the given order on 500 columns or rows.
template <class T, class Apply>
void reflector(benchmark::State& state, char side, Apply apply) {
  const int64_t order = state.range(0), count = 500;
  const int64_t m = side == 'L' ? order : count, n = side == 'L' ? count : order;
  const std::vector<T> v(order, T{1});
  std::vector<T> c(m * n, T{1});
  // As v is all ones, its squared length is the order, and tau is 2 over that. At order 3 a column
  // of ones sums to 3, times 2/3 is 2, and 1 - 2 = -1: the entries merely change sign with each
  // call.
  const T tau{Real<T>(2) / order};  // orthogonal: nothing grows or fades away
  // No workspace is passed: LAPACK's routine does not use it at orders below 11, and those
  // registered are 3 and 8.
  update(state, m * n * sizeof(T),
         [&] { apply(&side, &m, &n, v.data(), &tau, c.data(), &m, nullptr); });
}
void dlarfx_left(benchmark::State& state) {
  reflector<double>(state, 'L', qel_lapack_ps_avx2_dlarfx);
}
void dlarfx_right(benchmark::State& state) {
  reflector<double>(state, 'R', qel_lapack_ps_avx2_dlarfx);
}
void clarfx_left(benchmark::State& state) {
  reflector<ComplexFloat>(state, 'L', qel_lapack_ps_avx2_clarfx);
}
BENCHMARK(dlarfx_left)->Arg(3)->Arg(8);
BENCHMARK(dlarfx_right)->Arg(3)->Arg(8);
BENCHMARK(clarfx_left)->Arg(3)->Arg(8);

void drot3(benchmark::State& state) {
  const int64_t n = 500;
  std::vector<double> a(3 * n, 1);
  const double tau = 2. / 3, one = 1;
  // The three vectors of 500 lie one after another in `a`, starting at 0, 500 and 1000. tau is 2
  // over their number, the same ratio that `reflector` uses at order 3.
  double *const x = a.data(), *const y = x + n, *const w = y + n;
  update(state, 3 * n * sizeof(double), [&] {
    qel_lapack_ps_avx2_drot3(&n, x, nullptr, y, nullptr, w, nullptr, &tau, &one, &one);
  });
}
BENCHMARK(drot3);

// Eight operations for each element beside the first and the last column.
#define REFLECT_PAIRWISE(name, T)                                                       \
  void name(benchmark::State& state) {                                                  \
    const int64_t n = 64, m = state.range(0);                                           \
    std::vector<T> v(2 * n, T{1});                                                      \
    v[0] = v[n] = T{};                                                                  \
    std::vector<T> a(m*(n + 1), T{1});                                                  \
    compute<T>(state, 4 * flops<T> * m * (n - 1),                                       \
               [&] { qel_lapack_ps_avx2_##name(a.data(), v.data(), &n, &m, &m, &n); }); \
  }                                                                                     \
  BENCHMARK(name)->Arg(48);
// With n = 64 the matrix has 65 columns, 63 without the first and the last, so 48 rows give 48 *
// 63 = 3024 elements to count. `v` holds two vectors of 64 one after the other, and the first
// element of each, at 0 and 64, is zero.
REFLECT_PAIRWISE(dapply_2hv, double)
REFLECT_PAIRWISE(zapply_2hv, ComplexDouble)

}  // namespace
}  // namespace qel::bench
