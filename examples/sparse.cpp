// A system with a sparse matrix behind a handle: conjugate gradients, which a sweep of Gauss-Seidel
// down and up brings to their end in half the steps. Link both libraries, libqel_avx2 for the
// handles and libqel_core for what takes them.

#include "core_api/sparse.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <utility>
#include <vector>

#include "kernel_api/sparse_handles.hpp"

using namespace qel::sparse;
using Vector = std::vector<double>;

// The rows of the 7-point Laplacian of a grid with m nodes a side.
struct Grid {
  std::vector<int32_t> start{0}, column;
  Vector value;

  explicit Grid(int m) {
    const int steps[] = {-m * m, -m, -1, 0, 1, m, m * m};
    for (int node = 0; node < m * m * m; ++node) {
      const int place[] = {node % m, node / m % m, node / (m * m)};
      const bool inside[] = {place[2] > 0,     place[1] > 0,     place[0] > 0,    true,
                             place[0] < m - 1, place[1] < m - 1, place[2] < m - 1};
      for (int k = 0; k < 7; ++k)
        if (inside[k]) column.push_back(node + steps[k]), value.push_back(k == 3 ? 6 : -1);
      start.push_back(column.size());
    }
  }
};

void check(SparseStatus status) {
  if (status == SparseStatus::success) return;
  std::printf("status %d\n", int(status));
  std::exit(1);
}
double dot(const Vector& a, const Vector& b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.);
}

int main() {
  const Grid grid(40);
  const int32_t n = grid.start.size() - 1;
  const SparseMatrixDescriptor general{SparseMatrixKind::general};
  constexpr SparseOp plain = SparseOp::none;

  SparseMatrixHandle<int32_t>* a;
  check(qel_sparse_d_create_csr_i4_avx2(&a, 0, n, n, grid.start.data(), grid.start.data() + 1,
                                        grid.column.data(), grid.value.data()));
  check(qel_sparse_set_mv_hint_i4_avx2(a, plain, &general, 100));
  check(qel_sparse_set_symgs_hint_i4_avx2(a, plain, &general, 100));
  check(qel_sparse_optimize_i4_avx2(a));

  // The right-hand side belongs to a solution of ones.
  const Vector ones(n, 1);
  Vector x(n), r(n), z(n), p(n), q(n);
  check(qel_sparse_d_mv_i4(plain, &general, a, 1, ones.data(), 0, r.data()));
  const double first = std::sqrt(dot(r, r));
  double along = 1;
  int steps = 0;
  for (; std::sqrt(dot(r, r)) > 1e-12 * first && steps < 100; ++steps) {
    check(qel_sparse_d_symgs_i4(plain, &general, a, 0, r.data(), z.data()));
    const double before = std::exchange(along, dot(r, z));
    for (int i = 0; i < n; ++i) p[i] = z[i] + (steps ? along / before : 0) * p[i];
    check(qel_sparse_d_mv_i4(plain, &general, a, 1, p.data(), 0, q.data()));
    const double step = along / dot(p, q);
    for (int i = 0; i < n; ++i) x[i] += step * p[i], r[i] -= step * q[i];
  }
  check(qel_sparse_destroy_i4_avx2(a));

  double error = 0;
  for (const double value : x) error = std::max(error, std::abs(value - 1));
  std::printf("%d unknowns, %d steps, largest error: %.1e\n", n, steps, error);
  return error < 1e-9 ? 0 : 1;
}
