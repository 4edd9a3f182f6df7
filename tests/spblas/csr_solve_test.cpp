// Every solve of the family: the solution times the matrix that the letters of the name describe
// gives the right-hand side.

#include "kernel_api/spblas.hpp"
#include "tests/spblas/classic.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// The two call operators pick the signature that the shape asks for. Where find yields no kernel,
// nothing is called and x keeps its right-hand side.
template <class T, class Int>
struct Solve : KernelName {
  bool is_diagonal() const { return shape() == 'd'; }

  // In place, for one vector.
  void operator()(T alpha, const Stored<T, Int>& a, T* x) const {
    const Int m = a.begin.size();
    const auto name = export_name<T, Int>("csr", "svout_seq");
    // Only diagonal kernels are given alpha. The others solve for b itself, which expect_solved
    // allows for with a factor of 1.
    if (is_diagonal()) {
      if (const auto f = find<void(QEL_CSR_DIAGONAL_SVOUT_SEQ(T, Int))>(name))
        f(&m, &alpha, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(), x);
    } else if (const auto f = find<void(QEL_CSR_SVOUT_SEQ(T, Int))>(name)) {
      f(&m, nullptr, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(), x);
    }
  }
  // For the columns first to last of many.
  void operator()(Int first, Int last, T alpha, const Stored<T, Int>& a, Matrix<T>& x,
                  Int shift) const {
    // n counts the right-hand sides, which lie in the columns of x or in its rows. first and last
    // select a range of them, counted from 1 with last included.
    const Int m = a.begin.size(), n = by_columns ? x.cols : x.rows, ld = x.ld;
    if (const auto f =
            find<void(QEL_CSR_SMOUT_PAR(T, Int))>(export_name<T, Int>("csr", "smout_par")))
      f(&first, &last, &m, &n, is_diagonal() ? &alpha : nullptr, a.val.data(), a.indx.data(),
        a.begin.data(), a.end.data(), x.data(), &ld, &shift);
  }
};

template <class Width>
class CsrSolve : public testing::Test {};
TYPED_TEST_SUITE(CsrSolve, Widths);

template <class Int, class Check>
void for_all_solves(Check check) {
  for_all_precisions([&]<class T>(T) {
    for (const auto& letters : solve_letters<T>())
      for (int base : {0, 1}) check(Solve<T, Int>{letters, base});
  });
}

// Ascending rows of 1 to 75 entries in both triangles, with NaN for what is not in the matrix. The
// diagonal outweighs the rest.
constexpr int64_t m = 75;
template <class T>
std::vector<Entry<T>> ordered_entries(const KernelName& kernel, Random& random) {
  std::vector<Entry<T>> entries;
  for (int64_t r = 0; r < m; ++r)
    for (int64_t c = 0; c < m; ++c) {
      // The diagonal is stored in every row. Rows with r % 7 == 3 hold nothing else, and the
      // others add the columns where r + c is a multiple of 1 + r % 4: row 3 has one entry, row 4
      // all 75.
      if (c != r && (r % 7 == 3 || (r + c) % (1 + r % 4) != 0)) continue;
      const T random_value = random.value<T>();
      const T value = c == r ? random_value + T{3} : mul(random_value, T{0.0625});
      // NaN spreads through sums and products, so a kernel that uses an element outside its matrix
      // spoils the solution and fails the check.
      entries.push_back({r, c, kernel.counts(r, c) ? value : poison<T>()});
    }
  return entries;
}

// Whether op(A) * x = alpha * b for one vector.
template <class T>
void expect_solved(const KernelName& kernel, const std::vector<Entry<T>>& entries, T alpha,
                   const auto& x, const auto& b) {
  // Gathers op(A) * x in wide numbers, takes off the scaled b and compares what remains with zero.
  // x and b are functions of the index, so that vectors and rows or columns of a matrix can all be
  // passed.
  std::vector<Sum<T>> product(m);
  kernel.elements(m, entries,
                  [&](int64_t i, int64_t j, T value) { product[i].add(wide(value) * wide(x(j))); });
  const Wide<T> factor = kernel.shape() == 'd' ? wide(alpha) : Wide<T>(1);
  for (int64_t i = 0; i < m; ++i) {
    product[i].add(-factor * wide(b(i)));
    ASSERT_LE(distance(T{}, product[i]), 8) << kernel.letters << kernel.base << " row " << i;
  }
}

