// Skylines and the small helpers of the classic kernels.

#include "tests/spblas/classic.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// The parameter is the integer type in which the kernels take their counts, offsets and flags.
// Element types are chosen inside each test.
template <class Width>
class Skyline : public testing::Test {};
TYPED_TEST_SUITE(Skyline, Widths);

// Rows (2), (1 3), (4 0 5), (1 2) of a lower triangle times 1 to 4, or solved for these.
TYPED_TEST(Skyline, multiplies_and_solves) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    // Each row is stored from its first entry up to the diagonal, so the zero inside (4 0 5) takes
    // a place too. The numbers are small integers, which keeps the results exact even in float and
    // lets them be compared with ==.
    const T val[] = {T{2}, T{1}, T{3}, T{4}, T{0}, T{5}, T{1}, T{2}};
    const Int m = 4, n = 2, ldb = 4, ldc = 5;
    Array<T> b(8);  // the second column is twice the first
    b.fill([](int64_t i) { return T{Real<T>(i < 4 ? i + 1 : 2 * (i - 3))}; });
    for (Int base : {0, 1}) {
      // One offset for the start of each row and one for the end: with base 0, row 2 has the
      // entries 3 to 5 of val. val does not move when base is 1, so offsets have to be taken
      // relative to pntr[0].
      const Int pntr[] = {base, Int(base + 1), Int(base + 3), Int(base + 6), Int(base + 8)};
      // Runs a product with alpha 2 on a c full of 10 and checks that it was added, not stored.
      // `want` belongs to the vector 1 to 4, and column j has j + 1 times that: a want of 7 must
      // give 24 and 38.
      const auto expect = [&](std::array<int, 4> want, const char* what, auto call) {
        Matrix<T> c(m, n, ldc, T{10});
        call(T{2}, val, pntr, b.data(), &ldb, c.data(), &ldc);
        for (int j = 0; j < 2; ++j)
          for (int i = 0; i < 4; ++i)
            EXPECT_TRUE(c(i, j) == T{Real<T>(10 + 2 * (j + 1) * want[i])}) << what << ' ' << i;
      };
      for (Int first : {0, 1})
        for (Int second : {0, 1}) {
          // The result depends only on whether the two flags agree. If they do, the triangle acts
          // as it is written, and row 2 gives 4 * 1 + 5 * 3 = 19. If not, it acts transposed, and
          // row 0 gives 2 * 1 + 1 * 2 + 4 * 3 = 16.
          const bool rows = first == second;
          // With a zero flag a product leaves the diagonal out altogether: row 1 is 1 * 1 = 1,
          // where a diagonal of ones would give 3.
          for (Int diagonal : {0, 1})
            expect(diagonal ? rows ? std::array{2, 7, 19, 11} : std::array{16, 6, 19, 8}
                   : rows ? std::array{0, 1, 4, 3}
                            : std::array{14, 0, 4, 0},
                   "triangle", [&](T alpha, auto... rest) {
                     kernel<T, Int, void(QEL_SKYMMGK(T, Int))>("skymmgk")(
                         &first, nullptr, &m, &n, &second, &diagonal, &alpha, rest...);
                   });
          // The triangle minus its transpose, without the stored diagonal: row 0 is 0 - (1 * 2 + 4
          // * 3) = -14. Flags that differ turn every sign.
          expect(rows ? std::array{-14, 1, 0, 3} : std::array{14, -1, 0, -3}, "skew",
                 [&](T alpha, auto... rest) {
                   kernel<T, Int, void(QEL_SKYMMKK(T, Int))>("skymmkk")(&first, nullptr, &m, &n,
                                                                        &second, &alpha, rest...);
                 });
          const auto solve = kernel<T, Int, void(QEL_SKYSVK(T, Int))>("skysvk");
          for (Int diagonal : {0, 1}) {
            // Right-hand sides that have the solution 1 to 4. Here a zero flag stands for a
            // diagonal of ones, unlike in the products: row 1 is 1 * 1 + 1 * 2 = 3.
            const std::array<int, 4> right =
                diagonal ? rows ? std::array{2, 7, 19, 11} : std::array{16, 6, 19, 8}
                : rows ? std::array{1, 3, 7, 7}
                         : std::array{15, 2, 7, 4};
            T x[4];
            for (int i = 0; i < 4; ++i) x[i] = T{Real<T>(right[i])};
            // x is the right-hand side before the call and the solution after it, to be compared
            // with the first column of b.
            solve(&first, nullptr, &second, &diagonal, &m, val, pntr, x);
            for (int i = 0; i < 4; ++i) EXPECT_TRUE(x[i] == b[i]) << i << rows << diagonal;
          }
        }
      // One triangle stands for both halves, so no flag gives a direction. Row 0 is 2 * 1 + 1 * 2
      // + 4 * 3 = 16, or 14 without the diagonal.
      for (Int diagonal : {0, 1})
        expect(diagonal ? std::array{16, 7, 23, 11} : std::array{14, 1, 8, 3}, "symmetric",
               [&](T alpha, auto... rest) {
                 kernel<T, Int, void(QEL_SKYMMSK(T, Int))>("skymmsk")(nullptr, &m, &n, &diagonal,
                                                                      &alpha, rest...);
               });
    }
  });
}

