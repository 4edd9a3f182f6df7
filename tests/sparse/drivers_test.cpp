// Products through the core library, by every road that a handle may take.

#include <algorithm>
#include <utility>

#include "core/control.hpp"
#include "core_api/sparse_products.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/routines.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using enum SparseStatus;

// The base class makes random matrices and reference results, and Call picks the library routines
// for the types. Tests build a Matrix, work out the entries that the product should see, and give
// both to expect_product.
template <class Types>
struct SparseDriver : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;
  using Call = Routines<T, Int>;

  // Three arrays, which begin with an entry before the first row. A pattern has no values.
  struct Matrix {
    // Entry 0 of index and values belongs to no row, and ptr[0] is base + 1 instead of base. A
    // driver that took the first row to start at the base would read one entry too early.
    Array<Int> ptr, index;
    Array<T> values;
    // Owned by the Matrix, whose destructor destroys it. Pass a Matrix by reference, since a copy
    // would hold the same handle.
    SparseMatrixHandle<Int>* handle;
    Matrix(int64_t m, int64_t n, int base, std::vector<typename SparseDriver::Entry> entries,
           bool by_columns, bool pattern = false)
        : ptr((by_columns ? n : m) + 1, base + 1), index(entries.size() + 1), values(index.size()) {
      // After the swap `row` means the line that is compressed, so the rest of the constructor
      // serves both formats. The entries came by value, and the caller's list keeps its order.
      if (by_columns)
        for (auto& e : entries) std::swap(e.row, e.column);
      // Only lines are sorted. Within a line the entries keep the order in which they came, so
      // columns need not ascend.
      std::ranges::stable_sort(entries, {}, &SparseDriver::Entry::row);
      for (size_t i = 0; i < entries.size(); ++i) {
        index[i + 1] = entries[i].column + base, values[i + 1] = entries[i].value;
        // Until the sum below, ptr[l + 1] holds base + 1 plus the number of entries in line l.
        ++ptr[entries[i].row + 1];
      }
      // The subtraction takes off the base + 1 that each count started with. With base 0 and lines
      // of 2 and 1 entries, ptr goes from 1, 3, 2 to 1, 3, 4.
      for (int64_t l = 1; l < ptr.size(); ++l) ptr[l] += ptr[l - 1] - ptr[0];
      EXPECT_EQ((by_columns ? Call::create_csc : Call::create_csr)(
                    &handle, base, m, n, ptr.data(), ptr.data() + 1, index.data(),
                    pattern ? nullptr : values.data()),
                success);
    }
    ~Matrix() { Call::destroy(handle); }
  };

  // Both drivers, on one thread and on four: the same bits where that is promised.
  void expect_product(const Matrix& a, const Meaning& m,
                      const std::vector<typename SparseDriver::Entry>& effective, int64_t rows,
                      int64_t columns, bool same_bits, const std::string& what) {
    SCOPED_TRACE(m.name() + what);
    // Beta is zero in about half of the calls, and then y goes in without being filled.
    const T alpha = this->random.template value<T>();
    const T beta = this->random.integer(0, 1) ? this->random.template value<T>() : T{};
    Array<T> x(columns, this->random), old(rows);
    if (!is_zero(beta)) this->random.fill(old);
    // The reference is computed from the effective entries, which already contain what the
    // operation and the descriptor make of the stored ones.
    const auto want = this->product(effective, alpha, beta, x, old);
    // Results 0 and 1 are those of mv on one and on four threads, 2 and 3 those of dotmv. All
    // start from the same old vector.
    Array<T> y[4] = {old, old, old, old};
    T dot[2];
    for (const int k : {0, 1}) {
      const WithThreads threads(k ? 4 : 1);
      EXPECT_EQ(Call::mv(m.operation, &m.matrix, a.handle, alpha, x.data(), beta, y[k].data()),
                success);
      this->expect_near(want, y[k], k ? "four threads" : "one thread");
      // The dot product pairs x with y, which takes vectors of one length.
      if (rows != columns) continue;
      EXPECT_EQ(Call::dotmv(m.operation, &m.matrix, a.handle, alpha, x.data(), beta,
                            y[k + 2].data(), dot + k),
                success);
      // The sum uses the y of mv, so dotmv is also held to the result of the other driver. Neither
      // factor is conjugated.
      Sum<T> sum;
      for (int64_t r = 0; r < rows; ++r) sum.add(wide(x[r]) * wide(y[k][r]));
      EXPECT_LT(distance(dot[k], sum), 100);
    }
    if (!same_bits) return;
    EXPECT_TRUE(y[0] == y[1]);
    if (rows != columns) return;
    // The parameter hides the function of the same name, hence the qualifier.
    EXPECT_TRUE(y[0] == y[2] && y[0] == y[3] && test::same_bits(dot[0], dot[1]));
  }
};
// What differs between the widths of indices shows in the kernels.
TYPED_TEST_SUITE(SparseDriver, SomeTypes);