TYPED_TEST(CsrSolve, inverts_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_solves<Int>([]<class T>(const Solve<T, Int>& solve) {
    Random random;
    const T alpha = random.value<T>();
    for (const int64_t gap : {0, 2}) {
      const auto entries = ordered_entries<T>(solve, random);
      const Stored<T, Int> a(m, solve.base, gap, entries, gap);
      const Array<T> b(m, random);
      Array<T> x = b;
      solve(alpha, a, x.data());
      expect_solved(
          solve, entries, alpha, [&](int64_t i) { return x[i]; }, [&](int64_t i) { return b[i]; });
    }
  });
}

TYPED_TEST(CsrSolve, takes_many_columns_in_ranges) {
  using Int = TypeParam;
  for_all_solves<Int>([]<class T>(const Solve<T, Int>& solve) {
    Random random;
    const T alpha = random.value<T>();
    for (const int64_t n : {1, 3, 37}) {
      const auto entries = ordered_entries<T>(solve, random);
      // Only n = 3 has a shift: the matrix is then stored from the base that the name does not
      // state, and the kernel learns of it through this argument alone.
      const int shift = n % 3 == 0;  // the columns are stored from the other base
      const Stored<T, Int> a(m, shift ? 1 - solve.base : solve.base, n, entries, 1);
      const int64_t rows = solve.by_columns ? m : n, columns = solve.by_columns ? n : m;
      const Matrix<T> b(rows, columns, rows + 3, random);
      Matrix<T> x = b;
      // The two calls cover all right-hand sides without overlap, 1 to 18 and 19 to 37 for n = 37.
      // For n = 1 the first range is 1 to 0, which is empty.
      solve(1, n / 2, alpha, a, x, shift);
      solve(n / 2 + 1, n, alpha, a, x, shift);
      for (int64_t j = 0; j < n; ++j) {
        // Gives the j-th right-hand side or solution as a function of its index, whichever way the
        // layout runs.
        const auto column = [&](const Matrix<T>& of) {
          return [&, j](int64_t i) { return solve.by_columns ? of(i, j) : of(j, i); };
        };
        expect_solved(solve, entries, alpha, column(x), column(b));
      }
    }
  });
}

// A division by zero gives its IEEE result. So does a diagonal that is not stored, whatever lies
// beside or behind the row.
TYPED_TEST(CsrSolve, takes_a_missing_diagonal_for_zero) {
  using Int = TypeParam;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  struct Case {
    std::vector<Entry<double>> entries;
    double last;
  };
  for (const std::string letters : {"ntln", "ntun", "ttln", "ttun", "nd_n"})
    for (const int base : {0, 1}) {
      const Solve<double, Int> solve{letters, base};
      // x[1] is 8 divided by the diagonal of row 1, which is in turn a stored zero, missing beside
      // another entry, missing in an empty row, and 4. The entry at (1, 0) is zero, so it takes
      // nothing from the 8.
      for (const auto& [entries, last] : std::vector<Case>{{{{0, 0, 2}, {1, 1, 0}}, infinity},
                                                           {{{0, 0, 2}, {1, 0, 0}}, infinity},
                                                           {{{0, 0, 2}}, infinity},
                                                           {{{0, 0, 2}, {1, 1, 4}}, 2}}) {
        const Stored<double, Int> a(2, base, 0, entries, 0);
        Array<double> x(2, 8);
        solve(1, a, x.data());
        EXPECT_EQ(x[1], last) << letters << base << ' ' << entries.size();
        Matrix<double> c(2, 2, 3, 8);
        solve(1, 2, 1, a, c, 0);
        EXPECT_EQ(c(1, 1), last) << letters << base << ' ' << entries.size();
      }
    }
  for (const int base : {0, 1}) {
    // Row 0 has only an entry right of its diagonal, and the 4 of row 1 follows directly. Neither
    // may serve as the missing diagonal, so x[0] is 8 / 0.
    const Stored<double, Int> other_triangle(2, base, 0, {{0, 1, 2}, {1, 1, 4}}, 0);
    Array<double> x(2, 8);
    Solve<double, Int>{"ntln", base}(1, other_triangle, x.data());
    EXPECT_EQ(x[0], infinity) << base;
  }
}

