#pragma once

// Triangular problems with all their options, and the definition that products and solves share.

#include "blas/level3/operations.hpp"
#include "tests/blas/triangles.hpp"

namespace qel::test {

template <class Work>
void with_all_options(Work work) {
  for (const Side side : {Side::left, Side::right})
    for (const Uplo uplo : {Uplo::upper, Uplo::lower})
      for (const Op op : {Op::none, Op::transpose, Op::conjugate_transpose})
        for (const Diag diag : {Diag::non_unit, Diag::unit}) {
          SCOPED_TRACE(testing::Message() << "side " << int(side) << " uplo " << int(uplo) << " op "
                                          << int(op) << " diag " << int(diag));
          work(Options{side, uplo, op, diag});
        }
}

// The stored triangle column by column without gaps.
template <class T>
Array<T> packed(Uplo uplo, int64_t order, const T* a, int64_t lda) {
  Array<T> result(order * (order + 1) / 2);
  for (int64_t j = 0, at = 0; j < order; ++j)
    for (int64_t i = uplo == Uplo::upper ? 0 : j; i < (uplo == Uplo::upper ? j + 1 : order); ++i)
      result[at++] = a[i + j * lda];
  return result;
}

// A routine that takes the record of its call, in the form that the checks call.
template <auto work>
constexpr auto by_record = []<class T>(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n,
                                       T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {
  work({side, op, diag, m, n, alpha, {a, side == Side::left ? m : n, lda, uplo}, b, ldb});
};

// Whether `product` is alpha times op(A) times `factor`, or the other way round on the right side,
// to `bound` units of the sum of magnitudes. So TRMM and TRSM have one definition.
template <class T, class Factor, class Product>
void expect_product(const Options& o, const Matrix<T>& a, int64_t m, int64_t n, T alpha,
                    const Factor& factor, const Product& product, long double bound) {
  const int64_t order = a.rows;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      Sum<T> sum;
      for (int64_t k = 0; k < order; ++k) {
        const Wide<T> x = o.side == Side::left ? element(o, a, i, k) : element(o, a, k, j);
        if (x != Wide<T>{})
          sum.add(wide(alpha) * x * wide(o.side == Side::left ? factor(k, j) : factor(i, k)));
      }
      sum.size += std::abs(wide(product(i, j)));
      ASSERT_LE(distance(product(i, j), sum), bound) << m << 'x' << n << " at " << i << ',' << j;
    }
}

template <class T, class Multiply>
void check_multiply(const Options& o, int64_t order, int64_t lines, T alpha, Multiply multiply,
                    Random& random) {
  const int64_t m = o.side == Side::left ? order : lines, n = order + lines - m;
  const Matrix<T> a = triangle<T>(o, order, random);
  Matrix<T> b(m, n, m + order % 3, random);
  const Matrix<T> before = b;
  multiply(o.side, o.uplo, o.op, o.diag, m, n, alpha, a.data(), a.ld, b.data(), b.ld);
  expect_product(o, a, m, n, alpha, before, b, 8 + order);
}

// Solves a random system and puts the solution back into it.
template <class T, class Solve>
void check_solve(const Options& o, int64_t order, int64_t lines, T alpha, Solve solve,
                 Random& random) {
  const int64_t m = o.side == Side::left ? order : lines, n = order + lines - m;
  const Matrix<T> a = triangle<T>(o, order, random);
  Matrix<T> b(m, n, m + order % 3, random);
  Matrix<T> right_side = b;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) right_side(i, j) = mul(alpha, b(i, j));
  solve(o.side, o.uplo, o.op, o.diag, m, n, alpha, a.data(), a.ld, b.data(), b.ld);
  expect_product(o, a, m, n, T{1}, b, right_side, 8 + order);
}

}  // namespace qel::test
