/*
 * Checks symmetric indefinite factorisations of either triangle against a slow model in long
 * double. One helper eliminates a full copy of the matrix and records the pivots that ipiv must
 * match; another multiplies the computed factors back together, which must give the original
 * matrix. Steps start at the first column for the lower triangle and at the last for the upper. A
 * table of matrices of order 3 settles ties, zeros, NaN and the values of info.
 */
#include <cmath>
#include <vector>

#include "kernel_api/factorizations.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

using Ints = std::vector<int64_t>;

QEL_REAL_ROUTINE(sytrf_u, qel_lapack_ps_avx2_, sytrf_u_small)
QEL_REAL_ROUTINE(sytrf_l, qel_lapack_ps_avx2_, sytrf_l_small)

template <class R>
int64_t factor(bool upper, int64_t n, R* a, int64_t lda, int64_t* ipiv, int64_t info = 0) {
  (upper ? sytrf_u<R> : sytrf_l<R>)(nullptr, n, a, lda, ipiv, &info);
  return info;
}

// A full symmetric matrix.
struct Symmetric {
  explicit Symmetric(int64_t n) : n(n), all(n * n) {}
  long double& operator()(int64_t i, int64_t j) { return all[i * n + j]; }
  // Swaps columns, then rows, so that the matrix stays symmetric.
  void exchange(int64_t p, int64_t q) {
    for (int64_t i = 0; i < n; ++i) std::swap((*this)(i, p), (*this)(i, q));
    for (int64_t i = 0; i < n; ++i) std::swap((*this)(p, i), (*this)(q, i));
  }
  int64_t n;
  std::vector<long double> all;
};

template <class R>
Symmetric full(const Matrix<R>& a, bool upper) {
  Symmetric s(a.cols);
  for (int64_t i = 0; i < s.n; ++i)
    for (int64_t j = 0; j <= i; ++j) s(i, j) = s(j, i) = upper ? a(j, i) : a(i, j);
  return s;
}

// The pivots that the rule asks for. `first` and `last` bound what is left of the matrix; the upper
// triangle is taken from its end.
Ints pivots_by_rule(Symmetric s, bool upper) {
  const long double alpha = (1 + std::sqrt(17.0L)) / 8;
  Ints ipiv(s.n);
  for (int64_t first = 0, last = s.n - 1; first <= last;) {
    const int64_t k = upper ? last : first, next = upper ? k - 1 : k + 1;
    // The strict comparison keeps the lowest index among equals, for both triangles. The result is
    // -1 when no other row is left; lambda is then 0 and k stays.
    const auto largest_beside = [&](int64_t column) {
      int64_t row = -1;
      for (int64_t i = first; i <= last; ++i)
        if (i != column && (row < 0 || std::abs(s(i, column)) > std::abs(s(row, column)))) row = i;
      return row;
    };
    const int64_t r = largest_beside(k);
    const long double diagonal = std::abs(s(k, k)), lambda = r < 0 ? 0 : std::abs(s(r, k));
    int64_t with = k;
    bool pair = false;
    // If both tests fail, row r comes in: alone when its own diagonal is large enough, else with k
    // as a block of order 2. With s(0, 0) = s(1, 1) = 0 and s(1, 0) = 1 as the only other element
    // in these rows, the lower triangle gets ipiv -2, -2.
    if (diagonal < alpha * lambda) {
      const long double sigma = std::abs(s(largest_beside(r), r));
      if (diagonal * sigma < alpha * lambda * lambda) {
        with = r;
        pair = std::abs(s(r, r)) < alpha * sigma;
      }
    }
    // In a pair k stays and r moves next to it; both entries of ipiv then hold the same negative
    // number, counted from 1.
    s.exchange(pair ? next : k, with);
    ipiv[k] = pair ? -(with + 1) : with + 1;
    if (pair) ipiv[next] = ipiv[k];
    (upper ? last : first) += (upper ? -1 : 1) * (pair ? 2 : 1);
    // next falls outside the matrix only when one row was left, and e is not used then.
    const long double e = s(k, next < 0 || next >= s.n ? k : next);
    for (int64_t i = first; i <= last; ++i)
      for (int64_t j = first; j <= last; ++j)
        if (!pair) {
          s(i, j) -= s(i, k) * s(j, k) / s(k, k);
        } else {
          const long double p = s(k, k), q = s(next, next), x = s(i, k), y = s(i, next);
          // Row i of the two pivot columns, times the inverse of the block with diagonal p, q and
          // e beside it, times row j.
          s(i, j) -= ((q * x - e * y) * s(j, k) + (p * y - e * x) * s(j, next)) / (p * q - e * e);
        }
  }
  return ipiv;
}

