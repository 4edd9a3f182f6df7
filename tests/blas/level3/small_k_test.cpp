/*
 * Pins down how small complex products are rounded and ordered, not just what they amount to. A
 * helper fills only the first column of op(A) and the first row of op(B), so every element of C
 * gets the same alpha * a * b, and a difference between places shows a different order of
 * operations. Tables and letter patterns state these orders. Other tests cover signs of zeros,
 * exception flags and, through the gemm export, whole-number products against a plain triple loop.
 */
#include "blas/level3/unpacked/small_k.hpp"

#include <cfenv>
#include <string>
#include <vector>

#include "kernel_api/level3.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// T names an operation here, so the templates below call the element type E.
constexpr Op N = Op::none, T = Op::transpose, C = Op::conjugate_transpose;

// Conjugation undoes itself, so this gives the value to store for op to yield x, and also turns a
// stored value back into that of op.
template <class E>
E stored(Op op, E x) {
  return is_conjugated(op) ? conj(x) : x;
}

// C after a call in which every element of op(A) is a in its first column and every element of
// op(B) is b in its first row; all else is zero.
template <class E>
Matrix<E> product(Op opa, Op opb, int64_t m, int64_t n, int64_t k, E alpha, E a, E b, E c = {}) {
  const bool ta = is_transposed(opa), tb = is_transposed(opb);
  // The zeros go through `stored` too: conj(0) is 0 - 0i, which op turns back into +0, so the idle
  // terms have factors of +0 in every form.
  Matrix<E> left(ta ? k : m, ta ? m : k, ta ? k : m, stored(opa, E{}));
  Matrix<E> right(tb ? n : k, tb ? k : n, tb ? n : k, stored(opb, E{}));
  Matrix<E> result(m, n, m, c);
  for (int64_t i = 0; i < m; ++i) (ta ? left(0, i) : left(i, 0)) = stored(opa, a);
  for (int64_t j = 0; j < n; ++j) (tb ? right(j, 0) : right(0, j)) = stored(opb, b);
  gemm_small_k<E>({opa, opb, m, n, k, alpha, left.data(), left.ld, right.data(), right.ld, E{1},
                   result.data(), m});
  return result;
}

// Values chosen so that every other order or rounding of the products shows. The first row and the
// last one of a column can differ in how alpha is applied.
template <class E>
struct Rounding {
  int64_t k;
  std::vector<std::pair<Op, Op>> forms;
  int64_t m, n;
  E alpha, a, b, first, last;
};
template <class E>
void check(const std::vector<Rounding<E>>& table) {
  for (const auto& row : table)
    for (const auto& [opa, opb] : row.forms) {
      const auto c = product(opa, opb, row.m, row.n, row.k, row.alpha, row.a, row.b);
      EXPECT_TRUE(c(0, 0) == row.first && c(row.m - 1, 0) == row.last)
          << "row " << &row - table.data() << ": " << c(0, 0).re << ' ' << c(0, 0).im << ", "
          << c(row.m - 1, 0).re << ' ' << c(row.m - 1, 0).im;
    }
}
const std::vector<std::pair<Op, Op>> all_forms = {{N, N}, {N, T}, {N, C}, {T, N}, {T, T},
                                                  {T, C}, {C, N}, {C, T}, {C, C}};

TEST(SmallK, rounds_single_precision_as_stated) {
  // In the first entry a * b is 1 + 3i, and the exact imaginary part of alpha * (1 + 3i) is 4 + 5
  // * 0x1p-23, which rounds to 4 + 0x1p-21. The last row rounds 3 * (1 + 0x1p-23) up to 3 +
  // 0x1p-21 before the fused step; 4 + 6 * 0x1p-23 is then a tie and goes to 4 + 0x1p-20.
  check<ComplexFloat>({
      {2,
       {{N, N}, {C, C}},
       5,
       3,
       {1 + 0x1p-23f, 1 + 0x1p-22f},
       {1, 3},
       {1, 0},
       {-2 - 0x1p-21f, 4 + 0x1p-21f},
       {-2 - 0x1p-21f, 4 + 0x1p-20f}},
      {7,
       all_forms,
       5,
       3,
       {1, 0},
       {1 + 0x1p-12f, 1 + 0x1p-12f},
       {1 + 0x1p-12f, 1 + 0x1p-12f},
       {0x1p-24f, 2 + 0x1p-10f},
       {0x1p-24f, 2 + 0x1p-10f}},
      {7,
       all_forms,
       5,
       3,
       {1, 0},
       {1 + 0x1p-12f, -(1 + 0x1p-11f)},
       {1, 1 + 0x1p-12f},
       {2 + 0x1p-10f, 0},
       {2 + 0x1p-10f, 0}},
      {10,
       all_forms,
       9,
       3,
       {3, 1 + 3 * 0x1p-12f},
       {1 + 3 * 0x1p-12f, 3},
       {1, 0},
       {0, 10 + 3 * 0x1p-11f},
       {0, 10 + 1537 * 0x1p-20f}},
  });
}

