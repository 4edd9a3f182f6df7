// Sparse matrices behind handles times dense ones: kernels by name, the orders in which they round,
// and the core library's driver.

#include <algorithm>

#include "core/control.hpp"
#include "kernel_api/sparse_mm.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/joined.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/routines.hpp"
#include "tests/spblas/dense.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using enum SparseStatus;

// Blocks in rows: one or none in some rows, in no order, some columns twice.
template <class T, class Int>
struct Blocks {
  // Counted in blocks, not elements: the matrix has rows * size by columns * size elements, and
  // size is the edge of one square block.
  int64_t rows, columns, size;
  bool by_columns;
  Int base;
  // Positions in begin and column count from base, so every use as an index into values must take
  // base off first.
  Array<Int> begin, column;
  Array<T> values;

  Blocks(int64_t rows, int64_t columns, int64_t size, bool by_columns, int base, Random& random)
      : rows(rows),
        columns(columns),
        size(size),
        by_columns(by_columns),
        base(base),
        begin(rows + 1, base) {
    // Row r gets r % 5 + 1 blocks, but none when r % 4 is 2. Six rows thus hold 1, 2, 0, 4, 5 and
    // 1 blocks, 13 in all, and the empty row lies between filled ones.
    for (int64_t r = 0; r < rows; ++r) begin[r + 1] = begin[r] + (r % 4 == 2 ? 0 : r % 5 + 1);
    const int64_t count = begin[rows] - base;
    column = Array<Int>(count);
    // Columns are drawn independently, so a row can name one column twice. Both blocks count, and
    // whoever models the product must add them rather than replace one with the other.
    for (Int& c : column) c = random.integer(0, columns - 1) + base;
    values = Array<T>(count * size * size, random);
  }
  const T& at(int64_t block, int64_t r, int64_t c) const {
    // The index that varies slowest is c when blocks lie by columns, else r. With size 3, element
    // (1, 2) of block 2 is at (6 + 2) * 3 + 1 = 25 by columns and at (6 + 1) * 3 + 2 = 23 by rows.
    return values[(block * size + (by_columns ? c : r)) * size + (by_columns ? r : c)];
  }
  // take(block, its column) for a row
  template <class Take>
  void row(int64_t r, const Take& take) const {
    // Base is taken off both the position and the column, so take sees numbers from zero whatever
    // the base. An empty row calls nothing.
    for (int64_t p = begin[r] - base; p < begin[r + 1] - base; ++p) take(p, column[p] - base);
  }
};

// Joins the direct calls of the kernels in one place. The tests check multiply against a wide sum,
// then against a model of the rounding, and finally use it as the reference for the driver.
template <class Types>
struct SparseTimesDense : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;

  // By the kernel for blocks or, with elements, for rows.
  void multiply(Int first, Int last, T alpha, const Blocks<T, Int>& a, Dense<T>& b, T beta,
                Dense<T>& c, bool as_blocks) {
    const Int n = c.columns(), ldb = b.stored.ld, ldc = c.stored.ld;
    if (as_blocks) {
      // One kernel serves all block sizes and both layouts; each layout goes in as a number, 0 for
      // rows and 7 for columns, once for the blocks and once for the dense matrices.
      const auto f = this->template kernel<int32_t(QEL_SPARSE_BSR_MM(T, Int))>("bsr_ng_n_mm_rows");
      EXPECT_EQ(f(first, last, a.rows, n, a.size, 7 * a.by_columns, a.begin.data(), a.column.data(),
                  a.values.data(), alpha, 7 * b.by_columns, b.stored.data(), ldb, beta,
                  c.stored.data(), ldc, a.base),
                0);
    } else {
      // The two kernels for rows of elements share a signature but not its use. The one for dense
      // columns gets a separate array of row ends, here begin moved by one since rows follow each
      // other without gaps; the other gets null there.
      const auto f = this->template kernel<int32_t(QEL_SPARSE_CSR_MM(T, Int))>(
          b.by_columns ? "csr_ng_n_mm_f_ker" : "csr_ng_n_mm_c_ker");
      // A column index picks a row of b. By columns, neighbouring rows are neighbouring elements,
      // so moving the pointer back by base makes index 1 land on element 0. By rows the pointer
      // stays as it is and the kernel has only the base argument to go by.
      EXPECT_EQ(
          f(first, last, n, alpha, a.values.data(), a.column.data(), a.begin.data(),
            b.by_columns ? a.begin.data() + 1 : nullptr,
            b.stored.data() - (b.by_columns ? a.base : 0), ldb, c.stored.data(), ldc, beta, a.base),
          0);
    }
  }
};
TYPED_TEST_SUITE(SparseTimesDense, Types);

