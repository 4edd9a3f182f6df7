// Every kernel that multiplies a vector, looked up by name, against the plain product. What does
// not count in the matrix or in x is NaN.

#include <algorithm>
#include <array>

#include "kernel_api/sparse_mv.hpp"
#include "tests/sparse/products.hpp"

namespace qel::test {
namespace {

TYPED_TEST_SUITE(SparseProduct, Types);

// Positions count from the base; the lines lie in memory from the last to the first, with gaps.
template <class T, class Int>
Stored<T, Int> backwards(int64_t lines, int base, const std::vector<Entry<T>>& entries,
                         bool by_columns) {
  std::vector<Entry<T>> turned;
  for (const auto& e : entries)
    turned.push_back(
        {lines - 1 - (by_columns ? e.column : e.row), by_columns ? e.row : e.column, e.value});
  Stored<T, Int> stored(lines, base, base, turned, 1);
  // Both arrays must be turned together, or a line would get the begin of one and the end of
  // another.
  std::reverse(stored.begin.begin(), stored.begin.end());
  std::reverse(stored.end.begin(), stored.end.end());
  return stored;
}

// Whole; and in three ranges, which share y or add up in vectors of their own. Some rows are longer
// than a strip.
TYPED_TEST(SparseProduct, is_that_of_the_matrix_the_descriptor_means) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  constexpr int64_t n = 40;
  const T alpha = this->random.template value<T>();
  // Runs one meaning of the matrix twice, in one call and in three ranges, and holds both results
  // against the same plain product.
  const auto check = [&](const Meaning& m, int base, bool beta_zero) {
    const std::string name = m.by_columns ? "csc_mv_def_ker" : "csr_mv_def_ker";
    const auto multiply = this->template kernel<int32_t(QEL_SPARSE_MV_DEFAULT(T, Int))>(name);
    const auto merge = this->template kernel<void(QEL_SPARSE_MERGE(T, Int))>("csr_mv_merge");
    auto entries = this->matrix(n, n, 8);
    // A hundred entries in 40 columns must repeat some, so row 7 also checks that entries of the
    // same place add up.
    for (int i = 0; i < 100; ++i)
      entries.push_back({7, this->random.integer(0, n - 1), this->random.template value<T>()});
    // When the kind is symmetric or hermitian but the kernel does not mirror by itself, the matrix
    // must hold both halves. count is fixed beforehand so that the appended entries are not
    // mirrored again, and the diagonal is skipped to keep it from counting twice.
    if (m.one_of(symmetric, hermitian) && !m.is_mirrored())
      for (size_t i = 0, count = entries.size(); i < count; ++i)
        if (entries[i].row != entries[i].column) entries.push_back(m.mirror(entries[i]));
    const auto effective = meant(m, entries, n);
    const Stored<T, Int> a = backwards<T, Int>(n, base, entries, m.by_columns);
    Array<T> x(n);
    // Only the elements of x that some effective entry reads are filled. A kernel that uses an
    // entry the descriptor excludes can pick up one of the others, and the result gives it away.
    for (const auto& e : effective) x[e.column] = this->random.template value<T>();
    const T beta = beta_zero ? T{} : this->random.template value<T>();
    const auto call = [&](int64_t first, int64_t last, T factor, T old, T* y) {
      EXPECT_EQ(multiply(first, last, base, a.begin.data(), a.end.data(), a.indx.data(),
                         a.val.data(), factor, old, x.data(), y, m.operation, &m.matrix),
                0);
    };
    Array<T> y(n), one(n);
    if (!beta_zero) this->random.fill(y);
    // Taken before any call, since y is both the old vector and the place of the result.
    const auto want = this->product(effective, alpha, beta, x, y);
    // The long row 7 is the first of the second range, so a cut falls directly before it.
    const std::array<int64_t, 4> cuts{0, 7, 23, n};
    // Some meanings let a kernel finish its own rows, with alpha and beta, so ranges can share y.
    // For the others a range may add to any element; each then needs a vector of its own, and
    // merge brings in alpha and beta afterwards.
    if (m.overwrites()) {
      // The copy has to precede the calls in ranges, which overwrite y.
      one = y;
      call(0, n, alpha, beta, one.data());
      for (int i = 0; i < 3; ++i) call(cuts[i], cuts[i + 1], alpha, beta, y.data());
    } else {
      // The vectors start at zero because the kernels add to them. parts holds three of length n,
      // one after the other.
      Array<T> whole(n, T{}), parts(3 * n, T{});
      // Alpha and beta are poison here: they belong to merge, and a kernel that used them already
      // would spoil its sums.
      call(0, n, poison<T>(), poison<T>(), whole.data());
      for (int i = 0; i < 3; ++i)
        call(cuts[i], cuts[i + 1], poison<T>(), poison<T>(), parts.data() + i * n);
      one = y;
      // The fourth argument is the number of vectors to add up, 1 for the whole and 3 for the
      // ranges.
      merge(0, n, n, 1, alpha, beta, whole.data(), one.data());
      merge(0, n, n, 3, alpha, beta, parts.data(), y.data());
    }
    this->expect_near(want, one, m.name());
    this->expect_near(want, y, m.name() + " in ranges");
  };
  for (const SparseOp operation : operations)
    for (int kind = 20; kind <= 26; ++kind)
      for (int fill = 40; fill <= 42; ++fill)
        for (int diag = 50; diag <= 51; ++diag)
          for (const bool by_columns : {false, true})
            for (const int base : {0, 1}) {
              const Meaning m{{SparseMatrixKind(kind), SparseFill(fill), SparseDiag(diag)},
                              operation,
                              by_columns};
              // A triangle has to be the lower or the upper one, so the third fill has no product
              // to compare with.
              if (m.is_triangle() && fill == 42) continue;
              check(m, base, false);
              // Zero beta is a separate case only where the kernel itself applies beta; y is then
              // left unfilled and must not be read.
              if (m.overwrites()) check(m, base, true);
            }
}

TYPED_TEST(SparseProduct, leaves_y_alone_for_unknown_kinds_and_empty_ranges) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  for (const std::string name : {"csr_mv_def_ker", "csc_mv_def_ker"})
    for (const int kind : {19, 20, 21, 24, 27}) {
      const SparseMatrixDescriptor matrix{SparseMatrixKind(kind)};
      // Kinds 19 and 27 lie just outside the known ones and get rows 0 to 3; the known kinds get
      // the empty range from 3 to 3.
      const bool known = kind > 19 && kind < 27;
      // Every array is null, so returning 0 is possible only if nothing is read or written.
      // Success is the answer even for an unknown kind.
      EXPECT_EQ((this->template kernel<int32_t(QEL_SPARSE_MV_DEFAULT(T, Int))>(name)(
                    known ? 3 : 0, 3, 0, nullptr, nullptr, nullptr, nullptr, T{1}, T{}, nullptr,
                    nullptr, SparseOp::none, &matrix)),
                0);
    }
}