// Nothing is conjugated, and the square of a large diagonal does not overflow.
TYPED_TEST(Skyline, solves_with_complex_diagonals) {
  using Int = TypeParam;
  const Int zero = 0, one = 1, m = 2, pntr[] = {0, 1, 3};
  // 2e30i / (1e30 + 1e30i) is 1 + i, but the square of 1e30 is beyond float. Then (-2 + i) - 2i *
  // (1 + i) = -i, and -i / i = -1. A conjugated entry would change these numbers.
  const ComplexFloat val[] = {{1e30f, 1e30f}, {0, 2}, {0, 1}};
  ComplexFloat x[] = {{0, 2e30f}, {-2, 1}};  // (1 + i, 1)
  kernel<ComplexFloat, Int, void(QEL_SKYSVK(ComplexFloat, Int))>("skysvk")(&zero, nullptr, &zero,
                                                                           &one, &m, val, pntr, x);
  EXPECT_TRUE((x[0] == ComplexFloat{1, 1}));
  EXPECT_TRUE((x[1] == ComplexFloat{-1, 0})) << x[1].re << ' ' << x[1].im;
}

TYPED_TEST(Skyline, scalars_vectors_and_memory) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    T x = poison<T>();
    const auto check = kernel<T, Int, void(const T*, Int*)>("zerocheck");
    Int flag = 5;
    // A NaN is not zero and raises the flag. The negative zero further down counts as zero and has
    // to set the flag back from 1 to 0.
    check(&x, &flag);
    EXPECT_EQ(flag, 1);
    kernel<T, Int, void(T*)>("ones")(&x);
    kernel<T, Int, void(T*)>("neones")(&x);
    EXPECT_TRUE(same_bits(x, -T{1}));
    x = -T{};
    check(&x, &flag);
    EXPECT_EQ(flag, 0);

    Array<T> some(5, T{3});
    const Int n = 4;
    kernel<T, Int, void(T*, const Int*)>("zeros")(some.data(), &n);
    EXPECT_TRUE(same_bits(some[3], T{}) && some[4] == T{3});

    const auto update = kernel<T, Int, void(QEL_MATCOPY(T, Int))>("matcopy");
    for (const Int m : {0, 3, 21})
      for (const T& beta : {T{}, -T{}, T{2}}) {
        const Int ld = m + 3, lda = m + 1;
        Random random;
        const Matrix<T> a(m, n, lda, random);
        // b becomes a + beta * b. With a zero beta of either sign b must not be read, so it starts
        // as poison; otherwise 2 * 5 is the 10 that is expected on top of a.
        Matrix<T> b(m, n, ld, is_zero(beta) ? poison<T>() : T{5});
        update(&m, &n, b.data(), &ld, a.data(), &lda, &beta);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i)
            EXPECT_TRUE(b(i, j) == (is_zero(beta) ? a(i, j) : a(i, j) + T{10}));
      }
  });
  // Blocks are counted as a difference, so those that were live before do not matter.
  const int64_t live = qel_core_live_blocks(), none = 0, bytes = 100;
  const auto allocate = find<void*(const int64_t*)>(build<Int>() + "spmalloc");
  EXPECT_EQ(allocate(&none), nullptr);
  void* block = allocate(&bytes);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 128, 0u);
  EXPECT_EQ(qel_core_live_blocks(), live + 1);
  find<void(void**)>(build<Int>() + "spfree")(&block);
  // The pointer is passed by address but keeps its value, so it must not be used after this.
  EXPECT_NE(block, nullptr);
  EXPECT_EQ(qel_core_live_blocks(), live);
}

// Rows that add up by themselves: whole rounds of parts go to running sums in turn, then the sums
// are joined, then the other parts follow.
template <class T>
struct RowSum {
  // Part p goes to sum p % sums, and sum 0 begins with the old value of the row. The order in
  // `join` is part of the result, because each addition rounds.
  size_t round, sums;
  T (*join)(const T* s);
};
template <class T>
RowSum<T> row_sum(bool upper) {
  if (upper) return {4, 4, [](const T* s) { return ((s[0] + s[1]) + s[2]) + s[3]; }};
  if constexpr (std::same_as<T, float>)
    return {16, 16, [](const T* s) {
              const auto lane = [=](int i) { return (s[i] + s[i + 4]) + (s[i + 8] + s[i + 12]); };
              return (lane(0) + lane(2)) + (lane(1) + lane(3));
            }};
  // Even parts go to one sum and odd parts to the other. Of 19 parts, 16 are taken in this way,
  // eight for each sum, and the last three are added after the join.
  if constexpr (std::same_as<T, ComplexFloat>)
    return {8, 2, [](const T* s) { return s[0] + s[1]; }};
  if constexpr (std::same_as<T, double>)
    return {8, 8, [](const T* s) {
              return ((s[0] + s[2]) + (s[4] + s[6])) + ((s[1] + s[3]) + (s[5] + s[7]));
            }};
  return {8, 8, [](const T* s) {
            return (((s[0] + s[2]) + s[4]) + s[6]) + (((s[1] + s[3]) + s[5]) + s[7]);
          }};
}

