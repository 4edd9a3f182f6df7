// The bits of products and solves with many columns: every sum follows the plan that its table
// gives.

#include "spblas/solves.hpp"
#include "tests/spblas/classic.hpp"

namespace qel::test {
namespace {

using namespace qel::spblas;

// What a plan says, one term after the other: add(sum, i, fused, in_round) adds term i.
template <class T, class Add>
T planned_sum(const SumPlan& plan, int64_t n, T total, const Add& add) {
  // The index runs on through all stages, so each takes whole rounds from where the one before it
  // stopped. With steps of 16 and 4 and n = 23, terms 0 to 15 go to the first stage, 16 to 19 to
  // the second, and 20 to 22 are added one by one.
  int64_t i = 0;
  for (const Stage& stage : plan.stages) {
    // A step of 0 has to be skipped here, as the loop over rounds would never move on.
    if (stage.step == 0 || n - i < stage.step) continue;
    std::vector<T> sums(stage.accumulators * stage.lanes);
    // The total so far goes into lane 0 of the first accumulator and is rounded together with that
    // lane's terms; adding it after the joins would give other bits.
    sums[0] = total;
    for (; n - i >= stage.step; i += stage.step)
      for (int k = 0; k < stage.step; ++k) {
        // A group fills the lanes of one accumulator, and groups go round the accumulators in a
        // circle. With 4 lanes, 2 accumulators and a step of 16, term 9 is in group 2, hence
        // accumulator 0, lane 1, which is sums[1].
        const int group = k / stage.lanes;
        T& sum = sums[group % stage.accumulators * stage.lanes + k % stage.lanes];
        sum = add(sum, i + k, (stage.fused >> group & 1) != 0, true);
      }
    const auto join = [&](int to, int from, int width) {
      for (int lane = 0; lane < width; ++lane)
        sums[to + lane] = sums[to + lane] + sums[from + lane];
    };
    // The order of the joins shows in the last bits. In turn, four accumulators give ((a0 + a1) +
    // a2) + a3; otherwise gap 1 makes a0 + a1 and a2 + a3, and gap 2 adds those two.
    if (stage.in_turn)
      for (int a = 1; a < stage.accumulators; ++a) join(0, a * stage.lanes, stage.lanes);
    else
      for (int gap = 1; gap < stage.accumulators; gap *= 2)
        for (int a = 0; a + gap < stage.accumulators; a += 2 * gap)
          join(a * stage.lanes, (a + gap) * stage.lanes, stage.lanes);
    // The upper half of the lanes is folded onto the lower until one is left: four lanes give (s0
    // + s2) + (s1 + s3).
    for (int width = stage.lanes / 2; width > 0; width /= 2) join(0, width, width);
    total = sums[0];
  }
  // Terms behind the last whole round pass in_round = false, because callers may order or group
  // the factors differently there.
  for (; i < n; ++i) total = add(total, i, plan.rest == Rest::fused, false);
  return total;
}
// The order of the factors counts as well as the fma: a fused complex product can round its
// imaginary part differently when lead and other are exchanged.
template <class T>
T joined(T sum, T lead, T other, bool fused) {
  return fused ? add_product<true>(sum, lead, other) : add_product<false>(sum, lead, other);
}

constexpr int64_t m = 71, columns = 23;  // panels of several widths

// Dense operands with m rows; element (r, j) as the kernel's layout has it.
template <class T, class Int>
struct Operands {
  // The order of the members matters: the initializers of b, c and ld read kernel and n, which
  // therefore have to be declared first.
  KernelName kernel;
  Int n = columns;
  std::vector<T> b = std::vector<T>(m * n), c = b;
  Int first = 1, size = m, ld = kernel.by_columns ? size : n, shift = 0;

  // The generator comes by value and the elements are drawn in the order of (r, j) whatever the
  // layout. Operands built from equal generators thus hold the same numbers in both layouts.
  Operands(KernelName kernel, Random random, Int n = columns) : kernel(kernel), n(n) {
    for (auto* x : {&b, &c})
      for (int64_t r = 0; r < m; ++r)
        for (int64_t j = 0; j < n; ++j) (*x)[at(r, j)] = random.value<T>();
  }
  int64_t at(int64_t r, int64_t j) const { return kernel.by_columns ? r + j * m : r * n + j; }

