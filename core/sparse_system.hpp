#pragma once

// A triangular system behind a handle: what its solves need to know of the rows.

#include "core/sparse.hpp"
#include "core_api/lapack.hpp"
#include "sparse/shared/convert.hpp"
#include "sparse/shared/diagonal.hpp"
#include "sparse/shared/unknown.hpp"

namespace qel::sparse {

// What a call asks for.
struct Shape {
  bool turned, upper, unit;  // of op(A)
  bool diagonal;             // alone
  bool by_columns;           // those of op(A) are at hand, its rows are not
  bool blocks, whole;        // those on the diagonal may count whole

  template <class Int>
  Shape(const SparseMatrixHandle<Int>& a, SparseOp operation, const SparseMatrixDescriptor& matrix)
      : turned(operation != SparseOp::none),
        upper((matrix.fill != SparseFill::lower) != turned),
        unit(matrix.diag == SparseDiag::unit),
        blocks(a.format == SparseFormat::bsr) {
    using Kind = SparseMatrixKind;
    const Kind kind = matrix.matrix_kind;
    diagonal = kind == Kind::diagonal || kind == Kind::block_diagonal;
    by_columns = !blocks && (a.format == SparseFormat::csc) != turned && !diagonal;
    whole = blocks && (kind == Kind::block_triangular || kind == Kind::block_diagonal);
  }
};

// The rows of op(A) as the kernels take them, or its columns; with the diagonal alone those of A as
// they are stored.
template <class Int>
struct Rows : Plan {
  const MatrixRecord<Int>* matrix;
  std::unique_ptr<MatrixRecord<Int>> own;  // where the handle does not have them so
  const Diagonals<Int>* diagonals;         // of `matrix`
  DiagBlockFactors factors;
};

// Ascending columns, where elements that stand twice are added up.
template <class Int>
std::unique_ptr<MatrixRecord<Int>> in_order(const MatrixRecord<Int>& m, SparseValueType type) {
  const auto layout = m.col_major_blocks ? MatrixLayout::column_major : MatrixLayout::row_major;
  auto rows = compressed(m, type, true);
  if (rows) rows = compressed(*rows, type, true);
  return rows ? reblocked(*rows, type, m.block_size, layout) : nullptr;
}

// Reciprocals of the diagonal, or the factors of its blocks. False when refused.
template <class T, class Int>
bool prepare_blocks(Rows<Int>& rows, bool whole) {
  const MatrixRecord<Int>& m = *rows.matrix;
  const int64_t n = m.block_size, area = n * n;
  DiagBlockFactors& d = rows.factors;
  if (whole ? !d.factors.make(m.rows * area * sizeof(T)) ||
                  !d.pivots.make(m.rows * n * sizeof(int64_t))
            : !d.reciprocals.make(m.rows * n * sizeof(T)))
    return false;
  for (int64_t r = 0; r < m.rows; ++r) {
    const T* const block = static_cast<const T*>(m.values.data) + rows.diagonals->at.data[r] * area;
    if (whole) {
      T* const factors = static_cast<T*>(d.factors.data) + r * area;
      int64_t info = 0;
      std::copy_n(block, area, factors);
      core::Lu<T>::factor(&n, &n, factors, &n, d.pivots.data + r * n, &info);
    } else {
      for (int64_t i = 0; i < n; ++i)
        static_cast<T*>(d.reciprocals.data)[r * n + i] = quotient(T{1}, block[i * (n + 1)]);
    }
  }
  return true;
}

template <class Int>
SparseStatus prepare(const SparseMatrixHandle<Int>& a, const Shape& shape, Rows<Int>& rows) {
  using enum SparseStatus;
  if (!a.matrix->values.data && a.matrix->col_index.data) return not_supported;
  const auto use = [&](const MatrixRecord<Int>* matrix) {
    rows.matrix = matrix;
    rows.diagonals = matrix ? diagonals_of(*matrix) : nullptr;
    return rows.diagonals != nullptr;
  };
  const auto use_own = [&](std::unique_ptr<MatrixRecord<Int>> made) {
    rows.own = std::move(made);
    return use(rows.own.get());
  };
  const MatrixRecord<Int>* const stored =
      shape.diagonal || shape.by_columns ? a.matrix.get() : a.by_rows(shape.turned);
  if (!(stored ? use(stored) : use_own(compressed(*a.matrix, a.value_type, true))) ||
      (!rows.diagonals->in_order && !use_own(in_order(*rows.matrix, a.value_type))))
    return no_memory;
  if (shape.unit) return success;
  if (!rows.diagonals->complete) return invalid_value;
  const bool prepared = !shape.blocks || with_type(a.value_type, [&]<class T>(T) {
    return prepare_blocks<T>(rows, shape.whole);
  });
  return prepared ? success : no_memory;
}

// What a call solves with.
template <class T, class Int>
struct System {
  const MatrixRecord<Int>& m;
  const Diagonals<Int>& diagonals;
  const DiagBlockFactors* factors;  // of blocks
  Shape shape;
  bool conjugated;
  T alpha;
  const T* values = static_cast<const T*>(m.values.data);

  // The position of the first entry of a row that is not left of the diagonal.
  int64_t at(int64_t r) const { return diagonals.at.data[r]; }
  bool has_diagonal(int64_t r) const {
    return at(r) < int64_t{m.row_end.data[r]} - m.index_base &&
           m.col_index.data[at(r)] - m.index_base == r;
  }
  // The positions of a row's entries on one side of the diagonal.
  template <bool behind>
  Range side(int64_t r) const {
    const Int end = (behind ? m.row_end : m.row_begin).data[r];
    return range_of<behind>(r, int64_t{end} - m.index_base, at(r), m.col_index.data, m.index_base);
  }
};

}  // namespace qel::sparse
