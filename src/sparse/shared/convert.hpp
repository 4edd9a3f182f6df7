#pragma once

// Matrices in other forms, always in arrays of their own. Null when memory is refused.

#include <cstring>
#include <limits>

#include "base/compressed.hpp"
#include "sparse/shared/handle.hpp"

namespace qel::sparse {

// work(T{}) for the type of the values.
template <class Work>
auto with_type(SparseValueType type, const Work& work) {
  switch (type) {
    case SparseValueType::s:
      return work(float{});
    case SparseValueType::z:
      return work(ComplexDouble{});
    case SparseValueType::c:
      return work(ComplexFloat{});
    default:
      return work(double{});
  }
}

// A new handle for `matrix`, or null where there is none.
template <class Int>
SparseStatus publish(std::unique_ptr<MatrixRecord<Int>> matrix, SparseValueType type,
                     SparseFormat format, SparseMatrixHandle<Int>** out) {
  *out = matrix ? new (std::nothrow) SparseMatrixHandle<Int> : nullptr;
  if (!*out) return SparseStatus::no_memory;
  (*out)->value_type = type, (*out)->format = format;
  (*out)->matrix = std::move(matrix);
  return SparseStatus::success;
}

// The length of `col_index`: rows may lie in any order and leave gaps.
template <class Int>
int64_t stored(const MatrixRecord<Int>& m) {
  if (m.nnz >= 0) return m.nnz;
  if (m.rows == 0 || !m.col_index.data) return 0;
  const Int* const end = m.row_end.data;
  return int64_t{m.contiguous() ? end[m.rows - 1] : *std::max_element(end, end + m.rows)} -
         m.index_base;
}

// How many elements `values` has.
template <class Int>
int64_t elements(const MatrixRecord<Int>& m) {
  return m.values.data ? stored(m) * m.block_size * m.block_size : 0;
}

// Whether each row begins where the one before it ends, so that three arrays say what four do.
template <class Int>
bool rows_follow(const MatrixRecord<Int>& m) {
  if (m.contiguous()) return true;
  if (!m.row_end.data) return false;
  return std::equal(m.row_end.data, m.row_end.data + std::max<Int>(m.rows, 1) - 1,
                    m.row_begin.data + 1);
}

// The same arrays once more: entries keep their places.
template <class Int>
std::unique_ptr<MatrixRecord<Int>> copied(const MatrixRecord<Int>& m, SparseValueType type) {
  std::unique_ptr<MatrixRecord<Int>> copy(new (std::nothrow) MatrixRecord<Int>);
  if (!copy) return nullptr;
  copy->rows = m.rows, copy->cols = m.cols, copy->index_base = m.index_base;
  copy->block_size = m.block_size, copy->col_major_blocks = m.col_major_blocks;
  copy->nnz = stored(m);
  const auto take = [](auto& to, const auto& from, size_t bytes) {
    if (!from.data) return true;
    if (!to.make(bytes)) return false;
    std::memcpy(to.data, from.data, bytes);
    return true;
  };
  if (rows_follow(m)) {
    if (!copy->row_begin.make((m.rows + 1) * sizeof(Int))) return nullptr;
    Int* const begin = copy->row_begin.data;
    std::copy_n(m.row_begin.data, m.rows, begin);
    begin[m.rows] = m.rows ? m.row_end.data[m.rows - 1] : m.index_base;
    copy->row_end = Array<Int>(begin + 1);
  } else {
    const size_t lines = m.row_end.data ? m.rows : copy->nnz;
    if (!take(copy->row_begin, m.row_begin, lines * sizeof(Int)) ||
        !take(copy->row_end, m.row_end, lines * sizeof(Int)))
      return nullptr;
  }
  if (!take(copy->col_index, m.col_index, copy->nnz * sizeof(Int)) ||
      !take(copy->values, m.values, elements(m) * size_of(type)))
    return nullptr;
  return copy;
}

template <class Int>
SparseStatus copy(const SparseMatrixHandle<Int>& a, SparseMatrixHandle<Int>** out) {
  const SparseStatus status = publish(copied(*a.matrix, a.value_type), a.value_type, a.format, out);
  if (*out) (*out)->may_copy = a.may_copy;
  return status;
}

// The bytes of longer arrays could not be counted. Sizes that need no memory may be larger.
inline constexpr int64_t most_elements = int64_t{1} << 58;

// Compressed rows to be filled, with room for `entries`; refused when `Int` cannot count them. An
// entry of a pattern has no bytes, but a matrix without entries is no pattern.
template <class Int>
std::unique_ptr<MatrixRecord<Int>> new_rows(int64_t rows, int64_t columns, Int base, Int block,
                                            int64_t entries, size_t bytes_per_entry) {
  if (entries >= std::numeric_limits<Int>::max() || rows > most_elements) return nullptr;
  std::unique_ptr<MatrixRecord<Int>> m(new (std::nothrow) MatrixRecord<Int>);
  if (!m || !m->row_begin.make((rows + 1) * sizeof(Int)) ||
      !m->col_index.make(entries * sizeof(Int)) ||
      ((bytes_per_entry || !entries) && !m->values.make(entries * bytes_per_entry)))
    return nullptr;
  m->row_end = Array<Int>(m->row_begin.data + 1);
  m->rows = rows, m->cols = columns, m->index_base = base, m->block_size = block;
  m->nnz = entries;
  return m;
}

// take(row, column, from) for the entries in turn, or with `transposed` take(column, row, from).
// Those outside the matrix are passed over.
template <bool transposed, class Int, class Take>
void for_entries(const MatrixRecord<Int>& m, const Take& take) {
  const auto turned = [&](int64_t r, int64_t c, int64_t from) {
    transposed ? take(c, r, from) : take(r, c, from);
  };
  const Int *const row = m.row_begin.data, *const column = m.col_index.data;
  if (!column) return;
  if (m.row_end.data)
    return visit(m.rows, m.cols,
                 Csr<char, Int>{nullptr, column, row, m.row_end.data, &m.index_base}, m.index_base,
                 turned);
  for (int64_t i = 0; i < m.nnz; ++i) {
    const int64_t r = row[i] - m.index_base, c = column[i] - m.index_base;
    if (uint64_t(r) < uint64_t(m.rows) && uint64_t(c) < uint64_t(m.cols)) turned(r, c, i);
  }
}

// The matrix or its transpose by rows, from any form. Blocks move whole; the entries of a row keep
// their order.
template <bool transposed, class Int>
std::unique_ptr<MatrixRecord<Int>> sorted(const MatrixRecord<Int>& m, SparseValueType type) {
  int64_t entries = 0;
  if (!m.row_end.data)
    entries = m.nnz;
  else
    for (Int r = 0; r < m.rows; ++r)
      entries += std::max<int64_t>(int64_t{m.ends()[r]} - m.row_begin.data[r], 0);
  // A pattern has blocks without elements.
  const int64_t block = m.values.data ? m.block_size : 0, area = block * block;
  const Int rows = transposed ? m.cols : m.rows, base = m.index_base;
  auto result = new_rows<Int>(rows, transposed ? m.rows : m.cols, base, m.block_size, entries,
                              area * size_of(type));
  if (!result) return nullptr;
  result->col_major_blocks = m.col_major_blocks;
  Int* const index = result->col_index.data;
  const auto sort = [&](const auto& move) {
    Int* const begin = result->row_begin.data;
    const auto place = [=](int64_t to, int64_t c, int64_t from) {
      index[to] = c + base;
      move(to, from);
    };
    if (transposed && m.row_end.data)
      return transpose(
          m.rows, m.cols,
          Csr<char, Int>{nullptr, m.col_index.data, m.row_begin.data, m.ends(), &m.index_base},
          base, base, begin, place);
    sort_into_groups(
        rows, base, begin, [&](const auto& take) { for_entries<transposed>(m, take); }, place);
  };
  with_type(type, [&]<class T>(T) {
    const T* const old = static_cast<const T*>(m.values.data);
    T* const value = static_cast<T*>(result->values.data);
    if (area == 1) return sort([=](int64_t to, int64_t from) { value[to] = old[from]; });
    sort([=](int64_t to, int64_t from) {
      for (int64_t i = 0; i < block; ++i)
        for (int64_t j = 0; j < block; ++j)
          value[to * area + i * block + j] =
              old[from * area + (transposed ? j * block + i : i * block + j)];
    });
  });
  result->nnz = int64_t{result->row_end.data[rows - 1]} - base;
  return result;
}
template <class Int>
std::unique_ptr<MatrixRecord<Int>> compressed(const MatrixRecord<Int>& m, SparseValueType type,
                                              bool transposed) {
  return transposed ? sorted<true>(m, type) : sorted<false>(m, type);
}

// take(i, column, at) for the elements of `count` rows from `first` on, i from 0; `at` counts
// values.
template <class Int, class Take>
void for_elements(const MatrixRecord<Int>& m, int64_t first, int64_t count, const Take& take) {
  const int64_t block = m.block_size, area = block * block;
  for (int64_t i = 0; i < count; ++i) {
    const int64_t r = (first + i) / block, within = (first + i) % block;
    const int64_t step = m.col_major_blocks ? block : 1;
    const int64_t offset = m.col_major_blocks ? within : within * block;
    const int64_t end = int64_t{m.ends()[r]} - m.index_base;
    for (int64_t p = int64_t{m.row_begin.data[r]} - m.index_base; p < end; ++p) {
      const int64_t c = int64_t{m.col_index.data[p]} - m.index_base;
      if (uint64_t(c) >= uint64_t(m.cols)) continue;
      for (int64_t j = 0; j < block; ++j) take(i, c * block + j, p * area + offset + j * step);
    }
  }
}

// Compressed rows in blocks of another size, which has to divide the matrix. Elements that stand
// twice add up. Refused when `Int` cannot number the rows or columns.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> reblocked(const MatrixRecord<Int>& m, int64_t block,
                                             MatrixLayout layout) {
  const int64_t rows = int64_t{m.rows} * m.block_size / block, area = block * block;
  const int64_t columns = int64_t{m.cols} * m.block_size / block;
  if (std::max(rows, columns) > std::min<int64_t>(std::numeric_limits<Int>::max(), most_elements))
    return nullptr;
  const int64_t down = layout == MatrixLayout::row_major ? block : 1, across = block / down;
  const T* const old = static_cast<const T*>(m.values.data);
  Array<int64_t> place;  // for each column of blocks, where the latest row that has it keeps it
  if (!place.make(columns * sizeof(int64_t))) return nullptr;
  int64_t blocks = 0;
  std::fill_n(place.data, columns, -1);
  for (int64_t r = 0; r < rows; ++r)
    for_elements(m, r * block, block, [&](int64_t, int64_t c, int64_t) {
      blocks += std::exchange(place.data[c / block], r) != r;
    });
  auto result =
      new_rows<Int>(rows, columns, m.index_base, block, blocks, old ? area * sizeof(T) : 0);
  if (!result) return nullptr;
  result->col_major_blocks = down == 1 && block > 1;
  result->row_begin.data[0] = m.index_base;
  T* const value = static_cast<T*>(result->values.data);
  blocks = 0;
  std::fill_n(place.data, columns, -1);
  for (int64_t r = 0; r < rows; ++r) {
    const int64_t first = blocks;
    for_elements(m, r * block, block, [&](int64_t i, int64_t c, int64_t at) {
      int64_t& to = place.data[c / block];
      if (to < first) {
        to = blocks++;
        result->col_index.data[to] = c / block + m.index_base;
        if (old) std::fill_n(value + to * area, area, T{});
      }
      if (old) value[to * area + i * down + c % block * across] += old[at];
    });
    result->row_end.data[r] = blocks + m.index_base;
  }
  return result;
}
template <class Int>
std::unique_ptr<MatrixRecord<Int>> reblocked(const MatrixRecord<Int>& m, SparseValueType type,
                                             int64_t block, MatrixLayout layout) {
  return with_type(type, [&]<class T>(T) { return reblocked<T>(m, block, layout); });
}

// to[i] = conj(from[i]) where values are complex; both may be the same.
inline void conjugate(SparseValueType type, int64_t n, const void* from, void* to) {
  with_type(type, [=]<class T>(T) {
    if constexpr (Complex<T>)
      std::transform(static_cast<const T*>(from), static_cast<const T*>(from) + n,
                     static_cast<T*>(to), conj<T>);
  });
}

// Makes `conj_values`, unless they are there or would not differ. False when refused.
template <class Int>
bool add_conjugates(MatrixRecord<Int>& m, SparseValueType type) {
  const bool complex = type == SparseValueType::c || type == SparseValueType::z;
  if (!complex || m.conj_values.data || !m.values.data) return true;
  if (!m.conj_values.make(elements(m) * size_of(type))) return false;
  conjugate(type, elements(m), m.values.data, m.conj_values.data);
  return true;
}

}  // namespace qel::sparse