// With enough entries for several pieces, with less, and with the few of tiny matrices. Hints bring
// slices, and the transpose of what is not symmetric.
TYPED_TEST(SparseDriver, multiplies_before_and_after_optimize) {
  using Call = typename TestFixture::Call;
  const SparseMatrixDescriptor descriptors[] = {
      whole,
      {symmetric, SparseFill::lower, SparseDiag::unit},
      {symmetric, SparseFill::lower, SparseDiag::non_unit},
      {symmetric, SparseFill::upper, SparseDiag::non_unit},
      {hermitian, SparseFill::upper, SparseDiag::non_unit},
      {triangular, SparseFill::upper, SparseDiag::unit},
      {diagonal}};
  for (SparseMatrixDescriptor d : descriptors)
    for (const SparseOp operation : operations)
      for (const int kind : {0, 1, 2, 3}) {
        // Kinds 0 and 1 are large, by rows and by columns; 2 and 3 are tiny in the same order.
        const bool by_columns = kind % 2, tiny = kind > 1;
        // The table gives only the kind for this one. d is a copy, and it must be complete before
        // Meaning and the drivers read it.
        if (d.matrix_kind == diagonal) d.diag = SparseDiag::non_unit;
        const Meaning m{d, operation, by_columns};
        // Tiny refers to the entries: such a matrix still has 90 rows. Only general and symmetric
        // ones get 700.
        const int64_t n = m.one_of(general, symmetric) && !tiny ? 700 : 90;
        auto entries = this->matrix(n, n, tiny ? 6 : n * 4 / 5);
        const auto effective = meant(m, entries, n);
        const typename TestFixture::Matrix a(n, n, by_columns, entries, by_columns);
        // Before optimize, the same bits are asked for only where m.overwrites() holds.
        this->expect_product(a, m, effective, n, n, m.overwrites(), tiny ? " tiny" : "");
        if (by_columns) continue;
        // The hint has to come first, because optimize prepares for the calls that were announced.
        // Afterwards the promise of equal bits is wider: it fails only for mirrored matrices.
        EXPECT_EQ(Call::mv_hint(a.handle, operation, &d, 10), success);
        EXPECT_EQ(Call::optimize(a.handle), success);
        this->expect_product(a, m, effective, n, n, !m.is_mirrored(), " optimized");
      }
}

// Short rows of unlike lengths are read in registers, with what lies behind them: that counts for
// nothing, whatever x has there. Of floats there are more than the caches hold.
TYPED_TEST(SparseDriver, multiplies_rows_of_unlike_lengths) {
  using T = typename TestFixture::T;
  constexpr int64_t n = std::same_as<T, float> ? 310'001 : 2000;
  const auto entries = this->matrix(n, n, 9);
  const typename TestFixture::Matrix a(n, n, 1, entries, false);
  this->expect_product(a, {whole, SparseOp::none, false}, entries, n, n, true, "");
  // From the middle on, x is infinite. A row may give a finite result only if all its columns lie
  // before that, so a lane that took in an entry of the next row would be noticed.
  const int64_t from = n / 2;
  Array<T> x(n, T{1}), y(n);
  std::fill(x.data() + from, x.data() + n, T{std::numeric_limits<Real<T>>::infinity()});
  // The elements are char because those of vector<bool> have no &= operator.
  std::vector<char> finite(n, true);
  for (const auto& e : entries) finite[e.row] &= e.column < from;
  TestFixture::Call::mv(SparseOp::none, &whole, a.handle, T{1}, x.data(), T{}, y.data());
  // A finite number minus itself is zero, while infinity and NaN both give NaN. One test thus
  // covers either outcome of a row that meets infinity.
  for (int64_t r = 0; r < n; ++r) EXPECT_EQ(is_zero(y[r] - y[r]), bool(finite[r])) << r;
}

