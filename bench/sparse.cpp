// Handles over sparse matrices.

#include <memory>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "sparse/handle.hpp"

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

  Band(int64_t entries, int64_t width)
      : rows(entries / width),
        width(width),
        begin(rows + 1),
        column(rows * width),
        values(rows * width, 1) {
    for (int64_t r = 0; r < rows; ++r) {
      begin[r + 1] = begin[r] + width;
      // The band is centred on the diagonal and pushed back inside at both ends, so a row keeps
      // `width` distinct, ascending columns. With 225000 rows of 16, row 3 takes columns 0 to 15
      // and the last row 224984 to 224999. This needs rows >= width, or the first column turns
      // negative.
      for (int64_t i = 0; i < width; ++i)
        column[begin[r] + i] = std::min(std::max(r - width / 2, int64_t{0}), rows - width) + i;
    }
    qel_sparse_d_create_csr_i8_avx2(&handle, 0, rows, rows, begin.data(), begin.data() + 1,
                                    column.data(), values.data());
  }
  ~Band() { qel_sparse_destroy_i8_avx2(handle); }
  // Indices and values both take 8 bytes, and there are as many values as columns: 8 * (225001 + 2
  // * 3600000) is 59400008 bytes.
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
    // Released inside the work given to copy, so no run leaves a matrix behind.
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
    qel_sparse_convert_bsr_i8_avx2(a, 3, MatrixLayout::row_major, SparseOp::none, out);
  });
}
BENCHMARK(sparse_to_blocks);

void sparse_transpose(benchmark::State& state) {
  const Band band(entries, 16);
  qel_sparse_set_mv_hint_i8_avx2(band.handle, SparseOp::transpose, &general, 1);
  copy(state, 2 * band.bytes(), [&] {
    // A const Band fixes the pointer but not the handle behind it, so the field can be cleared
    // here. Without that, optimize would meet the transposed matrix of the run before.
    band.handle->transposed = nullptr;
    qel_sparse_optimize_i8_avx2(band.handle);
  });
  set_goal(state, 0.3);
}
BENCHMARK(sparse_transpose);

}  // namespace
}  // namespace qel::bench
