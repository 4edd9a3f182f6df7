// Products and sums of matrices in compressed rows, against dense ones. All numbers are small
// integers, so that every result is exact.

#include <algorithm>
#include <functional>

#include "tests/spblas/classic.hpp"

namespace qel::test {
namespace {

// Compares kernels for matrices in compressed rows with plain dense arithmetic. Operand makes the
// arrays of a matrix and its dense form together, so that both describe the same numbers.
// for_all_routines wraps each of five routines as a Building, the wanted matrix and a call that
// takes the request, and one check can then serve them all. expect_all_passes counts, fills and
// then does both at once; the filling pass needs the row pointers that come from counting. The
// later tests mostly call kernels directly, with odd row pointers, huge counts, equal columns and
// complex factors whose order shows.
template <class T>
using Dense = std::vector<std::vector<T>>;  // by rows

// Zero is drawn again, so that a stored entry always contributes. Parts between -3 and 3 keep sums
// of products far below the size where a float would round.
template <class T>
T small(Random& random) {
  T x{};
  do {
    if constexpr (Complex<T>)
      x = {Real<T>(random.integer(-3, 3)), Real<T>(random.integer(-3, 3))};
    else
      x = random.integer(-3, 3);
  } while (x == T{});
  return x;
}

// Rows of 0 to 6 entries in no order, some columns twice; a column of 0 or beyond the last one if
// asked for. Such entries count for nothing.
template <class T, class Int>
struct Operand {
  // Row pointers and columns count from 1: the entries of row r, counted from 0, are at i[r] - 1
  // up to but not including i[r + 1] - 1.
  Array<Int> i, j;
  Array<T> a;
  // What the arrays mean: entries at the same place are added up, and those outside the matrix are
  // missing.
  Dense<T> dense;
  Operand(int64_t m, int64_t n, Random& random, bool outside = false)
      : Operand(m, n, random, [&](int64_t r) {
          // The lengths run 0, 5, 3, 1, 6, 4, 2 and begin again, so that row 0 is empty and short
          // and long rows alternate. Without columns there can be no entries.
          std::vector<Int> columns(n ? r * 5 % 7 : 0);
          // With outside set, the columns 0 and n + 1 may be drawn too.
          for (Int& c : columns) c = random.integer(outside ? 0 : 1, outside ? n + 1 : n);
          return columns;
        }) {}
  // Row r, counted from 0, has the columns that row(r) gives.
  template <std::invocable<int64_t> Columns>
  Operand(int64_t m, int64_t n, Random& random, const Columns& row) : i(m + 1), dense(m) {
    std::vector<Int> columns;
    std::vector<T> values;
    i[0] = 1;
    for (int64_t r = 0; r < m; ++r) {
      dense[r].resize(n);
      for (const Int c : row(r)) {
        columns.push_back(c);
        values.push_back(small<T>(random));
        // An entry outside stays in the arrays, where the routine will meet it, but does not reach
        // the dense form.
        if (1 <= c && c <= n) dense[r][c - 1] = dense[r][c - 1] + values.back();
      }
      i[r + 1] = columns.size() + 1;
    }
    // The sizes are known only now. The vectors collect the entries first, and the arrays are then
    // made exactly as long as needed.
    j = Array<Int>(columns.size()), a = Array<T>(values.size());
    std::copy(columns.begin(), columns.end(), j.begin());
    std::copy(values.begin(), values.end(), a.begin());
  }
};

// n is the number of columns of a. It has to be passed because a matrix without rows does not show
// it.
template <class T>
Dense<T> transposed(const Dense<T>& a, int64_t n, bool conjugated) {
  Dense<T> t(n, std::vector<T>(a.size()));
  for (size_t r = 0; r < a.size(); ++r)
    for (int64_t c = 0; c < n; ++c) t[c][r] = conjugated ? conj(a[r][c]) : a[r][c];
  return t;
}
// Here n is the number of columns of b, which an empty b would not show either. The result then
// has the right size and is zero.
template <class T>
Dense<T> product(const Dense<T>& a, const Dense<T>& b, int64_t n) {
  Dense<T> c(a.size(), std::vector<T>(n));
  for (size_t r = 0; r < a.size(); ++r)
    for (size_t k = 0; k < b.size(); ++k)
      for (int64_t j = 0; j < n; ++j) c[r][j] = c[r][j] + mul(a[r][k], b[k][j]);
  return c;
}
// Takes a as a copy, adds beta * b to it and hands it back; both must have the same size.
template <class T>
Dense<T> sum(Dense<T> a, T beta, const Dense<T>& b) {
  for (size_t r = 0; r < a.size(); ++r)
    for (size_t j = 0; j < a[r].size(); ++j) a[r][j] = a[r][j] + mul(beta, b[r][j]);
  return a;
}

// One routine, called with what differs between the passes.
template <class T, class Int>
struct Building {
  const char* name;
  // The wanted result. Its number of rows also gives the length of the row pointers.
  Dense<T> want;
  // counts_sizes says that the counting pass leaves the size of row r, counted from 0, at ic[r +
  // 1], rather than finished pointers. ascending says that the columns of a result must rise
  // strictly within each row, which also rules out one column twice.
  bool counts_sizes, ascending;
  Int fill;  // the request
  // Request 1 counts, fill writes the entries for known pointers, and 0 does both within the room
  // nzmax. The answer is the info of the routine. The functions hold references to operands, so
  // they must not outlive these.
  std::function<Int(Int request, T* c, Int* jc, Int* ic, const Int* nzmax)> call;
};

template <class T, class Int>
void expect_matrix(const Building<T, Int>& b, const Array<T>& c, const Array<Int>& jc,
                   const Array<Int>& ic) {
  for (size_t r = 0; r < b.want.size(); ++r) {
    std::vector<T> row(b.want[r].size());
    for (Int p = ic[r] - 1; p < ic[r + 1] - 1; ++p) {
      // Entries of one column are added up first, since only the matrix they describe matters and
      // not how it is split or ordered.
      row[jc[p] - 1] = row[jc[p] - 1] + c[p];
      // The first entry of a row has no neighbour to compare with; the test for it must come
      // before jc[p - 1] is read.
      EXPECT_TRUE(!b.ascending || p == ic[r] - 1 || jc[p - 1] < jc[p]) << b.name << " row " << r;
    }
    for (size_t j = 0; j < row.size(); ++j)
      EXPECT_TRUE(row[j] == b.want[r][j]) << b.name << " element " << r << ' ' << j;
  }
}

template <class T, class Int>
void expect_all_passes(const Building<T, Int>& b) {
  // Checks one routine in four calls: count, fill, both at once in just enough room, and both with
  // room for one entry less.
  const int64_t rows = b.want.size();
  Array<Int> ic(rows + 1);
  ASSERT_EQ(b.call(1, nullptr, nullptr, ic.data(), nullptr), 0) << b.name;
  if (b.counts_sizes) {
    ic[0] = 1;
    // Turns sizes into pointers: rows of 2, 0 and 3 entries give 1, 3, 3, 6.
    for (int64_t r = 0; r < rows; ++r) ic[r + 1] += ic[r];
  }
  // The counted number is an upper bound, as a transposed product may store fewer entries.
  Array<T> c(ic[rows] - 1);
  Array<Int> jc(ic[rows] - 1);
  ASSERT_EQ(b.call(b.fill, c.data(), jc.data(), ic.data(), nullptr), 0) << b.name;
  expect_matrix(b, c, jc, ic);

  // What just fits, and one less. The outputs end at an unmapped page.
  const Int stored = ic[rows] - 1;
  Array<T> exact(stored);
  Array<Int> columns(stored), start(rows + 1);
  // The room is exactly what was stored and not what was counted, so a routine must not ask for
  // more than it keeps.
  ASSERT_EQ(b.call(0, exact.data(), columns.data(), start.data(), &stored), 0) << b.name;
  EXPECT_TRUE(start == ic) << b.name;
  expect_matrix(b, exact, columns, start);
  if (!stored) return;
  // Rows without entries at the end are passed over. With the pointers 1, 3, 5, 5 the last entry
  // is in row 2, and that is the answer wanted below. The loop ends because something is stored.
  Int last = rows;  // the row of the last entry
  while (ic[last - 1] == ic[last]) --last;
  // Only the last entry is without room, so info must name its row, counted from 1.
  const Int less = stored - 1;
  Array<T> short_values(less);
  Array<Int> short_columns(less);
  EXPECT_EQ(b.call(0, short_values.data(), short_columns.data(), start.data(), &less), last)
      << b.name;
}

template <class T, class Int>
struct Shape {
  Int m, k, n;
};

// Keeps references to a and b, so both must live until the last call.
template <class T, class Int>
Building<T, Int> product_of(const Operand<T, Int>& a, const Operand<T, Int>& b, Int n) {
  return {"mcsr_notr",
          product(a.dense, b.dense, n),
          true,
          false,
          2,
          [&a, &b, n](Int request, T* c, Int* jc, Int* ic, const Int* nzmax) {
            const Int one = 1, zero = 0, m = a.dense.size();
            Int info = 99;
            // A count of earlier entries is passed for request 0 alone: the product starts at row
            // 1, so there are 0 before it.
            kernel<T, Int, void(QEL_MCSR_NOTR(T, Int))>("mcsr_notr")(
                &one, &m, &n, &request, nullptr, a.a.data(), a.j.data(), a.i.data(), b.a.data(),
                b.j.data(), b.i.data(), c, jc, ic, nzmax, request ? nullptr : &zero, nullptr,
                &info);
            return info;
          }};
}

// The five routines with a sparse result, on an m by k matrix A.
template <class T, class Int, class Check>
void for_all_routines(Int m, Int k, Int n, Int flag, Int sort, Check check) {
  // The seed depends on the sizes alone, so each flag and sort meets the same matrices.
  Random random(m + 10 * k + 100 * n);
  const Operand<T, Int> a(m, k, random), b(k, n, random);
  const Int one = 1, block = 3;
  check(product_of(a, b, n));
  // The left factor is used transposed and holds columns 0 and k + 1, which would be rows 0 and k
  // + 1 of the result and must be passed over.
  const Operand<T, Int> left(m, k, random, true), right(m, n, random);
  // This routine conjugates for flag 1 only, the next one for each flag but 0. The flag 2 tells
  // them apart with complex numbers. Its rows are in order only if sort is at most 3.
  check(Building<T, Int>{
      "multcsr_trom", product(transposed(left.dense, k, flag == 1), right.dense, n), false,
      sort <= 3, 2, [&](Int request, T* c, Int* jc, Int* ic, const Int* nzmax) {
        Int info = 99, blocks = 100;
        kernel<T, Int, void(QEL_MULTCSR_TROM(T, Int))>("multcsr_trom")(
            &flag, &m, &k, &n, &request, &sort, &block, left.a.data(), left.j.data(), left.i.data(),
            right.a.data(), right.j.data(), right.i.data(), c, jc, ic, nzmax, &blocks, &info);
        // The routine also reports a number of blocks: 9 rows by blocks of 3 give 3, one row still
        // gives 1, and no rows give 0. This is checked in every call, also when memory is refused.
        EXPECT_EQ(blocks, k ? std::max<Int>(k / block, 1) : 0);
        return info;
      }});
  check(Building<T, Int>{
      "multcsr_tr", product(transposed(left.dense, k, flag != 0), right.dense, n), false, true, 2,
      [&](Int request, T* c, Int* jc, Int* ic, const Int* nzmax) {
        Int info = 99;
        kernel<T, Int, void(QEL_MULTCSR_TR(T, Int))>("multcsr_tr")(
            &flag, &m, &k, &n, &request, &block, left.a.data(), left.j.data(), left.i.data(),
            right.a.data(), right.j.data(), right.i.data(), c, jc, ic, nzmax, &info);
        return info;
      }});
  // Not const, because the sums may sort the rows of their operands in place. That leaves the
  // matrices as they are, so the dense forms stay valid from one pass to the next.
  Operand<T, Int> x(m, n, random), y(m, n, random), z(n, m, random, true);
  const T beta = small<T>(random);
  check(Building<T, Int>{"mcsradd_notr", sum(x.dense, beta, y.dense), true, false, 2,
                         [&](Int request, T* c, Int* jc, Int* ic, const Int* nzmax) {
                           Int info = 99;
                           // beta is null while counting: which places are filled does not depend
                           // on it.
                           kernel<T, Int, void(QEL_MCSRADD_NOTR(T, Int))>("mcsradd_notr")(
                               &one, &m, &request, &sort, x.a.data(), x.j.data(), x.i.data(),
                               request == 1 ? nullptr : &beta, y.a.data(), y.j.data(), y.i.data(),
                               c, jc, ic, nzmax, &info);
                           return info;
                         }});
  // z is n by m and enters transposed, so that its columns 0 and m + 1 name rows that the sum does
  // not have.
  check(Building<T, Int>{"mcsradd_tr", sum(x.dense, beta, transposed(z.dense, m, flag != 0)), true,
                         false, 2, [&](Int request, T* c, Int* jc, Int* ic, const Int* nzmax) {
                           Int info = 99;
                           kernel<T, Int, void(QEL_MCSRADD_TR(T, Int))>("mcsradd_tr")(
                               &flag, &m, &n, &request, &sort, x.a.data(), x.j.data(), x.i.data(),
                               request == 1 ? nullptr : &beta, z.a.data(), z.j.data(), z.i.data(),
                               c, jc, ic, nzmax, &block, &info);
                           return info;
                         }});
}

template <class Width>
class CsrBuild : public testing::Test {};
TYPED_TEST_SUITE(CsrBuild, Widths);

TYPED_TEST(CsrBuild, agrees_with_dense_matrices_in_every_pass) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    // The sizes are those of an m by k matrix and a k by n one. The last three make the inner
    // size, the rows or the columns of a factor 0.
    for (const auto& [m, k, n] :
         {Shape<T, Int>{7, 9, 8}, {40, 30, 50}, {1, 1, 1}, {5, 0, 4}, {0, 6, 3}, {6, 4, 0}})
      for (Int flag : {0, 1, 2})
        for (Int sort : {3, 4})
          for_all_routines<T, Int>(m, k, n, flag, sort,
                                   [](const auto& building) { expect_all_passes(building); });
  });
}