// Row 1 is empty, whether it ends where it begins or before.
TYPED_TEST(CsrSolve, passes_over_a_row_that_ends_before_it_begins) {
  using Int = TypeParam;
  for_all_solves<Int>([]<class T>(const Solve<T, Int>& solve) {
    // Only names with an implied diagonal are tried, as the empty row stores none to divide by.
    if (solve.letters[3] == 'n') return;
    Random random;
    std::vector<Entry<T>> entries;
    for (const int64_t r : {0, 2})
      for (int64_t c = 0; c < 3; ++c) entries.push_back({r, c, random.value<T>()});
    Stored<T, Int> a(3, solve.base, 0, entries, 0);
    const Matrix<T> b(3, 3, 3, random);
    // Both start from b and go through the same calls; only the end of row 1 changes in between,
    // so a difference in the results can come from nothing else.
    Matrix<T> x = b, y = b;
    solve(T{1}, a, x.data());
    solve(2, 3, T{1}, a, x, 0);
    a.end[1] -= 1;
    solve(T{1}, a, y.data());
    solve(2, 3, T{1}, a, y, 0);
    EXPECT_TRUE(x.all == y.all) << letter<T> << solve.letters << solve.base;
  });
}

TYPED_TEST(CsrSolve, divides_by_complex_numbers_of_any_size) {
  using Int = TypeParam;
  // For each size s the quotient is 4s / (2s + 2s i) = 1 - i, or 1 + i when the matrix is
  // conjugated. The squared modulus 8 * s * s overflows for 1e200 and vanishes for 1e-200, so
  // dividing by it directly would fail here.
  for (const char* letters : {"ntln", "ctln", "cd_n"})
    for (const double size : {1.0, 1e200, 1e-200}) {
      const Solve<ComplexDouble, Int> solve{letters, 0};
      const Stored<ComplexDouble, Int> a(1, 0, 0, {{0, 0, {2 * size, 2 * size}}}, 0);
      ComplexDouble x{4 * size, 0};
      solve({1, 0}, a, &x);
      const double im = letters[0] == 'c' ? 1 : -1;
      EXPECT_TRUE(x == (ComplexDouble{1, im})) << letters << size;
      Matrix<ComplexDouble> c(1, 1, 1, {4 * size, 0});
      solve(1, 1, {1, 0}, a, c, 0);
      // Many columns are held to a tolerance, while the single vector above has to be exact.
      EXPECT_NEAR(c(0, 0).re, 1, 1e-15) << letters << size;
      EXPECT_NEAR(c(0, 0).im, im, 1e-15) << letters << size;
    }
}

// No range and no rows: nothing is read or written.
TYPED_TEST(CsrSolve, leaves_everything_where_there_is_nothing_to_do) {
  using Int = TypeParam;
  const Int none = 0, one = 1;
  const double alpha = 1;
  double x = 7;
  for (const std::string letters : {"ntln", "ntun", "ttln", "ttun", "nd_n"}) {
    const Solve<double, Int> solve{letters, 0};
    const Stored<double, Int> a(1, 0, 0, {{0, 0, 2}}, 0);
    Matrix<double> c(1, 1, 1, 7);
    // The range from 1 to 0 is empty although the matrix has a row.
    solve(1, 0, 1, a, c, 0);
    EXPECT_EQ(c(0, 0), 7) << letters;
    const auto empty = solve.template export_name<double, Int>("csr", "smout_par");
    // Here the range holds one column but the matrix has no rows. Its arrays are null, so the
    // kernel must return before it reads any of them.
    if (const auto f = find<void(QEL_CSR_SMOUT_PAR(double, Int))>(empty))
      f(&one, &one, &none, &one, &alpha, nullptr, nullptr, nullptr, nullptr, &x, &one, &none);
    EXPECT_EQ(x, 7) << letters;
  }
}

}  // namespace
}  // namespace qel::test
