// Poisson and Helmholtz problems with known solutions, and what happens to bad calls.

#include <array>
#include <cfenv>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "core/control.hpp"
#include "kernel_api/pde_messages.hpp"
#include "kernel_api/poisson.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using Point = std::array<double, 3>;
using Sizes = std::array<int64_t, 3>;

// A sum of products of waves, one factor for each axis.
struct Wave {
  // The angle of a factor is frequency times coordinate plus phase, in radians. A frequency of 0
  // makes the factor a constant, such as sin(1.5).
  double height;
  Point frequency, phase;
};
constexpr double turn = 2 * std::numbers::pi;
// The frequencies are whole multiples of turn, so the sum repeats after a length of 1 along each
// axis. That lets one solution serve periodic sides as well as the others.
const Wave waves[] = {{1, {turn, turn, turn}, {.3, 2.3, 1.1}},
                      {.5, {0, turn, 0}, {1.5, 1.8, 1.5}},
                      {.3, {2 * turn, 0, 0}, {0, 1.5, 1.5}}};

// With slope_along set to an axis, the factor of that axis is replaced by its derivative, which
// gives the slope of the sum along it. The default of -1 matches no axis and gives the value
// itself.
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
// Minus the Laplacian of the solution plus q times it. Each wave is an eigenfunction, so it is
// multiplied by q plus the squares of its frequencies: the second wave with q = 3 by 3 + 4 pi^2,
// about 42.5. In two dimensions the z factor stays as a constant, but its square is left out.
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
  // One letter for the low and one for the high end of each axis, x first: D gives the value, N
  // the slope, P closes the axis to a circle. "DNPP" has a known value at x = 0, a slope at x = 1
  // and a periodic y.
  std::string sides;
  // Intervals, not nodes: a whole axis has n + 1 nodes. For a rectangle the third number plays no
  // part in the calls.
  Sizes n;
  double q;
  bool own_steps = false, reduced = false;
  double length = 1;  // of a rectangle with a solution of its own

  // Initialised from sides, and the arrays below from n, so these members must stay declared after
  // the two they read.
  int dims = sides.size() / 2;
  PdeParams params{};
  Array<T> reals{3 * (n[0] + n[1] + n[2]) + 14}, x_steps{n[0]};
  // Null until a commit, because the destructor passes them on even if there was none.
  void* handles[2] = {};
  // No check expects a 7, so a routine that leaves the status unwritten is noticed.
  int64_t status = 7;

  // Coordinates along each axis, set by init and read by each(). Whoever changes x_steps after
  // init has to change these to match.
  std::vector<double> nodes[3];  // those in f
  // Indexed by side as in the letters: 2 * axis for the low end, one more for the high end.
  Array<T> f = Array<T>(0), given[6] = {Array<T>(0), Array<T>(0), Array<T>(0),
                                        Array<T>(0), Array<T>(0), Array<T>(0)};

  // Has to run before fill, which needs the nodes. Own steps are passed on in single precision
  // only: a Job<double> with them would make no call here, and the status of 7 would fail the
  // check below.
  void init() {
    params.reduced = reduced;
    if (dims == 2)
      init_2d<T>(0, T(length), 0, T(length), n[0], n[1], sides.c_str(), T(q), &params, reals.data(),
                 &status);
    else if (!own_steps)
      init_3d<T>(0, 1, 0, 1, 0, 1, n[0], n[1], n[2], sides.c_str(), T(q), &params, reals.data(),
                 &status);
    else if constexpr (std::same_as<T, float>)
      call(qel_pdepl_avx2_s_init_helmholtz_nonuniform_3d, 0, 1, 0, 1, 0, 1, n[0], n[1], n[2],
           sides.c_str(), q, &params, reals.data(), &status);
    ASSERT_EQ(status, 0);
    // Own steps shift each node by .05 sin(turn x). The shift is 0 at both ends, and its slope
    // stays within about .31, so the nodes keep their order. It depends on x alone, so node k of n
    // intervals is node 2k of 2n and a finer grid refines the coarser one.
    const auto place = [&](int d, int64_t k) {
      // Coordinates run from 0 to 1 even where length is something else, so the waves above fit
      // only a length of 1.
      const double x = double(k) / n[d];
      return own_steps && d == 0 ? x + .05 * std::sin(turn * x) : x;
    };
    for (int64_t k = 0; k < n[0]; ++k) x_steps[k] = place(0, k + 1) - place(0, k);
    for (int d = 0; d < 3; ++d) {
      nodes[d].clear();
      // An axis that is not there gets a single node, so that the loops of each() still run once
      // over it.
      if (d >= dims) {
        nodes[d] = {0};
        continue;
      }
      const char low = sides[2 * d], high = sides[2 * d + 1];
      // A reduced grid drops the nodes at D sides and the second end of a circle, but keeps N
      // sides. With n = 11, "DD" keeps 1 to 10, "DN" 1 to 11, "PP" 0 to 10 and "NN" all 12.
      for (int64_t k = reduced && low == 'D'; k <= n[d] - (reduced && high != 'N'); ++k)
        nodes[d].push_back(place(d, k));
    }
  }
  // op(number, point) for all nodes in f, or on a side.
  template <class Op>
  void each(const Op& op, int side = -1) const {
    // x runs fastest, then y, then z, so the number is the place in f, or in the array of a side
    // when one is chosen.
    int64_t at = 0;
    const auto range = [&](int d) {
      // On a side its own axis is held at 0 or 1 and the others run over the nodes of f. The test
      // for side >= 0 is needed because -1 / 2 is 0, which would take the whole grid for a side of
      // x.
      return side / 2 == d && side >= 0 ? std::vector<double>{double(side % 2)} : nodes[d];
    };
    for (const double z : range(2))
      for (const double y : range(1))
        for (const double x : range(0)) op(at++, Point{x, y, z});
  }
  // Also restores everything a solve has overwritten, so it is called again before each further
  // commit on the same job.
  void fill() {
    f = Array<T>(nodes[0].size() * nodes[1].size() * nodes[2].size());
    each([&](int64_t i, const Point& x) { f[i] = right_side(x, q, dims); });
    for (int s = 0; s < 2 * dims; ++s) {
      int64_t count = 0;
      // A dry run over the side counts its nodes, so the size agrees with the order in which the
      // next loop fills them. Periodic sides get an empty array.
      each([&](auto...) { ++count; }, s);
      given[s] = Array<T>(sides[s] == 'P' ? 0 : count);
      if (sides[s] != 'P')
        each(
            [&](int64_t i, const Point& x) {
              // Slopes are taken outwards: the derivative itself at a high end, its negative at a
              // low one.
              const double slope = solution(x, s / 2);
              given[s][i] = sides[s] == 'D' ? solution(x) : s % 2 ? slope : -slope;
            },
            s);
    }
  }
  // Returns the status for the caller to judge, since 1 is expected for a negative q. The same
  // number has to be left in params.state.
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
  // Replaces the right side in f by the solution, so a caller that still needs the right side must
  // copy it first.
  int64_t solve() {
    const auto& g = given;
    if (dims == 2)
      solve_2d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), &handles[0],
                  &params, reals.data(), &status);
    else if (!own_steps)
      solve_3d<T>(f.data(), g[0].data(), g[1].data(), g[2].data(), g[3].data(), g[4].data(),
                  g[5].data(), &handles[0], &handles[1], &params, reals.data(), &status);
    else if constexpr (std::same_as<T, float>)
      qel_pdepl_avx2_s_helmholtz_nonuniform_3d(f.data(), g[0].data(), g[1].data(), g[2].data(),
                                               g[3].data(), g[4].data(), g[5].data(), &handles[0],
                                               &handles[1], &params, reals.data(), &status);
    // A status of 1, for a solution known up to a constant, leaves the state at 0. Other statuses
    // are kept in it.
    EXPECT_EQ(params.state, status == 1 ? 0 : status);
    return status;
  }
  // Runs after failed commits too, and has to succeed then. Copy a job only before its commit:
  // afterwards both copies would hand the same handles to this routine.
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
    // The mean is taken over the nodes in f, then added to the computed values before they are
    // compared.
    if (up_to_constant) each([&](int64_t, const Point& x) { mean += solution(x) / f.size(); });
    each([&](int64_t i, const Point& x) {
      worst = std::max(worst, std::abs(f[i] + mean - solution(x)));
      // std::max keeps its first argument when the second is NaN, so without this line a NaN would
      // go unnoticed.
      if (std::isnan(f[i])) worst = INFINITY;
    });
    return worst;
  }
};

