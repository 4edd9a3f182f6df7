/*
 * Times products and triangular solves with matrices of dense square blocks, calling the kernels
 * directly without making a handle. The lists of kernels are expanded twice: outside the namespace
 * to declare the functions, and inside it to define and register their benchmarks. A benchmark
 * builds a Band for its block size, makes the vectors, and passes a lambda with one kernel call to
 * read or, for many dense columns, to compute. Bands of one element type share one block of
 * memory, so just one of them may be in use at a time.
 */
#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/sparse_mv.hpp"
#include "kernel_api/spblas.hpp"

// One vector: kernel, element type and its goal for blocks of 2, 3, 4 and more.
#define FOR_GENERAL(M)                                                  \
  M(bsr_d_rows, qel_spblas_avx2_dbsr0ng__c__gemvout_par, double)        \
  M(bsr_d_columns, qel_spblas_avx2_dbsr1ng__f__gemvout_par, double)     \
  M(bsr_s_rows, qel_spblas_avx2_sbsr0ng__c__gemvout_par, float)         \
  M(bsr_s_columns, qel_spblas_avx2_sbsr1ng__f__gemvout_par, float)      \
  M(bsr_z_rows, qel_spblas_avx2_zbsr0ng__c__gemvout_par, ComplexDouble) \
  M(bsr_z_columns, qel_spblas_avx2_zbsr1ng__f__gemvout_par, ComplexDouble)
#define FOR_SYMMETRIC(M)                                         \
  M(bsr_d_symmetric_rows, qel_spblas_avx2_dbsr0nslnc__mvout_par) \
  M(bsr_d_symmetric_columns, qel_spblas_avx2_dbsr1nslnf__mvout_par)
// Kernel, element type, whether A is transposed (0), dense columns and the goal for blocks of 4.
#define FOR_DENSE(M)                                                         \
  M(bsr_d_dense_rows, qel_spblas_avx2_cspblas_dbsrmmgen, double, 1, 16, 0.7) \
  M(bsr_d_dense_columns, qel_spblas_avx2_dbsrmmgen, double, 1, 16, 0.5)      \
  M(bsr_z_dense_transposed_rows, qel_spblas_avx2_cspblas_zbsrmmgen, ComplexDouble, 0, 4, 0)
// The ending of a name is read by the code: SOLVE passes a shift of 1 if it is columns and of 0
// otherwise, so a new entry must be named for its layout.
#define FOR_SOLVES(M)                                     \
  M(bsr_d_solve_rows, qel_spblas_avx2_dbsr_cspblas_gauss) \
  M(bsr_d_solve_columns, qel_spblas_avx2_dbsr_gauss)
// Behind handles: general matrices, and the lower triangle.
#define FOR_HANDLES(M)                                                      \
  M(sparse_bsr_d_rows, qel_sparse_d_bsr0ng_n_mv_ker_i8_avx2, double)        \
  M(sparse_bsr_d_columns, qel_sparse_d_bsr1ng_n_mv_ker_i8_avx2, double)     \
  M(sparse_bsr_s_rows, qel_sparse_s_bsr0ng_n_mv_ker_i8_avx2, float)         \
  M(sparse_bsr_s_columns, qel_sparse_s_bsr1ng_n_mv_ker_i8_avx2, float)      \
  M(sparse_bsr_z_rows, qel_sparse_z_bsr0ng_n_mv_ker_i8_avx2, ComplexDouble) \
  M(sparse_bsr_z_columns, qel_sparse_z_bsr1ng_n_mv_ker_i8_avx2, ComplexDouble)
// Kept apart from FOR_HANDLES because these kernels take a descriptor after the common arguments.
#define FOR_TRIANGLES(M)                                              \
  M(sparse_bsr_d_triangle_rows, qel_sparse_d_bsr0nt_n_mv_ker_i8_avx2) \
  M(sparse_bsr_d_triangle_columns, qel_sparse_d_bsr1nt_n_mv_ker_i8_avx2)
