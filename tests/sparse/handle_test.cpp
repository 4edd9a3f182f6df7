// Handles over matrices in every form, compared element by element with the matrix they stand for.

#include "sparse/shared/handle.hpp"

#include <array>
#include <functional>
#include <map>

#include "core/control.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "tests/sparse/products.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using enum SparseStatus;

// The routines for one type of values and one width of indices.
template <class T, class Int>
struct Routines {
  using Handle = SparseMatrixHandle<Int>;
  // The full name is put together here: `destroy` with indices of four bytes becomes
  // `qel_sparse_destroy_i4_avx2`, and any other width gets `_i8_avx2`. `Function` has to match the
  // real signature, as the lookup by name gives the compiler nothing to check it against.
  template <class Function>
  static Function* routine(std::string name) {
    return find<Function>("qel_sparse_" + name + (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2"));
  }
  // For routines that exist once per type of values: the letter of `T` goes before the name, so
  // `create_csr` is looked up as `qel_sparse_`, the letter, then `_create_csr_i4_avx2` or
  // `_i8_avx2`.
  template <class Function>
  static Function* typed(const std::string& name) {
    return routine<Function>(std::string(1, letter<T>) + "_" + name);
  }
// Declares a member that points to the routine and is looked up whenever a `Routines` is
// constructed. The member and the looked-up routine share one spelling through `#name`. The call
// inside `decltype` is never run; it yields just the pointer's type.
#define TYPED(name, ...) \
  decltype(typed<SparseStatus(__VA_ARGS__)>("")) name = typed<SparseStatus(__VA_ARGS__)>(#name);
// The same for routines whose name has no letter. They take handles whose type depends on `Int`
// alone, so one routine serves handles over any type of values.
#define ROUTINE(name, ...) \
  decltype(typed<SparseStatus(__VA_ARGS__)>("")) name = routine<SparseStatus(__VA_ARGS__)>(#name);
  TYPED(create_coo, QEL_SPARSE_CREATE_COO(T, Int))
  TYPED(create_csr, QEL_SPARSE_CREATE(T, Int))
  TYPED(create_csc, QEL_SPARSE_CREATE(T, Int))
  TYPED(create_bsr, QEL_SPARSE_CREATE_BSR(T, Int))
  TYPED(export_csr, QEL_SPARSE_EXPORT(T, Int))
  TYPED(export_csc, QEL_SPARSE_EXPORT(T, Int))
  TYPED(export_bsr, QEL_SPARSE_EXPORT_BSR(T, Int))
  TYPED(set_value, Handle*, Int, Int, T)
  TYPED(update_values, Handle*, Int, const Int*, const Int*, const T*)
  ROUTINE(destroy, Handle*)
  ROUTINE(copy, Handle*, const SparseMatrixDescriptor*, Handle**)
  ROUTINE(convert_csr, Handle*, SparseOp, Handle**)
  ROUTINE(convert_bsr, Handle*, Int, MatrixLayout, SparseOp, Handle**)
  ROUTINE(set_mv_hint, QEL_SPARSE_HINT(Int))
  ROUTINE(set_dotmv_hint, QEL_SPARSE_HINT(Int))
  ROUTINE(set_mm_hint, QEL_SPARSE_DENSE_HINT(Int))
  ROUTINE(set_sv_hint, QEL_SPARSE_HINT(Int))
  ROUTINE(set_sm_hint, QEL_SPARSE_DENSE_HINT(Int))
  ROUTINE(set_symgs_hint, QEL_SPARSE_HINT(Int))
  ROUTINE(set_lu_smoother_hint, QEL_SPARSE_HINT(Int))
  ROUTINE(set_sorv_hint, uint32_t, Handle*, const SparseMatrixDescriptor*, Int)
  ROUTINE(set_memory_hint, Handle*, uint32_t)
  ROUTINE(set_qr_hint, Handle*, uint32_t)
  ROUTINE(optimize, Handle*)
  ROUTINE(get_error_info, Handle*, void*)
  ROUTINE(set_verbose_mode, uint32_t)
  ROUTINE(ee_init, Int*)
#undef TYPED
#undef ROUTINE
};

// Small integers, so that sums are exact.
template <class T>
T small(Random& random) {
  // Both parts of a complex number are drawn, so that a forgotten conjugation shows up in the
  // comparisons.
  if constexpr (Complex<T>)
    return {Real<T>(random.integer(-9, 9)), Real<T>(random.integer(-9, 9))};
  else
    return random.integer(-9, 9);
}

// The plain reference that results are compared with: all elements, row by row, zeros included.
template <class T>
struct Dense {
  int64_t rows, columns;
  std::vector<T> elements;
  // The vector starts with zeros, which lets the callers add entries with `+=`.
  Dense(int64_t m, int64_t n) : rows(m), columns(n), elements(m * n) {}
  T& operator()(int64_t i, int64_t j) { return elements[i * columns + j]; }
  // What a conversion with `operation` should give. A 4 by 6 matrix turns into 6 by 4, with
  // element (1, 5) moving to (5, 1); anything other than `none` and `transpose` conjugates as
  // well.
  Dense after(SparseOp operation) const {
    if (operation == SparseOp::none) return *this;
    Dense turned(columns, rows);
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t j = 0; j < columns; ++j) {
        const T element = elements[i * columns + j];
        turned(j, i) = operation == SparseOp::transpose ? element : conj(element);
      }
    return turned;
  }
  // Exact comparison without a tolerance. It holds because the tests use small integers, whose
  // sums and doubles are not rounded. Shapes are compared first, since a 2 by 3 and a 3 by 2
  // matrix can have equal elements.
  bool operator==(const Dense& other) const {
    return rows == other.rows && columns == other.columns &&
           std::ranges::equal(elements, other.elements, [](T a, T b) { return a == b; });
  }
};

// The order matters: `Source` takes everything from `bsr_by_rows` on as a form with blocks.
enum class Form { coo, csr, csc, bsr_by_rows, bsr_by_columns };

// Random entries, some of them twice, and no entry in the last row. Lines lie in any order and
// leave gaps if `scattered`, else they follow each other.
template <class T, class Int>
struct Source {
  // Gives up the caller's arrays. Tests call it once the handle under test should have arrays of
  // its own, so that a leftover pointer into these would no longer find the values.
  void release() { begin = end = index = Array<Int>(), values = Array<T>(); }

  // Length of a block's side: 3 for the two block forms, else 1.
  int64_t block;
  // Entries at the same place are summed here, which is how the routines have to read them.
  Dense<T> dense;
  std::map<std::pair<int64_t, int64_t>, T> first;  // what is stored at a place before anything else
  // For `coo`, `begin` holds the row of each entry, `index` its column, and `end` stays empty. For
  // the other forms `begin` and `end` bound the lines and `index` holds the position across them.
  Array<Int> begin, end, index;
  Array<T> values;
  // Not destroyed with the `Source`; the test that makes one has to do it, and has to keep the
  // arrays alive while the handle still refers to them.
  SparseMatrixHandle<Int>* handle = nullptr;

  // `rows` and `columns` count blocks, so the defaults give 4 by 6 elements in the plain forms and
  // 12 by 18 in the block forms. The entries are drawn first and entered in `dense` and `first`;
  // then the same entries are laid out as the form demands.
  Source(const Routines<T, Int>& call, Form form, int base, bool scattered, Random& random,
         int64_t rows = 4, int64_t columns = 6)
      : block(form >= Form::bsr_by_rows ? 3 : 1), dense(rows * block, columns * block) {
    struct Entry {
      int64_t row, column;
      std::vector<T> elements;
    };
    std::vector<Entry> entries;
    for (int i = 0; i < 10; ++i) {
      // Braces evaluate from left to right, so the row is drawn before the column with any
      // compiler. Drawing up to `rows - 2` is what keeps the last row empty.
      Entry e{random.integer(0, rows - 2), random.integer(0, columns - 1)};
      // Entries 3 and 7 repeat the place of the entry before them, so duplicates occur in every
      // run. Others may still coincide by chance.
      if (i % 4 == 3) e.row = entries.back().row, e.column = entries.back().column;
      for (int64_t k = 0; k < block * block; ++k) e.elements.push_back(small<T>(random));
      for (int64_t k = 0; k < block * block; ++k) {
        // Place of the k-th value within its block. In a block of 3, k = 1 is row 0, column 1 when
        // stored by rows, but row 1, column 0 when stored by columns.
        const int64_t r = form == Form::bsr_by_columns ? k % block : k / block;
        const int64_t c = form == Form::bsr_by_columns ? k / block : k % block;
        const int64_t i = e.row * block + r, j = e.column * block + c;
        dense(i, j) += e.elements[k];
        // Does nothing if the place is already taken, so the value drawn first stays. A drawn zero
        // is entered too: it is stored, and therefore can be changed.
        first.try_emplace({i, j}, e.elements[k]);
      }
      entries.push_back(e);
    }
    std::vector<Int> at, to;
    std::vector<T> flat;
    // Appends one entry: its index with the base added, and all values of its block, so `flat`
    // grows by `block * block` whenever `at` grows by one.
    const auto put = [&](const Entry& e, int64_t other) {
      at.push_back(other + base);
      flat.insert(flat.end(), e.elements.begin(), e.elements.end());
    };
    // Moves a finished list into an `Array` of exactly its length, as the lists could still be
    // reallocated while they grow.
    const auto keep = [](auto& array, const auto& elements) {
      array = std::remove_reference_t<decltype(array)>(elements.size());
      array.fill([&](int64_t i) { return elements[i]; });
    };
    if (form == Form::coo) {
      // Coordinates are passed in the order drawn, neither by rows nor by columns. `to` serves as
      // the list of rows here.
      for (const Entry& e : entries) put(e, e.column), to.push_back(e.row + base);
      keep(begin, to), keep(index, at), keep(values, flat);
      EXPECT_EQ(call.create_coo(&handle, base, rows, columns, entries.size(), begin.data(),
                                index.data(), values.data()),
                success);
      return;
    }
    const bool by_columns = form == Form::csc;
    const int64_t lines = by_columns ? columns : rows;
    // One element more than there are lines, for the closing position that the contiguous layout
    // needs.
    std::vector<Int> from(lines + 1);
    to = from;
    for (int64_t l = 0; l < lines; ++l) {
      // Scattered lines are stored last to first, so the positions in `begin` fall as the line
      // number rises.
      const int64_t line = scattered ? lines - 1 - l : l;
      // A gap before each line: one entry with an index beyond the matrix (10 plus the base for 4
      // by 6) and poison as values. A routine that runs over the end of a line, or through the
      // arrays as a whole, picks it up and gives a wrong result.
      if (scattered) put({0, 0, std::vector<T>(block * block, poison<T>())}, columns + rows);
      from[line] = at.size() + base;
      // Keeps the order drawn within a line, so indices may be unsorted, while of two entries at
      // one place the first drawn is still stored first, as `first` assumes.
      for (const Entry& e : entries)
        if ((by_columns ? e.column : e.row) == line) put(e, by_columns ? e.row : e.column);
      to[line] = at.size() + base;
    }
    from[lines] = at.size() + base;
    // Without the closing element `begin` has exactly one element per line. A routine that takes
    // `begin[l + 1]` for the end then reads past the array at the last line.
    if (scattered) from.pop_back();
    to.pop_back();
    keep(begin, from), keep(end, to), keep(index, at), keep(values, flat);
    // Contiguous lines pass `begin` shifted by one as their ends, the usual three-array form;
    // scattered ones need the separate array.
    const Int* const ends = scattered ? end.data() : begin.data() + 1;
    if (block > 1)
      EXPECT_EQ(
          call.create_bsr(
              &handle, base,
              form == Form::bsr_by_rows ? MatrixLayout::row_major : MatrixLayout::column_major,
              rows, columns, block, begin.data(), ends, index.data(), values.data()),
          success);
    else
      EXPECT_EQ((by_columns ? call.create_csc : call.create_csr)(
                    &handle, base, rows, columns, begin.data(), ends, index.data(), values.data()),
                success);
  }
};

// The matrix behind a handle, as its arrays show it.
template <class T, class Int>
Dense<T> dense_of(const Routines<T, Int>& call, SparseMatrixHandle<Int>* a) {
  uint32_t base;
  MatrixLayout layout{};
  Int rows, columns, block, *begin, *end, *index;
  T* values;
  // The form is found by trying the exports in turn. By columns comes first, as the loops below
  // have to know whether a line is a column. A handle in coordinates answers none of them, so such
  // a matrix has to go through `converted`.
  const bool by_columns =
      call.export_csc(a, &base, &rows, &columns, &begin, &end, &index, &values) == success;
  // By rows has to be tried before blocks, because a matrix by rows can also be exported as one
  // with blocks of 1.
  if (by_columns ||
      call.export_csr(a, &base, &rows, &columns, &begin, &end, &index, &values) == success)
    block = 1;
  else
    EXPECT_EQ(
        call.export_bsr(a, &base, &layout, &rows, &columns, &block, &begin, &end, &index, &values),
        success);
  Dense<T> dense(rows * block, columns * block);
  for (Int l = 0; l < (by_columns ? columns : rows); ++l)
    for (Int p = begin[l] - base; p < Int(end[l] - base); ++p)
      for (Int i = 0; i < block; ++i)
        for (Int j = 0; j < block; ++j) {
          // Offset of element (i, j) in its block. For a block of 3, (0, 1) is at 3 when stored by
          // columns and at 1 when stored by rows.
          const Int other = index[p] - base, k = layout == MatrixLayout::column_major && block > 1
                                                     ? j * block + i
                                                     : i * block + j;
          // Adds rather than assigns, since entries at the same place may still be stored
          // separately. For a matrix by columns, line and index swap their roles.
          dense((by_columns ? other : l) * block + i, (by_columns ? l : other) * block + j) +=
              values[p * block * block + k];
        }
  return dense;
}

// Reads a handle of any form by way of a temporary matrix by rows. The elements are copied into
// `Dense` before that matrix is destroyed, so the result outlives it.
template <class T, class Int>
Dense<T> converted(const Routines<T, Int>& call, SparseMatrixHandle<Int>* a, SparseOp operation) {
  SparseMatrixHandle<Int>* csr;
  EXPECT_EQ(call.convert_csr(a, operation, &csr), success);
  const Dense<T> dense = dense_of(call, csr);
  call.destroy(csr);
  return dense;
}

// `Types` is a pair: the type of the values and the type of the indices. The routines are looked
// up anew for each test.
template <class Types>
struct SparseHandle : testing::Test {
  using T = typename Types::first_type;
  using Int = typename Types::second_type;
  Routines<T, Int> call;
  Random random;
};
TYPED_TEST_SUITE(SparseHandle, Types);

constexpr Form forms[] = {Form::coo, Form::csr, Form::csc, Form::bsr_by_rows, Form::bsr_by_columns};

TYPED_TEST(SparseHandle, keeps_the_matrix_in_every_form) {
  using Source = Source<typename TestFixture::T, typename TestFixture::Int>;
  const auto& call = this->call;
  // Taken before any handle exists. The comparison at the end finds whatever a conversion, a copy
  // or a `destroy` has left behind.
  const int64_t before = qel_core_live_blocks();
  for (const Form form : forms)
    for (const int base : {0, 1})
      for (const bool scattered : {false, true})
        for (const SparseOp operation : operations) {
          SCOPED_TRACE(testing::Message()
                       << "form " << int(form) << " base " << base << " scattered " << scattered
                       << " operation " << int(operation));
          Source source(call, form, base, scattered, this->random);
          const auto want = source.dense.after(operation);
          SparseMatrixHandle<typename TestFixture::Int>*bsr, *copy;
          EXPECT_EQ(converted(call, source.handle, operation), want);
          // Conversion to blocks does not change the order within existing blocks, so the result
          // must be asked for in the order of the source.
          const MatrixLayout layout =
              form == Form::bsr_by_columns ? MatrixLayout::column_major : MatrixLayout::row_major;
          for (const int block : {1, 2, 3}) {
            // Blocks must divide both sides. The plain 4 by 6 matrices take 1 and 2 but not 3, as
            // 4 % 3 is 1; the 12 by 18 ones take all three.
            if (source.dense.rows % block || source.dense.columns % block) continue;
            ASSERT_EQ(call.convert_bsr(source.handle, block, layout, operation, &bsr), success);
            EXPECT_EQ(dense_of(call, bsr), want) << block;
            call.destroy(bsr);
          }
          // The original and its arrays are gone before the copy is read, so a copy that still
          // pointed to them would fail here.
          ASSERT_EQ(call.copy(source.handle, &whole, &copy), success);
          call.destroy(source.handle);
          source.release();
          EXPECT_EQ(converted(call, copy, operation), want);
          call.destroy(copy);
        }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

// Every element that is stored, through the row and column that name it. Of two at the same place
// the first changes.
TYPED_TEST(SparseHandle, changes_single_values) {
  using T = typename TestFixture::T;
  const auto& call = this->call;
  for (const Form form : forms)
    for (const int base : {0, 1}) {
      // Scattered, so the search for an element has to keep to the bounds of its line and must not
      // stop in a gap.
      Source<T, typename TestFixture::Int> source(call, form, base, true, this->random);
      auto want = source.dense;
      for (int64_t i = 0; i < want.rows; ++i)
        for (int64_t j = 0; j < want.columns; ++j) {
          const auto first = source.first.find({i, j});
          const bool there = first != source.first.end();
          // 20 lies outside the range of `small`, so a change can't go unnoticed. Places without a
          // stored entry are refused, even though they count as zeros.
          EXPECT_EQ(call.set_value(source.handle, i + base, j + base, T{20}),
                    there ? success : invalid_value);
          // If 3 and 4 are stored at one place, the sum 7 becomes 7 - 3 + 20 = 24: the second
          // entry still counts.
          if (there) want(i, j) = want(i, j) - first->second + T{20};
        }
      EXPECT_EQ(converted(call, source.handle, SparseOp::conjugate_transpose),
                want.after(SparseOp::conjugate_transpose))
          << int(form) << base;
      call.destroy(source.handle);
    }
}

// A copy has arrays of its own, and so has a matrix after `optimize`; both take over the new
// values.
TYPED_TEST(SparseHandle, changes_all_values) {
  using T = typename TestFixture::T;
  const auto& call = this->call;
  // The remaining forms are left out because `update_values` does not support them.
  for (const Form form : {Form::csr, Form::bsr_by_rows, Form::bsr_by_columns})
    for (const bool optimized : {false, true}) {
      Source<T, typename TestFixture::Int> source(call, form, 1, false, this->random);
      auto* a = source.handle;
      // After `optimize` the handle stays the same and `a` is still `source.handle`; in the other
      // branch `a` is replaced by the copy. Either way one handle is left to destroy.
      if (optimized) {
        call.set_mv_hint(a, SparseOp::none, &whole, 1);
        call.optimize(a);
      } else {
        call.copy(source.handle, &whole, &a);
        call.destroy(source.handle);
      }
      // Doubling every stored value doubles every sum, so the reference can be doubled directly,
      // duplicates or not.
      for (T& value : source.values) value = value + value;
      for (T& element : source.dense.elements) element = element + element;
      // The count is in values, not blocks: ten entries make 10 in the plain form and 90 with
      // blocks of 3.
      EXPECT_EQ(call.update_values(a, source.values.size(), nullptr, nullptr, source.values.data()),
                success);
      source.release();
      EXPECT_EQ(dense_of(call, a), source.dense);
      call.destroy(a);
    }
}

// Without the n-th block of memory, for every n.
TYPED_TEST(SparseHandle, refuses_or_goes_on_without_memory) {
  using Handle = SparseMatrixHandle<typename TestFixture::Int>;
  const auto& call = this->call;
  for (const Form form : forms) {
    Source<typename TestFixture::T, typename TestFixture::Int> source(call, form, 0, true,
                                                                      this->random);
    const auto layout =
        form == Form::bsr_by_columns ? MatrixLayout::column_major : MatrixLayout::row_major;
    // Each of these makes one handle. The first two make empty matrices, so they refuse only for
    // want of the memory that the handle itself takes.
    const std::function<SparseStatus(Handle**)> makers[] = {
        [&](Handle** out) { return call.create_coo(out, 0, 0, 0, 0, nullptr, nullptr, nullptr); },
        [&](Handle** out) {
          return call.create_csr(out, 0, 0, 0, nullptr, nullptr, nullptr, nullptr);
        },
        [&](Handle** out) { return call.copy(source.handle, &whole, out); },
        [&](Handle** out) { return call.convert_csr(source.handle, SparseOp::transpose, out); },
        [&](Handle** out) {
          return call.convert_bsr(source.handle, 2, layout, SparseOp::transpose, out);
        }};
    // Counted after the source and the list of makers exist, so that the memory of neither is
    // taken for a leak.
    const int64_t before = qel_core_live_blocks();
    for (const auto& make : makers) {
      Handle* made;
      int n = 1;
      // The temporary `RefuseAllocation` lives to the end of the whole condition, so it covers the
      // call of `make` and is gone before the body runs. The loop ends with the first n that the
      // routine does not reach: one that needs three blocks fails for 1, 2 and 3 and succeeds for
      // 4.
      for (; RefuseAllocation(n), make(&made) != success; ++n) {
        // For want of memory the routines set the result to null, unlike with bad arguments, where
        // it stays untouched.
        EXPECT_EQ(made, nullptr);
        EXPECT_EQ(qel_core_live_blocks(), before);
        // Stops the loop if a routine fails for another reason, which no larger n would cure.
        ASSERT_LT(n, 20);
      }
      // At least the first two refusals must have made the routine fail; a smaller n would mean
      // that a refusal went unnoticed.
      EXPECT_GT(n, 2);
      call.destroy(made);
    }
    // Failures to prepare leave the matrix as useful as before.
    const auto want = source.dense.after(SparseOp::transpose);
    // Only forms that take a hint for products can be prepared, hence neither coordinates nor
    // columns.
    for (int n = 1; n < 20 && form != Form::coo && form != Form::csc; ++n) {
      Handle* a;
      call.copy(source.handle, &whole, &a);
      for (const SparseOp operation : operations) {
        // Made anew for each hint, so the count starts over. A hint takes one block: refusing the
        // first fails it, refusing a later one has no effect.
        const RefuseAllocation refuse(n);
        const SparseStatus status = call.set_mv_hint(a, operation, &whole, 1);
        EXPECT_EQ(status, n == 1 ? no_memory : success);
      }
      {
        // Preparation is optional, so `optimize` has to report success even when it gets no
        // memory, and leave the matrix readable. With n = 1 all the hints before it were refused
        // as well.
        const RefuseAllocation refuse(n);
        EXPECT_EQ(call.optimize(a), success);
      }
      EXPECT_EQ(converted(call, a, SparseOp::transpose), want);
      call.destroy(a);
      EXPECT_EQ(qel_core_live_blocks(), before);
    }
    call.destroy(source.handle);
  }
}

TYPED_TEST(SparseHandle, answers_what_else_is_asked) {
  using Int = typename TestFixture::Int;
  const auto& call = this->call;
  const Source<typename TestFixture::T, Int> rows(call, Form::csr, 0, false, this->random),
      entries(call, Form::coo, 0, false, this->random);
  auto *const csr = rows.handle, *const coo = entries.handle;
  // Filled with 7 beforehand, so that an element the routine does not write can be told from one
  // it sets to zero.
  Int parameters[128], information = 7;
  std::ranges::fill(parameters, 7);
  EXPECT_EQ(call.ee_init(nullptr), invalid_value);
  EXPECT_EQ(call.ee_init(parameters), success);
  for (int i = 0; i < 128; ++i)
    EXPECT_EQ(parameters[i], i == 1 ? 6 : i == 5 ? 512 : i == 6 ? 1 : 0) << i;
  EXPECT_EQ(call.set_verbose_mode(1), not_supported);
  EXPECT_EQ(call.get_error_info(csr, nullptr), null_pointer);
  EXPECT_EQ(call.get_error_info(csr, &information), success);
  // The call succeeds but leaves the caller's variable as it was.
  EXPECT_EQ(information, 7);
  // The null handle is reported ahead of the value: the same 79 with a real handle is an invalid
  // value.
  EXPECT_EQ(call.set_memory_hint(nullptr, 79), null_pointer);
  EXPECT_EQ(call.set_memory_hint(csr, 79), invalid_value);
  EXPECT_EQ(call.set_memory_hint(csr, 82), invalid_value);
  EXPECT_EQ(call.set_qr_hint(nullptr, 0), null_pointer);
  EXPECT_EQ(call.set_qr_hint(csr, 1), success);
  EXPECT_EQ(call.optimize(nullptr), null_pointer);
  EXPECT_EQ(call.optimize(coo), success);
  EXPECT_EQ(call.destroy(nullptr), null_pointer);
  call.destroy(csr), call.destroy(coo);
}

// What follows is the same code for all types.
using Call = Routines<double, int32_t>;
using Handle = SparseMatrixHandle<int32_t>;
constexpr auto by_rows = MatrixLayout::row_major, by_columns = MatrixLayout::column_major;
constexpr auto plain = SparseOp::none, turned = SparseOp::transpose;
// Not a valid operation. Paired with other bad arguments, it shows which of them is checked first.
constexpr SparseOp no_operation{13};
// Takes bare numbers, so that tests can also build descriptors with values that the routines must
// refuse.
constexpr SparseMatrixDescriptor described(int kind, int fill = 0, int diag = 0) {
  return {SparseMatrixKind(kind), SparseFill(fill), SparseDiag(diag)};
}

// 1 2 3   The same arrays stand for it in every form, and for some other matrices.
// 4 5
struct Small : testing::Test {
  // The handles refer to the arrays below instead of copying them, so the arrays have to live as
  // long as the handles; as members of the fixture they do.
  Call call;
  std::array<int32_t, 3> begin{0, 3, 5};
  std::array<int32_t, 5> column{0, 1, 2, 0, 1}, row{0, 0, 0, 1, 1};
  std::array<double, 5> values{1, 2, 3, 4, 5};
  // `csc` reads the rows as columns and so is the 3 by 2 transpose. `pattern` has no values. `bsr`
  // is a single block of 2 with the first four values, 1 2 over 3 4. `empty_coo` is 2 by 3 without
  // entries.
  Handle *coo, *csr, *csc, *square, *pattern, *bsr, *empty_coo;

  Small() {
    const int32_t *const b = begin.data(), *const c = column.data();
    const double* const v = values.data();
    EXPECT_EQ(call.create_coo(&coo, 0, 2, 3, 5, row.data(), c, v), success);
    EXPECT_EQ(call.create_coo(&empty_coo, 0, 2, 3, 0, nullptr, nullptr, nullptr), success);
    EXPECT_EQ(call.create_csr(&csr, 0, 2, 3, b, b + 1, c, v), success);
    EXPECT_EQ(call.create_csc(&csc, 0, 3, 2, b, b + 1, c, v), success);
    EXPECT_EQ(call.create_csr(&square, 0, 2, 2, b, b + 1, c, v), success);
    EXPECT_EQ(call.create_csr(&pattern, 0, 2, 3, b, b + 1, c, nullptr), success);
    // Static, because the handle keeps pointers to it after the constructor has returned.
    static constexpr int32_t one_block[] = {0, 1};
    EXPECT_EQ(call.create_bsr(&bsr, 0, by_rows, 1, 1, 2, one_block, one_block + 1, c, v), success);
  }
  // Tests must not destroy these handles themselves; they destroy just those they make in
  // addition.
  ~Small() {
    for (Handle* a : {coo, csr, csc, square, pattern, bsr, empty_coo}) call.destroy(a);
  }
  // The status of a routine that makes a handle. When it refuses, the caller's stays as it was.
  template <class Work>
  SparseStatus status_of(const Work& work) {
    // The address of the fixture serves as a mark that is neither null nor a possible new handle.
    // It is compared but never followed.
    Handle* const before = reinterpret_cast<Handle*>(this);
    Handle* made = before;
    const SparseStatus status = work(&made);
    EXPECT_EQ(status == success, made != before);
    // Handles made on the way are destroyed at once, so the callers get a status and have nothing
    // to clean up.
    if (status == success) call.destroy(made);
    return status;
  }
};

TEST_F(Small, is_created_from_sound_arguments_only) {
  // Some rows carry two faults and so fix the order of the checks: with layout 7 and blocks of 2,
  // a missing `end` is reported before the layout. With blocks of 1 the layout is not checked, as
  // a single element has no order.
  const struct {
    uint32_t base;
    MatrixLayout layout;
    int32_t rows, columns, block;
    std::string given;  // begin, end, index, values
    SparseStatus status;
  } cases[] = {{0, by_rows, 2, 3, 1, "beiv", success},
               {2, by_rows, -1, 3, 1, "", invalid_value},
               {0, by_rows, -1, 3, 1, "", invalid_value},
               {0, by_rows, 2, -1, 1, "", invalid_value},
               {0, by_rows, 2, 3, 0, "", invalid_value},
               {0, by_rows, 0, 3, 1, "", success},
               {0, by_rows, 0, 3, 1, "b", invalid_value},
               {0, by_rows, 2, 3, 1, "eiv", null_pointer},
               {0, by_rows, 2, 0, 1, "biv", null_pointer},
               {0, by_rows, 2, 3, 1, "be", success},
               {0, by_rows, 2, 3, 1, "bei", success},
               {0, by_rows, 2, 3, 1, "bev", invalid_value},
               {0, by_rows, 2, 0, 1, "be", success},
               {0, by_rows, 2, 0, 1, "bei", invalid_value},
               {0, MatrixLayout{7}, 2, 3, 1, "beiv", success},
               {0, MatrixLayout{7}, 2, 3, 2, "beiv", invalid_value},
               {0, MatrixLayout{7}, 2, 3, 2, "b", null_pointer}};
  for (const auto& c : cases) {
    const auto given = [&](char name, auto* array) {
      return c.given.find(name) == std::string::npos ? nullptr : array;
    };
    // Blocks of 1 go through `create_bsr` as well, so one table covers the plain and the block
    // case.
    EXPECT_EQ(status_of([&](Handle** out) {
                return call.create_bsr(out, c.base, c.layout, c.rows, c.columns, c.block,
                                       given('b', begin.data()), given('e', begin.data() + 1),
                                       given('i', column.data()), given('v', values.data()));
              }),
              c.status)
        << &c - cases;
  }
  // The missing place for the result is reported before the base of 2, which is invalid too.
  EXPECT_EQ(call.create_csr(nullptr, 2, 2, 3, nullptr, nullptr, nullptr, nullptr), null_pointer);
  // The end of the rows lies before their beginning.
  const int32_t before[] = {0, 0};
  // With base 1 the first position is 1, so an end of 0 stands for position -1.
  EXPECT_EQ(status_of([&](Handle** out) {
              return call.create_csr(out, 1, 2, 3, before, before, column.data(), values.data());
            }),
            invalid_value);
}

TEST_F(Small, is_created_from_sound_coordinates_only) {
  // In the fourth case the rows are missing as well, yet the status is `invalid_value`: five
  // entries in a matrix without columns are refused before the pointers are looked at. Without
  // entries, arrays must not be given at all.
  const struct {
    int32_t rows, columns, entries;
    bool row, column, values;
    SparseStatus status;
  } cases[] = {
      {2, 3, 5, true, true, false, success},          {2, 3, 5, true, false, true, null_pointer},
      {2, 3, -1, false, false, false, invalid_value}, {2, 0, 5, false, true, true, invalid_value},
      {2, 3, 0, false, false, true, invalid_value},   {0, 3, 0, false, false, false, success}};
  for (const auto& c : cases)
    EXPECT_EQ(status_of([&](Handle** out) {
                return call.create_coo(
                    out, 0, c.rows, c.columns, c.entries, c.row ? row.data() : nullptr,
                    c.column ? column.data() : nullptr, c.values ? values.data() : nullptr);
              }),
              c.status)
        << &c - cases;
}

TEST_F(Small, is_exported_in_its_own_form_only) {
  const auto statuses = [&](Handle* a) {
    // 7 marks `base` and `block` as untouched; no successful export here yields it.
    uint32_t base = 7;
    MatrixLayout layout{};
    int32_t rows, columns, block = 7, *b, *e, *i;
    double* v;
    // The initializers run in order, so after them the variables show the last export that
    // succeeded. The final call lacks a place for the values, which is reported before the form,
    // even for coordinates.
    const std::array all{
        call.export_csr(a, &base, &rows, &columns, &b, &e, &i, &v),
        call.export_csc(a, &base, &rows, &columns, &b, &e, &i, &v),
        call.export_bsr(a, &base, &layout, &rows, &columns, &block, &b, &e, &i, &v),
        call.export_csr(a, &base, &rows, &columns, &b, &e, &i, nullptr)};
    EXPECT_EQ(base, a == coo ? 7 : 0);
    // The last success was the export as blocks: a matrix by rows passes for one with blocks of 1,
    // and the pointers are the caller's own.
    if (a == csr) {
      EXPECT_TRUE(block == 1 && layout == by_rows && b == begin.data() && e == b + 1 &&
                  i == column.data() && v == values.data());
    }
    // Rows and columns come from the export by columns; `block` is still 7, as the export as
    // blocks was refused.
    if (a == csc) {
      EXPECT_TRUE(rows == 3 && columns == 2 && block == 7);
    }
    return all;
  };
  EXPECT_EQ(statuses(coo), (std::array{invalid_value, invalid_value, invalid_value, null_pointer}));
  EXPECT_EQ(statuses(csr), (std::array{success, invalid_value, success, null_pointer}));
  EXPECT_EQ(statuses(csc), (std::array{invalid_value, success, invalid_value, null_pointer}));
  EXPECT_EQ(statuses(bsr), (std::array{invalid_value, invalid_value, success, null_pointer}));
}

TEST_F(Small, is_copied_and_converted_from_sound_arguments_only) {
  const auto copy = [&](Handle* a, SparseMatrixDescriptor d) {
    return status_of([&](Handle** out) { return call.copy(a, &d, out); });
  };
  EXPECT_EQ(copy(nullptr, described(7)), null_pointer);
  EXPECT_EQ(status_of([&](Handle** out) { return call.copy(csr, nullptr, out); }), null_pointer);
  EXPECT_EQ(call.copy(csr, &whole, nullptr), null_pointer);
  // Kind 20 ignores the other two fields, so 1 and 1 pass. Kinds 24 and 26 ignore the fill but not
  // the diagonal: 51 and 50 pass with a fill of 1, while 52 and 49 below are refused.
  EXPECT_EQ(copy(csr, described(20, 1, 1)), success);
  EXPECT_EQ(copy(pattern, described(24, 1, 51)), success);
  EXPECT_EQ(copy(empty_coo, described(26, 1, 50)), success);
  for (const auto& d : {described(19), described(27), described(24, 42, 52), described(26, 42, 49),
                        described(21, 43, 50), described(25, 42, 52)})
    EXPECT_EQ(copy(csr, d), invalid_value);

  const auto to_csr = [&](Handle* a, SparseOp operation) {
    return status_of([&](Handle** out) { return call.convert_csr(a, operation, out); });
  };
  EXPECT_EQ(to_csr(nullptr, no_operation), null_pointer);
  EXPECT_EQ(to_csr(csr, no_operation), invalid_value);
  for (Handle* a : {pattern, empty_coo})
    EXPECT_EQ(to_csr(a, SparseOp::conjugate_transpose), success);

  const auto to_bsr = [&](Handle* a, int block, MatrixLayout layout, SparseOp operation) {
    return status_of(
        [&](Handle** out) { return call.convert_bsr(a, block, layout, operation, out); });
  };
  EXPECT_EQ(to_bsr(nullptr, 0, by_rows, plain), null_pointer);
  EXPECT_EQ(to_bsr(csr, 0, by_rows, plain), invalid_value);
  EXPECT_EQ(to_bsr(csr, 1, MatrixLayout{7}, plain), invalid_value);
  EXPECT_EQ(to_bsr(csr, 1, by_rows, no_operation), invalid_value);
  // Turned, the matrix has 3 rows, which blocks of 2 do not divide. The next line has the same
  // fault with a block of 3 over 2 by 2 elements.
  EXPECT_EQ(to_bsr(csr, 2, by_rows, turned), invalid_value);
  EXPECT_EQ(to_bsr(bsr, 3, by_rows, plain), invalid_value);
  // 3 columns are not divisible by 2 either, so the missing values are noticed before the size.
  EXPECT_EQ(to_bsr(pattern, 2, by_rows, plain), not_supported);
  EXPECT_EQ(to_bsr(empty_coo, 1, by_rows, plain), not_supported);
  EXPECT_EQ(to_bsr(bsr, 2, by_columns, plain), not_supported);

  // More columns than the indices can number.
  Handle *wide, *made;
  const int32_t none[] = {0, 0};
  // 2^30 columns of blocks with side 2 make 2^31 columns, one more than `int32_t` can hold.
  // Creating the matrix is fine, as it counts blocks; turning it into single elements is not.
  EXPECT_EQ(call.create_bsr(&wide, 0, by_rows, 1, 1 << 30, 2, none, none + 1, nullptr, nullptr),
            success);
  EXPECT_EQ(call.convert_csr(wide, plain, &made), no_memory);
  call.destroy(wide);
  // More rows of the transpose than bytes can be counted for.
  const Routines<double, int64_t> long_call;
  SparseMatrixHandle<int64_t>*longer, *result;
  const int64_t positions[] = {0, 1};
  // Turned, this has 2^61 rows. At 8 bytes for each position that is 2^64 bytes, which a 64-bit
  // count can't express. `positions` serves as begin, end and index at once: one entry in column
  // 0.
  EXPECT_EQ(long_call.create_csr(&longer, 0, 1, int64_t{1} << 61, positions, positions + 1,
                                 positions, values.data()),
            success);
  EXPECT_EQ(long_call.convert_csr(longer, turned, &result), no_memory);
  long_call.destroy(longer);
}

TEST_F(Small, takes_the_hints_that_its_form_serves) {
  const auto triangle = described(23, 40, 50), ones = described(21, 42, 51);
  // Gives the same arguments to seven hints. The statuses follow the order of the calls: mv,
  // dotmv, mm, sv, sm, symgs, lu_smoother.
  const auto hints = [&](Handle* a, SparseOp operation, SparseMatrixDescriptor d,
                         MatrixLayout layout, int32_t columns, int32_t calls) {
    return std::array{call.set_mv_hint(a, operation, &d, calls),
                      call.set_dotmv_hint(a, operation, &d, calls),
                      call.set_mm_hint(a, operation, &d, layout, columns, calls),
                      call.set_sv_hint(a, operation, &d, calls),
                      call.set_sm_hint(a, operation, &d, layout, columns, calls),
                      call.set_symgs_hint(a, operation, &d, calls),
                      call.set_lu_smoother_hint(a, operation, &d, calls)};
  };
  using All = std::array<SparseStatus, 7>;
  constexpr auto bad = invalid_value, no = not_supported, yes = success;
  EXPECT_EQ(hints(nullptr, plain, whole, by_rows, 1, 1),
            (All{null_pointer, null_pointer, null_pointer, null_pointer, null_pointer, null_pointer,
                 null_pointer}));
  EXPECT_EQ(hints(csr, no_operation, whole, by_rows, 1, 1),
            (All{bad, bad, bad, bad, bad, bad, bad}));
  EXPECT_EQ(hints(csr, plain, described(23, 43, 50), by_rows, 1, 1),
            (All{bad, bad, bad, bad, bad, bad, bad}));
  EXPECT_EQ(hints(csr, plain, whole, by_rows, 1, 0), (All{bad, bad, bad, bad, bad, bad, bad}));
  // The number of dense columns, and the layout in the check after it, matter just to the two
  // hints that take them, mm and sm. For sm the bad argument outweighs the missing support.
  EXPECT_EQ(hints(csr, plain, whole, by_rows, 0, 1), (All{yes, yes, bad, no, bad, yes, yes}));
  EXPECT_EQ(hints(csr, plain, whole, MatrixLayout{7}, 1, 1),
            (All{yes, yes, bad, no, bad, yes, yes}));
  // The matrix is 2 by 3, and the two solves sv and sm refuse it as invalid for not being square;
  // with `square` below, sv is accepted and sm merely unsupported.
  EXPECT_EQ(hints(csr, turned, triangle, by_rows, 1, 1), (All{yes, yes, yes, bad, bad, yes, no}));
  EXPECT_EQ(hints(square, plain, triangle, by_rows, 1, 1), (All{yes, yes, yes, yes, no, yes, no}));
  EXPECT_EQ(hints(bsr, plain, triangle, by_rows, 1, 1), (All{yes, no, yes, yes, yes, no, no}));
  EXPECT_EQ(hints(bsr, plain, whole, by_rows, 1, 1), (All{yes, no, yes, no, no, no, yes}));
  EXPECT_EQ(hints(csc, plain, whole, by_rows, 1, 1), (All{no, no, no, no, no, no, no}));
  EXPECT_EQ(hints(coo, plain, whole, by_rows, 1, 1), (All{no, no, no, no, no, no, no}));
  EXPECT_EQ(call.set_mv_hint(csr, plain, nullptr, 1), null_pointer);

  const auto sorv = [&](uint32_t kind, Handle* a, SparseMatrixDescriptor d, int32_t calls) {
    return call.set_sorv_hint(kind, a, &d, calls);
  };
  // The kinds differ: 113 is invalid, 111 is valid but not supported, and 110 is served for a
  // square matrix by rows with the descriptor `ones`.
  EXPECT_EQ(sorv(113, nullptr, ones, 1), null_pointer);
  EXPECT_EQ(sorv(113, square, ones, 1), bad);
  EXPECT_EQ(sorv(111, square, described(21, 43, 51), 1), bad);
  EXPECT_EQ(sorv(111, square, ones, 0), bad);
  EXPECT_EQ(sorv(111, square, ones, 1), no);
  EXPECT_EQ(sorv(110, square, triangle, 1), no);
  EXPECT_EQ(sorv(110, bsr, ones, 1), no);
  EXPECT_EQ(sorv(110, square, ones, 1), yes);

  // Handles have the same type for all values, so a complex one can be passed to the routines of
  // `call` that have no letter in their name.
  Routines<ComplexFloat, int32_t> complex;
  const ComplexFloat one[] = {{1, 1}};
  const int32_t positions[] = {0, 1};
  Handle* single;
  ASSERT_EQ(complex.create_csr(&single, 0, 1, 1, positions, positions + 1, positions, one), yes);
  // Operation and number of calls are bad as well, but the answer is `not_supported`: that the
  // routine does not serve this matrix is settled first.
  EXPECT_EQ(call.set_lu_smoother_hint(single, no_operation, &whole, 0), no);
  call.destroy(single);
}

TEST_F(Small, changes_stored_values_only) {
  const auto set = [&](Handle* a, int32_t r, int32_t c) { return call.set_value(a, r, c, 9); };
  EXPECT_EQ(set(nullptr, -1, 0), null_pointer);
  // Row 3 and column 3 lie outside all of these, including the 3 by 2 `csc`, so one list of places
  // does for every form.
  for (Handle* a : {coo, csr, csc, bsr, pattern, empty_coo})
    for (const auto& [r, c] : {std::pair{-1, 0}, {0, -1}, {3, 0}, {0, 3}})
      EXPECT_EQ(set(a, r, c), invalid_value);
  EXPECT_EQ(set(pattern, 0, 0), invalid_value);
  EXPECT_EQ(set(csr, 1, 2), invalid_value);
  // The handle remembers the type of its values; routines for another type refuse it instead of
  // writing four bytes into a `double`.
  EXPECT_EQ((Routines<float, int32_t>().set_value(csr, 0, 0, 9)), invalid_value);
  EXPECT_EQ(values, (std::array<double, 5>{1, 2, 3, 4, 5}));

  const double others[] = {6, 7, 8, 9, 10};
  // Together these fix the order of the checks: the handle, then the sign of the count, then the
  // arrays of places, which are not supported even when the rest is right.
  EXPECT_EQ(call.update_values(nullptr, -1, row.data(), nullptr, others), null_pointer);
  EXPECT_EQ(call.update_values(csr, -1, row.data(), nullptr, others), invalid_value);
  EXPECT_EQ(call.update_values(csr, 5, row.data(), nullptr, others), not_supported);
  EXPECT_EQ(call.update_values(csr, 5, nullptr, row.data(), others), not_supported);
  for (Handle* a : {coo, csc})
    EXPECT_EQ(call.update_values(a, 5, nullptr, nullptr, others), not_supported);
  EXPECT_EQ(call.update_values(csr, 4, nullptr, nullptr, others), invalid_value);
  // One is the number of blocks; the four values of the block are what has to be counted.
  EXPECT_EQ(call.update_values(bsr, 1, nullptr, nullptr, others), invalid_value);
  // A count of 0 would be wrong too, so the missing values are reported first.
  EXPECT_EQ(call.update_values(csr, 0, nullptr, nullptr, nullptr), null_pointer);
  EXPECT_EQ(dense_of(call, csr).elements, (std::vector<double>{1, 2, 3, 4, 5, 0}));
  EXPECT_EQ(call.update_values(csr, 5, nullptr, nullptr, others), success);
  EXPECT_EQ(dense_of(call, csr).elements, (std::vector<double>{6, 7, 8, 9, 10, 0}));
  // The new values went into an array of the handle's own; the caller's array is left as it was.
  EXPECT_EQ(values[0], 1);
}

// Rows lie in any order, with a gap between them.
TEST_F(Small, takes_new_values_in_the_order_of_the_first) {
  // Row 0 lies at positions 4 and 5, row 1 at 0 to 2. Position 3 is the gap, with a column of 7
  // that the matrix does not have.
  const int32_t first[] = {4, 0}, last[] = {6, 3}, columns[] = {0, 1, 2, 7, 0, 1};
  const double old[] = {1, 2, 3, 4, 5, 6}, others[] = {6, 7, 8, 9, 10, 11};
  Handle* a;
  ASSERT_EQ(call.create_csr(&a, 0, 2, 3, first, last, columns, old), success);
  EXPECT_EQ(call.set_mv_hint(a, plain, &whole, 1), success);
  EXPECT_EQ(call.optimize(a), success);
  EXPECT_EQ(dense_of(call, a).elements, (std::vector<double>{5, 6, 0, 1, 2, 3}));
  // New values are given by their old positions, gap included, hence 6 of them. Row 0 gets
  // `others[4]` and `others[5]`, 10 and 11, row 1 gets 6, 7, 8, and the 9 falls into the gap.
  // After `optimize` has rearranged the rows, the handle must still know where each value came
  // from.
  EXPECT_EQ(call.update_values(a, 6, nullptr, nullptr, others), success);
  EXPECT_EQ(dense_of(call, a).elements, (std::vector<double>{10, 11, 0, 6, 7, 8}));
  call.destroy(a);
}

TEST_F(Small, keeps_a_repeated_hint_once) {
  for (int i = 0; i < 3; ++i) {
    // The same hint with a new number of calls must update the entry in the list rather than add
    // another. Preparing the matrix and changing a value in between must not lose that entry
    // either.
    EXPECT_EQ(call.set_mv_hint(csr, turned, &whole, 1 + i), success);
    EXPECT_EQ(csr->hints->expected_calls, 1 + i);
    EXPECT_EQ(csr->hints->next, nullptr);
    EXPECT_EQ(call.optimize(csr), success);
    EXPECT_EQ(call.set_value(csr, 0, 0, i), success);
  }
}

TEST_F(Small, stays_where_it_is_for_over_relaxation) {
  const auto ones = described(21, 42, 51);
  // Compares addresses, not values: it tells whether the matrix still works on the caller's array
  // or on a rearranged one of its own.
  const auto is_the_callers = [&] { return square->matrix->values.data == values.data(); };
  EXPECT_EQ(call.set_sorv_hint(110, square, &ones, 1), success);
  EXPECT_EQ(call.optimize(square), success);
  EXPECT_TRUE(is_the_callers());
  // A hint for products lets `optimize` move the matrix to its own arrays, which the hint for
  // over-relaxation alone did not.
  EXPECT_EQ(call.set_mv_hint(square, plain, &whole, 1), success);
  EXPECT_EQ(call.optimize(square), success);
  EXPECT_FALSE(is_the_callers());
}

}  // namespace
}  // namespace qel::test
