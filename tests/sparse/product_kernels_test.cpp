// The kernels behind sparse products, every one by its name. Elements are small integers, so every
// result is exact.

#include <algorithm>

#include "kernel_api/sparse_products.hpp"
#include "tests/spblas/names.hpp"

namespace qel::test {
namespace {

template <class T>
struct Dense {
  int64_t rows, columns;
  std::vector<T> elements = std::vector<T>(rows * columns);
  T& operator()(int64_t i, int64_t j) { return elements[i * columns + j]; }
  const T& operator()(int64_t i, int64_t j) const { return elements[i * columns + j]; }
};
template <class T>
Dense<T> operator*(const Dense<T>& a, const Dense<T>& b) {
  Dense<T> c{a.rows, b.columns};
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t k = 0; k < a.columns; ++k)
      for (int64_t j = 0; j < b.columns; ++j) c(i, j) = c(i, j) + mul(a(i, k), b(k, j));
  return c;
}
template <class T>
Dense<T> turned(const Dense<T>& a) {
  Dense<T> t{a.columns, a.rows};
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.columns; ++j) t(j, i) = a(i, j);
  return t;
}

// Compressed rows of blocks that follow each other, as a result has them.
template <class T, class Int>
struct Rows {
  Int rows, columns, size, base;
  bool by_columns;
  Array<Int> start, column{0};
  Array<T> value{0};

  int64_t offset(int64_t i, int64_t j) const { return by_columns ? j * size + i : i * size + j; }
  Dense<T> dense() const {
    Dense<T> all{int64_t{rows} * size, int64_t{columns} * size};
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t p = start[r] - base; p < start[r + 1] - base; ++p)
        for (int64_t i = 0; i < size; ++i)
          for (int64_t j = 0; j < size; ++j) {
            T& element = all(r * size + i, (column[p] - base) * size + j);
            element = element + value[p * size * size + offset(i, j)];
          }
    return all;
  }
  // With room for the entries that `start` counts.
  void make_room() {
    add_up();
    const int64_t count = start[rows] - base;
    column = Array<Int>(count), value = Array<T>(count * size * size);
  }
  // Another order of columns: the first becomes the last.
  void rotate() {
    for (int64_t r = 0; r < rows; ++r)
      if (start[r + 1] > start[r])
        std::rotate(&column[start[r] - base], &column[start[r] - base] + 1,
                    column.begin() + (start[r + 1] - base));
  }

 private:
  void add_up() {
    start[0] = base;
    for (int64_t r = 0; r < rows; ++r) start[r + 1] += start[r];
  }
};

template <class T>
T small(Random& random) {
  if constexpr (Complex<T>)
    return {Real<T>(random.integer(-2, 2)), Real<T>(random.integer(-2, 2))};
  else
    return random.integer(-2, 2);
}

// Up to four blocks in a row, in no order; rows 2, 7, ... are empty.
template <class T, class Int>
Rows<T, Int> some_rows(Int rows, Int columns, Int size, Int base, bool by_columns, Random& random) {
  Rows<T, Int> m{rows, columns, size, base, by_columns, Array<Int>(rows + 1, 0)};
  std::vector<Int> chosen;
  for (Int r = 0; r < rows; ++r) {
    std::vector<Int> all(columns);
    for (Int c = 0; c < columns; ++c) all[c] = c;
    for (Int n = 0; n < std::min<Int>(columns, r % 5 == 2 ? 0 : 1 + r % 4); ++n) {
      std::swap(all[n], all[random.integer(n, columns - 1)]);
      chosen.push_back(all[n] + base);
      ++m.start[r + 1];
    }
  }
  m.make_room();
  std::copy(chosen.begin(), chosen.end(), m.column.begin());
  m.value.fill([&](int64_t) { return small<T>(random); });
  return m;
}
template <class T, class Int>
Rows<T, Int> transposed(const Rows<T, Int>& a, Int base) {
  Rows<T, Int> t{a.columns, a.rows, a.size, base, a.by_columns, Array<Int>(a.columns + 1, 0)};
  for (const Int& c : std::vector<Int>(a.column.data(), a.column.data() + a.column.size()))
    ++t.start[c - a.base + 1];
  t.make_room();
  std::vector<Int> next(t.start.begin(), t.start.end());
  const int64_t size = a.size, area = size * size;
  for (Int r = 0; r < a.rows; ++r)
    for (int64_t p = a.start[r] - a.base; p < a.start[r + 1] - a.base; ++p) {
      const int64_t to = next[a.column[p] - a.base]++ - base;
      t.column[to] = r + base;
      for (int64_t i = 0; i < size; ++i)
        for (int64_t j = 0; j < size; ++j)
          t.value[to * area + t.offset(j, i)] = a.value[p * area + a.offset(i, j)];
    }
  return t;
}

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

