// Solves beside the bare Fourier transforms of the same lines, there and back, in a block that
// stays in the cache.

#include "kernel_api/poisson.hpp"

#include <vector>

#include "bench/support.hpp"
#include "dft/line/line.hpp"

namespace qel::bench {
namespace {

// The yardstick for the solvers: it transforms one small block of lines over and over, so it has
// the arithmetic of the transforms but hardly any traffic to memory.
template <class T>
class Lines {
  using C = std::conditional_t<sizeof(T) == 4, ComplexFloat, ComplexDouble>;
  static constexpr int64_t together = 32 / sizeof(T);  // complex lines for 64 bytes

 public:
  explicit Lines(int64_t n) : block_(elements<C>(n * together)) {
    // Has to come before the next line, because work_bytes is known only once the line is made.
    dft::make_line(n, memory_, &line_);
    work_ = elements<char>(line_.work_bytes);
  }
  // Two lines of numbers travel as a complex one.
  Probe transform(int64_t lines) const {
    const double begin = now();
    // Each round takes 2 * together real lines, forward and back, and a last partial round counts
    // in full. For doubles that is 8 lines, so 1001 lines take 126 rounds.
    for (int64_t i = 0; i < lines; i += 2 * together)
      for (const auto dir : {dft::Dir::forward, dft::Dir::backward})
        line_.columns(dir, together, block_.get(), together, block_.get(), together, 1,
                      work_.get());
    // The amount is 1 because all these lines together stand for one solve.
    return {now() - begin, 1};
  }

 private:
  // Declared before line_, which is made with it, so that it is destroyed after it.
  dft::Memory memory_;
  dft::Line<C> line_{};
  std::unique_ptr<C[], Free> block_;
  std::unique_ptr<char[], Free> work_;
};

// With q = 1 / h^2 solutions are as large as right-hand sides, however often they are solved for.
template <class T>
void solve_rectangle(benchmark::State& state) {
  const int64_t n = state.range(0);
  const T zero = 0, one = 1, q = T(n) * n;
  PdeParams params{};
  // The grid has n + 1 points each way, boundaries included. A single array of zeros serves as the
  // boundary values of all four sides.
  std::vector<T> reals(10 * n), f((n + 1) * (n + 1), 1), side(n + 1);
  const T* const s = side.data();
  void* handle;
  int64_t status;
  // Takes the four routines as arguments, so both precisions go through the same order of calls:
  // init, commit, any number of solves, free. Only the solves are timed.
  const auto run = [&](auto init, auto commit, auto solve, auto free) {
    init(&zero, &one, &zero, &one, &n, &n, "DDDD", &q, &params, reals.data(), &status);
    // Belongs between the two calls: after init, which is handed params too, and before commit.
    // One thread makes the solver comparable with the transforms, which run on the calling thread.
    params.threads = 1;
    commit(f.data(), s, s, s, s, &handle, &params, reals.data(), &status);
    const Lines<T> lines(n);
    // One transform there and back for each of the n + 1 grid lines. The solution replaces f and
    // becomes the right-hand side of the next solve.
    measure(
        state, 1, "solves", [&] { return lines.transform(n + 1); },
        [&] { solve(f.data(), s, s, s, s, &handle, &params, reals.data(), &status); });
    free(&handle, &params, &status);
  };
  // Must be decided at compile time, as the routines of the other precision don't accept pointers
  // to T.
  if constexpr (sizeof(T) == 4)
    run(qel_pdepl_avx2_s_init_helmholtz_2d, qel_pdepl_avx2_s_commit_helmholtz_2d,
        qel_pdepl_avx2_s_helmholtz_2d, qel_pdepl_avx2_free_helmholtz_2d);
  else
    run(qel_pdepl_avx2_d_init_helmholtz_2d, qel_pdepl_avx2_d_commit_helmholtz_2d,
        qel_pdepl_avx2_d_helmholtz_2d, qel_pdepl_avx2_free_helmholtz_2d);
  // The goal is a quarter of the speed of the bare transforms.
  set_goal(state, 1. / 4);
}
template <class T>
void solve_box(benchmark::State& state) {
  const int64_t n = state.range(0);
  const T zero = 0, one = 1, q = T(n) * n;
  PdeParams params{};
  // For n = 128 the grid has 129^3 = 2146689 points, and each of the six faces reads the same 129
  // * 129 zeros.
  std::vector<T> reals(20 * n), f((n + 1) * (n + 1) * (n + 1), 1), side((n + 1) * (n + 1));
  const T* const s = side.data();
  void *xhandle, *yhandle;
  int64_t status;
  const auto run = [&](auto init, auto commit, auto solve, auto free) {
    init(&zero, &one, &zero, &one, &zero, &one, &n, &n, &n, "DDDDDD", &q, &params, reals.data(),
         &status);
    params.threads = 1;
    commit(f.data(), s, s, s, s, s, s, &xhandle, &yhandle, &params, reals.data(), &status);
    const Lines<T> lines(n);
    // Two of the three directions are counted as transforms, each with (n + 1)^2 lines: 33282 for
    // n = 128.
    measure(
        state, 1, "solves", [&] { return lines.transform(2 * (n + 1) * (n + 1)); },
        [&] {
          solve(f.data(), s, s, s, s, s, s, &xhandle, &yhandle, &params, reals.data(), &status);
        });
    free(&xhandle, &yhandle, &params, &status);
  };
  if constexpr (sizeof(T) == 4)
    run(qel_pdepl_avx2_s_init_helmholtz_3d, qel_pdepl_avx2_s_commit_helmholtz_3d,
        qel_pdepl_avx2_s_helmholtz_3d, qel_pdepl_avx2_free_helmholtz_3d);
  else
    run(qel_pdepl_avx2_d_init_helmholtz_3d, qel_pdepl_avx2_d_commit_helmholtz_3d,
        qel_pdepl_avx2_d_helmholtz_3d, qel_pdepl_avx2_free_helmholtz_3d);
  set_goal(state, 1. / 5);
}
// Explicit names replace the template spelling in the table.
BENCHMARK(solve_rectangle<float>)->Name("poisson_2d_float")->Arg(1000)->Arg(1024)->Arg(2048);
BENCHMARK(solve_rectangle<double>)->Name("poisson_2d_double")->Arg(1000)->Arg(1024);
BENCHMARK(solve_box<float>)->Name("poisson_3d_float")->Arg(128);
BENCHMARK(solve_box<double>)->Name("poisson_3d_double")->Arg(128);

}  // namespace
}  // namespace qel::bench
