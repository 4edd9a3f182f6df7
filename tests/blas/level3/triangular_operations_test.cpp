// TRMM and TRSM through their exports, and their blocked loops with blocks of few tiles.

#include <algorithm>

#include "blas/level3/blocked/call.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/level3.hpp"
#include "tests/blas/level3/product.hpp"
#include "tests/blas/level3/triangular.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Runs triangular products and solves on random data and judges them by the definition: a product
// is compared with op(A) times the old B, and a solution is multiplied back into its right side.
// with_letters and run_in_blocks have the same parameters, so check_multiply and check_solve can
// take either the exports or the blocked drivers. Where the roundings themselves are promised, the
// tests set the mode first and compare for equality instead of within a bound. The packed product
// goes through the same check, after a lambda has packed the full triangle.
QEL_ROUTINE(trmm, qel_blas_avx2_x, trmm)
QEL_ROUTINE(trsm, qel_blas_avx2_x, trsm)
QEL_REAL_ROUTINE(ptrmm, qel_blas_avx2_x, ptrmm)

// A routine in the form that the checks call.
template <class T, const auto& routine>
void with_letters(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
                  int64_t lda, T* b, int64_t ldb) {
  // The enumerators serve as indices, so their values must keep the order of the letters: an Op of
  // 2 picks 'C'. The mix of small and capital letters makes the routine accept both.
  routine("lR"[int(side)], "Ul"[int(uplo)], "NtC"[int(op)], "Nu"[int(diag)], m, n, alpha, a, lda, b,
          ldb);
}
// This and solve are function pointers of one type, which lets later tests loop over both in a
// braced list.
template <class T>
constexpr auto multiply = with_letters<T, trmm<T>>;
template <class T>
constexpr auto solve = with_letters<T, trsm<T>>;

template <class T>
class TriangularOperations : public testing::Test {};
TYPED_TEST_SUITE(TriangularOperations, Precisions);

TYPED_TEST(TriangularOperations, multiply_and_solve_for_all_options) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    // The checks turn each pair into m and n by the side: {7, 5} makes B 7 x 5 on the left and 5 x
    // 7 on the right, while the triangle keeps order 7.
    for (const auto& [order, lines] :
         {std::pair{1, 1}, {7, 5}, {11, 3}, {13, 25}, {37, 1}, {50, 9}, {91, 11}}) {
      const T alpha = order % 3 ? random.value<T>() : T{1};
      check_multiply<T>(o, order, lines, alpha, multiply<T>, random);
      check_solve<T>(o, order, lines, alpha, solve<T>, random);
    }
  });
}

// Beyond the blocks along the triangle and across it.
TYPED_TEST(TriangularOperations, of_large_sizes) {
  using T = TypeParam;
  Random random;
  for (const Side side : {Side::left, Side::right})
    for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {
      const Options o{side, uplo, Op::none, Diag::non_unit};
      // One direction is long at a time, 277 along the triangle or 405 across it, so the work
      // stays small.
      check_multiply<T>(o, 277, 5, T{1}, multiply<T>, random);
      check_solve<T>(o, 277, 5, T{1}, solve<T>, random);
      check_multiply<T>(o, 50, 405, T{1}, multiply<T>, random);
      check_solve<T>(o, 50, 405, T{1}, solve<T>, random);
    }
}

// ---- the blocked loops with blocks of few tiles ----

template <class T, Operation operation>
void run_in_blocks(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                   const T* a, int64_t lda, T* b, int64_t ldb) {
  // The triangle has as many rows as B on the left side and as many as B has columns on the right.
  const int64_t order = side == Side::left ? m : n;
  BlockedCall<T> call{{.alpha = alpha,
                       .beta = T{1},
                       .side = code(side),
                       .uplo = code(uplo),
                       .diag = code(diag),
                       .transa = code(op),
                       .op = operation},
                      describe(a, order, order, lda, op, triangle_flag(uplo) | diagonal_flag(diag)),
                      describe(b, m, n, ldb),
                      {}};
  call.choose_routines();
  gemm_bufs bufs;
  // This has to come before the block sizes are set, as those below replace what it leaves in
  // bufs, and the driver then works with the small ones.
  initialize_buffers<T>(&call.a, &call.b, &call.info.blocking, &bufs);
  // The sizes follow from m and n, so that random problems also vary the blocks: m = 6 gives 1 + 6
  // % 4 = 3 tiles of rows. For a product they stay whole numbers of tiles.
  bufs.mb = tile_rows<T> * (1 + m % 4);
  bufs.nb = tile_columns<T> * (1 + n % 5);
  // kb runs along the triangle, which meets the rows of B on the left and its columns on the
  // right, hence the different tile unit.
  bufs.kb = side == Side::left ? tile_rows<T> * (1 + n % 3) : tile_columns<T> * (1 + m % 6);
  // A solve has to cope with blocks that end inside a tile: m = 10 and n = 7 give kb = 1 + 70 % 60
  // = 11 and nb = 1 + 17 % 20 = 18. Only mb keeps its multiple of a tile.
  if (operation == Operation::trsm) bufs.kb = 1 + m * n % 60, bufs.nb = 1 + (m + n) % 20;  // any
  call.info.driver(&call.op, &call.a, &call.b, &call.c, &bufs, &call.info);
}

