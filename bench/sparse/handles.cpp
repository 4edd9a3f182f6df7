// Handles over sparse matrices.

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "core_api/sparse.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "sparse/shared/handle.hpp"

namespace qel::bench {
namespace {

using namespace sparse;
constexpr SparseMatrixDescriptor general{SparseMatrixKind::general};

// Rows of `width` entries in a band, in three arrays.
struct Band {
  int64_t rows, width;
  std::vector<int64_t> begin, column;
  std::vector<double> values;
  SparseMatrixHandle<int64_t>* handle;

  // In the initialisers and the body `width` is the parameter, while `rows` is the member and has
  // to be set before the arrays sized from it. begin starts out zeroed, so begin[0] is already
  // right.
  Band(int64_t entries, int64_t width)
      : rows(entries / width),
        width(width),
        begin(rows + 1),
        column(rows * width),
        values(rows * width, 1) {
    for (int64_t r = 0; r < rows; ++r) {
      begin[r + 1] = begin[r] + width;
      // Limiting the first column to 0 ... rows - width shifts the band at the corners instead of
      // shortening rows: with 30 rows of 4, rows 0 and 2 both take columns 0 to 3, and row 29
      // takes 26 to 29.
      for (int64_t i = 0; i < width; ++i)
        column[begin[r] + i] = std::min(std::max(r - width / 2, int64_t{0}), rows - width) + i;
    }
    qel_sparse_d_create_csr_i8_avx2(&handle, 0, rows, rows, begin.data(), begin.data() + 1,
                                    column.data(), values.data());
  }
  // The body runs before the vectors are destroyed, so the arrays given at creation still exist
  // when the handle goes.
  ~Band() { qel_sparse_destroy_i8_avx2(handle); }
  double bytes() const { return 8. * (begin.size() + 2 * column.size()); }
};
constexpr int64_t entries = 3'600'000;  // the core library keeps blocks of this size

// Both matrices count, as both halves of a plain copy do.
template <class Make>
void make(benchmark::State& state, double goal, const Make& make) {
  const Band band(entries, 16);
  copy(state, 2 * band.bytes(), [&] {
    SparseMatrixHandle<int64_t>* made;
    make(band.handle, &made);
    qel_sparse_destroy_i8_avx2(made);
  });
  set_goal(state, goal);
}

void sparse_copy(benchmark::State& state) {
  make(state, 0.9, [](auto* a, auto** out) { qel_sparse_copy_i8_avx2(a, &general, out); });
}
BENCHMARK(sparse_copy);

void sparse_to_blocks(benchmark::State& state) {
  make(state, 0, [](auto* a, auto** out) {
    // The 225000 rows divide evenly into 75000 block rows of 3.
    qel_sparse_convert_bsr_i8_avx2(a, 3, MatrixLayout::row_major, SparseOp::none, out);
  });
}
BENCHMARK(sparse_to_blocks);

void sparse_transpose(benchmark::State& state) {
  const Band band(entries, 16);
  qel_sparse_set_mv_hint_i8_avx2(band.handle, SparseOp::transpose, &general, 1);
  copy(state, 2 * band.bytes(), [&] {
    // Cleared in each run so that optimize starts without a transposed matrix. The hint that asks
    // for one is given once, before the measurement.
    band.handle->transposed = nullptr;
    qel_sparse_optimize_i8_avx2(band.handle);
  });
  set_goal(state, 0.3);
}
BENCHMARK(sparse_transpose);

// What is prepared for so many products. Without slices it is a copy.
void sparse_optimize(benchmark::State& state) {
  const Band band(entries, 16);
  copy(state, 2 * band.bytes(), [&] {
    // Each run makes its own handle, as a second optimize of the same one could find its work
    // already done. Creation, hint and release therefore count as well. The arrays are those of
    // band, whose own handle is not used here.
    SparseMatrixHandle<int64_t>* a;
    qel_sparse_d_create_csr_i8_avx2(&a, 0, band.rows, band.rows, band.begin.data(),
                                    band.begin.data() + 1, band.column.data(), band.values.data());
    qel_sparse_set_mv_hint_i8_avx2(a, SparseOp::none, &general, state.range(0));
    qel_sparse_optimize_i8_avx2(a);
    qel_sparse_destroy_i8_avx2(a);
  });
  set_goal(state, state.range(0) == 1 ? 0.9 : 0.3);
}
BENCHMARK(sparse_optimize)->Arg(1)->Arg(100);

// ---- products with a vector ----

template <class T, class Int>
struct Routines;
// Maps an element type and an index type to their routines. Only create and mv depend on the
// element type, the others on the index width alone. The primary template is never defined, so a
// pair outside the list does not compile.
#define ROUTINES(w, Int, p, T)                                             \
  template <>                                                              \
  struct Routines<T, Int> {                                                \
    static constexpr auto create = qel_sparse_##p##_create_csr_##w##_avx2; \
    static constexpr auto hint = qel_sparse_set_mv_hint_##w##_avx2;        \
    static constexpr auto optimize = qel_sparse_optimize_##w##_avx2;       \
    static constexpr auto destroy = qel_sparse_destroy_##w##_avx2;         \
    static constexpr auto mv = qel_sparse_##p##_mv_##w;                    \
  };
QEL_SPARSE_SDCZ(ROUTINES)

enum class Road { rows, slices, triangle };

// Rows of `length` entries up to the diagonal, beyond the caches, on one thread or on all. 27
// stands for a cube of points and their neighbours, 0 for one row with half of all entries, and 1
// for rows of 1 to 15 entries in any order.
template <class T, class Int, Road road>
void sparse_mv(benchmark::State& state) {
  using Call = Routines<T, Int>;
  // 0 and 1 are not lengths but patterns. They count as 8 when the memory is divided into rows,
  // which for 1 is the middle of 1 to 15.
  const int64_t given = state.range(0), length = given > 1 ? given : 8,
                entry = sizeof(T) + sizeof(Int);
  const int64_t long_row = given ? 0 : in_memory / entry / 2;
  // The side is cut to a whole number: 1030000 rows would give 100, and the rows beyond the cube
  // are filled by the same rule.
  const int64_t rows = (in_memory / entry - long_row) / length, side = std::cbrt(rows);
  std::vector<Int> begin{0}, column;
  for (int64_t r = 0; r < rows; ++r) {
    // The long row sits in the middle and is capped at `rows`, since a square matrix has no more
    // columns to give. The lengths for 1 only look random and are the same in each run: row 3 gets
    // 1 + 9 = 10 entries, row 4 gets 2, and row 101 gets 1 + 10201 % 10007 % 15 = 15.
    const int64_t count = r == rows / 2 && long_row ? std::min(long_row, rows)
                          : given == 1              ? 1 + r * r % 10007 % 15
                                                    : length;
    for (int64_t i = 0; i < count; ++i) {
      // The base-3 digits of i are the steps along the three axes, each less one. i = 0 is r -
      // side * side - side - 1, i = 13 is r itself, and columns ascend with i. The value is used
      // for 27 only.
      const int64_t neighbour = r + (i / 9 - 1) * side * side + (i / 3 % 3 - 1) * side + i % 3 - 1;
      // A row with more than `length` entries counts up from column 0. That is the long row, and
      // for 1 also the rows of 9 to 15 entries. Other rows end at the diagonal.
      const int64_t c = given == 27 ? neighbour : count > length ? i : r - length + 1 + i;
      // Clamping keeps the number of entries but may repeat a column: row 2 with 5 entries asks
      // for -2 to 2 and stores 0, 0, 0, 1, 2. A triangle must not pass its diagonal, hence the
      // limit r.
      column.push_back(std::clamp<int64_t>(c, 0, road == Road::triangle ? r : rows - 1));
    }
    begin.push_back(column.size());
  }
  const std::vector<T> values(column.size(), T{1}), x(rows, T{1});
  std::vector<T> y(rows);
  SparseMatrixHandle<Int>* a;
  Call::create(&a, 0, rows, rows, begin.data(), begin.data() + 1, column.data(), values.data());
  const SparseMatrixDescriptor matrix{
      road == Road::triangle ? SparseMatrixKind::symmetric : SparseMatrixKind::general,
      SparseFill::lower, SparseDiag::non_unit};
  if (road == Road::slices) {
    Call::hint(a, SparseOp::none, &matrix, 100);
    Call::optimize(a);
  }
  qel_core_set_threads(state.range(1));
  // Besides the entries, a row counts one element of x, one of y and one index of begin. With
  // doubles, 64-bit indices and 16 entries that is 16 * 16 + 24 = 280 bytes.
  read(state, column.size() * entry + rows * (2 * sizeof(T) + sizeof(Int)),
       [&] { Call::mv(SparseOp::none, &matrix, a, T{1}, x.data(), T{}, y.data()); });
  // Set back to 0 so that the next benchmark does not inherit this number of threads.
  qel_core_set_threads(0);
  if (road == Road::slices && given == 16 && state.range(1) == 1)
    set_goal(state, sizeof(T) == 16 ? 0.65 : 0.75);
  Call::destroy(a);
}
// The arguments are the length of the rows and the number of threads, 0 for all.
#define PRODUCTS(w, Int, p, T, lengths)          \
  BENCHMARK(sparse_mv<T, Int, Road::rows>)       \
      ->Name("sparse_mv_" #p "_" #w "_rows")     \
      ->ArgsProduct({lengths, {1}})              \
      ->Args({16, 0});                           \
  BENCHMARK(sparse_mv<T, Int, Road::slices>)     \
      ->Name("sparse_mv_" #p "_" #w "_slices")   \
      ->ArgsProduct({lengths, {1}})              \
      ->Args({16, 0});                           \
  BENCHMARK(sparse_mv<T, Int, Road::triangle>)   \
      ->Name("sparse_mv_" #p "_" #w "_triangle") \
      ->Args({16, 1})                            \
      ->Args({16, 0});
// These must stay above the registrations below, which read them during static initialisation, in
// the order of definition within this file.
const std::vector<int64_t> all_lengths{5, 16, 200, 27, 0, 1}, one_length{16};
PRODUCTS(i8, int64_t, d, double, all_lengths)
PRODUCTS(i4, int32_t, d, double, one_length)
PRODUCTS(i8, int64_t, s, float, one_length)
PRODUCTS(i4, int32_t, s, float, all_lengths)
PRODUCTS(i4, int32_t, z, ComplexDouble, one_length)

// What a call costs beside the entries of a tiny matrix.
void sparse_mv_tiny(benchmark::State& state) {
  // The argument is the number of rows. 4 gives a full matrix of 4 by 4 and is the least that Band
  // allows for this width; 30 gives 120 entries.
  const Band band(4 * state.range(0), 4);
  const std::vector<double> x(band.rows, 1);
  std::vector<double> y(band.rows);
  compute<double>(state, 2. * band.column.size(), [&] {
    core::qel_sparse_d_mv_i8(SparseOp::none, &general, band.handle, 1, x.data(), 0, y.data());
  });
}
BENCHMARK(sparse_mv_tiny)->Arg(4)->Arg(30);

// ---- products with a dense matrix ----

struct Kind {
  const char* name;
  SparseFormat format;
  SparseOp operation;
  SparseMatrixDescriptor matrix;
  bool optimized = false;
};
constexpr SparseMatrixDescriptor lower(SparseMatrixKind kind) {
  return {kind, SparseFill::lower, SparseDiag::non_unit};
}
constexpr Kind kinds[] = {
    {"rows", SparseFormat::csr, SparseOp::none, general},
    {"columns", SparseFormat::csc, SparseOp::none, general},
    {"transposed", SparseFormat::csr, SparseOp::transpose, general},
    {"symmetric", SparseFormat::csr, SparseOp::none, lower(SparseMatrixKind::symmetric)},
    {"symmetric_optimized", SparseFormat::csr, SparseOp::none, lower(SparseMatrixKind::symmetric),
     true},
    {"hermitian", SparseFormat::csr, SparseOp::none, lower(SparseMatrixKind::hermitian)},
    {"triangular", SparseFormat::csr, SparseOp::none, lower(SparseMatrixKind::triangular)},
    {"diagonal", SparseFormat::csr, SparseOp::none, lower(SparseMatrixKind::diagonal)},
    {"blocks", SparseFormat::bsr, SparseOp::none, general},
    {"blocks_transposed", SparseFormat::bsr, SparseOp::transpose, general},
    {"blocks_symmetric", SparseFormat::bsr, SparseOp::none, lower(SparseMatrixKind::symmetric)}};

// 64 columns and a cube of 16^3 points, each with its neighbours, or of 8^3 points with blocks of
// two. The work is that of all entries, whatever the matrix says about them.
void sparse_mm(benchmark::State& state, const Kind& kind, MatrixLayout layout) {
  const bool blocks = kind.format == SparseFormat::bsr;
  const int32_t side = blocks ? 8 : 16, size = blocks ? 2 : 1, rows = side * side * side;
  const int64_t n = 64;
  std::vector<int32_t> begin{0}, column;
  for (int32_t r = 0; r < rows; ++r) {
    // Neighbours outside the cube are dropped here, not clamped, so no column repeats. A corner
    // keeps 8 and an inner point 27, in all (3 * side - 2)^3: 97336 entries for side 16 and 10648
    // blocks for side 8.
    for (int i = 0; i < 27; ++i) {
      const int32_t x = r % side + i % 3 - 1, y = r / side % side + i / 3 % 3 - 1,
                    z = r / side / side + i / 9 - 1;
      if (std::min({x, y, z}) >= 0 && std::max({x, y, z}) < side)
        column.push_back(x + side * (y + side * z));
    }
    begin.push_back(column.size());
  }
  const std::vector<double> values(column.size() * size * size, 1), b(rows * size * n, 1);
  std::vector<double> c(b.size());
  SparseMatrixHandle<int32_t>* a;
  // Neighbourhood is mutual and the values are all 1, so the same arrays describe the same matrix
  // whether they are read as rows or as columns.
  const auto create = [&](auto* routine) {
    routine(&a, 0, rows, rows, begin.data(), begin.data() + 1, column.data(), values.data());
  };
  if (blocks)
    qel_sparse_d_create_bsr_i4_avx2(&a, 0, MatrixLayout::row_major, rows, rows, size, begin.data(),
                                    begin.data() + 1, column.data(), values.data());
  else
    create(kind.format == SparseFormat::csc ? qel_sparse_d_create_csc_i4_avx2
                                            : qel_sparse_d_create_csr_i4_avx2);
  if (kind.optimized) {
    // The hint has to name the same operation, descriptor, layout and number of columns as the
    // product measured below.
    qel_sparse_set_mm_hint_i4_avx2(a, kind.operation, &kind.matrix, layout, n, 100);
    qel_sparse_optimize_i4_avx2(a);
  }
  // One stride serves b and c, since the matrix is square: 64 by rows, and by columns 4096 for
  // elements or 512 * 2 = 1024 for blocks.
  const int32_t ld = layout == MatrixLayout::row_major ? n : rows * size;
  qel_core_set_threads(1);
  compute<double>(state, 2. * values.size() * n, [&] {
    qel_sparse_d_mm_i4(kind.operation, &kind.matrix, a, 1, layout, b.data(), n, ld, 0, c.data(),
                       ld);
  });
  qel_core_set_threads(0);
  qel_sparse_destroy_i4_avx2(a);
}
// Calling the lambda at once registers the benchmarks during static initialisation, before main
// runs. The value itself carries nothing.
const int registered = [] {
  // The registered lambdas keep a reference to their kind, which holds because `kinds` has static
  // storage. The layout is a loop variable and has to be captured by value.
  for (const Kind& kind : kinds)
    for (const auto layout : {MatrixLayout::row_major, MatrixLayout::column_major})
      benchmark::RegisterBenchmark(
          (std::string("sparse_mm_of_") + kind.name +
           (layout == MatrixLayout::row_major ? "" : "_by_columns"))
              .c_str(),
          [&kind, layout](benchmark::State& state) { sparse_mm(state, kind, layout); });
  return 0;
}();

}  // namespace
}  // namespace qel::bench