// Rows whose columns are those of the row before, there or one further; in between others, and rows
// with more terms than a product remembers.
TYPED_TEST(CsrBuild, multiplies_rows_that_repeat_their_columns) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    constexpr Int n = 40, m = 90;
    Random random;
    const auto neighbours = [](int64_t r) {
      // Rows 0 to 36 move one column further each time, 37 to 40 all stay at column 10, and the
      // rest step back by one and jump every ninth row.
      const Int c = r < 37 ? r + 1 : r < 41 ? 10 : n - r % 9;
      std::vector<Int> columns{c};
      if (c > 1) columns.insert(columns.begin(), c - 1);
      if (c < n) columns.push_back(c + 1);
      // Most rows name their middle column twice: row 4 has 4, 5, 6, 5, while row 5 has only 5, 6,
      // 7. The repeated pattern is thus broken now and then.
      if (r % 8 != 5) columns.push_back(c);
      return columns;
    };
    const Operand<T, Int> a(m, n, random, neighbours), b(n, n, random, neighbours),
        full(n, n, random, [](int64_t) {
          // 70 terms in 40 columns: columns 1 to 30 come twice, the others once.
          std::vector<Int> columns(70);
          for (Int i = 0; i < 70; ++i) columns[i] = i % n + 1;
          return columns;
        });
    expect_all_passes(product_of(a, b, n));
    expect_all_passes(product_of(a, full, n));
    expect_all_passes(product_of(full, full, n));
  });
}

