// Narrow floating-point formats, and products of matrices that hold them.

#include "blas/level3/narrow/narrow.hpp"

#include <array>
#include <cmath>
#include <functional>

#include "kernel_api/level3.hpp"
#include "kernel_api/narrow_gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

// An element of a format with the given numbers of bits, by its definition.
float value_of(int bits, int exponent_bits, int fraction_bits) {
  const int bias = (1 << (exponent_bits - 1)) - 1, most = (1 << exponent_bits) - 1;
  const int exponent = bits >> fraction_bits & most, fraction = bits & ((1 << fraction_bits) - 1);
  const float sign = bits >> (exponent_bits + fraction_bits) ? -1 : 1;
  // With four exponent bits there are no infinities, and only all ones below the sign is NaN. E4M3
  // bits 0x78, exponent 15 and fraction 0, give 8 * 2^5 = 256.
  const bool has_infinities = exponent_bits > 4;
  if (has_infinities && exponent == most) return fraction ? nan : sign * infinity;
  if (!has_infinities && exponent == most && fraction == 7) return nan;
  // A zero exponent field has no implicit leading bit and shares the scale of field 1, hence the
  // max below. Half bits 1 give 2^(1 - 15 - 10) = 2^-24.
  const int significand = exponent ? fraction | 1 << fraction_bits : fraction;
  return sign * std::ldexp(float(significand), std::max(exponent, 1) - bias - fraction_bits);
}

template <class Format>
void expect_values(int exponent_bits, int fraction_bits) {
  for (int bits = 0; bits < 1 << (1 + exponent_bits + fraction_bits); ++bits) {
    const float got = widen<Format>(bits), want = value_of(bits, exponent_bits, fraction_bits);
    // value_of returns one fixed NaN, so NaNs are compared as a class and not by their bits.
    if (std::isnan(want))
      EXPECT_TRUE(std::isnan(got)) << bits;
    else
      ASSERT_TRUE(same_bits(got, want)) << bits << ": " << got << ' ' << want;
  }
}

TEST(NarrowFormats, widen_exactly) {
  expect_values<Half>(5, 10);
  expect_values<Bfloat16>(8, 7);
  expect_values<E4M3>(4, 3);
  expect_values<E5M2>(5, 2);
}

TEST(NarrowFormats, halves_round_to_nearest_even) {
  // Halves just above 1 are 2^-10 apart, so step is half a gap. 1 + step is midway between 0x3c00
  // and 0x3c01 and goes to the even 0x3c00; 1 + 3 * step is midway between 0x3c01 and 0x3c02 and
  // goes up.
  const float step = std::ldexp(1.f, -11);
  // 65504 is the largest finite half. 65520 is midway to 65536, and that tie goes to infinity,
  // 0x7c00; 65519 still rounds down.
  for (const auto& [x, bits] : {std::pair{65504.f, 0x7bff},
                                {65519.f, 0x7bff},
                                {65520.f, 0x7c00},
                                {1 + step, 0x3c00},
                                {1 + 3 * step, 0x3c02}})
    EXPECT_EQ(to_half(x), bits) << x;
}

// ---- matrices ----

template <class F, class C>
struct Kind {
  using Format = F;
  using Result = C;
  using Bits = typename F::Bits;
};
struct F16 : Kind<Half, float> {
  static constexpr auto gemm = qel_blas_avx2_xgemm_f16f16f32;
  static constexpr const char* name = "GEMM_F16F16F32";
};
struct BF16 : Kind<Bfloat16, float> {
  static constexpr auto gemm = qel_blas_avx2_xgemm_bf16bf16f32;
  static constexpr const char* name = "GEMM_BF16BF16F32";
};
struct F8M3 : Kind<E4M3, float> {
  static constexpr auto gemm = qel_blas_avx2_xgemm_e4m3e4m3f32;
  static constexpr const char* name = "GEMM_E4M3E4M3F32";
};
struct F8M2 : Kind<E5M2, float> {
  static constexpr auto gemm = qel_blas_avx2_xgemm_e5m2e5m2f32;
  static constexpr const char* name = "GEMM_E5M2E5M2F32";
};
// Has no gemm member: a uint16_t Result sends Product::run to qel_blas_avx2_xhgemm, which takes
// both scalars as halves too.
struct F16All : Kind<Half, uint16_t> {
  static constexpr const char* name = "HGEMM";
};