// A list of types is bound to a fixture, so running the full list here takes a class of its own.
template <class Types>
struct SparseRowsApart : SparseDriver<Types> {};
TYPED_TEST_SUITE(SparseRowsApart, Types);

// The last row comes first in memory, and the first rows reach only the first columns.
TYPED_TEST(SparseRowsApart, are_multiplied_by_many_threads) {
  using Int = typename TestFixture::Int;
  using Call = typename TestFixture::Call;
  constexpr int64_t n = 700;
  auto entries = this->matrix(n, n, n * 4 / 5);
  // With r = n - 1 - row as the later number of the row, the column becomes (column + r) / 2. Row
  // 0 then reaches columns 0 to 349, and row 699 has 349 to 699. Columns 2 and 3 of row 0 would
  // both become 1, so a row may name a column twice.
  for (auto& e : entries) e.column = (e.column + n - 1 - e.row) / 2;
  typename TestFixture::Matrix a(n, n, 1, entries, false);
  Array<Int> begin(n), end(n);
  // Row 0 takes the last stored row, ptr[699] to ptr[700]. Here end[r + 1] equals begin[r], not
  // the other way round, so neither the place nor the number of entries can be had from begin
  // alone.
  for (int64_t r = 0; r < n; ++r) begin[r] = a.ptr[n - 1 - r], end[r] = a.ptr[n - r];
  // This must follow the construction of the Matrix, which needed the stored numbering. From here
  // on the entries describe the matrix as the new handle shows it.
  for (auto& e : entries) e.row = n - 1 - e.row;
  // The exchange clears the member, so the destructor cannot destroy the first handle again if the
  // assertion below ends the test.
  Call::destroy(std::exchange(a.handle, nullptr));
  ASSERT_EQ(Call::create_csr(&a.handle, 1, n, n, begin.data(), end.data(), a.index.data(),
                             a.values.data()),
            success);
  for (const SparseOp operation : operations) {
    const Meaning m{whole, operation, false};
    this->expect_product(a, m, meant(m, entries, n), n, n, m.overwrites(), "");
  }
}

// Rows of nearly the same length go into slices if there are enough calls. Rows without an entry
// forbid them, and so does a single long one in each slice.
TYPED_TEST(SparseDriver, multiplies_in_slices) {
  using T = typename TestFixture::T;
  using Call = typename TestFixture::Call;
  // Slices have eight rows. 8 fills exactly one, while 9001 and 9007 are 1125 slices with one and
  // with seven rows left over.
  for (const int64_t m : {8, 9001, 9007})
    for (const int64_t shortest : {0, 12, 15}) {
      std::vector<typename TestFixture::Entry> entries;
      // With 0 or 15, rows have 16 entries, except that every hundredth has `shortest`. With 12,
      // seven rows of each eight have 8 entries and the first has 16, or 12 if its number divides
      // by 200. Columns are drawn freely and may repeat within a row.
      for (int64_t r = 0; r < m; ++r)
        for (int64_t i = shortest == 12 && r % 8 ? 8 : r % 100 ? 16 : shortest; i > 0; --i)
          entries.push_back({r, this->random.integer(0, m - 1), this->random.template value<T>()});
      const typename TestFixture::Matrix a(m, m, 1, entries, false);
      // One handle gets both hints, the small one first: one call must not bring a plan, and the
      // later ten must still be able to.
      for (const int calls : {1, 10}) {
        EXPECT_EQ(Call::dotmv_hint(a.handle, SparseOp::none, &whole, calls), success);
        EXPECT_EQ(Call::optimize(a.handle), success);
        EXPECT_EQ(a.handle->hints->plan != nullptr, shortest == 15 && calls == 10);
      }
      this->expect_product(a, {whole, SparseOp::none, false}, entries, m, m, true, " in slices");
    }
}

