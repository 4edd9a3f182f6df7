// Poisson and Helmholtz problems with known solutions, and what happens to bad calls.

#include <array>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "core/control.hpp"
#include "kernel_api/poisson.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

using Point = std::array<double, 3>;
using Sizes = std::array<int64_t, 3>;

// A sum of products of waves, one factor for each axis.
struct Wave {
  double height;
  Point frequency, phase;
};
constexpr double turn = 2 * std::numbers::pi;
const Wave waves[] = {{1, {turn, turn, turn}, {.3, 2.3, 1.1}},
                      {.5, {0, turn, 0}, {1.5, 1.8, 1.5}},
                      {.3, {2 * turn, 0, 0}, {0, 1.5, 1.5}}};

double solution(const Point& x, int slope_along = -1) {
  double sum = 0;
  for (const Wave& w : waves) {
    double product = w.height;
    for (int d = 0; d < 3; ++d) {
      const double angle = w.frequency[d] * x[d] + w.phase[d];
      product *= d == slope_along ? w.frequency[d] * std::cos(angle) : std::sin(angle);
    }
    sum += product;
  }
  return sum;
}
double right_side(const Point& x, double q, int dims) {
  double sum = 0;
  for (const Wave& w : waves) {
    double product = w.height, squares = q;
    for (int d = 0; d < 3; ++d) {
      product *= std::sin(w.frequency[d] * x[d] + w.phase[d]);
      if (d < dims) squares += w.frequency[d] * w.frequency[d];
    }
    sum += squares * product;
  }
  return sum;
}

QEL_REAL_ROUTINE(init_2d, qel_pdepl_avx2_, _init_helmholtz_2d)
QEL_REAL_ROUTINE(commit_2d, qel_pdepl_avx2_, _commit_helmholtz_2d)
QEL_REAL_ROUTINE(solve_2d, qel_pdepl_avx2_, _helmholtz_2d)
QEL_REAL_ROUTINE(init_3d, qel_pdepl_avx2_, _init_helmholtz_3d)
QEL_REAL_ROUTINE(commit_3d, qel_pdepl_avx2_, _commit_helmholtz_3d)
QEL_REAL_ROUTINE(solve_3d, qel_pdepl_avx2_, _helmholtz_3d)

// A rectangle or a box of unit length with the solution above. x may have steps of its own, and the
// grid may leave out known values.
template <class T>
struct Job {
  std::string sides;
  Sizes n;
  double q;
  bool own_steps = false, reduced = false;

  int dims = sides.size() / 2;
  PdeParams params{};
  Array<T> reals{12 + 3 * (n[0] + n[1] + n[2]) + n[0]}, x_steps{n[0]};
  void* handles[2] = {};
  int64_t status = 7;

  std::vector<double> nodes[3];  // those in f
  Array<T> f = Array<T>(0), given[6] = {Array<T>(0), Array<T>(0), Array<T>(0),
                                         Array<T>(0), Array<T>(0), Array<T>(0)};

  void init() {
    params.reduced = reduced;
    if (dims == 2)
      init_2d<T>(0, 1, 0, 1, n[0], n[1], sides.c_str(), T(q), &params, reals.data(), &status);
    else if (!own_steps)
      init_3d<T>(0, 1, 0, 1, 0, 1, n[0], n[1], n[2], sides.c_str(), T(q), &params, reals.data(),
                 &status);
    else if constexpr (std::same_as<T, float>)
      call(qel_pdepl_avx2_s_init_helmholtz_nonuniform_3d, 0, 1, 0, 1, 0, 1, n[0], n[1], n[2],
           sides.c_str(), q, &params, reals.data(), &status);
    ASSERT_EQ(status, 0);
    const auto place = [&](int d, int64_t k) {
      const double x = double(k) / n[d];
      return own_steps && d == 0 ? x + .05 * std::sin(turn * x) : x;
    };
    for (int64_t k = 0; k < n[0]; ++k) x_steps[k] = place(0, k + 1) - place(0, k);
    for (int d = 0; d < 3; ++d) {
      nodes[d].clear();
      if (d >= dims) {
        nodes[d] = {0};
        continue;
      }
      const char low = sides[2 * d], high = sides[2 * d + 1];
      for (int64_t k = reduced && low == 'D'; k <= n[d] - (reduced && high != 'N'); ++k)
        nodes[d].push_back(place(d, k));
    }
  }
  // op(number, point) for all nodes in f, or on a side.
  template <class Op>
  void each(const Op& op, int side = -1) const {
    int64_t at = 0;
    const auto range = [&](int d) {
      return side / 2 == d && side >= 0 ? std::vector<double>{double(side % 2)} : nodes[d];
    };
    for (const double z : range(2))
      for (const double y : range(1))
        for (const double x : range(0)) op(at++, Point{x, y, z});
  }
  void fill() {
    f = Array<T>(nodes[0].size() * nodes[1].size() * nodes[2].size());
    each([&](int64_t i, const Point& x) { f[i] = right_side(x, q, dims); });
    for (int s = 0; s < 2 * dims; ++s) {
      int64_t count = 0;
      each([&](auto...) { ++count; }, s);
      given[s] = Array<T>(sides[s] == 'P' ? 0 : count);
      if (sides[s] != 'P')
        each(
            [&](int64_t i, const Point& x) {
              const double slope = solution(x, s / 2);
              given[s][i] = sides[s] == 'D' ? solution(x) : s % 2 ? slope : -slope;
            },
            s);
    }
  }
  int64_t commit() {
    const auto& g = given;
    if (dims == 2)
      commit_2d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), &handles[0],
                   &params, reals.data(), &status);
    else if (!own_steps)
      commit_3d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), g[4].data(),
                   g[5].data(), &handles[0], &handles[1], &params, reals.data(), &status);
    else if constexpr (std::same_as<T, float>)
      qel_pdepl_avx2_s_commit_helmholtz_nonuniform_3d(
          f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), g[4].data(), g[5].data(),
          &handles[0], &handles[1], &params, reals.data(), x_steps.data(), &status);
    EXPECT_EQ(params.state, status);
    return status;
  }
  int64_t solve() {
    const auto& g = given;
    if (dims == 2)
      solve_2d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), &handles[0],
                  &params, reals.data(), &status);
    else if (!own_steps)
      solve_3d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), g[4].data(),
                  g[5].data(), &handles[0], &handles[1], &params, reals.data(), &status);
    else if constexpr (std::same_as<T, float>)
      qel_pdepl_avx2_s_helmholtz_nonuniform_3d(
          f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), g[4].data(), g[5].data(),
          &handles[0], &handles[1], &params, reals.data(), &status);
    EXPECT_EQ(params.state, status == 1 ? 0 : status);
    return status;
  }
  ~Job() {
    if (dims == 2)
      qel_pdepl_avx2_free_helmholtz_2d(&handles[0], &params, &status);
    else
      qel_pdepl_avx2_free_helmholtz_3d(&handles[0], &handles[1], &params, &status);
    EXPECT_EQ(status, 0);
  }
  // Of a solution that is right up to a constant, its mean is 0.
  double error(bool up_to_constant) const {
    double mean = 0, worst = 0;
    if (up_to_constant) each([&](int64_t, const Point& x) { mean += solution(x) / f.size(); });
    each([&](int64_t i, const Point& x) {
      worst = std::max(worst, std::abs(f[i] + mean - solution(x)));
      if (std::isnan(f[i])) worst = INFINITY;
    });
    return worst;
  }
};