TYPED_TEST(CsrBuild, with_a_dense_result_clears_and_adds) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    constexpr Int m = 11, k = 13, n = 9, ldc = 20;
    Random random;
    const Operand<T, Int> a(m, k, random), b(k, n, random), t(m, k, random, true), s(m, n, random);
    for (Int flag : {0, 1}) {
      // Two transpositions cancel each other and leave the conjugation, as this kernel conjugates
      // A without transposing it.
      const auto conjugated = transposed(transposed(a.dense, k, flag), m, false);
      const auto want = product(conjugated, b.dense, n);
      // A column of the result takes 20 places although it has at most 13 rows, so a kernel that
      // confused the two would be seen.
      Matrix<T> c(m, n, ldc);
      const auto rows = kernel<T, Int, void(QEL_CSRMULTD_KER(T, Int))>("csrmultd_ker");
      // The ranges cover all 11 rows once. The last one, 9 to 8, is empty and must not clear the
      // rows that are already done.
      for (const auto& [first, last] : {std::pair<Int, Int>{1, 4}, {5, 11}, {9, 8}})
        rows(&flag, &first, &last, &n, a.a.data(), a.j.data(), a.i.data(), b.a.data(), b.j.data(),
             b.i.data(), c.data(), &ldc);
      for (int64_t r = 0; r < m; ++r)
        for (int64_t j = 0; j < n; ++j) EXPECT_TRUE(c(r, j) == want[r][j]) << r << ' ' << j;

      const auto want_t = product(transposed(t.dense, k, flag), s.dense, n);
      Matrix<T> d(k, n, ldc);
      kernel<T, Int, void(QEL_CSRMULTD_KER_T(T, Int))>("csrmultd_ker_t")(
          &flag, &m, &k, &n, t.a.data(), t.j.data(), t.i.data(), s.a.data(), s.j.data(), s.i.data(),
          d.data(), &ldc);
      for (int64_t r = 0; r < k; ++r)
        for (int64_t j = 0; j < n; ++j) EXPECT_TRUE(d(r, j) == want_t[r][j]) << r << ' ' << j;
    }
  });
}

