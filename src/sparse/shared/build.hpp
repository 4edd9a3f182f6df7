#pragma once

// Products of handles: factors by rows, and results that are counted, added up and filled on all
// threads.

#include <atomic>

#include "core_api/threads.hpp"
#include "kernel_api/sparse_products.hpp"
#include "sparse/shared/convert.hpp"
#include "sparse/shared/factors.hpp"

namespace qel::sparse {

#define QEL_TRY(call)                                                                              \
  if (const qel::sparse::SparseStatus status = call; status != qel::sparse::SparseStatus::success) \
  return status

// A matrix or its transpose by rows: what the handle has, or a copy for this call. Handles are only
// read, so that calls may share them.
template <class T, class Int>
struct Operand {
  const MatrixRecord<Int>* record = nullptr;
  const T* value = nullptr;

  SparseStatus find(const SparseMatrixHandle<Int>& a, bool transpose, bool conjugate) {
    record = a.by_rows(transpose);
    return record ? read_values(conjugate) : turn(*a.matrix, conjugate);
  }
  // The transpose of `m`, with ascending rows.
  SparseStatus turn(const MatrixRecord<Int>& m, bool conjugate) {
    copy = compressed(m, value_type_of<T>, true);
    record = copy.get();
    return record ? read_values(conjugate) : SparseStatus::no_memory;
  }
  Factor<T, Int> rows() const { return rows_of(*record, value); }
  Factor<char, Int> pattern() const { return rows_of<char>(*record, nullptr); }

  template <class U>
  static Factor<U, Int> rows_of(const MatrixRecord<Int>& m, const U* value) {
    return {m.index_base, value, m.col_index.data, m.row_begin.data, m.ends()};
  }

