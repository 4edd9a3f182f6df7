/*
 * Times products of matrices kept as lists of entries, with one vector and with 32 dense columns,
 * and one solve with a lower triangle. FOR_PRODUCTS holds the stems of kernel names and is
 * expanded once into declarations and once into benchmarks. List makes entries up to the diagonal
 * and no further, so the same lists serve the general, triangular and symmetric kernels.
 */
#include <algorithm>
#include <random>
#include <string_view>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/spblas.hpp"

// Kernel, element and index type, and the goal for one vector with 16 entries a row.
#define FOR_PRODUCTS(M)                                                      \
  M(coo_d, qel_spblas_avx2_dcoo0ng__c__, double, int64_t, 0.80)              \
  M(coo_s_lp64, qel_spblas_lp64_avx2_scoo0ng__c__, float, int32_t, 0.35)     \
  M(coo_z, qel_spblas_avx2_zcoo0ng__c__, ComplexDouble, int64_t, 0.50)       \
  M(coo_c_lp64, qel_spblas_lp64_avx2_ccoo0ng__c__, ComplexFloat, int32_t, 0) \
  M(coo_d_triangular, qel_spblas_avx2_dcoo0ntlnc__, double, int64_t, 0)      \
  M(coo_d_symmetric, qel_spblas_avx2_dcoo0nslnc__, double, int64_t, 0.45)
// function is a stem: the endings pasted on turn one entry of the list into the kernel for a
// vector and the one for many columns.
#define DECLARE(name, function, T, Int, goal)                               \
  QEL_KERNEL_FUNCTION(void, function##mvout_par, QEL_COO_MVOUT_PAR(T, Int)) \
  QEL_KERNEL_FUNCTION(void, function##mmout_par, QEL_COO_MMOUT_PAR(T, Int))
FOR_PRODUCTS(DECLARE)
QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_dcoo0ntlnc__svout_seq, QEL_COO_SVOUT_SEQ(double, int64_t))

namespace qel::bench {
namespace {

// So many entries in each row up to the diagonal, in row order or shuffled.
template <class T, class Int>
struct List {
  List(int64_t bytes, int64_t length, bool shuffled) {
    m = bytes / (length * (sizeof(T) + 2 * sizeof(Int)));
    // Columns rise and end at the diagonal, and those below 0 become 0. With length 4, row 2 has
    // the columns 0, 0, 1, 2.
    for (int64_t r = 0; r < m; ++r)
      for (int64_t i = length - 1; i >= 0; --i)
        row.push_back(r), column.push_back(std::max<int64_t>(r - i, 0));
    val.assign(row.size(), T{1});
    nnz = row.size();
    if (!shuffled) return;
    std::minstd_rand random;
    // j lies between 0 and i, so an entry may keep its place. row and column must move together;
    // val can stay, as its values are all equal. random starts from its default seed, so the order
    // is the same in each run.
    for (int64_t i = nnz - 1; i > 0; --i) {
      const int64_t j = random() % (i + 1);
      std::swap(row[i], row[j]), std::swap(column[i], column[j]);
    }
  }
  double bytes() const { return nnz * (sizeof(T) + 2.0 * sizeof(Int)) + 3.0 * m * sizeof(T); }
  Int m, nnz;
  std::vector<T> val;
  std::vector<Int> row, column;
};

template <class T, class Int>
void one_vector(benchmark::State& state, void (*multiply)(QEL_COO_MVOUT_PAR(T, Int)), double goal) {
  const int64_t length = state.range(0);
  const List<T, Int> a(in_memory, length, state.range(1));
  std::vector<T> x(a.m, T{1}), y(a.m);
  const T alpha{1};
  // The range runs from entry 1 to entry nnz, so one call covers the whole list.
  const Int first = 1;
  // A goal of 0 in the list sets none.
  if (length == 16 && !state.range(1) && goal) set_goal(state, goal);
  read(state, a.bytes(), [&] {
    multiply(&first, &a.nnz, &a.m, &a.m, &alpha, a.val.data(), a.row.data(), a.column.data(),
             &a.nnz, x.data(), y.data());
  });
}

// 32 columns by rows; the dense rows stay in the caches.
template <class T, class Int>
void columns(benchmark::State& state, void (*multiply)(QEL_COO_MMOUT_PAR(T, Int)), bool mirrored) {
  const List<T, Int> a(in_cache * 32, 16, false);
  const Int n = 32, first = 1;
  std::vector<T> b(a.m * n, T{1}), c(a.m * n);
  const T alpha{1}, beta{1};
  if (!mirrored) set_goal(state, 0.35);
  // An entry off the diagonal of a symmetric matrix also acts mirrored, hence twice the
  // operations.
  compute<T>(state, flops<T> * a.nnz * n * (mirrored ? 2 : 1), [&] {
    multiply(&first, &n, &a.m, &a.m, &alpha, a.val.data(), a.row.data(), a.column.data(), &a.nnz,
             b.data(), &n, c.data(), &n, &beta);
  });
}

// Goes by the stem: dcoo0nslnc contains 0ns, while dcoo0ntlnc and dcoo0ng do not.
constexpr bool symmetric(std::string_view name) { return name.find("0ns") != name.npos; }
#define PRODUCTS(name, function, T, Int, goal)                                                 \
  void name(benchmark::State& state) { one_vector<T, Int>(state, function##mvout_par, goal); } \
  void name##_columns(benchmark::State& state) {                                               \
    columns<T, Int>(state, function##mmout_par, symmetric(#function));                         \
  }                                                                                            \
  BENCHMARK(name)->Args({4, 0})->Args({16, 0})->Args({64, 0})->Args({16, 1});                  \
  BENCHMARK(name##_columns);
FOR_PRODUCTS(PRODUCTS)

// A million entries, sorted first.
void coo_d_solve(benchmark::State& state) {
  // 16 entries of 24 bytes make 384 bytes a row, so there are 65536 rows and 1048576 entries.
  const List<double, int64_t> a(24 << 20, 16, false);
  std::vector<double> x(a.m, 1.0);
  set_goal(state, 0.10);
  read(state, a.bytes(), [&] {
    qel_spblas_avx2_dcoo0ntlnc__svout_seq(&a.m, nullptr, nullptr, a.val.data(), a.row.data(),
                                          a.column.data(), &a.nnz, nullptr, x.data());
  });
}
BENCHMARK(coo_d_solve);

}  // namespace
}  // namespace qel::bench