// Rows 3 to 5 of a product go behind the entries of the first two.
TYPED_TEST(CsrBuild, takes_the_rows_of_a_product_in_parts) {
  using Int = TypeParam;
  Random random;
  // Five rows of at most 8 entries fit well into the room of 100, so info must be 0.
  const Int n = 8, parts[][2] = {{1, 2}, {3, 5}}, nzmax = 100;
  const Operand<double, Int> a(5, 6, random), b(6, n, random);
  // Kept over both rounds: request 0 writes the pointers, and request 2 then reads them.
  Array<Int> ic(6);
  for (const Int request : {0, 2}) {  // the second time the pointers are known
    Array<Int> jc(nzmax);
    Array<double> c(nzmax);
    Int before = 0;
    for (const auto& [first, last] : parts) {
      Int info = 99;
      // The arrays go in whole for each part. The row numbers and the count of earlier entries
      // tell the kernel where to go on.
      kernel<double, Int, void(QEL_MCSR_NOTR(double, Int))>("mcsr_notr")(
          &first, &last, &n, &request, nullptr, a.a.data(), a.j.data(), a.i.data(), b.a.data(),
          b.j.data(), b.i.data(), c.data(), jc.data(), ic.data(), &nzmax, &before, nullptr, &info);
      EXPECT_EQ(info, 0);
      // The pointer behind the last finished row less 1 is the number of entries stored so far.
      before = ic[last] - 1;
    }
    EXPECT_EQ(ic[0], 1);
    // Only the name and the wanted matrix are given; the order of columns is then not checked.
    expect_matrix<double, Int>({"mcsr_notr", product(a.dense, b.dense, n)}, c, jc, ic);
  }
}

// A few rows of A take as long as their terms, however long B is: here the rows that they do not
// name lie behind its arrays.
TYPED_TEST(CsrBuild, reads_little_of_a_long_factor) {
  using Int = TypeParam;
  constexpr Int one = 1, rows = 2, k = 100, zero = 0, nzmax = 2;
  // Both rows of A name the first and the last row of B, and no other.
  const Int ia[] = {1, 3, 5}, ja[] = {1, k, 1, k};
  const double a[] = {1, 2, 3, 4};
  Array<Int> ib(k + 1), jb(2, one);
  const Array<double> b(2, 1.);
  // Row 1 of B is the entry at 1 and row 100 the one at 2. Row 2 would run from 2 to 5, and the
  // arrays hold 2 entries, so a kernel that walked through all rows of B would read past their
  // end.
  ib.fill([](int64_t r) { return r < 2 ? r + 1 : r < k - 1 ? r + 3 : r - k + 3; });
  Int ic[3], jc[2], info = 99;
  double c[2];
  for (const Int request : {1, 0}) {
    kernel<double, Int, void(QEL_MCSR_NOTR(double, Int))>("mcsr_notr")(
        &one, &rows, &one, &request, nullptr, a, ja, ia, b.data(), jb.data(), ib.data(), c, jc, ic,
        &nzmax, &zero, nullptr, &info);
    EXPECT_EQ(info, 0);
  }
  // Row 1 is 1 * 1 + 2 * 1 = 3, row 2 is 3 * 1 + 4 * 1 = 7.
  EXPECT_TRUE(ic[2] == 3 && jc[0] == 1 && jc[1] == 1 && c[0] == 3 && c[1] == 7);
}

