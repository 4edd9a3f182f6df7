/*
 * Checks gemm_no_copy against a scalar model that repeats its order of operations, so that results
 * can be compared exactly and not within a tolerance. Product owns the operands and makes the
 * call; model computes one block of the result into a copy of C, which has to be taken before the
 * call overwrites C. Products that the routine cuts are modelled block by block in the same
 * sequence. Further tests cover the placement of operands, special scalars, the way in through the
 * kernel info, and floating-point exceptions.
 */
#include "blas/level3/unpacked/no_copy.hpp"

#include <cfenv>
#include <vector>

#include "kernel_api/gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// T is an operation in this file, so the templates call their element type E.
constexpr Op N = Op::none, T = Op::transpose;

// Operands that end at unmapped pages, with poisoned gaps between their columns.
template <class E>
struct Product {
  // The gap is added to the rows to give each leading dimension; with 0 the columns touch.
  Product(Op opa, Op opb, int64_t m, int64_t n, int64_t k, int64_t gap = 3)
      : opa(opa),
        opb(opb),
        m(m),
        n(n),
        k(k),
        a(opa == N ? m : k, opa == N ? k : m, (opa == N ? m : k) + gap, random),
        b(opb == N ? k : n, opb == N ? n : k, (opb == N ? k : n) + gap, random),
        c(m, n, m + gap, random) {}
  void run(E alpha, E beta) {
    gemm_no_copy<E>(
        {opa, opb, m, n, k, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(), c.ld});
  }
  E left(int64_t i, int64_t p) const { return opa == N ? a(i, p) : a(p, i); }
  E right(int64_t p, int64_t j) const { return opb == N ? b(p, j) : b(j, p); }

  Op opa, opb;
  int64_t m, n, k;
  // Must stay declared before a, b and c, whose constructors draw from it.
  Random random;
  Matrix<E> a, b, c;
};

// A few sums over the columns of both arrays are left to the routine for unpacked operands.
template <class E>
bool is_tiny(const Product<E>& x) {
  return std::same_as<E, float> && x.opa == T && x.opb == N && x.m <= 3 && x.n <= 15 &&
         x.m * x.n <= 31;
}

struct Range {
  int64_t begin, size;
};

// The stated order of operations for one block, element by element.
template <class E>
void model(const Product<E>& x, Range rows, Range columns, Range terms, E alpha, E beta,
           Matrix<E>& c) {
  constexpr int64_t lanes = 32 / sizeof(E);
  for (int64_t j = 0; j < columns.size; ++j)
    for (int64_t i = 0; i < rows.size; ++i) {
      // Rows are cut into tiles of two registers, and a tile is high if more than one register of
      // rows remains at its start. With 20 rows of floats, rows 0 to 15 form a high tile and the
      // last 4 do not.
      const bool high = rows.size - i / (2 * lanes) * (2 * lanes) > lanes;
      // Tiles are six columns wide and the last takes the rest: 20 columns give 6, 6, 6 and 2.
      const int64_t width = std::min<int64_t>(columns.size - j / 6 * 6, 6);
      // High tiles of four or more columns keep one sum per element; the others keep two, for even
      // and odd terms.
      const int sums = high && width > 3 ? 1 : 2;
      E sum[2] = {};
      for (int64_t p = 0; p < terms.size; ++p) {
        // With an odd count the two sums are joined before the last term is added: for 5 terms, 0
        // and 2 meet 1 and 3, then term 4 follows. An even count is joined after the loop.
        if (p == terms.size / 2 * 2 && sums == 2) sum[0] += sum[1];
        E& s = sum[p < terms.size / 2 * 2 ? p % sums : 0];
        const E l = x.left(rows.begin + i, terms.begin + p),
                r = x.right(terms.begin + p, columns.begin + j);
        // Tiles of one or two columns round the product and the addition separately; wider ones
        // use a fused step.
        s = width > 2 ? fma(l, r, s) : s + l * r;
      }
      if (terms.size % 2 == 0 && sums == 2) sum[0] += sum[1];
      E& old = c(rows.begin + i, columns.begin + j);
      const E scaled = alpha * sum[0];
      if (beta == 0)
        old = scaled;
      else
        old = width > 2 ? fma(beta, old, scaled) : scaled + beta * old;
    }
}

template <class E>
class NoCopy : public testing::Test {};
TYPED_TEST_SUITE(NoCopy, RealPrecisions);

