#pragma once

#include "base/options.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {

// op(X) as the matrix X is stored, with a gap below its columns.
template <class T>
struct Operand {
  char trans;
  Matrix<T> stored;
  Operand(char trans, int64_t rows, int64_t cols, Random& random)
      : trans(trans),
        stored(trans == 'N' ? rows : cols, trans == 'N' ? cols : rows,
               (trans == 'N' ? rows : cols) + 3) {
    random.fill(stored);
  }
  T operator()(int64_t i, int64_t j) const {
    return trans == 'N' ? stored(i, j) : trans == 'T' ? stored(j, i) : conj(stored(j, i));
  }
  Op op() const { return decode_op(trans, Op::conjugate_transpose); }
  const T* data() const { return stored.data(); }
  int64_t ld() const { return stored.ld; }
};

// alpha * op(A) * op(B) + beta * old, element (i, j).
template <class A, class T>
Sum<T> product(const Operand<A>& a, const Operand<T>& b, int64_t k, T alpha, T beta, T old,
               int64_t i, int64_t j) {
  Sum<T> terms, result(beta, old);
  for (int64_t p = 0; p < k; ++p) terms.add(wide(a(i, p)) * wide(b(p, j)));
  result.value += wide(alpha) * terms.value;
  result.size += std::abs(wide(alpha)) * terms.size;
  return result;
}

template <class A, class T>
void expect_product(const Operand<A>& a, const Operand<T>& b, int64_t k, T alpha, T beta,
                    const Matrix<T>& before, const Matrix<T>& c, int64_t i, int64_t j) {
  EXPECT_LE(distance(c(i, j), product(a, b, k, alpha, beta, before(i, j), i, j)), 4 + std::sqrt(k))
      << a.trans << b.trans << ' ' << c.rows << 'x' << c.cols << 'x' << k << " at " << i << ','
      << j;
}

// A sum of products as the packed kernels form it, each of its parts by itself: chain(x, y) is the
// sum of x(a) * y(b), where x and y take a part of an element.
template <class T, class Chain>
T sum_by_parts(Chain chain) {
  if constexpr (Complex<T>) {
    const auto re = [](T x) { return x.re; };
    const auto im = [](T x) { return x.im; };
    return {chain(re, re) - chain(im, im), chain(im, re) + chain(re, im)};
  } else {
    const auto all = [](T x) { return x; };
    return chain(all, all);
  }
}

}  // namespace qel::test
