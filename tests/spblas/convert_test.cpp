// Conversions between compressed rows and other storages, there and back for every job, and the
// small matrices that fix what a round trip cannot show.

#include <algorithm>
#include <map>

#include "tests/spblas/classic.hpp"

namespace qel::test {
namespace {

// What a matrix holds. Columns that come twice are told apart by their values.
template <class T>
using Elements = std::map<std::pair<int64_t, int64_t>, T>;

// The four-iterator std::equal also fails when one map is longer. Values go through same_bits and
// not ==, because the matrices hold NaN, which is unequal to itself, and -0, which == takes for 0.
template <class T>
bool same(const Elements<T>& x, const Elements<T>& y) {
  return std::equal(x.begin(), x.end(), y.begin(), y.end(), [](const auto& a, const auto& b) {
    return a.first == b.first && same_bits(a.second, b.second);
  });
}

// n by n with NaN, -0 and stored zeros among the values, rows in no order, some empty.
template <class T, class Int>
struct Compressed {
  // `base` is added to the pointers in `ia` as well as to the column numbers in `ja`. Row r
  // therefore lies at positions ia[r] - base up to, but without, ia[r + 1] - base, and the code
  // subtracts it before it indexes.
  int64_t n, base;
  Array<Int> ia, ja;
  Array<T> a;
  // An empty receiver for a conversion, with `room` places for columns and values. The tests
  // compare such arrays with a fresh Array of the same length to see that a call left them alone.
  Compressed(int64_t n, int64_t base, int64_t room)
      : n(n), base(base), ia(n + 1), ja(room), a(room) {}
  Compressed(int64_t n, int64_t base) : Compressed(n, base, 0) {
    Random random;
    std::vector<std::vector<int64_t>> rows(n);
    int64_t count = 0;
    for (int64_t r = 0; r < n; ++r) {
      // Columns are gathered from the last to the first, so a row starts out descending. Rows 3, 8
      // and 13 stay empty, which leaves the last row empty when n is 14.
      for (int64_t c = n - 1; c >= 0; --c)
        if (r % 5 != 3 && random.integer(0, 2) == 0) rows[r].push_back(c);
      // With three or more columns the row is then neither ascending nor descending: 9, 6, 2
      // becomes 6, 9, 2. A kernel that merely copies or reverses a row cannot pass for one that
      // sorts.
      if (rows[r].size() > 2) std::swap(rows[r][0], rows[r][1]);
      count += rows[r].size();
    }
    // The delegated constructor gave both arrays no room, since the count is known only after the
    // rows are drawn.
    ja = Array<Int>(count), a = Array<T>(count);
    ia[0] = base;
    for (int64_t r = 0, at = 0; r < n; ++r) {
      for (int64_t c : rows[r]) {
        ja[at] = c + base;
        // The position among all entries picks the special values: 2, 9, 16 and so on are poison,
        // 4, 11, 18 and so on are minus zero. Matrices with fewer than three entries have neither.
        a[at] = at % 7 == 2 ? poison<T>() : at % 7 == 4 ? -T{} : random.value<T>();
        ++at;
      }
      // An empty row repeats the pointer before it, as `at` has not moved.
      ia[r + 1] = at + base;
    }
  }
  // The elements that `counts` lets through, by row, column and value.
  template <class Counts>
  Elements<T> elements(Counts counts) const {
    Elements<T> all;
    // A second entry at the same place overwrites the first in the map but still raises the count.
    // Two entries at (0, 3) give a size of 1 against a count of 2, so a duplicate from a kernel is
    // reported instead of lost.
    size_t count = 0;
    for (int64_t r = 0; r < n; ++r)
      for (int64_t p = ia[r] - base; p < ia[r + 1] - base; ++p)
        if (counts(r, ja[p] - base, a[p])) all[{r, ja[p] - base}] = a[p], ++count;
    EXPECT_EQ(all.size(), count) << "columns come twice";
    return all;
  }
  Elements<T> elements() const {
    return elements([](auto...) { return true; });
  }
  // Strictly ascending within every row: two equal neighbours fail as well. Rows with fewer than
  // two entries pass, since the loop starts at the second.
  bool ascends() const {
    for (int64_t r = 0; r < n; ++r)
      for (int64_t p = ia[r] - base + 1; p < ia[r + 1] - base; ++p)
        if (ja[p - 1] >= ja[p]) return false;
    return true;
  }
};
// For storages that fill gaps with zeros: there a stored zero and an empty place look alike, so
// both sides of a comparison must drop zeros first.
const auto not_zero = [](int64_t, int64_t, auto x) { return !is_zero(x); };

template <class Width>
class Convert : public testing::Test {};
TYPED_TEST_SUITE(Convert, Widths);

// check(a matrix, base of the other storage) in all precisions and bases.
template <class Int, class Check>
void for_all_matrices(Check check) {
  for_all_precisions([&]<class T>(T) {
    // Four sizes, two bases of the matrix and two of the other storage make 16 calls of `check`
    // for each precision. Size 0 is among them, so a check must cope with empty arrays.
    for (const int64_t n : {0, 1, 13, 14})
      for (int base : {0, 1})
        for (Int other : {0, 1}) check(Compressed<T, Int>(n, base), other);
  });
}

TYPED_TEST(Convert, coordinates) {
  using Int = TypeParam;
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int base) {
    const auto convert = kernel<T, Int, void(QEL_CSRCOO(T, Int))>("csrcoo", "qel_");
    const Int m = csr.n, count = csr.ja.size(), csr_base = csr.base;
    Array<T> val(count);
    Array<Int> row(count), column(count);
    // nnz starts at a value no conversion yields, so that the check after the two refused calls
    // shows that they did not write it.
    Int nnz = -5, info;
    const auto call = [&](Compressed<T, Int>& a, Int direction, Int capacity, Int parts) {
      const Int job[] = {direction, csr_base, base, 77, capacity, parts};
      convert(job, &m, a.a.data(), a.ja.data(), a.ia.data(), &nnz, val.data(), row.data(),
              column.data(), &info);
      return info;
    };
    // Both the capacity and the parts are wrong here, and the answer is 1: capacity is judged
    // before parts. With enough capacity, parts of 0 give 2.
    EXPECT_EQ(call(csr, 0, count - 1, 0), 1);
    EXPECT_EQ(call(csr, 0, count, 0), 2);
    EXPECT_EQ(nnz, -5);
    EXPECT_EQ(call(csr, 0, count, 3), 0);
    EXPECT_EQ(nnz, count);

    // Back from the last entry to the first: grouped by row, or sorted as well.
    std::reverse(val.begin(), val.end());
    // The three arrays must be reversed together, or values would part from their rows and
    // columns.
    std::reverse(row.begin(), row.end());
    std::reverse(column.begin(), column.end());
    // Direction 1 only groups by row and promises no order of columns, so `ascends` is asked of
    // direction 2 alone. On the way back, parts 0 converts everything, 1 writes just the pointers,
    // and 2 leaves the pointers alone and copies the values in the order of the coordinates.
    for (Int direction : {1, 2}) {
      Compressed<T, Int> back(m, csr_base, count), pointers(m, csr_base, count);
      EXPECT_EQ(call(back, direction, 0, 0), 0);
      EXPECT_TRUE(same(back.elements(), csr.elements()));
      EXPECT_TRUE(direction == 1 || back.ascends());
      EXPECT_EQ(call(pointers, 1, 0, 1), 0);
      EXPECT_TRUE(pointers.ia == back.ia);
      EXPECT_TRUE(pointers.ja == Array<Int>(count));
      Compressed<T, Int> plain(m, csr_base, count);
      EXPECT_EQ(call(plain, direction, 0, 2), 0);
      EXPECT_TRUE(plain.ia == Array<Int>(m + 1) && plain.a == val);
    }
  });
}

