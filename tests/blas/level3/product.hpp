#pragma once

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
  const T* data() const { return stored.data(); }
  int64_t ld() const { return stored.ld; }
};

// Compares element (i, j) of `c` with its definition.
template <class A, class T>
void expect_product(const Operand<A>& a, const Operand<T>& b, int64_t k, T alpha, T beta,
                    const Matrix<T>& before, const Matrix<T>& c, int64_t i, int64_t j) {
  Wide<T> sum = 0;
  long double size = 0;
  for (int64_t p = 0; p < k; ++p) {
    const Wide<T> term = wide(a(i, p)) * wide(b(p, j));
    sum += term;
    size += std::abs(term);
  }
  sum *= wide(alpha);
  size *= std::abs(wide(alpha));
  if (!is_zero(beta)) {
    sum += wide(beta) * wide(before(i, j));
    size += std::abs(wide(beta) * wide(before(i, j)));
  }
  EXPECT_LE(distance(c(i, j), sum, size), 4 + std::sqrt(k))
      << a.trans << b.trans << ' ' << c.rows << 'x' << c.cols << 'x' << k << " at " << i << ','
      << j;
}

}  // namespace qel::test
