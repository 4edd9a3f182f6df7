/*
 * Tests the solver for the roots of 1 / rho + the sum of z[j]^2 / (d[j]^2 - sigma^2) = 0 and the
 * routine that turns such roots into singular vectors. Expected roots come from bisection in
 * __float128, and errors are weighed against how sensitive the root itself is. The vectors are
 * judged by what they must satisfy: they are orthonormal, and together with the singular values
 * they rebuild the merged matrix. Bad arguments must be reported by position while the arrays are
 * null.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "kernel_api/eigen.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

QEL_REAL_ROUTINE(lasd4, qel_lapack_ps_avx2_, lasd4)
QEL_REAL_ROUTINE(lasd3, qel_lapack_ps_avx2_, lasd3)

template <class R>
class Secular : public testing::Test {};
TYPED_TEST_SUITE(Secular, RealPrecisions);

using Quad = __float128;
Quad size(Quad x) { return x < 0 ? -x : x; }

// A root as its distance from the nearer pole k, found by bisection. `condition` says by how many
// units of its own rounding it moves when every term of the equation is off by one.
struct Root {
  int64_t k;
  Quad tau, condition;
};
template <class R>
Root bisect(int64_t i, const std::vector<R>& d, const std::vector<R>& z, R rho) {
  const int64_t n = d.size();
  int64_t k = i;
  // Equals d[j]^2 - (d[k] + tau)^2, factored so that a tiny tau is not lost beside d[k]. k is held
  // by reference, so tau counts from the new pole once k changes below.
  const auto pole = [&](int64_t j, Quad tau) {
    return (Quad{d[j]} - d[k] - tau) * (Quad{d[j]} + d[k] + tau);
  };
  const auto value = [&](Quad tau) {
    Quad sum = 1 / Quad{rho};
    for (int64_t j = 0; j < n; ++j) sum += Quad{z[j]} * z[j] / pole(j, tau);
    return sum;
  };
  // Between two poles the sum climbs from minus to plus infinity. A negative value at the midpoint
  // therefore puts the root in the upper half, and tau is then counted down from d[i + 1]. The
  // last root has no pole above it, so 1 is only a first guess, doubled as needed.
  Quad far = 1;
  if (i < n - 1) {
    far = (Quad{d[i + 1]} - d[i]) / 2;
    if (value(far) < 0) k = i + 1, far = -far;
  }
  // True when tau lies farther from pole k than the root does, for either sign of tau.
  const auto is_beyond = [&](Quad tau) { return (value(tau) > 0) == (far > 0); };
  while (!is_beyond(far)) far *= 2;
  while (is_beyond(far / 2)) far /= 2;
  // The root now lies between far / 2 and far, so 80 halvings pin it down to about 2^-80 of its
  // own size.
  Quad near = far / 2;
  for (int step = 0; step < 80; ++step) {
    const Quad middle = (near + far) / 2;
    (is_beyond(middle) ? far : near) = middle;
  }
  // To first order, one unit of error in every term shifts pole(k) by sum / slope units; dividing
  // by pole(k) makes that relative.
  Quad sum = 1 / Quad{rho}, slope = 0;
  for (int64_t j = 0; j < n; ++j) {
    const Quad term = Quad{z[j]} * z[j] / pole(j, near);
    sum += size(term);
    slope += size(term / pole(j, near));
  }
  return {k, near, sum / slope / size(pole(k, near))};
}

TYPED_TEST(Secular, roots_keep_their_distances_from_all_poles) {
  using R = TypeParam;
  constexpr R eps = std::numeric_limits<R>::epsilon();
  Random random;
  // Spread out with one at zero, clustered 450 eps apart, graded up from eps, in close pairs, and
  // large.
  const std::function<R(int64_t)> all_poles[] = {
      [&](int64_t j) { return j == 0 ? R{0} : random.value<R>() + 2 * j; },
      [](int64_t j) { return 1 + j * 450 * eps; },
      [](int64_t j) { return std::pow(eps, R(40 - j) / 40); },
      [](int64_t j) { return j % 2 ? j + 1000 * eps * j : j + 1; },
      [](int64_t j) { return R{1e4} * (j + 1); }};
  const std::function<R(int64_t)> all_weights[] = {
      [&](int64_t) { return random.value<R>(); },
      [](int64_t j) { return j % 3 == 1 ? 10 * eps : R{0.5}; },
      [](int64_t j) { return std::pow(eps, R(j) / 41); }};
  for (int64_t n : {2, 3, 4, 7, 40})
    for (const auto& pole : all_poles)
      for (const auto& weight : all_weights)
        for (const R rho : {R{1e-6}, R{1}, R{1e4}, R{1e9}}) {
          std::vector<R> d(n), z(n);
          for (int64_t j = 0; j < n; ++j) d[j] = pole(j), z[j] = weight(j);
          std::sort(d.begin(), d.end());
          for (int64_t i = 0; i < n; ++i) {
            Array<R> delta(n), work(n);
            R sigma;
            int64_t info = 5;
            lasd4<R>(n, i + 1, d.data(), z.data(), delta.data(), rho, &sigma, work.data(), &info);
            EXPECT_EQ(info, 0);
            const Root root = bisect(i, d, z, rho);
            const Quad exact = root.tau + d[root.k];
            Quad error = size(sigma - exact) / exact;
            for (int64_t j = 0; j < n; ++j) {
              // Taken from tau, not from the rounded sigma: the distance to the nearest pole can
              // be far smaller than the rounding error of sigma.
              const Quad minus = Quad{d[j]} - d[root.k] - root.tau, plus = exact + d[j];
              error =
                  std::max({error, size((delta[j] - minus) / minus), size(work[j] - plus) / plus});
            }
            error /= eps * std::max(root.condition, Quad{1});
            EXPECT_LT(double(error), 100) << n << ' ' << i;
          }
        }
}

TYPED_TEST(Secular, a_single_pole_needs_no_distances) {
  using R = TypeParam;
  R sigma, delta, work;
  int64_t info = 5;
  // With n = 1 the index -7 must not matter. sigma is sqrt(3^2 + 4 * 2^2) = 5, and both distances
  // are expected as 1, not as 3 - 5 and 3 + 5.
  lasd4<R>(1, -7, R{3}, R{2}, &delta, R{4}, &sigma, &work, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(sigma, 5);
  EXPECT_EQ(delta, 1);
  EXPECT_EQ(work, 1);
}

// Orthonormal rows of the merged problem: position 0, then the groups that are zero from column
// `left` on, before it, and nowhere. For the left vectors position 0 has a column of its own.
template <class R>
Matrix<R> merged_rows(int64_t left, int64_t columns, const int64_t (&group)[3], bool has_unit,
                      Random& random) {
  const int64_t k = 1 + group[0] + group[1] + group[2];
  Matrix<R> a(k, columns, columns + 1);
  for (int64_t row = 1; row <= k; ++row) {
    const int64_t i = row % k;  // position 0 last: it has to make way for all others
    std::vector<long double> x(columns);
    const bool is_upper = 0 < i && i <= group[0];
    const bool is_lower = group[0] < i && i <= group[0] + group[1];
    for (int64_t j = 0; j < columns; ++j) {
      const bool is_middle = has_unit && j == left - 1;
      if (has_unit && i == 0)
        x[j] = is_middle;
      else if (!is_middle && !(is_upper && j >= left) && !(is_lower && j < left))
        x[j] = random.value<double>();
    }
    // Rows of the first two groups share no nonzero column, so their dot products are exactly 0
    // and the required zeros survive. The second round removes what rounding left after the first.
    for (int repeat = 0; repeat < 2; ++repeat)
      for (int64_t other = 1; other < row; ++other) {
        long double dot = 0;
        for (int64_t j = 0; j < columns; ++j) dot += x[j] * a(other, j);
        for (int64_t j = 0; j < columns; ++j) x[j] -= dot * a(other, j);
      }
    long double norm = 0;
    for (const auto v : x) norm += v * v;
    for (int64_t j = 0; j < columns; ++j) a(i, j) = x[j] / std::sqrt(norm);
  }
  return a;
}

TYPED_TEST(Secular, singular_vectors_are_orthogonal_and_rebuild_the_merged_matrix) {
  using R = TypeParam;
  constexpr R eps = std::numeric_limits<R>::epsilon();
  Random random;
  const struct {
    int64_t nl, nr, sqre, group[3];
  } cases[] = {{1, 1, 0, {0, 0, 0}},   {2, 3, 1, {0, 0, 0}}, {2, 2, 0, {1, 0, 0}},
               {3, 2, 1, {0, 0, 1}},   {5, 4, 1, {2, 3, 2}}, {4, 6, 0, {0, 3, 3}},
               {6, 3, 1, {0, 2, 0}},   {3, 5, 0, {2, 0, 3}}, {3, 5, 1, {2, 2, 0}},
               {20, 17, 1, {9, 8, 10}}};
  for (const auto& c : cases) {
    const int64_t k = 1 + c.group[0] + c.group[1] + c.group[2], n = c.nl + c.nr + 1, m = n + c.sqre;
    const Matrix<R> left = merged_rows<R>(c.nl + 1, n, c.group, true, random);
    const Matrix<R> right = merged_rows<R>(c.nl + 1, m, c.group, false, random);
    Matrix<R> u2(n, k, n + 2), vt2 = right, q(k, k, k + 1), u(n, k, n + 1), vt(k, m, m + 3);
    u2.fill([&](int64_t i, int64_t j) { return left(j, i); });
    Array<R> dsigma(k), z(k, random), d(k);
    // Gives 0, 1000 eps, 1, 1 + 3000 eps, 2 and so on: ascending from zero, in close pairs.
    for (int64_t i = 0; i < k; ++i) dsigma[i] = i / 2 + (i % 2 ? 1000 * eps * i : 0);
    // Kept because the call gets z as writable.
    const Array<R> weights = z;
    Array<int64_t> idxc(k), ctot(4);
    std::iota(idxc.begin(), idxc.end(), 1);
    // For k = 4 this gives 1, 4, 3, 2, so row 1 of vt2 belongs to pole dsigma[3]; a routine that
    // ignored the permutation would fail below.
    std::reverse(idxc.begin() + 1, idxc.end());
    std::copy_n(c.group, 3, ctot.begin());
    int64_t info = 7;
    lasd3<R>(c.nl, c.nr, c.sqre, k, d.data(), q.data(), q.ld, dsigma.data(), u.data(), u.ld,
             u2.data(), u2.ld, vt.data(), vt.ld, vt2.data(), vt2.ld, idxc.data(), ctot.data(),
             z.data(), &info);
    ASSERT_EQ(info, 0);

    long double worst = 0;
    for (int64_t i = 0; i < k; ++i)
      for (int64_t j = 0; j < k; ++j) {
        // Starting from -1 on the diagonal leaves the deviation from the identity.
        long double by_u = i == j ? -1 : 0, by_vt = by_u;
        for (int64_t r = 0; r < n; ++r) by_u += static_cast<long double>(u(r, i)) * u(r, j);
        for (int64_t r = 0; r < m; ++r) by_vt += static_cast<long double>(vt(i, r)) * vt(j, r);
        worst = std::max({worst, std::abs(by_u), std::abs(by_vt)});
      }
    EXPECT_LT(worst, 20 * eps) << k;

    // The merged matrix has the weights in its first row and the poles on its diagonal.
    worst = 0;
    for (int64_t r = 0; r < n; ++r)
      for (int64_t s = 0; s < m; ++s) {
        long double sum = 0;
        for (int64_t i = 0; i < k; ++i) {
          // idxc, counted from 1, leads from a row of left and right to its weight and pole. Pole
          // 0 is zero, so position 0 adds only its weight.
          const int64_t from = i ? idxc[i] - 1 : 0;
          sum += static_cast<long double>(u(r, i)) * d[i] * vt(i, s);
          sum -= static_cast<long double>(left(0, r)) * weights[from] * right(i, s);
          if (i > 0) sum -= static_cast<long double>(left(i, r)) * dsigma[from] * right(i, s);
        }
        worst = std::max(worst, std::abs(sum));
      }
    EXPECT_LT(worst, 20 * k * eps) << k;
  }
}

TYPED_TEST(Secular, arguments_are_checked_sizes_of_the_arrays_first) {
  using R = TypeParam;
  const struct {
    int64_t nl, nr, sqre, k, ldq, ldu, ldu2, ldvt, ldvt2, info;
  } cases[] = {{0, 1, 0, 1, 1, 9, 9, 9, 9, -1},  {1, 0, 0, 1, 1, 9, 9, 9, 9, -2},
               {1, 1, 2, 1, 1, 9, 9, 9, 9, -3},  {0, 1, 0, 0, 1, 9, 9, 9, 9, -4},
               {1, 1, 0, 4, 4, 9, 9, 9, 9, -4},  {1, 1, 0, 2, 1, 9, 9, 9, 9, -7},
               {1, 1, 0, 2, 2, 2, 9, 9, 9, -10}, {1, 1, 0, 2, 2, 3, 2, 9, 9, -12},
               {1, 1, 1, 2, 2, 3, 3, 3, 9, -14}, {1, 1, 1, 2, 2, 3, 3, 4, 3, -16}};
  R* const none = nullptr;
  for (const auto& c : cases) {
    int64_t info = 9;
    const std::string warning = warnings_of([&] {
      lasd3<R>(c.nl, c.nr, c.sqre, c.k, none, none, c.ldq, none, none, c.ldu, none, c.ldu2, none,
               c.ldvt, none, c.ldvt2, nullptr, nullptr, none, &info);
    });
    EXPECT_EQ(info, c.info);
    EXPECT_NE(warning.find(std::same_as<R, float> ? "SLASD3" : "DLASD3"), std::string::npos);
  }
}

}  // namespace
}  // namespace qel::test