TYPED_TEST(Convert, columns) {
  using Int = TypeParam;
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int base) {
    const auto convert = kernel<T, Int, void(QEL_CSRCSC(T, Int))>("csrcsc", "qel_");
    const Int m = csr.n, count = csr.ja.size(), csr_base = csr.base;
    Int info;
    for (Int values : {0, 1}) {
      // The compressed columns are kept in the same struct, with `ia` as column pointers and `ja`
      // as row numbers. Its elements() thus yields (column, row) pairs.
      Compressed<T, Int> csc(m, base, count), back(m, csr_base, count);
      // The first entry of the job tells the direction; the compressed rows come first among the
      // arguments either way. The last entry of 0 asks for the structure without values.
      const Int there[] = {0, csr_base, base, 7, 7, values}, here[] = {1, csr_base, base, 7, 7, 1};
      convert(there, &m, csr.a.data(), csr.ja.data(), csr.ia.data(), csc.a.data(), csc.ja.data(),
              csc.ia.data(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(csc.ascends());
      if (!values) {
        EXPECT_TRUE(csc.a == Array<T>(count));
        continue;
      }
      // The expected elements with row and column exchanged, to match how `csc` reports them.
      Elements<T> turned;
      for (const auto& [at, x] : csr.elements()) turned[{at.second, at.first}] = x;
      EXPECT_TRUE(same(csc.elements(), turned));
      convert(here, &m, back.a.data(), back.ja.data(), back.ia.data(), csc.a.data(), csc.ja.data(),
              csc.ia.data(), &info);
      // The rows come back sorted although the original ones were not, so the comparison is by
      // element and not by array.
      EXPECT_TRUE(same(back.elements(), csr.elements()) && back.ascends());
    }
  });
}