// Undoes the steps of a factorisation, the last one first.
template <class R>
Symmetric product(const Matrix<R>& f, const Ints& ipiv, bool upper) {
  const Symmetric factors = full(f, upper);
  const int64_t n = f.cols, inward = upper ? -1 : 1;
  Symmetric s(n);
  // The factor's columns are read as stored, while interchanges act on s alone. That is why the
  // steps are undone backwards, with s holding what was left after each.
  for (int64_t end = upper ? 0 : n - 1; 0 <= end && end < n;) {
    const bool pair = ipiv[end] < 0;
    const int64_t begin = pair ? end - inward : end;
    Symmetric d = factors;
    const auto block = [&](int64_t i, int64_t j) { return d(i, j); };
    const auto inside = [&](int64_t i) { return i == begin || i == end; };
    const auto done = [&](int64_t i) { return (i - end) * inward > 0; };
    const auto times = [&](int64_t i, int64_t j) {  // (L * D)(i, j)
      // Within the block the factor is the identity, and what is stored there is D. Below, begin +
      // end - j is the pair's other column.
      if (inside(i)) return block(i, j);
      return d(i, j) * block(j, j) + (pair ? d(i, begin + end - j) * block(begin + end - j, j) : 0);
    };
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j)
        if (done(i) && done(j))
          s(i, j) += times(i, begin) * d(j, begin) + (pair ? times(i, end) * d(j, end) : 0);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j : {begin, end})
        if (done(i) || inside(i)) s(i, j) = s(j, i) = times(i, j);
    // The interchange came before the elimination, so it is undone after it. In a pair it moved
    // the inner row, which is end.
    s.exchange(end, std::abs(ipiv[end]) - 1);
    end = begin - inward;
  }
  return s;
}

template <class R>
class Indefinite : public testing::Test {};
TYPED_TEST_SUITE(Indefinite, RealPrecisions);

TYPED_TEST(Indefinite, pivots_follow_the_rule_and_factors_give_the_matrix_back) {
  using R = TypeParam;
  Random random;
  for (bool upper : {true, false})
    for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 18, 33, 64})
      for (int trial = 0; trial < 20; ++trial) {
        Matrix<R> a(n, n, n + 2);
        for (int64_t i = 0; i < n; ++i)
          for (int64_t j = 0; j <= i; ++j)
            (upper ? a(j, i) : a(i, j)) = random.value<R>() * (i == j ? trial % 4 : 1);
        // For n = 1 this is the only element, and a zero there would make info nonzero.
        if (trial % 4 == 0) a(n / 2, n / 2) = 1;
        Matrix<R> f = a;
        Ints ipiv(n);
        EXPECT_EQ(factor(upper, n, f.data(), f.ld, ipiv.data()), 0);
        Symmetric want = full(a, upper);
        EXPECT_EQ(ipiv, pivots_by_rule(want, upper)) << n;
        Symmetric got = product(f, ipiv, upper);
        for (int64_t i = 0; i < n; ++i)
          for (int64_t j = 0; j < n; ++j) {
            EXPECT_LE(std::abs(got(i, j) - want(i, j)) / epsilon<R>, 20 * n) << n << upper;
            // The other triangle must still hold its poison, bit for bit.
            EXPECT_TRUE(i == j || (i < j) == upper || same_bits(f(i, j), poison<R>()));
          }
      }
}