TYPED_TEST(SparseTimesDense, is_the_product_by_every_kernel) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // Size 0 and size 1 describe the same matrix, b being 1 for both, but 0 goes to the kernels for
  // rows and 1 to the one for blocks.
  for (const int64_t size : {0, 1, 2, 3, 4, 5, 8, 9, 17})  // 0: rows of elements
    for (const int64_t n : {1, 2, 3, 4, 5, 7, 8, 9, 16, 17, 40})
      for (const int kind : {0, 1, 2, 3}) {
        // Bit 0 of kind lays out the dense matrices and bit 1 the blocks, so the four kinds are
        // all the pairs of layouts.
        const bool dense_by_columns = kind & 1;
        // Odd n counts positions from 1 and even n from 0, which covers both bases without another
        // loop.
        const int base = n % 2;
        const int64_t b = std::max<int64_t>(size, 1);
        const Blocks<T, Int> a(6, 5, b, kind & 2, base, this->random);
        Dense<T> x(5 * b, n, dense_by_columns, this->random), y(6 * b, n, dense_by_columns);
        const T alpha = this->random.template value<T>();
        // Beta is zero for n of 3 and 9 only. Then y is not filled below, as its old content must
        // not count.
        const T beta = n % 3 ? this->random.template value<T>() : T{};
        if (!is_zero(beta))
          for (int64_t i = 0; i < y.rows(); ++i)
            for (int64_t j = 0; j < n; ++j) y(i, j) = this->random.template value<T>();
        // Has to be built before the kernels run, because they overwrite the y it starts from.
        // Element (i, j) is at i * n + j whatever the layout of y.
        std::vector<Sum<T>> want;
        for (int64_t i = 0; i < y.rows(); ++i)
          for (int64_t j = 0; j < n; ++j) want.emplace_back(beta, y(i, j));
        for (int64_t r = 0; r < a.rows; ++r)
          a.row(r, [&](int64_t p, int64_t c) {
            // Row i of block row r is row r * b + i of y, and column k of block column c is row c
            // * b + k of x. With b = 3, block row 1 and i = 2 give row 5.
            for (int64_t i = 0; i < b; ++i)
              for (int64_t k = 0; k < b; ++k)
                for (int64_t j = 0; j < n; ++j)
                  want[(r * b + i) * n + j].add(wide(alpha) * wide(a.at(p, i, k)) *
                                                wide(x(c * b + k, j)));
          });
        // The ranges cover rows 0 to 6 once each, with an empty one between. Were a row touched
        // twice, beta would be applied to it twice and the comparison would fail.
        for (const auto& [first, last] : {std::pair{0, 2}, {2, 2}, {2, 6}})
          this->multiply(first, last, alpha, a, x, beta, y, size > 0);
        // A bound instead of equality, since the wide sum does not round as the kernels do. Exact
        // agreement is the matter of rounds_as_stated.
        for (int64_t i = 0; i < y.rows(); ++i)
          for (int64_t j = 0; j < n; ++j)
            ASSERT_LE(distance(y(i, j), want[i * n + j]), 12)
                << "blocks of " << size << ", kind " << kind << ", (" << i << ", " << j << ") of "
                << n << " columns";
      }
}

// ---- orders ----