TYPED_TEST(SparseDriver, multiplies_what_is_not_square_or_has_no_values) {
  using T = typename TestFixture::T;
  using Call = typename TestFixture::Call;
  // None of the shapes is square, so expect_product leaves out dotmv.
  for (const auto& [m, n] : {std::pair{3, 900}, {900, 3}, {300, 301}})
    for (const SparseOp operation : operations)
      for (const bool pattern : {false, true}) {
        auto entries = this->matrix(m, n, 100);
        auto effective = entries;
        // The expected entries are written out by hand: a pattern counts as ones, and the
        // operation conjugates or swaps.
        for (auto& e : effective) {
          if (pattern) e.value = T{1};
          if (operation == SparseOp::conjugate_transpose) e.value = conj(e.value);
          if (operation != SparseOp::none) std::swap(e.row, e.column);
        }
        const typename TestFixture::Matrix a(m, n, 0, entries, false, pattern);
        // Transposed products of a pattern are refused as long as nothing was prepared, as
        // refuse_what_they_do_not_serve shows. The hint and optimize are what make them possible
        // here.
        Call::mv_hint(a.handle, operation, &whole, 10);
        Call::optimize(a.handle);
        const bool turned = operation != SparseOp::none;
        // A transposed product takes x of length m and gives y of length n.
        this->expect_product(a, {whole, operation, false}, effective, turned ? n : m,
                             turned ? m : n, true, pattern ? " pattern" : "");
      }
}

// Row r has the columns from r on, up to three. The last rows are shorter than their slices.
TEST(SparseDrivers, keep_infinities_to_the_rows_that_have_them) {
  constexpr int n = 16;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  std::vector<int32_t> ptr{0}, column;
  for (int r = 0; r < n; ++r) {
    // Rows 0 to 13 have three entries, row 14 has two and row 15 one.
    for (int c = r; c < std::min(r + 3, n); ++c) column.push_back(c);
    ptr.push_back(column.size());
  }
  const std::vector<double> values(column.size(), 1);
  SparseMatrixHandle<int32_t>* a;
  qel_sparse_d_create_csr_i4_avx2(&a, 0, n, n, ptr.data(), ptr.data() + 1, column.data(),
                                  values.data());
  qel_sparse_set_mv_hint_i4_avx2(a, SparseOp::none, &whole, 100);
  qel_sparse_optimize_i4_avx2(a);
  // Without a plan the products below would not go through slices, and the test would show
  // nothing.
  ASSERT_NE(a->hints->plan, nullptr);
  for (const int at : {0, 7, n - 1}) {
    std::vector<double> x(n, 1), y(n);
    x[at] = infinity;
    qel_sparse_d_mv_i4(SparseOp::none, &whole, a, 1, x.data(), 0, y.data());
    // With infinity at 7, rows 5, 6 and 7 must be infinite and the others count their entries.
    // Filling up a short row with zeros times x would turn infinity into NaN, most likely with
    // infinity in the last column.
    for (int r = 0; r < n; ++r)
      EXPECT_EQ(y[r], r <= at && at < r + 3 ? infinity : std::min(3, n - r)) << at << ' ' << r;
  }
  qel_sparse_destroy_i4_avx2(a);
}