// Every allocation is refused in turn: the routine says so and has written no entry.
TYPED_TEST(CsrBuild, reports_refused_memory) {
  using Int = TypeParam;
  // Taken before and compared after all refusals, to show that a routine that gives up halfway
  // frees what it already had.
  const int64_t live = qel_core_live_blocks();
  for_all_routines<double, Int>(7, 6, 8, 0, 3, [](const Building<double, Int>& b) {
    Array<Int> sizes(b.want.size() + 1);
    b.call(1, nullptr, nullptr, sizes.data(), nullptr);
    // Ends at the first nth that the routine does not reach, which is when the call succeeds
    // although a refusal was set.
    for (int64_t nth = 1;; ++nth) {
      const Int nzmax = 200;
      Array<double> c(nzmax);
      Array<Int> jc(nzmax), ic(b.want.size() + 1);
      Int info;
      {
        // The refusal covers the call alone, as the test needs memory of its own before and after
        // it.
        RefuseAllocation refuse(nth);
        info = b.call(0, c.data(), jc.data(), ic.data(), &nzmax);
      }
      if (info == 0) {
        expect_matrix(b, c, jc, ic);
        // Success at the first attempt means that the routine asks for no memory. That holds for
        // the plain sum only.
        EXPECT_EQ(nth > 1, std::string(b.name) != "mcsradd_notr") << b.name;
        break;
      }
      EXPECT_TRUE(info == -1 || info == -3) << b.name << ' ' << info;
      // New arrays of the same size show what the outputs looked like before the call.
      EXPECT_TRUE(c == Array<double>(nzmax) && jc == Array<Int>(nzmax)) << b.name;
      // This routine may have written row pointers before it runs out of memory; the others must
      // leave them alone.
      const bool may_have_begun = std::string(b.name) == "multcsr_trom";
      EXPECT_TRUE(may_have_begun || ic == Array<Int>(ic.size())) << b.name << " wrote row pointers";
      Array<Int> counted(sizes.size());
      {
        // Counting alone may need fewer allocations than filling, so it can succeed here, and then
        // its sizes must be right.
        RefuseAllocation refuse(nth);
        info = b.call(1, nullptr, nullptr, counted.data(), nullptr);
      }
      if (info == 0)
        EXPECT_TRUE(counted == sizes) << b.name;
      else
        EXPECT_TRUE(may_have_begun || counted == Array<Int>(sizes.size())) << b.name << " counting";
    }
  });
  EXPECT_EQ(qel_core_live_blocks(), live);
}

// A result without rows has its first pointer, even when their number is negative.
TYPED_TEST(CsrBuild, begins_a_result_without_rows) {
  using Int = TypeParam;
  for (const Int rows : {0, -1, -4})
    for (const Int request : {0, 1}) {
      const Int zero = 0, one = 1, start[] = {1, 1};
      // A single number stands for the pointers: a routine that took a negative number of rows for
      // a length would write beside it. The value 99 shows that the 1 was really written.
      Int ic = 99, info = 99, blocks = 1;
      kernel<double, Int, void(QEL_MULTCSR_TROM(double, Int))>("multcsr_trom")(
          &zero, &one, &rows, &one, &request, &zero, &one, nullptr, nullptr, start, nullptr,
          nullptr, start, nullptr, nullptr, &ic, &zero, &blocks, &info);
      EXPECT_TRUE(ic == 1 && info == 0) << "multcsr_trom " << rows << ' ' << info;
      ic = info = 99;
      kernel<double, Int, void(QEL_MULTCSR_TR(double, Int))>("multcsr_tr")(
          &zero, &one, &rows, &one, &request, &one, nullptr, nullptr, start, nullptr, nullptr,
          start, nullptr, nullptr, &ic, &zero, &info);
      EXPECT_TRUE(ic == 1 && info == 0) << "multcsr_tr " << rows << ' ' << info;
      if (request == 1) continue;  // sizes alone, of which there are none
      ic = info = 99;
      const double beta = 1;
      kernel<double, Int, void(QEL_MCSRADD_TR(double, Int))>("mcsradd_tr")(
          &zero, &rows, &one, &request, &zero, nullptr, nullptr, start, &beta, nullptr, nullptr,
          start, nullptr, nullptr, &ic, &zero, &one, &info);
      EXPECT_TRUE(ic == 1 && info == 0) << "mcsradd_tr " << rows << ' ' << info;
    }
}