template <class K>
struct Product {
  using Bits = typename K::Bits;
  using T = typename K::Result;
  static constexpr bool halves = std::same_as<T, uint16_t>;

  Product(char transa, char transb, int64_t m, int64_t n, int64_t k, float alpha, float beta)
      : transa(transa), transb(transb), m(m), n(n), k(k), alpha(alpha), beta(beta) {
    Random random(m + n + k);
    // Moderate values of both signs would need care for each format; positive ones do as well.
    const int64_t most = sizeof(Bits) == 1 ? 0x40 : 0x3fff;
    const auto positive = [&](auto...) { return random.integer(0, most); };
    a.fill(positive), b.fill(positive);
    c.fill(
        [&](auto...) { return halves ? T(random.integer(0, 0x3fff)) : T(random.value<float>()); });
    // With beta zero the old C must not enter the result; this NaN would show it if it did.
    if (beta == 0) c(0, 0) = halves ? T(0x7e00) : T(nan);
  }

  void run() {
    if constexpr (halves)
      call(qel_blas_avx2_xhgemm, transa, transb, m, n, k, to_half(alpha), a.data(), a.ld, b.data(),
           b.ld, to_half(beta), c.data(), c.ld);
    else
      K::gemm(&transa, &transb, nullptr, &m, &n, &k, &alpha, a.data(), &a.ld, nullptr, b.data(),
              &b.ld, nullptr, &beta, c.data(), &c.ld);
  }

  // The same in single precision.
  Matrix<float> expected() const {
    const auto wide = [](const auto& x) {
      Matrix<float> y(x.rows, x.cols, x.rows + 1);
      y.fill([&](int64_t i, int64_t j) { return widen<typename K::Format>(x(i, j)); });
      return y;
    };
    const Matrix<float> x = wide(a), y = wide(b);
    Matrix<float> z(m, n, m);
    // Starts from the present C, so expected must be called before run, which overwrites C.
    z.fill([&](int64_t i, int64_t j) { return halves ? widen<Half>(c(i, j)) : float(c(i, j)); });
    call(qel_blas_avx2_xsgemm, transa, transb, m, n, k, alpha, x.data(), x.ld, y.data(), y.ld, beta,
         z.data(), z.ld);
    return z;
  }

  char transa, transb;
  int64_t m, n, k;
  float alpha, beta;
  // The initializers of a, b and c read the members above, so those must stay declared first.
  Matrix<Bits> a{transa == 'N' ? m : k, transa == 'N' ? k : m, std::max(m, k) + 3};
  Matrix<Bits> b{transb == 'N' ? k : n, transb == 'N' ? n : k, std::max(k, n) + 1};
  Matrix<T> c{m, n, m + 2};
};

template <class K>
class NarrowGemm : public testing::Test {};
using Kinds = testing::Types<F16, BF16, F8M3, F8M2, F16All>;
TYPED_TEST_SUITE(NarrowGemm, Kinds);

TYPED_TEST(NarrowGemm, is_the_product_in_single_precision) {
  using K = TypeParam;
  const int64_t before = qel_core_live_blocks();
  // The last case has no terms, so C is only scaled by beta. The scalars below are exact as
  // halves, so to_half in run keeps their values.
  for (const auto& [m, n, k] :
       {std::array<int64_t, 3>{1, 1, 1}, {7, 9, 3}, {80, 75, 200}, {5, 3, 0}})
    for (const char transa : {'N', 'T'})
      for (const char transb : {'N', 'c'})
        for (const auto& [alpha, beta] : {std::pair{1.f, 0.f}, {0.5f, 1.f}, {2.f, -0.5f}}) {
          Product<K> x(transa, transb == 'N' ? 'N' : 'C', m, n, k, alpha, beta);
          const Matrix<float> want = x.expected();
          x.run();
          // Equality to the last bit ties the order of additions to that of the single precision
          // routine. For halves the reference is rounded to the narrow format once, at the end.
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i)
              if constexpr (Product<K>::halves)
                ASSERT_EQ(x.c(i, j), to_half(want(i, j)));
              else
                ASSERT_TRUE(same_bits(x.c(i, j), want(i, j))) << x.c(i, j) << ' ' << want(i, j);
        }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