TYPED_TEST(NoCopy, every_tile_keeps_the_stated_order) {
  using E = TypeParam;
  constexpr int64_t L = 32 / sizeof(E);
  // 1.3 is not exact in binary, so the multiplication by alpha rounds and its place in the order
  // matters.
  const E alpha = 1.3;
  // The row counts lie around one and two registers, and the column counts leave last tiles of
  // every width from 1 to 6.
  for (const auto& [opa, opb] : {std::pair{N, N}, {N, T}, {T, N}, {T, T}})
    for (int64_t m : {int64_t{1}, int64_t{2}, L - 1, L, L + 1, 2 * L, 3 * L + 1})
      for (int64_t n : {7, 8, 9, 10, 11, 12, 20, 53})
        for (int64_t k : {1, 6, 11, 29})
          for (E beta : {E(0), E(1), E(-0.7)}) {
            Product<E> x(opa, opb, m, n, k);
            Matrix<E> want = x.c;
            if (is_tiny(x))
              gemm_unpacked<E>({opa, opb, m, n, k, alpha, x.a.data(), x.a.ld, x.b.data(), x.b.ld,
                                beta, want.data(), want.ld});
            else
              model(x, {0, m}, {0, n}, {0, k}, alpha, beta, want);
            x.run(alpha, beta);
            EXPECT_TRUE(x.c.all == want.all)
                << m << 'x' << n << 'x' << k << " beta " << beta << " op " << int(opa) << int(opb);
          }
}

TYPED_TEST(NoCopy, reads_and_writes_nothing_beside_the_operands) {
  using E = TypeParam;
  for (const auto& [opa, opb] : {std::pair{N, N}, {N, T}, {T, N}, {T, T}})
    for (int64_t m = 1; m <= 2 * 32 / int64_t{sizeof(E)} + 1; ++m)
      for (int64_t n : {1, 6, 8, 50})
        for (int64_t k : {1, 5, 8, 17}) {
          // Without a gap the last column ends right at the unmapped page, so access past its rows
          // would fault.
          Product<E> x(opa, opb, m, n, k, 0);
          if (is_tiny(x)) continue;
          Matrix<E> want = x.c;
          model(x, {0, m}, {0, n}, {0, k}, E(1), E(1), want);
          x.run(1, 1);
          EXPECT_TRUE(x.c.all == want.all) << m << 'x' << n << 'x' << k;
        }
}

// Each block of terms is added to C by itself, and the blocks of rows and columns decide which
// tiles an element falls into.
TYPED_TEST(NoCopy, cuts_large_products_where_stated) {
  using E = TypeParam;
  const bool is_float = std::same_as<E, float>;
  struct Case {
    Op opa, opb;
    std::vector<int64_t> m, n, k;
  };
  const std::vector<int64_t> tn =
      is_float ? std::vector<int64_t>{193} : std::vector<int64_t>{97, 96};
  // Each list gives the expected blocks in order, and their totals give the size of the product.
  // 73 columns cut into 37 and 36 put a tile of one column at column 36, where an uncut product
  // would have it at column 72.
  for (const Case& cut : {Case{N, N, {20}, {7}, {150, 150}},
                          {N, N, {20}, {7}, {256, 172, 172}},
                          {N, T, {20}, {7}, {49, 48}},
                          {T, N, {20}, {7}, tn},
                          {T, T, {20}, {7}, {96, 96}},
                          {N, N, {20}, {37, 36}, {5}},
                          {N, N, {20}, {48, 72}, {5}},
                          {T, T, {20}, {73, 72}, {5}},
                          {N, N, {3025, 3024}, {2}, {5}},
                          {T, N, {4032, 4033}, {2}, {5}}}) {
    const auto total = [](const std::vector<int64_t>& sizes) {
      int64_t sum = 0;
      for (int64_t s : sizes) sum += s;
      return sum;
    };
    Product<E> x(cut.opa, cut.opb, total(cut.m), total(cut.n), total(cut.k));
    Matrix<E> want = x.c;
    Range terms{}, rows{}, columns{};
    for (int64_t kb : cut.k) {
      terms.size = kb, rows = {};
      for (int64_t mb : cut.m) {
        rows.size = mb, columns = {};
        for (int64_t nb : cut.n) {
          columns.size = nb;
          // Only the first block of terms applies the caller's beta; later ones add to what is
          // there, with beta 1.
          model(x, rows, columns, terms, E(1.3), terms.begin ? E(1) : E(-0.7), want);
          columns.begin += nb;
        }
        rows.begin += mb;
      }
      terms.begin += kb;
    }
    x.run(1.3, -0.7);
    EXPECT_TRUE(x.c.all == want.all) << x.m << 'x' << x.n << 'x' << x.k;
  }
}

