/*
 * Compares vectors of several element types and widths with what the same operations give for
 * single elements, mostly bit by bit, and then looks at how lane_sum adds. The first two tests run
 * for each shape in the list. The others hand lane_sum a plan and terms chosen so that the rounded
 * total betrays how they were grouped or fused.
 */
#include "simd/vec.hpp"

#include <vector>

#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

template <class V>
class Vectors : public testing::Test {};
using Shapes = testing::Types<Vec<float>, Vec<double>, Vec<ComplexFloat>, Vec<ComplexDouble>,
                              Vec<float, 4>, Vec<double, 2>, Vec<ComplexFloat, 2>>;
TYPED_TEST_SUITE(Vectors, Shapes);

TYPED_TEST(Vectors, partial_moves_touch_only_their_elements) {
  using V = TypeParam;
  using T = typename V::Element;
  Random random;
  for (int count = 1; count <= V::lanes; ++count) {
    Array<T> from(count), to(count);  // both end at an unmapped page
    random.fill(from);
    // With 2 of 4 elements a, b the first gives a, b, 0, 0 and the second a, b, a, a. Reading past
    // count would fault at the unmapped page.
    const V zeros = load_partial<V>(from.data(), count),
            copies = load_repeated<V>(from.data(), count);
    for (int i = 0; i < V::lanes; ++i) {
      EXPECT_TRUE(same_bits(zeros[i], i < count ? from[i] : T{}));
      EXPECT_TRUE(same_bits(copies[i], from[i < count ? i : 0]));
    }
    store_partial(to.data(), zeros, count);
    EXPECT_EQ(from, to);
  }
}

TYPED_TEST(Vectors, transposes_and_multiplies_like_single_elements) {
  using V = TypeParam;
  using T = typename V::Element;
  constexpr int n = V::lanes;
  Random random;
  Array<T> a(n * n);
  random.fill(a);
  V rows[n], loaded[n];
  for (int i = 0; i < n; ++i) rows[i] = load<V>(&a[i * n]);
  transpose(rows);
  load_transposed(&a[0], n, loaded);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j) {
      EXPECT_TRUE(same_bits(rows[i][j], a[j * n + i])) << i << ',' << j;
      EXPECT_TRUE(same_bits(loaded[i][j], a[j * n + i])) << i << ',' << j;
    }
  const V x = load<V>(&a[0]), y = load<V>(&a[n]), product = mul(x, y), conjugate = conj(x);
  for (int i = 0; i < n; ++i) {
    EXPECT_TRUE(same_bits(product[i], mul(x[i], y[i])));
    EXPECT_TRUE(same_bits(conjugate[i], conj(x[i])));
    // -T{} is a negative zero, which == cannot tell from 0, hence the comparison of bits.
    EXPECT_TRUE(same_bits(splat<V>(-T{})[i], -T{}));
  }
}

// 2^53 swallows a 1 that is added to it alone, so what is left after -2^53 tells which terms shared
// a lane.
template <SumPlan order>
double grouped(const std::vector<double>& terms) {
  const double* x = terms.data();
  // Multiplying by 1 is exact, so fusing makes no difference and only the grouping shows.
  return lane_sum<order>(terms.size(), 0.0, [&]<class V>(int64_t i) {
    return Factors<V>{load<V>(x + i), splat<V>(1.0)};
  });
}
TEST(LaneSum, adds_in_the_order_of_its_plan) {
  constexpr double big = 0x1p53;
  constexpr SumPlan two_by_two = plan({.accumulators = 2, .lanes = 2, .fused = fused}),
                    one_by_four = plan({.lanes = 4, .fused = fused});
  EXPECT_EQ(grouped<SumPlan{}>({big, 1, -big, 1}), 1);
  EXPECT_EQ(grouped<two_by_two>({big, 1, -big, 1}), 2);               // (t0+t2) + (t1+t3)
  EXPECT_EQ(grouped<two_by_two>({big, 1, 1, -big}), 1);               // not 0, as in a row
  EXPECT_EQ(grouped<one_by_four>({big, 1, -big, 1, 1, 1, 1, 1}), 5);  // lanes 2^53+1, 2, -2^53+1, 2
  // The full lanes give 4. Then 4 + 2^53 is exact, adding 1 rounds back to it, and -2^53 leaves 4.
  EXPECT_EQ(grouped<one_by_four>({1, 1, 1, 1, big, 1, -big}), 4);     // 4, then one by one
}

TEST(LaneSum, fuses_where_the_plan_says_so) {
  // The exact square of 1 + 2^-30 is 1 + 2^-29 + 2^-60, and rounding to double drops the last
  // term. Added to -square, a product rounded first leaves 0 and a fused one 2^-60, as the last
  // two checks expect.
  const double a[5] = {0x1p-30 + 1, 0x1p-30 + 1, 0, 0, 0x1p-30 + 1}, square = 1 + 0x1p-29;
  const auto terms = [&]<class V>(int64_t i) { return Factors<V>{load<V>(a + i), load<V>(a + i)}; };
  EXPECT_EQ((lane_sum<plan({.lanes = 2, .step = 4, .fused = 0b10})>(4, -square, terms)),
            square + 0);
  EXPECT_EQ((lane_sum<plan({.lanes = 2, .step = 4, .fused = 0b01})>(4, -square, terms)),
            0x1p-60 + square);
  EXPECT_EQ((lane_sum<SumPlan{{}, Rest::fused}>(1, -square, terms)), 0x1p-60);
  EXPECT_EQ((lane_sum<SumPlan{}>(1, -square, terms)), 0);
}

}  // namespace
}  // namespace qel::test