TYPED_TEST(TriangularOperations, cross_the_borders_of_small_blocks) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    for (int turn = 0; turn < 8; ++turn) {
      // Even turns run in the mode that the tests below call strict, odd ones in mode 1, so both
      // see blocks of changing sizes.
      const WithMode mode(turn % 2 ? 1 : 0x10002);
      const int64_t order = random.integer(1, 75), lines = random.integer(1, 30);
      check_multiply<T>(o, order, lines, T{1}, run_in_blocks<T, Operation::trmm>, random);
      check_solve<T>(o, order, lines, T{1}, run_in_blocks<T, Operation::trsm>, random);
    }
  });
}

// The core library makes the records itself, for threads that serve another purpose too.
TYPED_TEST(TriangularOperations, pack_both_operands_whatever_the_thread_is_for) {
  using T = TypeParam;
  Random random;
  for (const uint32_t mode : {blk_info::packed_a, blk_info::no_copy})
    for (const Side side : {Side::left, Side::right})
      for (const Operation operation : {Operation::trmm, Operation::trsm, Operation::symm}) {
        const int64_t order = 50, lines = 31;
        // A becomes the identity, so a product, a solve and a symmetric product must all give B
        // back exactly. C merely provides order * lines elements; its descriptor reads them as m x
        // n, which is 31 x 50 on the right.
        Matrix<T> a(order, order, order, T{}), c(order, lines, order);
        for (int64_t i = 0; i < order; ++i) a(i, i) = T{1};
        const int64_t m = side == Side::left ? order : lines, n = order + lines - m;
        Matrix<T> b(m, n, m, random);
        const Matrix<T> before = b;
        BlockedCall<T> call{
            {.alpha = T{1}, .side = code(side), .uplo = 1, .diag = 1, .op = operation},
            describe(a.data(), order, order, order, Op::none, GemmMatDesc::lower_triangle),
            describe(b.data(), m, n, m),
            describe(c.data(), m, n, m)};
        call.choose_routines();
        // The mode replaces the one in the blocking after the routines are chosen, and before the
        // kernel info is set up from that blocking.
        call.info.blocking.mode = mode;
        initialize_kernel_info(&call.op, &call.a, &call.b, &call.c, &call.info.blocking,
                               &call.info);
        call.run();
        // The symmetric product writes to C, while the other two overwrite B in place.
        EXPECT_TRUE(before.all == (operation == Operation::symm ? c : b).all);
      }
}

// ---- promised roundings ----

template <class T>
T chain_of_products(const Matrix<T>& a, const Matrix<T>& b, int64_t i, int64_t j, int64_t begin,
                    int64_t end) {
  // Each sum of real parts is one chain of fused steps from zero with p ascending. Another order
  // or grouping could round differently, and an empty range gives zero.
  return sum_by_parts<T>([&](auto x, auto y) {
    Real<T> sum{};
    for (int64_t p = begin; p < end; ++p) sum = fma(x(a(i, p)), y(b(p, j)), sum);
    return sum;
  });
}

// Gives y - x * q. The real case is one fused step with a single rounding; the complex case spells
// out separate products and takes them from left to right, so the order of its terms matters.
template <class T>
T subtract_rounded(T y, T x, T q) {
  if constexpr (Complex<T>)
    return {y.re - x.re * q.re + x.im * q.im, y.im - x.im * q.re - x.re * q.im};
  else
    return fma(-q, x, y);
}