// One element of C, as the kind of call asks for it.
template <class T, class Int>
T element_of(const Blocks<T, Int>& a, bool as_blocks, bool dense_by_columns, int64_t i, int64_t j,
             T alpha, Dense<T>& x, T beta, T old) {
  // Row i of C belongs to block row i / size and is row i % size inside it. Rows of elements come
  // here with size 1, so inside is 0.
  const int64_t size = a.size, inside = i % size;
  const bool overwrite = is_zero(beta), small = size == 2 || size == 3;
  // With a zero beta the old element is not used at all, not even multiplied by zero; a NaN in it
  // would otherwise spread.
  const auto scaled_old = [&] { return overwrite ? T{} : mul(beta, old); };
  // For orders in which beta * old joins last, in one fused step that does not round the product
  // by itself.
  const auto end = [&](T sum) { return overwrite ? sum : fused(sum, beta, old); };
  // For orders that keep alpha out until the row is summed. Here beta * old is rounded first and
  // alpha * sum is fused onto it, the reverse of what end does.
  const auto end_of_total = [&](T sum) {
    return overwrite ? mul(alpha, sum) : fused(scaled_old(), alpha, sum);
  };
  // Walks row i in the order in which the terms are added, which is what decides the rounding. The
  // blocks come as stored, unsorted, and a column named twice is visited twice.
  const auto terms = [&](const auto& take) {
    a.row(i / size, [&](int64_t p, int64_t c) {
      // Blocks of 2 begin with their second column; with real blocks and C by columns, in the last
      // two of four.
      const bool second_first =
          size == 2 && (!dense_by_columns || (!Complex<T> && a.by_columns && j % 4 >= 2));
      for (int64_t n = 0; n < size; ++n) {
        // With size 2 and second_first, n = 0 takes column 1 and n = 1 column 0. The callers get n
        // and not k, so that n == 0 still marks the first term of a block and n == size - 1 the
        // last.
        const int64_t k = second_first ? 1 - n : n;
        take(n, a.at(p, inside, k), x(c * size + k, j));
      }
    });
  };
  // sum runs over the whole row, while total covers one block and starts anew with the next.
  T sum{}, total{};
  if (!as_blocks) {
    // Real rows of elements: e * b is summed without alpha, which comes in once at the end
    // together with beta * old.
    if (!Complex<T>) {
      terms([&](int64_t, T e, T b) { sum = fused(sum, e, b); });
      return end_of_total(sum);
    }
    // Complex rows of elements go the other way: beta * old is the start and each entry is scaled
    // by alpha before it meets b. Nothing is left to do at the end.
    sum = scaled_old();
    terms([&](int64_t, T e, T b) { sum = fused(sum, scaled(e, alpha), b); });
    return sum;
  }
  if (!dense_by_columns) {
    // C by rows: the first product of a block is rounded alone and later ones join half fused. The
    // finished total then joins sum times alpha. The order of arguments matters, as half_fused
    // fuses only the real part of its second argument.
    terms([&](int64_t n, T e, T b) {
      total = n ? half_fused(total, e, b) : mul(e, b);
      if (n == size - 1) sum = half_fused(sum, total, alpha);
    });
    return end(sum);
  }
  // Complex blocks with C by columns keep no total for a block: alpha * e is rounded for each
  // element and then fused with b.
  if (Complex<T>) {
    terms([&](int64_t, T e, T b) { sum = fused(sum, mul(alpha, e), b); });
    return end(sum);
  }
  // Real blocks of 2 or 3 stored by columns are summed straight across the row, without a stop at
  // the end of each block, and alpha is applied once.
  if (small && a.by_columns) {
    terms([&](int64_t, T e, T b) { sum = fused(sum, e, b); });
    return end_of_total(sum);
  }
  // What remains is real with C by columns: blocks of 4 or 8, and those of 2 or 3 stored by rows.
  // Blocks by columns start from beta * old, blocks by rows add it last, hence the two ways of
  // returning.
  if (a.by_columns) sum = scaled_old();
  terms([&](int64_t n, T e, T b) {
    // Each block starts again from zero, and its total goes into sum with alpha in one fused step
    // after the last element.
    total = fused(n ? total : T{}, e, b);
    if (n == size - 1) sum = fused(sum, alpha, total);
  });
  return a.by_columns ? sum : end(sum);
}