  void multiply(const Stored<T, Int>& a, T alpha, T beta) {
    // The range counts rows of the matrix only for general, untransposed products with operands by
    // rows, and columns of the operands otherwise. Its end is chosen here so that it covers all 71
    // rows or all n columns.
    const bool takes_rows = kernel.shape() == 'g' && !kernel.transposed() && !kernel.by_columns;
    const auto f =
        find<void(QEL_CSR_MMOUT_PAR(T, Int))>(kernel.export_name<T, Int>("csr", "mmout_par"));
    f(&first, takes_rows ? &size : &n, &size, &n, &size, &alpha, a.val.data(), a.indx.data(),
      a.begin.data(), a.end.data(), b.data(), &ld, c.data(), &ld, &beta);
  }
  // Works in place: c holds the right-hand sides before the call and the solutions after it, so
  // callers copy c first.
  void solve(const Stored<T, Int>& a) {
    const auto f =
        find<void(QEL_CSR_SMOUT_PAR(T, Int))>(kernel.export_name<T, Int>("csr", "smout_par"));
    f(&first, &n, &size, &n, nullptr, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(),
      c.data(), &ld, &shift);
  }
};

// A matrix whose last row holds n entries left of the diagonal, or the first one as many right of
// it.
template <class T>
std::vector<Entry<T>> one_row(int64_t n, bool upper, Random& random) {
  std::vector<Entry<T>> entries;
  // Entry i is term i of the sum. The upper row ends at column m - 1, so n = 3 gives columns 68,
  // 69 and 70. n has to stay below m, or the row would reach the diagonal.
  for (int64_t i = 0; i < n; ++i)
    entries.push_back({upper ? 0 : m - 1, upper ? m - n + i : i, random.value<T>()});
  return entries;
}

template <class Width>
class CsrOrders : public testing::Test {};
TYPED_TEST_SUITE(CsrOrders, Widths);

// Entry by entry onto beta * c, also in rows that are longer than any buffer.
TYPED_TEST(CsrOrders, of_general_products_by_rows_follow_the_entries) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    const T alpha = random.value<T>(), beta = random.value<T>();
    // The lengths include an empty row, odd ones with an entry left over, and 256 and 600, where
    // the 71 columns have to repeat. The numbers of columns lie on both sides of 4 and 16, where
    // the order changes for some types.
    for (const int64_t length : {0, 1, 2, 5, 19, 256, 600})
      for (const Int n : {1, 4, 5, 16, 17}) {
        std::vector<Entry<T>> entries;
        for (int64_t i = 0; i < length; ++i)
          entries.push_back({2, random.integer(0, m - 1), random.value<T>()});
        const Stored<T, Int> a(m, 1, 0, entries, 0);
        Operands<T, Int> dense({"ng__", 1, false}, random, n);
        const auto old = dense.c;
        dense.multiply(a, alpha, beta);
        const RowOrder order = general_row_order<T, Int>(is_special<T>(n));
        for (int64_t j = 0; j < n; ++j) {
          T want = scaled(old[dense.at(2, j)], beta);
          for (int64_t i = 0; i < length; ++i) {
            const T x = dense.b[dense.at(entries[i].column, j)], value = scaled(a.val[i], alpha);
            // Entries go in pairs, each half with its own choice of fma, and one left without a
            // partner is always fused. For length 5, entries 0 and 2 follow order.first, 1 and 3
            // order.second, and 4 is fused.
            const bool last = i + 1 == length && i % 2 == 0;
            const bool fused = last || (i % 2 == 0 ? order.first : order.second);
            want = order.x_leads ? joined(want, x, value, fused) : joined(want, value, x, fused);
          }
          ASSERT_TRUE(dense.c[dense.at(2, j)] == want) << length << ' ' << n << ' ' << j;
        }
      }
  });
}

