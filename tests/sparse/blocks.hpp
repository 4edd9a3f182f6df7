/*
 * Builds random block matrices in compressed rows and multiplies their dense counterparts by plain
 * loops, so that a kernel's result can be compared with one that is easy to trust. A matrix comes
 * from some_rows or transposed, dense spreads it out, and the product, turned and conjugated give
 * the expected values. For results of which only the upper triangle is written, upper prepares the
 * output and expect_upper checks it. Positions and columns are stored with the base added, and
 * each use as an index takes it off again.
 */
#pragma once

// Sparse matrices of small blocks for kernels that are called by name, and what they stand for.

#include <algorithm>

#include "tests/spblas/classic.hpp"

namespace qel::test {

template <class T>
struct Dense {
  int64_t rows, columns;
  std::vector<T> elements = std::vector<T>(rows * columns);
  T& operator()(int64_t i, int64_t j) { return elements[i * columns + j]; }
  const T& operator()(int64_t i, int64_t j) const { return elements[i * columns + j]; }
};
template <class T>
Dense<T> operator*(const Dense<T>& a, const Dense<T>& b) {
  // The elements start at zero, and a.columns has to equal b.rows, which is not checked.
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

template <class T>
Dense<T> conjugated(Dense<T> a) {
  for (T& x : a.elements) x = conj(x);
  return a;
}

// A dense matrix in either layout, with gaps between its lines.
template <class T>
struct Lines {
  bool by_columns;
  Matrix<T> lines;
  Lines(int64_t rows, int64_t columns, bool by_columns)
      : by_columns(by_columns),
        lines(by_columns ? rows : columns, by_columns ? columns : rows,
              (by_columns ? rows : columns) + 3) {}
  T& operator()(int64_t i, int64_t j) { return by_columns ? lines(i, j) : lines(j, i); }
};

// C before a call: its upper triangle holds numbers, or NaN if beta is 0; below stands NaN.
template <class T>
Lines<T> upper(int64_t n, bool by_columns, T beta) {
  Lines<T> c(n, n, by_columns);
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j)
      c(i, j) = i > j || is_zero(beta) ? poison<T>() : T{Real<T>(i + j)};
  return c;
}
template <class T>
void expect_upper(Lines<T>& c, const Dense<T>& want, T alpha, T beta, const std::string& name) {
  // The old values are computed again from i + j as upper wrote them, so no copy of C is needed.
  // The comparison is exact, which works for small integers, where no sum is rounded. Poison is
  // compared by bits because NaN is not equal to itself.
  for (int64_t i = 0; i < want.rows; ++i)
    for (int64_t j = 0; j < want.columns; ++j)
      if (i > j)
        ASSERT_TRUE(same_bits(c(i, j), poison<T>())) << name << " wrote below the diagonal";
      else
        ASSERT_TRUE(c(i, j) == mul(alpha, want(i, j)) + mul(beta, T{Real<T>(i + j)}))
            << name << ' ' << i << ' ' << j;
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
    // Only the column numbers move, 3 5 8 to 5 8 3, while the blocks stay in place, so the matrix
    // stands for other elements afterwards.
    for (int64_t r = 0; r < rows; ++r)
      if (start[r + 1] > start[r])
        std::rotate(&column[start[r] - base], &column[start[r] - base] + 1,
                    column.begin() + (start[r + 1] - base));
  }

 private:
  // Expects the count of row r in start[r + 1] and turns the counts into positions. Counts 2, 0, 3
  // with base 1 become 1, 3, 3, 6. A second call would add them up again.
  void add_up() {
    start[0] = base;
    for (int64_t r = 0; r < rows; ++r) start[r + 1] += start[r];
  }
};

template <class T>
T small(Random& random) {
  // Integers from -2 to 2 keep sums of products exact in either precision, whatever the order of
  // adding.
  if constexpr (Complex<T>)
    return {Real<T>(random.integer(-2, 2)), Real<T>(random.integer(-2, 2))};
  else
    return random.integer(-2, 2);
}

// Up to four blocks in a row, or `more`, in no order; rows 2, 7, ... are empty.
template <class T, class Int>
Rows<T, Int> some_rows(Int rows, Int columns, Int size, Int base, bool by_columns, Random& random,
                       Int more = 0) {
  Rows<T, Int> m{rows, columns, size, base, by_columns, Array<Int>(rows + 1, 0)};
  std::vector<Int> chosen;
  for (Int r = 0; r < rows; ++r) {
    std::vector<Int> all(columns);
    for (Int c = 0; c < columns; ++c) all[c] = c;
    for (Int n = 0; n < std::min<Int>(columns, r % 5 == 2 ? 0 : 1 + r % 4 + more); ++n) {
      // Swaps a column not yet used into place n, so no column occurs twice in a row.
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
  // next is a copy that moves on as entries are placed, while start keeps the beginnings. Going
  // through a by rows leaves each row of t in rising order of columns.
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
struct Names {
  static std::string in(const std::string& after) {
    // For ComplexFloat, 64-bit indices and "bsr_mv_def_ker" this is
    // qel_sparse_c_bsr_mv_def_ker_i8_avx2.
    return std::string("qel_sparse_") + letter<T> + "_" + after +
           (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2");
  }
  template <class Function>
  static Function* find(const std::string& after) {
    return qel::test::find<Function>(in(after));
  }
};

// Arguments of a matrix with its base.
#define MATRIX(a) a.base, a.value.data(), a.column.data(), a.start.data(), a.start.data() + 1

}  // namespace qel::test
