#pragma once

// Matrices in compressed rows that kernels build, with positions from 1.

#include <limits>

#include "core_api/memory.hpp"
#include "kernel_api/spblas_matrices.hpp"
#include "spblas/csr/sort_row.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {

enum class Pass { single, count, fill, none };
constexpr Pass decode_pass(int64_t request, Pass other) {
  return request >= 0 && request <= 2 ? Pass(request) : other;
}

template <class Int>
inline constexpr Int one = 1;

// Rows, columns and positions count from 1.
template <class T, class Int>
Csr<T, Int> one_based(const T* value, const Int* column, const Int* start) {
  return {value, column, start - 1, start, &one<Int>};
}

// The rows of a result in turn. row(r, stored, room, column, value) writes row r from there on and
// gives its number of entries, or more than `room` when they do not fit; size(r) only counts.
template <class T, class Int>
struct Result {
  T* value;
  Int *column, *start;
  int64_t room;

  // Gives the row that does not fit, counted from 1, or 0.
  template <class Size, class Write>
  Int build(Pass pass, int64_t rows, int64_t stored, const Size& size, const Write& row) const {
    if (pass == Pass::none) return 0;
    if (pass == Pass::single) start[0] = stored + 1;
    for (int64_t r = 0; r < rows; ++r) {
      if (pass == Pass::count) {
        start[r + 1] = size(r);
        continue;
      }
      if (pass == Pass::fill) stored = start[r] - 1;
      const int64_t left =
          pass == Pass::fill ? std::numeric_limits<int64_t>::max() - 1 : room - stored;
      const int64_t count =
          row(r, stored, std::max<int64_t>(left, 0), column + stored, value + stored);
      if (count > std::max<int64_t>(left, 0)) return r + 1;
      stored += count;
      if (pass == Pass::single) start[r + 1] = stored + 1;
    }
    return 0;
  }
};
template <class T, class Int>
Result<T, Int> result(T* c, Int* jc, Int* ic, const Int* nzmax) {
  return {c, jc, ic, nzmax ? *nzmax : 0};
}

// The transpose of a matrix with m rows, numbered from 1, of n rows itself. `info` is what a caller
// reports when memory was refused.
template <class T, class Int>
struct Transposed {
  int64_t count;
  core::Work<Int> start, column;
  core::Work<T> value;
  Int info = 0;
  Transposed(int64_t m, int64_t n, const Csr<T, Int>& a, bool conjugated, bool values)
      : count(entries(m, a)),
        start(std::max<int64_t>(n, 0) + 1, 128),
        column(count, 128),
        value(values ? count : 0, 128) {
    if (start.refused() || column.refused())
      info = -1;
    else if (value.refused())
      info = -3;
    if (info) return;
    transpose(m, n, a, 1, 1, start.data, [&](int64_t to, int64_t r, int64_t from) {
      column.data[to] = r + 1;
      if (values) value.data[to] = conjugated ? conj(a.value[from]) : a.value[from];
    });
  }
  Csr<T, Int> rows() const { return {value.data, column.data, start.data, start.data + 1}; }

 private:
  // Rows that end before they begin are empty, so the last end does not tell.
  static int64_t entries(int64_t m, const Csr<T, Int>& a) {
    int64_t count = 0;
    for (int64_t r = 0; r < m; ++r) count += std::max<int64_t>(a[r].count, 0);
    return count;
  }
};

}  // namespace qel::spblas
