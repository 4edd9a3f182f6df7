#pragma once

// Matrices of which one triangle is stored, and their elements. What must not be read is poison.

#include "base/options.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {

inline bool stored(Uplo uplo, int64_t i, int64_t j) {
  return uplo == Uplo::upper ? i <= j : i >= j;
}

template <bool hermitian, class T>
auto mirrored(T x) {
  if constexpr (hermitian)
    return wide(conj(x));
  else
    return wide(x);
}

// One stored triangle; the rest, and the imaginary parts of a Hermitian diagonal, are poison.
template <bool hermitian, class T>
Matrix<T> triangle(Uplo uplo, int64_t order, Random& random) {
  Matrix<T> a(order, order, order + 2);
  for (int64_t j = 0; j < order; ++j)
    for (int64_t i = 0; i < order; ++i)
      if (stored(uplo, i, j)) {
        a(i, j) = random.value<T>();
        if constexpr (hermitian)
          if (i == j) a(i, j).im = poison<Real<T>>();
      }
  return a;
}

template <bool hermitian, class T>
Wide<T> element(Uplo uplo, const Matrix<T>& a, int64_t i, int64_t j) {
  if (hermitian && i == j) return std::real(wide(a(i, j)));
  return stored(uplo, i, j) ? wide(a(i, j)) : mirrored<hermitian>(a(j, i));
}

// ---- triangular matrices ----

struct Options {
  Side side;
  Uplo uplo;
  Op op;
  Diag diag;
};

// A triangle that a solve does not blow up; everything that must not be read is poisoned.
template <class T>
Matrix<T> triangle(const Options& o, int64_t order, Random& random) {
  Matrix<T> a(order, order, order + 1);
  for (int64_t j = 0; j < order; ++j)
    for (int64_t i = 0; i < order; ++i)
      if (i == j ? o.diag == Diag::non_unit : (i < j) == (o.uplo == Uplo::upper)) {
        const T x = random.value<T>();
        a(i, j) = i == j ? x + T{2} : mul(x, T{Real<T>(1) / order});
      }
  return a;
}

// op(A)(i, j) with its zeros and ones.
template <class T>
Wide<T> element(const Options& o, const Matrix<T>& a, int64_t i, int64_t j) {
  if (i == j && o.diag == Diag::unit) return 1;
  if (is_transposed(o.op)) std::swap(i, j);
  if (i != j && (i < j) != (o.uplo == Uplo::upper)) return 0;
  return wide(is_conjugated(o.op) ? conj(a(i, j)) : a(i, j));
}

}  // namespace qel::test