template <class T>
double error(const std::string& sides, const Sizes& n, double q, bool own_steps = false,
             bool reduced = false) {
  Job<T> job{sides, n, q, own_steps, reduced};
  job.params.errors = job.params.warnings = 0;
  job.init();
  job.params.warnings = 0;
  job.fill();
  const bool singular = q == 0 && sides.find('D') == std::string::npos;
  EXPECT_EQ(job.commit(), q < 0);
  EXPECT_EQ(job.solve(), singular);
  return job.error(singular);
}

std::vector<std::string> all_sides(int dims) {
  std::vector<std::string> all{""};
  for (; dims > 0; --dims) {
    std::vector<std::string> longer;
    for (const std::string& some : all)
      for (const char* const pair : {"DD", "DN", "ND", "NN", "PP"}) longer.push_back(some + pair);
    all = longer;
  }
  return all;
}

// On a grid twice as fine the error has to be less than a third.
template <class T>
void expect_second_order(const std::string& sides, const Sizes& n, double q, bool own_steps = false,
                   bool reduced = false) {
  const double coarse = error<T>(sides, n, q, own_steps, reduced),
               fine = error<T>(sides, {2 * n[0], 2 * n[1], 2 * n[2]}, q, own_steps, reduced);
  EXPECT_GT(coarse, 3 * fine) << sides << " q " << q << " reduced " << reduced;
  EXPECT_LT(fine, .25) << sides << " q " << q;
}

// q of -30 lies between the eigenvalues.
TEST(Poisson, ErrorsOnARectangleAreOfSecondOrder) {
  for (const std::string& sides : all_sides(2))
    for (const double q : {0., 3., -30.}) expect_second_order<double>(sides, {15, 13}, q);
}
TEST(Poisson, ErrorsInABoxAreOfSecondOrder) {
  for (const std::string& sides : all_sides(3))
    for (const double q : {0., 3.}) expect_second_order<double>(sides, {11, 10, 12}, q);
  expect_second_order<double>("DNPPNN", {11, 10, 12}, -30);
}
TEST(Poisson, ErrorsWithOwnStepsAreOfSecondOrder) {
  for (const char* const x : {"DD", "DN", "ND", "NN", "PP"})
    for (const char* const others : {"DDDN", "NDNN", "PPDD", "NNPP"})
      for (const double q : {0., 3.})
        for (const bool reduced : {false, true})
          expect_second_order<float>(std::string(x) + others, {11, 10, 12}, q, true, reduced);
}

// A table of eigenvalues that begin with 2 + h^2 q would leave few of them.
TEST(Poisson, SinglePrecisionKeepsItsDigits) {
  for (const char* const sides : {"NNNN", "PPNN", "NNPP"}) {
    EXPECT_LT(error<float>(sides, {1024, 1024}, 1), 1e-4) << sides;
    printf("%g %g\n", error<float>(sides, {1024, 1024}, 1), error<double>(sides, {1024,1024},1));
    }
}

}  // namespace
}  // namespace qel::test
