// Many small systems at once. In compact storage the same element of several matrices lies side by
// side, so that every instruction works on all of them.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "kernel_api/compact.hpp"
#include "kernel_api/compact_lapack.hpp"

int main() {
  constexpr int64_t count = 1001, n = 5, one_column = 1;
  constexpr int32_t by_columns = 102, format = 182, lanes = 4;  // groups of 32 bytes: 4 doubles

  // A is a random matrix with a large diagonal, and b the sum of its columns: all x are 1.
  std::vector<double> a(count * n * n), b(count * n);
  std::vector<double*> each_a(count), each_b(count);
  for (int64_t m = 0; m < count; ++m) {
    each_a[m] = &a[m * n * n], each_b[m] = &b[m * n];
    for (int64_t i = 0; i < n * n; ++i) {
      each_a[m][i] = std::sin(m * n * n + i) + (i % (n + 1) == 0 ? 2 * n : 0);
      each_b[m][i % n] += each_a[m][i];
    }
  }

  constexpr int64_t whole = (count + lanes - 1) / lanes * lanes;
  std::vector<double> packed_a(whole * n * n), packed_b(whole * n);
  qel_blas_avx2_xdgepack_compact(by_columns, n, n, each_a.data(), n, packed_a.data(), n, format,
                                 count);
  qel_blas_avx2_xdgepack_compact(by_columns, n, 1, each_b.data(), n, packed_b.data(), n, format,
                                 count);

  // A = L * U without exchanges, then b = inverse(U) * inverse(L) * b
  int64_t info;
  qel_lapack_ps_avx2_dgetrfnp_compact_ps(&by_columns, &n, &n, packed_a.data(), &n, &info, &format,
                                         &whole);
  constexpr int32_t left = 141, lower = 122, upper = 121, plain = 111, ones = 132, stored = 131;
  qel_blas_avx2_xdtrsm_compact(by_columns, left, lower, plain, ones, n, one_column, 1,
                               packed_a.data(), n, packed_b.data(), n, format, whole);
  qel_blas_avx2_xdtrsm_compact(by_columns, left, upper, plain, stored, n, one_column, 1,
                               packed_a.data(), n, packed_b.data(), n, format, whole);
  qel_blas_avx2_xdgeunpack_compact(by_columns, n, 1, each_b.data(), n, packed_b.data(), n, format,
                                   count);

  double error = 0;
  for (const double x : b) error = std::max(error, std::abs(x - 1));
  std::printf("%ld systems of order %ld, largest error: %.1e\n", count, n, error);
  return error < 1e-14 ? 0 : 1;
}