TEST(SmallK, rounds_double_precision_as_stated) {
  const ComplexDouble alpha = {1 + 0x1p-30, 1 + 0x1p-26}, b = {1 + 0x1p-26, 1 + 0x1p-30};
  // alpha * b has the imaginary part (1 + 0x1p-30)^2 + (1 + 0x1p-26)^2, whose tail 0x1p-52 +
  // 0x1p-60 is just over half a unit in the last place. Rounding the first square by itself loses
  // 0x1p-60, and the tie goes down to `plain`; fusing it keeps the tail and rounds up to
  // `conjugated`, higher by 0x1p-51.
  const ComplexDouble plain = {0x1p-56, 2 + 0x1p-25 + 0x1p-29},
                      conjugated = {0x1p-56, 2 + 0x1p-25 + 0x1p-29 + 0x1p-51};
  check<ComplexDouble>({
      {10,
       {{N, T}},
       3,
       3,
       {2, 0},
       {1 + 0x1p-50, 1 + 3 * 0x1p-52},
       {1 + 0x1p-52, -1},
       {4 + 0x1p-48, 0},
       {4 + 0x1p-48, 0}},
      {1, {{N, N}, {N, T}}, 3, 3, alpha, {1, 0}, b, plain, plain},
      {1, {{N, C}}, 3, 3, alpha, {1, 0}, b, conjugated, conjugated},
  });
}

// Which factor leads when alpha meets the sum depends on the place in C: one letter a row, one word
// a column.
TEST(SmallK, the_leading_factor_of_the_sum_in_double_precision) {
  const auto roles = [](int64_t k, Op opa, Op opb, int64_t m, int64_t n) {
    // The imaginary part is 0.1 * 0.1 + 0.7 * 0.1, with one product rounded before the other is
    // fused to it. Depending on which, it comes out as 0.08 or as the next double below, so a
    // letter records the order used at its place.
    const auto c = product<ComplexDouble>(opa, opb, m, n, k, {0.1, 0.7}, {0.1, 0.1}, {1, 0});
    std::string text;
    for (int64_t j = 0; j < n; ++j) {
      if (j) text += ' ';
      for (int64_t i = 0; i < m; ++i)
        text += c(i, j).im == 0.08 ? 's' : c(i, j).im == 0.07999999999999999 ? 'a' : '?';
    }
    return text;
  };
  EXPECT_EQ(roles(2, N, N, 3, 3), "ssa ssa aaa");
  EXPECT_EQ(roles(3, C, C, 7, 5), "ssssssa ssssssa ssssssa ssssssa ssssaaa");
  EXPECT_EQ(roles(4, T, T, 3, 3), "ssa ssa aaa");
  EXPECT_EQ(roles(4, C, T, 3, 3), "ssa ssa ssa");
  EXPECT_EQ(roles(5, T, N, 3, 3), "ssa ssa ssa");
  EXPECT_EQ(roles(7, T, N, 4, 5), "aaaa aaaa aaaa aaaa ssss");
  EXPECT_EQ(roles(7, T, C, 4, 5), "ssss ssss ssss ssss ssss");
  EXPECT_EQ(roles(10, T, T, 3, 3), "aaa aaa ssa");
  EXPECT_EQ(roles(10, N, N, 3, 3), "ssa ssa ssa");
}

template <class E>
class SmallKTyped : public testing::Test {};
TYPED_TEST_SUITE(SmallKTyped, ComplexPrecisions);

