#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "bench/support.hpp"
#include "kernel_api/spblas.hpp"

#define FOR_KERNELS(M)                                                        \
  M(csr_d, qel_spblas_avx2_dcsr0ng__c__mvout_par, double, int64_t)            \
  M(csr_s_lp64, qel_spblas_lp64_avx2_scsr1ng__f__mvout_par, float, int32_t)   \
  M(csr_z, qel_spblas_avx2_zcsr0ng__c__mvout_par, ComplexDouble, int64_t)     \
  M(csr_d_transposed, qel_spblas_avx2_dcsr0tg__c__mvout_par, double, int64_t) \
  M(csr_d_symmetric, qel_spblas_avx2_dcsr0nslnc__mvout_par, double, int64_t)  \
  M(csr_d_symmetric_unit, qel_spblas_avx2_dcsr0nsluc__mvout_par, double, int64_t)
#define DECLARE(name, function, T, Int) \
  QEL_KERNEL_FUNCTION(void, function, QEL_CSR_MVOUT_PAR(T, Int))
FOR_KERNELS(DECLARE)

namespace qel::bench {
namespace {

// The matrix lies where the last one lay: pages given back and taken anew are out of order in
// memory, and are read at two thirds of the speed.
template <class T>
T* matrix_memory(int64_t offset) {
  static char* const block = static_cast<char*>(std::aligned_alloc(4096, in_memory));
  return reinterpret_cast<T*>(block + offset);
}

// Rows of `length` entries, in a band that ends at the diagonal or with columns anywhere, beside a
// plain read of the matrix.
template <class T, class Int>
void csr(benchmark::State& state, void (*multiply)(QEL_CSR_MVOUT_PAR(T, Int)), bool scattered) {
  const int64_t length = state.range(0);
  const Int m = in_memory / (length * (sizeof(T) + sizeof(Int))), first = 1;
  T* const val = matrix_memory<T>(0);
  Int* const indx = matrix_memory<Int>(m * length * sizeof(T));
  std::fill_n(val, m * length, T{1});
  std::vector<T> x(m, T{1}), y(m);
  std::vector<Int> begin(m + 1);
  std::minstd_rand random;
  for (int64_t r = 0, at = 0; r < m; begin[++r] = at)
    for (int64_t i = 1; i <= length; ++i)
      indx[at++] = scattered ? random() % (m - 1) + 1 : std::max<int64_t>(r - length + i, 1);
  const T alpha{1}, beta{};
  read(state, m * (length + 1) * (sizeof(T) + sizeof(Int)) + m * sizeof(T), [&] {
    multiply(&first, &m, &m, &m, &alpha, val, indx, begin.data(), begin.data() + 1, x.data(),
             y.data(), &beta);
  });
}

#define BANDED(name, function, T, Int)                                        \
  void name(benchmark::State& state) { csr<T, Int>(state, function, false); } \
  BENCHMARK(name)->Arg(4)->Arg(16)->Arg(64);
FOR_KERNELS(BANDED)

void csr_d_scattered(benchmark::State& state) {
  csr<double, int64_t>(state, qel_spblas_avx2_dcsr0ng__c__mvout_par, true);
}
BENCHMARK(csr_d_scattered)->Arg(16);

}  // namespace
}  // namespace qel::bench
