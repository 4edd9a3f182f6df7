/*
 * Checks triangular solves and multiplications that work on the triangle in place, and the
 * unpacking of blocks from packed storage. Random triangles go through shared checks for the
 * combinations of side, triangle, op and diagonal. Other tests compare bits between runs, so that
 * a line's result does not depend on how many others are solved with it. The rest covers extreme
 * pivots, refused memory and a zero alpha.
 */
#include "blas/level3/triangles/packed_triangle.hpp"
#include "blas/level3/triangles/trsm_recursive.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "tests/blas/level3/triangular.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

template <class T>
class UnpackedTriangular : public testing::Test {};
TYPED_TEST_SUITE(UnpackedTriangular, Precisions);

TYPED_TEST(UnpackedTriangular, solves) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    for (const int64_t order : {1, 2, 3, 8, 13, 37})
      for (const int64_t lines : {1, 3, 12, 29})
        for (const T alpha : {T{1}, random.value<T>()}) {
          check_solve<T>(o, order, lines, alpha, by_record<trsm_unpacked<T>>, random);
          check_solve<T>(o, order, lines, alpha, by_record<trsm_recursive<T>>, random);
        }
    // This leaves the lambda, not the test: the larger solves below are skipped for these options
    // and the next ones still get their turn.
    if (o.diag == Diag::unit || o.op == Op::transpose) return;
    check_solve<T>(o, 13, 1031, T{1}, by_record<trsm_recursive<T>>, random);
    // Whole, cut once and cut twice.
    check_solve<T>(o, 1208 / sizeof(T), 11, T{1}, by_record<trsm_recursive<T>>, random);
    // Orders are given in bytes, so that a column takes about the same room in every type: 2400
    // bytes are 600 floats, 300 doubles or 150 double complex numbers.
    check_solve<T>(o, 300 * 8 / sizeof(T), 9, T{1}, by_record<trsm_recursive<T>>, random);
    if (o.side == Side::right)
      check_solve<T>(o, 530 * 8 / sizeof(T), 9, T{1}, by_record<trsm_recursive<T>>, random);
  });
}

// Several columns go side by side, one goes by itself.
TYPED_TEST(UnpackedTriangular, solves_a_column_alike_among_others) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    // On the left each column of B is a system of its own. On the right the triangle ties the
    // columns together, so that one could not be solved alone.
    if (o.side == Side::right) return;
    for (const int64_t order : {7, 20, 128, 131})
      for (const T alpha : {T{1}, random.value<T>()}) {
        const Matrix<T> a = triangle<T>(o, order, random);
        // The copy is taken before either solve, so both start from the same right-hand sides.
        Matrix<T> many(order, 5, order, random), each = many;
        const FullTriangle<const T> factor{a.data(), order, a.ld, o.uplo};
        const auto solve = [&](int64_t columns, T* b) {
          trsm_unpacked<T>({o.side, o.op, o.diag, order, columns, alpha, factor, b, order});
        };
        solve(5, many.data());
        for (int64_t j = 0; j < 5; ++j) {
          // B is stored without gaps, with the order as its leading dimension, so the address of
          // element (0, j) serves as a matrix of one column.
          solve(1, &each(0, j));
          for (int64_t i = 0; i < order; ++i) ASSERT_TRUE(same_bits(many(i, j), each(i, j)));
        }
      }
  });
}

// Solves x * pivot = b in every line of a left solve.
template <class T>
T divide_by_pivot(T b, T pivot) {
  constexpr int64_t order = 16, lines = 16;
  Matrix<T> a(order, order, order), x(order, lines, order);
  // Zeros beside the diagonal leave every unknown a plain quotient b / pivot, whatever order the
  // solve takes. They also replace the poison of the unused triangle.
  for (T& element : a.all) element = T{};
  for (int64_t i = 0; i < order; ++i) a(i, i) = pivot;
  for (T& element : x.all) element = b;
  const FullTriangle<const T> factor{a.data(), order, order, Uplo::lower};
  trsm_recursive<T>(
      {Side::left, Op::none, Diag::non_unit, order, lines, T{1}, factor, x.data(), order});
  // All 256 quotients must have the same bits, wherever they lie in a block; then one of them can
  // stand for the result.
  for (const T& element : x.all) EXPECT_TRUE(same_bits(element, x(0, 0)));
  return x(0, 0);
}

TEST(RecursiveSolve, divides_by_pivots_whose_reciprocal_is_not_normal) {
  // The reciprocal of 2^-130 is 2^130, beyond the largest float, so multiplying by it would give
  // infinity and not 2.
  EXPECT_EQ(divide_by_pivot(0x1p-129f, 0x1p-130f), 2);
  EXPECT_EQ(divide_by_pivot(3e-310, 1e-310), 3e-310 / 1e-310);
  // Here the reciprocal is below 2^-126, the smallest normal float, where bits are lost; the
  // quotient still has to be exactly 1.
  EXPECT_EQ(divide_by_pivot(0x1.8p127f, 0x1.8p127f), 1);
  const float f = 0x1p127f;
  // f / (f + fi) is (1 - i) / 2, but the squared modulus of the pivot, 2^255, overflows a float.
  // The doubles below do the same in their range.
  EXPECT_TRUE((divide_by_pivot(ComplexFloat{f, 0}, ComplexFloat{f, f}) == ComplexFloat{.5f, -.5f}));
  const double d = 1.7e308;
  EXPECT_TRUE(
      (divide_by_pivot(ComplexDouble{d, 0}, ComplexDouble{d, d}) == ComplexDouble{.5, -.5}));
}

