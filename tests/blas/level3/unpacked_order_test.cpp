// The order of the additions is part of the results. Sums run over 32 terms: all are 1 but for the
// first, a number so large that it swallows what is added to it, and the 17th, its negative. What
// is left tells how the terms were grouped.

#include "blas/level3/trmm_direct.cpp"
#include "blas/level3/unpacked_gemm.cpp"
#include "blas/level3/unpacked_symmetric.cpp"
#include "blas/level3/unpacked_triangular.cpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

constexpr int64_t k = 32;

template <class T>
class UnpackedOrder : public testing::Test {
 protected:
  UnpackedOrder() {
    for (T& x : terms.all) x = T{1};
    for (T& x : ones.all) x = T{1};
    for (int64_t j = 0; j < terms.cols; ++j) terms(0, j) = T{0x1p60f}, terms(16, j) = T{-0x1p60f};
    for (int64_t l = 0; l < k; ++l)
      for (int64_t j = 0; j < 5; ++j) terms_across(j, l) = terms(l, j);
  }
  static double value(T x) {
    if constexpr (Complex<T>)
      return x.re;
    else
      return x;
  }
  // What the four precisions give, in the order s, d, c, z.
  static double pick(std::array<double, 4> expected) {
    return expected[2 * Complex<T> + std::same_as<Real<T>, double>];
  }

  Matrix<T> terms{k, 5, k}, ones{k, 5, k}, terms_across{5, k, 5};
};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(UnpackedOrder, Precisions);

TYPED_TEST(UnpackedOrder, of_products) {
  using T = TypeParam;
  struct {
    Op opb;
    int64_t row, column;
    std::array<double, 4> expected;
  } constexpr cases[] = {
      {Op::none, 0, 0, {30, 29, 27, 23}},      {Op::none, 0, 1, {29, 27, 27, 23}},
      {Op::none, 0, 2, {29, 27, 27, 23}},      {Op::none, 4, 2, {30, 30, 27, 27}},
      {Op::transpose, 0, 0, {12, 12, 27, 23}}, {Op::transpose, 4, 2, {12, 24, 27, 23}},
  };
  for (const auto& [opb, row, column, expected] : cases) {
    Matrix<T> c(5, 3, 5);
    const Matrix<T>& b = opb == Op::none ? this->terms : this->terms_across;
    gemm_unpacked(Op::transpose, opb, 5, 3, k, T{1}, this->ones.data(), k, b.data(), b.ld, T{},
                  c.data(), 5);
    EXPECT_EQ(this->value(c(row, column)), this->pick(expected))
        << int(opb) << ' ' << row << ' ' << column;
  }
}

TYPED_TEST(UnpackedOrder, of_products_on_a_triangle) {
  using T = TypeParam;
  struct {
    Op opb;
    int64_t row;
    T beta;
    std::array<double, 4> expected;
  } const cases[] = {
      {Op::none, 0, T{1}, {30, 29, 27, 23}},      {Op::none, 1, T{1}, {29, 27, 27, 23}},
      {Op::none, 2, T{1}, {30, 30, 27, 27}},      {Op::none, 1, T{0}, {30, 30, 27, 23}},
      {Op::transpose, 0, T{1}, {30, 29, 27, 23}}, {Op::transpose, 1, T{1}, {29, 27, 27, 23}},
      {Op::transpose, 2, T{1}, {30, 29, 27, 23}}, {Op::transpose, 1, T{0}, {15, 15, 27, 23}},
  };
  for (const auto& [opb, row, beta, expected] : cases) {
    Matrix<T> c(3, 3, 3);
    for (T& x : c.all) x = T{};
    const Matrix<T>& b = opb == Op::none ? this->terms : this->terms_across;
    gemmt_unpacked(Uplo::upper, Op::transpose, opb, 3, k, T{1}, this->ones.data(), k, b.data(),
                   b.ld, beta, c.data(), 3);
    EXPECT_EQ(this->value(c(row, 2)), this->pick(expected))
        << int(opb) << ' ' << row << ' ' << this->value(beta);
  }
}

TYPED_TEST(UnpackedOrder, of_symmetric_and_triangular_operations) {
  using T = TypeParam;
  // The last column of an upper triangle holds the terms; the rest is zero.
  Matrix<T> a(k + 1, k + 1, k + 1), x(k + 1, 1, k + 1), c(k + 1, 1, k + 1);
  for (T& element : a.all) element = T{};
  for (int64_t l = 0; l < k; ++l) a(l, k) = this->terms(l, 0);
  for (T& element : x.all) element = T{1};
  symm_unpacked<T, false>(Side::left, Uplo::upper, k + 1, 1, T{1}, a.data(), k + 1, x.data(), k + 1,
                          T{}, c.data(), k + 1);
  EXPECT_EQ(this->value(c(k, 0)), this->pick({30, 29, 27, 23}));

  x(k, 0) = T{};
  Matrix<T> solved = x;
  trmm_unpacked(Side::left, Op::transpose, Diag::unit, k + 1, 1, T{1},
                FullTriangle<const T>{a.data(), k + 1, k + 1, Uplo::upper}, x.data(), k + 1);
  EXPECT_EQ(this->value(x(k, 0)), this->pick({30, 30, 27, 27}));
  trsm_unpacked(Side::left, Uplo::upper, Op::transpose, Diag::unit, k + 1, 1, T{1}, a.data(), k + 1,
                solved.data(), k + 1);
  EXPECT_EQ(this->value(solved(k, 0)), -this->pick({30, 30, 27, 27}));

  T square;
  rank2k_unpacked<T, false>(Uplo::upper, Op::transpose, 1, k, T{1}, this->ones.data(), k,
                            this->terms.data(), k, T{}, &square, 1);
  EXPECT_EQ(this->value(square), this->pick({30 + 29, 29 + 27, 27 + 27, 23 + 23}));
}

// Row `row` of a direct multiply gets two terms: -1 and (1 + e) * (1 - e), which is 1 when it is
// rounded before they meet and leaves -e * e when it is not.
template <class T>
bool meets_rounded(int order, Uplo uplo, Diag diag, int row, int term, int other, int column) {
  const T e = std::same_as<T, float> ? 0x1p-13 : 0x1p-28;
  Matrix<T> a(order, order, order), b(order, 5, order);
  for (T& x : a.all) x = 0;
  for (T& x : b.all) x = 0;
  a(row, other) = 1, b(other, column) = -1;
  a(row, term) = 1 + e, b(term, column) = 1 - e;
  trmm_direct(Side::left, uplo, Op::none, diag, order, 5, T{1}, a.data(), order, b.data(), order);
  EXPECT_TRUE(b(row, column) == 0 || b(row, column) == -e * e);
  return b(row, column) == 0;
}

TEST(DirectMultiplyOrder, rounds_some_terms_apart) {
  constexpr Uplo upper = Uplo::upper, lower = Uplo::lower;
  constexpr Diag unit = Diag::unit, full = Diag::non_unit;
  struct {
    int order;
    Uplo uplo;
    Diag diag;
    int row, term, other, column;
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