TYPED_TEST(Skyline, adds_partial_vectors_in_the_stated_order) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const Int count : {0, 1, 3, 7, 19})
      for (const Int n : {0, 3, 99, 100, 101}) {
        // Part p is entry p + 1 of the table. Entry 0 stays null: the lower kernel is given table
        // + 1, and the upper one must not read it.
        Array<T> work(n * count, random), start(n, random);
        const T* table[20] = {};
        for (Int p = 0; p < count; ++p) table[p + 1] = work.data() + p * n;
        const auto expect = [&](const char* form, const RowSum<T>* by_row, const Array<T>& y) {
          for (int64_t r = 0; r < n; ++r) {
            T want = start[r];
            int64_t p = 0;
            // From 100 rows on, only the rest behind the last multiple of four adds up by itself:
            // row 100 of 101, and none of 100. The other rows take one part after another, as do
            // rows with fewer parts than a round.
            if (by_row && (n < 100 || r >= n / 4 * 4) && size_t(count) >= by_row->round) {
              T sum[16] = {want};
              for (; size_t(p) < count / by_row->round * by_row->round; ++p)
                sum[p % by_row->sums] += table[p + 1][r];
              want = by_row->join(sum);
            }
            for (; p < count; ++p) want += table[p + 1][r];
            ASSERT_TRUE(y[r] == want) << form << ' ' << count << ' ' << n << ' ' << r;
          }
        };
        // Two of the kernels take one more than the number of parts. A block length of zero lets
        // each part of the upper kernel begin at its first element.
        const Int all = count + 1, first = 1, no_length = 0;
        Array<T> general = start, lower = start, upper = start;
        kernel<T, Int, void(QEL_SPLIT_PAR(T, Int))>("split_par")(&first, &n, &all, &n, work.data(),
                                                                 general.data());
        expect("general", nullptr, general);
        const RowSum<T> lower_order = row_sum<T>(false), upper_order = row_sum<T>(true);
        kernel<T, Int, void(QEL_SPLIT_SYML_PAR(T, Int))>("split_syml_par")(
            &all, &n, &first, nullptr, table + 1, lower.data());
        expect("lower", &lower_order, lower);
        kernel<T, Int, void(QEL_SPLIT_SYMU_PAR(T, Int))>("split_symu_par")(
            &n, &no_length, &count, nullptr, table, upper.data());
        expect("upper", &upper_order, upper);
      }
  });
}

// Which block of the parts is meant: the second of three with two rows each.
TYPED_TEST(Skyline, finds_the_blocks_of_partial_vectors) {
  using Int = TypeParam;
  const Int n = 2, second = 2, last = 4, parts = 3, one = 1, ld = 6;
  const double a[] = {1, 2, 3, 4, 5, 6}, b[] = {10, 20, 30, 40, 50, 60};
  const double* const table[] = {a, b, nullptr};
  double y[6] = {};
  // Block 2 begins at offset 2, and the parts count from the second on: only b[2] and b[3] are
  // added, while a and the null entry are passed over.
  kernel<double, Int, void(QEL_SPLIT_SYML_PAR(double, Int))>("split_syml_par")(&parts, &n, &second,
                                                                               nullptr, table, y);
  EXPECT_TRUE(y[0] == 30 && y[1] == 40 && y[2] == 0);
  // Block 3 of an upper triangle: part 2 begins one block earlier, part 3 here.
  const double* const upper[] = {nullptr, a, b};
  // This adds to what y already holds: 30, then a[2] = 3 and b[0] = 10.
  kernel<double, Int, void(QEL_SPLIT_SYMU_PAR(double, Int))>("split_symu_par")(&n, &n, &second,
                                                                               nullptr, upper, y);
  EXPECT_TRUE(y[0] == 30 + 3 + 10 && y[1] == 40 + 4 + 20 && y[2] == 0);
  double z[6] = {};
  // Rows 2 to 4, counted from one, and a count of two, which means one part: z[1] to z[3] receive
  // a[1] to a[3].
  kernel<double, Int, void(QEL_SPLIT_PAR(double, Int))>("split_par")(&second, &last, &second, &ld,
                                                                     a, z);
  EXPECT_TRUE(z[0] == 0 && z[1] == 2 && z[3] == 4 && z[4] == 0);
  // A count of one means no part at all, so z[1] stays 2.
  kernel<double, Int, void(QEL_SPLIT_PAR(double, Int))>("split_par")(&second, &last, &one, &ld, a,
                                                                     z);
  EXPECT_EQ(z[1], 2);
}

}  // namespace
}  // namespace qel::test
