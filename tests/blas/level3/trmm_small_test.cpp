/*
 * Calls the small triangular product directly with the record of its call, for orders up to 10.
 * The first tests compare it with the definition and check how it clears B; the last one finds out
 * which terms are rounded before they are added. For that, meets_rounded builds a product with
 * just two terms in one row and reads the answer from what remains of them.
 */
#include "blas/level3/triangles/trmm_small.hpp"

#include "tests/blas/level3/triangular.hpp"

namespace qel::test {
namespace {

template <class T>
class SmallProduct : public testing::Test {};
TYPED_TEST_SUITE(SmallProduct, RealPrecisions);

TYPED_TEST(SmallProduct, equals_the_definition) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    // Every order from 1 to 10 is run, with an alpha of exactly one and with a random one.
    for (int64_t order = 1; order <= 10; ++order)
      for (const int64_t lines : {1, 3, 4, 6, 13})
        for (const T alpha : {T{1}, random.value<T>()})
          check_multiply<T>(o, order, lines, alpha, by_record<trmm_small<T>>, random);
  });
}

TYPED_TEST(SmallProduct, a_zero_alpha_clears_without_reading) {
  using T = TypeParam;
  const Matrix<T> a(9, 9, 9);
  Matrix<T> b(9, 5, 9);
  // Alpha is a negative zero here. It must count as zero, and B must still end as positive zeros,
  // bit for bit.
  trmm_small<T>(
      {Side::left, Op::none, Diag::unit, 9, 5, -T{}, {a.data(), 9, 9, Uplo::upper}, b.data(), 9});
  for (const T& x : b.all) EXPECT_TRUE(same_bits(x, T{}));
}

// Row `row` of a product gets two terms: -1 and (1 + e) * (1 - e), which is 1 when it is
// rounded before they meet and leaves -e * e when it is not.
template <class T>
bool meets_rounded(int order, Uplo uplo, Diag diag, int row, int term, int other, int column) {
  // The square of e has to vanish beside 1: in single precision 1 - 2^-26 rounds to 1, in double 1
  // - 2^-56 does. The factors 1 + e and 1 - e themselves are exact.
  const T e = std::same_as<T, float> ? 0x1p-13 : 0x1p-28;
  Matrix<T> a(order, order, order), b(order, 5, order);
  for (T& x : a.all) x = 0;
  for (T& x : b.all) x = 0;
  // With a unit diagonal, other may be the row itself: the stored 1 then agrees with the implied
  // one.
  a(row, other) = 1, b(other, column) = -1;
  a(row, term) = 1 + e, b(term, column) = 1 - e;
  const FullTriangle<const T> triangle{a.data(), order, order, uplo};
  trmm_small<T>({Side::left, Op::none, diag, order, 5, T{1}, triangle, b.data(), order});
  // A result other than these two would mean that the row received something besides its two
  // terms, or lost one.
  EXPECT_TRUE(b(row, column) == 0 || b(row, column) == -e * e);
  return b(row, column) == 0;
}

TEST(SmallProductOrder, rounds_some_terms_apart) {
  constexpr Uplo upper = Uplo::upper, lower = Uplo::lower;
  constexpr Diag unit = Diag::unit, full = Diag::non_unit;
  struct {
    int order;
    Uplo uplo;
    Diag diag;
    int row, term, other, column;
    // What is expected depends on the precision and the place. The first three cases differ only
    // in the column, and column 1 alone does not round apart. In order 8, upper, row 3 adds terms
    // 7 and 3, rounded apart in single but not in double.
    bool in_single, in_double;
  } constexpr cases[] = {
      {3, lower, unit, 1, 0, 1, 0, true, true},    {3, lower, unit, 1, 0, 1, 1, false, false},
      {3, lower, unit, 1, 0, 1, 4, true, true},    {5, lower, unit, 2, 1, 2, 0, true, true},
      {7, upper, full, 0, 3, 0, 0, true, true},    {7, upper, full, 0, 4, 0, 0, false, false},
      {8, upper, full, 3, 7, 3, 0, true, false},   {8, lower, full, 4, 4, 0, 0, true, false},
      {10, upper, unit, 7, 9, 7, 0, false, true},  {10, lower, full, 5, 2, 0, 0, false, true},
      {10, upper, full, 5, 5, 6, 0, false, false}, {10, upper, full, 6, 6, 7, 0, true, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message()
                 << "order " << c.order << " row " << c.row << " term " << c.term);
    EXPECT_EQ(meets_rounded<float>(c.order, c.uplo, c.diag, c.row, c.term, c.other, c.column),
              c.in_single);
    EXPECT_EQ(meets_rounded<double>(c.order, c.uplo, c.diag, c.row, c.term, c.other, c.column),
              c.in_double);
  }
}

}  // namespace
}  // namespace qel::test