// In strict mode a product is one chain of terms. A solve first subtracts such a chain, of all that
// lies before the tile of its row, and then what the tile itself has solved.
TYPED_TEST(TriangularOperations, add_in_the_promised_order_in_strict_mode) {
  using T = TypeParam;
  const WithMode strict(0x10002);
  Random random;
  // Three tiles give a first, a middle and a last one, so the chain before a tile is tested both
  // empty and filled.
  constexpr int64_t tile = tile_rows<T>, order = 3 * tile, lines = order + 1;
  for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {
    // Without a transposition a lower triangle is solved from the top row down, an upper one from
    // the bottom row up.
    const bool forward = uplo == Uplo::lower;
    const Options o{Side::left, uplo, Op::none, Diag::non_unit};
    Matrix<T> a = triangle<T>(o, order, random), b(order, lines, order);
    for (int64_t i = 0; i < order; ++i) a(i, i) = T{2};  // has an exact reciprocal
    random.fill(b);
    Matrix<T> product = b, solution = b;
    multiply<T>(o.side, uplo, o.op, o.diag, order, lines, T{1}, a.data(), a.ld, product.data(),
                order);
    solve<T>(o.side, uplo, o.op, o.diag, order, lines, T{1}, a.data(), a.ld, solution.data(),
             order);
    for (int64_t j = 0; j < lines; ++j)
      for (int64_t i = 0; i < order; ++i) {
        // The tile of row i covers the rows from first up to but not including past. If a tile had
        // 4 rows, row 6 would give 4 and 8.
        const int64_t first = i / tile * tile, past = first + tile;
        EXPECT_TRUE(product(i, j) ==
                    chain_of_products(a, b, i, j, forward ? 0 : i, forward ? i + 1 : order));
        // The chain reads the solution and not b, since these rows were solved before this tile:
        // those above it for a lower triangle, those below it for an upper one.
        T x = b(i, j) -
              chain_of_products(a, solution, i, j, forward ? 0 : past, forward ? first : order);
        // Goes from the edge of the tile where solving starts towards row i, and stops before it.
        // In a tile of rows 4 to 7, row 6 subtracts rows 4 and 5 when forward, and only row 7
        // otherwise.
        for (int64_t p = forward ? first : past - 1; p != i; p += forward ? 1 : -1)
          x = subtract_rounded(x, solution(p, j), a(i, p));
        // Halving stands for the division by the diagonal of 2, so it adds no doubt about how the
        // pivot is applied.
        EXPECT_TRUE(solution(i, j) == mul(x, T{0.5f})) << i << ',' << j;
      }
  }
}

TYPED_TEST(TriangularOperations, give_a_line_the_same_bits_among_others_in_strict_mode) {
  using T = TypeParam;
  const WithMode strict(0x10002);
  Random random;
  for (const Side side : {Side::left, Side::right})
    for (const Uplo uplo : {Uplo::upper, Uplo::lower})
      for (const auto operation : {multiply<T>, solve<T>}) {
        const Options o{side, uplo, Op::none, Diag::non_unit};
        // 93 lines are cut into 50 and 43, so a line of the second part starts from another place
        // among its neighbours than in the whole.
        const int64_t order = 45, lines = 2 * order + 3, cut = order + 5;
        const Matrix<T> a = triangle<T>(o, order, random);
        const int64_t m = side == Side::left ? order : lines, n = order + lines - m;
        Matrix<T> whole(m, n, m, random);
        Matrix<T> parts = whole;
        // The leading dimension stays m even for a part with fewer rows, because the parts lie
        // inside one matrix.
        const auto run = [&](int64_t rows, int64_t columns, T* b) {
          operation(side, uplo, o.op, o.diag, rows, columns, T{1}, a.data(), a.ld, b, m);
        };
        run(m, n, whole.data());
        if (side == Side::left) {
          run(m, cut, parts.data());
          run(m, n - cut, &parts(0, cut));
        } else {
          run(cut, n, parts.data());
          run(m - cut, n, &parts(cut, 0));
        }
        EXPECT_TRUE(whole.all == parts.all);
      }
}

// ---- odd cases ----

TYPED_TEST(TriangularOperations, get_by_without_memory_and_warn_once) {
  using T = TypeParam;
  Random random;
  const Options o{Side::right, Uplo::upper, Op::conjugate_transpose, Diag::non_unit};
  // The work still checks its own result, so the fallback has to be correct as well as reported.
  // One line break in the captured text means one warning.
  const auto check = [&](const char* name, auto work) {
    const std::string warnings = warnings_of(RefuseAllocation(1, true), [&] { work(); });
    EXPECT_NE(warnings.find(name), std::string::npos);
    EXPECT_EQ(std::count(warnings.begin(), warnings.end(), '\n'), 1) << warnings;
  };
  const T alpha = random.value<T>();
  check("TRMM", [&] { check_multiply<T>(o, 91, 12, alpha, multiply<T>, random); });
  check("TRSM", [&] { check_solve<T>(o, 91, 12, alpha, solve<T>, random); });
}

TYPED_TEST(TriangularOperations, clear_b_for_a_zero_alpha) {
  using T = TypeParam;
  for (const auto operation : {multiply<T>, solve<T>}) {
    Matrix<T> b(91, 3, 92);
    const T* const a = nullptr;  // not read
    operation(Side::left, Uplo::lower, Op::none, Diag::non_unit, 91, 3, T{}, a, 91, b.data(), 92);
    // Comparing bits demands a positive zero, which == would not tell from a negative one. The
    // loop leaves out row 91, the gap below each column.
    for (int64_t j = 0; j < 3; ++j)
      for (int64_t i = 0; i < 91; ++i) EXPECT_TRUE(same_bits(b(i, j), T{}));
  }
}