// A pivot far below the smallest normal number has no reciprocal.
TYPED_TEST(Indefinite, tiny_matrices_have_finite_factors) {
  using R = TypeParam;
  Random random;
  // Elements are whole multiples of the smallest subnormal number, so errors are counted in that
  // unit. A NaN in the product fails the comparison too.
  const R unit = std::numeric_limits<R>::denorm_min();
  const int64_t n = 18;
  for (bool upper : {true, false})
    for (int64_t zeros : {0, 1}) {  // on the diagonal
      Matrix<R> a(n, n, n);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j <= i; ++j)
          (upper ? a(j, i) : a(i, j)) = random.integer(-999, 999) * unit * (i > j || !zeros);
      Matrix<R> f = a;
      Ints ipiv(n);
      EXPECT_EQ(factor(upper, n, f.data(), n, ipiv.data()), 0);
      Symmetric got = product(f, ipiv, upper), want = full(a, upper);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < n; ++j)
          EXPECT_LE(std::abs(got(i, j) - want(i, j)) / unit, 4 * n) << i << ',' << j << upper;
    }
}

// Columns of the lower triangle of order 3. The upper one holds them mirrored, so that the later of
// two equal elements comes first.
TYPED_TEST(Indefinite, known_pivots) {
  using R = TypeParam;
  const R nan = std::numeric_limits<R>::quiet_NaN(), alpha = R(0.6403882032022076);
  // For 0, 1, 1, 5, 0, 5 two rows tie: the lower triangle takes row 1, so ipiv[0] = 2, and the
  // mirrored one row 0, so ipiv[2] = 1. A zero matrix gives info 1 or, from the other end, 3. A
  // diagonal of exactly alpha beside a 1 stays in place.
  const struct {
    R lower[6];
    Ints ipiv, mirrored;
    int64_t info, mirrored_info;
  } cases[] = {
      {{0, 0, 0, 0, 0, 0}, {1, 2, 3}, {1, 2, 3}, 1, 3},
      {{1, 0, 0, 0, 0, 2}, {1, 2, 3}, {1, 2, 3}, 2, 2},
      {{nan, 0, 0, 1, 0, 1}, {1, 2, 3}, {1, 2, 3}, 1, 3},
      {{nan, 1, 0, 9, 0, 1}, {2, 2, 3}, {1, 2, 2}, 2, 2},
      {{0, 1, 1, 5, 0, 5}, {2, 3, 3}, {1, 2, 1}, 0, 0},
      {{0, 1, 0, 0, 0, 7}, {-2, -2, 3}, {1, -2, -2}, 0, 0},
      {{0, 0, 1, 7, 0, 0}, {-3, -3, 3}, {1, -1, -1}, 0, 0},
      {{alpha, 1, 0, 9, 0, 1}, {1, 2, 3}, {1, 2, 3}, 0, 0},
      {{alpha / 2, 1, 0, 9, 0, 1}, {2, 2, 3}, {1, 2, 2}, 0, 0},
  };
  for (const auto& c : cases)
    for (bool upper : {false, true}) {
      Matrix<R> a(3, 3, 3);
      // lower[1] becomes a(1, 0), or a(1, 2) in the upper triangle.
      for (int64_t j = 0, at = 0; j < 3; ++j)
        for (int64_t i = j; i < 3; ++i, ++at) (upper ? a(2 - i, 2 - j) : a(i, j)) = c.lower[at];
      Matrix<R> again = a;
      Ints ipiv(3);
      const int64_t info = upper ? c.mirrored_info : c.info;
      EXPECT_EQ(factor(upper, 3, a.data(), 3, ipiv.data()), info);
      EXPECT_EQ(ipiv, upper ? c.mirrored : c.ipiv) << "case " << &c - cases << upper;
      // A nonzero info on entry survives, even where the matrix would set another.
      EXPECT_EQ(factor(upper, 3, again.data(), 3, ipiv.data(), 7), 7);
    }
  // With nothing to factorise, the null pointers must stay unused and info keeps its 5.
  for (int64_t n : {0, -2}) EXPECT_EQ(factor<R>(true, n, nullptr, 1, nullptr, 5), 5);
}

}  // namespace
}  // namespace qel::test