// The largest error at a node after a full run of init, fill, commit and solve, with the expected
// statuses checked on the way.
template <class T>
double error(const std::string& sides, const Sizes& n, double q, bool own_steps = false,
             bool reduced = false) {
  Job<T> job{sides, n, q, own_steps, reduced};
  job.params.errors = job.params.warnings = 0;
  job.init();
  // Set once more because init fills in params.
  job.params.warnings = 0;
  job.fill();
  // With q = 0 and no side of known values, a constant can be added to any solution. The solve
  // then has to return 1.
  const bool singular = q == 0 && sides.find('D') == std::string::npos;
  if (singular)  // a constant has no solution: it is left out
    for (T& x : job.f) x += 10;
  EXPECT_EQ(job.commit(), q < 0);
  EXPECT_EQ(job.solve(), singular);
  return job.error(singular);
}

// Each round appends the five pairs to every string so far, which gives 25 strings for two axes
// and 125 for three. P comes in pairs because a circle has no single periodic end.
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
  // Half the step should leave a quarter of the error. A factor of 3 leaves room for grids this
  // coarse.
  const double coarse = error<T>(sides, n, q, own_steps, reduced),
               fine = error<T>(sides, {2 * n[0], 2 * n[1], 2 * n[2]}, q, own_steps, reduced);
  EXPECT_GT(coarse, 3 * fine) << sides << " q " << q << " reduced " << reduced;
  // The ratio alone would accept two large errors. The heights of the waves add up to 1.8, so this
  // bound also asks for the right solution.
  EXPECT_LT(fine, .25) << sides << " q " << q;
}

// q of -30 lies between the eigenvalues.
TEST(Poisson, ErrorsOnARectangleAreOfSecondOrder) {
  for (const std::string& sides : all_sides(2))
    for (const double q : {0., 3., -30.}) expect_second_order<double>(sides, {15, 13}, q);
}
// Three different counts, so that axes taken in the wrong order would show.
TEST(Poisson, ErrorsInABoxAreOfSecondOrder) {
  for (const std::string& sides : all_sides(3))
    for (const double q : {0., 3.}) expect_second_order<double>(sides, {11, 10, 12}, q);
  expect_second_order<double>("DNPPNN", {11, 10, 12}, -30);
}
TEST(Poisson, ErrorsWithOwnStepsAreOfSecondOrder) {
  // The x axis has the steps of its own, so it gets each of the pairs, the other axes a selection.
  for (const char* const x : {"DD", "DN", "ND", "NN", "PP"})
    for (const char* const others : {"DDDN", "NDNN", "PPDD", "NNPP"})
      for (const double q : {0., 3.})
        for (const bool reduced : {false, true})
          expect_second_order<float>(std::string(x) + others, {11, 10, 12}, q, true, reduced);
}

