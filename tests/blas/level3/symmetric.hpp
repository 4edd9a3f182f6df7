/*
 * Runs a routine on random matrices and recomputes the elements of the result from the definition
 * in wider arithmetic, allowing a distance of 8. The product check does all of this itself. The
 * two rank checks build their operands, wrap the routine in a call that needs only C, and hand
 * `check_update` a function for one term of the sum. That one fills C, runs the call and compares
 * the stored triangle, while the other triangle must keep its bits.
 */
#pragma once

// The definitions of products of symmetric and Hermitian matrices, and of their updates.

#include "blas/level3/operations.hpp"
#include "tests/blas/triangles.hpp"

namespace qel::test {

// Runs a test for symmetric and, where there are such, for Hermitian matrices.
template <class T, class Work>
void symmetric_and_hermitian(Work work) {
  work.template operator()<false>();
  if constexpr (Complex<T>) work.template operator()<true>();
}

// Runs `multiply` on C := alpha * A * B + beta * C and compares with the definition.
template <bool hermitian, class T, class Multiply>
void check_product(Side side, Uplo uplo, int64_t m, int64_t n, T beta, Random& random,
                   Multiply multiply) {
  const int64_t order = side == Side::left ? m : n;
  const Matrix<T> a = triangle<hermitian, T>(uplo, order, random);
  const auto of_a = [&](int64_t i, int64_t j) { return element<hermitian>(uplo, a, i, j); };
  Matrix<T> b(m, n, m + 1, random), c(m, n, m + 3);
  // With beta zero C is left as constructed, so a routine that read it would carry those contents
  // into the result.
  if (!is_zero(beta)) random.fill(c);
  const Matrix<T> before = c;
  const T alpha = random.value<T>();
  multiply(side, uplo, m, n, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(), c.ld);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      Sum<T> sum(beta, before(i, j));
      for (int64_t k = 0; k < order; ++k)
        sum.add(wide(alpha) *
                (side == Side::left ? of_a(i, k) * wide(b(k, j)) : wide(b(i, k)) * of_a(k, j)));
      ASSERT_LE(distance(c(i, j), sum), 8)
          << "hermitian " << hermitian << " side " << int(side) << " uplo " << int(uplo) << ' ' << m
          << 'x' << n << " at " << i << ',' << j;
    }
}

// Runs `update` on a triangle of C and compares with beta * C + term(i, j, l) summed over l.
template <bool hermitian, class T, class Update, class Term>
void check_update(Uplo uplo, int64_t n, int64_t k, Wide<T> beta, Random& random, Update update,
                  Term term) {
  Matrix<T> c(n, n, n + 1);
  if (beta != Wide<T>{}) c = triangle<false, T>(uplo, n, random);
  const Matrix<T> before = c;
  update(c);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      if (!stored(uplo, i, j)) {
        ASSERT_TRUE(same_bits(c(i, j), before(i, j)));
        continue;
      }
      // With beta zero the old element is left out, not multiplied by zero, since a NaN in it
      // would spoil the sum.
      Wide<T> sum = beta == Wide<T>{} ? 0 : beta * wide(before(i, j));
      long double size = std::abs(sum);
      // The size that goes with the error counts 2 for a term instead of its magnitude: with k = 3
      // and beta zero it is 6.
      for (int64_t l = 0; l < k; ++l) sum += term(i, j, l), size += 2;
      if constexpr (hermitian)
        if (i == j) {
          // The diagonal of a Hermitian result must have an imaginary part of +0 to the bit; the
          // comparison below then uses only the real part of the sum.
          ASSERT_TRUE(same_bits(c(i, j).im, Real<T>{0}));
          sum = std::real(sum);
        }
      ASSERT_LE(distance(c(i, j), sum, size), 8)
          << "uplo " << int(uplo) << ' ' << n << ' ' << k << " at " << i << ',' << j;
    }
}

template <class T>
Matrix<T> operand(Op op, int64_t n, int64_t k, Random& random) {
  // n + k is a valid leading dimension for either form, also when k is 0.
  Matrix<T> a(is_transposed(op) ? k : n, is_transposed(op) ? n : k, n + k, random);
  // Either way the exact zero is row 1, term 0 of op(A); the condition keeps that index inside the
  // matrix.
  if (k > 0 && n > 1) (is_transposed(op) ? a(0, 1) : a(1, 0)) = T{};
  return a;
}

// Runs a rank-2k update, and with one operand a rank-k update.
template <bool hermitian, class T, class Beta, class Update>
void check_rank_2k(Uplo uplo, Op op, int64_t n, int64_t k, Beta beta, Random& random,
                   Update update) {
  const Matrix<T> a = operand<T>(op, n, k, random), b = operand<T>(op, n, k, random);
  const T alpha = random.value<T>();
  // Element (i, l) of op(x). `column` gives the other factor, so the mirrored one of the two comes
  // first when op transposes and second when it does not.
  const auto row = [&](const Matrix<T>& x, int64_t i, int64_t l) {
    return is_transposed(op) ? mirrored<hermitian>(x(l, i)) : wide(x(i, l));
  };
  const auto column = [&](const Matrix<T>& x, int64_t j, int64_t l) {
    return is_transposed(op) ? wide(x(l, j)) : mirrored<hermitian>(x(j, l));
  };
  check_update<hermitian, T>(
      uplo, n, k, wide(beta), random,
      [&](Matrix<T>& c) {
        update(uplo, op, n, k, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(), c.ld);
      },
      [&](int64_t i, int64_t j, int64_t l) {
        // The second half swaps the operands and mirrors alpha, which makes the whole sum
        // symmetric or Hermitian.
        return wide(alpha) * row(a, i, l) * column(b, j, l) +
               mirrored<hermitian>(alpha) * row(b, i, l) * column(a, j, l);
      });
}
template <bool hermitian, class T, class Scalar, class Update>
void check_rank_k(Uplo uplo, Op op, int64_t n, int64_t k, Scalar beta, Random& random,
                  Update update) {
  const Matrix<T> a = operand<T>(op, n, k, random);
  const Scalar alpha = random.value<Scalar>();
  check_update<hermitian, T>(
      uplo, n, k, wide(beta), random,
      [&](Matrix<T>& c) { update(uplo, op, n, k, alpha, a.data(), a.ld, beta, c.data(), c.ld); },
      [&](int64_t i, int64_t j, int64_t l) {
        return wide(alpha) * (is_transposed(op) ? mirrored<hermitian>(a(l, i)) * wide(a(l, j))
                                                : wide(a(i, l)) * mirrored<hermitian>(a(j, l)));
      });
}

}  // namespace qel::test