// In three ranges, with rows too short for lanes and long ones.
TYPED_TEST(SparseProduct, is_that_of_a_range_of_rows) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  constexpr int64_t m = 31, n = 40;
  // Alpha and beta are fixed for all of the cases below, so each kernel is held against the same
  // two products.
  const T alpha = this->random.template value<T>(), beta = this->random.template value<T>();
  for (const int base : {0, 1})
    for (const int longest : {6, 40}) {
      const auto entries = this->matrix(m, n, longest);
      const Stored<T, Int> a(m, base, base, entries, 0);
      Array<Int> ptr(m + 1);
      // These kernels take one array of m + 1 positions instead of begins and ends. That works
      // because the rows are stored without gaps: the end of a row is the begin of the next, and
      // the last element closes row m - 1.
      for (int64_t r = 0; r <= m; ++r) ptr[r] = r < m ? a.begin[r] : a.end[m - 1];
      Array<T> x(n, this->random), old(m, this->random);
      // Stored columns include the base, so the pointer moves back by it and shifted[column] is
      // the right element without a subtraction.
      const T* const shifted = x.data() - base;
      const auto want = this->product(entries, alpha, T{}, x, old),
                 want_beta = this->product(entries, alpha, beta, x, old);
      // The kernel for patterns receives no values and treats each entry as one, so its reference
      // uses the same places with ones.
      auto ones = entries;
      for (auto& e : ones) e.value = T{1};

      // Results in pairs: even places are for products that overwrite, odd ones start from old and
      // add beta times it. The pairs are plain, with a dot product, and by pattern.
      std::array<Array<T>, 6> y{Array<T>(m), old, Array<T>(m), old, Array<T>(m), old};
      std::array<Sum<T>, 2> want_dot;
      std::array<Wide<T>, 2> dot{};
      // The ranges are a single row, sixteen rows, none at all, and the last fourteen.
      const std::array<int64_t, 5> cuts{0, 1, 17, 17, m};
      for (int i = 0; i < 4; ++i) {
        // Values and columns are handed over from the first entry of the range on, but ptr keeps
        // its absolute positions. A kernel must therefore measure from the first ptr it gets, not
        // from zero.
        const int64_t first = cuts[i], last = cuts[i + 1], from = ptr[first] - base;
        const auto part = [&](const char* name, Array<T>& to) {
          this->template kernel<void(QEL_SPARSE_MV_ROWS(T, Int))>(name)(
              first, last, base, beta, alpha, to.data() + first, shifted, a.val.data() + from,
              ptr.data() + first, a.indx.data() + from);
        };
        // This kernel is given beta too but must not use it: its reference has a beta of zero, and
        // y[0] was never filled.
        part("csr_ng_n_mv_ker", y[0]);
        part("csr_ng_n_mv_ker_beta", y[1]);
        const auto part_dot = [&](const char* name, Array<T>& to, Wide<T>& sum) {
          // Poison shows whether the kernel sets the share or merely adds to it. The empty range
          // must set it as well, to zero, or the total is lost.
          T share = poison<T>();
          this->template kernel<void(QEL_SPARSE_DOTMV_ROWS(T, Int))>(name)(
              first, last, base, beta, alpha, to.data() + first, &share, shifted,
              a.val.data() + from, ptr.data() + first, a.indx.data() + from);
          sum += wide(share);
        };
        part_dot("csr_ng_n_dotmv_ker", y[2], dot[0]);
        part_dot("csr_ng_n_dotmv_ker_beta", y[3], dot[1]);
        const auto part_pattern = [&](T factor, Array<T>& to) {
          // Unlike the kernels above, this one takes y and ptr from their start and finds the rows
          // by first; only the columns are moved to the range.
          this->template kernel<void(QEL_SPARSE_MV_PATTERN(T, Int))>("csr_ng_n_mv_ker_b")(
              first, last, base, factor, alpha, to.data(), shifted, ptr.data(),
              a.indx.data() + from);
        };
        // There is no second name for the case without beta here; a factor of zero must do that
        // work and leave the old content unread.
        part_pattern(T{}, y[4]);
        part_pattern(beta, y[5]);
      }
      this->expect_near(want, y[0], "rows");
      this->expect_near(want_beta, y[1], "rows, beta");
      // Computing the dot product on the way must not alter the rounding of y, hence equality.
      EXPECT_TRUE(y[0] == y[2] && y[1] == y[3]);
      this->expect_near(this->product(ones, alpha, T{}, x, old), y[4], "pattern");
      this->expect_near(this->product(ones, alpha, beta, x, old), y[5], "pattern, beta");
      for (int k = 0; k < 2; ++k) {
        Sum<T> sum;
        // The dot product is of the result and x over the rows; x has 40 elements, so the first 31
        // serve.
        for (int64_t r = 0; r < m; ++r) sum.add(wide(y[k][r]) * wide(x[r]));
        // The bound grows with sum.size, so cancellation in the sum does not make it too strict.
        EXPECT_LT(std::abs(dot[k] - sum.value), 20 * epsilon<T> * sum.size);
      }

      // Swapping rows and columns gives the reference for the transposed product. There old, of
      // length m, is the vector multiplied, and the result has n elements.
      auto turned = entries;
      for (auto& e : turned) std::swap(e.row, e.column);
      for (const T factor : {T{}, beta}) {
        Array<T> whole(n);
        if (!is_zero(factor)) this->random.fill(whole);
        const auto want_turned = this->product(turned, alpha, factor, old, whole);
        this->template kernel<void(QEL_SPARSE_MV_TRANSPOSED(T, Int))>("csr_ng_t_mv_ker")(
            m, n, base, factor, alpha, whole.data(), old.data(), a.val.data(), ptr.data(),
            a.indx.data());
        this->expect_near(want_turned, whole, "transposed");
      }
    }
}