// name goes unused here, but the parameters must match those of the list, which hands the same
// arguments to whichever macro it is given.
#define DECLARE_HANDLE(name, function, T) \
  QEL_KERNEL_FUNCTION(void, function, QEL_SPARSE_BSR_MV(T, int64_t))
#define DECLARE_TRIANGLE(name, function)                                  \
  QEL_KERNEL_FUNCTION(void, function, QEL_SPARSE_BSR_MV(double, int64_t), \
                      const qel::sparse::SparseMatrixDescriptor* matrix)
FOR_HANDLES(DECLARE_HANDLE)
FOR_TRIANGLES(DECLARE_TRIANGLE)
QEL_KERNEL_FUNCTION(int32_t, qel_sparse_d_bsr_mv_def_ker_i8_avx2,
                    QEL_SPARSE_BSR_MV_DEFAULT(double, int64_t))
#define DECLARE_GENERAL(name, function, T) \
  QEL_KERNEL_FUNCTION(void, function, QEL_BSR_GEMVOUT_PAR(T, int64_t))
#define DECLARE_SYMMETRIC(name, function) \
  QEL_KERNEL_FUNCTION(void, function, QEL_BSR_MVOUT_PAR(double, int64_t))
#define DECLARE_DENSE(name, function, T, op, columns, goal) \
  QEL_KERNEL_FUNCTION(void, function, const int64_t*, QEL_BSRMM(T, int64_t))
#define DECLARE_SOLVE(name, function) \
  QEL_KERNEL_FUNCTION(void, function, QEL_BSR_SOLVE(double, int64_t))
FOR_GENERAL(DECLARE_GENERAL)
FOR_SYMMETRIC(DECLARE_SYMMETRIC)
FOR_DENSE(DECLARE_DENSE)
FOR_SOLVES(DECLARE_SOLVE)