// Compares for equality, so any change in the order of a kernel's steps shows here even when the
// result is as accurate as before. The model in element_of must then change along with it.
TYPED_TEST(SparseTimesDense, rounds_as_stated) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  for (const int64_t size : {0, 2, 3, 4, 8})
    for (const int kind : {0, 1, 2, 3})
      for (const bool overwrite : {false, true}) {
        const bool as_blocks = size > 0, dense_by_columns = kind & 1;
        if (!as_blocks && dense_by_columns) continue;  // as the classic products
        // Sixteen columns reach every value of j % 4, which the model needs where the last two of
        // four take another order.
        const int64_t b = std::max<int64_t>(size, 1), n = 16;
        const Blocks<T, Int> a(6, 5, b, kind & 2, 0, this->random);
        Dense<T> x(5 * b, n, dense_by_columns, this->random);
        // got starts as a copy and is overwritten; old stays untouched because the model asks for
        // the earlier element.
        Dense<T> old(6 * b, n, dense_by_columns, this->random), got = old;
        const T alpha = this->random.template value<T>();
        const T beta = overwrite ? T{} : this->random.template value<T>();
        this->multiply(0, 6, alpha, a, x, beta, got, as_blocks);
        for (int64_t i = 0; i < old.rows(); ++i)
          for (int64_t j = 0; j < n; ++j)
            ASSERT_TRUE(got(i, j) ==
                        element_of(a, as_blocks, dense_by_columns, i, j, alpha, x, beta, old(i, j)))
                << "blocks of " << size << ", kind " << kind << ", (" << i << ", " << j << ')';
      }
}

// ---- the driver ----

