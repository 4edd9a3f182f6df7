// The last bits of these factorisations are part of their contract: the order of every sum, and
// which steps are fused. The values below come from plain loops that follow it; whoever changes
// one changes what callers get.

#include <gtest/gtest.h>

#include <vector>

#include "base/complex.hpp"
#include "kernel_api/factorizations.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

// Of the bits of all that a factorisation of some orders writes.
class Checksum {
 public:
  template <class T>
  void add(const std::vector<T>& x) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(x.data());
    for (size_t i = 0; i < x.size() * sizeof(T); ++i) sum_ = (sum_ ^ bytes[i]) * 0x100000001b3;
  }
  uint64_t sum() const { return sum_; }

 private:
  uint64_t sum_ = 0xcbf29ce484222325;
};

// Runs factor(n, a, more) on symmetric matrices with the given diagonal; `more` are n reals and n
// integers that it may write too.
template <class T, class Factor>
uint64_t checksum(std::initializer_list<int64_t> orders, int64_t diagonal, Factor factor) {
  Checksum sum;
  for (int64_t n : orders) {
    std::vector<T> a(n * n);
    uint32_t state = n;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i <= j; ++i) {
        const auto next = [&] {
          state = state * 1664525 + 1013904223;
          return Real<T>(int32_t(state) >> 8) / (1 << 23);
        };
        T x{next()};
        if constexpr (Complex<T>) x.im = i == j ? 0 : next();
        if (i == j && diagonal) x = T{Real<T>(n * diagonal)};
        a[i + j * n] = x;
        a[j + i * n] = qel::conj(x);
      }
    std::vector<T> more(n * (2 * n + 1));
    std::vector<int64_t> ipiv(n);
    factor(n, a.data(), more.data(), ipiv.data());
    sum.add(a);
    sum.add(more);
    sum.add(ipiv);
  }
  return sum.sum();
}

#define CHOLESKY(name, T, uplo)                                                  \
  checksum<T>({2, 6, 7, 13, 29, 39}, 1, [](int64_t n, T* a, T*, int64_t* info) { \
    call(qel_lapack_ps_avx2_##name, uplo, n, a, n, info);                        \
  })
#define PIVOTING(name, T)                                                 \
  checksum<T>({2, 5, 18, 41}, 0, [](int64_t n, T* a, T*, int64_t* ipiv) { \
    call(qel_lapack_ps_avx2_##name, 'L', n, a, n, ipiv, int64_t{0});      \
  })
#define QR(name, T)                                                                        \
  checksum<T>({2, 3, 4, 5, 6, 23, 32, 75}, 0, [](int64_t n, T* a, T* tau, int64_t* info) { \
    call(qel_lapack_ps_avx2_##name, n, n, a, n, tau, tau + n, n, info);                    \
  })
#define SVD(name, T)                                                                         \
  checksum<T>({2, 3, 4, 5, 12}, 0, [](int64_t n, T* a, T* s, int64_t* info) {                \
    T *const u = s + n, *const vt = u + n * n;                                               \
    call(qel_lapack_ps_avx2_##name, 'Y', 'Y', n, n, a, n, s, n, u, n, n, vt, n, s, n, info); \
  })

TEST(Rounding, is_kept) {
  EXPECT_EQ(CHOLESKY(dpotrf_small, double, 'U'), 0x1cdbb57a846f0ac8u);
  EXPECT_EQ(CHOLESKY(dpotrf_small, double, 'L'), 0x0924feedb9c21686u);
  EXPECT_EQ(CHOLESKY(dpotrf_u_small, double, 'U'), 0x5e8a80a2682a68a8u);
  EXPECT_EQ(CHOLESKY(dpotrf_l_small, double, 'L'), 0xf7ddd633414c554fu);
  EXPECT_EQ(CHOLESKY(cpotrf_small, ComplexFloat, 'U'), 0x788499577999cd41u);
  EXPECT_EQ(CHOLESKY(cpotrf_small, ComplexFloat, 'L'), 0x08ed3bb58f95d447u);
  EXPECT_EQ(PIVOTING(dsytrf_u_small, double), 0x4296cd35ceecf9b2u);
  EXPECT_EQ(PIVOTING(dsytrf_l_small, double), 0x3cbe4b6d6bbf519au);
  EXPECT_EQ(PIVOTING(ssytrf_u_small, float), 0x55619d36132d1abdu);
  EXPECT_EQ(PIVOTING(ssytrf_l_small, float), 0xde5908fa1b13c357u);
  EXPECT_EQ(QR(dgeqrf_small, double), 0xc059105606355b7du);
  EXPECT_EQ(QR(sgeqrf_small, float), 0x96afef98c2c7ff9bu);
  EXPECT_EQ(SVD(dgesvd_square_small, double), 0x0583f84dbdca0bd8u);
  EXPECT_EQ(SVD(sgesvd_square_small, float), 0xd8b2403a901fb086u);
}

}  // namespace
}  // namespace qel::test
