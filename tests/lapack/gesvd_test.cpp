/*
 * Decomposes small square matrices into U * S * VT and tests the parts against what defines them.
 * decompose hides the difference between the real and the complex signature, and check multiplies
 * the parts back, tests both sets of vectors for orthonormality and the values for sign and order.
 * Random matrices, also near both ends of the range, and special ones go through check. The last
 * two tests call decompose directly for the job letters and for input that has no decomposition.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "kernel_api/factorizations.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(gesvd, qel_lapack_ps_avx2_, gesvd_square_small)

template <class T>
int64_t decompose(char jobu, char jobvt, int64_t m, int64_t n, T* a, int64_t lda, Real<T>* s,
                  int64_t ncu, T* u, int64_t ldu, int64_t nrvt, T* vt, int64_t ldvt) {
  int64_t info = 77;
  // The complex routines take one more argument just before info. The pack passes a null pointer
  // for it, or nothing at all for real types.
  const auto run = [&](auto... rwork) {
    gesvd<T>(jobu, jobvt, m, n, a, lda, s, ncu, u, ldu, nrvt, vt, ldvt, nullptr, nullptr, rwork...,
             &info);
  };
  if constexpr (Complex<T>)
    run(nullptr);
  else
    run();
  return info;
}

// Rows and columns of the vectors beyond the order stay what the identity has there.
template <class T>
void check(const Matrix<T>& a, long double size) {
  const int64_t n = a.cols;
  // One column more in u and two rows more in vt than the order needs, with ncu and nrvt set to
  // match, so that the part beyond it can be checked. Neither is filled before the call: with 'Y'
  // the vectors have to come from the routine alone.
  Matrix<T> f = a, u(n, n + 1, n + 1), vt(n + 2, n, n + 3);
  Array<Real<T>> s(n);
  EXPECT_EQ(decompose('Y', 'Y', n, n, f.data(), f.ld, s.data(), n + 1, u.data(), u.ld, n + 2,
                      vt.data(), vt.ld),
            0);
  const long double limit = (8 + 8 * n) * epsilon<T>;
  for (int64_t i = 0; i < n; ++i) {
    EXPECT_GE(s[i], 0);
    EXPECT_TRUE(i == 0 || s[i] <= s[i - 1]);
    EXPECT_TRUE(u(i, n) == T{} && vt(n, i) == T{} && vt(n + 1, i) == T{});
    for (int64_t j = 0; j < n; ++j) {
      Wide<T> sum{}, left{}, right{};
      for (int64_t k = 0; k < n; ++k) {
        // Values and matrix are both divided by size, so one limit serves every scale. left is U^H
        // * U and right is VT * VT^H, and both must be the identity.
        sum += wide(u(i, k)) * (static_cast<long double>(s[k]) / size) * wide(vt(k, j));
        left += conjugate<T>(wide(u(k, i))) * wide(u(k, j));
        right += wide(vt(i, k)) * conjugate<T>(wide(vt(j, k)));
      }
      EXPECT_LE(std::abs(sum - wide(a(i, j)) / size), limit) << n << " at " << i << ',' << j;
      EXPECT_LE(std::abs(left - Wide<T>(i == j)), limit) << n;
      EXPECT_LE(std::abs(right - Wide<T>(i == j)), limit) << n;
    }
  }
}

template <class T>
class Svd : public testing::Test {};
TYPED_TEST_SUITE(Svd, Precisions);

template <class T>
T times(T x, Real<T> factor) {
  if constexpr (Complex<T>)
    return {x.re * factor, x.im * factor};
  else
    return x * factor;
}

// Also close to both ends of the range: the larger size has no room for the sum of two elements.
TYPED_TEST(Svd, vectors_and_values_give_the_matrix_back) {
  using T = TypeParam;
  using R = Real<T>;
  using Limits = std::numeric_limits<R>;
  Random random;
  // At both extreme sizes the squares of elements leave the range, upwards or downwards, so the
  // routine has to scale. The upper size shrinks with n to leave room for singular values larger
  // than any element.
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 33})
    for (const R size : {R{1}, Limits::min() * 64, Limits::max() / (2 * n)}) {
      Matrix<T> a(n, n, n + 2);
      a.fill([&](auto...) { return times(random.value<T>(), size); });
      check(a, size);
    }
}

TYPED_TEST(Svd, special_matrices) {
  using T = TypeParam;
  for (int64_t n : {1, 2, 3, 4, 6, 12}) {
    const auto filled = [&](auto element) {
      Matrix<T> a(n, n, n + 2);
      a.fill(element);
      check(a, 1);
    };
    // All values are zero here, yet U and VT must still be complete and orthonormal.
    filled([](int64_t, int64_t) { return T{}; });
    filled([](int64_t i, int64_t j) { return i == j ? T{-1} : T{}; });
    filled([&](int64_t i, int64_t j) { return i == (j + 1) % n ? T{1} : T{}; });
    // Rank one, with elements up to 1: all values but the first are zero up to rounding, and their
    // vectors follow from orthogonality alone.
    filled([&](int64_t i, int64_t j) { return T{Real<T>((i + 1) * (j + 1)) / (n * n)}; });
    filled([&](int64_t i, int64_t j) {  // orthogonal, a reflection
      return T{(i == j) - Real<T>{2} / n};
    });
    if constexpr (Complex<T>) {  // unitary: the Fourier transform
      filled([&](int64_t i, int64_t j) {
        const auto w = std::polar(1 / std::sqrt(double(n)), 2 * M_PI * i * j / n);
        return T{Real<T>(w.real()), Real<T>(w.imag())};
      });
      filled([](int64_t i, int64_t j) { return i == j ? T{0, -3} : T{}; });
      filled([](int64_t i, int64_t j) { return T{0, Real<T>(i > j)}; });
      // Values too small for a phase rise, though the sums of their parts fall.
      const auto tiny = std::numeric_limits<Real<T>>::denorm_min();
      // For n = 4 the small elements have the parts (1, 6), (2, 4) and (3, 2) in units of the
      // smallest number: real parts rise while the sums 7, 6, 5 fall. check demands descending
      // values, so sorting by the wrong measure would fail.
      filled([&](int64_t i, int64_t j) {
        return i != j ? T{} : i == 0 ? T{1} : T{i * tiny, 2 * (n - i) * tiny};
      });
    }
  }
}

// [1 2; 3 4], accumulated onto vectors that are there, or without any.
TYPED_TEST(Svd, job_letters) {
  using T = TypeParam;
  using R = Real<T>;
  const T source[] = {T{1}, T{3}, T{2}, T{4}};
  // U starts as [0 2; 2 0] and VT as three times the identity. The letters 'y' and 'A' multiply
  // onto them, so the product is the source with its rows exchanged, times 2 * 3 = 6.
  T a[4], u[] = {T{0}, T{2}, T{2}, T{0}}, vt[] = {T{3}, T{0}, T{0}, T{3}};
  R s[2];
  std::copy_n(source, 4, a);
  EXPECT_EQ(decompose<T>('y', 'A', 2, 2, a, 2, s, 2, u, 2, 2, vt, 2), 0);
  EXPECT_NEAR(s[0], 5.4649857, 1e-5);
  EXPECT_NEAR(s[1], 0.36596619, 1e-6);
  for (int i = 0; i < 2; ++i)
    for (int j = 0; j < 2; ++j) {  // the rows of U are exchanged
      Wide<T> sum{};
      for (int k = 0; k < 2; ++k)
        sum += wide(u[1 - i + 2 * k]) * (long double)s[k] * wide(vt[k + 2 * j]);
      EXPECT_LE(std::abs(sum - wide(source[i + 2 * j]) * 6.0L), 200 * epsilon<T>);
    }
  R alone[2];
  // The first call has used up a, so it is filled again. Without vectors the values must be the
  // same to the bit.
  std::copy_n(source, 4, a);
  EXPECT_EQ(decompose<T>('N', 'N', 2, 2, a, 2, alone, 2, nullptr, 2, 2, nullptr, 2), 0);
  EXPECT_TRUE(alone[0] == s[0] && alone[1] == s[1]);
}

TYPED_TEST(Svd, what_has_no_answer) {
  using T = TypeParam;
  using R = Real<T>;
  for (int64_t n : {1, 2, 3, 7})
    for (const R bad : {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::infinity()}) {
      Matrix<T> a(n, n, n, T{1});
      // One bad element in the corner, which for n = 1 is the whole matrix, must turn all values
      // into NaN and give info = n.
      a(0, n - 1) = T{bad};
      Array<R> s(n, 0);
      EXPECT_EQ(decompose<T>('N', 'N', n, n, a.data(), n, s.data(), 0, nullptr, 1, 0, nullptr, 1),
                n);
      for (R x : s) EXPECT_TRUE(std::isnan(x));
    }
  // A matrix that is not square is refused with -4, for n as the fourth argument. Order 0
  // succeeds. Neither call may follow the null pointers.
  EXPECT_EQ(decompose<T>('Y', 'Y', 2, 3, nullptr, 3, nullptr, 2, nullptr, 2, 3, nullptr, 3), -4);
  EXPECT_EQ(decompose<T>('Y', 'Y', 0, 0, nullptr, 1, nullptr, 2, nullptr, 2, 3, nullptr, 3), 0);
}

}  // namespace
}  // namespace qel::test