 private:
  SparseStatus read_values(bool conjugate) {
    value = static_cast<const T*>(record->values.data);
    if (!Complex<T> || !conjugate || !value) return SparseStatus::success;
    value = static_cast<const T*>(record->conj_values.data);
    if (value) return SparseStatus::success;
    const int64_t count = elements(*record);
    if (!conjugated.make(count * sizeof(T))) return SparseStatus::no_memory;
    qel::sparse::conjugate(value_type_of<T>, count, record->values.data, conjugated.data);
    value = static_cast<const T*>(conjugated.data);
    return SparseStatus::success;
  }
  std::unique_ptr<MatrixRecord<Int>> copy;
  Array<void> conjugated;
};

// Rows and columns of A or its transpose.
template <class Int>
std::pair<Int, Int> sizes(const SparseMatrixHandle<Int>& a, bool transpose) {
  const MatrixRecord<Int>& m = *a.matrix;
  return transpose == (a.format == SparseFormat::csc) ? std::pair(m.rows, m.cols)
                                                      : std::pair(m.cols, m.rows);
}

// Values of a pattern cannot be had.
template <class Int>
bool lacks_values(const SparseMatrixHandle<Int>& a) {
  return !a.matrix->values.data && a.matrix->col_index.data;
}

// Two matrices may meet in one operation: the first check that fails decides.
template <class Int>
SparseStatus check_formats(const SparseMatrixHandle<Int>& a, const SparseMatrixHandle<Int>& b) {
  using enum SparseStatus;
  if (a.format == SparseFormat::coo || a.format > SparseFormat::bsr) return not_supported;
  if (a.format != b.format && (a.format == SparseFormat::bsr || b.format == SparseFormat::bsr ||
                               b.format == SparseFormat::coo))
    return not_supported;
  if (!a.matrix || !b.matrix) return internal_error;
  return a.value_type == b.value_type ? success : invalid_value;
}
// op(A) has as many columns as op(B) has rows.
template <class Int>
bool fit(SparseOp op_a, const SparseMatrixHandle<Int>& a, SparseOp op_b,
         const SparseMatrixHandle<Int>& b) {
  return sizes(a, op_a != SparseOp::none).second == sizes(b, op_b != SparseOp::none).first;
}

// What a thread needs for its rows.
template <class T, class Int>
struct Scratch {
  Array<Int> place, passed, column;
  Array<T> value;
  bool make(int64_t places, int64_t rows = 0, int64_t columns = 0, int64_t elements = 0) {
    if (std::max({places, rows, columns, elements}) > most_elements) return false;
    if (!place.make(places * sizeof(Int)) || !passed.make(rows * sizeof(Int)) ||
        !column.make(columns * sizeof(Int)) || !value.make(elements * sizeof(T)))
      return false;
    std::fill_n(place.data, places, Int{-1});
    std::fill_n(passed.data, rows, Int{});
    return true;
  }
};

// take(own, first, last) for some rows at a time, in ascending order for each thread, whose work
// memory make(own) prepares. A thread more has to have some terms to pay. Where that is refused,
// the others do its share.
template <class Own, class Make, class Take>
SparseStatus for_rows(int64_t rows, int64_t terms, const Make& make, const Take& take) {
  static constexpr int64_t some = 64;
  struct Call {
    int64_t rows;
    const Make& make;
    const Take& take;
    std::atomic<int64_t> next = 0;
  } call{rows, make, take};
  const auto work = [](int64_t, int64_t, void* record) -> int32_t {
    Call& call = *static_cast<Call*>(record);
    Own own;
    if (!call.make(own)) return 0;
    for (int64_t r; (r = call.next.fetch_add(some)) < call.rows;)
      call.take(own, r, std::min(r + some, call.rows));
    return 0;
  };
  const int64_t most = std::min((rows - 1) / some + 1, terms / 16384 + 1),
                threads = std::min<int64_t>(most, core::qel_serv_max_threads());
  if (most < 2 || core::qel_serv_run_threads(threads, work, &call) < 0) work(0, 1, &call);
  return call.next < rows ? SparseStatus::no_memory : SparseStatus::success;
}

// About how many products of single elements A * B takes.
template <class Int>
int64_t terms_of(const MatrixRecord<Int>& a, const MatrixRecord<Int>& b) {
  const int64_t size = a.block_size;
  return stored(a) * size * size * size * (stored(b) / std::max<int64_t>(b.rows, 1) + 1);
}

using Stage = SparseProductStage;
constexpr bool finishes(Stage s) { return s == Stage::finish || s == Stage::finish_structure; }
constexpr bool has_values(Stage s) { return s == Stage::whole || s == Stage::finish; }

// Fills C, which has its sizes, and arrays where the stage goes on from them. `work` does it for
// some rows at a time, from `first` to `last`:
//
//   memory(own)                           what a thread needs; false when refused
//   count(own, first, last, size)         leaves the size of row r in size[r + 1]
//   fill(own, first, last, to, stands)    writes columns, unless these stand, and values, if any
//
// Without `allocate` only arrays that C has are filled.
template <class T, class Int, class Work>
SparseStatus build(Stage stage, bool allocate, MatrixRecord<Int>& c, int64_t terms, Work& work) {
  using enum SparseStatus;
  using Own = Scratch<T, Int>;
  const auto memory = [&](Own& own) { return work.memory(own); };
  const int64_t rows = c.rows;
  if (!finishes(stage)) {
    if (!c.row_begin.data && !c.row_begin.make((rows + 1) * sizeof(Int))) return no_memory;
    Int* const size = c.row_begin.data;
    std::fill_n(size, rows + 1, Int{});
    QEL_TRY(for_rows<Own>(rows, terms, memory, [&](Own& own, int64_t first, int64_t last) {
      work.count(own, Int(first), Int(last), size);
    }));
    int64_t all = c.index_base;
    for (int64_t r = 0; r < rows; ++r) all += size[r + 1];
    if (all > std::numeric_limits<Int>::max()) return no_memory;
    add_up<Int>(rows, c.index_base, size);
  }
  c.nnz = int64_t{c.row_begin.data[rows]} - c.index_base;
  if (stage == Stage::count) return success;

  const bool stands = finishes(stage) && allocate && c.col_index.data;
  if (!c.col_index.data && !allocate && c.nnz) return internal_error;
  if (!c.col_index.data && !c.col_index.make(c.nnz * sizeof(Int))) return no_memory;
  const size_t bytes = c.nnz * c.block_size * c.block_size * sizeof(T);
  if (has_values(stage) && allocate && !c.values.data && !c.values.make(bytes)) return no_memory;
  const bool values = has_values(stage) && c.values.data;
  if (stands && !values) return success;
  const Result<T, Int> to{c.index_base, values ? static_cast<T*>(c.values.data) : nullptr,
                          c.col_index.data, c.row_begin.data};
  return for_rows<Own>(rows, terms, memory, [&](Own& own, int64_t first, int64_t last) {
    work.fill(own, Int(first), Int(last), to, stands);
  });
}

// The arrays of a result that a stage goes on with, or that it is to fill. They have to be those of
// such a product.
template <class T, class Int>
SparseStatus go_on_from(const SparseMatrixHandle<Int>& result, MatrixRecord<Int>& c) {
  const MatrixRecord<Int>& old = *result.matrix;
  if (!old.row_begin.data) return SparseStatus::success;
  if (old.rows != c.rows || old.cols != c.cols || old.block_size != c.block_size ||
      !old.contiguous() || result.value_type != value_type_of<T>)
    return SparseStatus::invalid_value;
  c.index_base = old.index_base;
  c.row_begin = Array<Int>(old.row_begin.data), c.col_index = Array<Int>(old.col_index.data);
  c.values = Array<void>(old.values.data);
  return SparseStatus::success;
}

// Gives a handle its new matrix. Arrays that it had before stay its own.
template <class Int>
void replace(SparseMatrixHandle<Int>& handle, MatrixRecord<Int>&& made) {
  MatrixRecord<Int>& c = *handle.matrix;
  const auto keep = [](auto& to, auto& from) {
    if (from.data == to.data) std::swap(from, to);
  };
  keep(made.row_begin, c.row_begin), keep(made.col_index, c.col_index);
  keep(made.values, c.values);
  made.row_end = Array<Int>(made.row_begin.data + 1);
  c = std::move(made);
  handle.drop_derived();
}

}  // namespace qel::sparse
