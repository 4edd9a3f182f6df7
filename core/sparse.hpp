#pragma once

// What the drivers of sparse matrices share.

#include <algorithm>
#include <initializer_list>

#include "base/complex.hpp"
#include "core/sparse_kernels.hpp"
#include "core/threads.hpp"
#include "core_api/sparse.hpp"
#include "sparse/shared/handle.hpp"

namespace qel::sparse {

// The checks that every driver begins with, in their order. `operands` are the vectors and results
// of the call; `matrix` becomes the descriptor, without what its kind does not read.
template <class T, class Int>
SparseStatus check(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                   const SparseMatrixHandle<Int>* a, std::initializer_list<const void*> operands,
                   std::initializer_list<SparseFormat> formats, SparseMatrixDescriptor& matrix) {
  using enum SparseStatus;
  if (!descriptor || !a || std::ranges::count(operands, nullptr)) return null_pointer;
  if (!known(operation)) return invalid_value;
  matrix = *descriptor;
  if (const SparseStatus status = check(matrix); status != success) return status;
  if (a->value_type != value_type_of<T>) return invalid_value;
  if (!a->matrix) return internal_error;
  if (!std::ranges::count(formats, a->format)) return not_supported;
  const bool square = a->matrix->rows == a->matrix->cols;
  return square || matrix.matrix_kind == SparseMatrixKind::general ? success : invalid_value;
}

// Whether the entries of the lines follow each other.
template <class Int>
bool follow(const MatrixRecord<Int>& m) {
  return m.contiguous() && m.col_index.data;
}

// The values as the operation takes them; null when they are not at hand.
template <class T, class Int>
const T* values_of(const MatrixRecord<Int>& m, SparseOp operation) {
  const bool conjugated = Complex<T> && operation == SparseOp::conjugate_transpose;
  return static_cast<const T*>((conjugated ? m.conj_values : m.values).data);
}

// Lines in pieces of some 64,000 entries, which depend on the matrix alone. Where `ptr` tells how
// they follow each other, pieces have equally many entries and lines together.
template <class Int>
struct Pieces {
  static constexpr int64_t most = 1024;
  const Int* ptr;
  int64_t lines, count;

  Pieces(const Int* ptr, int64_t lines, int64_t entries)
      : ptr(ptr), lines(lines), count(std::clamp<int64_t>((entries + lines) >> 16, 1, most)) {}
  int64_t operator[](int64_t piece) const {
    if (!ptr || piece == count) return lines * piece / count;
    const auto before = [&](int64_t line) { return int64_t{ptr[line]} - ptr[0] + line; };
    const int64_t share = before(lines) * piece / count;
    int64_t from = 0, to = lines;
    while (from < to) {
      const int64_t middle = (from + to) / 2;
      before(middle) < share ? from = middle + 1 : to = middle;
    }
    return from;
  }
};
template <class Int>
Pieces<Int> pieces_of(const MatrixRecord<Int>& m) {
  return {follow(m) ? m.row_begin.data : nullptr, m.rows, m.nnz * m.block_size * m.block_size};
}

template <class T, class Int, class Work>
[[gnu::noinline]] T for_many_pieces(const Pieces<Int>& pieces, const Work& work) {
  T shares[Pieces<Int>::most];
  threads::run(pieces.count, [&](int64_t i) { shares[i] = work(pieces[i], pieces[i + 1]); });
  T sum{};
  for (int64_t i = 0; i < pieces.count; ++i) sum = sum + shares[i];
  return sum;
}
// The sum of work(first line, last line) over the pieces, in their order.
template <class T, class Int, class Work>
[[gnu::always_inline]] inline T for_pieces(const Pieces<Int>& pieces, const Work& work) {
  if (pieces.count != 1) return for_many_pieces<T>(pieces, work);
  return T{} + work(0, pieces.lines);
}

// The driver of products with a vector, by type.
template <class T, class Int>
constexpr auto multiply_vector = nullptr;
#define DRIVER(w, Int, p, T) \
  template <>                \
  inline constexpr auto multiply_vector<T, Int> = qel_sparse_##p##_mv_##w;
QEL_SPARSE_SDCZ(DRIVER)
#undef DRIVER

}  // namespace qel::sparse

// Exports what prepares a matrix for a routine: the optimize() of the file.
#define QEL_EXPORT_OPTIMIZE(w, Int, routine)                                              \
  QEL_EXPORT SparseStatus qel_sparse_optimize_##routine##_##w(SparseMatrixHandle<Int>* a, \
                                                              HintRecord* hint) {         \
    return optimize(a, hint);                                                             \
  }