TYPED_TEST(CsrOrders, of_triangular_products_follow_their_plan) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    const T other = random.value<T>(), beta = random.value<T>();
    for (const std::string letters : {"ntln", "ntlu", "stln"})
      for (const bool by_columns : {false, true})
        for (const int base : {0, 1})
          for (int64_t n = 0; n <= 40; ++n) {
            // A general alpha and exactly 1 alternate in runs of four lengths, so both meet short
            // and long rows.
            const T alpha = n % 8 < 4 ? other : T{1};
            const bool conjugated = letters[0] == 's', unit = letters[3] == 'u';
            if (conjugated && !Complex<T>) continue;
            const Stored<T, Int> a(m, base, 0, one_row<T>(n, false, random), 0);
            Operands<T, Int> dense({letters, base, by_columns}, random);
            const auto old = dense.c;
            dense.multiply(a, alpha, beta);
            for (int64_t j = 0; j < columns; ++j) {
              // Where alpha goes in decides the rounding. Complex terms, and real ones fused
              // within a round, scale the value first and let x lead. Other real terms compute
              // value * x first and multiply that by alpha as they are added.
              const auto add = [&](T sum, int64_t i, bool fused, bool in_round) {
                const T value = conjugated ? conj(a.val[i]) : a.val[i], x = dense.b[dense.at(i, j)];
                return Complex<T> || (in_round && fused)
                           ? joined(sum, x, scaled(value, alpha), fused)
                           : joined(sum, alpha, mul(value, x), fused);
              };
              const int64_t at = dense.at(m - 1, j);
              T want = planned_sum(row_order<T, Int>(by_columns, base, conjugated), n,
                                   scaled(old[at], beta), add);
              // The implied diagonal comes last, as a term of its own after the stored entries.
              if (unit) want = add_scaled(want, dense.b[at], alpha);
              ASSERT_TRUE(dense.c[at] == want)
                  << letters << base << ' ' << by_columns << ' ' << n << ' ' << j;
            }
          }
  });
}

// With many columns and with one, as svout_seq takes it.
TYPED_TEST(CsrOrders, of_upper_solves_follow_their_plan) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const std::string letters : {"ntuu", "stuu"})
      for (const int base : {0, 1})
        for (int64_t n = 0; n < m; ++n) {
          const bool conjugated = letters[0] == 's';
          if (conjugated && !Complex<T>) continue;
          const Stored<T, Int> a(m, base, 0, one_row<T>(n, true, random), 0);
          Operands<T, Int> dense({letters, base}, random);
          // Rows 1 to 70 are empty and their diagonal is one, so their solutions equal their
          // right-hand sides. That is why row 0 can be predicted from the old c alone.
          const auto old = dense.c;
          dense.solve(a);
          const auto want = [&](Columns kind, int64_t j) {
            const auto add = [&](T sum, int64_t i, bool fused, bool in_round) {
              const T value = conjugated ? conj(a.val[i]) : a.val[i],
                      x = old[dense.at(m - n + i, j)];
              // The value leads only within whole rounds and when it is not conjugated.
              return in_round && !conjugated ? joined(sum, value, x, fused)
                                             : joined(sum, x, value, fused);
            };
            const SumPlan plan = upper_sum<T, Int>(kind, base);
            T sum{};
            // Rows shorter than lanes_from leave the plan altogether, its rest included, and are
            // summed without any fma.
            if (n >= lanes_from<T>(kind, plan))
              sum = planned_sum(plan, n, sum, add);
            else  // one vector begins with the last
              for (int64_t i = 0; i < n; ++i)
                sum = add(sum, kind == Columns::one ? n - 1 - i : i, false, false);
            // The products are gathered from zero and subtracted once, which rounds differently
            // from subtracting each in turn.
            return old[dense.at(0, j)] - sum;
          };
          for (int64_t j = 0; j < columns; ++j)
            ASSERT_TRUE(dense.c[dense.at(0, j)] ==
                        want(base ? Columns::separate : Columns::adjacent, j))
                << letters << base << ' ' << n << ' ' << j;

          // Column 0 once more as a single vector, taken from old because dense.c holds solutions
          // by now.
          std::vector<T> x(m);
          for (int64_t r = 0; r < m; ++r) x[r] = old[dense.at(r, 0)];
          const auto solve = find<void(QEL_CSR_SVOUT_SEQ(T, Int))>(
              dense.kernel.template export_name<T, Int>("csr", "svout_seq"));
          solve(&dense.size, nullptr, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(),
                x.data());
          ASSERT_TRUE(x[0] == want(Columns::one, 0)) << letters << base << ' ' << n;
        }
  });
}