// A request that is none of the three writes nothing but the first pointer of a transposed product.
TYPED_TEST(CsrBuild, does_nothing_that_was_not_requested) {
  using Int = TypeParam;
  // Request 3 is passed with null for values and columns, so a routine that filled anything would
  // fail.
  for_all_routines<double, Int>(7, 6, 8, 0, 3, [](const Building<double, Int>& b) {
    const std::string name = b.name;
    if (name == "mcsr_notr" || name == "multcsr_tr") return;  // these fill and count
    Array<Int> ic(b.want.size() + 1), want = ic;
    // The array keeps its first state otherwise, which want was copied from.
    if (name == "multcsr_trom") want[0] = 1;
    EXPECT_EQ(b.call(3, nullptr, nullptr, ic.data(), nullptr), 0) << name;
    EXPECT_TRUE(ic == want) << name;
  });
}

// What cancels is counted, but not stored.
TYPED_TEST(CsrBuild, leaves_zeros_out_of_a_transposed_product) {
  using Int = TypeParam;
  // A has the rows 1 1 and 1 0, B has 1 2 and -1 0. Row 1 of the transposed product is 1 - 1 = 0
  // and 2, row 2 is 1 and 2.
  const Int zero = 0, one = 1, two = 2, start[] = {1, 3, 4}, column[] = {1, 2, 1};
  const double a[] = {1, 1, 1}, b[] = {1, 2, -1};
  std::vector<Int> ic(3), jc(4);
  std::vector<double> c(4);
  Int info = 99;
  for (const Int request : {1, 2}) {
    kernel<double, Int, void(QEL_MULTCSR_TR(double, Int))>("multcsr_tr")(
        &zero, &two, &two, &two, &request, &one, a, column, start, b, column, start, c.data(),
        jc.data(), ic.data(), nullptr, &info);
    // Counting finds two places in each row. Filling drops the zero, so row 1 keeps one entry and
    // the pointers, rewritten, become 1, 2, 4.
    EXPECT_EQ(ic, request == 1 ? (std::vector<Int>{1, 3, 5}) : (std::vector<Int>{1, 2, 4}));
  }
  // Three entries are packed to the front, and the fourth place keeps the 0 it began with.
  EXPECT_EQ(c, (std::vector<double>{2, 1, 2, 0}));
}

// Of A, of B or of both, but not when a result is filled in.
TYPED_TEST(CsrBuild, sorts_the_rows_of_sums_on_request) {
  using Int = TypeParam;
  for (const Int request : {0, 1, 2})
    for (const Int sort : {0, 1, 2, 3})
      for (const bool transposed : {false, true}) {
        const Int zero = 0, one = 1, two = 2, room = 9, start[] = {1, 3, 3};
        const double beta = 1;
        // Each value equals its column, which shows that values move together with their columns.
        // The pointers in ic are read by request 2 and give each row four places.
        Int ja[] = {2, 1}, jb[] = {2, 1}, jc[9], ic[] = {1, 5, 9}, info;
        double a[] = {2, 1}, b[] = {2, 1}, c[9];
        if (transposed)
          kernel<double, Int, void(QEL_MCSRADD_TR(double, Int))>("mcsradd_tr")(
              &zero, &two, &two, &request, &sort, a, ja, start, &beta, b, jb, start, c, jc, ic,
              &room, &one, &info);
        else
          kernel<double, Int, void(QEL_MCSRADD_NOTR(double, Int))>("mcsradd_notr")(
              &one, &two, &request, &sort, a, ja, start, &beta, b, jb, start, c, jc, ic, &room,
              &info);
        // An odd sort asks for the rows of A, 2 and 3 ask for those of B. Request 2 leaves both as
        // they came.
        const Int first_of_a = request != 2 && sort % 2 ? 1 : 2,
                  first_of_b = request != 2 && sort / 2 ? 1 : 2;
        EXPECT_TRUE(ja[0] == first_of_a && a[0] == first_of_a) << request << sort << transposed;
        EXPECT_TRUE(jb[0] == first_of_b && b[0] == first_of_b) << request << sort << transposed;
      }
}

// Row 1 holds all entries and row 2 ends before it begins, so that the last pointer says nothing.
TYPED_TEST(CsrBuild, take_a_row_that_ends_before_it_begins_for_empty) {
  using Int = TypeParam;
  // Row 1 has 1 << 20 entries and row 3 a single one, at the same place as the first. The last
  // pointer less 1 is 1, so memory sized by it would be far too small for row 1.
  const Int entries = 1 << 20, zero = 0, one = 1, m = 3, rows[] = {1, entries + 1, 1, 2},
            single[] = {1, 2, 3, 4}, columns[] = {1, 1, 1};
  const Array<Int> ja(entries, 1);
  const Array<double> a(entries, 1.0), none(1);
  // Only row 1 of the right factor is not zero, so the result is the number of entries in row 1 of
  // A, and the entry of row 3 adds nothing.
  const double values[] = {1, 0, 0}, beta = 1;
  double c[2];
  Int jc[2], ic[2], info, blocks, room = 2;
  kernel<double, Int, void(QEL_MULTCSR_TR(double, Int))>("multcsr_tr")(
      &zero, &m, &one, &one, &zero, &one, a.data(), ja.data(), rows, values, columns, single, c, jc,
      ic, &room, &info);
  EXPECT_TRUE(info == 0 && c[0] == entries);
  kernel<double, Int, void(QEL_MULTCSR_TROM(double, Int))>("multcsr_trom")(
      &zero, &m, &one, &one, &zero, &zero, &one, a.data(), ja.data(), rows, values, columns, single,
      c, jc, ic, &room, &blocks, &info);
  EXPECT_TRUE(info == 0 && c[0] == entries);
  // Two entries of the transpose fit.
  Int start[] = {1, 1};
  // The transpose has one row with all those entries, which do not fit into a room of 2, and info
  // names that row.
  kernel<double, Int, void(QEL_MCSRADD_TR(double, Int))>("mcsradd_tr")(
      &zero, &one, &m, &zero, &zero, nullptr, nullptr, start, &beta, const_cast<double*>(a.data()),
      const_cast<Int*>(ja.data()), const_cast<Int*>(rows), c, jc, ic, &room, &one, &info);
  EXPECT_EQ(info, 1);
}