TYPED_TEST(SmallKTyped, adds_terms_to_c_one_by_one_only_without_alpha) {
  using E = TypeParam;
  using R = Real<E>;
  // In single precision the limit is 2^24, where adding 1 changes nothing: terms added one by one
  // leave C at 2^24, while their sum k added at once gives 2^24 + k, exact because k is even. The
  // tiny imaginary part makes alpha differ from one without moving the real part.
  const R limit = 1 / epsilon<E> * 2, tiny = std::same_as<R, float> ? 0x1p-30 : 0x1p-60;
  for (int64_t k : {2, 4, 6, 10}) {
    const Array<E> ones(100, E{1, 0});
    for (const E alpha : {E{1, 0}, E{1, tiny}}) {
      Array<E> c(9, E{limit, 0});
      gemm_small_k<E>({N, N, 3, 3, k, alpha, ones.data(), 3, ones.data(), 10, E{1}, c.data(), 3});
      for (const E& x : c) EXPECT_EQ(x.re, is_one(alpha) ? limit : limit + k);
    }
  }
}

TYPED_TEST(SmallKTyped, conjugates_operands_and_not_products) {
  using E = TypeParam;
  // (1 - i)(1 + i) is 2 + 0i. Were the stored operands multiplied and the product conjugated, the
  // imaginary part would be -0; C starts at -0 so that this sign survives the addition, where +0
  // would hide it.
  auto c = product<E>(C, C, 3, 3, 1, {1, 0}, {1, -1}, {1, 1}, -E{});
  for (const E& x : c.all) EXPECT_TRUE(same_bits(x, E{2, 0})) << x.re << ' ' << x.im;
}

QEL_ROUTINE(gemm, qel_blas_avx2_x, gemm)

// Whole numbers, so that every order of operations gives the same result; sizes on both sides of
// the ones that are served here.
TYPED_TEST(SmallKTyped, multiplies_every_form_and_size_within_its_operands) {
  using E = TypeParam;
  Random random;
  // The parts of a term stay within 54 after alpha, so 11 terms and the old C stay below 600 and
  // are exact in single precision.
  const auto whole = [&](auto...) -> E {
    const Real<E> re = random.integer(-3, 3);
    return {re, Real<E>(random.integer(-3, 3))};
  };
  const E alpha = {2, -1};
  for (const auto& [opa, opb] : all_forms)
    for (int64_t m : {2, 3, 4, 5, 7, 8, 10, 11})
      for (int64_t n : {2, 3, 4, 7, 10, 11})
        for (int64_t k : {1, 2, 3, 4, 7, 8, 9, 10, 11}) {
          const bool ta = is_transposed(opa), tb = is_transposed(opb);
          const int64_t gap = (m + n + k) % 2;
          Matrix<E> a(ta ? k : m, ta ? m : k, (ta ? k : m) + gap);
          Matrix<E> b(tb ? n : k, tb ? k : n, (tb ? n : k) + gap);
          Matrix<E> c(m, n, m + gap);
          a.fill(whole), b.fill(whole), c.fill(whole);
          Matrix<E> want = c;
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i)
              for (int64_t l = 0; l < k; ++l)
                want(i, j) += mul(alpha, mul(stored(opa, ta ? a(l, i) : a(i, l)),
                                             stored(opb, tb ? b(j, l) : b(l, j))));
          // Indexed by the value of Op, so the order must match that of its enumerators.
          const char letters[] = {'N', 'T', 'C'};
          gemm<E>(letters[int(opa)], letters[int(opb)], m, n, k, alpha, a.data(), a.ld, b.data(),
                  b.ld, E{1}, c.data(), c.ld);
          EXPECT_TRUE(c.all == want.all)
              << letters[int(opa)] << letters[int(opb)] << ' ' << m << 'x' << n << 'x' << k;
        }
}

// A register that the rows do not fill must raise nothing that the rows themselves do not.
TYPED_TEST(SmallKTyped, idle_lanes_raise_no_exception) {
  using E = TypeParam;
  const auto infinity = std::numeric_limits<Real<E>>::infinity();
  std::feclearexcept(FE_ALL_EXCEPT);
  // The rows compute 2 * infinity - 3 and 2 + 3 * infinity, which are valid as long as an alpha of
  // one is not multiplied in. A spare lane that multiplied 0 by infinity would raise the flag.
  auto c = product<E>(N, N, 3, 3, 1, {1, 0}, {2, 3}, {infinity, 1}, {1, 1});
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
  EXPECT_EQ(c(2, 2).re, infinity);
}

}  // namespace
}  // namespace qel::test