template <class T, class Int>
struct Names {
  static std::string in(const std::string& after) {
    return std::string("qel_sparse_") + letter<T> + "_" + after +
           (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2");
  }
  template <class Function>
  static Function* find(const std::string& after) {
    return qel::test::find<Function>(in(after));
  }
};

// A structure is counted, and written in two parts; then values are written anew, with columns in
// another order.
template <class T, class Int, class Count, class Write>
void expect_passes(Rows<T, Int> c, const Dense<T>& want, bool triangle, const std::string& name,
                   const Count& count, const Write& write) {
  const Int middle = c.rows / 3;
  count(Int{0}, middle, c), count(middle, c.rows, c);
  c.make_room();
  write("", Int{0}, middle, c), write("", middle, c.rows, c);
  expect_rows(c, want, triangle, name);
  if (c.size == 1 && name.find("csr") != name.npos && name.find("syrk") == name.npos) {
    Rows<T, Int> pattern = c;
    pattern.column = Array<Int>(c.column.size());
    write("_pattern", Int{0}, c.rows, pattern);
    EXPECT_TRUE(pattern.column == c.column) << name;
  }
  if (name.find("syrk") != name.npos) return;
  c.rotate();
  c.value = Array<T>(c.value.size());
  write("_values", Int{0}, c.rows, c);
  expect_rows(c, want, triangle, name + "_values");
}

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
using Widths = testing::Types<int32_t, int64_t>;
TYPED_TEST_SUITE(ProductKernels, Widths);

// check(T{}, size, is in blocks, bases of the factors and the result)
template <class Int, class Check>
void for_all_cases(Check check) {
  const auto in_one = [&]<class T>(T) {
    for (const int size : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 17})
      for (const int bases : {0, 7, 5, 2})
        check(T{}, Int(std::max(size, 1)), size > 0, Int(bases & 1), Int(bases >> 1 & 1),
              Int(bases >> 2));
  };
  in_one(float{});
  in_one(double{});
  in_one(ComplexFloat{});
  in_one(ComplexDouble{});
}

TYPED_TEST(ProductKernels, multiply_two_matrices) {
  using Int = TypeParam;
  for_all_cases<Int>([]<class T>(T, Int size, bool blocks, Int a_base, Int b_base, Int c_base) {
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
      const Int *const ai = a.start.data(), *const bi = b.start.data() - a_base;
      for (const Int fused : {0, 1})
        expect_passes(
            Rows<T, Int>{11, 9, size, c_base, layouts[2] == 'c', Array<Int>(12, 0)},
            a.dense() * b.dense(), false, name,
            [&](Int first, Int last, Rows<T, Int>& c) {
              Array<Int> marker(9, -1);
              Names<T, Int>::template find<void(QEL_SPMM_STRUCT(Int))>(
                  "csr__g_n_spmm_notr_row_struct")(first, last, marker.data() - b_base, ai, ai + 1,
                                                   nullptr, aj, bi, bi + 1, bj, c.start.data());
            },
            [&](const std::string& pass, Int first, Int last, Rows<T, Int>& c) {
              Marker<Int> marker(9);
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

// Arguments of a matrix with its base.
#define MATRIX(a) a.base, a.value.data(), a.column.data(), a.start.data(), a.start.data() + 1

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
      expect_passes(
          Rows<T, Int>{11, 11, size, c_base, c_columns, Array<Int>(12, 0)},
          a.dense() * b.dense() * turned(a.dense()), true, name,
          [&](Int first, Int last, Rows<T, Int>& c) {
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
  const Int start[] = {0, 2, 3}, a[] = {0, 1, 1}, b[] = {0, 1, 1}, t[] = {0, 0, 1};
  const Int b_start[] = {0, 2, 3}, t_start[] = {0, 1, 3};
  Int marker[] = {-1, -1}, row[2], passed[] = {0, 0}, size[] = {0, 0, 0};
  int64_t work[] = {0, 0, 0};
  Names<double, Int>::template find<void(QEL_SYPR_STRUCT(Int))>("csr__g_n_sypr_notr_row_struct")(
      marker, row, passed, 0, 2, 0, nullptr, a, start, start + 1, 0, nullptr, b, b_start,
      b_start + 1, 0, nullptr, t, t_start, t_start + 1, size, work);
  EXPECT_TRUE(size[1] == 2 && size[2] == 1);
  EXPECT_TRUE(work[1] == 6 && work[2] == 2) << work[1] << ' ' << work[2];
}

}  // namespace
}  // namespace qel::test
