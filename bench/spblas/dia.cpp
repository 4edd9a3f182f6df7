/*
 * Times products and triangular solves with matrices stored by diagonals, on arrays that fill
 * about 256 MiB together. Lists of kernels drive it: each is expanded once to declare the
 * functions and again to define and register the benchmarks. A benchmark turns its argument into
 * distances of diagonals, builds a Problem that owns matrix and vectors, and passes pointers into
 * it to the kernel. Runs on one vector are compared with a plain read; runs on eight columns are
 * compared with eight calls of the one-vector kernel, so their share is a speedup.
 */
#include <string_view>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/spblas.hpp"

// Kernel, element type, how many diagonals and the goal for them, beyond the caches with one
// vector.
#define FOR_PRODUCTS(M)                                              \
  M(dia_d, qel_spblas_avx2_ddia1ng__f__, double, 7, 0.70)            \
  M(dia_s, qel_spblas_avx2_sdia1ng__f__, float, 7, 0.70)             \
  M(dia_z, qel_spblas_avx2_zdia1ng__f__, ComplexDouble, 7, 0.55)     \
  M(dia_c, qel_spblas_avx2_cdia1ng__f__, ComplexFloat, 7, 0.55)      \
  M(dia_d_triangular, qel_spblas_avx2_ddia1ttlnf__, double, 7, 0.70) \
  M(dia_d_symmetric, qel_spblas_avx2_ddia1nslnf__, double, 4, 0.50)
#define FOR_SOLVES(M)                                   \
  M(dia_d_solve, qel_spblas_avx2_ddia1ntluf__svout_seq) \
  M(dia_d_solve_backwards, qel_spblas_avx2_ddia1ttluf__svout_seq)
