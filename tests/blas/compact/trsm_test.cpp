/*
 * Tests the compact triangular solve by putting its solution back into the equation, which needs
 * no second solver and allows for the sizes of the terms. Unreferenced parts of the factor are
 * poisoned, so reading them spoils the solution. Further tests fix what the residual cannot see:
 * the exact rounding in two formats, the independence of lanes with zero or extreme pivots, and
 * plain scaling when an option is unknown.
 */
#include <array>
#include <vector>

#include "tests/blas/compact/batch.hpp"

namespace qel::test {
namespace {

// A triangle whose other half, and diagonal if it counts as ones, must not be read.
template <class T>
void fill_triangle(Batch<T>& a, int32_t uplo, int32_t diag, Random& random) {
  a.fill([&](int64_t, int64_t i, int64_t j) {
    const T x = random.value<T>();
    if (i == j) return diag == 131 ? x + T{3} : poison<T>();
    // Code 121 keeps the elements above the diagonal, 122 those below; (0, 1) is kept for 121
    // because both sides of the comparison are true.
    return (i < j) == (uplo == 121) ? x : poison<T>();
  });
}

TYPED_TEST(Compact, SolvesFullGroups) {
  using T = TypeParam;
  Random random;
  bool scaled = false;
  for (const int32_t format : {0, 181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const int32_t side : {141, 142})
        for (const int32_t uplo : {121, 122})
          for (const int32_t op : {111, 112, 113})
            for (const int32_t diag : {131, 132})
              for (const auto [m, n] : {std::array{1, 1}, {2, 3}, {5, 4}, {9, 2}, {3, 17}}) {
                // The factor stands to the left of the m x n solution for side 141 and to its
                // right for 142, which sets its order. As w / 2 more matrices follow the two full
                // groups, the solve must leave those alone.
                const int64_t order = side == 141 ? m : n, w = lanes<T>(format), full = 2 * w;
                Batch<T> a(layout, format, order, order, full + w / 2),
                    b(layout, format, m, n, full + w / 2);
                fill_triangle(a, uplo, diag, random);
                b.fill(random);
                const Batch<T> before = b;
                // Random factors and ones take turns. The five shapes are an odd number, so a
                // shape that gets a random alpha with one diag gets 1 with the other.
                const T alpha = (scaled = !scaled) ? random.value<T>() : T{1};
                trsm(side, uplo, op, diag, alpha, a, b);
                SCOPED_TRACE(testing::Message()
                             << format << ' ' << layout << ' ' << side << ' ' << uplo << ' ' << op
                             << ' ' << diag << ' ' << m << ' ' << n);
                ASSERT_TRUE(intact(b, before, [&](int64_t p, auto...) { return p < full; }));
                const auto factor = [&](int64_t p, int64_t i, int64_t j) -> Wide<T> {
                  // The indices are swapped before the tests below, so these look at the stored
                  // position: with op 112 and uplo 121, element (2, 0) of the factor is read at
                  // (0, 2). Implied ones and zeros are returned without touching the poison there.
                  if (op != 111) std::swap(i, j);
                  if (i == j && diag == 132) return 1;
                  if (i != j && (i < j) != (uplo == 121)) return 0;
                  return wide(op == 113 ? conj(a.get(p, i, j)) : a.get(p, i, j));
                };
                for (int64_t p = 0; p < full; ++p)
                  for (int64_t i = 0; i < m; ++i)
                    for (int64_t j = 0; j < n; ++j) {
                      Wide<T> sum = 0;
                      // Starts at 1 so that the bound stays above zero even where the terms
                      // vanish, and grows with them, since large terms that cancel leave larger
                      // rounding errors.
                      long double size = 1;
                      for (int64_t q = 0; q < order; ++q) {
                        const Wide<T> term = side == 141 ? factor(p, i, q) * wide(b.get(p, q, j))
                                                         : wide(b.get(p, i, q)) * factor(p, q, j);
                        sum += term, size += std::abs(term);
                      }
                      // trsm has overwritten b with the solution, so the right-hand side comes
                      // from the copy.
                      const Wide<T> want = wide(alpha) * wide(before.get(p, i, j));
                      const long double gap = std::abs(sum - want);
                      ASSERT_LE(gap, 8 * epsilon<T> * size) << p << ' ' << i << ' ' << j;
                    }
              }
}

// One matrix in all lanes; the element (0, j) of its solution.
struct Rounding {
  int32_t side, uplo, op, diag;
  std::vector<double> a, b;  // by columns; b is a row on the right side, a column on the left
  int j;
  double narrow, whole;  // in formats 181 and 182
};

TEST(CompactTrsm, RoundsAsEachSideAndFormatDoes) {
  // Half the distance from 1 to the next double: 1 + tiny rounds to 1 and 1 - tiny is the double
  // just below 1, but 1 - tiny / 2 is a tie that rounds back to 1.
  constexpr double tiny = 0x1p-53;
  // 49 / 49 is 1, while 49 times the rounded 1 / 49 is 1 - tiny, so the first three tell division
  // from multiplication. In the fourth, 1 - 1 - tiny / 2 leaves -tiny / 2; the fifth subtracts
  // tiny / 2 first, loses it and gets 0. In the last, format 181 finds (1 - 1) - tiny = -tiny, but
  // 182 adds 1 + tiny = 1 first and gets 1 - 1 = 0.
  const Rounding cases[] = {
      // a quotient or a product with the rounded reciprocal
      {141, 121, 111, 131, {49}, {49, 49, 49}, 1, 1 - tiny, 1},
      {141, 121, 111, 131, {49}, {49, 49, 49}, 2, 1, 1},
      {142, 121, 111, 131, {49}, {49}, 0, 1 - tiny, 1 - tiny},
      // the nearest source first, and the farthest
      {142, 122, 111, 132, {0, 1, tiny / 2, 0, 0, 0, 0, 0, 0}, {1, 1, 1}, 0, -tiny / 2, -tiny / 2},
      {142, 121, 112, 132, {0, 0, 0, 1, 0, 0, tiny / 2, 0, 0}, {1, 1, 1}, 0, 0, 0},
      // sources summed apart
      {142, 121, 111, 132, {0, 0, 0, 0, 0, 0, 1, tiny, 0}, {1, 1, 1}, 2, -tiny, 0}};
  for (const Rounding& c : cases)
    for (const int32_t format : {181, 182}) {
      // A factor is given as one number or as nine, hence order 1 or 3.
      const int64_t order = c.a.size() == 1 ? 1 : 3, n = c.b.size(), w = lanes<double>(format);
      Batch<double> a(column_major, format, order, order, w), b(column_major, format, 1, n, w);
      a.fill([&](int64_t, int64_t i, int64_t j) { return c.a[i + j * order]; });
      b.fill([&](int64_t, int64_t, int64_t j) { return c.b[j]; });
      trsm(c.side, c.uplo, c.op, c.diag, 1, a, b);
      EXPECT_EQ(b.get(0, 0, c.j), format == 181 ? c.narrow : c.whole)
          << &c - cases << ' ' << format;
    }
}

// A bad pivot spoils its own lane; extreme ones are divisors like others.
TYPED_TEST(Compact, KeepsLanesApart) {
  using T = TypeParam;
  using R = Real<T>;
  // For double, large is 2^1020 and small 2^-1020, both normal numbers, and 3 * large is still
  // finite. The squares of a complex pivot's parts would leave the range, though, so a plain
  // division by its squared modulus would fail here.
  constexpr int exponent = std::numeric_limits<R>::max_exponent - 4;
  for (const int32_t side : {141, 142})
    for (const int32_t format : {181, 182, 183}) {
      Batch<T> a(column_major, format, 1, 1, lanes<T>(format)), b = a;
      const R large = std::ldexp(R{1}, exponent), small = 1 / large;
      const auto pivot = [&](int64_t p, auto...) {
        // Two lanes hold just the zero and the large pivot; small needs a wider group.
        T x{p == 0 ? R{0} : p == 1 ? large : small};
        if constexpr (Complex<T>) x.im = x.re;
        return x;
      };
      a.fill(pivot);
      b.fill([&](int64_t p, auto...) { return mul(T{3}, pivot(p)); });
      trsm(side, 121, 111, 131, T{1}, a, b);
      // Lane 0 solves 0 * x = 0, which may end as an infinity or a NaN but not as a finite number.
      EXPECT_FALSE(std::isfinite(std::abs(wide(b.get(0, 0, 0)))));
      for (int64_t p = 1; p < b.count; ++p) EXPECT_TRUE(b.get(p, 0, 0) == T{3}) << p;
    }
}

// Unknown codes ask for no solve, and the factor holds all the same. A is not read.
TYPED_TEST(Compact, OnlyScalesForUnknownOptions) {
  using T = TypeParam;
  Random random;
  for (const int32_t format : {0, 181, 182, 183})
    for (const auto [op, diag] : {std::array{110, 131}, {111, 133}, {0, 0}})
      for (const T alpha : {T{1}, T{2}, T{-0.0}}) {
        const int64_t w = lanes<T>(format);
        Batch<T> a(column_major, format, 2, 2, w), b(column_major, format, 2, 3, w);
        a.fill([](auto...) { return poison<T>(); });
        b.fill(random);
        Batch<T> want = b;
        // Worked out before the call, while b still has its old elements. A zero alpha, -0.0
        // included, asks for plain zeros, where a product could give -0.0.
        want.fill([&](auto... at) { return is_zero(alpha) ? T{} : mul(alpha, b.get(at...)); });
        trsm(141, 121, op, diag, alpha, a, b);
        EXPECT_TRUE(b.a == want.a) << format << ' ' << op << ' ' << diag;
      }
}

}  // namespace
}  // namespace qel::test