namespace qel::bench {
namespace {

// Rows of 14 blocks in a band that ends at the diagonal, or for `upper` begins there. Matrices
// beyond the caches lie where the last one lay, as in csr.cpp.
constexpr int64_t length = 14, one = 1;
// column and begin belong to the Band, but value points into memory that it does not own. Building
// a second Band of the same type writes over the values of the first.
template <class T>
struct Band {
  // Only whole rows count: in double precision with blocks of 4 a row takes 14 * (128 + 8) = 1904
  // bytes.
  Band(int64_t bytes, int64_t size, bool upper = false)
      : size(size), m(bytes / (length * (size * size * sizeof(T) + sizeof(int64_t)))) {
    // Allocated once for each element type and kept until the program ends. It holds in_memory
    // bytes, so the constructor must not be asked for more than that.
    static char* const block = static_cast<char*>(std::aligned_alloc(4096, in_memory));
    value = reinterpret_cast<T*>(block);
    // Clears the ones that an earlier Band left, which lie at other places if its blocks had
    // another size.
    std::fill_n(value, m * length * size * size, T{});
    for (int64_t r = 0; r < m; ++r)
      for (int64_t i = 0; i < length; ++i) {
        // Columns beyond the edge are moved onto it, so that rows keep 14 entries. In row 2 of a
        // lower band i = 0 to 11 give column 0, i = 12 gives 1 and i = 13 gives 2. In an upper
        // band it is the last column that repeats.
        const int64_t c = upper ? std::min(r + i, m - 1) : std::max<int64_t>(r - length + 1 + i, 0);
        // Makes a block on the diagonal an identity. Its ones lie size + 1 elements apart whether
        // blocks are stored by rows or by columns, so one matrix serves both layouts. In row 0 of
        // a lower band all 14 blocks fall on column 0 and get the ones.
        if (c == r)
          for (int64_t k = 0; k < size; ++k) value[((r * length + i) * size + k) * size + k] = T{1};
        column.push_back(c);
      }
    // Holds because no row is short: row r begins at 14 * r, and the last offset closes the last
    // row.
    for (int64_t r = 0; r <= m; ++r) begin.push_back(r * length);
  }
  // Counts one vector and leaves out begin: in double precision with blocks of 4, a row makes 1904
  // + 4 * 8 = 1936 bytes.
  double bytes() const {
    return m * length * (size * size * sizeof(T) + 8.) + m * size * sizeof(T);
  }
  int64_t size, m;
  T* value;
  std::vector<int64_t> column, begin;
};

// Band counts columns from 0, but x is passed from its second block on. A kernel that counts from
// 1 steps back by one block, so it finds column 0 in the first block of x; passed from its start,
// x would be read before its beginning. The test on sizeof lets double alone set a goal.
#define GENERAL(name, function, T)                                                             \
  void name(benchmark::State& state) {                                                         \
    const Band<T> a(in_memory, state.range(0));                                                \
    std::vector<T> x(a.m*a.size + a.size, T{1}), y(x);                                         \
    const T alpha{1}, beta{};                                                                  \
    read(state, a.bytes(), [&] {                                                               \
      function(&one, &a.m, nullptr, &a.size, &alpha, a.value, a.column.data(), a.begin.data(), \
               a.begin.data() + 1, x.data() + a.size, &beta, y.data());                        \
    });                                                                                        \
    if (sizeof(T) == sizeof(double)) set_goal(state, a.size < 4 ? 0.6 : 0);                    \
  }                                                                                            \
  BENCHMARK(name)->Arg(2)->Arg(3)->Arg(4)->Arg(8);
FOR_GENERAL(GENERAL)

// The goals of general matrices: double with blocks of 2, 3, 4 and 8, single with 4.
template <class T>
double goal_of(int64_t size) {
  // float and ComplexDouble leave by these two tests, so the last line is for double alone, where
  // blocks of 8 share 0.85 with those of 4.
  if (std::is_same_v<T, float>) return size == 4 ? 0.75 : 0;
  if (!std::is_same_v<T, double>) return 0;
  return size == 2 ? 0.65 : size == 3 ? 0.75 : 0.85;
}
// matrix is empty for the general kernels and one descriptor for the triangles, added after the
// arguments common to both. Unlike in GENERAL, x is passed from its start, so columns are taken as
// counted from 0.
template <class T, class Function, class... Matrix>
void multiply(benchmark::State& state, Function function, double share, const Matrix*... matrix) {
  const Band<T> a(in_memory, state.range(0));
  std::vector<T> x(a.m * a.size, T{1}), y(x);
  read(state, a.bytes(), [&] {
    function(0, a.m, a.size, 0, T{}, T{1}, y.data(), x.data(), a.value, a.begin.data(),
             a.column.data(), matrix...);
  });
  // share scales the goal of a general matrix: a triangle with blocks of 2 gets 0.8 * 0.65 = 0.52.
  set_goal(state, share * goal_of<T>(a.size));
}
#define HANDLE(name, function, T)                                         \
  void name(benchmark::State& state) { multiply<T>(state, function, 1); } \
  BENCHMARK(name)->Arg(2)->Arg(3)->Arg(4)->Arg(8);
FOR_HANDLES(HANDLE)

using namespace sparse;
// triangle and mirrored name the lower half, which is where a Band built without upper has its
// blocks. whole takes the same blocks as a full matrix.
constexpr SparseMatrixDescriptor triangle{SparseMatrixKind::triangular, SparseFill::lower,
                                          SparseDiag::non_unit},
    mirrored{SparseMatrixKind::symmetric, SparseFill::lower, SparseDiag::non_unit},
    whole{SparseMatrixKind::general};
#define TRIANGLE(name, function)                                                            \
  void name(benchmark::State& state) { multiply<double>(state, function, 0.8, &triangle); } \
  BENCHMARK(name)->Arg(2)->Arg(3)->Arg(4)->Arg(8);
FOR_TRIANGLES(TRIANGLE)

// By the default kernel, which adds to y: 4 by 4 blocks by rows and by columns.
void add(benchmark::State& state, SparseOp operation, const SparseMatrixDescriptor& matrix) {
  const Band<double> a(in_memory, 4);
  std::vector<double> x(a.m * a.size, 1), y(x);
  // state.range(0) goes in as the layout of the blocks. The band need not change with it, as zero
  // and identity blocks look the same both ways.
  read(state, a.bytes(), [&] {
    qel_sparse_d_bsr_mv_def_ker_i8_avx2(0, a.m, 0, a.begin.data(), a.begin.data() + 1,
                                        a.column.data(), a.value, 1, 0, x.data(), y.data(),
                                        operation, &matrix, state.range(0), a.size);
  });
}
void sparse_bsr_d_symmetric(benchmark::State& state) { add(state, SparseOp::none, mirrored); }
// In a transposed product a row of the band adds to y at the columns of its 14 blocks, not at one
// place.
void sparse_bsr_d_transposed(benchmark::State& state) { add(state, SparseOp::transpose, whole); }
BENCHMARK(sparse_bsr_d_symmetric)->Arg(0)->Arg(1);
BENCHMARK(sparse_bsr_d_transposed)->Arg(0)->Arg(1);

// y is shifted by a block just as x is, since a stored block also counts mirrored and then writes
// to y at the place of its column.
#define SYMMETRIC(name, function)                                                              \
  void name(benchmark::State& state) {                                                         \
    const Band<double> a(in_memory, state.range(0));                                           \
    std::vector<double> x(a.m*a.size + a.size, 1), y(x);                                       \
    const double alpha = 1;                                                                    \
    read(state, a.bytes(), [&] {                                                               \
      function(&one, &a.m, nullptr, &a.size, &alpha, a.value, a.column.data(), a.begin.data(), \
               a.begin.data() + 1, x.data() + a.size, y.data() + a.size);                      \
    });                                                                                        \
  }                                                                                            \
  BENCHMARK(name)->Arg(2)->Arg(4)->Arg(8);
FOR_SYMMETRIC(SYMMETRIC)

// Dense columns, all in the second cache.
#define DENSE(name, function, T, op, columns, goal)                                             \
  void name(benchmark::State& state) {                                                          \
    const Band<T> a(8 * in_cache, state.range(0));                                              \
    const bool by_rows = std::string_view(#name).ends_with("rows");                             \
    const int64_t plain = op, width = columns, n = a.m * a.size, ld = by_rows ? width : n,      \
                  shift = !by_rows;                                                             \
    std::vector<T> x(n*width, T{1}), y(x);                                                      \
    const T alpha{1};                                                                           \
    compute<T>(state, flops<T> * a.m * length * a.size * a.size * width, [&] {                  \
      function(&plain, &a.m, &width, &a.size, &alpha, a.value, a.column.data(), a.begin.data(), \
               a.begin.data() + 1, x.data(), &ld, y.data(), &ld, &shift);                       \
    });                                                                                         \
    if (a.size == 4) set_goal(state, goal);                                                     \
  }                                                                                             \
  BENCHMARK(name)->Arg(2)->Arg(4)->Arg(8);
FOR_DENSE(DENSE)

// Forwards (1) and backwards (0), and the size of the blocks.
#define SOLVE(name, function)                                                               \
  void name(benchmark::State& state) {                                                      \
    const int64_t lower = state.range(0);                                                   \
    const Band<double> a(in_memory, state.range(1), !lower);                                \
    std::vector<double> x(a.m* a.size, 1);                                                  \
    const int64_t ld = x.size(), shift = std::string_view(#name).ends_with("columns");      \
    read(state, a.bytes(), [&] {                                                            \
      function(&lower, &one, &a.m, &one, &a.size, a.value, a.column.data(), a.begin.data(), \
               a.begin.data() + 1, x.data(), &ld, &shift);                                  \
    });                                                                                     \
    if (a.size == 4) set_goal(state, 0.5);                                                  \
  }                                                                                         \
  BENCHMARK(name)->ArgsProduct({{1, 0}, {2, 3, 4}});
FOR_SOLVES(SOLVE)

}  // namespace
}  // namespace qel::bench
