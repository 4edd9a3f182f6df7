// Products of matrices of small dense blocks with one vector: every kernel by its name, and the
// driver, against the elements that a descriptor speaks of.

#include "kernel_api/sparse_mv.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/routines.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using enum SparseStatus;

// With lower or upper, a symmetric or hermitian matrix is stored as one triangle and the other
// half is its mirror image; with full both halves are stored. Kinds of the diagonal have no
// triangle and take the default fill.
constexpr SparseMatrixDescriptor descriptors[] = {
    {general},
    {symmetric, SparseFill::lower, SparseDiag::non_unit},
    {symmetric, SparseFill::upper, SparseDiag::unit},
    {symmetric, SparseFill::full, SparseDiag::unit},
    {hermitian, SparseFill::upper, SparseDiag::non_unit},
    {hermitian, SparseFill::full, SparseDiag::non_unit},
    {triangular, SparseFill::lower, SparseDiag::unit},
    {triangular, SparseFill::upper, SparseDiag::non_unit},
    {block_triangular, SparseFill::lower, SparseDiag::non_unit},
    {block_triangular, SparseFill::upper, SparseDiag::unit},
    {block_diagonal, {}, SparseDiag::non_unit},
    {block_diagonal, {}, SparseDiag::unit},
    {diagonal, {}, SparseDiag::non_unit},
    {diagonal, {}, SparseDiag::unit}};

