#pragma once

// The way of triangular products and solutions along the diagonal. Blocks follow each other from
// the end at which every element is used before it is overwritten; the last one may be smaller.

#include <algorithm>

#include "blas/level2/strided.hpp"

namespace qel {

// The part of columns s to s + size that lies beside their diagonal block, in the stored triangle.
struct Beside {
  int64_t begin, rows;
  Beside(Uplo uplo, int64_t n, int64_t s, int64_t size)
      : begin(uplo == Uplo::upper ? 0 : s + size), rows(uplo == Uplo::upper ? s : n - s - size) {}
};

// Calls body(s, size) for the blocks.
template <class Body>
inline void along_diagonal(bool from_top, int64_t n, int64_t block, const Body& body) {
  for (int64_t done = 0; done < n; done += block) {
    const int64_t size = std::min(block, n - done);
    body(from_top ? done : n - done - size, size);
  }
}

// Up to four neighbouring columns of a diagonal block, in the order in which they are taken.
template <int C, class T>
struct ColumnGroup {
  int64_t at[C];
  const T* column[C];
  ColumnGroup(bool ascending, int64_t first, const T* a, int64_t lda) {
    for (int k = 0; k < C; ++k) {
      at[k] = ascending ? first + k : first - k;
      column[k] = a + at[k] * lda;
    }
  }
  T operator()(int row, int k) const { return column[k][at[row]]; }
};

// Calls work(x) with a contiguous vector of up to `most` elements that stands for x.
template <int most, class T, class Work>
inline void on_contiguous(int64_t n, T* x, int64_t incx, const Work& work) {
  if (incx == 1) return work(x);
  T copy[most];
  gather(n, x, incx, copy);
  work(copy);
  scatter(n, copy, x, incx);
}

}  // namespace qel