// Parts 0, 1 and 2 are the lower and the upper triangle and all of the matrix.
bool in_part(int64_t part, int64_t r, int64_t c) {
  // The diagonal belongs to both triangles: (2, 2) is in part 0 and in part 1.
  return part == 2 || (part == 0 ? c <= r : c >= r);
}

TYPED_TEST(Convert, dense) {
  using Int = TypeParam;
  // The second argument serves as the layout here and not as a base: 0 stores the dense matrix by
  // rows, 1 by columns. The matrix is square, so ld = m + 2 suits both.
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int layout) {
    const auto convert = kernel<T, Int, void(QEL_DNSCSR(T, Int))>("dnscsr", "qel_");
    const Int m = csr.n, ld = m + 2, csr_base = csr.base;
    Int info;
    for (Int part : {0, 1, 2}) {
      Matrix<T> dense(m, m, ld);
      const Int there[] = {1, layout, csr_base, 2, 7, 7};
      convert(there, &m, &m, dense.data(), &ld, csr.a.data(), csr.ja.data(), csr.ia.data(), &info);
      EXPECT_EQ(info, 0);
      // Zeros are left out of the expectation because the way back from dense storage cannot tell
      // a stored zero from a place that was empty. NaN stays in.
      const auto want = csr.elements(
          [&](int64_t r, int64_t c, T x) { return in_part(part, r, c) && !is_zero(x); });
      const Int count = want.size();
      Compressed<T, Int> back(m, csr_base, count), pointers(m, csr_base, 0), fewer = back;
      const auto call = [&](Compressed<T, Int>& a, Int capacity, Int parts) {
        const Int job[] = {0, layout, csr_base, part, capacity, parts};
        convert(job, &m, &m, dense.data(), &ld, a.a.data(), a.ja.data(), a.ia.data(), &info);
        return info;
      };
      EXPECT_EQ(call(back, count, 1), 0);
      EXPECT_TRUE(same(back.elements(), want) && back.ascends());
      // Parts of 0 count the elements into the pointers and need no room for columns or values,
      // hence the capacity of 0.
      EXPECT_EQ(call(pointers, 0, 0), 0);
      EXPECT_TRUE(pointers.ia == back.ia);
      // Without elements, the capacity below would be -1 and want.rbegin() would have nothing to
      // point to.
      if (!count) continue;
      // When room runs out, info is the number of that row, counted from 1. With one place too few
      // it is the row of the last element, which the ordered map holds at its end: row 12 gives
      // 13.
      EXPECT_EQ(call(fewer, count - 1, 1), want.rbegin()->first.first + 1);
    }
  });
}

