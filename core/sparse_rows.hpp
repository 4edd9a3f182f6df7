#pragma once

// op(A) written out, for whoever reads it often enough.

#include "core/sparse.hpp"
#include "sparse/handles/convert.hpp"
#include "sparse/products/cases.hpp"

namespace qel::sparse {

// op(A) as its descriptor tells it, by rows: each entry that counts, its mirror and the ones of the
// diagonal. Null when memory is refused.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> written_out(const SparseMatrixHandle<Int>& a, SparseOp operation,
                                               const SparseMatrixDescriptor& matrix) {
  const MatrixRecord<Int>& m = *a.matrix;
  const Case c = case_of(matrix, operation, a.format == SparseFormat::csc);
  const bool across = c.walk == Walk::scatter, mirrors = c.walk == Walk::mirror;
  const bool diagonal = c.walk == Walk::diagonal || c.walk == Walk::identity;
  const bool ones = c.unit || c.walk == Walk::identity;
  const auto counts = [&](int64_t line, int64_t index) {
    if (line == index) return !ones;
    return c.part == Part::all ? !diagonal : (index < line) == (c.part == Part::lower);
  };
  const auto entries = [&](const auto& take) {
    int64_t found = -1;  // of several entries on a diagonal that stands alone the first one counts
    for_entries<false>(m, [&](int64_t line, int64_t index, int64_t from) {
      if (!counts(line, index) || (diagonal && std::exchange(found, line) == line)) return;
      across ? take(index, line, from, c.conjugated) : take(line, index, from, c.conjugated);
      if (mirrors && line != index) take(index, line, from, c.mirror_conjugated);
    });
    for (int64_t r = 0; ones && r < m.rows; ++r) take(r, r, int64_t{-1}, false);
  };
  const int64_t most = stored(m) * (1 + mirrors) + ones * m.rows;
  auto made = new_rows<Int>(across ? m.cols : m.rows, across ? m.rows : m.cols, m.index_base, 1,
                            most, sizeof(T));
  if (!made) return nullptr;
  const T* const old = static_cast<const T*>(m.values.data);
  T* const value = static_cast<T*>(made->values.data);
  Int *const begin = made->row_begin.data, *const column = made->col_index.data;
  sort_into_groups(made->rows, m.index_base, begin, entries,
                   [=, base = m.index_base](int64_t to, int64_t c, int64_t from, bool conjugated) {
                     column[to] = c + base;
                     value[to] = from < 0 ? T{1} : conjugated ? conj(old[from]) : old[from];
                   });
  made->nnz = int64_t{begin[made->rows]} - m.index_base;
  return made;
}

}  // namespace qel::sparse