// A column times a row, each of 50000 entries.
TYPED_TEST(CsrBuild, count_more_entries_than_32_bits_hold) {
  using Int = TypeParam;
  // 50000 * 50000 is 2500000000, above the 2147483647 that a signed 32-bit number holds. Only the
  // counting pass is run, so no memory for the entries is needed, and the values are null.
  const Int m = 1, n = 50000, zero = 0, one = 1, row[] = {1, n + 1};
  Array<Int> j(n), ic(n + 1);
  for (Int i = 0; i < n; ++i) j[i] = i + 1;
  const auto expect = [&](const char* name, Int info) {
    const int64_t entries = int64_t{n} * n;
    // With 32-bit pointers the routine must report the overflow by a positive info; with 64 bits
    // the last pointer is 2500000001.
    if (entries > std::numeric_limits<Int>::max())
      EXPECT_GT(info, 0) << name;
    else
      EXPECT_TRUE(info == 0 && ic[n] == Int(entries + 1)) << name;
  };
  Int info = 99, blocks;
  kernel<double, Int, void(QEL_MULTCSR_TR(double, Int))>("multcsr_tr")(
      &zero, &m, &n, &n, &one, &one, nullptr, j.data(), row, nullptr, j.data(), row, nullptr,
      nullptr, ic.data(), nullptr, &info);
  expect("multcsr_tr", info);
  kernel<double, Int, void(QEL_MULTCSR_TROM(double, Int))>("multcsr_trom")(
      &zero, &m, &n, &n, &one, &zero, &one, nullptr, j.data(), row, nullptr, j.data(), row, nullptr,
      nullptr, ic.data(), nullptr, &blocks, &info);
  expect("multcsr_trom", info);
}

// Equal columns end in the order of the exchanges that the sort is defined by.
template <class T, class Int>
void expect_known_order() {
  const auto sort = kernel<T, Int, void(QEL_SORTROW(T, Int))>("sortrow");
  // The values start as 0, 1, 2 and so on, the places in the unsorted row. What is expected is
  // therefore the list of old places in their new order.
  const auto expect = [&](std::vector<Int> columns, std::vector<int> values) {
    for (Int base : {0, 1}) {
      std::vector<Int> ja = columns;
      std::vector<T> a;
      for (size_t i = 0; i < ja.size(); ++i) a.push_back(T{Real<T>(i)});
      // The base is not passed to the sort. It shows only in the row pointers, and the result must
      // be the same for both.
      const Int first = 1, last = 1, ia[] = {base, Int(ja.size() + base)};
      sort(&first, &last, ia, ja.data(), a.data());
      EXPECT_TRUE(std::is_sorted(ja.begin(), ja.end()));
      for (size_t i = 0; i < a.size(); ++i) EXPECT_TRUE(a[i] == T{Real<T>(values[i])});
    }
  };
  expect({5, 3}, {1, 0});
  expect({1, 1}, {1, 0});
  // Column 1 comes from place 1; of the two columns 2, the one from place 2 ends before the one
  // from place 0.
  expect({2, 1, 2}, {1, 2, 0});
  expect({7, 7, 7}, {2, 1, 0});
  expect({4, 2, 2, 1}, {3, 2, 1, 0});
  // A row of equal columns is turned round, then each half of it, and so on.
  std::vector<int> halved(64);
  // To turn a block of 64, 32, 16 and so on round is to flip the low bits of the place. All steps
  // together flip 42, so that place 0 gets the value 42 and place 1 the value 43.
  for (int i = 0; i < 64; ++i) halved[i] = i ^ 63 ^ 31 ^ 15 ^ 7 ^ 3 ^ 1;
  expect(std::vector<Int>(64, 5), halved);

  // Long rows without equal columns: in no order, backwards, and two ascending runs.
  Random random;
  for (const int64_t n : {31, 33, 1000, 200000, 300000}) {
    std::vector<Int> ja(n);
    std::vector<T> a(n);
    for (int64_t i = 0; i < n; ++i) ja[i] = i;
    // Rows below 200000 are shuffled, that length is reversed, and the longest has the even
    // columns first and then the odd ones.
    if (n < 200000)
      for (int64_t i = n - 1; i > 0; --i) std::swap(ja[i], ja[random.integer(0, i)]);
    else if (n == 200000)
      std::reverse(ja.begin(), ja.end());
    else
      for (int64_t i = 0; i < n; ++i) ja[i] = i < n / 2 ? 2 * i : 2 * (i - n / 2) + 1;
    // The value is twice the column, so a pair that was torn apart shows. The largest, 599998, is
    // still exact in a float.
    for (int64_t i = 0; i < n; ++i) a[i] = T{Real<T>(2 * ja[i])};
    const Int first = 1, last = 1, ia[] = {0, Int(n)};
    sort(&first, &last, ia, ja.data(), a.data());
    for (int64_t i = 0; i < n; ++i)
      ASSERT_TRUE(ja[i] == i && a[i] == T{Real<T>(2 * i)}) << n << ' ' << i;
  }
}
TYPED_TEST(CsrBuild, sorts_rows_in_the_order_that_callers_know) {
  for_all_precisions([]<class T>(T) { expect_known_order<T, TypeParam>(); });
}

