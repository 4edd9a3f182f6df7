// The last bits of the compact routines are part of their contract: the order of every sum, which
// steps are fused, and where formats, triangles, sizes and even lanes differ in it. The values
// below come from plain loops over single numbers that follow it; whoever changes one changes what
// callers get.

#include <array>

#include "tests/lapack/compact.hpp"

namespace qel::test {
namespace {

// Of the bits of all that work(batch, next, add) adds, for all formats, layouts and some orders.
// Numbers lie between -1 and 1, those on the diagonal are large enough for every factorisation.
template <class T, class Work>
uint64_t checksum(const Work& work) {
  uint64_t sum = 0xcbf29ce484222325;
  const auto add = [&](const Batch<T>& batch) {
    for (int64_t i = 0; i < batch.a.size(); ++i) {
      uint64_t bits = 0;
      std::memcpy(&bits, &batch.a[i], sizeof(Real<T>));
      sum = (sum ^ bits) * 0x100000001b3;
    }
  };
  uint32_t state = 1;
  const auto number = [&] {
    state = state * 1664525 + 1013904223;
    return Real<T>(int32_t(state) >> 8) / (1 << 23);
  };
  const auto next = [&](int64_t, int64_t i, int64_t j) {
    T x{number() + (i == j ? 30 : 0)};
    if constexpr (Complex<T>) x.im = number();
    return x;
  };
  for (const int32_t format : {181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const int n : {1, 2, 3, 4, 5, 6, 9, 18}) {
        Batch<T> batch(layout, format, n, n, lanes<T>(format), 0);
        work(batch.fill(next), next, add);
      }
  return sum;
}

template <class T>
std::array<uint64_t, 6> checksums() {
  const auto products = [](Batch<T>& c, const auto& next, const auto& add) {
    Batch<T> a = c, b = c;
    for (const int32_t ta : {111, 112, 113})
      for (const int32_t tb : {111, 112, 113}) {
        gemm(ta, tb, c.rows, next(0, 0, 1), a.fill(next), b.fill(next), T{1}, c.fill(next));
        add(c);
      }
  };
  const auto solutions = [](Batch<T>& b, const auto& next, const auto& add) {
    Batch<T> a = b;
    for (const int32_t side : {141, 142})
      for (const int32_t uplo : {121, 122})
        for (const int32_t op : {111, 112, 113})
          for (const int32_t diag : {131, 132}) {
            trsm(side, uplo, op, diag, next(0, 0, 1), a.fill(next), b.fill(next));
            add(b);
          }
  };
  const auto factors = [](Batch<T>& a, auto&, const auto& add) { lu(a), add(a); };
  const auto inverses = [](Batch<T>& a, auto&, const auto& add) {
    Real<T> work;
    invert(a, &work, 1), add(a);
  };
  const auto roots = [](Batch<T>& a, auto&, const auto& add) {
    Batch<T> lower = a;
    cholesky(121, a), add(a);
    cholesky(122, lower), add(lower);
  };
  const auto reflectors = [](Batch<T>& a, auto&, const auto& add) {
    Real<T> work;
    Batch<T> tau(column_major, a.format, a.rows, 1, a.count, 0);
    qr(a, tau, &work, 1), add(a), add(tau);
  };
  return {checksum<T>(products), checksum<T>(solutions), checksum<T>(factors),
          checksum<T>(inverses), checksum<T>(roots),     checksum<T>(reflectors)};
}

TEST(CompactRounding, IsKept) {
  // products, triangular solves, LU, inverses, Cholesky, QR
  using Sums = std::array<uint64_t, 6>;
  EXPECT_EQ(checksums<float>(), (Sums{0xbdfc266b6a7afc55, 0xb28ee545dc43a175, 0x685c93d07d488f99,
                                      0x7ffe3b0a5af04235, 0x330ce373ecbd9b8b, 0x2f5176afde99d951}));
  EXPECT_EQ(checksums<double>(),
            (Sums{0x418b3ca34616bee3, 0xae2e149761fd4ffc, 0x0b4ae92da84a6898, 0x233d97a8ff7ca883,
                  0x32eecce6325d686e, 0xb7e412b758349bc4}));
  EXPECT_EQ(checksums<ComplexFloat>(),
            (Sums{0xc69c76fbdd6241e5, 0x8a273b00a87b0118, 0x8d2168f2d8ad8264, 0x1e08093b20a7df2a,
                  0x15bbea8af697c9f8, 0x2d279f5b40315582}));
  EXPECT_EQ(checksums<ComplexDouble>(),
            (Sums{0x24cedc2bc58f9084, 0x0923f71103c18d20, 0x562b00ddd09217ab, 0x3f5b64fba05a6a20,
                  0xa458c7a8a55c9cb6, 0x8290f58134b5c6d4}));
}

}  // namespace
}  // namespace qel::test