// Everything that was prepared from the old value is made anew or not used.
TYPED_TEST(SparseDriver, sees_changed_values) {
  using T = typename TestFixture::T;
  using Call = typename TestFixture::Call;
  for (const SparseOp operation : operations) {
    const T one{1}, zero{};
    const typename TestFixture::Matrix a(
        2, 2, 0, {{0, 0, one}, {0, 1, one}, {1, 0, one}, {1, 1, one}}, false);
    Call::mv_hint(a.handle, operation, &whole, 10);
    // This x picks the first column of the matrix after the operation, so y[1] is element (1, 0),
    // or (0, 1) of the stored matrix when it is transposed. That is the element changed below, and
    // y[0] stays one.
    const T x[] = {one, zero};
    T y[2];
    for (const int value : {5, 6}) {
      // Preparation comes before the change on purpose, so that whatever it copied is out of date.
      // The first product runs at once, the second after another optimize. With 6 the copies may
      // stem from the time of 5.
      Call::optimize(a.handle);
      EXPECT_EQ(Call::set_value(a.handle, operation == SparseOp::none, operation != SparseOp::none,
                                T{Real<T>(value)}),
                success);
      for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(Call::mv(operation, &whole, a.handle, one, x, zero, y), success);
        EXPECT_TRUE(y[0] == one && y[1] == T{Real<T>(value)}) << int(operation);
        Call::optimize(a.handle);
      }
    }
  }
}

// The memory hint forbids copies of the matrix, in slices too.
TEST(SparseDrivers, keep_to_the_arrays_of_the_caller_if_told) {
  // The numbers 0 to 8 serve as row pointers and as columns, which gives a diagonal with one entry
  // in each row.
  int32_t position[9];
  double values[8] = {};
  for (int i = 0; i < 9; ++i) position[i] = i;
  SparseMatrixHandle<int32_t>* a;
  qel_sparse_d_create_csr_i4_avx2(&a, 0, 8, 8, position, position + 1, position, values);
  for (const SparseOp operation : operations)
    qel_sparse_set_mv_hint_i4_avx2(a, operation, &whole, 10);
  // Taken after the hints, so that memory for them does not count.
  const int64_t before = qel_core_live_blocks();
  // 80 must go first: once 81 has let optimize make copies, the number of blocks no longer equals
  // the one before.
  for (const uint32_t policy : {80, 81}) {
    qel_sparse_set_memory_hint_i4_avx2(a, policy);
    EXPECT_EQ(qel_sparse_optimize_i4_avx2(a), success);
    EXPECT_EQ(qel_core_live_blocks() == before, policy == 80);
  }
  qel_sparse_destroy_i4_avx2(a);
}

TEST(SparseDrivers, find_rows_empty_that_end_before_they_begin) {
  // Row 0 runs from 2 to 0 and counts as empty, not as minus two entries. Row 1 has both, and with
  // x equal to the values it gives 1 * 1 + 2 * 2 = 5.
  const int32_t begin[] = {2, 0}, end[] = {0, 2}, column[] = {0, 1};
  const float values[] = {1, 2}, ones[] = {1, 0, 0, 1};
  float y[2], c[4] = {};
  SparseMatrixHandle<int32_t>* a;
  qel_sparse_s_create_csr_i4_avx2(&a, 0, 2, 2, begin, end, column, values);
  EXPECT_EQ(qel_sparse_s_mv_i4(SparseOp::none, &whole, a, 1, values, 0, y), success);
  EXPECT_TRUE(y[0] == 0 && y[1] == 5);
  EXPECT_EQ(qel_sparse_s_syprd_i4(SparseOp::none, a, ones, MatrixLayout::row_major, 2, 1, 0, c,
                                  MatrixLayout::row_major, 2),
            success);
  // The dense factor is the identity, so the result is A * A'. c[2] lies below the diagonal and is
  // left out.
  EXPECT_TRUE(c[0] == 0 && c[1] == 0 && c[3] == 5);
  qel_sparse_destroy_i4_avx2(a);
}