// Which factor leads a complex product shows in the last bit of its imaginary part.
template <class T>
void expect_leading(T got, T lead, T other, const char* what) {
  // First makes sure that the two orders really differ for these factors; otherwise the comparison
  // would prove nothing.
  ASSERT_NE(mul(lead, other).im, mul(other, lead).im);
  EXPECT_TRUE(got == mul(lead, other)) << what;
}

TYPED_TEST(CsrBuild, lets_the_stated_factor_lead) {
  using Int = TypeParam;
  const auto check = [&]<class T>(T) {
    // The imaginary part of x * y is (1 + e) * (1 - e) - 1 = -e * e exactly. If the first product
    // is rounded by itself, it becomes 1 and the result 0. The powers are chosen for each
    // precision so that e * e is lost beside 1.
    constexpr Real<T> e = std::same_as<T, ComplexFloat> ? 0x1p-13 : 0x1p-28;
    const T x{1 + e, -1}, y{1, 1 - e};
    const Int one = 1, zero = 0, i[] = {1, 2}, j[] = {1}, empty[] = {1, 1}, two = 2;
    Int jc[2], ic[2], info;
    T c[2];
    kernel<T, Int, void(QEL_MCSR_NOTR(T, Int))>("mcsr_notr")(&one, &one, &one, &zero, nullptr, &x,
                                                             j, i, &y, j, i, c, jc, ic, &one, &zero,
                                                             nullptr, &info);
    expect_leading(c[0], y, x, "sparse product");
    kernel<T, Int, void(QEL_CSRMULTD_KER(T, Int))>("csrmultd_ker")(&zero, &one, &one, &one, &x, j,
                                                                   i, &y, j, i, c, &one);
    constexpr bool single = std::same_as<T, ComplexFloat>;
    // The same two factors lead differently by precision here, while the sparse product above
    // always lets the element of B lead.
    expect_leading(c[0], single ? x : y, single ? y : x, "dense product");
    T b = y;
    const T nothing{};
    kernel<T, Int, void(QEL_MATCOPY(T, Int))>("matcopy")(&one, &one, &b, &one, &nothing, &one, &x);
    expect_leading(b, single ? x : y, single ? y : x, "update");

    // A holds a zero in column 2 and B has y in column 1, so c[0] is beta times y alone and no
    // addition hides its last bit.
    T values[] = {y}, a[] = {T{}};
    Int jb[] = {1}, ja[] = {2};
    kernel<T, Int, void(QEL_MCSRADD_NOTR(T, Int))>("mcsradd_notr")(
        &one, &one, &zero, &zero, a, ja, empty, &x, values, jb, i, c, jc, ic, &two, &info);
    expect_leading(c[0], y, x, "sum");
    // beta leads in one kernel: here as long as A's row has entries left, conjugated always.
    const bool beta = !single && sizeof(Int) == 8;
    const auto transposed_sum = kernel<T, Int, void(QEL_MCSRADD_TR(T, Int))>("mcsradd_tr");
    // The row of A is empty here, as both its pointers are 1.
    transposed_sum(&zero, &one, &one, &zero, &zero, a, ja, empty, &x, values, jb, i, c, jc, ic,
                   &two, &one, &info);
    expect_leading(c[0], y, x, "transposed sum behind A's row");
    // The row of A now has its entry in column 2, still to come when the term for column 1 is
    // formed.
    transposed_sum(&zero, &one, &one, &zero, &zero, a, ja, i, &x, values, jb, i, c, jc, ic, &two,
                   &one, &info);
    expect_leading(c[0], beta ? x : y, beta ? y : x, "transposed sum within A's row");
    // B has its entry in row 2, which the transposition makes column 2. The entry of A in column 1
    // is used up by then, so the element of B leads again, in c[1].
    Int second_row[] = {1, 1, 2};
    transposed_sum(&zero, &one, &two, &zero, &zero, values, jb, i, &x, values, jb, second_row, c,
                   jc, ic, &two, &one, &info);
    expect_leading(c[1], y, x, "transposed sum behind an entry of A's row");
    // Conjugated in advance, so that the routine's own conjugation gives y again and the expected
    // factors stay the same.
    values[0] = conj(y);
    transposed_sum(&one, &one, &one, &zero, &zero, a, ja, empty, &x, values, jb, i, c, jc, ic, &two,
                   &one, &info);
    expect_leading(c[0], beta ? x : y, beta ? y : x, "conjugated sum");
  };
  check(ComplexFloat{});
  check(ComplexDouble{});
}

}  // namespace
}  // namespace qel::test