// Wherever a side ends.
TEST(Poisson, GridsWithoutKnownValuesHaveTheSameSolution) {
  for (const char* const x : {"DD", "DN", "ND", "NN", "PP"})
    for (const char* const others : {"DDDD", "DNND", "NNDN", "DNPP"}) {
      // The copy is made before any commit, while both jobs still have null handles.
      Job<float> whole{std::string(x) + others, {11, 10, 12}, 1, true, false}, part = whole;
      part.reduced = true;
      for (Job<float>* const job : {&whole, &part}) {
        job->init();
        job->fill();
        EXPECT_EQ(job->commit(), 0);
        EXPECT_EQ(job->solve(), 0);
      }
      int64_t found = 0;
      std::vector<Point> points;
      // Both grids run through their nodes in the same order, so one pass over the whole grid
      // meets those of the reduced one in turn. The coordinates come from the same formula and may
      // be compared exactly.
      part.each([&](auto, const Point& at) { points.push_back(at); });
      whole.each([&](int64_t i, const Point& at) {
        // The count is tested first, as points has no element left once all have been found.
        if (found == int64_t(points.size()) || at != points[found]) return;
        EXPECT_NEAR(part.f[found++], whole.f[i], 1e-4) << x << others;
      });
      // A node of the reduced grid that was not met would stop the search there and leave the
      // count short.
      EXPECT_EQ(found, part.f.size());
    }
}

// How far the solution is from the difference equations, with constant slopes at Neumann sides.
double residual(const std::string& sides, const Sizes& n, double q = 2) {
  Job<double> job{sides, n, q};
  job.init();
  job.params.warnings = 0;
  job.fill();
  // Side s gets the outward slope s - 1.5 at all its nodes, from -1.5 at the low end of x to 3.5
  // at the high end of z. The loop below can then work it out from the side alone.
  for (int s = 0; s < 2 * job.dims; ++s)
    if (sides[s] == 'N') job.given[s].fill([=](auto) { return s - 1.5; });
  // The solve writes over f, and the equations need the right side.
  const Array<double> right = job.f;
  EXPECT_EQ(job.commit(), q < 0);
  EXPECT_EQ(job.solve(), 0);

  // Distance in f between neighbours along x, y and z: 1, 5 and 30 for 4 by 5 intervals.
  const int64_t step[] = {1, n[0] + 1, (n[0] + 1) * (n[1] + 1)};
  double worst = 0;
  for (int64_t i = 0; i < right.size(); ++i) {
    // Starts with q u - f. Each axis then adds two differences, (u - neighbour) n^2 for its low
    // and its high neighbour, which together are minus the second difference.
    double sum = job.q * job.f[i] - right[i], gap = 0;
    bool known = false;
    for (int d = 0; d < job.dims; ++d) {
      // The place of the node along axis d, from 0 to n[d].
      const int64_t k = i / step[d] % (n[d] + 1);
      for (const int high : {0, 1}) {
        const bool at_end = k == (high ? n[d] : 0);
        const char side = at_end ? sides[2 * d + high] : ' ';
        known |= side == 'D';
        // The two ends of a circle are one node stored twice, and have to agree to the last bit.
        if (side == 'P' && high) gap += std::abs(job.f[i] - job.f[i - n[d] * step[d]]);
        // At an N side the neighbour outside is mirrored to the one inside. On a circle the
        // neighbour lies past the double node: with n = 5, node 5 goes on to node 1, 4 places
        // back, and node 0 goes back to node 4.
        const int64_t beside = side == 'N'   ? (high ? -1 : 1)
                               : side == 'P' ? (high ? 1 - n[d] : n[d] - 1)
                                             : (high ? 1 : -1);
        // Beyond a D side there is no neighbour, and reading one could leave the array. The node
        // has no equation anyway and is passed over below.
        if (side == 'D') continue;
        // The mirrored neighbour is the inner one plus 2 h times the outward slope. Side 3 with n
        // = 4 has slope 1.5, which makes 2 * 1.5 / 4 = .75.
        const double slope = side == 'N' ? 2 * (2 * d + high - 1.5) / n[d] : 0;
        sum += (job.f[i] - job.f[i + beside * step[d]] - slope) * n[d] * n[d];
      }
    }
    if (known) continue;
    EXPECT_EQ(gap, 0) << sides << " at both ends of a circle";
    if (!(std::abs(sum) <= worst)) worst = std::abs(sum);
  }
  return worst;
}
TEST(Poisson, SmallGridsSatisfyTheDifferenceEquations) {
  // The last axis may have as few as one interval, even if it is a circle, while the axes before
  // it have 4 or 5 here.
  for (const std::string& sides : all_sides(3))
    for (const int64_t n : {4, 5})
      for (const int64_t last : {1, 2, 3}) {
        EXPECT_LT(residual(sides, {n, 9 - n, last}), 1e-10) << sides << n << last;
        EXPECT_LT(residual(sides.substr(0, 4), {n, last}), 1e-10) << sides << n << last;
      }
}

// With this q the equations of a circle are regular, but not those of the circle less one node.
TEST(Poisson, NegativeQAroundACircle) {
  // With n = 6, q = -72 cancels the diagonal of the differences along y. The circle keeps -72
  // cos(pi k / 3), which is not 0 for any k. Five nodes in a line would have -72 cos(pi k / 6),
  // which is 0 for k = 3.
  for (const char* const sides : {"PPPP", "NNPP"})
    for (const int64_t n : {6, 10})
      EXPECT_LT(residual(sides, {5, n}, -2 * n * n), 1e-9) << sides << n;
}

// A slope at one node does the same wherever the circle is cut.
TEST(Poisson, ACircleHasNoEnds) {
  for (const char* const sides : {"NNPP", "NDDNPP"}) {
    double largest[2] = {};
    for (const int place : {0, 1}) {
      Job<double> job{sides, {5, 8, 8}, 1};
      job.init();
      job.fill();
      // Everything is 0 but the slope set below, so the solution is the effect of that slope
      // alone.
      job.f.fill([](auto) { return 0; });
      for (int s = 0; s < 2 * job.dims; ++s) job.given[s].fill([](auto) { return 0; });
      job.each(
          [&](int64_t k, const Point& x) {
            // fmod takes the coordinate 1 to 0, so for place 0 both copies of the double node get
            // the slope. Eighths are exact in binary, so == is enough.
            job.given[0][k] = std::fmod(x[job.dims - 1], 1) == place / 8.;
          },
          0);
      EXPECT_EQ(job.commit(), 0);
      EXPECT_EQ(job.solve(), 0);
      // Moving the slope along the circle moves the solution with it, but must not change its
      // largest value.
      for (int64_t i = 0; i < job.f.size(); ++i)
        largest[place] = std::max(largest[place], job.f[i]);
    }
    EXPECT_NEAR(largest[0], largest[1], 1e-12) << sides;
  }
}