template <class Types>
struct BlockProduct : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;

  // Rows of up to four blocks in no order, one of them on the diagonal in most rows. What the
  // descriptor does not speak of is NaN.
  struct Blocks {
    int64_t rows, size;
    Int base, by_columns;
    Array<Int> begin, column;
    Array<T> values;
    // The expected product comes from this list alone, so an element has to stand in it as often
    // as the matrix adds it, for instance twice where two blocks of a row share a column.
    std::vector<Entry<T>> elements;  // of op(A)

    Blocks(const Meaning& m, int64_t rows, int64_t size, Int base, bool by_columns, Random& random)
        : rows(rows), size(size), base(base), by_columns(by_columns), begin(rows + 1, base) {
      std::vector<Int> columns;
      for (int64_t r = 0; r < rows; ++r) {
        // Row r draws 7r % 4 columns and drops the diagonal one: rows 0 to 3 draw 0, 3, 2 and 1.
        // The same column may be drawn twice, which makes two blocks at one place whose elements
        // add up.
        for (int64_t i = r * 7 % 4; i > 0; --i)
          if (const int64_t c = random.integer(0, rows - 1); c != r) columns.push_back(c + base);
        // Rows 3 and 8 get no diagonal block here. In odd rows it is inserted before the last
        // entry and in even rows at the end, so a kernel cannot count on finding it at a fixed
        // place: columns 4, 0, 6 drawn for row 1 become 4, 0, 1, 6.
        if (r % 5 != 3) columns.insert(columns.end() - (r % 2 && r % 4), r + base);
        begin[r + 1] = columns.size() + base;
      }
      column = Array<Int>(columns.size());
      std::copy(columns.begin(), columns.end(), column.begin());
      values = Array<T>(columns.size() * size * size);
      const SparseMatrixKind kind = m.matrix.matrix_kind;
      const bool full = (kind == symmetric || kind == hermitian) && !m.is_mirrored();
      // Whether a value counts is decided for its whole block here and otherwise for the element.
      // In a diagonal block of 2 by 2, element (0, 1) belongs to a lower block triangular matrix
      // but not to a lower triangular one.
      const bool by_blocks = full || kind == block_triangular || kind == block_diagonal;
      for (int64_t r = 0; r < rows; ++r)
        for (int64_t p = begin[r] - base; p < begin[r + 1] - base; ++p)
          for (int64_t i = 0; i < size * size; ++i) {
            // Place i within the block as row and column: with size 3, i = 5 is row 1, column 2 by
            // rows, and row 2, column 1 by columns.
            const int64_t down = by_columns ? i % size : i / size,
                          right = by_columns ? i / size : i % size, c = column[p] - base;
            Entry<T> e{r * size + down, c * size + right, random.value<T>()};
            if (!(by_blocks ? m.counts(r, c) : m.counts(e.row, e.column))) continue;
            if constexpr (Complex<T>)
              if (kind == hermitian && e.row == e.column) e.value.im = 0;
            values[p * size * size + i] = e.value;
            elements.push_back(e);
            // The stored triangle also stands for the other one. A diagonal element is its own
            // mirror image and must not be counted twice.
            if (m.is_mirrored() && e.row != e.column) elements.push_back(m.mirror(e));
          }
      if (m.has_ones())
        for (int64_t i = 0; i < rows * size; ++i) elements.push_back({i, i, T{1}});
      // What is stored in full is taken for its own transpose, or conjugate transpose.
      if (m.operation == SparseOp::none || (full && m.overwrites())) return;
      // For a mirrored symmetric matrix the swap changes nothing, as the list already holds both
      // images of an element. For other kinds it turns stored rows into the rows of op(A).
      for (Entry<T>& e : elements) {
        std::swap(e.row, e.column);
        if (m.operation == SparseOp::conjugate_transpose) e.value = conj(e.value);
      }
    }
  };

  // The product by call(first row, last row, y), in one range and in three.
  template <class Call>
  void expect_product(const Blocks& a, bool overwrites, T alpha, T beta, const Array<T>& x,
                      const std::string& what, const Call& call) {
    Array<T> y(x.size());
    // If beta is 0 and the kernel overwrites y, y keeps what Array put there, so a kernel that
    // multiplied the old values by 0 instead of dropping them could be noticed.
    if (!overwrites || !is_zero(beta)) this->random.fill(y);
    // A kernel that does not overwrite adds op(A) x to y and leaves alpha and beta aside, hence
    // the ones in place of both.
    const auto want = overwrites ? this->product(a.elements, alpha, beta, x, y)
                                 : this->product(a.elements, T{1}, T{1}, x, y);
    // Copied before the first call changes y, so that both ways start from the same values.
    Array<T> parts = y;
    call(0, a.rows, y.data());
    this->expect_near(want, y, what);
    // The middle range is empty and must change nothing. The comparison is exact, since the way a
    // row is summed must not depend on where a range begins or ends.
    for (const auto& [first, last] : {std::pair<Int, Int>{0, 3}, {3, 3}, {3, a.rows}})
      call(first, last, parts.data());
    EXPECT_TRUE(parts == y) << what;
  }
};
TYPED_TEST_SUITE(BlockProduct, Types);

TYPED_TEST(BlockProduct, is_that_of_the_elements_the_descriptor_speaks_of) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const auto kernel =
      this->template kernel<int32_t(QEL_SPARSE_BSR_MV_DEFAULT(T, Int))>("bsr_mv_def_ker");
  for (const SparseMatrixDescriptor& d : descriptors)
    for (const SparseOp operation : operations)
      for (const int size : {1, 2, 3, 4, 5, 6, 8, 9, 17})
        for (const bool by_columns : {false, true}) {
          const Meaning m{d, operation, false};
          // Odd sizes count from 1 and even ones from 0, so both bases are covered without another
          // loop. In the same way beta is 0 for the sizes that 3 divides.
          const Int base = size % 2;
          const typename TestFixture::Blocks a(m, 11, size, base, by_columns, this->random);
          const Array<T> x(11 * size, this->random);
          const T alpha = this->random.template value<T>(),
                  beta = size % 3 ? this->random.template value<T>() : T{};
          const Int* const begin = a.begin.data();
          this->expect_product(a, m.overwrites(), alpha, beta, x,
                               m.name() + " size " + std::to_string(size),
                               [&](Int first, Int last, T* y) {
                                 // The layout is passed as 0 or 7: anything but 0 has to mean
                                 // blocks by columns, not just 1.
                                 EXPECT_EQ(kernel(first, last, base, begin, begin + 1,
                                                  a.column.data(), a.values.data(), alpha, beta,
                                                  x.data(), y, operation, &d, 7 * by_columns, size),
                                           0);
                               });
        }
}

