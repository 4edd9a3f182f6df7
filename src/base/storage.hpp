#pragma once

// Where the elements of vectors and triangles lie, so that one loop serves every storage.

#include <algorithm>

#include "base/options.hpp"
#include "base/types.hpp"

namespace qel {

// The first logical element of a vector of n elements: a negative increment starts at the far end.
template <class T>
constexpr T* start(T* x, int64_t n, int64_t inc) {
  return inc < 0 ? x + (1 - n) * inc : x;
}

// A vector by its first logical element and the way to the next.
template <class T>
struct Strided {
  T* first;
  int64_t inc;
  constexpr T& operator[](int64_t i) const { return first[i * inc]; }
};
template <class T>
constexpr Strided<T> strided(T* x, int64_t n, int64_t inc) {
  return {start(x, n, inc), inc};
}

// One column of a stored triangle: at[i] is row i for begin <= i < end; the diagonal is at[j].
template <class T>
struct Column {
  T* at;
  int64_t begin, end;
};

template <class T>
struct FullTriangle {
  T* a;
  int64_t n, ld;
  Uplo uplo;
  Column<T> operator()(int64_t j) const {
    return uplo == Uplo::upper ? Column<T>{a + j * ld, 0, j + 1} : Column<T>{a + j * ld, j, n};
  }
};

// k diagonals beside the main one; column j of the band is column j of the array.
template <class T>
struct BandTriangle {
  T* a;
  int64_t n, k, ld;
  Uplo uplo;
  Column<T> operator()(int64_t j) const {
    return uplo == Uplo::upper ? Column<T>{a + j * (ld - 1) + k, std::max<int64_t>(j - k, 0), j + 1}
                               : Column<T>{a + j * (ld - 1), j, std::min(j + k + 1, n)};
  }
};

// Columns one after another without gaps.
template <class T>
struct PackedTriangle {
  T* a;
  int64_t n;
  Uplo uplo;
  Column<T> operator()(int64_t j) const {
    return uplo == Uplo::upper ? Column<T>{a + j * (j + 1) / 2, 0, j + 1}
                               : Column<T>{a + j * (2 * n - j - 1) / 2, j, n};
  }
};

}  // namespace qel