// More rows than columns, or fewer: a triangle ends at the last column.
TYPED_TEST(Convert, dense_triangles_that_are_not_square) {
  using Int = TypeParam;
  const auto convert = kernel<double, Int, void(QEL_DNSCSR(double, Int))>("dnscsr", "qel_");
  for (const auto& [m, n] : {std::pair<Int, Int>{7, 3}, {3, 7}})
    for (Int part : {0, 1}) {
      const Int job[] = {0, 1, 0, part, 100, 1}, back[] = {1, 1, 0, part, 0, 0}, ld = m;
      // All ones, so that no place is dropped as a zero and the pointers count exactly the places
      // of the triangle.
      Matrix<double> dense(m, n, ld, 1.0), cleared = dense;
      Array<Int> ia(m + 1), ja(m * n);
      Array<double> a(m * n);
      Int info;
      convert(job, &m, &n, dense.data(), &ld, a.data(), ja.data(), ia.data(), &info);
      EXPECT_EQ(info, 0);
      // The running count must match the pointers row by row. For 7 by 3 the lower triangle has 1,
      // 2, 3, 3, 3, 3, 3 places, 18 in all, and the upper one 3, 2, 1 and then none, 6 in all.
      int64_t count = 0;
      for (int64_t r = 0; r < m; ++r) {
        for (int64_t c = 0; c < n; ++c) count += in_part(part, r, c);
        EXPECT_EQ(ia[r + 1], count);
      }
      // Pointers that are all zero describe an empty matrix. Converting it to dense must clear the
      // triangle and leave the ones outside it. The cast is needed because the kernel takes the
      // pointers as writable, for the other direction.
      const Array<Int> none(m + 1, 0);
      convert(back, &m, &n, cleared.data(), &ld, a.data(), ja.data(), const_cast<Int*>(none.data()),
              &info);
      for (int64_t r = 0; r < m; ++r)
        for (int64_t c = 0; c < n; ++c) EXPECT_EQ(cleared(r, c), in_part(part, r, c) ? 0 : 1);
    }
  // A column outside the matrix ends the conversion with its row.
  const Int job[] = {1, 0, 0, 2, 0, 0}, m = 3, ld = 2, n = 2;
  double dense[6], a[] = {1, 2, 3};
  // Row 1 names column 2 of a matrix with columns 0 and 1, so info is 2, its number counted from
  // 1. Row 0 was written before that, which dense[1] shows; the rest of `dense` is not initialized
  // and must not be checked.
  Int ia[] = {0, 1, 3, 3}, ja[] = {1, 2, 0}, info;
  convert(job, &m, &n, dense, &ld, a, ja, ia, &info);
  EXPECT_EQ(info, 2);
  EXPECT_EQ(dense[1], 1);
}

TYPED_TEST(Convert, skylines) {
  using Int = TypeParam;
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int base) {
    const auto convert = kernel<T, Int, void(QEL_CSRSKY(T, Int))>("csrsky", "qel_");
    const Int m = csr.n, csr_base = csr.base;
    for (Int upper : {0, 1}) {
      Int info = 99;
      Array<Int> start(m + 1), again(m + 1);
      // With `only` set the kernel fills the pointers and needs no values, so null and a capacity
      // of 0 are fine. That call yields the size for the real one.
      const auto call = [&](Array<Int>& pntr, T* val, Int capacity, Int only) {
        const Int job[] = {0, csr_base, base, upper, capacity, only};
        convert(job, &m, csr.a.data(), csr.ja.data(), csr.ia.data(), val, pntr.data(), &info);
        return info;
      };
      EXPECT_EQ(call(start, nullptr, 0, 1), 0);
      EXPECT_EQ(start[0], base);
      // The size of the whole profile, including the zeros between the first element of a line and
      // the diagonal; it can exceed the number of elements.
      const Int count = start[m] - base;
      // One place too few is refused before values are written, so null is passed here too. The
      // pointers are complete nevertheless, as the next check demands.
      EXPECT_EQ(call(again, nullptr, count - 1, 0), 1);
      EXPECT_TRUE(again == start);
      Array<T> val(count);
      EXPECT_EQ(call(again, val.data(), count, 0), 0);

      const auto want = csr.elements(
          [&](int64_t r, int64_t c, T x) { return in_part(upper, r, c) && !is_zero(x); });
      Compressed<T, Int> back(m, csr_base, want.size());
      const Int job[] = {1, csr_base, base, upper, 0, 0};
      convert(job, &m, back.a.data(), back.ja.data(), back.ia.data(), val.data(), start.data(),
              &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(same(back.elements(), want) && back.ascends());
    }
  });
}