// The optimised kernels take what is stored on the diagonal, also where the descriptor says ones.
TYPED_TEST(BlockProduct, is_the_same_by_the_optimised_kernels) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Plain = void(QEL_SPARSE_BSR_MV(T, Int));
  using Described = void(QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor*);
  const auto sp_mv =
      this->template kernel<int32_t(QEL_SPARSE_BSR_SP_MV(T, Int))>("bsr_ng_avx512_sp_mv");
  for (const SparseMatrixDescriptor& d : descriptors) {
    if (d.matrix_kind == symmetric || d.matrix_kind == hermitian || d.matrix_kind == diagonal)
      continue;
    for (const int size : {1, 2, 3, 4, 5, 6, 8, 9, 17})
      for (const bool by_columns : {false, true}) {
        Meaning m{d, SparseOp::none, false};
        // Changes only the copy from which the expected elements are built. The kernel still gets
        // d, which may say unit, and has to use the stored diagonal regardless.
        m.matrix.diag = SparseDiag::non_unit;
        const Int base = size % 2;
        const typename TestFixture::Blocks a(m, 11, size, base, by_columns, this->random);
        const Array<T> x(11 * size, this->random);
        const T alpha = this->random.template value<T>(),
                beta = size % 3 ? this->random.template value<T>() : T{};
        const std::string name = by_columns ? "bsr1n" : "bsr0n";
        Array<T> whole_range(x.size(), T{1});
        this->expect_product(
            a, true, alpha, beta, x, m.name() + " size " + std::to_string(size),
            [&](Int first, Int last, T* y) {
              // These kernels take beta before alpha and only the beginnings of the rows, so each
              // row has to end where the next begins. The descriptor follows as the last argument
              // for kinds other than general.
              const auto call = [&](const auto& kernel, auto... more) {
                kernel(first, last, size, base, beta, alpha, y, x.data(), a.values.data(),
                       a.begin.data(), a.column.data(), more...);
              };
              if (d.matrix_kind == general)
                call(this->template kernel<Plain>(name + "g_n_mv_ker"));
              else
                call(this->template kernel<Described>(
                         name + (d.matrix_kind == triangular ? "t_n_mv_ker" : "blt_n_mv_ker")),
                     &d);
            });
        if (d.matrix_kind != general) continue;
        Array<T> y(x.size(), T{1}), other = y;
        this->template kernel<Plain>(name + "g_n_mv_ker")(0, 11, size, base, beta, alpha, y.data(),
                                                          x.data(), a.values.data(), a.begin.data(),
                                                          a.column.data());
        // This entry takes the whole matrix instead of a range of rows. It has to agree with the
        // kernel above to the last bit, not just within a tolerance.
        EXPECT_EQ(sp_mv(11, 11, size, a.begin.data(), a.column.data(), a.values.data(), alpha,
                        x.data(), beta, other.data(), base, by_columns),
                  0);
        EXPECT_TRUE(y == other) << size;
      }
  }
}

// Conjugate transposed blocks by columns add up a total first, and so do those of 2 by 2; other
// blocks by rows give every product to y at once.
TEST(BlockProductOrder, follows_from_how_a_block_is_stored) {
  const auto kernel = find<int32_t(QEL_SPARSE_BSR_MV_DEFAULT(ComplexFloat, int64_t))>(
      "qel_sparse_c_bsr_mv_def_ker_i8_avx2");
  const SparseMatrixDescriptor whole{general};
  for (const auto& [size, by_columns, result] :
       {std::tuple{2, false, 1}, {2, true, 1}, {4, true, 1}, {4, false, 0}}) {
    // y starts at 1, and the first column of the block holds 2^25 and -2^25. A total of the block
    // is 0 and leaves the 1. Added to y one at a time, 1 + 2^25 rounds to 2^25 in single
    // precision, and -2^25 then leaves 0.
    Array<ComplexFloat> values(size * size, ComplexFloat{}), x(size, {1, 0}), y = x;
    values[0].re = 0x1p25;
    values[by_columns ? 1 : size].re = -0x1p25;
    const int64_t begin[] = {0, 1}, column = 0;
    kernel(0, 1, 0, begin, begin + 1, &column, values.data(), {1, 0}, {1, 0}, x.data(), y.data(),
           SparseOp::conjugate_transpose, &whole, by_columns, size);
    EXPECT_EQ(y[0].re, result) << size << (by_columns ? " by columns" : " by rows");
  }
}