TYPED_TEST(SparseProduct, of_transposed_rows_reads_nothing_without_them) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  Array<T> y(3, this->random);
  const T beta = this->random.template value<T>();
  // Without rows only beta times y remains. Beta also stands in for alpha, and y for x, as neither
  // can matter.
  const auto want = this->product({}, beta, beta, y, y);
  // Zero rows and three columns: the null arrays show that not even the first row position may be
  // read, yet y must still be scaled.
  this->template kernel<void(QEL_SPARSE_MV_TRANSPOSED(T, Int))>("csr_ng_t_mv_ker")(
      0, 3, 0, beta, beta, y.data(), nullptr, nullptr, nullptr, nullptr);
  this->expect_near(want, y, "no rows");
}

// Heights with kernels of their own and others; last slices of all sizes, whose missing rows hold
// what must not be used. Padding repeats a column of the row.
TYPED_TEST(SparseProduct, is_that_of_slices) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  // Heights 4 and 8 come twice, once for the kernels with the height in their name and once for
  // the general one that takes it as an argument.
  for (const auto& [height, fixed] :
       {std::pair{4, true}, {8, true}, {4, false}, {8, false}, {3, false}, {21, false}})
    for (int last_rows = 0; last_rows < std::min(height, 9); ++last_rows) {
      // last_rows of 0 means that the last slice is full. With height 4 and three slices, 0 gives
      // 12 rows and 3 gives 11.
      const int64_t slices = 3, m = (slices - (last_rows > 0)) * height + last_rows;
      const auto entries = this->matrix(m, m, 7);
      std::vector<Int> begin, end, column;
      std::vector<T> values;
      for (int64_t s = 0; s < slices; ++s) {
        std::vector<std::vector<typename TestFixture::Entry>> rows(height);
        size_t width = 0;
        for (const auto& e : entries)
          if (e.row / height == s)
            rows[e.row % height].push_back(e), width = std::max(width, rows[e.row % height].size());
        begin.push_back(values.size());
        // Entry j of all rows of the slice lies together, so entry j of row r is j * height + r
        // places after the slice's begin.
        for (size_t j = 0; j < width; ++j)
          for (int64_t r = 0; r < height; ++r) {
            // Two kinds of filling: a row that exists gets zero values at column 0, harmless to
            // its sum; a row past the end of the matrix gets poison as value and as column, so it
            // must not even be used to read x.
            const bool there = j < rows[r].size(), missing = s * height + r >= m;
            values.push_back(there ? rows[r][j].value : missing ? poison<T>() : T{});
            column.push_back(there ? rows[r][j].column : missing ? poison<Int>() : 0);
          }
        end.push_back(values.size());
      }
      Array<T> val(values.size()), x(m, this->random);
      Array<Int> col(column.size());
      val.fill([&](int64_t i) { return values[i]; });
      col.fill([&](int64_t i) { return column[i]; });
      for (const T beta : {T{}, this->random.template value<T>()}) {
        Array<T> y(m);
        if (!is_zero(beta)) this->random.fill(y);
        const auto want = this->product(entries, alpha, beta, x, y);
        // The kernels with a dot product get a copy of the same start, which allows comparison for
        // equality at the end.
        Array<T> with_dot = y;
        Wide<T> dot{};
        for (const auto& [first, last] : {std::pair{0, 1}, {1, 3}, {3, 3}}) {
          // The number of leftover rows goes only to the range that holds the last slice. The
          // empty range from 3 to 3 has no begin of its own, so its offset is 0.
          const int rest = last == 3 && first < 3 ? last_rows : 0,
                    at = first < 3 ? begin[first] : 0;
          // begin and end still hold absolute positions, while the values and columns passed below
          // start at the range's first slice.
          const Int *const b = begin.data() + first, *const e = end.data() + first;
          // As poison it must be set by each call, including the one for no slices, before it is
          // added to the sum.
          T share = poison<T>(), *const to = y.data() + first * height,
            *const too = with_dot.data() + first * height;
          if (fixed) {
            const std::string suffix = height == 4 ? "_4" : "_8";
            this->template kernel<void(QEL_SPARSE_MV_SLICES(T, Int))>("xESB_SpMV" + suffix)(
                first, last, rest, nullptr, val.data() + at, col.data() + at, b, e, x.data(), to,
                nullptr, alpha, beta);
            this->template kernel<void(QEL_SPARSE_DOTMV_SLICES(T, Int))>("ESB_SpDOTMV" + suffix)(
                first, last, rest, nullptr, val.data() + at, col.data() + at, b, e, x.data(), too,
                &share, nullptr, alpha, beta);
          } else {
            // The general kernels take the height as an additional first argument; the rest of the
            // list is the same as for the fixed ones.
            this->template kernel<void(Int, QEL_SPARSE_MV_SLICES(T, Int))>("xESB_SpMV")(
                height, first, last, rest, nullptr, val.data() + at, col.data() + at, b, e,
                x.data(), to, nullptr, alpha, beta);
            this->template kernel<void(Int, QEL_SPARSE_DOTMV_SLICES(T, Int))>("ESB_SpDOTMV")(
                height, first, last, rest, nullptr, val.data() + at, col.data() + at, b, e,
                x.data(), too, &share, nullptr, alpha, beta);
          }
          dot += wide(share);
        }
        this->expect_near(
            want, y, "height " + std::to_string(height) + ", last " + std::to_string(last_rows));
        // Both variants must round alike, so the dot product may not change the order of the sums
        // in y.
        EXPECT_TRUE(y == with_dot);
        Sum<T> sum;
        for (int64_t r = 0; r < m; ++r) sum.add(wide(y[r]) * wide(x[r]));
        EXPECT_LT(std::abs(dot - sum.value), 20 * epsilon<T> * sum.size);
      }
    }
}

