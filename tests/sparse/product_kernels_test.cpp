// The kernels behind sparse products, every one by its name. Elements are small integers, so every
// result is exact.

#include "kernel_api/sparse_products.hpp"
#include "tests/sparse/blocks.hpp"

namespace qel::test {
namespace {

// The result is compared through its dense form, so the order of columns in a row does not matter
// here. With triangle set, row i is read from the start of its diagonal block: with size 3, row 4
// begins at column 3. That loop cannot see entries below the diagonal, so the stored columns are
// gone through as well.
template <class T, class Int>
void expect_rows(const Rows<T, Int>& c, const Dense<T>& want, bool triangle,
                 const std::string& name) {
  const Dense<T> got = c.dense();
  for (int64_t i = 0; i < got.rows; ++i)
    for (int64_t j = triangle ? i / c.size * c.size : 0; j < got.columns; ++j)
      ASSERT_TRUE(got(i, j) == want(i, j)) << name << " size " << c.size << ": " << i << ' ' << j;
  for (int64_t r = 0; r < c.rows; ++r)
    for (int64_t p = c.start[r] - c.base; p < c.start[r + 1] - c.base; ++p)
      ASSERT_TRUE(!triangle || c.column[p] - c.base >= r) << name << " below the diagonal";
}

// A structure is counted, and written in two parts; then values are written anew, with columns in
// another order.
template <class T, class Int, class Count, class Write>
void expect_passes(Rows<T, Int> c, const Dense<T>& want, bool triangle, const std::string& name,
                   const Count& count, const Write& write) {
  // With 11 rows the parts are rows 0 to 2 and rows 3 to 10, so a pass has to work from a first
  // row other than 0.
  const Int middle = c.rows / 3;
  count(Int{0}, middle, c), count(middle, c.rows, c);
  // Counting fills only c.start. The room for columns and values has to wait for both parts, since
  // the number of entries is not known before.
  c.make_room();
  write("", Int{0}, middle, c), write("", middle, c.rows, c);
  expect_rows(c, want, triangle, name);
  // Blocks of size 1 have size 1 too, hence the look at the name. The columns go into a new array
  // in one part, and must come in the very order that the two parts gave.
  if (c.size == 1 && name.find("csr") != name.npos && name.find("syrk") == name.npos) {
    Rows<T, Int> pattern = c;
    pattern.column = Array<Int>(c.column.size());
    write("_pattern", Int{0}, c.rows, pattern);
    EXPECT_TRUE(pattern.column == c.column) << name;
  }
  if (name.find("syrk") != name.npos) return;
  // The values begin anew after the columns have moved, so each term must be put where its column
  // now stands. A kernel that fills a row in the order in which terms turn up would fail.
  c.rotate();
  c.value = Array<T>(c.value.size());
  write("_values", Int{0}, c.rows, c);
  expect_rows(c, want, triangle, name + "_values");
}

// The scratch array of a writing pass. A kernel must leave each entry at -1, as it found it, and
// the destructor checks this once the kernel has returned. Counting passes use a plain array and
// make no such demand.
template <class Int>
struct Marker {
  Array<Int> place;
  explicit Marker(int64_t n) : place(n, -1) {}
  ~Marker() {
    for (const Int p : place) EXPECT_EQ(p, -1);
  }
};

template <class Width>
class ProductKernels : public testing::Test {};
TYPED_TEST_SUITE(ProductKernels, Widths);

// check(T{}, size, is in blocks, bases of the factors and the result)
template <class Int, class Check>
void for_all_cases(Check check) {
  for_all_precisions([&]<class T>(T) {
    // Size 0 stands for elements and arrives as size 1 with blocks false, so size 1 is tried both
    // ways. The bits of bases, from the lowest, are the bases of the two factors and the result: 5
    // is 101 in binary, so only the second factor counts from 0.
    for (const int size : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 17})
      for (const int bases : {0, 7, 5, 2})
        check(T{}, Int(std::max(size, 1)), size > 0, Int(bases & 1), Int(bases >> 1 & 1),
              Int(bases >> 2));
  });
}

// The second entry of A names no row of B.
TYPED_TEST(ProductKernels, read_no_further_than_a_pattern_is_full) {
  using Int = TypeParam;
  const Int a_start[] = {0, 2}, a_column[] = {0, poison<Int>()}, b_start[] = {0, 2},
            b_column[] = {1, 0}, c_start[] = {0, 2};
  // The first entry of A brings both columns that row 0 of the result has room for. The kernel
  // must stop there, before the poisoned column is used to look up a row of B. Columns keep the
  // order of B, 1 before 0.
  Int marker[] = {-1, -1}, c_column[2];
  Names<double, Int>::template find<void(QEL_SPMM_ROW(double, Int))>(
      "csr__g_n_spmm_notr_row_pattern")(0, 0, 0, 1, marker, a_start, a_start + 1, nullptr, a_column,
                                        b_start, b_start + 1, b_column, nullptr, 0, 0, c_start,
                                        nullptr, c_column);
  EXPECT_TRUE(c_column[0] == 1 && c_column[1] == 0);
}

TYPED_TEST(ProductKernels, multiply_two_matrices) {
  using Int = TypeParam;
  for_all_cases<Int>([]<class T>(T, Int size, bool blocks, Int a_base, Int b_base, Int c_base) {
    // The letters give the order inside the blocks of A, B and the result, r by rows and c by
    // columns. Elements have no such order and run once.
    for (const std::string layouts : {"rrr", "ccc", "crr", "rcr"}) {
      if (!blocks && layouts != "rrr") continue;
      Random random;
      const auto a = some_rows<T, Int>(11, 8, size, a_base, layouts[0] == 'c', random);
      const auto b = some_rows<T, Int>(8, 9, size, b_base, layouts[1] == 'c', random);
      const std::string name =
          blocks ? "bsr__g_n_spmm_notr_row_" + layouts : "csr__g_n_spmm_notr_row";
      // Stored indices are used as they stand, so one-based arrays are passed from one before.
      const int64_t area = size * size;
      const T *const av = a.value.data() - a_base * area, *const bv =
                                                              b.value.data() - b_base * area;
      const Int *const aj = a.column.data() - a_base, *const bj = b.column.data() - b_base;
      // Rows of B are looked up by the columns of A, so the starts of B move by the base of A and
      // not by their own. With a_base 1, a stored column 3 means row 2, and bi[3] is b.start[2].
      const Int *const ai = a.start.data(), *const bi = b.start.data() - a_base;
      for (const Int fused : {0, 1})
        expect_passes(
            Rows<T, Int>{11, 9, size, c_base, layouts[2] == 'c', Array<Int>(12, 0)},
            a.dense() * b.dense(), false, name,
            [&](Int first, Int last, Rows<T, Int>& c) {
              // Which blocks a product has depends on block numbers alone, so the kernel for
              // elements counts for blocks too. The marker is indexed by the columns of B as
              // stored.
              Array<Int> marker(9, -1);
              Names<T, Int>::template find<void(QEL_SPMM_STRUCT(Int))>(
                  "csr__g_n_spmm_notr_row_struct")(first, last, marker.data() - b_base, ai, ai + 1,
                                                   nullptr, aj, bi, bi + 1, bj, c.start.data());
            },
            [&](const std::string& pass, Int first, Int last, Rows<T, Int>& c) {
              Marker<Int> marker(9);
              // Block kernels index the marker by columns that count from the base of the result,
              // the others by those of B as stored.
              Int* const place = marker.place.data() - (blocks ? c_base : b_base);
              T* const cv = c.value.data() - c_base * area;
              Int* const cj = c.column.data() - c_base;
              if (blocks)
                Names<T, Int>::template find<void(QEL_SPMM_ROW(T, Int), Int)>(name + pass)(
                    0, fused, first, last, place, ai, ai + 1, av, aj, bi, bi + 1, bj, bv, b_base,
                    c_base, c.start.data(), cv, cj, size);
              else
                Names<T, Int>::template find<void(QEL_SPMM_ROW(T, Int))>(name + pass)(
                    0, fused, first, last, place, ai, ai + 1, av, aj, bi, bi + 1, bj, bv, b_base,
                    c_base, c.start.data(), cv, cj);
            });
    }
  });
}

TYPED_TEST(ProductKernels, multiply_from_both_sides) {
  using Int = TypeParam;
  for_all_cases<Int>([]<class T>(T, Int size, bool blocks, Int a_base, Int b_base, Int c_base) {
    for (const std::string layouts : {"rr", "rc", "cc", "cr"}) {
      if (!blocks && layouts != "rr") continue;
      Random random;
      const bool a_columns = layouts[0] == 'c', c_columns = layouts[1] == 'c';
      const auto a = some_rows<T, Int>(11, 7, size, a_base, a_columns, random);
      const auto b = some_rows<T, Int>(7, 7, size, b_base, c_columns, random);
      const auto t = transposed(a, c_base);
      const std::string name = blocks ? "bsr__g_n_sypr_notr_" + layouts : "csr__g_n_sypr_notr_row";
      // The expected product has a plain transpose, without conjugation, and is compared in its
      // upper triangle only.
      expect_passes(
          Rows<T, Int>{11, 11, size, c_base, c_columns, Array<Int>(12, 0)},
          a.dense() * b.dense() * turned(a.dense()), true, name,
          [&](Int first, Int last, Rows<T, Int>& c) {
            // There is one entry of passed for each row of the transpose. It begins at zero for
            // both parts, even for the one that starts at row 3.
            Array<Int> marker(11, -1), row(7), passed(7, 0);
            Array<int64_t> work(12, 0);
            Names<T, Int>::template find<void(QEL_SYPR_STRUCT(Int))>(
                "csr__g_n_sypr_notr_row_struct")(marker.data(), row.data(), passed.data(), first,
                                                 last, MATRIX(a), MATRIX(b), MATRIX(t),
                                                 c.start.data(), work.data());
          },
          [&](const std::string& pass, Int first, Int last, Rows<T, Int>& c) {
            Marker<Int> marker(11);
            Array<Int> row(7), passed(7, 0);
            Array<T> values(7 * size * size);
            if (blocks)
              Names<T, Int>::template find<void(QEL_SYPR_ROWS(T, Int), QEL_SYPR_MATRICES(T, Int),
                                                Int)>(name + pass)(
                  marker.place.data(), row.data(), values.data(), passed.data(), first, last,
                  MATRIX(a), MATRIX(b), MATRIX(t), c_base, c.value.data(), c.column.data(),
                  c.start.data(), size);
            else
              Names<T, Int>::template find<void(QEL_SYPR_ROWS(T, Int), Int,
                                                QEL_SYPR_MATRICES(T, Int))>(name + pass)(
                  marker.place.data(), row.data(), values.data(), passed.data(), first, last, 0,
                  MATRIX(a), MATRIX(b), MATRIX(t), c_base, c.value.data(), c.column.data(),
                  c.start.data());
          });
    }
  });
}

TYPED_TEST(ProductKernels, multiply_by_the_transpose) {
  using Int = TypeParam;
  for_all_cases<Int>([]<class T>(T, Int size, bool blocks, Int a_base, Int t_base, Int c_base) {
    for (const std::string layouts : {"rr", "cc"}) {
      if (!blocks && layouts != "rr") continue;
      Random random;
      const bool columns = layouts[0] == 'c';
      const auto a = some_rows<T, Int>(11, 7, size, a_base, columns, random);
      // The transpose has a base of its own here; cases 5 and 2 make it differ from that of A.
      const auto t = transposed(a, t_base);
      const std::string name = blocks ? "bsr__g_n_syrk_notr_" + layouts : "csr__g_n_syrk_notr_row";
      expect_passes(
          Rows<T, Int>{11, 11, size, c_base, columns, Array<Int>(12, 0)},
          a.dense() * turned(a.dense()), true, name,
          [&](Int first, Int last, Rows<T, Int>& c) {
            Array<Int> marker(11, -1), passed(7, 0);
            Array<int64_t> work(12, 0);
            Names<T, Int>::template find<void(QEL_SYRK_STRUCT(Int))>("csr__g_n_syrk_notr_struct")(
                marker.data(), passed.data(), first, last, MATRIX(a), MATRIX(t), c.start.data(),
                work.data());
          },
          [&](const std::string&, Int first, Int last, Rows<T, Int>& c) {
            Marker<Int> marker(11);
            Array<Int> passed(7, 0);
            if (blocks)
              Names<T, Int>::template find<void(QEL_SYRK_ROW(T, Int), Int)>(name)(
                  marker.place.data(), passed.data(), first, last, MATRIX(a), MATRIX(t), c_base,
                  c.value.data(), c.column.data(), c.start.data(), size);
            else
              Names<T, Int>::template find<void(QEL_SYRK_ROW(T, Int))>(name)(
                  marker.place.data(), passed.data(), first, last, MATRIX(a), MATRIX(t), c_base,
                  c.value.data(), c.column.data(), c.start.data());
          });
    }
  });
}

// The number of products of each row: those of L * B and those that reach the triangle.
TYPED_TEST(ProductKernels, count_the_work) {
  using Int = TypeParam;
  // Row 0 of L takes rows 0 and 1 of B, which is 2 + 1 products and gives columns 0 and 1. Those
  // meet 1 + 2 entries of the transpose, all in the triangle: 6 in all. Row 1 makes one product
  // with B, and of the two entries it then meets only column 1 is in the triangle: 2 in all.
  const Int start[] = {0, 2, 3}, a[] = {0, 1, 1}, b[] = {0, 1, 1}, t[] = {0, 0, 1};
  const Int b_start[] = {0, 2, 3}, t_start[] = {0, 1, 3};
  Int marker[] = {-1, -1}, row[2], passed[] = {0, 0}, size[] = {0, 0, 0};
  int64_t work[] = {0, 0, 0};
  Names<double, Int>::template find<void(QEL_SYPR_STRUCT(Int))>("csr__g_n_sypr_notr_row_struct")(
      marker, row, passed, 0, 2, 0, nullptr, a, start, start + 1, 0, nullptr, b, b_start,
      b_start + 1, 0, nullptr, t, t_start, t_start + 1, size, work);
  // What belongs to row r stands at r + 1 and is not summed up: the last size is 1, not 3.
  EXPECT_TRUE(size[1] == 2 && size[2] == 1);
  EXPECT_TRUE(work[1] == 6 && work[2] == 2) << work[1] << ' ' << work[2];
}

}  // namespace
}  // namespace qel::test