// A large number, 1 and its opposite in the first row of two blocks of 4 by 4: the 1 gets lost
// where it joins a sum that holds a large number.
TYPED_TEST(BlockProduct, keeps_sums_as_the_storage_tells) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // This is 2^25 for float and 2^54 for double, where neighbouring numbers are 4 apart, so adding
  // 1 changes nothing.
  const Real<T> large = 4 / std::numeric_limits<Real<T>>::epsilon();
  const SparseMatrixDescriptor triangle{block_triangular, SparseFill::upper, SparseDiag::non_unit};
  const Int begin[] = {0, 2}, column[] = {1, 2};
  struct Places {
    const char* kernel;
    // With 0, 1, 4, large and its opposite share column 0 of their blocks. Sums by column cancel
    // them and keep the 1, while a total of the first block swallows it. With 4, 0, 5 the 1 has a
    // block to itself and large cancels within the other, so totals of blocks keep the 1.
    int large, one, opposite;  // columns, 4 to a block
    bool survives;
  };
  for (const Places& c : {Places{"bsr0ng", 0, 1, 4, true},  // columns have sums through the row
                          {"bsr1ng", 0, 1, 4, false},       // blocks have totals
                          {"bsr1ng", 4, 0, 5, true},
                          {"bsr0nblt", 0, 1, 4, false},
                          {"bsr0nblt", 4, 0, 5, true},
                          {"bsr1nblt", 0, 1, 4, false},
                          {"bsr1nblt", 4, 0, 5, true}}) {
    const std::string name = c.kernel;
    std::vector<T> values(32), x(12, T{1}), y(4);
    const auto at = [&](int place) -> T& {
      // Steps along the first row of a block are 4 apart by columns and 1 apart by rows. Place 5,
      // in the second block, is value 20 for bsr1 and 17 for bsr0.
      return values[place / 4 * 16 + place % 4 * (name[3] == '1' ? 4 : 1)];
    };
    at(c.large) = T{large}, at(c.one) = T{1}, at(c.opposite) = T{-large};
    const auto call = [&](auto* kernel, auto... more) {
      kernel(0, 1, 4, 0, T{}, T{1}, y.data(), x.data(), values.data(), begin, column, more...);
    };
    if (name.ends_with("ng"))
      call(this->template kernel<void(QEL_SPARSE_BSR_MV(T, Int))>(name + "_n_mv_ker"));
    else
      call(this->template kernel<void(QEL_SPARSE_BSR_MV(T, Int), const SparseMatrixDescriptor*)>(
               name + "_n_mv_ker"),
           &triangle);
    EXPECT_EQ((y[0] == T{1}), c.survives) << name << c.large << c.one << c.opposite;
  }
}