// Many columns of A on pages of their own are read from a copy, and short sums meet few columns of
// C at a time.
TYPED_TEST(NoCopy, the_place_of_a_and_c_does_not_matter) {
  using E = TypeParam;
  const int64_t m = 21, n = 40;
  for (const int64_t k : {9, 90}) {
    // The gap makes the leading dimension of far.a exactly 4096 bytes, one page per column. C
    // needs no copying between the two, since beta is zero.
    Product<E> near(N, N, m, n, k), far(N, N, m, n, k, 4096 / sizeof(E) - m);
    near.a.fill([&](int64_t i, int64_t p) { return far.a(i, p); });
    near.b = far.b;
    near.run(1, 0);
    far.run(1, 0);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) EXPECT_EQ(near.c(i, j), far.c(i, j));
  }
}

TYPED_TEST(NoCopy, scalars_and_empty_sums) {
  using E = TypeParam;
  const E nan = poison<E>();
  const auto constant = [](Op op, int64_t k, E alpha, E beta, E old) {
    const Array<E> poisoned(100);
    Array<E> c(4, old);
    // An empty sum gets null operands, so they must not be read.
    const E* const operand = k ? poisoned.data() : nullptr;
    gemm_no_copy<E>({op, N, 2, 2, k, alpha, operand, 9, operand, 9, beta, c.data(), 2});
    for (const E& x : c) EXPECT_TRUE(same_bits(x, c[0]));
    return c[0];
  };
  for (Op op : {N, T}) {
    // A zero alpha of either sign must leave the poisoned operands out, and a zero beta of either
    // sign the old C. With k = 0 even an infinite alpha has no effect, while a NaN in either
    // scalar must reach C.
    EXPECT_EQ(constant(op, 3, 0, 2, 5), 10);
    EXPECT_EQ(constant(op, 3, -E(0), 1, 5), 5);
    EXPECT_EQ(constant(op, 0, std::numeric_limits<E>::infinity(), 2, 5), 10);
    EXPECT_TRUE(same_bits(constant(op, 0, 1, -E(0), nan), E(0)));
    EXPECT_TRUE(std::isnan(constant(op, 3, nan, 0, 5)));
    EXPECT_TRUE(std::isnan(constant(op, 3, 0, nan, 5)));
  }
  Product<E> x(N, N, 5, 5, 5);
  x.c.fill([=](auto...) { return nan; });
  x.run(1, -E(0));
  for (int64_t j = 0; j < 5; ++j)
    for (int64_t i = 0; i < 5; ++i) EXPECT_TRUE(std::isfinite(x.c(i, j)));
}

QEL_REAL_ROUTINE(map_thread, qel_blas_avx2_, gemm_map_thread_to_kernel)
QEL_REAL_ROUTINE(initialize_kernel_info, qel_blas_avx2_, gemm_initialize_kernel_info)

// The core library comes this way for a thread of kind 5.
TYPED_TEST(NoCopy, is_the_driver_of_its_mode) {
  using E = TypeParam;
  uint32_t thread[22] = {};
  thread[21] = 5;
  blk_info blocking;
  // The order matters: map_thread fills blocking, initialize_kernel_info reads it to fill info,
  // and only then is info.driver there to call.
  map_thread<E>(thread, &blocking);
  for (const auto& [opa, opb] : {std::pair{N, N}, {N, T}, {T, N}, {T, T}}) {
    Product<E> x(opa, opb, 21, 13, 9), y = x;
    const GemmMatDesc a = describe(x.a.data(), x.m, x.k, x.a.ld, opa),
                      b = describe(x.b.data(), x.k, x.n, x.b.ld, opb),
                      c = describe(x.c.data(), x.m, x.n, x.c.ld);
    GemmOpDesc<E> op{.alpha = 2, .beta = -1, .op = Operation::gemm};
    kernel_info<E> info;
    initialize_kernel_info<E>(&op, &a, &b, nullptr, &blocking, &info);
    EXPECT_FALSE(info.pack_a || info.pack_b);
    info.driver(&op, &a, &b, &c, nullptr, &info);
    y.run(2, -1);
    EXPECT_TRUE(x.c.all == y.c.all);
  }
}

// A register that the rows do not fill must raise nothing that the rows themselves do not.
TYPED_TEST(NoCopy, idle_lanes_raise_no_exception) {
  using E = TypeParam;
  for (Op op : {N, T})
    for (int64_t m = 1; m < 2 * 32 / int64_t{sizeof(E)}; ++m) {
      Product<E> x(op, N, m, 7, 5);
      x.a.fill([](auto...) { return 1; });
      // Ones times infinity are valid, but a lane filled with zero would compute 0 * infinity and
      // raise FE_INVALID.
      x.b.fill([](auto...) { return std::numeric_limits<E>::infinity(); });
      std::feclearexcept(FE_ALL_EXCEPT);
      x.run(1, 1);
      EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << m;
    }
}

}  // namespace
}  // namespace qel::test