// Columns of C get the bits that one vector would get, and transposed products the same in both
// layouts.
TYPED_TEST(CsrOrders, agree_between_layouts_and_vectors) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    const T alpha = random.value<T>(), beta = random.value<T>();
    std::vector<Entry<T>> entries;
    // Row r gets r entries at random columns, which may repeat and come in any order. None lies
    // right of the diagonal, so the lower triangular names below use them all.
    for (int64_t r = 0; r < m; ++r)
      for (int64_t i = 0; i < r; ++i)
        entries.push_back({r, random.integer(0, r), random.value<T>()});
    const Stored<T, Int> a(m, 0, 0, entries, 0);
    for (const std::string letters : {"ng__", "sg__", "tg__", "cg__", "ttln", "ctln"}) {
      if (!Complex<T> && (letters[0] == 's' || letters[0] == 'c')) continue;
      const KernelName vector{letters, 0, false}, by_columns{letters, 0, true};
      Operands<T, Int> dense(by_columns, Random(7)), other(vector, Random(7));
      dense.multiply(a, alpha, beta);
      if (vector.transposed()) {
        other.multiply(a, alpha, beta);
      } else {
        // This skips the comparison too, so for these types only the transposed names are checked.
        if (std::same_as<T, double> && sizeof(Int) == 4) continue;  // has an order of its own
        const auto multiply =
            find<void(QEL_CSR_MVOUT_PAR(T, Int))>(vector.export_name<T, Int>("csr", "mvout_par"));
        // The operands lie by rows, so each column is copied into contiguous vectors and its
        // result is put back in place.
        for (int64_t j = 0; j < columns; ++j) {
          std::vector<T> x(m), y(m);
          for (int64_t r = 0; r < m; ++r)
            x[r] = other.b[other.at(r, j)], y[r] = other.c[other.at(r, j)];
          multiply(&other.first, &other.size, &other.size, &other.size, &alpha, a.val.data(),
                   a.indx.data(), a.begin.data(), a.end.data(), x.data(), y.data(), &beta);
          for (int64_t r = 0; r < m; ++r) other.c[other.at(r, j)] = y[r];
        }
      }
      for (int64_t r = 0; r < m; ++r)
        for (int64_t j = 0; j < columns; ++j)
          ASSERT_TRUE(dense.c[dense.at(r, j)] == other.c[other.at(r, j)])
              << letters << ' ' << r << ' ' << j;
    }
  });
}

// For each of seven values beside a diagonal '!' where it leads its product with another number,
// else '.': the imaginary part shows it.
template <class T, class Int>
std::string leading(const KernelName& kernel, const std::string& work) {
  // The imaginary part of value * x is (1 + e)(1 - e) - 1, exactly -e * e. If the first product is
  // rounded on its own it becomes 1 and the part is 0; inside the fma, -e * e survives. In single
  // precision e * e is 0x1p-26, too small to change 1.
  constexpr Real<T> e = std::same_as<T, ComplexFloat> ? 0x1p-13 : 0x1p-28;
  // x has its one nonzero element at the row that holds the seven values. Each result of a
  // transposed kernel thus gets a single product, and no other term hides its rounding.
  const int64_t own = kernel.letters[2] == 'u' ? 0 : 7;
  const T value{1 + e, -1};
  std::vector<Entry<T>> entries;
  for (int64_t r = 0; r < m; ++r)
    for (int64_t c = 0; c < m; ++c)
      if (r == c && kernel.letters[3] == 'n')
        entries.push_back({r, c, T{1}});
      else if (r == own && c != own && c < 8)
        entries.push_back({r, c, kernel.conjugated() ? conj(value) : value});
  const Stored<T, Int> a(m, kernel.base, 0, entries, 0);
  Operands<T, Int> dense(kernel, Random(), 1);
  std::vector<T>& x = work == "mmout_par" ? dense.b : dense.c;
  x.assign(m, T{});
  x[own] = {1, 1 - e};
  if (work == "mmout_par")
    dense.multiply(a, T{1}, T{});
  else if (work == "smout_par")
    dense.solve(a);
  else
    find<void(QEL_CSR_SVOUT_SEQ(T, Int))>(kernel.export_name<T, Int>("csr", work))(
        &dense.size, nullptr, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(), x.data());
  std::string marks;
  for (int64_t i = 0; i < 8; ++i)
    if (i != own) marks += dense.c[i].im == 0 ? '.' : '!';
  return marks;
}