// In a row without blocks alpha plays no part, so that an infinite one does no harm. Among the
// default kernels that holds for diagonal blocks alone.
TYPED_TEST(BlockProduct, leaves_empty_rows_to_beta) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // Infinity times the empty sum 0 is NaN, so a kernel that applied alpha to an empty row would
  // give itself away.
  const T alpha{std::numeric_limits<Real<T>>::infinity()};
  const SparseMatrixDescriptor triangle{triangular}, blocks{block_diagonal};
  const Int begin[] = {0, 0};
  for (const Int size : {2, 4, 9})
    for (const Real<T> factor : {Real<T>(3), Real<T>(-0.0)}) {
      // y holds 2, so a beta of 3 gives 6. A beta of -0.0 has to count as 0 and clear y to a
      // positive zero, where multiplying would leave -0.0. The comparison by bits tells the two
      // apart.
      const T beta{factor}, want{factor == 0 ? 0 : 2 * factor};
      const std::vector<T> x(size, T{1});
      const auto expect = [&](const std::string& name, const auto& call) {
        std::vector<T> y(size, T{2});
        call(y.data());
        EXPECT_TRUE(same_bits(y[0], want) && same_bits(y[size - 1], want)) << name << size;
      };
      const auto optimised = [&](const std::string& name, auto... descriptor) {
        expect(name, [&](T* y) {
          // The row is empty, so the null pointers for values and columns must not be followed.
          this->template kernel<void(QEL_SPARSE_BSR_MV(T, Int), decltype(descriptor)...)>(name)(
              0, 1, size, 0, beta, alpha, y, x.data(), nullptr, begin, nullptr, descriptor...);
        });
      };
      optimised("bsr0ng_n_mv_ker"), optimised("bsr1ng_n_mv_ker");
      if (size != 2) optimised("bsr0nt_n_mv_ker", &triangle);
      expect("bsr_mv_def_ker", [&](T* y) {
        this->template kernel<int32_t(QEL_SPARSE_BSR_MV_DEFAULT(T, Int))>("bsr_mv_def_ker")(
            0, 1, 0, begin, begin + 1, nullptr, nullptr, alpha, beta, x.data(), y, SparseOp::none,
            &blocks, 0, size);
      });
    }
}

// Calls may share a vector that they add to if their blocks reach different rows: the others are
// not written.
TYPED_TEST(BlockProduct, adds_only_where_blocks_are) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  constexpr SparseMatrixDescriptor added[] = {
      {symmetric, SparseFill::lower, SparseDiag::non_unit},
      {symmetric, SparseFill::upper, SparseDiag::non_unit},
      {triangular, SparseFill::lower, SparseDiag::non_unit}};
  for (const Int size : {2, 3, 8}) {
    const int64_t page = sysconf(_SC_PAGESIZE), rows = page / sizeof(T);
    // rows elements fill one page, so y spans 2 * size pages. As an Array ends at a page boundary,
    // y also begins at one, which mprotect requires.
    Array<T> y(2 * rows * size, T{});  // the first half is whole pages
    const Array<T> x(y.size(), T{1}), values(size * size, T{1});
    Array<Int> ptr(2 * rows + 1, 0);
    // Every row of blocks is empty but the last, whose only block lies on the diagonal. The
    // products therefore reach the last size elements of y and nothing before them.
    ptr[2 * rows] = 1;
    const Int column[] = {Int(2 * rows - 1)};
    // A write to the first half now faults, even one that would store the value already there.
    ASSERT_EQ(mprotect(y.data(), page * size, PROT_READ), 0);
    for (const auto& d : added)
      this->template kernel<int32_t(QEL_SPARSE_BSR_MV_DEFAULT(T, Int))>("bsr_mv_def_ker")(
          0, 2 * rows, 0, ptr.data(), ptr.data() + 1, column, values.data(), T{1}, T{}, x.data(),
          y.data(), SparseOp::transpose, &d, 0, size);
    // The calls add up, although beta is 0. In the last row each symmetric matrix gives size, as
    // all its elements there are 1. The transposed lower triangle has only its diagonal element in
    // that row and gives 1. For size 2 that makes 5.
    EXPECT_TRUE(y[y.size() - 1] == T{Real<T>(size + size + 1)}) << size;
    // The pages have to be writable again before y is given back.
    mprotect(y.data(), page * size, PROT_READ | PROT_WRITE);
  }
}

