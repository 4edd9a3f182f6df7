// Solves with triangles in slices of 8 rows, and products with them, beyond the caches.

#include <algorithm>
#include <vector>

#include "bench/grid.hpp"
#include "bench/support.hpp"
#include "kernel_api/sparse_slices.hpp"

#define KERNELS(p, T)                                                           \
  QEL_KERNEL_FUNCTION(void, qel_sparse_##p##_sv_fwd_ker_n_i8_avx2,              \
                      QEL_SPARSE_SV_FORWARD(T, int64_t), const T* reciprocals)  \
  QEL_KERNEL_FUNCTION(void, qel_sparse_##p##_sv_bwd_ker0_i8_avx2,               \
                      QEL_SPARSE_SV_BACKWARD(T, int64_t), const T* reciprocals) \
  QEL_KERNEL_FUNCTION(void, qel_sparse_##p##_mv_fwd_ker_i8_avx2, QEL_SPARSE_MV_FORWARD(T, int64_t))
QEL_FOR_SD(KERNELS)

namespace qel::bench {
namespace {

constexpr int64_t height = 8;

// A triangle without its diagonal. Slices are stored in the order of the solve, and what lies
// within a slice by rows.
template <class T>
struct Triangle {
  // An upper triangle is solved from its last slice back. With 24 rows `first` is 16, and the
  // slices cover rows 16 to 23, 8 to 15 and 0 to 7.
  const int64_t rows, first;  // the row with which row arrays begin
  std::vector<int64_t> column, begin{0}, applied, row_begin{0}, row_column;
  std::vector<T> value, row_value;

  Triangle(int64_t points, int64_t rows, bool upper)
      : rows(rows), first(upper ? rows - height : 0) {
    const auto steps = triangle_steps(points, rows, upper);
    const auto for_columns = [&](int64_t r, bool within, const auto& take) {
      // Leaves out the diagonal and columns outside the matrix, then keeps those inside the row's
      // own slice or those outside it, as `within` asks. Row 9 has column 8 in its slice but not
      // column 7.
      for (const int64_t step : steps)
        if (const int64_t c = r + step;
            step && c >= 0 && c < rows && within == (r / height == c / height))
          take(c);
    };
    for (int64_t s = 0; s < rows / height; ++s) {
      std::vector<int64_t> own[height];
      size_t width = 0;
      for (int64_t i = 0; i < height; ++i) {
        for_columns(first + (upper ? -s : s) * height + i, false,
                    [&](int64_t c) { own[i].push_back(c); });
        width = std::max(width, own[i].size());
      }
      // Stores the first column of the 8 rows, then their second, and so on. Shorter rows are
      // padded to the width of the slice.
      for (size_t j = 0; j < width; ++j)
        for (const auto& columns : own) {
          const bool there = j < columns.size();
          // Padding still names a column that is read, so it points into the slice solved first,
          // where x is in range and already known. Its zero value adds nothing.
          column.push_back(there ? columns[j] : upper ? rows - 1 : 0);
          value.push_back(there ? T{1. / 128} : T{});
        }
      // begin counts in columns of 8 entries, not in single entries.
      applied.push_back(width), begin.push_back(begin.back() + width);
    }
    // Entries within a slice depend on rows of the same slice and are kept apart from the rest.
    // They are stored from row 0 up for both triangles, which is why callers add `first` to
    // row_begin.
    for (int64_t r = 0; r < rows; ++r) {
      for_columns(r, true, [&](int64_t c) { row_column.push_back(c); });
      row_begin.push_back(row_column.size());
    }
    // With a unit diagonal and fewer than 128 such entries in a row, their sum stays below 1, so x
    // cannot grow without bound during the solve.
    row_value.assign(row_column.size(), T{1. / 128});
  }
  int64_t bytes() const {
    // Per row this adds b, x, the reciprocals and one index.
    return (column.size() + row_column.size()) * (sizeof(T) + sizeof(int64_t)) +
           rows * (3 * sizeof(T) + sizeof(int64_t));
  }
};

template <class T>
struct Kernels;
#define KERNELS_OF(p, T)                                                 \
  template <>                                                            \
  struct Kernels<T> {                                                    \
    static constexpr auto lower = qel_sparse_##p##_sv_fwd_ker_n_i8_avx2; \
    static constexpr auto upper = qel_sparse_##p##_sv_bwd_ker0_i8_avx2;  \
    static constexpr auto product = qel_sparse_##p##_mv_fwd_ker_i8_avx2; \
  };
QEL_FOR_SD(KERNELS_OF)

enum class Work { lower, upper, product };

template <class T, Work work>
void sparse_slices(benchmark::State& state) {
  // Dividing by height and multiplying again rounds down to whole slices, 1003 rows to 1000, as
  // Triangle fills complete slices only.
  const int64_t points = state.range(0),
                rows = in_memory / (sizeof(T) + 8) / (triangle_width(points) + 1) / height * height;
  const Triangle<T> a(points, rows, work == Work::upper);
  const std::vector<T> reciprocals(rows, T{1}), b(rows, T{1});
  std::vector<T> x(rows);
  const auto call = [&](const auto& kernel, auto... more) {
    kernel(height, rows / height, 0, a.column.data(), a.value.data(), a.begin.data(), more...);
  };
  // x is passed twice: from its start, because columns are numbered over the whole matrix, and
  // from `first`, where the rows to solve begin. Only the forward kernel takes `applied`, so the
  // pack is empty for the upper triangle.
  const auto solve = [&](const auto& kernel, auto... applied) {
    call(kernel, applied..., nullptr, a.row_begin.data() + a.first, a.row_column.data(),
         a.row_value.data(), b.data() + a.first, x.data(), x.data() + a.first,
         reciprocals.data() + a.first);
  };
  read(state, a.bytes(), [&] {
    // The kernels differ in their parameters, and if constexpr discards the calls that do not
    // belong to this work. The product reads only the sliced part, with b as its vector and x as
    // its result.
    if constexpr (work == Work::lower) solve(Kernels<T>::lower, a.applied.data());
    if constexpr (work == Work::upper) solve(Kernels<T>::upper);
    if constexpr (work == Work::product) call(Kernels<T>::product, b.data(), x.data());
  });
  if (std::same_as<T, double> && points != 5) set_goal(state, points == 27 ? 0.6 : 0.75);
}
#define ROWS(p, T, work)                    \
  BENCHMARK(sparse_slices<T, Work::work>)   \
      ->Name("sparse_slices_" #p "_" #work) \
      ->Arg(5)                              \
      ->Arg(27)                             \
      ->Arg(64);
#define ALL_ROWS(p, T) ROWS(p, T, lower) ROWS(p, T, upper) ROWS(p, T, product)
QEL_FOR_SD(ALL_ROWS)

}  // namespace
}  // namespace qel::bench