// Rows that ascend need no memory for columns. Others are counted anew.
TEST(SparseDrivers, add_matrices_with_more_columns_than_entries) {
  // One array element for each of 2^50 columns could not be allocated, so the first sum succeeds
  // only if no such array is asked for. The second matrix has its columns descending and few of
  // them.
  const int64_t start[] = {0, 2}, most = int64_t{1} << 50;
  const double values[] = {1, 2};
  for (const auto& [width, column] :
       {std::pair{most, std::array{int64_t{3}, most - 1}}, {9, {8, 3}}}) {
    SparseMatrixHandle<int64_t>*a, *sum;
    qel_sparse_d_create_csr_i8_avx2(&a, 0, 1, width, start, start + 1, column.data(), values);
    // The same matrix is both summands, 2 * A + A, so the columns coincide and the values triple
    // to 3 and 6.
    ASSERT_EQ(qel_sparse_d_add_i8(SparseOp::none, a, 2, a, &sum), success);
    ASSERT_EQ(sum->matrix->nnz, 2);
    for (const int i : {0, 1}) {
      EXPECT_EQ(sum->matrix->col_index.data[i], column[i]);
      EXPECT_EQ(static_cast<const double*>(sum->matrix->values.data)[i], 3 * values[i]);
    }
    qel_sparse_destroy_i8_avx2(sum);
    qel_sparse_destroy_i8_avx2(a);
  }
}

TEST(SparseDrivers, refuse_what_they_do_not_serve) {
  const int32_t ptr[] = {0, 1, 2}, column[] = {0, 1};
  const double values[] = {1, 2}, x[] = {1, 1};
  SparseMatrixHandle<int32_t>*csr, *wide, *pattern, *coo, *empty;
  qel_sparse_d_create_csr_i4_avx2(&csr, 0, 2, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&wide, 0, 1, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&pattern, 0, 2, 2, ptr, ptr + 1, column, nullptr);
  qel_sparse_d_create_coo_i4_avx2(&coo, 0, 2, 2, 2, column, column, values);
  // The rows claim one entry each, but there are no columns to read.
  qel_sparse_d_create_csr_i4_avx2(&empty, 0, 2, 2, ptr, ptr + 1, nullptr, nullptr);
  const SparseMatrixDescriptor triangle{triangular, SparseFill::lower, SparseDiag::non_unit},
      unknown{SparseMatrixKind(27)};
  const SparseOp no_operation{13};
  double y[] = {3, 4}, dot = 5;
  // Most cases are wrong in more than one way, and the status tells which check comes first: null
  // pointers, then unknown operations and kinds, then the format. A coo matrix with an unknown
  // operation is invalid_value, and with a known one not_supported.
  const struct {
    SparseOp operation;
    const SparseMatrixDescriptor* matrix;
    SparseMatrixHandle<int32_t>* a;
    const double* x;
    SparseStatus status;
  } cases[] = {{no_operation, &unknown, nullptr, x, null_pointer},
               {no_operation, nullptr, csr, x, null_pointer},
               {no_operation, &unknown, csr, nullptr, null_pointer},
               {no_operation, &whole, coo, x, invalid_value},
               {SparseOp::none, &unknown, coo, x, invalid_value},
               {SparseOp::none, &whole, coo, x, not_supported},
               {SparseOp::none, &triangle, wide, x, invalid_value},
               {SparseOp::transpose, &whole, pattern, x, not_supported},
               {SparseOp::none, &triangle, pattern, x, not_supported}};
  for (const auto& c : cases) {
    EXPECT_EQ(qel_sparse_d_mv_i4(c.operation, c.matrix, c.a, 1, c.x, 0, y), c.status) << &c - cases;
    EXPECT_EQ(qel_sparse_d_dotmv_i4(c.operation, c.matrix, c.a, 1, c.x, 0, y, &dot), c.status)
        << &c - cases;
  }
  const float single[] = {1, 1};
  float result[2];
  EXPECT_EQ(qel_sparse_s_mv_i4(SparseOp::none, &whole, csr, 1, single, 0, result), invalid_value);
  EXPECT_EQ(qel_sparse_d_dotmv_i4(SparseOp::none, &whole, csr, 1, x, 0, y, nullptr), null_pointer);
  // A matrix of one row and two columns has no dot product of x and y.
  EXPECT_EQ(qel_sparse_d_dotmv_i4(SparseOp::none, &whole, wide, 1, x, 0, y, &dot), invalid_value);
  const SparseMatrixDescriptor mirrored{symmetric, SparseFill::lower, SparseDiag::non_unit};
  // The temporary left of the comma lives until the call is done, so the refusal is in force while
  // mv runs. Beta is 2, so a driver that scaled y before it asked for memory would be caught.
  EXPECT_EQ((RefuseAllocation(1), qel_sparse_d_mv_i4(SparseOp::none, &mirrored, csr, 1, x, 2, y)),
            no_memory);
  EXPECT_TRUE(y[0] == 3 && y[1] == 4 && dot == 5);

  // Without columns a matrix has no entries, whatever its rows say. It is no pattern then, in no
  // form.
  SparseMatrixHandle<int32_t>*copied, *blocks, *sum;
  qel_sparse_convert_csr_i4_avx2(empty, SparseOp::none, &copied);
  qel_sparse_convert_bsr_i4_avx2(empty, 2, MatrixLayout::row_major, SparseOp::none, &blocks);
  qel_sparse_d_add_i4(SparseOp::none, empty, 1, empty, &sum);
  for (auto* a : {empty, copied, blocks, sum})
    for (const auto& matrix : {whole, mirrored})
      for (const SparseOp operation : operations) {
        // With no entries only beta acts and doubles y. Halving restores it exactly, so the final
        // check covers all rounds.
        EXPECT_EQ(qel_sparse_d_mv_i4(operation, &matrix, a, 1, x, 2, y), success);
        y[0] /= 2, y[1] /= 2;
      }
  EXPECT_TRUE(y[0] == 3 && y[1] == 4);
  for (auto* a : {csr, wide, pattern, coo, empty, copied, blocks, sum})
    qel_sparse_destroy_i4_avx2(a);
}