TYPED_TEST(UnpackedTriangular, solves_a_line_alike_among_others) {
  using T = TypeParam;
  Random random;
  for (const Side side : {Side::left, Side::right}) {
    const Options o{side, Uplo::lower, Op::none, Diag::non_unit};
    const Matrix<T> a = triangle<T>(o, 40, random);
    const bool left = side == Side::left;
    // A line is a column on the left and a row on the right, so the shape turns with the side: 40
    // by 24 or 24 by 40.
    Matrix<T> many(left ? 40 : 24, left ? 24 : 40, 41, random);
    Matrix<T> few = many;
    const FullTriangle<const T> factor{a.data(), 40, a.ld, o.uplo};
    trsm_recursive<T>(
        {side, o.op, o.diag, many.rows, many.cols, T{1}, factor, many.data(), many.ld});
    // Only the first 8 of the 24 lines are solved here, and only those are compared.
    trsm_recursive<T>(
        {side, o.op, o.diag, left ? 40 : 8, left ? 8 : 40, T{1}, factor, few.data(), few.ld});
    for (int64_t line = 0; line < 8; ++line)
      for (int64_t i = 0; i < 40; ++i)
        EXPECT_TRUE(left ? same_bits(many(i, line), few(i, line))
                         : same_bits(many(line, i), few(line, i)));
  }
}

TYPED_TEST(UnpackedTriangular, solves_without_memory_and_says_so) {
  using T = TypeParam;
  Random random;
  const Options o{Side::left, Uplo::upper, Op::transpose, Diag::non_unit};
  const std::string warnings = warnings_of(RefuseAllocation(1), [&] {
    // The solve has to come out right although its first allocation is refused; the warning is
    // asked for on top of that.
    check_solve<T>(o, 64, 9, random.value<T>(), by_record<trsm_recursive<T>>, random);
  });
  EXPECT_NE(warnings.find("TRSM"), std::string::npos);
}

TYPED_TEST(UnpackedTriangular, a_zero_alpha_clears_without_reading) {
  using T = TypeParam;
  const Matrix<T> a(9, 9, 9);  // poisoned, like B
  const auto check = [&](void (*clear)(const TriangularCall<T>&)) {
    Matrix<T> b(9, 5, 10);
    const FullTriangle<const T> factor{a.data(), 9, 9, Uplo::upper};
    // Minus zero has to count as zero too, and the cleared elements must be plus zero: same_bits
    // tells the two apart, so storing alpha itself would fail.
    clear({Side::left, Op::none, Diag::non_unit, 9, 5, -T{}, factor, b.data(), b.ld});
    for (int64_t j = 0; j < 5; ++j)
      for (int64_t i = 0; i < 9; ++i) EXPECT_TRUE(same_bits(b(i, j), T{}));
  };
  check(trsm_recursive<T>);
  check(trsm_unpacked<T>);
}

template <class T>
void trmm_from_packed(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                      const T* a, int64_t lda, T* b, int64_t ldb) {
  const int64_t order = side == Side::left ? m : n;
  // The check passes a full matrix. Its stored triangle is copied into packed form, and the copy
  // lives until the call below has returned.
  const Array<T> ap = packed(uplo, order, a, lda);
  trmm_unbuffered<T>({side, op, diag, m, n, alpha, {ap.data(), order, uplo}, b, ldb});
}

TYPED_TEST(UnpackedTriangular, multiplies) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    for (const int64_t lines : {1, 3, 4, 8, 13})
      for (const T alpha : {T{1}, random.value<T>()}) {
        for (const int64_t order : {1, 2, 3, 8, 13, 37})
          check_multiply<T>(o, order, lines, alpha,
                            by_record<trmm_unpacked<T, FullTriangle<const T>>>, random);
        // The packed form is tried with real types only.
        if constexpr (!Complex<T>) {
          for (const int64_t order : {1, 2, 3, 12, 21})
            check_multiply<T>(o, order, lines, alpha, trmm_from_packed<T>, random);
        }
      }
  });
}

TEST(PackedTriangleBlocks, are_unpacked_with_zeros_and_ones) {
  constexpr int64_t order = 9;
  Array<double> packed(order * (order + 1) / 2);
  // The values run from 2 to 46, so none can be mistaken for the zeros and ones that unpacking
  // puts in.
  for (int64_t i = 0; i < packed.size(); ++i) packed[i] = double(i + 2);
  for (const Uplo uplo : {Uplo::upper, Uplo::lower})
    for (const Diag diag : {Diag::non_unit, Diag::unit}) {
      const PackedTriangle<const double> a{packed.data(), order, uplo};
      Matrix<double> whole(order, order, order + 1);
      unpack_block(a, diag, 0, order, 0, order, whole.data(), whole.ld);
      for (int64_t j = 0; j < order; ++j)
        for (int64_t i = 0; i < order; ++i)
          EXPECT_EQ(whole(i, j), i == j && diag == Diag::unit                 ? 1
                                 : i == j || (i < j) == (uplo == Uplo::upper) ? a(j).at[i]
                                                                              : 0);
      // A block that does not touch the diagonal: rows 0 to 3 and columns 5 to 8 for an upper
      // triangle, the reverse for a lower one.
      const int64_t row = uplo == Uplo::upper ? 0 : 5, column = 5 - row;
      Matrix<double> beside(4, 4, 4);
      unpack_block(a, diag, row, 4, column, 4, beside.data(), beside.ld);
      for (int64_t j = 0; j < 4; ++j)
        for (int64_t i = 0; i < 4; ++i) EXPECT_EQ(beside(i, j), whole(row + i, column + j));
    }
}

}  // namespace
}  // namespace qel::test
