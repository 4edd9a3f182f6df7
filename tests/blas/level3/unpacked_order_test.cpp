// The order of the additions is part of the results. Sums run over 32 terms: all are 1 but for the
// first, a number so large that it swallows what is added to it, and the 17th, its negative. What
// is left tells how the terms were grouped.

#include "blas/level3/unpacked/unpacked.hpp"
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
    gemm_unpacked<T>({Op::transpose, opb, 5, 3, k, T{1}, this->ones.data(), k, b.data(), b.ld, T{},
                      c.data(), 5});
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
    Matrix<T> c(3, 3, 3, T{});
    const Matrix<T>& b = opb == Op::none ? this->terms : this->terms_across;
    gemmt_unpacked<T>(Uplo::upper, {Op::transpose, opb, 3, 3, k, T{1}, this->ones.data(), k,
                                    b.data(), b.ld, beta, c.data(), 3});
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
  symm_unpacked<T, false>({Side::left, Uplo::upper, k + 1, 1, T{1}, a.data(), k + 1, x.data(),
                           k + 1, T{}, c.data(), k + 1});
  EXPECT_EQ(this->value(c(k, 0)), this->pick({30, 29, 27, 23}));

  x(k, 0) = T{};
  Matrix<T> solved = x;
  const FullTriangle<const T> factor{a.data(), k + 1, k + 1, Uplo::upper};
  TriangularCall<T> call{Side::left, Op::transpose, Diag::unit, k + 1, 1,
                         T{1},       factor,        x.data(),   k + 1};
  trmm_unpacked(call);
  EXPECT_EQ(this->value(x(k, 0)), this->pick({30, 30, 27, 27}));
  call.b = solved.data();
  trsm_unpacked(call);
  EXPECT_EQ(this->value(solved(k, 0)), -this->pick({30, 30, 27, 27}));

  T square;
  rank2k_unpacked<T, false>(Uplo::upper, {Op::transpose, Op::none, 1, 1, k, T{1}, this->ones.data(),
                                          k, this->terms.data(), k, T{}, &square, 1});
  EXPECT_EQ(this->value(square), this->pick({30 + 29, 29 + 27, 27 + 27, 23 + 23}));
}

// Among five rows the last one adds four terms up in one sum, among six in two.
TEST(SymmetricOrder, depends_on_the_number_of_rows) {
  using T = ComplexDouble;
  const double given[] = {0x1p60, 1, -0x1p60, 1, 1};
  for (const auto& [m, sum] : {std::pair{int64_t{5}, 1}, {6, 3}}) {
    Matrix<T> a(m, m, m, T{}), x(m, 1, m, T{1}), c(m, 1, m);
    for (int64_t l = 0; l < m - 1; ++l) a(l, m - 1) = T{given[l]};
    symm_unpacked<T, false>(
        {Side::left, Uplo::upper, m, 1, T{1}, a.data(), m, x.data(), m, T{}, c.data(), m});
    EXPECT_EQ(c(m - 1, 0).re, sum);
  }
}

template <class T>
class LeadingFactor : public testing::Test {};
TYPED_TEST_SUITE(LeadingFactor, ComplexPrecisions);

// The imaginary part of (1 + e, -1) times (1, 1 - e) is -e * e when the first factor leads, else 0:
// so nine terms tell how many of them the element of A leads.
TYPED_TEST(LeadingFactor, of_products) {
  using T = TypeParam;
  constexpr bool is_double = std::same_as<T, ComplexDouble>;
  constexpr Real<T> e = is_double ? 0x1p-30 : 0x1p-13;
  constexpr int64_t terms = 9, all = is_double ? terms : 0;
  constexpr int64_t led[3][3] = {{all, all, all}, {0, 8, all}, {0, 0, 0}};
  for (const Op opa : {Op::none, Op::transpose, Op::conjugate_transpose})
    for (const Op opb : {Op::none, Op::transpose, Op::conjugate_transpose}) {
      const T x{1 + e, -1}, y{1, 1 - e};
      const Array<T> a(terms, is_conjugated(opa) ? conj(x) : x),
          b(terms, is_conjugated(opb) ? conj(y) : y);
      const int64_t lda = is_transposed(opa) ? terms : 1, ldb = is_transposed(opb) ? 1 : terms;
      T c, on_triangle;
      MatrixProduct<T> call{opa, opb, 1, 1, terms, T{1}, a.data(), lda, b.data(), ldb, T{}, &c, 1};
      gemm_unpacked(call);
      call.c = &on_triangle;
      gemmt_unpacked(Uplo::upper, call);
      const int64_t count = led[int(opa)][int(opb)];
      // Single precision has another order on a triangle for A transposed and B conjugated.
      const bool differs = opa == Op::transpose && opb == Op::conjugate_transpose && !is_double;
      EXPECT_EQ(c.im, -e * e * count) << int(opa) << int(opb);
      EXPECT_EQ(on_triangle.im, -e * e * (differs ? 8 : count)) << int(opa) << int(opb);
    }
}

}  // namespace
}  // namespace qel::test