// The first column and the diagonal: lines as long as their numbers, more than 2^31 elements.
TYPED_TEST(Convert, a_skyline_beyond_any_room_does_not_fit) {
  using Int = TypeParam;
  // Lines of 1, 2, up to 70000 elements add up to 70000 * 70001 / 2 = 2450035000, beyond the
  // 2147483647 given as capacity. A sum kept in 32 bits would overflow and could seem to fit.
  const Int m = 70000, job[] = {0, 1, 1, 0, std::numeric_limits<int32_t>::max(), 0};
  Array<Int> ia(m + 1), ja(2 * m - 1), start(m + 1);
  Array<double> a(2 * m - 1, 1.0);
  ja[0] = ia[0] = 1;
  // Counted from 1, row r + 1 starts at 2r and holds column 1 and its diagonal; the first row has
  // the diagonal alone. That makes 2m - 1 entries and an end pointer of 2m.
  for (Int r = 1; r < m; ++r) ia[r] = 2 * r, ja[2 * r - 1] = 1, ja[2 * r] = r + 1;
  ia[m] = 2 * m;
  Int info = 99;
  kernel<double, Int, void(QEL_CSRSKY(double, Int))>("csrsky", "qel_")(
      job, &m, a.data(), ja.data(), ia.data(), nullptr, start.data(), &info);
  EXPECT_EQ(info, 1);
}

TYPED_TEST(Convert, diagonals) {
  using Int = TypeParam;
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int base) {
    const auto convert = kernel<T, Int, void(QEL_CSRDIA(T, Int))>("csrdia", "qel_");
    const Int m = csr.n, ld = m + 1, csr_base = csr.base, count = csr.ja.size();
    for (Int mode : {1, 10, 11}) {
      // Three diagonals, one of them twice and one outside; what is on no other comes back.
      Array<Int> distance(std::max<Int>(2 * m, 4));
      Int given[] = {2, -1, 2, 100}, ndiag = 4, info = 99;
      std::copy(given, given + 4, distance.begin());
      Array<T> val(distance.size() * ld);
      Compressed<T, Int> rest(m, base, count);
      const Int job[] = {0, csr_base, base, 0, 0, mode};
      convert(job, &m, csr.a.data(), csr.ja.data(), csr.ia.data(), val.data(), &ld, distance.data(),
              &ndiag, rest.a.data(), rest.ja.data(), rest.ia.data(), &info);
      ASSERT_EQ(info, 0);
      for (Int zeros : {0, 1}) {
        // No diagonal has more than m places, so m * ndiag is room enough even when zeros are
        // kept.
        Compressed<T, Int> back(m, csr_base, m * ndiag);
        const Int job[] = {1, csr_base, 0, 0, 0, zeros};
        convert(job, &m, back.a.data(), back.ja.data(), back.ia.data(), val.data(), &ld,
                distance.data(), &ndiag, nullptr, nullptr, nullptr, &info);
        if (zeros && mode == 1) continue;  // the second of two equal diagonals is all zero
        Elements<T> found = back.elements(not_zero);
        int64_t places = 0;  // within the matrix
        // A diagonal at distance d has m - |d| places, or none if it lies outside. For m = 13,
        // distance 2 gives 11, -1 gives 12 and 100 gives 0.
        for (Int k = 0; k < ndiag; ++k) places += std::max<int64_t>(m - std::abs(distance[k]), 0);
        EXPECT_EQ(back.ia[m] - csr_base, zeros ? places : found.size());
        // Mode 10 leaves the arrays for the rest untouched, so they hold no matrix that elements()
        // could read. In the other modes the diagonals and the rest together make up the original.
        if (mode == 10) {
          EXPECT_TRUE(rest.ia == Array<Int>(m + 1));
        } else {
          found.merge(rest.elements(not_zero));
        }
        EXPECT_TRUE(same(found, csr.elements(not_zero))) << mode;
      }
    }
  });
}

