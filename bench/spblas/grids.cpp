// Grids with open ends in the caches, whose rows are short and not all alike, and matrices whose
// rows name columns anywhere beside many dense columns. Indices have 32 bits.

#include <cstdlib>
#include <random>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/spblas.hpp"
#include "kernel_api/spblas_matrices.hpp"

#define KERNEL(name, arguments) \
  QEL_KERNEL_FUNCTION(void, qel_spblas_lp64_avx2_##name, arguments(double, int32_t))
KERNEL(dcsr0ntlnc__svout_seq, QEL_CSR_SVOUT_SEQ)
KERNEL(dcsr0ntunc__svout_seq, QEL_CSR_SVOUT_SEQ)
KERNEL(dcsr0ttlnc__svout_seq, QEL_CSR_SVOUT_SEQ)
KERNEL(dcsr0nslnc__mvout_par, QEL_CSR_MVOUT_PAR)
KERNEL(qel_dcsrcsc, QEL_CSRCSC)
KERNEL(dcsr0ng__f__mmout_par, QEL_CSR_MMOUT_PAR)
KERNEL(dcsr1ntlnf__smout_par, QEL_CSR_SMOUT_PAR)
KERNEL(dcoo1ng__f__mmout_par, QEL_COO_MMOUT_PAR)

namespace qel::bench {
namespace {

const int32_t one = 1;
const double alpha = 1, beta = 0;

// Built row by row: `add` puts an entry into the row now open, number m, and end_row closes it.
// Entries added after the last end_row would belong to no row. `row` repeats the row number for
// each entry, as the coordinate kernel needs it.
struct Matrix {
  int32_t m = 0;
  std::vector<int32_t> start{0}, row, column;
  std::vector<double> value;
  // A diagonal of 30 outweighs the 26 neighbours of a full row, 26 * 0.5 = 13, which keeps the
  // solves stable.
  void add(int32_t c) { row.push_back(m), column.push_back(c), value.push_back(c == m ? 30 : 0.5); }
  void end_row() { start.push_back(column.size()), ++m; }
  // An entry is 8 bytes of value and 4 of column. A row adds 4 for its start and 16 for two vector
  // elements.
  double bytes() const { return column.size() * 12. + m * 20.; }
};

// The neighbours of each point of a cube, 7 or 27, all or on one side of the diagonal.
enum class Part { lower, upper, all };
Matrix cube(int64_t points, Part part) {
  // 4096 rows with 27 points and 13824 with 7.
  const int side = points == 27 ? 16 : 24;
  Matrix a;
  const auto inside = [=](int i) { return 0 <= i && i < side; };
  const auto add_row = [&](int x, int y, int z) {
    for (int c = -1; c < 2; ++c)
      for (int b = -1; b < 2; ++b)
        for (int d = -1; d < 2; ++d) {
          // How far the neighbour's number is from that of the point. With a side of 24, one layer
          // back is -576 and one line on is 24. The nesting of the loops makes these steps, and so
          // the columns of a row, ascend.
          const int step = (c * side + b) * side + d;
          // With 7 points at most one coordinate may change, which leaves the six faces and the
          // point itself.
          if (points == 7 && std::abs(c) + std::abs(b) + std::abs(d) > 1) continue;
          // Without this test the last point of a line would take the first of the next line as
          // its neighbour. A corner keeps 4 of 7 points, or 8 of 27.
          if (!inside(x + d) || !inside(y + b) || !inside(z + c)) continue;
          // The sign of the step tells the side of the diagonal; a step of 0 passes both tests, so
          // either triangle has its diagonal.
          if (part == Part::all || (part == Part::upper ? step >= 0 : step <= 0)) a.add(a.m + step);
        }
    a.end_row();
  };
  // x must run fastest and z slowest: the columns are a.m + step, which is right only while a.m
  // equals (z * side + y) * side + x.
  for (int z = 0; z < side; ++z)
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x) add_row(x, y, z);
  return a;
}
#define MATRIX a.value.data(), a.column.data(), a.start.data(), a.start.data() + 1

void solve(benchmark::State& state, void (*solve)(QEL_CSR_SVOUT_SEQ(double, int32_t)), Part part) {
  const Matrix a = cube(state.range(0), part);
  std::vector<double> x(a.m, 1.0);
  read(state, a.bytes(), [&] { solve(&a.m, nullptr, MATRIX, x.data()); });
}
void grid_solve_lower(benchmark::State& state) {
  solve(state, qel_spblas_lp64_avx2_dcsr0ntlnc__svout_seq, Part::lower);
}
void grid_solve_upper(benchmark::State& state) {
  solve(state, qel_spblas_lp64_avx2_dcsr0ntunc__svout_seq, Part::upper);
}
void grid_solve_transposed(benchmark::State& state) {
  // The stored triangle is the lower one, as the kernel does the transposing.
  solve(state, qel_spblas_lp64_avx2_dcsr0ttlnc__svout_seq, Part::lower);
}
void grid_symmetric(benchmark::State& state) {
  // Half the matrix is enough for a symmetric product, and its entries count once although those
  // off the diagonal serve two rows.
  const Matrix a = cube(state.range(0), Part::lower);
  const std::vector<double> x(a.m, 1.0);
  std::vector<double> y(a.m);
  read(state, a.bytes(), [&] {
    qel_spblas_lp64_avx2_dcsr0nslnc__mvout_par(&one, &a.m, &a.m, &a.m, &alpha, MATRIX, x.data(),
                                               y.data(), &beta);
  });
}
void grid_to_csc(benchmark::State& state) {
  // The copy provides arrays of the right size, since a transpose has as many entries and the
  // matrix is square.
  Matrix a = cube(state.range(0), Part::all), b = a;
  const int32_t job[] = {0, 0, 0, 0, 0, 1};
  int32_t info;
  copy(state, 2 * a.bytes(), [&] {
    qel_spblas_lp64_avx2_qel_dcsrcsc(job, &a.m, a.value.data(), a.column.data(), a.start.data(),
                                     b.value.data(), b.column.data(), b.start.data(), &info);
  });
}
#define BOTH(name) BENCHMARK(name)->Arg(7)->Arg(27);
BOTH(grid_solve_lower)
BOTH(grid_solve_upper)
BOTH(grid_solve_transposed)
BOTH(grid_symmetric)
BOTH(grid_to_csc)

// 16 dense columns, each contiguous, in one call as a share of the speed of four calls.
// call(first, last, a, b, c) takes some of them.
template <class Call>
void scattered(benchmark::State& state, const Call& call) {
  Matrix a;
  std::minstd_rand random;
  while (a.m < 400000) {
    // No column lies beyond the diagonal, so one matrix suits the products and the lower solve. A
    // row has 8 entries, 3200000 in all; a column may come twice, and row 0 names column 0 each
    // time. The generator keeps its default seed, so every run sees the same matrix.
    for (int i = 0; i < 7; ++i) a.add(random() % (a.m + 1));
    a.add(a.m), a.end_row();
  }
  const int32_t n = 16;
  const std::vector<double> b(int64_t{n} * a.m, 1.0);
  std::vector<double> c(b);
  // A multiplication and an addition per entry and dense column: 2 * 16 * 3200000 = 102400000.
  const double terms = 2. * n * a.column.size();
  const auto singly = [&] {
    const double begin = now();
    // Ranges include both ends and count from 1: 1 to 4, 5 to 8, 9 to 12, 13 to 16. The pointers
    // stay at the first column, as the kernel finds its part from the range.
    for (int32_t j = 1; j <= n; j += 4) call(j, j + 3, a, b.data(), c.data());
    return Probe{now() - begin, terms};
  };
  // Sixteen columns at once may be at most a tenth slower than four at a time.
  set_goal(state, 0.9);
  measure(state, terms, "GFlop/s", singly, [&] { call(one, n, a, b.data(), c.data()); });
}
void csr_scattered_columns(benchmark::State& state) {
  scattered(state, [](int32_t first, int32_t last, const Matrix& a, const double* b, double* c) {
    qel_spblas_lp64_avx2_dcsr0ng__f__mmout_par(&first, &last, &a.m, &last, &a.m, &alpha, MATRIX, b,
                                               &a.m, c, &a.m, &beta);
  });
}
void csr_scattered_solves(benchmark::State& state) {
  scattered(state, [](int32_t first, int32_t last, const Matrix& a, const double*, double* c) {
    qel_spblas_lp64_avx2_dcsr1ntlnf__smout_par(&first, &last, &a.m, &last, nullptr, MATRIX, c, &a.m,
                                               &one);
  });
}
void coo_scattered_columns(benchmark::State& state) {
  scattered(state, [](int32_t first, int32_t last, const Matrix& a, const double* b, double* c) {
    const int32_t nnz = a.column.size() - 8;  // less the first row: indices count from 1
    qel_spblas_lp64_avx2_dcoo1ng__f__mmout_par(&first, &last, &a.m, &a.m, &alpha, &a.value[8],
                                               &a.row[8], &a.column[8], &nnz, b, &a.m, c, &a.m,
                                               &beta);
  });
}
BENCHMARK(csr_scattered_columns);
BENCHMARK(csr_scattered_solves);
BENCHMARK(coo_scattered_columns);

}  // namespace
}  // namespace qel::bench