// The list gives a name without its ending, and the ending for one vector or for many is pasted on
// here. Count and goal fall into the dots, as declarations have no use for them.
#define DECLARE_PRODUCT(name, function, T, ...)                                 \
  QEL_KERNEL_FUNCTION(void, function##mvout_par, QEL_DIA_MVOUT_PAR(T, int64_t)) \
  QEL_KERNEL_FUNCTION(void, function##mmout_par, QEL_DIA_MMOUT_PAR(T, int64_t))
#define DECLARE_SOLVE(name, function) \
  QEL_KERNEL_FUNCTION(void, function, QEL_DIA_SVOUT_SEQ(double, int64_t))
FOR_PRODUCTS(DECLARE_PRODUCT)
FOR_SOLVES(DECLARE_SOLVE)

namespace qel::bench {
namespace {

// So many diagonals, the main one last or in the middle; the others 1, 100 and 10,000 apart.
std::vector<int64_t> distances(int64_t count, bool lower) {
  std::vector<int64_t> all;
  for (int64_t g = 0; g < count; ++g) {
    const int64_t place = g - (lower ? count - 1 : count / 2), far = std::abs(place);
    // Seven diagonals in the middle form give -10000, -100, -1, 0, 1, 100, 10000; in the lower
    // form -40000, -30000, -20000, -10000, -100, -1, 0. Both ascend.
    const int64_t distance = far == 0 ? 0 : far == 1 ? 1 : far == 2 ? 100 : 10000 * (far - 2);
    all.push_back(place < 0 ? -distance : distance);
  }
  return all;
}

template <class T>
struct Problem {
  // Members are initialized in the order of their declaration, and count, n and the arrays each
  // build on earlier ones, so that order must stay. For 7 diagonals of double and one column, n is
  // 2^28 / 9 / 8 = 3728270. Elements of zero keep y at zero however often a kernel updates it.
  Problem(std::vector<int64_t> distances, int64_t columns)
      : distance(std::move(distances)),
        count(distance.size()),
        n(in_memory / (count + 2 * columns) / sizeof(T)),
        value(n * count, T{}),
        x(n * columns, T{1}),
        y(n * columns) {}
  // y counts twice because it is read and written back.
  double bytes() const { return (value.size() + x.size() + 2.0 * y.size()) * sizeof(T); }
  std::vector<int64_t> distance;
  int64_t count, n;
  std::vector<T> value, x, y;
};

template <class T>
void multiply(benchmark::State& state, void (*one)(QEL_DIA_MVOUT_PAR(T, int64_t)), bool lower,
              double goal) {
  Problem<T> p(distances(state.range(0), lower), 1);
  const T alpha{1};
  // The goal belongs to the smaller count of each kernel; runs with 14 or 27 diagonals have none.
  if (p.count <= 7) set_goal(state, goal);
  read(state, p.bytes(), [&] {
    one(nullptr, nullptr, &p.n, &p.n, &alpha, p.value.data(), &p.n, p.distance.data(), &p.count,
        p.x.data(), p.y.data());
  });
}

// Eight columns in one call, as a share of the speed of eight calls.
template <class T>
void multiply_columns(benchmark::State& state, void (*one)(QEL_DIA_MVOUT_PAR(T, int64_t)),
                      void (*many)(QEL_DIA_MMOUT_PAR(T, int64_t)), bool lower) {
  Problem<T> p(distances(state.range(0), lower), 8);
  const T alpha{1};
  const int64_t first = 1, last = 8;
  // One call may take 0.6 of the time of eight calls with many diagonals, and 0.85 with few.
  set_goal(state, p.count > 7 ? 1 / 0.6 : 1 / 0.85);
  const auto singly = [&] {
    const double begin = now();
    for (int64_t j = 0; j < 8; ++j)
      one(nullptr, nullptr, &p.n, &p.n, &alpha, p.value.data(), &p.n, p.distance.data(), &p.count,
          p.x.data() + j * p.n, p.y.data() + j * p.n);
    // Both sides report the same bytes, although eight calls go through the matrix eight times, so
    // the share is purely a ratio of times.
    return Probe{now() - begin, p.bytes()};
  };
  measure(state, p.bytes(), "GB/s", singly, [&] {
    many(&first, &last, &p.n, &p.n, &alpha, p.value.data(), &p.n, p.distance.data(), &p.count,
         p.x.data(), &p.n, nullptr, p.y.data(), &p.n);
  });
}

// Goes by the letters of the kernel's name: ttlnf and nslnf hold "ln", ng__f__ does not. A new
// kernel in the list gets its layout of diagonals from this test.
constexpr bool lower(std::string_view function) { return function.find("ln") != function.npos; }
// A symmetric matrix stores half: 4 stand for 7 diagonals and 14 for 27.
#define PRODUCT(name, function, T, count, goal)                                             \
  void name(benchmark::State& state) {                                                      \
    multiply<T>(state, function##mvout_par, lower(#function), goal);                        \
  }                                                                                         \
  void name##_columns(benchmark::State& state) {                                            \
    multiply_columns<T>(state, function##mvout_par, function##mmout_par, lower(#function)); \
  }                                                                                         \
  BENCHMARK(name)->Arg(count)->Arg(count == 4 ? 14 : 27);                                   \
  BENCHMARK(name##_columns)->Arg(count)->Arg(count == 4 ? 14 : 27);
FOR_PRODUCTS(PRODUCT)

// Below the diagonal, the nearest at the given distance.
void solve(benchmark::State& state, void (*solve)(QEL_DIA_SVOUT_SEQ(double, int64_t))) {
  const int64_t nearest = state.range(0), first = 1;
  // The main diagonal is not stored. A nearest of 1 gives -10000, -1001, -1, and 1000 gives
  // -10000, -2000, -1000, ascending in either case.
  Problem<double> p({-10000, -1000 - nearest, -nearest}, 1);
  // Elements closer together than `nearest` do not depend on each other, so a distance of 32 or
  // more lets several be solved at once.
  if (nearest >= 32) set_goal(state, 0.45);
  // x takes no part in a solve, so its bytes are taken off again.
  read(state, p.bytes() - p.n * sizeof(double),
       [&] { solve(&p.n, p.value.data(), &p.n, p.distance.data(), p.y.data(), &first, &p.count); });
}
#define SOLVE(name, function)                                    \
  void name(benchmark::State& state) { solve(state, function); } \
  BENCHMARK(name)->Arg(1)->Arg(32)->Arg(1000);
FOR_SOLVES(SOLVE)

}  // namespace
}  // namespace qel::bench