TYPED_TEST(BlockProduct, goes_through_the_driver) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Call = Routines<T, Int>;
  for (const SparseMatrixDescriptor& d : descriptors)
    for (const SparseOp operation : operations) {
      const Meaning m{d, operation, false};
      const int64_t rows = 2500, size = 5, length = rows * size, n = 8;
      const typename TestFixture::Blocks a(m, rows, size, 1, true, this->random);
      SparseMatrixHandle<Int>* handle;
      ASSERT_EQ(
          Call::create_bsr(&handle, 1, MatrixLayout::column_major, rows, rows, size, a.begin.data(),
                           a.begin.data() + 1, a.column.data(), a.values.data()),
          success);
      // One handle serves both rounds, so the plain one has to come first: hints and optimize stay
      // with the handle afterwards.
      for (const int threads : {1, 4}) {
        if (threads == 4) {
          EXPECT_EQ(Call::mv_hint(handle, operation, &d, 10), success);
          EXPECT_EQ(Call::mm_hint(handle, operation, &d, MatrixLayout::column_major, n, 10),
                    success);
          EXPECT_EQ(Call::optimize(handle), success);
        }
        const Array<T> x(rows * size, this->random);
        Array<T> y(rows * size, this->random);
        const T alpha = this->random.template value<T>(), beta = this->random.template value<T>();
        // Unlike the kernels that only add, the driver applies alpha and beta for every
        // descriptor, so both go into the expected values.
        const auto want = this->product(a.elements, alpha, beta, x, y);
        const WithThreads some(threads);
        // mv overwrites y, and the product with a dense matrix below has to start from the same
        // old values to reach the same result.
        const Array<T> old = y;
        EXPECT_EQ(Call::mv(operation, &d, handle, alpha, x.data(), beta, y.data()), success);
        this->expect_near(want, y, m.name());

        // The same vector as the last of many columns.
        Array<T> b(n * length, T{}), c(n * length, T{});
        std::copy_n(x.data(), length, b.end() - length);
        std::copy_n(old.data(), length, c.end() - length);
        EXPECT_EQ(Call::mm(operation, &d, handle, alpha, MatrixLayout::column_major, b.data(), n,
                           length, beta, c.data(), length),
                  success);
        // y is only a place for the last column here, so that it can be compared with the same
        // expected values.
        std::copy(c.end() - length, c.end(), y.begin());
        this->expect_near(want, y, m.name() + " with a dense matrix");
      }
      Call::destroy(handle);
    }
}

TEST(BlockProducts, have_ones_with_each_block_on_the_diagonal) {
  // Two blocks of zeros lie at the same place on the diagonal of a matrix of one block row. Each
  // brings its own ones, so the matrix acts as twice the identity and turns a vector of ones into
  // twos.
  const int32_t ptr[] = {0, 2}, column[] = {0, 0}, n = 8;
  const double values[8] = {};
  SparseMatrixHandle<int32_t>* a;
  ASSERT_EQ(qel_sparse_d_create_bsr_i4_avx2(&a, 0, MatrixLayout::row_major, 1, 1, 2, ptr, ptr + 1,
                                            column, values),
            success);
  for (const SparseMatrixKind kind : {triangular, symmetric}) {
    const SparseMatrixDescriptor matrix{kind, SparseFill::lower, SparseDiag::unit};
    const std::vector<double> x(2 * n, 1), twice(2 * n, 2);
    std::vector<double> y(2 * n);
    EXPECT_EQ(qel_sparse_d_mv_i4(SparseOp::none, &matrix, a, 1, x.data(), 0, y.data()), success);
    EXPECT_TRUE(y[0] == 2 && y[1] == 2);
    EXPECT_EQ(qel_sparse_d_mm_i4(SparseOp::none, &matrix, a, 1, MatrixLayout::row_major, x.data(),
                                 n, n, 0, y.data(), n),
              success);
    EXPECT_EQ(y, twice);
  }
  qel_sparse_destroy_i4_avx2(a);
}

}  // namespace
}  // namespace qel::test