// More columns than entries: rows are merged.
TEST(SparseDrivers, add_matrices_that_count_from_different_bases) {
  for (const int32_t base : {0, 1}) {
    // Counted from zero, a has columns 2 and 3, b has 0, 1 and 3. They meet in column 3 alone, and
    // only if each is read with its own base.
    const int32_t other = !base, a_ptr[] = {base, base + 2}, a_column[] = {base + 2, base + 3},
                  b_ptr[] = {other, other + 3}, b_column[] = {other, other + 1, other + 3};
    const double a_values[] = {1, 2}, b_values[] = {10, 20, 30};
    SparseMatrixHandle<int32_t>*a, *b, *sum = nullptr;
    qel_sparse_d_create_csr_i4_avx2(&a, base, 1, 9, a_ptr, a_ptr + 1, a_column, a_values);
    qel_sparse_d_create_csr_i4_avx2(&b, other, 1, 9, b_ptr, b_ptr + 1, b_column, b_values);
    ASSERT_EQ(qel_sparse_d_add_i4(SparseOp::none, a, 1, b, &sum), success);
    // Powers of 100 keep the columns apart in the digits: 10 + 20 * 100 + 1 * 10000 + 32 * 1000000
    // = 32012010. The product reads sum through its handle, so its own base does not matter.
    const double x[9] = {1, 100, 1e4, 1e6};
    double y = 0;
    EXPECT_EQ(qel_sparse_d_mv_i4(SparseOp::none, &whole, sum, 1, x, 0, &y), success);
    EXPECT_EQ(y, 32012010) << base;
    for (auto* handle : {a, b, sum}) qel_sparse_destroy_i4_avx2(handle);
  }
}

