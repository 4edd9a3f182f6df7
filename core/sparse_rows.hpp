#pragma once

// op(A) written out, for whoever reads it often enough.

#include "core/sparse.hpp"
#include "sparse/shared/cases.hpp"
#include "sparse/shared/convert.hpp"

namespace qel::sparse {

// put(to, column, from, conjugated) for each element that the case speaks of, its mirrors and the
// ones of the diagonal: `next` has the place of the next element for every row. Ones are from -1.
template <class Int, class Put>
void for_elements_of(const MatrixRecord<Int>& m, const Case& c, Int* next, const Put& put) {
  const bool across = c.walk == Walk::scatter, mirrors = across || c.walk == Walk::mirror;
  const bool ones = c.unit || c.walk == Walk::identity;
  const bool diagonal = c.walk == Walk::diagonal || c.walk == Walk::identity;
  const bool conjugated = across ? c.conjugated : c.mirror_conjugated;
  for (int64_t r = 0; r < m.rows; ++r) {
    Int own = next[r];
    const int64_t end = int64_t{m.ends()[r]} - m.index_base;
    for (int64_t p = int64_t{m.row_begin.data[r]} - m.index_base; p < end; ++p) {
      const int64_t column = int64_t{m.col_index.data[p]} - m.index_base;
      if (column == r) {
        if (!ones) put(own++, r, p, c.conjugated);
        if (diagonal) break;  // the first one counts
        continue;
      }
      const bool counts = c.part == Part::all ? !diagonal : (column < r) == (c.part == Part::lower);
      if (!counts || uint64_t(column) >= uint64_t(m.cols)) continue;
      if (!across) put(own++, column, p, c.conjugated);
      if (mirrors) put(next[column]++, r, p, conjugated);
    }
    if (ones) put(own++, r, int64_t{-1}, false);
    next[r] = own;
  }
}

// The same in a matrix of its own. Null when memory is refused.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> elements_of(const MatrixRecord<Int>& m, const Case& c) {
  const int64_t most = stored(m) * (c.walk == Walk::mirror ? 2 : 1) + m.rows;
  auto made = new_rows<Int>(m.rows, m.rows, m.index_base, 1, most, sizeof(T));
  if (!made) return nullptr;
  Int *const begin = made->row_begin.data, *const column = made->col_index.data;
  std::fill_n(begin, m.rows + 1, Int{});
  for_elements_of(m, c, begin + 1, [](auto...) {});
  begin_groups<Int>(m.rows, m.index_base, begin);
  const T* const old = static_cast<const T*>(m.values.data);
  T* const value = static_cast<T*>(made->values.data);
  for_elements_of(m, c, begin + 1,
                  [=, base = m.index_base](Int to, int64_t at, int64_t from, bool conjugated) {
                    column[to - base] = at + base;
                    value[to - base] = from < 0 ? T{1} : conjugated ? conj(old[from]) : old[from];
                  });
  made->nnz = int64_t{begin[m.rows]} - m.index_base;
  return made;
}

// Whether some row has several blocks on the diagonal.
template <class Int>
bool repeats_diagonal(const MatrixRecord<Int>& m) {
  bool repeated = false;
  int64_t last = -1;  // the latest row that has one
  for_entries<false>(m, [&](int64_t r, int64_t c, int64_t) {
    if (r == c) repeated |= std::exchange(last, r) == r;
  });
  return repeated;
}

// op(A) as its descriptor tells it, by rows. Null when memory is refused, for blocks of which more
// counts than a triangle of elements, and where each of several on the diagonal brings its ones.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> written_out(const SparseMatrixHandle<Int>& a, SparseOp operation,
                                               const SparseMatrixDescriptor& matrix) {
  const MatrixRecord<Int>& m = *a.matrix;
  const Case c = case_of(matrix, operation, a.format == SparseFormat::csc);
  if (matrix.matrix_kind == SparseMatrixKind::general) {
    auto made = compressed(m, a.value_type, c.walk == Walk::scatter);
    if (made && c.conjugated)
      conjugate(a.value_type, elements(*made), made->values.data, made->values.data);
    return made;
  }
  if (m.block_size == 1) return elements_of<T>(m, c);
  if (c.part == Part::all || matrix.matrix_kind == SparseMatrixKind::block_triangular ||
      (c.unit && repeats_diagonal(m)))
    return nullptr;
  const auto by_elements = reblocked<T>(m, 1, MatrixLayout::row_major);
  return by_elements ? elements_of<T>(*by_elements, c) : nullptr;
}

}  // namespace qel::sparse
