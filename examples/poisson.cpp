// -u_xx - u_yy = f on a rectangle of 2 by 1, for u = sin(pi x / 2) * cos(pi y). u is known on the
// sides at both ends of x, its slope on the others. With half the steps a quarter of the error is
// left.

#include "kernel_api/poisson.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

constexpr double pi = std::numbers::pi, width = 2, height = 1;

double solution(double x, double y) { return std::sin(pi * x / 2) * std::cos(pi * y); }

// The largest error on a grid of 2n by n intervals.
double solve(int64_t n) {
  const int64_t nx = 2 * n, ny = n;
  std::vector<double> f((nx + 1) * (ny + 1));
  for (int64_t j = 0; j <= ny; ++j)
    for (int64_t i = 0; i <= nx; ++i)
      f[i + j * (nx + 1)] = 1.25 * pi * pi * solution(i * width / nx, j * height / ny);
  // u is 0 at both ends of x, and so is its slope at both ends of y.
  const std::vector<double> left(ny + 1), right(ny + 1), bottom(nx + 1), top(nx + 1);

  const double from = 0, q = 0;
  PdeParams params{};
  std::vector<double> reals(3 * (nx + ny) + 14);
  void* handle;
  int64_t status;
  const auto failed = [&](const char* step) {
    if (status) std::printf("%s: status %ld\n", step, status);
    return status != 0;
  };
  qel_pdepl_avx2_d_init_helmholtz_2d(&from, &width, &from, &height, &nx, &ny, "DDNN", &q, &params,
                                     reals.data(), &status);
  qel_pdepl_avx2_d_commit_helmholtz_2d(f.data(), left.data(), right.data(), bottom.data(),
                                       top.data(), &handle, &params, reals.data(), &status);
  if (failed("commit")) return INFINITY;
  qel_pdepl_avx2_d_helmholtz_2d(f.data(), left.data(), right.data(), bottom.data(), top.data(),
                                &handle, &params, reals.data(), &status);
  if (failed("solve")) return INFINITY;
  qel_pdepl_avx2_free_helmholtz_2d(&handle, &params, &status);

  double error = 0;
  for (int64_t j = 0; j <= ny; ++j)
    for (int64_t i = 0; i <= nx; ++i)
      error = std::max(error,
                       std::abs(f[i + j * (nx + 1)] - solution(i * width / nx, j * height / ny)));
  return error;
}

int main() {
  const double coarse = solve(50), fine = solve(100);
  std::printf("largest error with  50 intervals: %.2e\n", coarse);
  std::printf("               with 100 intervals: %.2e\n", fine);
  return std::abs(coarse / fine - 4) < .1 ? 0 : 1;
}
