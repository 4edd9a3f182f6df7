// Smoothers of sparse matrices: a step on the neighbours of points in a plane or a cube.

#include <cmath>

#include "bench/support.hpp"
#include "core/sparse_kernels.hpp"
#include "core_api/sparse.hpp"
#include "kernel_api/sparse_handles.hpp"

using namespace qel;

namespace qel::bench {
namespace {

using namespace sparse;

// beside leaves out the diagonal, for the kernel that takes it as an array of its own; lower and
// upper keep it.
enum class Part { all, beside, lower, upper };

// Rows in a working set beyond the caches. 5 points are those of a plane, 27 those of a cube.
template <class T, class Int>
struct Grid {
  // begin starts with 0 and gains one offset a row, so row r has the entries from begin[r] up to,
  // but not including, begin[r + 1].
  std::vector<Int> begin{0}, column;
  std::vector<T> value, diagonal, b, x;
  int64_t n;

  Grid(int64_t points, Part part, int64_t size = 1) {
    const int64_t block = size * size, bytes = block * sizeof(T) + sizeof(Int);
    n = in_memory / bytes / points;
    // The root is cut to a whole number, so n need not be a full square or cube. Neighbours are
    // plain offsets from r, so the last point of a line has the first of the next line as its
    // neighbour.
    const int64_t side = points == 27 ? std::cbrt(n) : std::sqrt(n);
    for (int64_t r = 0; r < n; ++r) {
      for (int64_t i = 0; i < points; ++i) {
        // For a cube i / 9, i / 3 % 3 and i % 3, each less one, are the steps in plane, line and
        // point. With side 10, i = 0 gives -111, i = 13 gives 0 and i = 14 gives 1.
        const int64_t plane[] = {-side, -1, 0, 1, side},
                      cube = ((i / 9 - 1) * side + i / 3 % 3 - 1) * side + i % 3 - 1;
        const int64_t c = r + (points == 27 ? cube : plane[i]);
        if (c < 0 || c >= n || (part == Part::beside && c == r) || (part == Part::lower && c > r) ||
            (part == Part::upper && c < r))
          continue;
        // value grows by size * size elements for each column, so block k begins at k * size *
        // size. Dividing by size keeps the sum of each row of a block off the diagonal at -1.
        column.push_back(c), value.insert(value.end(), block, c == r ? T(points) : T(-1) / size);
      }
      begin.push_back(column.size());
    }
    diagonal.assign(n, points), b.assign(n * size, 1), x.assign(n * size, 0);
  }
  // The starts of the rows count as n more indices. For lu in double precision with 5 points an
  // inner row has 4 entries, which makes 2 * (4 * 8 + 5 * 8 + 3 * 8) = 192 bytes.
  double bytes(int64_t passes, int64_t vectors) const {
    return passes * (value.size() * sizeof(T) + (column.size() + n) * sizeof(Int) +
                     vectors * x.size() * sizeof(T));
  }
};

// The goals are those of cubes in double precision.
template <class T>
void set_goal_of_cube(benchmark::State& state, double share) {
  if (state.range(0) == 27 && std::same_as<T, double>) set_goal(state, share);
}

template <class T, class Int>
void lu(benchmark::State& state) {
  Grid<T, Int> a(state.range(0), Part::beside);
  read(state, a.bytes(2, 3), [&] {
    Kernels<T, Int>::csr_lu_smoother_def_ker(0, a.n, nullptr, a.diagonal.data(), a.value.data(),
                                             a.begin.data(), a.column.data(), a.x.data(),
                                             a.b.data());
  });
  set_goal_of_cube<T>(state, 0.5);
}

template <class T, class Int>
void sor(benchmark::State& state) {
  Grid<T, Int> a(state.range(0), Part::all);
  read(state, a.bytes(1, 2), [&] {
    Kernels<T, Int>::csr_seq_fw_sor_def(a.n, nullptr, T{1}, T(1.2), 0, 0, a.begin.data(),
                                        a.begin.data() + 1, a.column.data(), a.value.data(),
                                        a.x.data(), a.b.data());
  });
  set_goal_of_cube<T>(state, 0.45);
}

template <class T, class Int, bool lower>
void symgs(benchmark::State& state) {
  Grid<T, Int> a(state.range(0), lower ? Part::lower : Part::upper);
  // The fill named here must match the part the grid was built with, since that is the one
  // triangle stored.
  const SparseMatrixDescriptor matrix{SparseMatrixKind::symmetric,
                                      lower ? SparseFill::lower : SparseFill::upper};
  read(state, a.bytes(lower ? 3 : 2, 4), [&] {
    Kernels<T, Int>::csr__g_n_symgs_def(a.n, 0, a.value.data(), a.begin.data(), a.begin.data() + 1,
                                        a.column.data(), T{1}, a.b.data(), a.x.data(), &matrix);
  });
  set_goal_of_cube<T>(state, lower ? 0.55 : 0.4);
}

template <class T, class Int>
void block_lu(benchmark::State& state) {
  const Int size = state.range(1);
  Grid<T, Int> a(state.range(0), Part::all, size);
  // The inverses hold size * size elements for each row of blocks, as much as size vectors. With
  // the vector read and the one written, that makes the size + 2 vectors counted for each of the
  // two solves.
  std::vector<T> inverses(a.x.size() * size, T(0.01)), y = a.x;
  read(state, a.bytes(2, size + 2), [&] {
    // The lower solve comes first, because its result in x is the input of the upper solve, which
    // leaves its own in y.
    Kernels<T, Int>::bsr_ng_lu_smoother_lower_solve_def(0, a.n, inverses.data(), size, nullptr,
                                                        a.value.data(), a.begin.data(),
                                                        a.column.data(), a.b.data(), a.x.data());
    Kernels<T, Int>::bsr_ng_lu_smoother_upper_solve_def(0, a.n, a.n, inverses.data(), size, nullptr,
                                                        a.value.data(), a.begin.data(),
                                                        a.column.data(), a.x.data(), y.data());
  });
}

// Through a handle, without a plan and with one.
template <bool relaxes>
void driver(benchmark::State& state) {
  Grid<double, int64_t> a(state.range(0), Part::all);
  constexpr SparseMatrixDescriptor whole{SparseMatrixKind::general};
  SparseMatrixHandle<int64_t>* handle;
  qel_sparse_d_create_csr_i8_avx2(&handle, 0, a.n, a.n, a.begin.data(), a.begin.data() + 1,
                                  a.column.data(), a.value.data());
  // The hint has to be set before the call that optimizes, and it names the same operation and
  // descriptor as the symgs call below.
  if (state.range(1)) {
    qel_sparse_set_symgs_hint_i8_avx2(handle, SparseOp::none, &whole, 100);
    qel_sparse_optimize_i8_avx2(handle);
  }
  read(state, a.bytes(relaxes ? 1 : 2, 2), [&] {
    if (relaxes)
      qel_sparse_d_sorv_i8(110, &whole, handle, 1.2, 1, a.b.data(), a.x.data());
    else
      qel_sparse_d_symgs_i8(SparseOp::none, &whole, handle, 1, a.b.data(), a.x.data());
  });
  qel_sparse_destroy_i8_avx2(handle);
}
BENCHMARK(driver<false>)->Name("sparse_symgs")->ArgsProduct({{5, 27}, {0, 1}});
// Runs without a plan alone, as the hint in driver is one for symgs.
BENCHMARK(driver<true>)->Name("sparse_sorv")->ArgsProduct({{5, 27}, {0}});

#define SMOOTHERS(p, T, Int)                                                        \
  BENCHMARK(lu<T, Int>)->Name("sparse_lu_smoother_" #p)->Arg(5)->Arg(27);           \
  BENCHMARK(sor<T, Int>)->Name("sparse_sor_" #p)->Arg(5)->Arg(27);                  \
  BENCHMARK(symgs<T, Int, true>)->Name("sparse_symgs_lower_" #p)->Arg(5)->Arg(27);  \
  BENCHMARK(symgs<T, Int, false>)->Name("sparse_symgs_upper_" #p)->Arg(5)->Arg(27); \
  BENCHMARK(block_lu<T, Int>)->Name("sparse_block_lu_smoother_" #p)->ArgsProduct({{5, 27}, {3, 4}});
SMOOTHERS(s, float, int32_t)
SMOOTHERS(d, double, int64_t)

}  // namespace
}  // namespace qel::bench