TYPED_TEST(SparseTimesDense, goes_every_road_of_the_driver) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Call = Routines<T, Int>;
  const SparseMatrixDescriptor kinds[] = {whole,
                                          {symmetric, SparseFill::lower, SparseDiag::unit},
                                          {triangular, SparseFill::upper, SparseDiag::non_unit}};
  for (const SparseMatrixDescriptor& kind : kinds)
    for (const SparseOp operation : operations)
      for (const bool csc : {false, true})
        for (const int columns : {1, 9}) {
          const Meaning m{kind, operation, csc};
          // Only the whole matrix may be oblong; the symmetric and triangular kinds need as many
          // columns as rows.
          const int64_t rows = 40, depth = kind == whole ? 30 : rows;
          auto entries = this->matrix(rows, depth, 25);
          // These are the entries of the matrix that really multiplies x, with the kind and the
          // operation already applied. They are taken before the swap below, which is only about
          // storage.
          const auto effective = meant(m, entries, rows);
          if (csc)
            for (auto& e : entries) std::swap(e.row, e.column);
          // After the swap, row means the stored line, which is a column for CSC. A stable sort
          // keeps the order of entries within a line.
          std::ranges::stable_sort(entries, {}, &Entry<T>::row);
          Array<Int> ptr((csc ? depth : rows) + 1, 1), index(entries.size());
          Array<T> values(entries.size());
          for (int64_t i = 0; i < index.size(); ++i) {
            index[i] = entries[i].column + 1, values[i] = entries[i].value;
            // Every element starts at 1, the base, and the count of line l gathers in ptr[l + 1].
            ++ptr[entries[i].row + 1];
          }
          // Turns counts into positions; each element holds one base too many, which the -1
          // removes. Lines of 2, 0 and 3 entries give 1, 3, 1, 4 before and 1, 3, 3, 6 after.
          for (int64_t l = 1; l < ptr.size(); ++l) ptr[l] += ptr[l - 1] - 1;
          SparseMatrixHandle<Int>* a;
          ASSERT_EQ(
              (csc ? Call::create_csc : Call::create_csr)(
                  &a, 1, rows, depth, ptr.data(), ptr.data() + 1, index.data(), values.data()),
              success);
          const bool turned = operation != SparseOp::none;
          // The plain calls come first because both rounds share one handle, which the second
          // round hints and optimizes.
          for (const bool optimized : {false, true})
            for (const auto layout : {MatrixLayout::row_major, MatrixLayout::column_major}) {
              const bool by_columns = layout == MatrixLayout::column_major;
              if (optimized) {
                // A hint for CSC is refused, yet optimize and the products after it must still
                // succeed.
                EXPECT_EQ(Call::mm_hint(a, operation, &kind, layout, columns, 10),
                          csc ? not_supported : success);
                EXPECT_EQ(Call::optimize(a), success);
              }
              // An operation other than none exchanges the two lengths: x then has as many rows as
              // the matrix, and y as many as it has columns.
              Dense<T> x(turned ? rows : depth, columns, by_columns, this->random);
              // other copies y so that the run with one thread and the run with four start from
              // the same values. want must also be taken before either runs.
              Dense<T> y(turned ? depth : rows, columns, by_columns, this->random), other = y;
              const T alpha = this->random.template value<T>(),
                      beta = this->random.template value<T>();
              std::vector<Sum<T>> want;
              for (int64_t i = 0; i < y.rows(); ++i)
                for (int64_t j = 0; j < columns; ++j) want.emplace_back(beta, y(i, j));
              for (const auto& e : effective)
                for (int64_t j = 0; j < columns; ++j)
                  want[e.row * columns + j].add(wide(alpha) * wide(e.value) * wide(x(e.column, j)));
              for (const int threads : {1, 4}) {
                const WithThreads some(threads);
                Dense<T>& to = threads == 1 ? y : other;
                EXPECT_EQ(Call::mm(operation, &kind, a, alpha, layout, x.stored.data(), columns,
                                   x.stored.ld, beta, to.stored.data(), to.stored.ld),
                          success);
                for (int64_t i = 0; i < y.rows(); ++i)
                  for (int64_t j = 0; j < columns; ++j)
                    ASSERT_LE(distance(to(i, j), want[i * columns + j]), 20)
                        << m.name() << " (" << i << ", " << j << ')';
              }
            }
          Call::destroy(a);
        }
}

// Blocks by a handle, one thread or many.
TYPED_TEST(SparseTimesDense, takes_blocks_through_the_driver) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Call = Routines<T, Int>;
  // Large enough to be shared out: 900 block rows of 3 make 2700 rows of C, while 5 block columns
  // need only 15 rows of x.
  const Blocks<T, Int> a(900, 5, 3, true, 1, this->random);
  SparseMatrixHandle<Int>* handle;
  ASSERT_EQ(Call::create_bsr(&handle, 1, MatrixLayout::column_major, 900, 5, 3, a.begin.data(),
                             a.begin.data() + 1, a.column.data(), a.values.data()),
            success);
  Dense<T> x(15, 16, false, this->random), want(2700, 16, false, this->random), got = want;
  // The kernel called once over all block rows sets the reference; got was copied before this, so
  // both start from the same C.
  this->multiply(0, 900, T{2}, a, x, T{3}, want, true);
  const WithThreads four(4);
  EXPECT_EQ(Call::mm(SparseOp::none, &whole, handle, T{2}, MatrixLayout::row_major, x.stored.data(),
                     16, x.stored.ld, T{3}, got.stored.data(), got.stored.ld),
            success);
  // Equality, not nearness: how the rows are divided among threads must not change how any element
  // is rounded.
  EXPECT_TRUE(got.stored.all == want.stored.all);
  Call::destroy(handle);
}

