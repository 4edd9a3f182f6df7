// Lines of one length. A complex transform counts 5 n log2(n) operations, a real one half of that.

#include <cmath>

#include "bench/support.hpp"
#include "dft/line/line.hpp"

namespace qel::bench {
namespace {

// The last entry that does not begin beyond n.
struct Goal {
  // Entries have to stand in ascending order of this, because the search keeps the last match.
  int64_t from;
  double share[2];  // in double and single precision
};
template <class C>
double goal(int64_t n, std::initializer_list<Goal> goals) {
  double share = 0;
  // ComplexFloat has 8 bytes and so picks index 1, ComplexDouble picks index 0. In the table of
  // row, n = 2048 passes the entries 8, 32 and 64 but not 4096, which gives .5 and .48. Below the
  // first entry the share stays 0.
  for (const Goal& g : goals)
    if (n >= g.from) share = g.share[sizeof(C) == 8];
  return share;
}

// For n = 1024 this is 5 * 1024 * 10 = 51200. Other lengths get a fractional logarithm.
double operations(int64_t n) { return 5.0 * n * std::log2(n); }

template <class C>
void row(benchmark::State& state, bool in_place = false) {
  const int64_t n = state.range(0);
  dft::Memory memory;
  dft::Line<C> line;
  make_line(n, memory, &line);
  // In place there is no second array, and the output pointer below is the input itself.
  const auto in = elements<C>(n), out = elements<C>(in_place ? 0 : n);
  // The size of the work space is known only once make_line has filled in the line.
  const auto work = elements<char>(line.work_bytes);
  C* const to = in_place ? in.get() : out.get();
  compute<C>(state, operations(n),
             [&] { line.row(dft::Dir::forward, in.get(), to, 1, work.get()); });
  // True for powers of two only: 1024 & 1023 is 0, but 1000 & 999 is not. Lengths such as 96 and
  // 1009 are timed without a goal.
  if ((n & (n - 1)) == 0)
    set_goal(state, goal<C>(n, {{8, {.5, .25}},
                                {32, {.5, .5}},
                                {64, {.5, .48}},
                                {4096, {.36, .44}},
                                {16384, {.32, .32}},
                                {65536, {.28, .28}},
                                {1 << 20, {.25, .32}},
                                {1 << 22, {.16, .18}}}));
}

template <class C, bool forward>
void real_row(benchmark::State& state) {
  const int64_t n = state.range(0);
  dft::Memory memory;
  dft::RealLine<C> line;
  make_line(n, memory, &line);
  const auto reals = elements<Real<C>>(n);
  // The spectrum of n reals is symmetric, so n / 2 + 1 complex elements hold it all.
  const auto spectrum = elements<C>(n / 2 + 1);
  const auto work = elements<char>(line.work_bytes);
  compute<C>(state, operations(n) / 2, [&] {
    if (forward)
      line.forward_row(reals.get(), spectrum.get(), 1, work.get());
    else
      line.backward_row(spectrum.get(), reals.get(), 1, work.get());
  });
  // Of the lengths in use, 945 is odd and gets no goal.
  if (n % 2 == 0) set_goal(state, goal<C>(n, {{1024, {.43, .42}}, {65536, {.26, .26}}}));
}

template <class C>
void columns(benchmark::State& state, int64_t lines = 64) {
  const int64_t n = state.range(0);
  dft::Memory memory;
  dft::Line<C> line;
  make_line(n, memory, &line);
  // Transforms stand side by side: consecutive elements of one are as far apart as there are
  // lines, and neighbouring lines are adjacent.
  const auto in = elements<C>(n * lines), out = elements<C>(n * lines);
  const auto work = elements<char>(line.work_bytes);
  compute<C>(state, lines * operations(n), [&] {
    line.columns(dft::Dir::forward, lines, in.get(), lines, out.get(), lines, 1, work.get());
  });
}

// Begins with an arrow, so it can only follow a BENCHMARK without a semicolon.
#define LENGTHS      \
  ->Arg(8)           \
      ->Arg(16)      \
      ->Arg(32)      \
      ->Arg(64)      \
      ->Arg(96)      \
      ->Arg(128)     \
      ->Arg(256)     \
      ->Arg(1000)    \
      ->Arg(1009)    \
      ->Arg(1024)    \
      ->Arg(2048)    \
      ->Arg(4096)    \
      ->Arg(16384)   \
      ->Arg(65536)   \
      ->Arg(1 << 20) \
      ->Arg(1 << 22)
// The wrappers are needed because a default argument is not part of a function's type, and
// BENCHMARK takes functions of the state alone.
void dft_z(benchmark::State& state) { row<ComplexDouble>(state); }
BENCHMARK(dft_z) LENGTHS;
void dft_c(benchmark::State& state) { row<ComplexFloat>(state); }
BENCHMARK(dft_c) LENGTHS;

void dft_z_in_place(benchmark::State& state) { row<ComplexDouble>(state, true); }
BENCHMARK(dft_z_in_place)->Arg(1024)->Arg(65536)->Arg(1 << 20)->Arg(1 << 22);
void dft_c_in_place(benchmark::State& state) { row<ComplexFloat>(state, true); }
BENCHMARK(dft_c_in_place)->Arg(1 << 20)->Arg(1 << 22);

#define REAL(name, C, forward)                                        \
  void name(benchmark::State& state) { real_row<C, forward>(state); } \
  BENCHMARK(name)->Arg(945)->Arg(1024)->Arg(65536);
REAL(dft_d, ComplexDouble, true)
REAL(dft_d_backward, ComplexDouble, false)
REAL(dft_s, ComplexFloat, true)
REAL(dft_s_backward, ComplexFloat, false)

void dft_z_columns(benchmark::State& state) { columns<ComplexDouble>(state); }
BENCHMARK(dft_z_columns)->Arg(16)->Arg(64)->Arg(256)->Arg(1000)->Arg(4096)->Arg(8192);
void dft_c_columns(benchmark::State& state) { columns<ComplexFloat>(state); }
BENCHMARK(dft_c_columns)->Arg(16)->Arg(64)->Arg(256)->Arg(1000)->Arg(4096)->Arg(8192);
// Whose rows fall into the same sets of the caches on both sides.
void dft_z_4096_columns(benchmark::State& state) { columns<ComplexDouble>(state, 4096); }
// Rows are 4096 * 16 = 65536 bytes apart, a power of two.
BENCHMARK(dft_z_4096_columns)->Arg(8)->Arg(12)->Arg(16);

}  // namespace
}  // namespace qel::bench