// In single precision the whole groups of a row go another way than what is left of it.
TYPED_TEST(CsrOrders, of_transposed_triangles_let_the_stated_factors_lead) {
  using Int = TypeParam;
  constexpr bool wide = sizeof(Int) == 8;
  // Position i stands for the i-th of the seven values. They split into four and three: rest marks
  // the three behind a group at the front, last a group of four at the end, and odd the seventh
  // value alone.
  const std::string none = ".......", all = "!!!!!!!", first = "!!!!...", last = "...!!!!",
                    rest = "....!!!", odd = "......!";
  struct Case {
    const char* letters;
    int base;
    std::string solve, solves, by_rows, by_columns;
  };
  const auto narrow = [=](const std::string& marks) { return wide ? none : marks; };
  for (const Case& c : {Case{"ttln", 0, last, none, none, none},
                        {"ttln", 1, last, none, none, none},
                        {"ttlu", 0, wide ? first : none, last, narrow(rest), rest},
                        {"ttlu", 1, last, narrow(last), narrow(rest), rest},
                        {"ttun", 0, wide ? first : none, none, none, none},
                        {"ttuu", 1, wide ? first : none, none, narrow(rest), rest},
                        {"ctln", 0, narrow(last), none, none, none},
                        {"ctlu", 0, none, last, narrow(odd), rest},
                        {"ctlu", 1, narrow(last), narrow(last), narrow(rest), rest},
                        {"ctuu", 0, none, none, narrow(odd), rest}}) {
    const KernelName kernel{c.letters, c.base}, by_rows{c.letters, c.base, false},
        by_columns{c.letters, c.base, true};
    EXPECT_EQ((leading<ComplexFloat, Int>(kernel, "svout_seq")), c.solve) << c.letters << c.base;
    EXPECT_EQ((leading<ComplexFloat, Int>(kernel, "smout_par")), c.solves) << c.letters << c.base;
    EXPECT_EQ((leading<ComplexFloat, Int>(by_rows, "mmout_par")), c.by_rows) << c.letters << c.base;
    EXPECT_EQ((leading<ComplexFloat, Int>(by_columns, "mmout_par")), c.by_columns)
        << c.letters << c.base;
    for (const char* work : {"svout_seq", "smout_par", "mmout_par"})
      EXPECT_EQ((leading<ComplexDouble, Int>(kernel, work)), all) << c.letters << c.base << work;
  }
}

// (1 + e)(1 - e) = 1 - e * e is rounded to 1 unless it is fused onto y = -1.
TYPED_TEST(CsrOrders, of_transposed_triangles_round_what_a_unit_diagonal_adds) {
  using Int = TypeParam;
  // The matrix has no entries, so only the implied diagonal adds alpha * b to c. This is fused
  // just for operands by rows with 32-bit integers, where -0x1p-56 remains.
  for (const bool by_columns : {false, true}) {
    Operands<double, Int> dense({"ttlu", 0, by_columns}, Random(), 1);
    dense.b[0] = 1 - 0x1p-28, dense.c[0] = -1;
    dense.multiply(Stored<double, Int>(m, 0, 0, {}, 0), 1 + 0x1p-28, 1);
    EXPECT_EQ(dense.c[0], by_columns || sizeof(Int) == 8 ? 0 : -0x1p-56) << by_columns;
  }
}

// The first row times B, whose columns are all alike; its last element.
template <class T, class Int>
T first_row(const std::string& letters, const std::vector<T>& values, const std::vector<T>& x,
            Int n = 1, bool by_columns = false) {
  // Triangular rows begin at column 1, beside the implied diagonal, general ones at column 0. For
  // a triangle x therefore needs one element more than values, or an entry would meet a random row
  // of b.
  std::vector<Entry<T>> entries;
  for (size_t i = 0; i < values.size(); ++i)
    entries.push_back({0, int64_t(i + (letters[1] != 'g')), values[i]});
  const Stored<T, Int> a(m, 0, 0, entries, 0);
  Operands<T, Int> dense({letters, 0, by_columns}, Random(), n);
  for (size_t i = 0; i < x.size(); ++i)
    for (Int j = 0; j < n; ++j) dense.b[dense.at(i, j)] = x[i];
  dense.multiply(a, T{1}, T{});
  return dense.c[dense.at(0, n - 1)];
}