// Diagonals that begin left of the matrix and end right of it, with NaN where they lie outside.
TYPED_TEST(SparseProduct, is_that_of_diagonals) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const auto multiply = this->template kernel<void(QEL_SPARSE_MV_DIAGONALS(T, Int))>("dia_mv_ker");
  const T alpha = this->random.template value<T>();
  for (const int64_t n : {3, 17, 40})
    for (const int64_t m : {8, 9, 15, 31}) {
      std::vector<typename TestFixture::Entry> entries;
      std::vector<Int> ptr{0}, start;
      std::vector<T> values;
      // Diagonals are cut into groups of eight rows, and ptr tells which ones belong to a group.
      for (int64_t first = 0; first < m; first += 8) {
        for (const int64_t offset : {-9, -3, 0, 1, 12}) {
          // The second group lacks one diagonal, so groups differ in number, and a kernel cannot
          // take the first group's count for all.
          if (offset == 1 && first == 8) continue;
          // start is the column that the diagonal meets in the first row of its group, and it may
          // be negative: in the second group, offset -9 starts at 8 - 9 = -1 and enters the matrix
          // one row later.
          start.push_back(first + offset);
          for (int64_t r = first; r < first + 8; ++r) {
            const int64_t c = r + offset;
            // Each diagonal stores eight values even when fewer rows are left. With m = 9 the
            // second group has one real row, and the other seven places are poison.
            values.push_back(r < m && c >= 0 && c < n ? this->random.template value<T>()
                                                      : poison<T>());
            if (r < m && c >= 0 && c < n) entries.push_back({r, c, values.back()});
          }
        }
        ptr.push_back(start.size());
      }
      Array<T> x(n, this->random);
      for (const T beta : {T{}, this->random.template value<T>()}) {
        Array<T> y(m);
        if (!is_zero(beta)) this->random.fill(y);
        const auto want = this->product(entries, alpha, beta, x, y);
        // Full groups and leftover rows are passed apart: 31 rows are 3 groups and 7 more, 8 rows
        // are 1 group and none.
        multiply(m / 8, m % 8, n, ptr.data(), start.data(), values.data(), alpha, beta, x.data(),
                 y.data());
        this->expect_near(want, y, std::to_string(m) + " by " + std::to_string(n));
      }
    }
}

