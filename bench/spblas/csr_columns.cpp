// Compressed rows beside 64 dense columns, and their triangles beside one vector.

#include <vector>

#include "bench/support.hpp"
#include "kernel_api/spblas.hpp"

// name<T>: the kernel of that precision for 64-bit integers and columns that count from 0.
#define KERNEL(name, arguments, letters)                                                       \
  QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_scsr0##letters, arguments(float, int64_t))         \
  QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_dcsr0##letters, arguments(double, int64_t))        \
  QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_ccsr0##letters, arguments(ComplexFloat, int64_t))  \
  QEL_KERNEL_FUNCTION(void, qel_spblas_avx2_zcsr0##letters, arguments(ComplexDouble, int64_t)) \
  template <class T>                                                                           \
  constexpr auto name = [] {                                                                   \
    if constexpr (std::same_as<T, float>) return qel_spblas_avx2_scsr0##letters;               \
    if constexpr (std::same_as<T, double>) return qel_spblas_avx2_dcsr0##letters;              \
    if constexpr (std::same_as<T, ComplexFloat>) return qel_spblas_avx2_ccsr0##letters;        \
    if constexpr (std::same_as<T, ComplexDouble>) return qel_spblas_avx2_zcsr0##letters;       \
  }();
// The same kernel comes with two layouts. Those with c are called with dense arrays stored by
// rows, a line being as long as the number of columns; general_by_columns, with f, gets contiguous
// columns, a line being m long. A mix-up would still compile, as the argument types are the same.
KERNEL(general, QEL_CSR_MMOUT_PAR, ng__c__mmout_par)
KERNEL(general_by_columns, QEL_CSR_MMOUT_PAR, ng__f__mmout_par)
KERNEL(general_vector, QEL_CSR_MVOUT_PAR, ng__c__mvout_par)
KERNEL(transposed, QEL_CSR_MMOUT_PAR, tg__c__mmout_par)
KERNEL(triangular, QEL_CSR_MMOUT_PAR, ntlnc__mmout_par)
KERNEL(symmetric, QEL_CSR_MMOUT_PAR, nslnc__mmout_par)
KERNEL(solve, QEL_CSR_SMOUT_PAR, ntlnc__smout_par)
KERNEL(solve_upper, QEL_CSR_SMOUT_PAR, ntunc__smout_par)
KERNEL(solve_transposed, QEL_CSR_SMOUT_PAR, ttlnc__smout_par)
KERNEL(vector_product, QEL_CSR_MVOUT_PAR, ntlnc__mvout_par)
KERNEL(vector_solve, QEL_CSR_SVOUT_SEQ, ntlnc__svout_seq)
KERNEL(vector_solve_upper, QEL_CSR_SVOUT_SEQ, ntunc__svout_seq)
KERNEL(vector_solve_transposed, QEL_CSR_SVOUT_SEQ, ttlnc__svout_seq)

namespace qel::bench {
namespace {

// Rows of up to 16 entries that end at the diagonal, or begin there. Neighbours lie `gap` apart.
template <class T>
struct Band {
  std::vector<T> val;
  // `begin` starts with a 0 and gains one element per row, m + 1 in all, so the end of a row is
  // the begin of the next.
  std::vector<int64_t> indx, begin{0};
  Band(int64_t m, int64_t gap = 1, bool upper = false) {
    val.reserve(16 * m), indx.reserve(16 * m);
    for (int64_t r = 0; r < m; ++r) {
      for (int64_t i = 0; i < 16; ++i) {
        // Columns ascend in both forms. With a gap of 1, row 20 covers 5 to 20, or 20 to 35 if
        // upper. With a gap of 37, row 600 starts at 600 - 15 * 37 = 45.
        const int64_t c = r + (upper ? i : i - 15) * gap;
        // Rows near the edge are cut short rather than wrapped round: row 0 of a lower band keeps
        // its diagonal alone.
        if (c < 0 || c >= m) continue;
        // The 15 neighbours add up to 15 / 32, less than the diagonal of 1, so a solve does not
        // blow up. Both values are exact in binary.
        val.push_back(c == r ? T{1} : T{0.03125});
        indx.push_back(c);
      }
      begin.push_back(val.size());
    }
  }
  // The entries that are really there. A lower band of 1000 rows with gap 1 has 16000 - 120 =
  // 15880, as the first 15 rows lack 15, 14, ... 1. The double keeps the products formed from it
  // out of integer arithmetic.
  double terms() const { return val.size(); }
};
// Expects the matrix under the name `a` where it is used, and passes begins and ends of the rows
// as two views of one array.
#define MATRIX a.val.data(), a.indx.data(), a.begin.data(), a.begin.data() + 1

template <class T, auto multiply>
void columns(benchmark::State& state, double goal, bool by_rows = false, double times = 1) {
  // The kernel works on the part from first to last, counted from 1 with both ends included. For
  // csr_general that part is a range of rows, for the others a range of dense columns, so `last`
  // must follow the kernel or some of the work is left out.
  const int64_t m = state.range(0), n = 64, first = 1, last = by_rows ? m : n;
  const Band<T> a(m);
  std::vector<T> b(m * n, T{1}), c(m * n);
  const T alpha{1}, beta{};
  // Only the kernel that is split by rows has a goal for 100000 rows too, a fixed 0.4. The others
  // are held to one at 1000 rows alone.
  if (m == 1000 || by_rows) set_goal(state, m == 1000 ? goal : 0.4);
  compute<T>(state, flops<T> * a.terms() * n * times, [&] {
    multiply(&first, &last, &m, &n, &m, &alpha, MATRIX, b.data(), &n, c.data(), &n, &beta);
  });
}
template <class T>
void csr_general(benchmark::State& state) {
  columns<T, general<T>>(state, 0.5, true);
}
template <class T>
void csr_triangular(benchmark::State& state) {
  // The sizes are equal for a real type only, so real elements aim at 0.45 and complex ones at
  // 0.4.
  columns<T, triangular<T>>(state, sizeof(T) == sizeof(Real<T>) ? 0.45 : 0.4);
}
template <class T>
void csr_symmetric(benchmark::State& state) {  // all but the diagonal counts twice
  // Of 16 stored entries 15 are used on both sides of the diagonal and one is used once: 15 * 2 +
  // 1 = 31.
  columns<T, symmetric<T>>(state, 0.4, false, 31.0 / 16);
}
template <class T>
void csr_transposed(benchmark::State& state) {
  columns<T, transposed<T>>(state, 0.35);
}

template <class T, auto solve>
void solve_columns(benchmark::State& state, double goal, bool upper = false) {
  const int64_t m = 1000, n = 64, first = 1, shift = 0;
  const Band<T> a(m, 1, upper);
  // The solve overwrites its right-hand sides. Zeros solve to zeros, so each repetition meets the
  // same input.
  std::vector<T> c(m * n, T{});
  set_goal(state, goal);
  compute<T>(state, flops<T> * a.terms() * n,
             [&] { solve(&first, &n, &m, &n, nullptr, MATRIX, c.data(), &n, &shift); });
}
template <class T>
void csr_solve(benchmark::State& state) {
  solve_columns<T, solve<T>>(state, 0.45);
}
template <class T>
void csr_solve_upper(benchmark::State& state) {
  solve_columns<T, solve_upper<T>>(state, 0.45, true);
}
template <class T>
void csr_solve_transposed(benchmark::State& state) {
  // The matrix stays a lower one, since the kernel transposes it itself; only csr_solve_upper
  // needs a band that begins at the diagonal.
  solve_columns<T, solve_transposed<T>>(state, 0.35);
}

// Whatever follows the name is appended to each registration. The products need an Arg because
// `columns` reads range(0); the solves fix m at 1000 and go without.
#define PRECISIONS(name, ...)                         \
  BENCHMARK_TEMPLATE(name, float) __VA_ARGS__;        \
  BENCHMARK_TEMPLATE(name, double) __VA_ARGS__;       \
  BENCHMARK_TEMPLATE(name, ComplexFloat) __VA_ARGS__; \
  BENCHMARK_TEMPLATE(name, ComplexDouble) __VA_ARGS__;
PRECISIONS(csr_general, ->Arg(1000)->Arg(100000))
PRECISIONS(csr_triangular, ->Arg(1000)->Arg(100000))
PRECISIONS(csr_symmetric, ->Arg(1000))
PRECISIONS(csr_transposed, ->Arg(1000))
PRECISIONS(csr_solve)
PRECISIONS(csr_solve_upper)
PRECISIONS(csr_solve_transposed)

// Columns that are contiguous, four in one call or in a call each: the share tells which is faster.
template <class T, bool together>
void csr_four_columns(benchmark::State& state) {
  const int64_t m = 1000, n = 4, first = 1;
  const Band<T> a(m);
  std::vector<T> b(m * n, T{1}), c(m * n);
  const T alpha{1}, beta{};
  compute<T>(state, flops<T> * a.terms() * n, [&] {
    // The return ends the lambda here, so the loop below runs only for separate calls. This call
    // is given columns 1 to 4, while each call in the loop gets rows 1 to m of one column.
    if (together)
      return general_by_columns<T>(&first, &n, &m, &n, &m, &alpha, MATRIX, b.data(), &m, c.data(),
                                   &m, &beta);
    for (int64_t j = 0; j < n; ++j)
      general_vector<T>(&first, &m, &m, &m, &alpha, MATRIX, b.data() + j * m, c.data() + j * m,
                        &beta);
  });
}
#define FOUR(T)                                  \
  BENCHMARK_TEMPLATE(csr_four_columns, T, true); \
  BENCHMARK_TEMPLATE(csr_four_columns, T, false);
FOUR(float)
FOUR(double)
FOUR(ComplexFloat)
FOUR(ComplexDouble)

// One vector, and a matrix beyond the caches.
template <class T>
void one_vector(benchmark::State& state, double goal, const auto& work, bool upper = false) {
  // Sized so that the matrix alone fills in_memory: for double 2^28 / (16 * 16) = 1048576 rows.
  const int64_t m = in_memory / (16 * (sizeof(T) + sizeof(int64_t)));
  const Band<T> a(m, state.range(0), upper);
  std::vector<T> x(m, T{1}), y(m);
  if (std::same_as<T, double> && state.range(0) == 1) set_goal(state, goal);
  // Two vectors fit both uses: a product reads x and writes y, a solve reads y and writes it back.
  read(state, a.terms() * (sizeof(T) + sizeof(int64_t)) + 2 * m * sizeof(T),
       [&] { work(m, a, x.data(), y.data()); });
}
template <class T>
void csr_triangle_vector(benchmark::State& state) {
  one_vector<T>(state, 0.55, [](const int64_t& m, const Band<T>& a, const T* x, T* y) {
    const int64_t first = 1;
    const T alpha{1}, beta{};
    // Rows 1 to m in a single call, so the whole product is done at once.
    vector_product<T>(&first, &m, nullptr, nullptr, &alpha, MATRIX, x, y, &beta);
  });
}
template <class T, auto solve>
void solve_vector(benchmark::State& state, bool upper = false) {
  one_vector<T>(
      state, 0.5,
      [](const int64_t& m, const Band<T>& a, const T*, T* y) { solve(&m, nullptr, MATRIX, y); },
      upper);
}
template <class T>
void csr_solve_vector(benchmark::State& state) {
  solve_vector<T, vector_solve<T>>(state);
}
template <class T>
void csr_solve_upper_vector(benchmark::State& state) {
  // The flag must go with the kernel: it makes the band begin at the diagonal, where an upper
  // solve expects its first entry.
  solve_vector<T, vector_solve_upper<T>>(state, true);
}
template <class T>
void csr_solve_transposed_vector(benchmark::State& state) {
  solve_vector<T, vector_solve_transposed<T>>(state);
}
// With a gap of 1 a row of a solve needs the result of the row just before it. With 37 the nearest
// one needed is 37 rows back, so neighbouring rows do not wait for each other, but the columns are
// no longer contiguous.
#define VECTORS(name)                                \
  BENCHMARK_TEMPLATE(name, float)->Arg(1)->Arg(37);  \
  BENCHMARK_TEMPLATE(name, double)->Arg(1)->Arg(37); \
  BENCHMARK_TEMPLATE(name, ComplexDouble)->Arg(1)->Arg(37);
VECTORS(csr_triangle_vector)
VECTORS(csr_solve_vector)
VECTORS(csr_solve_upper_vector)
VECTORS(csr_solve_transposed_vector)

}  // namespace
}  // namespace qel::bench
