// Handles over matrices in every form, compared element by element with the matrix they stand for.

#include <map>

#include "core/control.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/memory.hpp"

namespace qel::test {
namespace {

using namespace sparse;
using enum SparseStatus;

constexpr SparseMatrixDescriptor general{SparseMatrixKind::general};

// The routines for one type of values and one width of indices.
template <class T, class Int>
struct Routines {
  using Handle = SparseMatrixHandle<Int>;
  template <class Function>
  static Function* routine(std::string name) {
    return find<Function>("qel_sparse_" + name + (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2"));
  }
  template <class Function>
  static Function* typed(const std::string& name) {
    return routine<Function>(std::string(1, letter<T>) + "_" + name);
  }
#define TYPED(name, ...) \
  decltype(typed<SparseStatus(__VA_ARGS__)>("")) name = typed<SparseStatus(__VA_ARGS__)>(#name);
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
  if constexpr (Complex<T>)
    return {Real<T>(random.integer(-9, 9)), Real<T>(random.integer(-9, 9))};
  else
    return random.integer(-9, 9);
}

template <class T>
struct Dense {
  int64_t rows, columns;
  std::vector<T> elements;
  Dense(int64_t m, int64_t n) : rows(m), columns(n), elements(m * n) {}
  T& operator()(int64_t i, int64_t j) { return elements[i * columns + j]; }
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
  bool operator==(const Dense& other) const {
    return rows == other.rows && columns == other.columns &&
           std::ranges::equal(elements, other.elements, [](T a, T b) { return a == b; });
  }
};

enum class Form { coo, csr, csc, bsr_by_rows, bsr_by_columns };

// Random entries, some of them twice, and no entry in the last row. Lines lie in any order and
// leave gaps if `scattered`, else they follow each other.
template <class T, class Int>
struct Source {
  void release() { begin = end = index = Array<Int>(), values = Array<T>(); }

  int64_t block;
  Dense<T> dense;
  Array<Int> begin, end, index;
  Array<T> values;
  SparseMatrixHandle<Int>* handle = nullptr;

  Source(const Routines<T, Int>& call, Form form, int base, bool scattered, Random& random,
         int64_t rows = 4, int64_t columns = 6)
      : block(form >= Form::bsr_by_rows ? 3 : 1), dense(rows * block, columns * block) {
    struct Entry {
      int64_t row, column;
      std::vector<T> elements;
    };
    std::vector<Entry> entries;
    for (int i = 0; i < 10; ++i) {
      Entry e{random.integer(0, rows - 2), random.integer(0, columns - 1)};
      if (i % 4 == 3) e.row = entries.back().row, e.column = entries.back().column;
      for (int64_t k = 0; k < block * block; ++k) e.elements.push_back(small<T>(random));
      for (int64_t k = 0; k < block * block; ++k) {
        const int64_t r = form == Form::bsr_by_columns ? k % block : k / block;
        const int64_t c = form == Form::bsr_by_columns ? k / block : k % block;
        dense(e.row * block + r, e.column * block + c) += e.elements[k];
      }
      entries.push_back(e);
    }
    std::vector<Int> at, to;
    std::vector<T> flat;
    const auto put = [&](const Entry& e, int64_t other) {
      at.push_back(other + base);
      flat.insert(flat.end(), e.elements.begin(), e.elements.end());
    };
    const auto keep = [](auto& array, const auto& elements) {
      array = std::remove_reference_t<decltype(array)>(elements.size());
      array.fill([&](int64_t i) { return elements[i]; });
    };
    if (form == Form::coo) {
      for (const Entry& e : entries) put(e, e.column), to.push_back(e.row + base);
      keep(begin, to), keep(index, at), keep(values, flat);
      EXPECT_EQ(call.create_coo(&handle, base, rows, columns, entries.size(), begin.data(),
                                index.data(), values.data()),
                success);
      return;
    }
    const bool by_columns = form == Form::csc;
    const int64_t lines = by_columns ? columns : rows;
    std::vector<Int> from(lines + 1);
    to = from;
    for (int64_t l = 0; l < lines; ++l) {
      const int64_t line = scattered ? lines - 1 - l : l;
      if (scattered) put({0, 0, std::vector<T>(block * block, poison<T>())}, columns + rows);
      from[line] = at.size() + base;
      for (const Entry& e : entries)
        if ((by_columns ? e.column : e.row) == line) put(e, by_columns ? e.row : e.column);
      to[line] = at.size() + base;
    }
    from[lines] = at.size() + base;
    if (scattered) from.pop_back();
    to.pop_back();
    keep(begin, from), keep(end, to), keep(index, at), keep(values, flat);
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
  MatrixLayout layout;
  Int rows, columns, block, *begin, *end, *index;
  T* values;
  const bool by_columns =
      call.export_csc(a, &base, &rows, &columns, &begin, &end, &index, &values) == success;
  if (by_columns)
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
          const Int other = index[p] - base, k = layout == MatrixLayout::column_major && block > 1
                                                     ? j * block + i
                                                     : i * block + j;
          dense((by_columns ? other : l) * block + i, (by_columns ? l : other) * block + j) +=
              values[p * block * block + k];
        }
  return dense;
}

template <class Types>
struct SparseHandle : testing::Test {
  using T = typename Types::first_type;
  using Int = typename Types::second_type;
  Routines<T, Int> call;
  Random random;
};
using Types = testing::Types<std::pair<float, int32_t>, std::pair<double, int32_t>,
                             std::pair<ComplexFloat, int32_t>, std::pair<ComplexDouble, int32_t>,
                             std::pair<float, int64_t>, std::pair<double, int64_t>,
                             std::pair<ComplexFloat, int64_t>, std::pair<ComplexDouble, int64_t>>;
TYPED_TEST_SUITE(SparseHandle, Types);

constexpr Form forms[] = {Form::coo, Form::csr, Form::csc, Form::bsr_by_rows, Form::bsr_by_columns};
constexpr SparseOp operations[] = {SparseOp::none, SparseOp::transpose,
                                   SparseOp::conjugate_transpose};

TYPED_TEST(SparseHandle, keeps_the_matrix_in_every_form) {
  using Source = Source<typename TestFixture::T, typename TestFixture::Int>;
  const auto& call = this->call;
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
          SparseMatrixHandle<typename TestFixture::Int>*csr, *bsr, *copy;
          ASSERT_EQ(call.convert_csr(source.handle, operation, &csr), success);
          EXPECT_EQ(dense_of(call, csr), want);
          const MatrixLayout layout =
              form == Form::bsr_by_columns ? MatrixLayout::column_major : MatrixLayout::row_major;
          for (const int block : {1, 2, 3}) {
            if (source.dense.rows % block || source.dense.columns % block) continue;
            ASSERT_EQ(call.convert_bsr(source.handle, block, layout, operation, &bsr), success);
            EXPECT_EQ(dense_of(call, bsr), want) << block;
            call.destroy(bsr);
          }
          ASSERT_EQ(call.copy(source.handle, &general, &copy), success);
          call.destroy(source.handle);
          source.release();
          ASSERT_EQ(call.convert_csr(copy, operation, &bsr), success);
          EXPECT_EQ(dense_of(call, bsr), want);
          for (auto* handle : {csr, bsr, copy}) call.destroy(handle);
        }
  EXPECT_EQ(qel_core_live_blocks(), before);
}
}  // namespace
}  // namespace qel::test