TYPED_TEST(SparseProduct, is_taken_from_what_a_block_diagonal_leaves) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const auto update =
      this->template kernel<int32_t(QEL_SPARSE_MV_BLOCK_DIAGONAL(T, Int))>("block_diag_mv_ker");
  for (int64_t size = 1; size < 20; ++size) {
    const int64_t n = 5 * size;
    Array<T> blocks(n * size, this->random), x(n, this->random), r(n, this->random),
        y(n, this->random);
    std::vector<typename TestFixture::Entry> entries;
    // The blocks lie by rows, one after the other, so row i of the matrix starts at i * size. For
    // size 3, i = 4 and j = 2 name column 5 and value 14.
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < size; ++j)
        entries.push_back({i, i / size * size + j, blocks[i * size + j]});
    // The kernel adds r to y and takes the blocks times x away. The plain product covers y - B * x
    // through an alpha of -1, and r joins in the next line.
    auto want = this->product(entries, -T{1}, T{1}, x, y);
    for (int64_t i = 0; i < n; ++i) want[i].add(wide(r[i]));
    // The empty range in the middle must leave y alone; every row is updated once, since a second
    // update would add r again.
    for (const auto& [first, end] : {std::pair{0, 2}, {2, 2}, {2, 5}})
      EXPECT_EQ(update(first, end, size, blocks.data(), x.data(), r.data(), y.data()), 0);
    this->expect_near(want, y, "blocks of " + std::to_string(size));
  }
  // Blocks of size 0 hold nothing even over five of them, so null arrays must be accepted.
  EXPECT_EQ(update(0, 5, 0, nullptr, nullptr, nullptr, nullptr), 0);
}

}  // namespace
}  // namespace qel::test
