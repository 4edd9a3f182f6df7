// What a call does that got no panel memory: the record of every operation leads to the same result
// as the operation itself.

#include "blas/level3/blocked/fallback.hpp"

#include "blas/level3/unpacked/unpacked.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// Holds three 6 by 6 matrices with different leading dimensions (7, 8 and 9) and one operation
// record. The tests change nothing in the record but its operation code, so all cases of a fixture
// run on the same numbers.
template <class T>
class Fallback : public testing::Test {
 protected:
  static constexpr int64_t n = 6, k = 4;

  Fallback() {
    Random random;
    for (Matrix<T>* x : {&a, &b, &c}) random.fill(*x);
    op.alpha = random.value<T>(), op.beta = random.value<T>();
    // These codes must agree with what the plain calls below spell out: right side, lower
    // triangle, non-unit diagonal, A transposed and B not. The Hermitian test expects a conjugate
    // transpose from the same transa.
    op.side = 1, op.uplo = 1, op.diag = 1, op.transa = 1, op.transb = 0;
  }

  // Runs the call that `operation` stands for and the plain one, and compares what they wrote.
  template <class Plain>
  void expect(Operation operation, int64_t a_columns, Plain plain) {
    // Both calls start from a copy of c, which stays as it was so that the check below can tell
    // whether anything was written.
    Matrix<T> got = c, want = c;
    op.op = operation;
    const GemmMatDesc ma = describe(a.data(), n, a_columns, a.ld),
                      mb = describe(b.data(), n, n, b.ld), mc = describe(got.data(), n, n, got.ld);
    const bool in_place = operation == Operation::trmm || operation == Operation::trsm;
    // trmm and trsm overwrite their second operand, so the result matrix takes the place of B
    // there and no third one is passed.
    fallback(&op, &ma, in_place ? &mc : &mb, in_place ? nullptr : &mc);
    plain(want.data());
    // Without this check, two calls that both leave C alone would count as equal.
    EXPECT_FALSE(got.all == c.all);
    EXPECT_TRUE(got.all == want.all) << int(operation);
  }

  Matrix<T> a{n, n, 7}, b{n, n, 8}, c{n, n, 9};
  GemmOpDesc<T> op{};
};
using Precisions = testing::Types<double, ComplexDouble>;
TYPED_TEST_SUITE(Fallback, Precisions);

TYPED_TEST(Fallback, runs_every_operation) {
  using T = TypeParam;
  const int64_t n = this->n, k = this->k;
  const T *const a = this->a.data(), *const b = this->b.data();
  const T alpha = this->op.alpha, beta = this->op.beta;
  constexpr Op none = Op::none, transpose = Op::transpose;
  constexpr Uplo lower = Uplo::lower;
  // The operands are parameters because syrk passes A twice and syr2k_ba exchanges A and B. The
  // inner lambda copies what it uses, since it outlives the call that makes it.
  const auto gemmt = [&](Op opa, Op opb, const T* x, int64_t ldx, const T* y, int64_t ldy) {
    return [=](T* c) {
      gemmt_unpacked<T>(lower, {opa, opb, n, n, k, alpha, x, ldx, y, ldy, beta, c, 9});
    };
  };
  this->expect(Operation::gemm, k, [&](T* c) {
    gemm_unpacked<T>({transpose, none, n, n, k, alpha, a, 7, b, 8, beta, c, 9});
  });
  this->expect(Operation::gemmt, k, gemmt(transpose, none, a, 7, b, 8));
  this->expect(Operation::syrk, k, gemmt(transpose, none, a, 7, a, 7));
  this->expect(Operation::syr2k_ab, k, gemmt(transpose, none, a, 7, b, 8));
  this->expect(Operation::syr2k_ba, k, gemmt(transpose, none, b, 8, a, 7));
  this->expect(Operation::symm, n, [&](T* c) {
    symm_unpacked<T, false>({Side::right, lower, n, n, alpha, a, 7, b, 8, beta, c, 9});
  });
  this->expect(Operation::syr2k, k, [&](T* c) {
    rank2k_unpacked<T, false>(lower, {transpose, none, n, n, k, alpha, a, 7, b, 8, beta, c, 9});
  });
  const FullTriangle<const T> factor{a, n, 7, lower};
  const auto triangular = [&](T* c) {
    return TriangularCall<T>{Side::right, transpose, Diag::non_unit, n, n, alpha, factor, c, 9};
  };
  this->expect(Operation::trmm, n, [&](T* c) { trmm_unpacked<T>(triangular(c)); });
  this->expect(Operation::trsm, n, [&](T* c) { trsm_unpacked<T>(triangular(c)); });
}

TEST(FallbackOfHermitian, runs_every_operation) {
  using T = ComplexDouble;
  // A plain TEST has no fixture, so this local class inherits the data and expect(). It must
  // define TestBody to be a complete test class, and the test calls that by hand.
  struct Call : Fallback<T> {
    MatrixProduct<T> product(const T* x, int64_t ldx, const T* y, int64_t ldy, T* c) const {
      return {Op::conjugate_transpose, Op::none, n, n, k, op.alpha, x, ldx, y, ldy, op.beta, c, 9};
    }
    void TestBody() override {
      const auto halves = [&](const T* x, int64_t ldx, const T* y, int64_t ldy) {
        return [=, this](T* c) {
          gemmt_unpacked(Uplo::lower, product(x, ldx, y, ldy, c));
          // Columns are 9 apart, so the diagonal lies at steps of 10: element (2, 2) is c[2 + 2 *
          // 9] = c[20]. The plain triangle product may leave imaginary parts there, which the
          // Hermitian halves must clear.
          for (int64_t i = 0; i < n; ++i) c[i * 10].im = 0;
        };
      };
      expect(Operation::her2k_ab, k, halves(a.data(), 7, b.data(), 8));
      expect(Operation::her2k_ba, k, halves(b.data(), 8, a.data(), 7));
      expect(Operation::hemm, n, [&](T* c) {
        symm_unpacked<T, true>(
            {Side::right, Uplo::lower, n, n, op.alpha, a.data(), 7, b.data(), 8, op.beta, c, 9});
      });
      expect(Operation::herk, k,
             [&](T* c) { herk_unpacked(Uplo::lower, product(a.data(), 7, a.data(), 7, c)); });
      expect(Operation::her2k, k, [&](T* c) {
        rank2k_unpacked<T, true>(Uplo::lower, product(a.data(), 7, b.data(), 8, c));
      });
    }
  };
  Call().TestBody();
}

}  // namespace
}  // namespace qel::test