// A table of eigenvalues that begin with 2 + h^2 q would leave few of them.
TEST(Poisson, SinglePrecisionKeepsItsDigits) {
  // Here h^2 q is 2^-20, and floats just above 2 are 2^-22 apart. The sum 2 + h^2 q would hold q
  // in four such steps.
  for (const char* const sides : {"NNNN", "PPNN", "NNPP"})
    EXPECT_LT(error<float>(sides, {1024, 1024}, 1), 1e-4) << sides;
}
// In long lines, sums of waves would lose most of them.
TEST(Poisson, SinglePrecisionKeepsItsDigitsWhateverTheLength) {
  for (const char* const sides : {"NNNN", "DDDD"})
    for (const int64_t n : {4095, 4098}) {
      // Jumps from node to node without a pattern and is the same in each row, so the differences
      // along y are 0.
      const auto u = [=](int64_t i) { return std::sin(double(i * i)); };  // in each row
      Job<float> job{sides, {n, 4}, 4. * n * n};
      job.init();
      job.fill();
      job.f.fill([=](int64_t at) {
        const int64_t i = at % (n + 1);
        // q is 4 n^2, so the equation times h^2 is 2 u + 4 u less the two neighbours. At the ends
        // the inner neighbour counts twice, which is a slope of 0. The right side is made from the
        // difference equations, so only rounding is left as an error.
        return (6 * u(i) - u(i ? i - 1 : 1) - u(i < n ? i + 1 : n - 1)) * n * n;
      });
      for (int s = 0; s < 4; ++s)
        job.each(
            [&](int64_t k, const Point& x) {
              // The coordinate times n, rounded, gives back the number of the node.
              job.given[s][k] = sides[s] == 'D' ? u(std::lround(x[0] * n)) : 0;
            },
            s);
      EXPECT_EQ(job.commit(), 0);
      EXPECT_EQ(job.solve(), 0);
      for (int64_t i = 0; i <= n; ++i) ASSERT_NEAR(job.f[i], u(i), 1e-5) << sides << n << ' ' << i;
    }
}

// Lines travel beside others, and must leave nothing in them.
TEST(Poisson, SinglePrecisionBearsVeryDifferentSteps) {
  const auto check = [](Job<float>& job, double tolerance) {
    // A linear function satisfies the difference equations exactly for any steps, with a right
    // side of 0. The tolerances therefore measure rounding alone.
    const auto u = [](const Point& x) { return x[0] + x[2]; };
    job.fill();
    job.f.fill([](auto) { return 0; });
    for (int s = 0; s < 2 * job.dims; ++s)
      job.each([&](int64_t i, const Point& x) { job.given[s][i] = u(x); }, s);
    EXPECT_EQ(job.commit(), 0);
    EXPECT_EQ(job.solve(), 0);
    job.each([&](int64_t i, const Point& x) { ASSERT_NEAR(job.f[i], u(x), tolerance); });
  };
  // The weights of the differences are 8567^2 along x and 16 along y, about 4.6 million to one.
  Job<float> flat{"DDDD", {8567, 4}, 0};
  flat.init();
  check(flat, 1e-3);

  for (const int64_t n : {16, 17}) {  // each step half the one before, but for the last
    Job<float> wall{"DDDDDD", {n, 8, 8}, 0, true, true};
    // init comes before the steps are changed, as it would overwrite them, and check() calls fill
    // after that, so that the sides use the new nodes.
    wall.init();
    for (int64_t k = 0; k < n - 1; ++k) {
      // The last step repeats the one before it so that the sum is 1: four intervals would have
      // 1/2, 1/4, 1/8 and 1/8.
      wall.x_steps[k] = wall.x_steps[n - 1] = std::ldexp(1, -k - 1);
      // The reduced grid has no node at 0, so entry k is the node after k + 1 steps: 1/2, 3/4,
      // 7/8.
      wall.nodes[0][k] = 1 - wall.x_steps[k];
    }
    check(wall, 1e-5);
  }
}

// q decides whether an answer is right up to a constant only: on a fine grid q alone, on a coarse
// one beside the differences.
TEST(Poisson, ASmallQIsNoZero) {
  for (const char* const sides : {"NNNN", "PPPP"})
    for (const auto& [q, length] : {std::pair{1e-5, 1.}, {-1e-5, 1.}, {1e-10, 1.}, {1e-12, 1e7}}) {
      SCOPED_TRACE(testing::Message() << sides << " q " << q);
      Job<double> job{.sides = sides, .n = {400, 400}, .q = q, .length = length};
      job.init();
      job.params.warnings = 0;
      job.fill();
      // With f = q and slopes of 0 the solution is 1 everywhere. If q is taken for zero, this
      // constant is removed from the right side and the answer is 0.
      job.f.fill([&](auto) { return job.q; });
      for (int s = 0; s < 4; ++s) job.given[s].fill([](auto) { return 0; });
      EXPECT_EQ(job.commit(), q < 0);
      job.params.state = 0;
      const bool singular = q == 1e-10;  // no more than the usual tolerance
      EXPECT_EQ(job.solve(), singular);
      // Rows have 401 nodes, so the last place is node 1 of row 399, far from the first two.
      for (const int i : {0, 333, 160000}) EXPECT_NEAR(job.f[i], singular ? 0 : 1, 1e-6);
    }
}

