#pragma once

// Complex matrices as real ones for the parts, so that real products can work on them.

#include "blas/level3/unpacked/rows.hpp"
#include "simd/parts.hpp"
#include "simd/transpose.hpp"

namespace qel {

template <class V>
inline Parts<V> operator+(Parts<V> a, Parts<V> b) {
  return {a.re + b.re, a.im + b.im};
}
template <class V>
inline Parts<V> mul(Parts<V> lead, Parts<V> other) {
  return {fma(lead.re, other.re, -(lead.im * other.im)),
          fma(lead.re, other.im, lead.im * other.re)};
}
template <class V, Complex T>
inline Parts<V> splat_parts(T a) {
  return {splat<V>(a.re), splat<V>(a.im)};
}

// Real matrices for the parts of a complex one, and if `sum` is not null for the sums of the parts.
template <class R>
struct SplitMatrix {
  R *re, *im;
  int64_t ld;
  R* sum = nullptr;

  template <class V>
  void put(int64_t i, int64_t j, Parts<V> x) const {
    const int64_t at = i + j * ld;
    store(re + at, x.re);
    store(im + at, x.im);
    if (sum) store(sum + at, x.re + x.im);
  }
};

// What becomes of an element when it is split.
template <Complex T>
struct Change {
  enum Factor { none, real, complex };
  bool conjugated = false;
  Factor factor = none;
  T alpha{};

  template <class V>
  Parts<V> operator()(Parts<V> x) const {
    if (conjugated) x.im = -x.im;
    if (factor == none) return x;
    const Parts<V> by = splat_parts<V>(alpha);
    if (factor == real) return {by.re * x.re, by.re * x.im};
    return mul(by, x);
  }
};

// The rows by cols matrix that begins at x, split into `to`.
template <Complex T>
void split(int64_t rows, int64_t cols, const T* x, int64_t ldx, Change<T> change,
           SplitMatrix<Real<T>> to) {
  for (int64_t j = 0; j < cols; ++j, x += ldx)
    each_row<Real<T>>(0, rows,
                      [&]<class V>(int64_t i) { to.put(i, j, change(load_parts<V>(x + i))); });
}

// The same for the transpose of a cols by rows matrix.
template <Complex T>
void split_transposed(int64_t rows, int64_t cols, const T* x, int64_t ldx, Change<T> change,
                      SplitMatrix<Real<T>> to) {
  using V = Vec<Real<T>>;
  constexpr int lanes = V::lanes;
  const int64_t whole_rows = rows / lanes * lanes, whole_cols = cols / lanes * lanes;
  for (int64_t j = 0; j < whole_cols; j += lanes)
    for (int64_t i = 0; i < whole_rows; i += lanes) {
      V re[lanes], im[lanes];
      for (int r = 0; r < lanes; ++r) {
        const Parts<V> line = change(load_parts<V>(x + j + (i + r) * ldx));
        re[r] = line.re, im[r] = line.im;
      }
      transpose(re);
      transpose(im);
      for (int c = 0; c < lanes; ++c) to.put(i, j + c, Parts<V>{re[c], im[c]});
    }
  for (int64_t j = 0; j < cols; ++j)
    for (int64_t i = j < whole_cols ? whole_rows : 0; i < rows; ++i)
      to.put(i, j, change(load_parts<Real<T>>(x + j + i * ldx)));
}

// C := beta * C + the matrix that `from` holds the parts of. A zero beta does not read C, and with
// beta = 1 nothing is multiplied.
template <Complex T>
void add_split(int64_t rows, int64_t cols, SplitMatrix<const Real<T>> from, T beta, T* c,
               int64_t ldc) {
  const bool overwrite = is_zero(beta), plain = is_one(beta);
  for (int64_t j = 0; j < cols; ++j, c += ldc)
    each_row<Real<T>>(0, rows, [&]<class V>(int64_t i) {
      const int64_t at = i + j * from.ld;
      Parts<V> x{load<V>(from.re + at), load<V>(from.im + at)};
      if (!overwrite) {
        const Parts<V> old = load_parts<V>(c + i);
        x = (plain ? old : mul(splat_parts<V>(beta), old)) + x;
      }
      store_parts(c + i, x);
    });
}

}  // namespace qel