TEST(SparseDrivers, refuse_sums_and_dense_products_that_cannot_be) {
  const int32_t ptr[] = {0, 1, 2}, column[] = {0, 1};
  const double values[] = {1, 2}, b[] = {1, 0, 0, 1};
  const float singles[] = {1, 2};
  SparseMatrixHandle<int32_t>*csr, *wide, *pattern, *coo, *single, *sum = nullptr;
  qel_sparse_d_create_csr_i4_avx2(&csr, 0, 2, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&wide, 0, 1, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&pattern, 0, 2, 2, ptr, ptr + 1, column, nullptr);
  qel_sparse_d_create_coo_i4_avx2(&coo, 0, 2, 2, 2, column, column, values);
  qel_sparse_s_create_csr_i4_avx2(&single, 0, 2, 2, ptr, ptr + 1, column, singles);
  const SparseOp none = SparseOp::none, no_operation{13};
  const auto rows = MatrixLayout::row_major, columns = MatrixLayout::column_major;
  double c[] = {3, 4, 5, 6};

  // As above, the order of the checks shows where a case has several faults. Transposing turns
  // only the first summand: wide would fit itself, but its transpose has two rows and one column.
  const struct {
    SparseOp operation;
    SparseMatrixHandle<int32_t>*a, *b;
    SparseStatus status;
  } sums[] = {
      {no_operation, nullptr, csr, null_pointer}, {no_operation, csr, nullptr, null_pointer},
      {no_operation, coo, coo, invalid_value},    {none, coo, coo, not_supported},
      {none, single, csr, invalid_value},         {none, csr, single, invalid_value},
      {none, wide, csr, invalid_value},           {SparseOp::transpose, wide, wide, invalid_value},
      {none, pattern, csr, not_supported},        {none, csr, pattern, not_supported}};
  for (const auto& t : sums)
    EXPECT_EQ(qel_sparse_d_add_i4(t.operation, t.a, 1, t.b, &sum), t.status) << &t - sums;
  EXPECT_EQ(qel_sparse_d_add_i4(none, csr, 1, csr, nullptr), null_pointer);
  // A refused sum must leave the caller's pointer alone.
  EXPECT_EQ(sum, nullptr);

  // Both drivers share this table. Transposed, wide gives a result of order 2, for which ldc 1 is
  // too small, though it would do for the product of order 1 without the transpose.
  const struct {
    SparseOp operation;
    SparseMatrixHandle<int32_t>* a;
    MatrixLayout layout;
    int32_t ldc;
    SparseStatus status;
  } products[] = {{no_operation, nullptr, rows, 2, null_pointer},
                  {no_operation, coo, rows, 2, invalid_value},
                  {none, coo, MatrixLayout{103}, 2, invalid_value},
                  {none, coo, rows, 2, not_supported},
                  {none, single, rows, 2, invalid_value},
                  {none, csr, rows, 1, invalid_value},
                  {SparseOp::transpose, wide, columns, 1, invalid_value},
                  {none, pattern, rows, 2, not_supported}};
  for (const auto& t : products) {
    EXPECT_EQ(qel_sparse_d_syrkd_i4(t.operation, t.a, 1, 0, c, t.layout, t.ldc), t.status)
        << &t - products;
    EXPECT_EQ(qel_sparse_d_syprd_i4(t.operation, t.a, b, t.layout, 2, 1, 0, c, t.layout, t.ldc),
              t.status)
        << &t - products;
  }
  // Only the dense factor varies here; the result stays by rows with a valid ldc. Column storage
  // for the factor is refused because the two layouts differ.
  const auto with_dense = [&](const double* b, MatrixLayout layout, int32_t ldb) {
    return qel_sparse_d_syprd_i4(none, csr, b, layout, ldb, 1, 0, c, rows, 2);
  };
  EXPECT_EQ(with_dense(nullptr, rows, 2), null_pointer);
  EXPECT_EQ(with_dense(b, MatrixLayout{103}, 2), invalid_value);
  EXPECT_EQ(with_dense(b, rows, 1), invalid_value);
  EXPECT_EQ(with_dense(b, columns, 2), not_supported);
  EXPECT_EQ(qel_sparse_d_syrkd_i4(none, csr, 1, 0, nullptr, rows, 2), null_pointer);
  EXPECT_TRUE(c[0] == 3 && c[1] == 4 && c[2] == 5 && c[3] == 6);
  for (auto* a : {csr, wide, pattern, coo, single}) qel_sparse_destroy_i4_avx2(a);
}

}  // namespace
}  // namespace qel::test