// ---- spheres ----

QEL_REAL_ROUTINE(init_sector, qel_pdepl_avx2_, _init_sph_np)
QEL_REAL_ROUTINE(commit_sector, qel_pdepl_avx2_, _commit_sph_np)
QEL_REAL_ROUTINE(solve_sector, qel_pdepl_avx2_, _sph_np)
QEL_REAL_ROUTINE(init_circles, qel_pdepl_avx2_, _init_sph_p)
QEL_REAL_ROUTINE(commit_circles, qel_pdepl_avx2_, _commit_sph_p)
QEL_REAL_ROUTINE(solve_circles, qel_pdepl_avx2_, _sph_p)

// Latitudes run from a to b; a sector has 90 degrees of each circle.
template <class T>
struct Sphere {
  bool sector;
  double a, b;
  // Intervals along a circle and from a to b. f holds both ends of each, with the circles as its
  // rows.
  int64_t np, nt;
  double q;

  double length = sector ? turn / 4 : turn;
  PdeParams params{};
  Array<T> reals{12 + 3 * (np + nt)}, f{(np + 1) * (nt + 1)};
  void* handles[2] = {};
  int64_t status = 7;

  // Calls value(element, p, t) with p along the circle and t the angle from the pole, 0 or pi at a
  // pole. The element is a reference, so this both fills f and reads it.
  template <class Value>
  void each(const Value& value) {
    for (int64_t j = 0; j <= nt; ++j)
      for (int64_t i = 0; i <= np; ++i)
        value(f[i + j * (np + 1)], length * i / np, a + (b - a) * j / nt);
  }
  // Unlike that of Job, this leaves the check of the status to the caller.
  int64_t init() {
    (sector ? init_sector<T> : init_circles<T>)(0, T(length), T(a), T(b), np, nt, T(q), &params,
                                                reals.data(), &status);
    return status;
  }
  int64_t commit() {
    if (sector)
      commit_sector<T>(f.data(), &handles[0], &params, reals.data(), &status);
    else
      commit_circles<T>(f.data(), &handles[0], &handles[1], &params, reals.data(), &status);
    EXPECT_EQ(params.state, status);
    return status;
  }
  int64_t solve() {
    // These routines return their status as well as store it, and both have to agree.
    const int64_t result =
        sector
            ? solve_sector<T>(f.data(), &handles[0], &params, reals.data(), &status)
            : solve_circles<T>(f.data(), &handles[0], &handles[1], &params, reals.data(), &status);
    EXPECT_EQ(result, status);
    // Here a status of 1 stays in the state, where a Job is left with 0.
    EXPECT_EQ(params.state, status);
    return status;
  }
  ~Sphere() {
    if (sector)
      qel_pdepl_avx2_free_sph_np(&handles[0], &params, &status);
    else
      qel_pdepl_avx2_free_sph_p(&handles[0], &handles[1], &params, &status);
  }
};

// On the whole sphere harmonics of degree l, which have the eigenvalue l (l + 1); else a wave that
// is 0 at the ends.
template <class T>
double answer(const Sphere<T>& sphere, double p, double t, bool right_side) {
  const double s = std::sin(t), c = std::cos(t);
  // For the right side each part is multiplied by its eigenvalue plus q, for the solution by 1.
  const auto factor = [&](double eigenvalue) { return right_side ? eigenvalue + sphere.q : 1; };
  if (sphere.a == 0)
    return factor(6) * (s * s * std::sin(2 * p) + .5 * (c * c - 1. / 3)) +
           factor(2) * s * std::cos(p);
  // x runs from 0 to pi between the two latitudes, so the sine is 0 at both. sin(2 p) is 0 at both
  // ends of a sector too.
  const double k = std::numbers::pi / (sphere.b - sphere.a), x = k * (t - sphere.a);
  // The wave is no eigenfunction: the cosine term comes from the slope of sin(t) in the Laplacian
  // on a sphere, and 4 / s^2 from the two waves around the circle.
  return std::sin(2 * p) *
         (factor(k * k + 4 / (s * s)) * std::sin(x) - (right_side ? c / s * k * std::cos(x) : 0));
}
// Takes the sphere by value, before any commit, and commits, solves and frees its own.
template <class T>
double error(Sphere<T> sphere) {
  sphere.init();
  sphere.params.warnings = 0;
  sphere.each([&](T& x, double p, double t) { x = answer(sphere, p, t, true); });
  const bool singular = sphere.q == 0 && sphere.a == 0;
  // As for the boxes, this adds a constant that has no solution, which the solve has to leave out.
  if (singular)
    for (T& x : sphere.f) x += 10;
  EXPECT_EQ(sphere.commit(), sphere.q < 0);
  EXPECT_EQ(sphere.solve(), singular);
  double mean = 0, worst = 0;
  const auto add = [&](T&, double p, double t) { mean += answer(sphere, p, t, false); };
  // If the solution is unique, mean stays 0 and the values are compared as they are.
  if (singular) sphere.each(add);
  mean /= sphere.f.size();
  sphere.each([&](T x, double p, double t) {
    const double off = std::abs(x + mean - answer(sphere, p, t, false));
    worst = off <= worst ? worst : off;
  });
  return worst;
}

TEST(Poisson, ErrorsOnASphereAreOfSecondOrder) {
  const struct {
    bool sector;
    double a, b;
  } pieces[] = {{false, 0, std::numbers::pi}, {false, .5, 2}, {true, .5, 2}};
  // On the whole sphere q = -4 lies between -2 and -6, where the harmonics of degree 1 and 2 would
  // make the equations singular.
  for (const auto& [sector, a, b] : pieces)
    for (const double q : {0., 1., 10., -4.}) {
      const double coarse = error<double>({sector, a, b, 40, 20, q}),
                   fine = error<double>({sector, a, b, 80, 40, q});
      EXPECT_GT(coarse, 3 * fine) << sector << a << " q " << q;
      EXPECT_LT(fine, .02) << sector << a << " q " << q;
      EXPECT_LT(error<float>({sector, a, b, 512, 256, q}), 1e-3) << sector << a << " q " << q;
    }
}