TYPED_TEST(Convert, chooses_diagonals_by_their_entries) {
  using Int = TypeParam;
  const auto convert = kernel<double, Int, void(QEL_CSRDIA(double, Int))>("csrdia", "qel_");
  const Int m = 4, ld = 5;
  // A tridiagonal matrix with base 1: four entries on the main diagonal and three on either side.
  // There is room for all 2m - 1 = 7 diagonals of ld = 5 values.
  Int ia[] = {1, 3, 6, 9, 11}, ja[] = {1, 2, 1, 2, 3, 2, 3, 4, 3, 4}, distance[7], ndiag = 0, info;
  double a[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, val[35], rem_a[10];
  Int rem_ia[5], rem_ja[10];
  const Int choose[] = {0, 1, 0, 0, 0, 10};
  convert(choose, &m, a, ja, ia, val, &ld, distance, &ndiag, nullptr, nullptr, nullptr, &info);
  ASSERT_EQ(ndiag, 3);
  // The fullest diagonal comes first, and of the two with three entries the lower one. Values
  // stand at the place of their row: 3, in the second row, is second in its diagonal, after a zero
  // for the row that has none.
  EXPECT_EQ(std::vector(distance, distance + 3), (std::vector<Int>{0, -1, 1}));
  EXPECT_EQ(std::vector(val, val + 15),
            (std::vector<double>{1, 4, 7, 10, 0, 0, 3, 6, 9, 0, 2, 5, 8, 0, 0}));
  const Int keep[] = {0, 1, 0, 0, 0, 1};
  // Now only the main diagonal is asked for, so the six entries beside it go to the rest, which
  // has base 0 as the job's third entry says.
  ndiag = 1, distance[0] = 0;
  convert(keep, &m, a, ja, ia, val, &ld, distance, &ndiag, rem_a, rem_ja, rem_ia, &info);
  EXPECT_EQ(std::vector(rem_ia, rem_ia + 5), (std::vector<Int>{0, 1, 3, 5, 6}));
  EXPECT_EQ(std::vector(rem_ja, rem_ja + 6), (std::vector<Int>{1, 0, 2, 1, 3, 2}));

  RefuseAllocation refuse(1);
  convert(choose, &m, a, ja, ia, val, &ld, distance, &ndiag, nullptr, nullptr, nullptr, &info);
  EXPECT_EQ(info, -1);
  // A failed allocation must leave ndiag as the call before left it, and not at the 3 that this
  // choice would give.
  EXPECT_EQ(ndiag, 1);
}

TYPED_TEST(Convert, blocks) {
  using Int = TypeParam;
  for_all_matrices<Int>([]<class T>(Compressed<T, Int> csr, Int base) {
    const auto convert = kernel<T, Int, void(QEL_CSRBSR(T, Int))>("csrbsr", "qel_");
    const Int m = csr.n, csr_base = csr.base;
    for (Int size : {1, 2, 3, 5, 20}) {
      // ld leaves a gap of one value between blocks. The number of block rows is rounded up: 14
      // rows in blocks of 3 make 5.
      const Int ld = size * size + 1, rows = (m + size - 1) / size;
      Int info, blocks = -1;
      const auto call = [&](Int mode, T* val, Int* column, Int* start, Int distance) {
        const Int job[] = {0, csr_base, base, 0, 0, mode};
        convert(job, &m, &size, &distance, csr.a.data(), csr.ja.data(), csr.ia.data(), val, column,
                start, &info);
        return info;
      };
      // Mode -1 only counts the blocks and writes a single number, so the address of `blocks`
      // stands in for the row pointers. Mode 0 adds the structure and mode 1 the values.
      EXPECT_EQ(call(-1, nullptr, nullptr, &blocks, ld), 0);
      Array<Int> start(rows + 1), column(blocks), structure(blocks);
      // No gap follows the last block: two blocks of 2 by 2 with ld = 5 need 9 values. Without
      // blocks the formula would give -1.
      Array<T> val(blocks ? blocks * ld - 1 : 0);
      EXPECT_EQ(call(1, val.data(), column.data(), start.data(), size * size - 1), 2);
      EXPECT_EQ(call(0, nullptr, structure.data(), start.data(), ld), 0);
      EXPECT_EQ(call(1, val.data(), column.data(), start.data(), ld), 0);
      EXPECT_TRUE(column == structure);
      EXPECT_EQ(start[rows] - base, blocks);

      // The way back yields whole blocks, so the result may have more rows than the original, 15
      // for 14 in blocks of 3. The added places hold zeros, which not_zero removes.
      const Int scalars = rows * size;
      for (Int filtered : {0, 1}) {
        Compressed<T, Int> back(scalars, csr_base, blocks * size * size);
        const Int job[] = {1, csr_base, base, filtered, 0, 1};
        convert(job, &rows, &size, &ld, back.a.data(), back.ja.data(), back.ia.data(), val.data(),
                column.data(), start.data(), &info);
        EXPECT_TRUE(same(back.elements(not_zero), csr.elements(not_zero)));
        // Filtered, the zeros that pad the blocks are dropped; otherwise every place of every
        // block comes back as an element.
        EXPECT_EQ(back.elements().size(),
                  filtered ? csr.elements(not_zero).size() : size_t(blocks * size * size));
      }
    }
  });
}

// Layout by the base, blocks in the order in which the rows name them.
TYPED_TEST(Convert, lays_blocks_out) {
  using Int = TypeParam;
  const auto convert = kernel<double, Int, void(QEL_CSRBSR(double, Int))>("csrbsr", "qel_");
  const Int m = 2, size = 2, ld = 4, none = 0;
  double a[] = {1, 2, 3}, val[8];
  Int ia[] = {0, 2, 3}, ja[] = {3, 0, 1}, column[2], start[2], info;
  for (Int base : {0, 1}) {
    const Int job[] = {0, 0, base, 0, 0, 1};
    // Two block columns need four rows: the last two are empty.
    const Int four = 4;
    Int longer[] = {0, 2, 3, 3, 3}, ends[3];
    convert(job, &four, &size, &ld, a, ja, longer, val, column, ends, &info);
    // Row 0 names column 3 before column 0, so block column 1 comes before block column 0. The
    // value 1 sits at row 0, column 1 of its block: second by rows with base 0, third by columns
    // with base 1.
    EXPECT_EQ(std::vector(column, column + 2), (std::vector<Int>{Int(1 + base), base}));
    EXPECT_EQ(std::vector(val, val + 8), base ? (std::vector<double>{0, 0, 1, 0, 2, 0, 0, 3})
                                              : (std::vector<double>{0, 1, 0, 0, 2, 0, 0, 3}));
  }
  const Int job[] = {0, 0, 0, 0, 0, 1};
  convert(job, &m, &none, &ld, a, ja, ia, val, column, start, &info);
  EXPECT_EQ(info, 1);
  RefuseAllocation refuse(1);
  convert(job, &m, &size, &ld, a, ja, ia, val, column, start, &info);
  EXPECT_EQ(info, -1);
}

// Entries on either side of the matrix are passed over, whatever the storage.
TYPED_TEST(Convert, passes_over_what_lies_outside) {
  using Int = TypeParam;
  const Int m = 2, ld = 4, size = 2;
  // The nines are the entries outside: columns -1 and 2 in row 0 and column 5 in row 1. What
  // remains is 1 and 2 on the diagonal, which looks the same by rows, by columns and as a skyline.
  double a[] = {9, 1, 9, 9, 2};
  Int ia[] = {0, 3, 5}, ja[] = {-1, 0, 2, 5, 1}, info;
  Array<double> val(4);
  Array<Int> start(3), index(2);
  const Int job[] = {0, 0, 0, 0, 4, 0}, values[] = {0, 0, 0, 0, 4, 1};
  kernel<double, Int, void(QEL_CSRCSC(double, Int))>("csrcsc", "qel_")(
      values, &m, a, ja, ia, val.data(), index.data(), start.data(), &info);
  EXPECT_TRUE(val[0] == 1 && val[1] == 2 && start[2] == 2);
  kernel<double, Int, void(QEL_CSRSKY(double, Int))>("csrsky", "qel_")(
      job, &m, a, ja, ia, val.data(), start.data(), &info);
  EXPECT_TRUE(val[0] == 1 && val[1] == 2 && start[2] == 2);
  kernel<double, Int, void(QEL_CSRBSR(double, Int))>("csrbsr", "qel_")(
      values, &m, &size, &ld, a, ja, ia, val.data(), index.data(), start.data(), &info);
  // The whole matrix is one block of 2 by 2, so a single block is counted and the places off the
  // diagonal are zero.
  EXPECT_TRUE(val[0] == 1 && val[1] == 0 && val[2] == 0 && val[3] == 2 && start[1] == 1);
  // Coordinates can also name a row outside: here the nines are in rows -1 and 2. The output
  // arrays are those of the earlier calls, now receiving compressed rows.
  Int row[] = {-1, 0, 2, 1}, column[] = {0, 0, 0, 1}, nnz = 4;
  double entries[] = {9, 1, 9, 2};
  const Int back[] = {1, 0, 0, 0, 0, 3};
  kernel<double, Int, void(QEL_CSRCOO(double, Int))>("csrcoo", "qel_")(
      back, &m, val.data(), index.data(), start.data(), &nnz, entries, row, column, &info);
  EXPECT_TRUE(val[0] == 1 && val[1] == 2 && start[2] == 2);
}

}  // namespace
}  // namespace qel::test