TYPED_TEST(NarrowGemm, goes_on_without_memory) {
  using K = TypeParam;
  for (const char trans : {'N', 'T'})
    for (const auto& [alpha, beta] : {std::pair{1.f, 0.f}, {0.5f, 1.f}, {2.f, 0.5f}}) {
      Product<K> x(trans, trans, 67, 46, 50, alpha, beta);
      // Computed before allocations are refused, so that the reference runs as usual.
      const Matrix<float> want = x.expected();
      const std::string warnings = warnings_of(RefuseAllocation(1, true), [&] { x.run(); });
      EXPECT_NE(warnings.find(K::name), std::string::npos);
      for (int64_t j = 0; j < x.n; ++j)
        for (int64_t i = 0; i < x.m; ++i) {
          const float got = Product<K>::halves ? widen<Half>(x.c(i, j)) : float(x.c(i, j));
          // Bits need not match here. The 1 allows for results near zero, and halves get the
          // larger factor because they hold only 11 significant bits.
          ASSERT_NEAR(got, want(i, j),
                      (1 + std::abs(want(i, j))) * (Product<K>::halves ? 2e-3 : 1e-5));
        }
    }
}

// ---- vectors: every sum has its order ----

struct HalfOrder {
  using Format = Half;
  using T = uint16_t;
  static constexpr auto gemv = qel_blas_avx2_xhgemv;
  static float get(T x) { return widen<Half>(x); }
  static T put(float x) { return to_half(x); }

  // Adds each full group of eight products as a balanced tree, then the leftovers from last to
  // first, and applies alpha once at the end. For n = 10 that is the tree over terms 0 to 7, then
  // term 9, then term 8. The unnamed bool is ignored, as both transpositions share this order.
  template <class Element>
  static float sum(int64_t n, float alpha, float y, bool, const Element& a, const Element& x) {
    float s = 0;
    int64_t p = 0;
    for (; p + 8 <= n; p += 8) {
      float t[8];
      for (int i = 0; i < 8; ++i) t[i] = a(p + i) * x(p + i);
      s += ((t[0] + t[4]) + (t[2] + t[6])) + ((t[1] + t[5]) + (t[3] + t[7]));
    }
    for (int64_t q = n - 1; q >= p; --q) s = fma(a(q), x(q), s);
    return fma(alpha, s, y);
  }
};
struct BfloatOrder {
  using Format = Bfloat16;
  using T = float;
  static constexpr auto gemv = qel_blas_avx2_xgemv_bf16bf16f32;
  static float get(T x) { return x; }
  static T put(float x) { return x; }

  // Here alpha multiplies each element of A first, and leftover terms go straight into y in rising
  // order, after the folded lanes. For n = 6 without transposition, terms 0 to 3 pass through the
  // lanes and 4 and 5 go into y; transposed, all six go into y.
  template <class Element>
  static float sum(int64_t n, float alpha, float y, bool transposed, const Element& a,
                   const Element& x) {
    const int lanes = transposed ? 8 : 4;
    float t[8] = {};
    int64_t p = 0;
    for (; p + lanes <= n; p += lanes)
      for (int i = 0; i < lanes; ++i) t[i] += x(p + i) * (alpha * a(p + i));
    for (int half = lanes / 2; half; half /= 2)
      for (int i = 0; i < half; ++i) t[i] += t[i + half];
    y += t[0];
    for (; p < n; ++p) y += x(p) * (alpha * a(p));
    return y;
  }
};