TEST(Poisson, ASmallQOnAFineSphereIsNoZero) {
  Sphere<double> sphere{false, 0, std::numbers::pi, 400, 400, 1e-6};
  sphere.init();
  sphere.each([&](double& x, auto...) { x = sphere.q; });
  EXPECT_EQ(sphere.commit(), 0);
  EXPECT_EQ(sphere.solve(), 0);
  sphere.each([](double x, auto...) { ASSERT_NEAR(x, 1, 1e-6); });
}
TEST(Poisson, OnlyZeroIsZeroWithoutATolerance) {
  for (const double q : {0., 1e-12}) {
    Sphere<double> sphere{false, 0, std::numbers::pi, 8, 8, q};
    sphere.init();
    // This number is the tolerance below which q counts as zero. With 0 in it, q = 1e-12 has to
    // give the answer 1, and q = 0 still a status of 1 and the answer 0.
    sphere.reals[4] = 0;
    sphere.params.warnings = 0;
    sphere.each([&](double& x, auto...) { x = q; });
    EXPECT_EQ(sphere.commit(), 0);
    EXPECT_EQ(sphere.solve(), q == 0);
    sphere.each([&](double x, auto...) { ASSERT_NEAR(x, q != 0, 1e-3); });
  }
}

// Whatever their neighbours are. The sine of a pole divides nothing.
TEST(Poisson, TheLastLatitudesHaveOneValue) {
  Random random;
  for (const bool sector : {false, true})
    for (const auto& [a, b] :
         {std::pair{.5, 2.}, {0., 2.}, {2., std::numbers::pi}, {0., std::numbers::pi}}) {
      // True for the whole sphere alone. A piece that reaches one pole is held at 0 at both of its
      // last latitudes, the pole included.
      const bool poles = b - a > 3;
      if (sector && poles) continue;
      Sphere<float> sphere{sector, a, b, 18, 7, 1};
      sphere.init();
      sphere.f.fill([&](int64_t i) {  // where u is known, nothing counts
        // Rows have 19 nodes, so i / 19 is the latitude, and the remainder by 7 is 0 for the first
        // and the last of the eight.
        return poles || i / 19 % 7 ? 1000 * random.value<float>() : poison<float>();
      });
      // Cleared after init, so that the flags tell about the commit and the solve.
      std::feclearexcept(FE_ALL_EXCEPT);
      EXPECT_EQ(sphere.commit(), 0);
      EXPECT_EQ(sphere.solve(), 0);
      EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID));
      for (const float x : sphere.f) ASSERT_FALSE(std::isnan(x)) << sector << ' ' << a << ' ' << b;
      for (const int j : {0, 7})
        for (int i = 0; i <= 18; ++i) {
          const float x = sphere.f[i + 19 * j];
          EXPECT_EQ(x, poles ? sphere.f[19 * j] : 0) << sector << ' ' << a << ' ' << b << ' ' << i;
        }
    }
}

// ---- calls that go wrong, and calls again ----

// The call has to end with this status and print the message of this code.
template <class Job, class Call>
void expect_failure(Job& job, const char* what, int64_t status, int64_t code, const Call& call) {
  // Runs a callable and returns what it wrote to standard output.
  const auto printed = [](const auto& print) {
    testing::internal::CaptureStdout();
    print();
    return testing::internal::GetCapturedStdout();
  };
  const std::string said = printed([&] { EXPECT_EQ(call(), status) << what; });
  // The print routines take the parameters as plain integers. They are read after the call, so the
  // expected message is made from what the failure left in them.
  const auto* const ints = reinterpret_cast<const int64_t*>(&job.params);
  EXPECT_EQ(said, printed([&] {
              if constexpr (std::same_as<decltype(job.f), Array<float>>)
                qel_pdepl_avx2_s_pl_print_diagnostics_c(&code, ints, job.reals.data(), "", 0);
              else
                qel_pdepl_avx2_d_pl_print_diagnostics_c(&code, ints, job.reals.data(), "", 0);
            }))
      << what;
}

template <class T>
struct Mistake {
  // make spoils one thing in a job that is otherwise ready for its commit. Being a plain function
  // pointer, it takes lambdas without captures.
  const char* what;
  void (*make)(Job<T>&);
  int64_t status, code;
};
template <class T>
void expect_refused(const char* sides, const std::vector<Mistake<T>>& mistakes) {
  for (const Mistake<T>& m : mistakes) {
    Job<T> job{sides, {8, 8, 8}, 1};
    job.init();
    job.fill();
    m.make(job);
    expect_failure(job, m.what, m.status, m.code, [&] { return job.commit(); });
    // A refused commit must leave no handle behind, and the solve after it must be refused as
    // well.
    EXPECT_EQ(job.handles[0], nullptr) << m.what;
    job.params.errors = 0;
    EXPECT_EQ(job.solve(), -10000) << m.what;
  }
}

