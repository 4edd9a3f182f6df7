/*
 * Runs the small QR routine in the precisions of the typed suite and rebuilds each matrix from R
 * and the reflectors. check does this for random matrices of many shapes, at ordinary and at tiny
 * size. The other tests compare with factors worked out by hand, follow infinities and NaN through
 * the routine, and fix what is written for empty or negative sizes.
 */
#include <cmath>
#include <vector>

#include "kernel_api/factorizations.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(geqrf, qel_lapack_ps_avx2_, geqrf_small)

template <class T>
class Qr : public testing::Test {};
TYPED_TEST_SUITE(Qr, Precisions);

// H(0) * ... * H(k-1) * R is A, and every H is unitary.
template <class T>
void check(const Matrix<T>& a, const Matrix<T>& f, const Array<T>& tau, long double size) {
  const int64_t m = a.rows, n = a.cols;
  std::vector<std::vector<Wide<T>>> q(n, std::vector<Wide<T>>(m));
  // q starts as R, one vector per column. What lies below the diagonal of f belongs to the
  // reflectors and is left out, so those places stay zero.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i <= std::min(j, m - 1); ++i) q[j][i] = wide(f(i, j));
  for (int64_t k = tau.size() - 1; k >= 0; --k) {
    const auto v = [&](int64_t i) { return i == k ? Wide<T>{1} : wide(f(i, k)); };
    const Wide<T> t = wide(tau[k]);
    long double squares = 0;
    for (int64_t i = k; i < m; ++i) squares += std::norm(v(i));
    // I - t * v * v^H is unitary exactly when |t|^2 * |v|^2 = 2 * Re(t). With t = 1.6 and v = (1,
    // 0.5) both sides are 3.2, and t = 0 also passes, being the identity.
    EXPECT_LE(std::abs(std::norm(t) * squares - 2 * std::real(t)), 20 * epsilon<T>);
    EXPECT_EQ(std::imag(wide(f(k, k))), 0);
    for (auto& column : q) {
      Wide<T> sum{};
      for (int64_t i = k; i < m; ++i) sum += conjugate<T>(v(i)) * column[i];
      for (int64_t i = k; i < m; ++i) column[i] -= t * sum * v(i);
    }
  }
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i)
      EXPECT_LE(std::abs(q[j][i] - wide(a(i, j))), (10 + 4 * m) * size * epsilon<T>)
          << m << 'x' << n << " at " << i << ',' << j;
}

TYPED_TEST(Qr, factors_give_the_matrix_back) {
  using T = TypeParam;
  Random random;
  const std::pair<int64_t, int64_t> shapes[] = {
      {1, 1},   {2, 2},   {3, 3}, {4, 4},  {5, 5},  {6, 6},  {7, 7},   {8, 8},   {9, 9}, {17, 17},
      {33, 33}, {64, 64}, {1, 4}, {2, 11}, {3, 20}, {20, 3}, {19, 12}, {12, 19}, {9, 1}, {5, 4}};
  for (const auto& [m, n] : shapes)
    // Squares of the smaller size vanish.
    for (const Real<T> size : {Real<T>{1}, std::numeric_limits<Real<T>>::min()}) {
      Matrix<T> a(m, n, m + 2);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i) {
          a(i, j) = random.value<T>();
          if constexpr (Complex<T>)
            a(i, j) = {a(i, j).re * size, a(i, j).im * size};
          else
            a(i, j) *= size;
        }
      Matrix<T> f = a;
      Array<T> tau(std::min(m, n)), work(n);
      // Starts at a value other than 0, so the check below proves that info is written.
      int64_t info = 3;
      geqrf<T>(m, n, f.data(), f.ld, tau.data(), work.data(), n, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(work[0] == T{Real<T>(n)});
      check(a, f, tau, size);
    }
}

// [3 1; 4 2]: beta = -5, v = (1, 1/2), tau = 8/5; a column that is done already keeps its sign.
TYPED_TEST(Qr, known_factors) {
  using T = TypeParam;
  using R = Real<T>;
  const R eps = 4 * epsilon<T>;
  T a[] = {T{3}, T{4}, T{1}, T{2}}, tau[2], work[2];
  int64_t info;
  geqrf<T>(2, 2, a, 2, tau, work, 2, &info);
  // In column order. The second column (1, 2) has v^H * x = 1 + 0.5 * 2 = 2, times 1.6 is 3.2,
  // which leaves 1 - 3.2 = -2.2 and 2 - 1.6 = 0.4. Nothing lies below the 0.4, so it stays
  // positive and its tau is 0.
  const R want[] = {-5, 0.5, -2.2, 0.4};
  for (int i = 0; i < 4; ++i) EXPECT_LE(std::abs(wide(a[i]) - Wide<T>{want[i]}), eps * 2) << i;
  EXPECT_LE(std::abs(wide(tau[0]) - Wide<T>{R(1.6)}), eps);
  EXPECT_TRUE(tau[1] == T{});

  const R infinity = std::numeric_limits<R>::infinity(), nan = std::numeric_limits<R>::quiet_NaN();
  for (int64_t n : {3, 7, 60}) {
    Matrix<T> done(n, n, n, T{});
    done(0, 0) = T{-2};
    // The first column is already reduced, so its tau is 0 and the update has to be skipped:
    // carried out, it would multiply 0 by this infinity and spread NaN.
    done(0, n - 1) = T{infinity};
    Matrix<T> f = done;
    Array<T> t(n), w(n);
    geqrf<T>(n, n, f.data(), n, t.data(), w.data(), n, &info);
    EXPECT_TRUE(f.all == done.all);
    for (const T& x : t) EXPECT_TRUE(x == T{});

    // The 1 below the diagonal forces a real reflector, through which the NaN must show up in R.
    f(0, 0) = T{nan}, f(1, 0) = T{1};
    geqrf<T>(n, n, f.data(), n, t.data(), w.data(), n, &info);
    EXPECT_TRUE(std::isnan(std::real(wide(f(0, 0)))));
  }
  T alone{nan};  // has nothing below it
  geqrf<T>(1, 1, &alone, 1, tau, work, 1, &info);
  EXPECT_TRUE(tau[0] == T{});
}

TYPED_TEST(Qr, sizes_decide_what_is_written) {
  using T = TypeParam;
  const struct {
    int64_t m, n, lwork;
    Real<T> work;
  } cases[] = {{5, 7, -1, 7}, {5, 0, -1, 1}, {0, 0, 1, -9}, {-2, -2, 1, -9},
               {0, 3, 3, 3},  {3, 0, 1, 1},  {-1, 2, 2, 2}};
  for (const auto& c : cases) {
    T work{-9};
    int64_t info = 4;
    geqrf<T>(c.m, c.n, nullptr, 5, nullptr, &work, c.lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(work == T{c.work}) << c.m << 'x' << c.n;
  }
}

// One element is made real: 3 + 4i becomes -5.
TEST(QrReflector, complex_columns_of_one_element) {
  ComplexDouble a{3, 4}, tau, work;
  int64_t info;
  call(qel_lapack_ps_avx2_zgeqrf_small, 1, 1, &a, 1, &tau, &work, 1, &info);
  // tau is (-5 - (3 + 4i)) / -5 = 1.6 + 0.8i. Unlike a real single element, a complex one needs a
  // reflector to lose its imaginary part.
  EXPECT_TRUE(a == (ComplexDouble{-5, 0}));
  EXPECT_NEAR(tau.re, 1.6, 1e-15);
  EXPECT_NEAR(tau.im, 0.8, 1e-15);
}

}  // namespace
}  // namespace qel::test
