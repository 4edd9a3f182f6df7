/*
 * Factors batches of small matrices in place, multiplies the factors back in wider arithmetic and
 * compares the product with a copy taken before the call. The typed tests get their batches from
 * in_all_formats, fill them, run lu, invert, cholesky or qr, and leave the comparison to
 * expect_sums, expect_qr or a loop of their own. invert works on what lu leaves behind, so lu has
 * to run first. Further tests pin exact results for chosen columns and pivots, agreement to the
 * bit between formats, the answers to workspace queries and the codes for an unknown format.
 */
#include "tests/lapack/compact.hpp"

#include <array>
#include <vector>

namespace qel::test {
namespace {

// The last group is not full, but its spare lanes are computed as well.
template <class T, class Test>
void in_all_formats(std::initializer_list<std::array<int, 2>> shapes, const Test& test) {
  for_batches<T>(shapes, 1, test);
}
// Predicate for intact where a routine may write the whole matrix. The Cholesky test passes one
// that admits a single triangle instead.
constexpr auto everywhere = [](auto...) { return true; };

template <class T>
void fill_dominant(Batch<T>& a, Random& random) {
  // The diagonal gets rows + 1 on top of its random value, 6 for order 5, to keep pivots away from
  // zero: lu hands back no permutation, and the product of its factors is compared without one.
  a.fill([&](int64_t, int64_t i, int64_t j) {
    return random.value<T>() + T{Real<T>(i == j ? a.rows + 1 : 0)};
  });
}

// Compares element (i, j) of every matrix with sum(matrix, i, j).
template <class T, class Sum>
void expect_sums(const Batch<T>& a, long double tolerance, const Sum& sum) {
  // Counting to groups * w rather than count takes in the spare lanes, so sum must have an answer
  // for them too. Two groups of 4 lanes give 8 comparisons per element even if count is 5.
  for (int64_t p = 0; p < a.groups * a.w; ++p)
    for (int64_t i = 0; i < a.rows; ++i)
      for (int64_t j = 0; j < a.cols; ++j)
        ASSERT_LE(distance(a.get(p, i, j), sum(p, i, j), a.rows + a.cols), tolerance)
            << p << ' ' << i << ' ' << j;
}

TYPED_TEST(Compact, LowerTimesUpper) {
  using T = TypeParam;
  Random random;
  in_all_formats<T>({{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {9, 9}, {17, 17}, {7, 3}, {3, 8}},
                    [&](Batch<T>& a) {
                      fill_dominant(a, random);
                      const Batch<T> before = a;
                      ASSERT_EQ(lu(a), 0);
                      ASSERT_TRUE(intact(a, before, everywhere));
                      expect_sums(before, 4, [&](int64_t p, int64_t i, int64_t j) {
                        // L and U share one matrix, and the ones on the diagonal of L are not
                        // stored. On and above the diagonal U(i, j) therefore enters without a
                        // factor: (1, 2) is U12 + L10 * U02. Below it the last term holds the
                        // pivot: (2, 1) is L20 * U01 + L21 * U11.
                        Wide<T> sum = i <= j ? wide(a.get(p, i, j)) : Wide<T>{};
                        for (int64_t k = 0; k < std::min(i, j + 1); ++k)
                          sum += wide(a.get(p, i, k)) * wide(a.get(p, k, j));
                        return sum;
                      });
                    });
}

TYPED_TEST(Compact, InverseTimesMatrix) {
  using T = TypeParam;
  Random random;
  in_all_formats<T>({{1, 1}, {2, 2}, {3, 3}, {6, 6}, {7, 7}, {17, 17}, {35, 35}}, [&](Batch<T>& a) {
    fill_dominant(a, random);
    const Batch<T> before = a;
    ASSERT_EQ(lu(a), 0);
    // Beyond order 32 the workspace is used, up to the length that the first element answers.
    const int64_t length = a.rows * a.w * Batch<T>::parts;
    // Up to order 32 a single element is enough, yet work[0] still has to report the full length
    // afterwards.
    Array<Real<T>> work(a.rows > 32 ? length : 1);
    if (a.rows > 32) {
      // The refused call must leave the factors as they are, because the next call inverts the
      // same batch.
      ASSERT_EQ(invert(a, work.data(), length - 1), -6);
    }
    ASSERT_EQ(invert(a, work.data(), work.size()), 0);
    ASSERT_EQ(work[0], length);
    ASSERT_TRUE(intact(a, before, everywhere));
    Batch<T> unit = a;
    unit.fill([](int64_t, int64_t i, int64_t j) { return T{Real<T>(i == j)}; });
    expect_sums(unit, 4, [&](int64_t p, int64_t i, int64_t j) {
      Wide<T> sum = 0;
      for (int64_t k = 0; k < a.rows; ++k) sum += wide(before.get(p, i, k)) * wide(a.get(p, k, j));
      return sum;
    });
  });
}

// The other triangle is not touched, and of a complex diagonal only the real part counts.
TYPED_TEST(Compact, CholeskyTimesItself) {
  using T = TypeParam;
  Random random;
  for (const int32_t uplo : {121, 122})
    in_all_formats<T>({{1, 1}, {2, 2}, {4, 4}, {5, 5}, {6, 6}, {9, 9}, {18, 18}}, [&](Batch<T>& a) {
      // 121 selects the upper triangle and 122 the lower one, the diagonal belonging to both.
      const auto stored = [&](int64_t, int64_t i, int64_t j) {
        return uplo == 121 ? i <= j : i >= j;
      };
      a.fill([&](int64_t p, int64_t i, int64_t j) {
        // Poison marks what must not be read: if it entered the computation, the product below
        // would no longer match.
        T x = stored(p, i, j) ? random.value<T>() : poison<T>();
        if (i != j) return x;
        // Added to the diagonal to make the matrix positive definite, 11 for order 5. Without that
        // the square root of a pivot could fail.
        const Real<T> size = 2 * a.rows + 1;
        if constexpr (Complex<T>)
          return T{x.re + size, poison<Real<T>>()};
        else
          return x + size;
      });
      const Batch<T> before = a;
      ASSERT_EQ(cholesky(uplo, a), 0);
      ASSERT_TRUE(intact(a, before, stored));
      for (int64_t p = 0; p < a.groups * a.w; ++p)
        for (int64_t i = 0; i < a.rows; ++i)
          for (int64_t j = i; j < a.rows; ++j) {
            // Reads either result as an upper factor U, the lower one by its conjugate transpose,
            // so that one formula, U^H * U, serves both values of uplo. Only i <= j is compared,
            // as the product is Hermitian.
            const auto at = [&](const Batch<T>& x, int64_t r, int64_t c) {
              return uplo == 121 ? wide(x.get(p, r, c)) : wide(conj(x.get(p, c, r)));
            };
            Wide<T> sum = 0;
            for (int64_t k = 0; k <= i; ++k) sum += conjugate<T>(at(a, k, i)) * at(a, k, j);
            // The imaginary part of the given diagonal is poison for complex types, so only real
            // parts can be compared there.
            const long double gap = i == j ? std::abs(std::real(sum - at(before, i, j)))
                                           : std::abs(sum - at(before, i, j));
            ASSERT_LE(gap, 8 * epsilon<T> * a.rows) << p << ' ' << i << ' ' << j;
          }
    });
}

// Q from its reflectors, applied to R.
template <class T>
void expect_qr(const Batch<T>& a, const Batch<T>& tau, const Batch<T>& before, long double size) {
  for (int64_t p = 0; p < a.groups * a.w; ++p)
    for (int64_t c = 0; c < a.cols; ++c) {
      std::vector<Wide<T>> x(a.rows);
      for (int64_t i = 0; i <= std::min(c, a.rows - 1); ++i) x[i] = wide(a.get(p, i, c));
      // Q is H(0) * ... * H(k-1), so the last reflector meets R first. Each one is I - tau * v *
      // v^H with v zero above j and an unstored one at j, which is why the loops start at j.
      for (int64_t j = tau.rows - 1; j >= 0; --j) {
        const auto v = [&](int64_t i) { return i == j ? Wide<T>(1) : wide(a.get(p, i, j)); };
        Wide<T> sum = 0;
        for (int64_t i = j; i < a.rows; ++i) sum += conjugate<T>(v(i)) * x[i];
        sum *= wide(tau.get(p, j, 0));
        for (int64_t i = j; i < a.rows; ++i) x[i] -= v(i) * sum;
      }
      for (int64_t i = 0; i < a.rows; ++i)
        ASSERT_LE(std::abs(x[i] - wide(before.get(p, i, c))), 8 * epsilon<T> * size)
            << p << ' ' << i << ' ' << c;
    }
}

TYPED_TEST(Compact, ReflectorsTimesUpper) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  // As they are, and with matrices whose squares are beyond the range of numbers in some lanes.
  for (const int exponent : {0, std::numeric_limits<R>::max_exponent - 8})
    in_all_formats<T>({{1, 1}, {2, 2}, {5, 5}, {9, 9}, {18, 18}, {7, 3}, {3, 8}}, [&](Batch<T>& a) {
      const R large = std::ldexp(R{1}, exponent);
      const auto scale = [&](int64_t p) {
        // Neighbouring matrices get different scales, so a routine that chose one scale for a
        // whole group would lose some of them. For double, large is 2^1016, whose square
        // overflows, while the square of 1 / large vanishes.
        return p % 3 == 0 ? R{1} : p % 3 == 1 ? large : 1 / large;
      };
      const auto rescaled = [&](const Batch<T>& x, bool back) {
        return Batch<T>(x).fill([&](int64_t p, int64_t i, int64_t j) {
          const R s = back ? 1 / scale(p) : scale(p);
          const T e = x.get(p, i, j);
          if constexpr (Complex<T>)
            return T{e.re * s, e.im * s};
          else
            return e * s;
        });
      };
      const Batch<T> before = a.fill(random);
      a = rescaled(a, false);
      const int64_t count = std::min(a.rows, a.cols);
      Batch<T> tau(column_major, a.format, count, 1, a.count, 0);
      R work = 0;
      ASSERT_EQ(qr(a, tau, &work, 1), 0);
      ASSERT_EQ(work, a.cols * a.w * Batch<T>::parts);
      ASSERT_TRUE(intact(a, before, everywhere));
      // The reflectors are the same at every scale, R is not.
      const Batch<T> plain = rescaled(a, true);
      expect_qr(a.fill([&](int64_t p, int64_t i, int64_t j) {
        return i > j ? a.get(p, i, j) : plain.get(p, i, j);
      }),
                tau, before, a.rows + a.cols);
    });
}

// Real factors are the same to the bit in every format and layout.
TEST(CompactLu, RoundsAlikeEverywhere) {
  Random random;
  Matrix<double> source(7, 7, 7, random), first(7, 7, 7);
  bool any = false;
  in_all_formats<double>({{7, 7}}, [&](Batch<double>& a) {
    a.fill([&](int64_t, int64_t i, int64_t j) { return source(i, j) + 3 * (i == j); });
    double work;
    lu(a), invert(a, &work, 1);
    for (int64_t i = 0; i < 7; ++i)
      for (int64_t j = 0; j < 7; ++j) {
        // The first batch records its matrix 0, and later ones are compared with that record.
        // Looking at the last matrix of each batch also shows that the position in a group has no
        // effect. any may change only after the loops, or the record would stay incomplete.
        if (!any) first(i, j) = a.get(0, i, j);
        ASSERT_EQ(a.get(a.count - 1, i, j), first(i, j));
      }
    any = true;
  });
}

TEST(CompactQr, ReflectsBelowALargeDiagonal) {
  for (const int32_t format : {181, 183}) {
    Batch<double> a(column_major, format, 2, 1, 2), tau(column_major, format, 1, 1, 2, 0);
    // The norm is 1e200, as the 1 is lost in it, but squaring 1e200 directly would overflow. The
    // diagonal becomes -1e200, v is 1 / (1e200 + 1e200) = 5e-201 and tau is (-1e200 - 1e200) /
    // -1e200 = 2.
    a.fill([](int64_t, int64_t i, int64_t) { return i ? 1 : 1e200; });
    double work;
    qr(a, tau, &work, 1);
    EXPECT_EQ(a.get(0, 0, 0), -1e200);
    EXPECT_EQ(a.get(0, 1, 0), 5e-201);
    EXPECT_EQ(tau.get(0, 0, 0), 2);
  }
}

TEST(CompactQr, SignOfNegativeZeroDependsOnTheFormat) {
  for (const int32_t format : {181, 182, 183}) {
    Batch<double> a(column_major, format, 3, 1, 2), tau(column_major, format, 1, 1, 2, 0);
    a.fill([](int64_t, int64_t i, int64_t) { return std::array{-0.0, 3.0, 4.0}[i]; });
    double work;
    qr(a, tau, &work, 1);
    // The norm of (-0, 3, 4) is 5, and the result takes the sign opposite to the diagonal. Format
    // 182 counts -0 as negative, the other two as positive. tau is 1 either way.
    EXPECT_EQ(a.get(0, 0, 0), format == 182 ? 5 : -5);
    EXPECT_EQ(tau.get(0, 0, 0), 1);
  }
}

// A pivot of zero spoils its lane alone. Extreme ones are pivots like others.
TYPED_TEST(Compact, KeepLanesApart) {
  using T = TypeParam;
  using R = Real<T>;
  const R large = std::ldexp(R{1}, std::numeric_limits<R>::max_exponent - 4), small = 1 / large;
  in_all_formats<T>({{2, 2}}, [&](Batch<T>& a) {
    const auto pivot = [&](int64_t p) { return p == 0 ? R{0} : p == 1 ? large : small; };
    a.fill([&](int64_t p, int64_t i, int64_t j) {
      // The matrix is [p 1; 2p 4]. Whatever the pivot p, the multiplier is 2p / p = 2 and the last
      // element 4 - 2 * 1 = 2, both exact. For p = 0 the multiplier is 0 / 0, yet lu still returns
      // 0.
      return i && j ? T{4} : T{j ? R{1} : i ? pivot(p) * 2 : pivot(p)};
    });
    ASSERT_EQ(lu(a), 0);
    EXPECT_FALSE(std::isfinite(std::abs(wide(a.get(0, 1, 0)))));
    for (int64_t p = 1; p < a.count; ++p) {
      ASSERT_TRUE(a.get(p, 1, 0) == T{2}) << p;
      ASSERT_TRUE(a.get(p, 1, 1) == T{2}) << p;
    }
  });
}

TEST(CompactFactors, AnswerQueriesAndUnknownFormats) {
  Batch<float> a(column_major, 182, 5, 5, 3), tau(column_major, 182, 5, 1, 3);
  const Batch<float> before = a;
  // The -1 is a sentinel: neither queries nor refused calls may write past the first element.
  float work[2] = {0, -1};
  EXPECT_EQ(invert(a, work, -1), 0);
  EXPECT_EQ(work[0], 40);
  work[0] = 0;
  EXPECT_EQ(qr(a, tau, work, -1), 0);
  EXPECT_EQ(work[0], 40);
  a.format = 184;
  EXPECT_EQ(lu(a), -7);
  EXPECT_EQ(invert(a, work, 1), -8);
  EXPECT_EQ(cholesky(121, a), -7);
  EXPECT_EQ(qr(a, tau, work, 1), -10);
  EXPECT_EQ(work[1], -1);
  EXPECT_TRUE(a.a == before.a);
  // A length that float does not have is answered by the next larger one.
  a.format = 182, a.rows = (1 << 24) + 1;
  // The length is 8 * (2^24 + 1) = 2^27 + 8, halfway between two floats that are 16 apart.
  // Rounding to nearest would give 2^27, too little for a caller who allocates by it. Only a query
  // is possible here, since the batch holds just 5 rows.
  EXPECT_EQ(invert(a, work, -1), 0);
  EXPECT_EQ(work[0], (1 << 27) + 16);
}

}  // namespace
}  // namespace qel::test