TEST(Poisson, CommitsRefuseWhatTheyCannotSolve) {
  using R = Job<double>;
  // States other than 0 ask for parts of a commit. The row for the kind needs 909, as a whole
  // commit of a rectangle does not read it.
  expect_refused<double>(
      "DDNN", {{"state", [](R& j) { j.params.state = 19; }, -10000, 12},
               {"nx", [](R& j) { j.params.n[0] = 0; }, -100, 0},
               {"ny", [](R& j) { j.params.n[1] = -1; }, -100, 1},
               {"a side", [](R& j) { j.params.sides[3] = 3; }, -100, 9},
               {"half periodic", [](R& j) { j.params.sides[1] = 2; }, -100, 10067},
               {"no length", [](R& j) { j.reals[1] = 0; }, -100, 4},
               {"one interval", [](R& j) { j.params.n[0] = 1; }, -1000, 24},
               {"no step", [](R& j) { j.params.state = 99, j.reals[1] = 0; }, -100, 15},
               {"kind", [](R& j) { j.params.state = 909, j.params.kind = 16; }, -100, 5}});
  expect_refused<double>(
      "PPNNDD", {{"nz", [](R& j) { j.params.n[2] = 0; }, -100, 11},
                 {"kind", [](R& j) { j.params.kind = 64; }, -100, 19},
                 {"half periodic", [](R& j) { j.params.sides[5] = 2; }, -100, 10020},
                 {"three intervals", [](R& j) { j.params.n[0] = 3; }, -1000, 10024},
                 {"no step", [](R& j) { j.params.state = 99, j.reals[2] = 0; }, -100, 33}});
  using S = Job<float>;
  // A circle along x or y needs four intervals. The small grids above show that the last axis does
  // with fewer.
  expect_refused<float>("PPPPDD", {{"half periodic", [](S& j) { j.params.sides[5] = 2; }, -100, 22},
                                   {"three along x", [](S& j) { j.params.n[0] = 3; }, -1000, 23},
                                   {"three along y", [](S& j) { j.params.n[1] = 3; }, -1000, 24}});
}

TEST(Poisson, SpheresRefuseWhatTheyCannotSolve) {
  Sphere<double> s{false, 0, std::numbers::pi, 7, 8, 1};
  const auto commit = [&] { return s.commit(); };
  EXPECT_EQ(s.init(), 0);
  EXPECT_EQ(s.params.kind, 0);
  // Whole circles need an even number of intervals, and 7 is odd.
  expect_failure(s, "odd", -100, 10202, commit);
  // The failed commit left its status in the state, which refuses the next one until the state is
  // reset.
  expect_failure(s, "failed before", -10000, 10012, commit);
  s.params.state = 0, s.params.n[0] = 2;
  expect_failure(s, "two intervals", -1000, 10024, commit);
  s.init(), s.params.n[0] = 6, s.reals[0] = 0;
  expect_failure(s, "no length", -100, 10003, commit);

  // Tables alone are no commit.
  s.init(), s.params.n[0] = 6, s.params.state = 999;
  EXPECT_EQ(s.commit(), 0);
  expect_failure(s, "no set-up", -10000, 10012, [&] { return s.solve(); });

  // Without a set-up there are no sines to scale by.
  Sphere<double> part{true, .5, 2, 8, 8, 1};
  // Junk in params before init shows whether a set-up could be assumed from what was there before.
  std::memset(&part.params, 0x5a, sizeof part.params);
  part.init(), part.params.state = 9;
  expect_failure(part, "scaling alone", -10000, 10012, [&] { return part.commit(); });

  s.init(), s.params.n[0] = 6;
  s.each([](double& x, auto...) { x = 1; });
  EXPECT_EQ(s.commit(), 0);
  // The recorded end of a table is moved after the commit. The solve reports it with 1 but still
  // finds the solution, which is 1 because f and q are.
  ++s.params.areas[0].last;
  expect_failure(s, "a place has moved", 1, 903, [&] { return s.solve(); });
  EXPECT_NEAR(s.f[10], 1, 1e-12);  // the solution for a constant
  s.params.n[1] = 0;
  expect_failure(s, "nt", -100, 10001, [&] { return s.solve(); });
}

TEST(Poisson, InitReadsOnlyTheLettersThatAreThere) {
  PdeParams p;
  double reals[5];
  int64_t status;
  // Lower case counts as well: D is 0, N is 1, P is 2 and anything else -1. The string ends after
  // four letters, and the two sides without one get -1.
  init_3d<double>(0, 1, 0, 1, 0, 1, 0, 0, 0, "dNpx", 0.0, &p, reals, &status);
  EXPECT_EQ((std::vector<int64_t>(p.sides, p.sides + 6)),
            (std::vector<int64_t>{0, 1, 2, -1, -1, -1}));
}