// Pivots whose reciprocals overflow, lose bits or vanish: all of them, or the last one.
TYPED_TEST(TriangularOperations, solve_with_pivots_that_have_no_reciprocal) {
  using T = TypeParam;
  using R = Real<T>;
  const WithMode strict(0x10002);
  const R small = std::numeric_limits<R>::min(), large = std::numeric_limits<R>::max();
  const int64_t n = 13;
  // In single precision small / 4 is 2^-128, whose reciprocal 2^128 exceeds the largest finite
  // number. Dividing by such a pivot still works where multiplying by its reciprocal would not.
  for (const R size : {small / 4, R(0.6) / small, large / 2})
    for (const int64_t first : {int64_t{0}, n - 1}) {
      // The ones below the diagonal of A lie outside the upper triangle and must not affect the
      // solution.
      Matrix<T> a(n, n, n, T{1}), b(n, n, n, T{});
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i <= j; ++i) {
          if (i == j && i >= first) {
            a(i, j) = T{size};
            if constexpr (Complex<T>) a(i, j).im = size;
          }
          // B is the upper triangle of A with zeros below, so the solution is exactly the
          // identity: each pivot is divided by itself, and above it a(i, j) - a(i, j) * 1 leaves
          // zero.
          b(i, j) = a(i, j);
        }
      solve<T>(Side::left, Uplo::upper, Op::none, Diag::non_unit, n, n, T{1}, a.data(), n, b.data(),
               n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(b(i, j) == T(i == j ? T{1} : T{})) << size;
    }
}

// ---- a triangle in packed storage ----

template <class T>
void check_packed(Random& random) {
  const auto multiply = [](Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                           const T* a, int64_t lda, T* b, int64_t ldb) {
    // Packing inside the call lets check_multiply keep the full triangle for its comparison. The
    // order is that of the triangle, and ptrmm takes no leading dimension.
    const Array<T> ap = packed(uplo, side == Side::left ? m : n, a, lda);
    ptrmm<T>("lR"[int(side)], "Ul"[int(uplo)], "NtC"[int(op)], "Nu"[int(diag)], m, n, alpha,
             ap.data(), b, ldb);
  };
  with_all_options([&](const Options& o) {
    for (const auto& [order, lines] : {std::pair{3, 9}, {4, 4}, {130, 5}})
      check_multiply<T>(o, order, lines, random.value<T>(), multiply, random);
    // Holds until the end of this lambda call, so the product below must be right under the
    // refusal too.
    const RefuseAllocation refuse(1);
    check_multiply<T>(o, 12, 5, random.value<T>(), multiply, random);
  });
  for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {
    // These sizes pass a thousand in one direction at a time, first across the triangle and then
    // along it.
    check_multiply<T>({Side::left, uplo, Op::none, Diag::unit}, 15, 1011, T{2}, multiply, random);
    check_multiply<T>({Side::right, uplo, Op::none, Diag::unit}, 131, 1031, T{2}, multiply, random);
    for (const Side side : {Side::left, Side::right})
      check_multiply<T>({side, uplo, Op::none, Diag::unit}, 1153, 5, T{2}, multiply, random);
  }
}

// The two real types are named here because ptrmm is declared for real precisions.
TEST(PackedTriangle, multiplies) {
  Random random;
  check_packed<float>(random);
  check_packed<double>(random);
}

// (1 + e)(1 - e) - 1, where whole groups of four columns round the product to 1.
TEST(PackedTriangle, rounds_by_the_place_of_a_column) {
  // The exact product is 1 - 2^-60, too close to 1 for a double, so rounding it before the
  // addition leaves 0. A fused step keeps -2^-60.
  const double e = 0x1p-30, beside = 1 + e;
  for (const char uplo : {'U', 'L'}) {
    const bool upper = uplo == 'U';
    // The same three numbers serve both triangles, as the middle one is a(0, 1) in a packed upper
    // triangle and a(1, 0) in a lower one.
    const double a[] = {-1, beside, -1};
    Matrix<double> b(2, 5, 2);
    b.fill([&](int64_t i, int64_t) { return (i == 0) == upper ? 1 : 1 - e; });
    call(qel_blas_avx2_xdptrmm, 'L', uplo, 'N', 'N', 2, 5, 1.0, a, b.data(), 2);
    // The row under test is 0 for upper and 1 for lower, where -1 * 1 meets the product. Columns 0
    // to 3 form a group of four; column 4 is left over and shows the fused result.
    for (int64_t j = 0; j < 5; ++j) EXPECT_EQ(b(!upper, j), j < 4 ? 0 : -e * e) << uplo << j;
  }
}

}  // namespace
}  // namespace qel::test