template <class Order>
void expect_gemv(char trans, int64_t m, int64_t n, float alpha, float beta, int64_t incx,
                 int64_t incy) {
  using T = typename Order::T;
  const bool transposed = trans != 'n';
  const int64_t results = transposed ? n : m, terms = transposed ? m : n;
  Random random(m + n);
  // Magnitudes stay below 2 in both formats, from 0.75 for halves and from 2^-11 for Bfloat16. The
  // random sign bit lets terms cancel, which makes a changed order of additions easier to notice.
  const auto bits = [&] { return random.integer(0x3a00, 0x3fff) | random.integer(0, 1) << 15; };
  Matrix<uint16_t> a(m, n, m + 3);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) a(i, j) = bits();
  Array<uint16_t> x(terms ? (terms - 1) * std::abs(incx) + 1 : 0);
  Array<T> y((results - 1) * std::abs(incy) + 1);
  // With a negative increment the first element lies at the far end: for count 3 and inc -2,
  // elements 0, 1 and 2 are at 4, 2 and 0.
  const auto place = [](int64_t i, int64_t count, int64_t inc) {
    return inc < 0 ? (i - count + 1) * inc : i * inc;
  };
  for (int64_t i = 0; i < terms; ++i) x[place(i, terms, incx)] = bits();
  for (int64_t i = 0; i < results; ++i)
    y[place(i, results, incy)] = beta == 0 ? Order::put(nan) : Order::put(random.value<float>());
  const Array<T> before = y;
  call(Order::gemv, trans, m, n, Order::put(alpha), a.data(), a.ld, x.data(), incx,
       Order::put(beta), y.data(), incy);

  using Element = std::function<float(int64_t)>;
  for (int64_t i = 0; i < results; ++i) {
    const int64_t at = place(i, results, incy);
    // Beta is applied before the sum and the result is put back into the type of y, so halves
    // round here once more. Beta zero skips the product, since the NaN stored in y would survive
    // it.
    const float scaled = beta == 0   ? 0
                         : beta == 1 ? Order::get(before[at])
                                     : Order::get(Order::put(Order::get(before[at]) * beta));
    const Element of_a = [&](int64_t p) {
      return widen<typename Order::Format>(transposed ? a(p, i) : a(i, p));
    };
    const Element of_x = [&](int64_t p) {
      return widen<typename Order::Format>(x[place(p, terms, incx)]);
    };
    // With no terms or a zero alpha, y is only scaled.
    const T want = Order::put(
        terms && alpha != 0 ? Order::sum(terms, alpha, scaled, transposed, of_a, of_x) : scaled);
    ASSERT_TRUE(same_bits(y[at], want)) << trans << ' ' << m << 'x' << n << " at " << i;
  }
}

template <class Order>
class NarrowGemv : public testing::Test {};
using Orders = testing::Types<HalfOrder, BfloatOrder>;
TYPED_TEST_SUITE(NarrowGemv, Orders);

TYPED_TEST(NarrowGemv, adds_in_the_promised_order) {
  for (const char trans : {'n', 'T'}) {
    // Up to 17 terms covers the empty sum, leftovers alone, and one or two groups of eight with
    // and without leftovers.
    for (int64_t terms = 0; terms <= 17; ++terms)
      for (const int64_t results : {1, 8, 13}) {
        const int64_t m = trans == 'n' ? results : terms, n = trans == 'n' ? terms : results;
        expect_gemv<TypeParam>(trans, m, n, 0.75f, 0, 1, 1);
        expect_gemv<TypeParam>(trans, m, n, 1, 1, -2, 3);
        expect_gemv<TypeParam>(trans, m, n, -2, 0.5f, 3, -1);
        expect_gemv<TypeParam>(trans, m, n, 0, 0.5f, 1, 1);
      }
    // Long sums must keep the same order: transposed, 543 terms are 67 groups of eight and 7 left
    // over, and 32777 are 4097 groups and 1.
    expect_gemv<TypeParam>(trans, 543, 45, 1, 1, 1, 1);
    expect_gemv<TypeParam>(trans, 32777, 45, 1, 1, 2, 1);
  }
}

}  // namespace
}  // namespace qel::test
