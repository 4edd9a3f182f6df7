// Dense linear algebra by the names of BLAS and LAPACK: a product, a Cholesky factorization and the
// two triangular solves that undo the product. Matrices lie by columns, and every argument goes by
// address.

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "kernel_api/factorizations.hpp"
#include "kernel_api/level3.hpp"

int main() {
  const int64_t n = 3, columns = 2;
  double a[] = {4, 2, 2, 2, 5, 1, 2, 1, 6};  // symmetric and positive definite
  const double x[] = {1, 2, 3, -1, 0, 2}, one = 1, zero = 0;
  double b[6];

  // B = A * X
  qel_blas_avx2_xdgemm("N", "N", &n, &columns, &n, &one, a, &n, x, &n, &zero, b, &n);

  // A = L * L', in the place of A
  int64_t info = 0;
  qel_lapack_ps_avx2_dpotrf_small("L", &n, a, &n, &info);
  if (info) return std::printf("column %ld has no pivot\n", info), 1;

  // B = inverse(L') * inverse(L) * B
  qel_blas_avx2_xdtrsm("L", "L", "N", "N", &n, &columns, &one, a, &n, b, &n);
  qel_blas_avx2_xdtrsm("L", "L", "T", "N", &n, &columns, &one, a, &n, b, &n);

  double error = 0;
  for (int i = 0; i < 6; ++i) error = std::max(error, std::abs(b[i] - x[i]));
  for (int i = 0; i < n; ++i) std::printf("%8.4f %8.4f\n", b[i], b[i + n]);
  std::printf("largest error: %.1e\n", error);
  return error < 1e-14 ? 0 : 1;
}
