// Products of handles, against products of the dense matrices they stand for.

#include "core/control.hpp"
#include "core_api/sparse_products.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "kernel_api/sparse_products.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/blocks.hpp"
#include "tests/support/core.hpp"
#include "tests/support/refusal.hpp"

namespace qel::test {
namespace {

using namespace sparse;
using enum SparseStatus;
using Stage = SparseProductStage;

template <class Width>
class SparseProducts : public testing::Test {};
TYPED_TEST_SUITE(SparseProducts, Widths);

constexpr SparseMatrixDescriptor general{SparseMatrixKind::general};
constexpr SparseOp operations[] = {SparseOp::none, SparseOp::transpose,
                                   SparseOp::conjugate_transpose};

// The width of Int picks the ending: spmm becomes qel_sparse_spmm_i4_avx2 for indices of four
// bytes. Where a routine depends on the precision, the caller puts the letter into the name, as in
// d_spmmd.
template <class Int, class Function>
Function* routine(const std::string& name) {
  return find<Function>("qel_sparse_" + name + (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2"));
}

// A handle over a random matrix. That of a matrix by columns holds the rows of its transpose.
template <class T, class Int>
struct Source {
  SparseFormat format;
  Rows<T, Int> stored;
  SparseMatrixHandle<Int> handle;
  // Blocks are stored by columns exactly when they count from 1. Other formats have size 1,
  // whatever size is given.
  Source(SparseFormat format, Int rows, Int columns, Int base, Random& random, Int size = 3)
      : format(format),
        stored(format == SparseFormat::csc
                   ? some_rows<T, Int>(columns, rows, 1, base, false, random)
                   : some_rows<T, Int>(rows, columns, format == SparseFormat::bsr ? size : 1, base,
                                       format == SparseFormat::bsr && base, random)) {
    handle.value_type = value_type_of<T>, handle.format = format;
    handle.matrix.reset(new (std::nothrow) MatrixRecord<Int>);
    MatrixRecord<Int>& m = *handle.matrix;
    // For a matrix by columns the record describes the stored transpose: a 5 by 6 matrix has 6
    // rows and 5 cols here. For blocks, nnz counts blocks and not elements.
    m.rows = stored.rows, m.cols = stored.columns, m.index_base = base, m.block_size = stored.size;
    m.col_major_blocks = stored.by_columns, m.nnz = stored.column.size();
    // The handle points into the arrays of stored, so new numbers in stored are new numbers behind
    // the handle, and this object must outlive each use of it. The ends are the starts moved by
    // one, so rows follow each other without gaps.
    m.row_begin = sparse::Array<Int>(stored.start.data());
    m.row_end = sparse::Array<Int>(stored.start.data() + 1);
    m.col_index = sparse::Array<Int>(stored.column.data());
    m.values = sparse::Array<void>(stored.value.data());
  }
  // A matrix by columns is turned back first, so that op none gives the matrix itself and not the
  // transpose that is stored.
  Dense<T> after(SparseOp op) const {
    Dense<T> m = format == SparseFormat::csc ? turned(stored.dense()) : stored.dense();
    if (op != SparseOp::none) m = turned(m);
    return op == SparseOp::conjugate_transpose ? conjugated(m) : m;
  }
};

// What a result holds; its rows are read through a copy of its arrays.
template <class T, class Int>
Dense<T> dense(const SparseMatrixHandle<Int>& c) {
  const MatrixRecord<Int>& m = *c.matrix;
  Rows<T, Int> rows{
      m.rows, m.cols, m.block_size, m.index_base, m.col_major_blocks, Array<Int>(m.rows + 1)};
  std::copy_n(m.row_begin.data, m.rows + 1, rows.start.begin());
  // The starts still have the base of the result in them: with base 1 and 4 entries the last one
  // is 5.
  EXPECT_EQ(rows.start[m.rows] - m.index_base, m.nnz);
  EXPECT_TRUE(m.contiguous());
  rows.column = Array<Int>(m.nnz);
  rows.value = Array<T>(m.nnz * m.block_size * m.block_size);
  std::copy_n(m.col_index.data, rows.column.size(), rows.column.begin());
  std::copy_n(static_cast<const T*>(m.values.data), rows.value.size(), rows.value.begin());
  // A result by columns holds the rows of its transpose, like a Source, and is turned back to be
  // compared.
  return c.format == SparseFormat::csc ? turned(rows.dense()) : rows.dense();
}

// triangle_of is the size of the blocks if the result has only its upper triangle, and 0 if all of
// it counts. With 3, row 4 is compared from column 3; with 1, from column 4.
template <class T>
void expect_equal(const Dense<T>& got, const Dense<T>& want, const std::string& what,
                  int64_t triangle_of = 0) {
  ASSERT_EQ(got.rows, want.rows) << what;
  ASSERT_EQ(got.columns, want.columns) << what;
  for (int64_t i = 0; i < got.rows; ++i)
    for (int64_t j = triangle_of ? i / triangle_of * triangle_of : 0; j < got.columns; ++j)
      ASSERT_TRUE(got(i, j) == want(i, j)) << what << ": " << i << ' ' << j;
}

// These routines take the precision from the handles, so their names have no letter and one object
// serves all precisions.
template <class Int>
struct Calls {
  using Handle = SparseMatrixHandle<Int>;
  SparseStatus (*sp2m)(QEL_SPARSE_SP2M(Int), Stage, Handle**) =
      routine<Int, SparseStatus(QEL_SPARSE_SP2M(Int), Stage, Handle**)>("sp2m");
  SparseStatus (*spmm)(QEL_SPARSE_SPMM(Int)) =
      routine<Int, SparseStatus(QEL_SPARSE_SPMM(Int))>("spmm");
  SparseStatus (*syrk)(QEL_SPARSE_SYRK(Int)) =
      routine<Int, SparseStatus(QEL_SPARSE_SYRK(Int))>("syrk");
  SparseStatus (*sypr)(QEL_SPARSE_SYPR(Int)) =
      routine<Int, SparseStatus(QEL_SPARSE_SYPR(Int))>("sypr");
  SparseStatus (*destroy)(Handle*) = routine<Int, SparseStatus(Handle*)>("destroy");
};

TYPED_TEST(SparseProducts, of_all_formats_and_operations_in_all_stages) {
  using Int = TypeParam;
  using enum SparseFormat;
  const Calls<Int> call;
  // Memory of the core library in use now. It must be the same again once all results are
  // destroyed.
  const int64_t live = qel_core_live_blocks();
  for_all_precisions([&]<class T>(T) {
    for (const auto& [left, right] :
         {std::pair{csr, csr}, {csr, csc}, {csc, csr}, {csc, csc}, {bsr, bsr}})
      for (const SparseOp op_a : operations)
        for (const SparseOp op_b : operations)
          for (const int threads : {1, 4}) {
            WithThreads with(threads);
            Random random;
            // op(A) is m by k and op(B) is k by n in each case, so a factor that is to be turned
            // is made with its sides exchanged. With one thread A counts from 1 and B from 0,
            // except for blocks, which share their base.
            const Int m = threads == 1 ? 6 : 300, k = 7, n = 5, base = threads == 1;
            const bool a_turns = op_a != SparseOp::none, b_turns = op_b != SparseOp::none;
            Source<T, Int> a(left, a_turns ? k : m, a_turns ? m : k, base, random),
                b(right, b_turns ? n : k, b_turns ? k : n, right == bsr ? base : 0, random);
            Dense<T> want = a.after(op_a) * b.after(op_b);
            const std::string what = std::to_string(int(left)) + std::to_string(int(right)) +
                                     std::to_string(int(op_a)) + std::to_string(int(op_b));
            // Each list is a full road to a result: all at once, or a count or a structure that is
            // finished later. The last one makes the columns in a stage of their own and then
            // computes the values twice.
            for (const auto& stages :
                 {std::vector{Stage::whole},
                  {Stage::count, Stage::finish},
                  {Stage::structure, Stage::finish},
                  {Stage::count, Stage::finish_structure, Stage::finish, Stage::finish}}) {
              SparseMatrixHandle<Int>* c = nullptr;
              for (const Stage stage : stages)
                ASSERT_EQ(
                    call.sp2m(op_a, &general, &a.handle, op_b, &general, &b.handle, stage, &c),
                    success)
                    << what;
              expect_equal(dense<T>(*c), want, what);
              // The result takes the format of the left factor, even if the right one has another.
              EXPECT_EQ(c->format, left);

              // New values in the same structure.
              for (T& x : a.stored.value) x = x + x;
              // The product doubles when A does, so want needs no new multiplication. Both keep
              // the change for the next list, and after four lists they are 16 times what they
              // were.
              for (T& x : want.elements) x = x + x;
              ASSERT_EQ(call.sp2m(op_a, &general, &a.handle, op_b, &general, &b.handle,
                                  Stage::finish, &c),
                        success);
              expect_equal(dense<T>(*c), want, what + " anew");
              call.destroy(c);
            }
            // spmm and spmmd have an operation for A only, so want fits them just when B is not
            // turned.
            if (b_turns) continue;
            SparseMatrixHandle<Int>* c = nullptr;
            ASSERT_EQ(call.spmm(op_a, &a.handle, &b.handle, &c), success);
            expect_equal(dense<T>(*c), want, "spmm " + what);
            call.destroy(c);

            for (const MatrixLayout layout :
                 {MatrixLayout::row_major, MatrixLayout::column_major}) {
              const bool by_columns = layout == MatrixLayout::column_major;
              Lines<T> lines(want.rows, want.columns, by_columns);
              ASSERT_EQ(
                  (routine<Int, SparseStatus(QEL_SPARSE_SPMMD(T, Int))>(std::string(1, letter<T>) +
                                                                        "_spmmd")(
                      op_a, &a.handle, &b.handle, layout, lines.lines.data(), lines.lines.ld)),
                  success);
              for (int64_t i = 0; i < want.rows; ++i)
                for (int64_t j = 0; j < want.columns; ++j)
                  ASSERT_TRUE(lines(i, j) == want(i, j)) << "spmmd " << what;
            }
          }
  });
  EXPECT_EQ(qel_core_live_blocks(), live);
}

// Columns a power of two apart have a road of their own if rows have many terms.
TYPED_TEST(SparseProducts, have_columns_at_any_distance) {
  using Int = TypeParam;
  // Ten entries in each row give a row of the result a hundred terms. Stored by columns, the
  // result has 512 elements, a power of two, from one column to the next.
  constexpr int64_t n = 100, width = 10, ld = 512;
  std::vector<Int> start{0}, column;
  std::vector<double> value;
  std::vector<double> full(n * n);
  for (int64_t r = 0; r < n; ++r) {
    for (int64_t i = 0; i < width; ++i) {
      // The columns of a row are distinct, since 7 * i stays below 100, but they wrap around: row
      // 95 has 95, 2, 9 and so on, so not all rows are sorted.
      column.push_back((r + 7 * i) % n), value.push_back(r % 5 + i);
      full[r * n + column.back()] = value.back();
    }
    start.push_back(column.size());
  }
  SparseMatrixHandle<Int>* a;
  ASSERT_EQ((routine<Int, SparseStatus(QEL_SPARSE_CREATE(double, Int))>("d_create_csr")(
                &a, 0, n, n, start.data(), start.data() + 1, column.data(), value.data())),
            success);
  for (const int threads : {1, 2}) {
    const WithThreads some(threads);
    Matrix<double> c(n, n, ld);
    ASSERT_EQ((routine<Int, SparseStatus(QEL_SPARSE_SPMMD(double, Int))>("d_spmmd")(
                  SparseOp::none, a, a, MatrixLayout::column_major, c.data(), ld)),
              success);
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j) {
        double want = 0;
        // The terms are small integers, so this plain loop gives the exact sum, whatever order the
        // kernel adds in.
        for (int64_t k = 0; k < n; ++k) want += full[i * n + k] * full[k * n + j];
        ASSERT_EQ(c(i, j), want) << i << ' ' << j;
      }
  }
  Calls<Int>().destroy(a);
}

// The whole of a matrix of which one triangle counts.
template <class T>
Dense<T> completed(Dense<T> b, bool lower, bool hermitian) {
  // One half is written over with the other element by element, inside diagonal blocks as well.
  // The diagonal stays as it is stored, imaginary parts included, even for a Hermitian matrix.
  for (int64_t i = 0; i < b.rows; ++i)
    for (int64_t j = 0; j < i; ++j) {
      T &below = b(i, j), &above = b(j, i);
      (lower ? above : below) = hermitian ? conj(lower ? below : above) : lower ? below : above;
    }
  return b;
}

TYPED_TEST(SparseProducts, from_both_sides) {
  using Int = TypeParam;
  const Calls<Int> call;
  for_all_precisions([&]<class T>(T) {
    for (const SparseFormat format : {SparseFormat::csr, SparseFormat::bsr})
      for (const SparseOp op : operations)
        for (const int threads : {1, 4}) {
          WithThreads with(threads);
          Random random;
          const Int m = threads == 1 ? 6 : 200, k = 7, base = threads == 1;
          const bool turns = op != SparseOp::none;
          Source<T, Int> a(format, turns ? k : m, turns ? m : k, base, random),
              b(format, k, k, base, random);
          // The right factor is the conjugate transpose of op(A) for each op. With the plain
          // transpose, left is A turned and right is A conjugated.
          const Dense<T> left = a.after(op), right = turned(conjugated(left));
          const int64_t size = a.stored.size;
          SparseMatrixHandle<Int>* c = nullptr;
          ASSERT_EQ(call.syrk(op, &a.handle, &c), success);
          expect_equal(dense<T>(*c), left * right, "syrk", size);
          call.destroy(c);
          for (const bool lower : {false, true})
            for (const bool hermitian : {false, true}) {
              const SparseMatrixDescriptor kind{
                  hermitian ? SparseMatrixKind::hermitian : SparseMatrixKind::symmetric,
                  lower ? SparseFill::lower : SparseFill::upper, SparseDiag::non_unit};
              const auto want = left * completed(b.stored.dense(), lower, hermitian) * right;
              // A finish follows each first stage, even whole, whose result is complete already;
              // its values are then made anew in the same structure.
              for (const Stage first : {Stage::whole, Stage::count, Stage::structure}) {
                c = nullptr;
                ASSERT_EQ(call.sypr(op, &a.handle, &b.handle, &kind, &c, first), success);
                ASSERT_EQ(call.sypr(op, &a.handle, &b.handle, &kind, &c, Stage::finish), success);
                expect_equal(dense<T>(*c), want, "sypr", size);
                call.destroy(c);
              }
            }
          // A diagonal of ones needs no matrix, so the middle handle may be null, and the product
          // is that of syrk.
          const SparseMatrixDescriptor unit{SparseMatrixKind::diagonal, {}, SparseDiag::unit};
          ASSERT_EQ(call.sypr(op, &a.handle, nullptr, &unit, &c, Stage::whole), success);
          expect_equal(dense<T>(*c), left * right, "unit sypr", size);
          call.destroy(c);
        }
  });
}

// Rows of the result may be sorted before its values are made anew.
TYPED_TEST(SparseProducts, find_columns_that_were_sorted) {
  using Int = TypeParam;
  const Calls<Int> call;
  Random random;
  Source<double, Int> a(SparseFormat::csr, 9, 9, 0, random), b(SparseFormat::csr, 9, 9, 1, random);
  SparseMatrixHandle<Int>* c = nullptr;
  const auto run = [&](Stage stage) {
    return call.sp2m(SparseOp::none, &general, &a.handle, SparseOp::none, &general, &b.handle,
                     stage, &c);
  };
  ASSERT_EQ(run(Stage::structure), success);
  // The starts serve as offsets with no base taken away, because the result counts from 0 like A,
  // though B counts from 1. Only the structure was asked for so far, so the columns are sorted
  // alone.
  for (Int r = 0; r < 9; ++r)
    std::sort(c->matrix->col_index.data + c->matrix->row_begin.data[r],
              c->matrix->col_index.data + c->matrix->row_begin.data[r + 1]);
  // The finish must find the place of a term by its column number, not by the order in which terms
  // turn up.
  ASSERT_EQ(run(Stage::finish), success);
  expect_equal(dense<double>(*c), a.stored.dense() * b.stored.dense(), "sorted");
  call.destroy(c);
}

// Rows that have more or fewer columns now do not fill those that were counted.
TYPED_TEST(SparseProducts, notice_another_pattern_than_was_counted) {
  using Int = TypeParam;
  const Calls<Int> call;
  constexpr SparseMatrixDescriptor symmetric{SparseMatrixKind::symmetric, SparseFill::upper,
                                             SparseDiag::non_unit};
  const auto create = routine<Int, SparseStatus(QEL_SPARSE_CREATE(double, Int))>("d_create_csr");
  // Row r of B has r + 1 entries, and each row of A has one, in column 1 at first, so each row of
  // A * B has the two entries of row 1 of B. In its upper triangle B has only the diagonal, so
  // from both sides it stands for the identity, and row 0 of the result has three entries.
  const Int start[] = {0, 1, 3, 6}, triangle[] = {0, 0, 1, 0, 1, 2}, one_each[] = {0, 1, 2, 3};
  const double ones[] = {1, 1, 1, 1, 1, 1};
  for (const bool from_both_sides : {false, true})
    for (const Stage last : {Stage::finish, Stage::finish_structure})
      for (const Int other : {0, 1, 2}) {
        Int row[] = {1, 1, 1};
        SparseMatrixHandle<Int>*a, *b, *c = nullptr;
        ASSERT_EQ(create(&a, 0, 3, 3, one_each, one_each + 1, row, ones), success);
        ASSERT_EQ(create(&b, 0, 3, 3, start, start + 1, triangle, ones), success);
        const auto run = [&](Stage stage) {
          return from_both_sides ? call.sypr(SparseOp::none, a, b, &symmetric, &c, stage)
                                 : call.sp2m(SparseOp::none, &general, a, SparseOp::none, &general,
                                             b, stage, &c);
        };
        EXPECT_EQ(run(Stage::count), success);
        // The handle reads the array of the caller, so this changes A after the count. Column 0
        // leaves row 0 of A * B one entry and column 2 gives it three, where two were counted.
        // From both sides row 0 falls from three entries to one either way. Column 1 changes
        // nothing and must succeed.
        row[0] = other;
        EXPECT_EQ(run(last), other == 1 ? success : invalid_value) << from_both_sides << other;
        // c is there after a failed finish too, and has to be destroyed like the factors.
        for (auto* handle : {a, b, c}) call.destroy(handle);
      }
}

// A structure needs no values.
TYPED_TEST(SparseProducts, have_the_structure_of_patterns) {
  using Int = TypeParam;
  const Calls<Int> call;
  constexpr SparseMatrixDescriptor symmetric{SparseMatrixKind::symmetric, SparseFill::lower,
                                             SparseDiag::non_unit};
  for (const SparseFormat format : {SparseFormat::csr, SparseFormat::bsr}) {
    Random random;
    Source<double, Int> a(format, 9, 7, 0, random), b(format, 7, 7, 1, random);
    // The columns are returned in stored order, so the comparisons below cover that order as well.
    const auto columns = [&](bool from_both_sides, const std::vector<Stage>& stages) {
      SparseMatrixHandle<Int>* c = nullptr;
      for (const Stage stage : stages)
        EXPECT_EQ(from_both_sides
                      ? call.sypr(SparseOp::none, &a.handle, &b.handle, &symmetric, &c, stage)
                      : call.sp2m(SparseOp::none, &general, &a.handle, SparseOp::none, &general,
                                  &b.handle, stage, &c),
                  success);
      const Int* const first = c->matrix->col_index.data;
      const std::vector<Int> all(first, first + c->matrix->nnz);
      call.destroy(c);
      return all;
    };
    // These are taken while both factors still have values, which the whole product needs.
    const std::vector<Int> want[] = {columns(false, {Stage::whole}), columns(true, {Stage::whole})};
    // From here on both factors are patterns, and only stages that compute no values are run.
    a.handle.matrix->values = {}, b.handle.matrix->values = {};
    for (const bool from_both_sides : {false, true}) {
      EXPECT_EQ(columns(from_both_sides, {Stage::structure}), want[from_both_sides]);
      EXPECT_EQ(columns(from_both_sides, {Stage::count, Stage::finish_structure}),
                want[from_both_sides]);
    }
  }
}

// Without columns it has none, whatever its rows say. Neither its caller nor a copy has values, but
// it is no pattern.
TYPED_TEST(SparseProducts, take_a_matrix_without_entries) {
  using Int = TypeParam;
  const Calls<Int> call;
  // The starts speak of 5 entries, while the arrays of columns and values are null.
  const Int start[] = {0, 2, 2, 3, 5};
  SparseMatrixHandle<Int>*a, *c;
  ASSERT_EQ((routine<Int, SparseStatus(QEL_SPARSE_CREATE(double, Int))>("d_create_csr")(
                &a, 0, 4, 4, start, start + 1, nullptr, nullptr)),
            success);
  ASSERT_EQ((routine<Int, SparseStatus(QEL_SPARSE_HINT(Int))>("set_mv_hint")(a, SparseOp::none,
                                                                             &general, 1)),
            success);
  // The second round multiplies the same handle after optimize, for which the hint was given.
  for (const bool optimized : {false, true}) {
    if (optimized) {
      ASSERT_EQ((routine<Int, SparseStatus(SparseMatrixHandle<Int>*)>("optimize")(a)), success);
    }
    ASSERT_EQ(call.spmm(SparseOp::transpose, a, a, &c), success) << optimized;
    EXPECT_EQ(c->matrix->nnz, 0);
    call.destroy(c);
  }
  call.destroy(a);
}

TYPED_TEST(SparseProducts, report_what_is_wrong) {
  using Int = TypeParam;
  using enum SparseFormat;
  using Handle = SparseMatrixHandle<Int>;
  const Calls<Int> call;
  Random random;
  // a * b is 4 by 5 times 5 by 6 and fits. The others differ from this pair: by_columns and blocks
  // in format, smaller in the size of its blocks, square in its shape, one_based in its base.
  Source<double, Int> a(csr, 4, 5, 0, random), b(csr, 5, 6, 0, random),
      by_columns(csc, 5, 6, 0, random), blocks(bsr, 4, 5, 0, random),
      smaller(bsr, 5, 6, 0, random, 2), square(csr, 5, 5, 0, random),
      one_based(bsr, 5, 6, 1, random);
  Source<float, Int> single(csr, 5, 6, 0, random);
  Source<double, Int> entries(csr, 4, 5, 0, random), pattern(csr, 5, 6, 0, random);
  // Only the name of the format changes; the arrays stay those of csr. The calls below have to
  // refuse by the format alone.
  entries.handle.format = SparseFormat::coo;
  pattern.handle.matrix->values = {};
  // Each refused call that is given this as its result must leave it null, which is checked
  // further down.
  Handle* none = nullptr;
  const int64_t live = qel_core_live_blocks();
  constexpr SparseMatrixDescriptor symmetric{SparseMatrixKind::symmetric, SparseFill::lower,
                                             SparseDiag::non_unit};
  const SparseOp n = SparseOp::none, t = SparseOp::transpose, wrong = SparseOp(13);
  const auto sp2m = [&](Handle& x, Handle& y, Stage stage = Stage::whole,
                        SparseOp op_a = SparseOp::none,
                        const SparseMatrixDescriptor& kind = general) {
    return call.sp2m(op_a, &kind, &x, n, &general, &y, stage, &none);
  };
  // Each pointer is left out in turn. The operation is wrong in the same calls, so a null pointer
  // has to be noticed before the operation is looked at.
  for (const int missing : {0, 1, 2, 3, 4}) {
    SCOPED_TRACE(missing);
    const auto given = [=](int i, auto* argument) { return i == missing ? nullptr : argument; };
    EXPECT_EQ(call.sp2m(n, given(0, &general), given(1, &a.handle), wrong, given(2, &general),
                        given(3, &b.handle), Stage::whole, given(4, &none)),
              null_pointer);
    if (missing > 2) continue;
    EXPECT_EQ(call.spmm(wrong, given(0, &a.handle), given(1, &b.handle), given(2, &none)),
              null_pointer);
    EXPECT_EQ(call.sypr(wrong, given(0, &a.handle), &square.handle, given(1, &symmetric),
                        given(2, &none), Stage::whole),
              null_pointer);
  }
  EXPECT_EQ(sp2m(a.handle, b.handle, Stage::finish), null_pointer);
  EXPECT_EQ(sp2m(a.handle, b.handle, Stage::whole, wrong), invalid_value);
  EXPECT_EQ(sp2m(a.handle, b.handle, Stage(95)), invalid_value);
  EXPECT_EQ(sp2m(a.handle, b.handle, Stage::whole, n, symmetric), not_supported);
  // The transpose of a is 5 by 4, and its 4 columns do not meet the 5 rows of b.
  EXPECT_EQ(sp2m(a.handle, b.handle, Stage::whole, t), invalid_value);
  EXPECT_EQ(sp2m(a.handle, single.handle), invalid_value);
  EXPECT_EQ(sp2m(a.handle, blocks.handle), not_supported);
  EXPECT_EQ(sp2m(blocks.handle, smaller.handle), not_supported);
  EXPECT_EQ(sp2m(entries.handle, entries.handle), not_supported);
  EXPECT_EQ(sp2m(a.handle, pattern.handle), not_supported);
  EXPECT_EQ(call.syrk(n, &by_columns.handle, &none), not_supported);
  EXPECT_EQ(call.syrk(wrong, &a.handle, &none), invalid_value);

  const auto sypr = [&](Handle& x, Handle* y, SparseMatrixDescriptor kind,
                        Stage stage = Stage::whole) {
    return call.sypr(n, &x, y, &kind, &none, stage);
  };
  EXPECT_EQ(sypr(a.handle, nullptr, symmetric), null_pointer);
  EXPECT_EQ(sypr(a.handle, &square.handle, general), not_supported);
  // A fill that exists but does not suit is not supported, while one that is no fill at all is an
  // invalid value.
  EXPECT_EQ(sypr(a.handle, &square.handle,
                 {SparseMatrixKind::symmetric, SparseFill::full, SparseDiag::non_unit}),
            not_supported);
  EXPECT_EQ(sypr(a.handle, &square.handle,
                 {SparseMatrixKind::symmetric, SparseFill(43), SparseDiag::non_unit}),
            invalid_value);
  EXPECT_EQ(sypr(a.handle, &b.handle, symmetric), invalid_value);
  EXPECT_EQ(sypr(a.handle, &square.handle, symmetric, Stage(95)), invalid_value);
  // blocks is 4 by 5, so not square either: the format is judged before the shape.
  EXPECT_EQ(sypr(a.handle, &blocks.handle, symmetric), not_supported);
  EXPECT_EQ(
      sypr(a.handle, nullptr, {SparseMatrixKind::diagonal, {}, SparseDiag::unit}, Stage::structure),
      not_supported);
  EXPECT_EQ(none, nullptr);

  // Dense results take blocks by rows that count from 0, or by columns that count from 1.
  double c[12 * 18];
  const auto spmmd = [&](SparseOp op, Handle& x, Handle& y, int layout = 101, Int ldc = 18) {
    return routine<Int, SparseStatus(QEL_SPARSE_SPMMD(double, Int))>("d_spmmd")(
        op, &x, &y, MatrixLayout(layout), c, ldc);
  };
  EXPECT_EQ(spmmd(n, blocks.handle, one_based.handle), success);
  // This makes blocks by rows that count from 1. The transpose does not fit their shape either, so
  // the first call shows that their order is judged before the shape. The next two show the shape
  // judged before the size of the blocks.
  one_based.handle.matrix->col_major_blocks = false;
  EXPECT_EQ(spmmd(t, blocks.handle, one_based.handle), not_supported);
  EXPECT_EQ(spmmd(t, blocks.handle, smaller.handle), invalid_value);
  EXPECT_EQ(spmmd(n, blocks.handle, smaller.handle), not_supported);
  EXPECT_EQ(spmmd(n, a.handle, b.handle, 103), invalid_value);
  // By rows, ldc must reach the 6 columns of the result; by columns, as in the calls after this
  // loop, its 4 rows.
  for (const int narrow : {-1, 0, 5}) {
    EXPECT_EQ(spmmd(n, a.handle, b.handle, 101, narrow), invalid_value);
  }
  EXPECT_EQ(spmmd(n, a.handle, b.handle, 102, 3), invalid_value);
  EXPECT_EQ(spmmd(n, a.handle, b.handle, 102, 4), success);
  EXPECT_EQ(spmmd(n, a.handle, single.handle), invalid_value);
  EXPECT_EQ(spmmd(n, a.handle, pattern.handle), not_supported);
  // The format is wrong here too, so the layout is looked at first.
  EXPECT_EQ(spmmd(n, entries.handle, entries.handle, 103), invalid_value);

  // A result of another product cannot be finished with this one.
  Handle* other = nullptr;
  ASSERT_EQ(call.spmm(n, &square.handle, &square.handle, &other), success);
  // The result at hand is 5 by 5, while a * b is 4 by 6. It must be refused and keep its values.
  EXPECT_EQ(call.sp2m(n, &general, &a.handle, n, &general, &b.handle, Stage::finish, &other),
            invalid_value);
  expect_equal(dense<double>(*other), square.stored.dense() * square.stored.dense(), "as it was");
  call.destroy(other);
  EXPECT_EQ(qel_core_live_blocks(), live);
}

// The n-th allocation is refused for every n: the call says so, or does with less. Nothing stays
// allocated, and a result that was there can go on.
TYPED_TEST(SparseProducts, survive_refused_memory) {
  using Int = TypeParam;
  const Calls<Int> call;
  WithThreads with(2);
  Random random;
  Source<ComplexDouble, Int> a(SparseFormat::csr, 200, 9, 0, random),
      b(SparseFormat::csr, 9, 9, 1, random);
  const Dense<ComplexDouble> left = a.stored.dense();
  constexpr SparseMatrixDescriptor symmetric{SparseMatrixKind::symmetric, SparseFill::lower,
                                             SparseDiag::non_unit};
  const int64_t live = qel_core_live_blocks();
  const auto expect = [&](const Dense<ComplexDouble>& want, int64_t triangle, const auto& run) {
    for (const Stage first : {Stage::whole, Stage::count})
      for (int64_t nth = 1;; ++nth) {
        SparseMatrixHandle<Int>* c = nullptr;
        // The count is made while memory is still given, so only the finish is put to the test.
        ASSERT_TRUE(first == Stage::whole || run(first, &c) == success);
        SparseStatus status;
        {
          // The refusal lasts for this one call, so that the second try and the comparison can
          // allocate.
          RefuseAllocation refuse(nth);
          status = run(first == Stage::count ? Stage::finish : first, &c);
        }
        if (status != success) {
          ASSERT_EQ(status, no_memory);
          // A whole product that failed must leave no result. After a failed finish the counted
          // one must still be there, and the next line finishes it.
          ASSERT_EQ(c != nullptr, first == Stage::count);
          ASSERT_EQ(run(c ? Stage::finish : Stage::whole, &c), success);
        }
        expect_equal(dense<ComplexDouble>(*c), want, "after refusal", triangle);
        call.destroy(c);
        ASSERT_EQ(qel_core_live_blocks(), live);
        // nth goes up to 41. Once it is beyond the allocations that a call makes, nothing is
        // refused and the call must simply succeed.
        if (nth > 40) break;
      }
  };
  expect(left * b.stored.dense(), 0, [&](Stage stage, SparseMatrixHandle<Int>** c) {
    return call.sp2m(SparseOp::none, &general, &a.handle, SparseOp::none, &general, &b.handle,
                     stage, c);
  });
  expect(left * completed(b.stored.dense(), true, false) * turned(conjugated(left)), 1,
         [&](Stage stage, SparseMatrixHandle<Int>** c) {
           return call.sypr(SparseOp::none, &a.handle, &b.handle, &symmetric, c, stage);
         });
}

#ifndef __SANITIZE_ADDRESS__
TYPED_TEST(SparseProducts, need_no_thread_but_the_caller) {
  using Int = TypeParam;
  const Calls<Int> call;
  const WithThreads many(1000);
  Random random;
  Source<double, Int> a(SparseFormat::bsr, 6400, 7, 0, random),
      b(SparseFormat::bsr, 7, 5, 0, random);
  SparseMatrixHandle<Int>* c = nullptr;
  refuses_memory = true;  // for new threads
  // The status is kept and looked at only after memory is given again: an ASSERT leaves the test
  // at once, and would leave the refusal on for the tests that follow.
  const SparseStatus status = call.spmm(SparseOp::none, &a.handle, &b.handle, &c);
  refuses_memory = false;
  ASSERT_EQ(status, success);
  expect_equal(dense<double>(*c), a.stored.dense() * b.stored.dense(), "by the caller");
  call.destroy(c);
}
#endif

// Sums, and symmetric products with a dense result, which the core library shares among threads.
TYPED_TEST(SparseProducts, of_the_core_library) {
  using Int = TypeParam;
  using enum SparseFormat;
  const int64_t live = qel_core_live_blocks();
  for_all_precisions([&]<class T>(T) {
    // The pointer is passed for its type alone, which gives the signature to cast to. Names in the
    // core library end in _i4 or _i8, without the _avx2 that routine adds.
    const auto driver = []<class Function>(Function*, const char* name) {
      // The library is opened once for each signature and kept open, as the pointers taken from it
      // stay in use.
      static void* const core = dlopen(QEL_LIBRARY_DIR "/libqel_core.so.2", RTLD_NOW);
      return reinterpret_cast<Function*>(dlsym(
          core, (std::string("qel_sparse_") + letter<T> + name + (sizeof(Int) == 4 ? "_i4" : "_i8"))
                    .c_str()));
    };
    const auto add = driver((SparseStatus(*)(QEL_SPARSE_ADD(T, Int))) nullptr, "_add");
    const auto syrkd = driver((SparseStatus(*)(QEL_SPARSE_SYRKD(T, Int))) nullptr, "_syrkd");
    const auto syprd = driver((SparseStatus(*)(QEL_SPARSE_SYPRD(T, Int))) nullptr, "_syprd");
    for (const SparseOp op : operations)
      for (const int threads : {1, 4}) {
        WithThreads with(threads);
        Random random;
        const Int m = threads == 1 ? 6 : 200, k = 7;
        const bool turns = op != SparseOp::none;
        const T alpha{3}, beta{2};
        for (const SparseFormat format : {csr, csc, bsr}) {
          // A counts from 1 in each format. B does so only for blocks, so with csr and csc the two
          // differ in base.
          Source<T, Int> a(format, turns ? k : m, turns ? m : k, 1, random),
              b(format, m, k, format == bsr, random);
          SparseMatrixHandle<Int>* c = nullptr;
          ASSERT_EQ(add(op, &a.handle, alpha, &b.handle, &c), success);
          Dense<T> want = b.after(SparseOp::none);
          const Dense<T> x = a.after(op);
          // Both dense forms have the same shape, so elements at the same place in the arrays
          // belong together.
          for (size_t i = 0; i < want.elements.size(); ++i)
            want.elements[i] = want.elements[i] + mul(alpha, x.elements[i]);
          expect_equal(dense<T>(*c), want, "add");
          EXPECT_EQ((routine<Int, SparseStatus(SparseMatrixHandle<Int>*)>("destroy")(c)), success);
        }
        Source<T, Int> a(csr, turns ? k : m, turns ? m : k, 1, random);
        const Dense<T> left = a.after(op), right = turned(conjugated(left));
        for (const MatrixLayout layout : {MatrixLayout::row_major, MatrixLayout::column_major}) {
          const bool by_columns = layout == MatrixLayout::column_major;
          // d is copied from c before the first call, so both products start from the same old
          // values.
          Lines<T> c = upper(m, by_columns, beta), d = c, b = upper(k, by_columns, beta);
          ASSERT_EQ(syrkd(op, &a.handle, alpha, beta, c.lines.data(), layout, c.lines.ld), success);
          expect_upper(c, left * right, alpha, beta, "syrkd");
          Dense<T> middle{k, k};
          // Only the upper triangle of b is read. On the diagonal the second assignment comes
          // last, so middle(i, i) is the conjugate of b(i, i).
          for (int64_t i = 0; i < k; ++i)
            for (int64_t j = i; j < k; ++j) middle(i, j) = b(i, j), middle(j, i) = conj(b(i, j));
          ASSERT_EQ(syprd(op, &a.handle, b.lines.data(), layout, b.lines.ld, alpha, beta,
                          d.lines.data(), layout, d.lines.ld),
                    success);
          expect_upper(d, left * middle * right, alpha, beta, "syprd");
        }
      }
  });
  EXPECT_EQ(qel_core_live_blocks(), live);
}

// The drivers below the front ends fill arrays that the result has, and may leave them to others. A
// handle takes the format of its last result.
TYPED_TEST(SparseProducts, fill_arrays_of_the_caller) {
  using Int = TypeParam;
  using Handle = SparseMatrixHandle<Int>;
  using enum SparseFormat;
  for_all_precisions([]<class T>(T) {
    Random random;
    Source<T, Int> a(csr, 9, 9, 1, random), b(csr, 9, 9, 1, random),
        by_columns(csc, 9, 9, 1, random);
    const int64_t live = qel_core_live_blocks();
    Handle* c = nullptr;
    using Driver = Names<T, Int>;
    const auto make = Driver::template find<SparseStatus(QEL_SPARSE_SP2M(Int), Handle**)>(
        "do_sp2m_allocate_C_handle");
    const auto driver =
        Driver::template find<SparseStatus(QEL_SPARSE_SP2M(Int), Stage, Handle*, uint32_t)>(
            "do_sp2m");
    const SparseOp n = SparseOp::none;
    const auto multiply = [&](Source<T, Int>& a, Stage stage, uint32_t allocate) {
      return driver(n, &general, &a.handle, n, &general, &b.handle, stage, c, allocate);
    };
    ASSERT_EQ(make(n, &general, &a.handle, n, &general, &b.handle, &c), success);
    EXPECT_EQ(c->matrix->index_base, 1);
    // Nothing has been counted and the handle has no arrays yet. A finish has nothing to go on
    // with, and a whole product that may not allocate has nowhere to write.
    EXPECT_EQ(multiply(a, Stage::finish, 1), internal_error);
    EXPECT_EQ(multiply(a, Stage::whole, 0), internal_error);
    ASSERT_EQ(multiply(a, Stage::count, 1), success);
    // The count has set nnz, which gives the arrays their size: 9 + 1 starts, and nnz columns and
    // values.
    Array<Int> start(10), column(c->matrix->nnz);
    Array<T> value(c->matrix->nnz);
    c->matrix->row_begin = sparse::Array<Int>(start.data());
    c->matrix->row_end = sparse::Array<Int>(start.data() + 1);
    c->matrix->col_index = sparse::Array<Int>(column.data());
    c->matrix->values = sparse::Array<void>(value.data());
    // With allocate 0 the driver has to write into the given arrays and leave the pointers as they
    // are.
    ASSERT_EQ(multiply(a, Stage::whole, 0), success);
    EXPECT_EQ(c->matrix->values.data, value.data());
    expect_equal(dense<T>(*c), a.stored.dense() * b.stored.dense(), "given arrays");

    // The same handle now takes new arrays from the driver and the format of this product, by
    // which dense knows to turn it.
    ASSERT_EQ(multiply(by_columns, Stage::whole, 1), success);
    expect_equal(dense<T>(*c), by_columns.after(n) * b.stored.dense(), "by columns");
    // The addresses are kept because destroy does not free these arrays after the next call. Three
    // blocks stay in use, and the test has to free them itself.
    void* const arrays[] = {c->matrix->row_begin.data, c->matrix->col_index.data,
                            c->matrix->values.data};
    EXPECT_EQ((Driver::template find<SparseStatus(Handle*, Handle*, Handle*)>(
                  "update_C_handle_data_for_matmat")(&by_columns.handle, &b.handle, c)),
              success);
    EXPECT_EQ((routine<Int, SparseStatus(Handle*)>("destroy")(c)), success);
    EXPECT_EQ(qel_core_live_blocks(), live + 3);
    for (void* array : arrays) core::qel_serv_free(array);
  });
}

}  // namespace
}  // namespace qel::test
