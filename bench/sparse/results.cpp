// Products and sums behind sparse handles: the kernels on one core, and whole products.

#include "bench/grid.hpp"
#include "bench/support.hpp"
#include "core/control.hpp"
#include "core_api/sparse_products.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "kernel_api/sparse_products.hpp"

// Signatures contain commas, so they arrive as variadic arguments. The block kernel takes the
// parameters of the element kernels and the block size after them.
#define ROWS(name, ...) QEL_KERNEL_FUNCTION(void, qel_sparse_d_##name##_i8_avx2, __VA_ARGS__)
ROWS(csr__g_n_spmm_notr_row_struct, QEL_SPMM_STRUCT(int64_t))
ROWS(csr__g_n_spmm_notr_row, QEL_SPMM_ROW(double, int64_t))
ROWS(csr__g_n_spmm_notr_row_values, QEL_SPMM_ROW(double, int64_t))
ROWS(bsr__g_n_spmm_notr_row_rrr, QEL_SPMM_ROW(double, int64_t), int64_t size)
ROWS(add_sorted_ker, QEL_ADD_SORTED(double, int64_t))

namespace qel::bench {
namespace {

using namespace sparse;
using Handle = SparseMatrixHandle<int64_t>;

// A grid times itself, with room for the result.
struct Square {
  int64_t points, size;
  Banded a;
  std::vector<int64_t> marker, start, column;
  std::vector<double> value;
  Square(int64_t side, int64_t points, int64_t size = 1)
      : Square(grid(side, points, 0, size), points, size) {}
  // `a` is declared ahead of marker and start, so it has already taken over the matrix when they
  // ask for its rows. `given` is moved from by then and must not be used.
  Square(Banded given, int64_t points, int64_t size)
      : points(points), size(size), a(std::move(given)), marker(a.rows(), -1), start(a.rows() + 1) {
    count();
    // Turns the counts, with that of row r in start[r + 1], into offsets: 0, 3, 5 becomes 0, 3, 8.
    // The last offset is the size of the result.
    for (int64_t r = 0; r < a.rows(); ++r) start[r + 1] += start[r];
    column.resize(start.back()), value.resize(start.back() * size * size);
    // The counting kernel and the writing kernel share this array, so the marks left by counting
    // are wiped before anything is written.
    std::fill(marker.begin(), marker.end(), -1);
    // Fills the columns once, so that the kernel for values alone finds them in place. This kernel
    // takes no block size, so blocks are left to the benchmark.
    if (size == 1) write(qel_sparse_d_csr__g_n_spmm_notr_row_i8_avx2);
  }
  // Overwrites start with counts per row. The running sum in the constructor has to follow before
  // write can use start as offsets again.
  void count() {
    const int64_t* const begin = a.start.data();
    qel_sparse_d_csr__g_n_spmm_notr_row_struct_i8_avx2(0, a.rows(), marker.data(), begin, begin + 1,
                                                       nullptr, a.column.data(), begin, begin + 1,
                                                       a.column.data(), start.data());
  }
  // `block` is empty for the element kernels and holds the block size for the block kernel, where
  // it becomes the last argument.
  template <class Kernel, class... Size>
  void write(const Kernel& kernel, Size... block) {
    const int64_t* const begin = a.start.data();
    kernel(0, 1, 0, a.rows(), marker.data(), begin, begin + 1, a.value.data(), a.column.data(),
           begin, begin + 1, a.column.data(), a.value.data(), 0, 0, start.data(), value.data(),
           column.data(), block...);
  }
  // Each entry of the first factor meets a row of the second, which is taken to have `points`
  // entries.
  int64_t terms() const { return a.column.size() * points; }
};

// Each term counts an element and an index of the second factor.
template <class Work>
void elements(benchmark::State& state, Work work) {
  const int64_t points = state.range(0);
  Square s(points == 27 ? 40 : 80, points);
  read(state, s.terms() * entry, [&] { work(s); });
}
void sparse_product(benchmark::State& state) {
  elements(state, [](Square& s) { s.write(qel_sparse_d_csr__g_n_spmm_notr_row_i8_avx2); });
  set_goal(state, state.range(0) == 27 ? .4 : .25);
}
void sparse_product_values(benchmark::State& state) {
  elements(state, [](Square& s) { s.write(qel_sparse_d_csr__g_n_spmm_notr_row_values_i8_avx2); });
}
void sparse_product_count(benchmark::State& state) {
  const int64_t points = state.range(0);
  Square s(points == 27 ? 40 : 80, points);
  const std::vector<int64_t> sizes = s.start;
  // Counting needs no values, so a term is one index here and not a whole entry.
  read(state, s.terms() * sizeof(int64_t), [&] { s.count(); });
}
BENCHMARK(sparse_product)->Arg(27)->Arg(7);
BENCHMARK(sparse_product_values)->Arg(27)->Arg(7);
BENCHMARK(sparse_product_count)->Arg(27)->Arg(7);

void sparse_block_product(benchmark::State& state) {
  const int64_t size = state.range(0);
  Square s(16, 27, size);
  // A term is a product of two blocks, with size^3 multiplications and as many additions: 128
  // operations for size 4.
  compute<double>(state, 2. * s.terms() * size * size * size,
                  [&] { s.write(qel_sparse_d_bsr__g_n_spmm_notr_row_rrr_i8_avx2, size); });
  if (size == 4) set_goal(state, .25);
  if (size == 8) set_goal(state, .5);
}
BENCHMARK(sparse_block_product)->Arg(2)->Arg(3)->Arg(4)->Arg(8);

// The same matrix without its blocks, to compare times.
void sparse_block_product_as_elements(benchmark::State& state) {
  const int64_t size = state.range(0);
  const Banded blocks = grid(16, 27, 0, size);
  Banded a(0, {}, 0);
  for (int64_t r = 0; r < blocks.rows() * size; ++r) {
    // Element row r lies in block row r / size, and a block column c becomes columns c * size + j.
    // For size 3, row 7 reads block row 2, and block column 5 becomes 15, 16 and 17.
    for (int64_t p = blocks.start[r / size]; p < blocks.start[r / size + 1]; ++p)
      for (int64_t j = 0; j < size; ++j) a.column.push_back(blocks.column[p] * size + j);
    // Only the ends of rows are pushed, so the empty Banded has to bring the leading 0.
    a.start.push_back(a.column.size());
  }
  a.value.assign(a.column.size(), 1);
  // A row now has 27 * 3 = 81 elements. The 9 elements of a block with 81 terms each make the same
  // 729 multiplications as its 27 block terms of 27, so the rates compare directly.
  Square s(std::move(a), 27 * size, 1);
  compute<double>(state, 2. * s.terms(),
                  [&] { s.write(qel_sparse_d_csr__g_n_spmm_notr_row_i8_avx2); });
}
BENCHMARK(sparse_block_product_as_elements)->Arg(3);

// ---- handles ----

struct Owned {
  Handle* handle = nullptr;
  Owned() = default;
  explicit Owned(const Banded& a) {
    qel_sparse_d_create_csr_i8_avx2(&handle, 0, a.rows(), a.rows(), a.start.data(),
                                    a.start.data() + 1, a.column.data(), a.value.data());
  }
  ~Owned() { qel_sparse_destroy_i8_avx2(handle); }
  // A copy would destroy the same handle a second time. Declaring this constructor also leaves the
  // class without a move.
  Owned(const Owned&) = delete;
};
constexpr SparseMatrixDescriptor general{SparseMatrixKind::general},
    symmetric{SparseMatrixKind::symmetric, SparseFill::upper, SparseDiag::non_unit};

// Results and copies are small enough for the core library to keep their memory for the next call.

// work(a, result) on the handle of a grid, with some number of threads; `terms` for each point.
template <class Work>
void handles(benchmark::State& state, int64_t threads, int64_t terms, const Work& work) {
  const int64_t points = state.range(0);
  const Banded a = grid(points == 27 ? 20 : 32, points, 0);
  const Owned handle(a);
  qel_core_set_threads(threads);
  read(state, a.rows() * terms * entry, [&] {
    // Destroyed at the end of each run, so the release of the result is part of the work.
    Owned c;
    work(handle.handle, &c.handle);
  });
  qel_core_set_threads(0);
}
void sparse_sp2m(benchmark::State& state) {
  const int64_t points = state.range(0);
  handles(state, state.range(1), points * points, [](Handle* a, Handle** c) {
    qel_sparse_sp2m_i8_avx2(SparseOp::none, &general, a, SparseOp::none, &general, a,
                            SparseProductStage::whole, c);
  });
}
// Of the last product half the terms lie in the upper triangle.
void sparse_syrk(benchmark::State& state) {
  const int64_t points = state.range(0);
  handles(state, 1, points * points / 2,
          [](Handle* a, Handle** c) { qel_sparse_syrk_i8_avx2(SparseOp::none, a, c); });
}
void sparse_sypr(benchmark::State& state) {
  // Columns in a row of the product of two grids: two steps among 27 neighbours reach 5^3 = 125
  // points, and two among 7 reach 1 + 6 + 18 = 25. Half the terms of the second product gives 729
  // + 1687 = 2416 terms for 27 points and 49 + 87 = 136 for 7.
  const int64_t points = state.range(0), reached = points == 27 ? 125 : 25;
  handles(state, 1, points * points + reached * points / 2, [](Handle* a, Handle** c) {
    qel_sparse_sypr_i8_avx2(SparseOp::none, a, a, &symmetric, c, SparseProductStage::whole);
  });
}
BENCHMARK(sparse_sp2m)->Args({27, 1})->Args({27, 0})->Args({7, 1})->Args({7, 0});
BENCHMARK(sparse_syrk)->Arg(27)->Arg(7);
BENCHMARK(sparse_sypr)->Arg(27)->Arg(7);

// Rows of a dense result by columns, which are a power of two apart or a little more.
void sparse_spmmd(benchmark::State& state) {
  const Banded a = grid(8, 27, 0);
  const Owned handle(a);
  const int64_t ld = state.range(0);
  std::vector<double> c(a.rows() * ld);
  qel_core_set_threads(1);
  update(state, 8 * c.size(), [&] {
    qel_sparse_d_spmmd_i8_avx2(SparseOp::none, handle.handle, handle.handle,
                               MatrixLayout::column_major, c.data(), ld);
  });
  qel_core_set_threads(0);
}
// At 1024 doubles, neighbours in a row of the result are 8192 bytes apart and compete for the same
// sets of a cache indexed by low address bits. 1032 moves each column on by another 64 bytes.
BENCHMARK(sparse_spmmd)->Arg(1024)->Arg(1032);

// Columns of the two rows alternate: the kernel, and the whole sum of two handles.
void sparse_sum_rows(benchmark::State& state) {
  const Banded a = band(60, 8, 0, 2, 0), b = band(60, 8, 1, 2, 0);
  // The rows share no column, so nothing merges and the sum has as many entries as both rows
  // together.
  std::vector<int64_t> column(2 * a.column.size());
  std::vector<double> value(column.size());
  // The size of value covers both inputs, and the 2 adds the result, which is as large.
  copy(state, 2 * value.size() * entry, [&] {
    for (int64_t r = 0; r < a.rows(); ++r) {
      // One offset serves both inputs, which relies on a and b having equally long rows. The sum
      // of row r then begins at twice that offset.
      const int64_t at = a.start[r];
      qel_sparse_d_add_sorted_ker_i8_avx2(1, a.rows(), 0, 0, 0, 0, 0, 0, &a.start[r],
                                          &a.start[r + 1], &a.column[at], &a.value[at], &b.start[r],
                                          &b.start[r + 1], &b.column[at], &b.value[at],
                                          &column[2 * at], &value[2 * at], 2);
    }
  });
  set_goal(state, .3);
}
BENCHMARK(sparse_sum_rows);
void sparse_sum(benchmark::State& state) {
  const Banded a = band(40, 8, 0, 2, 0), b = band(40, 8, 1, 2, 0);
  const Owned x(a), y(b);
  qel_core_set_threads(1);
  copy(state, 2 * (a.column.size() + b.column.size()) * entry, [&] {
    Owned c;
    core::qel_sparse_d_add_i8(SparseOp::none, x.handle, 2., y.handle, &c.handle);
  });
  qel_core_set_threads(0);
}
BENCHMARK(sparse_sum);

}  // namespace
}  // namespace qel::bench