// Callers find the tables by the integers from 15 to 22 and from 25 to 28.
TEST(Poisson, CommitsTellWhereTheirTablesAre) {
  // First and last place of two tables, two areas and two second areas, twelve numbers in this
  // order. Unused ones are 0.
  const auto places = [](const PdeParams& p) {
    std::vector<int64_t> found;
    for (const auto* const ranges : {p.tables, p.areas, p.second_areas})
      for (const int i : {0, 1}) found.insert(found.end(), {ranges[i].first, ranges[i].last});
    return found;
  };
  using Places = std::vector<int64_t>;
  const auto of_job = [&](auto job) {
    job.init(), job.fill();
    EXPECT_EQ(job.commit(), 0);
    return places(job.params);
  };
  // Places count from 1. 6 to 14 are nine, one for each node along 8 intervals.
  EXPECT_EQ(of_job(Job<double>{"DNDD", {8, 5}, 1}),
            (Places{6, 14, 0, 0, 15, 27, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(of_job(Job<double>{"PPDD", {8, 5}, 1}),
            (Places{6, 15, 16, 22, 23, 29, 0, 0, 30, 36, 0, 0}));
  const Places box = {6, 14, 15, 24, 25, 38, 39, 45, 38, 38, 46, 52};
  EXPECT_EQ(of_job(Job<double>{"DDPPNN", {8, 9, 4}, 1}), box);
  // The same places as the box above although x and z have changed their sizes: with own steps the
  // first table goes by z, 8 intervals here, and not by x.
  EXPECT_EQ(of_job(Job<float>{"NNPPDD", {4, 9, 8}, 1, true}), box);

  const auto of_sphere = [&](auto sphere) {
    sphere.init();
    EXPECT_EQ(sphere.commit(), 0);
    // The second table starts with the sines of the latitudes. first counts from 1, hence the - 1,
    // and + 5 is the last latitude, b = 2.
    EXPECT_NEAR(sphere.reals[sphere.params.tables[1].first - 1 + 5], std::sin(2), 1e-12);
    return places(sphere.params);
  };
  EXPECT_EQ(of_sphere(Sphere<double>{true, .5, 2, 8, 5, 1}),
            (Places{6, 15, 16, 22, 23, 35, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(of_sphere(Sphere<double>{false, .5, 2, 8, 5, 1}),
            (Places{6, 15, 16, 22, 23, 29, 0, 0, 30, 36, 0, 0}));
}

TEST(Poisson, FreeTouchesNoHandleThatNoCommitMade) {
  char mine[256] = {};
  for (const int64_t state : {0, 19}) {
    Job<double> job{"DDNNPP", {8, 8, 8}, 1};
    job.init();
    job.fill();
    job.params.errors = 0;
    // Set after init and without a successful commit, so free has to go by the state and not by
    // the pointers.
    job.handles[0] = job.handles[1] = mine + 1;  // what happened to be there
    job.params.state = state;
    if (state) {
      EXPECT_EQ(job.commit(), -10000);
    }
    // The destructor calls free once more, so a second call has to succeed too.
    qel_pdepl_avx2_free_helmholtz_3d(&job.handles[0], &job.handles[1], &job.params, &job.status);
    EXPECT_EQ(job.status, 0);
    EXPECT_EQ(job.params.state, 0);
  }
}

// A rectangle reads its kind only when the sides are folded in without a set-up.
TEST(Poisson, AWholeCommitOfARectangleIgnoresItsKind) {
  for (const int64_t kind : {-1, 16}) {
    Job<double> job{"DDNN", {8, 8}, 1};
    job.init();
    job.fill();
    job.params.kind = kind;
    EXPECT_EQ(job.commit(), 0) << kind;
  }
}

// In parts, and with the sides and the scaling apart.
TEST(Poisson, AnotherRightSideNeedsNoNewSetUp) {
  for (const char* const sides : {"DNPP", "NDDNPP"}) {
    Job<double> job{sides, {8, 10, 12}, 1};
    job.init();
    std::vector<Array<double>> results;
    // The whole commit has to come first: 9 alone, or 99 and then 909, rely on the set-up it left
    // in the job.
    for (const std::vector<int>& states : {std::vector{0}, {9}, {99, 909}}) {
      job.fill();
      for (const int state : states) {
        job.params.state = state;
        EXPECT_EQ(job.commit(), 0);
      }
      EXPECT_EQ(job.solve(), 0);
      results.push_back(job.f);
    }
    // Equal to the last bit, with no tolerance.
    EXPECT_EQ(results[0], results[1]) << sides;
    EXPECT_EQ(results[0], results[2]) << sides;
  }
}

// A commit on a sphere scales q, and one of whole circles takes the lengths anew.
TEST(Poisson, AnotherRightSideOnASphere) {
  for (const bool sector : {false, true}) {
    Sphere<double> sphere{sector, .5, 2, 12, 9, 3};
    sphere.init();
    std::vector<Array<double>> results;
    for (const int state : {0, 9, 99}) {
      sphere.each([&](double& x, double p, double t) { x = answer(sphere, p, t, true); });
      if (state) {
        // The commit before has scaled these numbers where they stand, so they are put back first,
        // or they would be scaled twice.
        sphere.reals[3] = sphere.q;
        if (!sector) sphere.reals[0] = sphere.length, sphere.reals[1] = sphere.b - sphere.a;
      }
      sphere.params.state = state;
      EXPECT_EQ(sphere.commit(), 0);
      EXPECT_EQ(sphere.solve(), 0);
      results.push_back(sphere.f);
    }
    EXPECT_EQ(results[0], results[1]) << sector;
    EXPECT_EQ(results[0], results[2]) << sector;
  }
}

TEST(Poisson, ThreadsChangeNothing) {
  for (const char* const sides : {"DNPP", "NDDNPP"}) {
    std::vector<Array<double>> results;
    for (const int32_t threads : {1, 3}) {
      Job<double> job{sides, {300, 151, 9}, 1};
      // Comes before init, which writes the number of threads into params.
      const WithThreads some(threads);
      job.init();
      EXPECT_EQ(job.params.threads, threads);
      job.fill();
      EXPECT_EQ(job.commit(), 0);
      EXPECT_EQ(job.solve(), 0);
      results.push_back(job.f);
    }
    EXPECT_EQ(results[0], results[1]) << sides;
  }
}

TEST(Poisson, RefusedMemoryIsReported) {
  const int64_t before = qel_core_live_blocks();
  // Refuses the first allocation, then the second and so on, until a run gets through with none
  // refused. By then each allocation of the commit and the solve has failed once.
  for (int64_t n = 1, refused = 1; refused; ++n) {
    Job<double> job{"NNPPDN", {8, 8, 8}, 1};
    job.init();
    job.params.errors = 0;
    job.fill();
    // Set after fill and lifted before the checks, so that it covers the commit and the solve
    // alone.
    qel_core_refuse_allocation(n, 1);
    const int64_t committed = job.commit(), solved = job.solve();
    qel_core_refuse_allocation(0, 0);
    refused = solved != 0;
    EXPECT_EQ(committed, committed ? -1000 : 0);
    if (solved) {
      // After a failed commit the solve is refused for its state. If the commit went well, it was
      // the solve that lacked memory.
      EXPECT_EQ(solved, committed ? -10000 : -100);
    } else {
      EXPECT_LT(job.error(false), 1);
    }
    // Ends the loop if the solve should go on failing.
    ASSERT_LT(n, 100);
  }
  // Each job is gone by the end of its round, so a block still alive here was lost on one of the
  // failing paths.
  EXPECT_EQ(qel_core_live_blocks(), before);
}

}  // namespace
}  // namespace qel::test
