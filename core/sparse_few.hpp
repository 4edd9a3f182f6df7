#pragma once

// Products with matrices of a few entries, which take less time than the road for all others needs
// to see what they are. The functions get sound arguments and are called last, so that nothing has
// to be saved for them.

#include "core/sparse_sums.hpp"
#include "sparse/shared/mirrored_rows.hpp"

namespace qel::sparse {

template <class T, class Int>
InTurn<T, Int> entries_of(const MatrixRecord<Int>& m) {
  return {static_cast<const T*>(m.values.data), m.col_index.data, m.index_base};
}

template <class T, class Int>
[[gnu::noinline]] SparseStatus multiply_few(const MatrixRecord<Int>& m, T alpha, const T* x, T beta,
                                            T* y) {
  x = counted_from(m.index_base, x);
  const bool overwrite = is_zero(beta);
  sum_rows(entries_of<T>(m), m.row_begin.data, 0, m.rows, x, [=](int64_t r, T sum) {
    y[r] = overwrite ? scaled(sum, alpha) : spblas::combined<false>(sum, alpha, beta, y[r]);
  });
  return SparseStatus::success;
}

// y := beta * y. In a short vector each element is stored by itself: what a register or a call has
// stored takes longer to be read again.
template <class T>
void begin_sums(int64_t n, T beta, T* y) {
  if (!is_zero(beta)) {
    for (int64_t i = 0; i < n; ++i) y[i] = scaled(y[i], beta);
  } else if (n > 16) {
    std::fill_n(y, n, T{});
  } else {
    for (int64_t i = 0; i < n; ++i) {
      y[i] = T{};
      asm("" ::: "memory");
    }
  }
}

template <class T, class Int>
[[gnu::noinline]] SparseStatus add_few(const MatrixRecord<Int>& m, T alpha, const T* x, T beta,
                                       T* y) {
  begin_sums(m.cols, beta, y);
  y = counted_from(m.index_base, y);
  add_rows(entries_of<T>(m), m.row_begin.data, 0, m.rows, alpha, x, y);
  return SparseStatus::success;
}

// One triangle of a symmetric matrix.
template <bool upper, class T, class Int>
[[gnu::noinline]] SparseStatus mirror_few(const MatrixRecord<Int>& m, T alpha, const T* x, T* y) {
  begin_sums(m.rows, T{}, y);
  const InTurn<T, Int> entries = entries_of<T>(m);
  const Int *const ptr = m.row_begin.data, base = m.index_base;
  x = counted_from(base, x), y = counted_from(base, y);
  for (int64_t r = 0, i = ptr[0]; r < m.rows; ++r) {
    const Int own = r + base;
    y[own] += mirror_row<Mirrored{upper}>(entries, i, ptr[r + 1], own, x[own], x, y);
    i = ptr[r + 1];
  }
  for (int64_t r = 0; r < m.rows && !(alpha == T{1}); ++r) y[r + base] = scaled(y[r + base], alpha);
  return SparseStatus::success;
}

// The matrix, if it is multiplied so.
template <class T, class Int>
const MatrixRecord<Int>* few_entries(const SparseMatrixHandle<Int>* a) {
  constexpr int64_t few = 1000;
  if (!a || a->value_type != value_type_of<T> || a->format == SparseFormat::bsr) return nullptr;
  for (const HintRecord* h = a->hints; h; h = h->next)
    if (h->plan) return nullptr;
  const MatrixRecord<Int>* const m = a->matrix.get();
  const bool has_few = m && int64_t{m->nnz} + m->rows <= few && m->nnz < many_in_row * m->rows;
  return has_few && follow(*m) && m->values.data ? m : nullptr;
}

}  // namespace qel::sparse