// Rows that reach far take few columns at a time.
TEST(SparseTimesDenseDriver, takes_columns_in_turn) {
  const int64_t depth = 600'000, n = 9;
  // Row 0 has its last column before its first, so the entries are out of order and span the whole
  // width. Row 1 has a single entry in the middle.
  const int64_t ptr[] = {0, 2, 3}, column[] = {depth - 1, 0, depth / 2};
  const double values[] = {1, 2, 3};
  std::vector<double> b(depth * n), c(2 * n);
  // Small whole numbers keep the sums exact, so equality can be asked for. As 600000 % 7 is 2, the
  // next column starts at another value, and a mix-up of columns shows.
  for (int64_t i = 0; i < depth * n; ++i) b[i] = i % 7;
  SparseMatrixHandle<int64_t>* a;
  qel_sparse_d_create_csr_i8_avx2(&a, 0, 2, depth, ptr, ptr + 1, column, values);
  EXPECT_EQ(qel_sparse_d_mm_i8(SparseOp::none, &whole, a, 1, MatrixLayout::column_major, b.data(),
                               n, depth, 0, c.data(), 2),
            success);
  for (int64_t j = 0; j < n; ++j) {
    const double* const from = b.data() + j * depth;
    // For j = 0 the values read are 1, 0 and 1, so c begins with 1 + 2 * 0 = 1 and 3 * 1 = 3.
    EXPECT_TRUE(c[2 * j] == from[depth - 1] + 2 * from[0] && c[2 * j + 1] == 3 * from[depth / 2])
        << j;
  }
  qel_sparse_destroy_i8_avx2(a);
}

// The first check that fails decides, and nothing has changed then; so with refused memory.
TEST(SparseTimesDenseDriver, refuses_what_it_does_not_serve) {
  const int64_t ptr[] = {0, 2, 3}, column[] = {0, 1, 1};
  const double values[] = {1, 2, 3}, b[] = {1, 1, 1, 1};
  double c[] = {3, 4, 5, 6};
  SparseMatrixHandle<int64_t>* a;
  qel_sparse_d_create_csr_i8_avx2(&a, 0, 2, 2, ptr, ptr + 1, column, values);
  const SparseMatrixDescriptor mirrored{symmetric, SparseFill::upper, SparseDiag::non_unit};
  const auto by_rows = MatrixLayout::row_major;
  // The first case breaks two rules, a null b and an unknown layout, and must report the null. The
  // last has a fitting ldb of 2 but an ldc of 1, too short for the two rows of a column.
  const struct {
    const double* b;
    MatrixLayout layout;
    int64_t columns, ldb, ldc;
    SparseStatus status;
  } cases[] = {{nullptr, MatrixLayout{100}, 2, 2, 2, null_pointer},
               {b, MatrixLayout{100}, 2, 2, 2, invalid_value},
               {b, by_rows, 0, 2, 2, invalid_value},
               {b, by_rows, 2, 1, 2, invalid_value},
               {b, MatrixLayout::column_major, 1, 2, 1, invalid_value}};
  for (const auto& t : cases)
    EXPECT_EQ(qel_sparse_d_mm_i8(SparseOp::none, &whole, a, 1, t.layout, t.b, t.columns, t.ldb, 0,
                                 c, t.ldc),
              t.status)
        << &t - cases;
  // Refuses a later allocation on each turn, until n is beyond those the call makes and it
  // succeeds. No number of allocations is written down, so the test holds when that changes.
  for (int64_t n = 1;; ++n) {
    const RefuseAllocation refuse(n);
    const SparseStatus status =
        qel_sparse_d_mm_i8(SparseOp::none, &mirrored, a, 1, by_rows, b, 2, 2, 0, c, 2);
    if (status == success) break;
    EXPECT_EQ(status, no_memory);
    // Also covers the cases above, which were given the same c. Of its elements, 4 and 6 are the
    // ones a finished product would change.
    EXPECT_TRUE(c[0] == 3 && c[1] == 4 && c[2] == 5 && c[3] == 6) << n;
  }
  // The upper triangle mirrored is (1, 2), (2, 3); times ones that gives rows of 3 and 5, and beta
  // of 0 drops what c held.
  EXPECT_TRUE(c[0] == 3 && c[1] == 3 && c[2] == 5 && c[3] == 5);
  qel_sparse_destroy_i8_avx2(a);
}

}  // namespace
}  // namespace qel::test