// 1 + e squared is 1 + 2e when it is rounded, and keeps its e * e in an fma.
TEST(CsrOrder, of_general_rows_depend_on_the_number_of_columns) {
  // Here x * x is 1 + 0x1p-11 + 0x1p-24. The last part is half a unit of the rounded product, and
  // the tie to even drops it.
  const float x = 1 + 0x1p-12f;
  const std::vector<float> values{1, x}, elements{-1, x};
  EXPECT_EQ((first_row<float, int64_t>("ng__", values, elements, 16)), 0x1p-11f);
  EXPECT_EQ((first_row<float, int64_t>("ng__", values, elements, 17)), 0x1p-11f + 0x1p-24f);
  // The imaginary part adds x * (1 + 0x1p-11), which is exact, and x * x. With x * x rounded
  // first, 0x1p-23 is left above im, a tie that goes down. With x * x inside the fma it is 0x1p-23
  // + 0x1p-24, three quarters of the spacing, and goes up.
  const std::vector<ComplexFloat> value{{x, x}}, element{{x, 1 + 0x1p-11f}};
  const float im = 2 + 0x1p-10f + 0x1p-12f;
  EXPECT_EQ((first_row<ComplexFloat, int64_t>("ng__", value, element, 5)).im, im);
  EXPECT_EQ((first_row<ComplexFloat, int64_t>("ng__", value, element, 4)).im, im + 0x1p-22f);
}

TEST(CsrOrder, of_triangles_lose_what_is_small_where_stated) {
  // Added to 1 singly, each 0x1p-53 is lost; summed first, they make 0x1p-52. Beside 1e16 a 1 is
  // lost as well: in order, large gives 1, but 2 if 1e16 and -1e16 cancel in a sum apart from the
  // ones.
  const std::vector<double> tiny{0x1p-53, 0x1p-53}, ones(5, 1), large{1e16, 1, -1e16, 1};
  EXPECT_EQ((first_row<double, int64_t>("ntuu", tiny, ones)), 1 + 0x1p-52);
  EXPECT_EQ((first_row<double, int64_t>("nsuu", tiny, ones)), 1 + 0x1p-52);
  EXPECT_EQ((first_row<double, int64_t>("nsuu", tiny, ones, 1, true)), 1);
  EXPECT_EQ((first_row<double, int64_t>("ntuu", large, {0, 1, 1, 1, 1})), 2);
  EXPECT_EQ((first_row<double, int64_t>("ntuu", large, {0, 1, 1, 1, 1}, 1, true)), 1);
  // The 1 at position 4 survives only if 1e16 and -1e16, at 0 and 8, cancel before it joins them;
  // a plain sum in order would give 0.
  std::vector<double> apart(16), one(17, 1);
  apart[0] = 1e16, apart[4] = 1, apart[8] = -1e16, one[0] = 0;
  EXPECT_EQ((first_row<double, int64_t>("ntuu", apart, one, 1, true)), 1);
}

template <class Int>
double first_solved() {
  std::vector<Entry<double>> entries;
  // The other rows are empty, so row 0 sums right[1] to right[8] unchanged.
  for (int64_t i = 1; i <= 8; ++i) entries.push_back({0, i, 1});
  Operands<double, Int> dense({"ntuu", 0}, Random());
  const double right[] = {0, 1e16, 1, 1, 1, -1e16, 1, 1, 1};
  for (int64_t r = 0; r < 9; ++r) dense.c[dense.at(r, 0)] = right[r];
  dense.solve(Stored<double, Int>(m, 0, 0, entries, 0));
  return dense.c[0];
}
TEST(CsrOrder, of_upper_solves_depend_on_the_width_of_integers) {
  // In order, three ones vanish beside 1e16 and three remain, so the sum is 3. In four lanes 1e16
  // and -1e16 share lane 0 and all six ones remain. The solution is 0 minus the sum.
  EXPECT_EQ(first_solved<int64_t>(), -3);
  EXPECT_EQ(first_solved<int32_t>(), -6);
}

}  // namespace
}  // namespace qel::test
