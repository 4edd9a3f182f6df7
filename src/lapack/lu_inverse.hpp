#pragma once

// Inverses from the factors of P * L * U or L * U.

#include <algorithm>

#include "lapack/small_square.hpp"

namespace qel::lapack {

// How the elements of an inverse are rounded. With pivots no product is fused with its sum, and
// both parts of a complex reciprocal are quotients.
template <class T>
struct SeparateProducts {
  static T reciprocal(T a) {
    if constexpr (Complex<T>) {
      if (__builtin_fabs(a.re) >= __builtin_fabs(a.im)) {
        const auto ratio = a.im / a.re, size = a.re + a.im * ratio;
        return {(1 + 0 * ratio) / size, (0 - ratio) / size};
      }
      const auto ratio = a.re / a.im, size = a.im + a.re * ratio;
      return {(ratio + 0) / size, (0 * ratio - 1) / size};
    } else {
      return 1 / a;
    }
  }
  template <class V>
  static V product(V a, V b) {
    if constexpr (Complex<T>)
      return multiply_parts(real_parts(a), b) +
             multiply_parts(-conj(imaginary_parts(a)), swap_parts(b));
    else
      return a * b;
  }
  template <class V>
  static V negated_product(V a, V b) {
    return product(a, -b);
  }
  template <class V>
  static V add(V sum, V a, V b) {
    return sum + product(a, b);
  }
  template <class V>
  static V subtract(V sum, V a, V b) {
    return sum + product(-a, b);
  }
};

// Without pivots they are fused, in an order that differs between the complex precisions.
template <class T>
struct FusedProducts {
  static constexpr bool single = std::same_as<Real<T>, float>;
  static T reciprocal(T a) { return SmithDivisor<T>(a, Tie::real).reciprocal(); }
  template <class V>
  static V product(V a, V b) {
    return mul(a, b);
  }
  template <class V>
  static V negated_product(V a, V b) {
    if constexpr (Complex<T>)
      return fma(imaginary_parts(a), conj(swap_parts(b)), -multiply_parts(real_parts(a), b));
    else
      return a * -b;
  }
  template <class V>
  static V add(V sum, V a, V b) {
    if constexpr (!Complex<T>) {
      return fma(a, b, sum);
    } else if constexpr (single) {
      return fma(-conj(swap_parts(a)), imaginary_parts(b), fma(a, real_parts(b), sum));
    } else {
      const V crossed = multiply_parts(swap_parts(a), imaginary_parts(b));
      return fma(a, real_parts(b), join_parts(sum, crossed)) + join_parts(-crossed, sum);
    }
  }
  template <class V>
  static V subtract(V sum, V a, V b) {
    if constexpr (!Complex<T>) {
      return fma(-a, b, sum);
    } else if constexpr (single) {
      return sum + fma(conj(swap_parts(a)), imaginary_parts(b), -multiply_parts(a, real_parts(b)));
    } else {
      const V direct = multiply_parts(a, real_parts(b));
      const V crossed = multiply_parts(swap_parts(a), imaginary_parts(b));
      return join_parts(sum + (crossed - direct), sum - (crossed + direct));
    }
  }
};

// ipiv is null when there were no exchanges.
template <class T>
inline void exchange_columns(int64_t n, T* a, int64_t lda, const int64_t* ipiv) {
  if (!ipiv) return;
  for (int64_t j = n - 2; j >= 0; --j)
    if (const int64_t p = ipiv[j] - 1; p != j)
      std::swap_ranges(a + j * lda, a + j * lda + n, a + p * lda);
}

// Calls work<P>(i, load) for n rows in pieces of P registers; load(p) reads one register of them,
// in the last piece with copies behind the rows.
template <class T, class Work>
void in_pieces(int64_t n, const Work& work) {
  using V = Vec<T>;
  constexpr int several = 4, step = V::lanes;
  const auto whole = [](const T* p) { return load<V>(p); };
  int64_t i = 0;
  for (; i + several * step <= n; i += several * step) work.template operator()<several>(i, whole);
  for (; i + step <= n; i += step) work.template operator()<1>(i, whole);
  if (i < n) work.template operator()<1>(i, [=](const T* p) { return load_repeated<V>(p, n - i); });
}

// Returns info: the first column, counted from 1, whose pivot is zero; then A stays as it is.
// `multipliers` holds n elements. A piece of a column stays in registers while the others join it.
template <class Rounding, class T>
int64_t invert(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* multipliers) {
  using V = Vec<T>;
  constexpr int64_t step = V::lanes;
  const auto first = [](int64_t rows) {
    return detail::first_lanes<T, V::lanes>(std::clamp<int64_t>(rows, 0, V::lanes));
  };
  for (int64_t j = 0; j < n; ++j)
    if (is_zero(a[j * lda + j])) return j + 1;
  // inv(U), column by column from the left.
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda;
    std::copy_n(column, j, multipliers);
    column[j] = Rounding::reciprocal(column[j]);
    const V inverse = splat<V>(column[j]);
    in_pieces<T>(j, [&]<int P>(int64_t i, auto load_rows) {
      V sum[P] = {};
      const int64_t triangle = std::min(i + P * step, j);
      for (int64_t k = i; k < triangle; ++k) {
        const V factor = splat<V>(multipliers[k]);
#pragma GCC unroll 4
        for (int p = 0; p < P; ++p) {
          const V other = load_rows(a + k * lda + i + p * step);
          const int64_t above = k - i - p * step;  // rows that have begun
          sum[p] = select(first(above), Rounding::add(sum[p], factor, other),
                          select(first(above + 1), Rounding::product(factor, other), sum[p]));
        }
      }
      for (int64_t k = triangle; k < j; ++k)
#pragma GCC unroll 4
        for (int p = 0; p < P; ++p)
          sum[p] = Rounding::add(sum[p], splat<V>(multipliers[k]),
                                 load_rows(a + k * lda + i + p * step));
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p)
        store_partial(column + i + p * step, Rounding::negated_product(sum[p], inverse),
                      j - i - p * step);
    });
  }
  // inv(U) * inv(L), from the right.
  for (int64_t j = n - 2; j >= 0; --j) {
    T* const column = a + j * lda;
    std::copy(column + j + 1, column + n, multipliers + j + 1);
    in_pieces<T>(n, [&]<int P>(int64_t i, auto load_rows) {
      V sum[P];
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p)
        sum[p] = select(first(j + 1 - i - p * step), load_rows(column + i + p * step), V{});
      for (int64_t k = j + 1; k < n; ++k)
#pragma GCC unroll 4
        for (int p = 0; p < P; ++p)
          sum[p] = Rounding::subtract(sum[p], splat<V>(multipliers[k]),
                                      load_rows(a + k * lda + i + p * step));
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p) store_partial(column + i + p * step, sum[p], n - i - p * step);
    });
  }
  exchange_columns(n, a, lda, ipiv);
  return 0;
}

// The same for a small order.
template <class Rounding, int n, class T>
int64_t invert_small(T* a, int64_t lda, const int64_t* ipiv) {
  using Square = SmallSquare<T, n>;
  using V = typename Square::V;
  constexpr int lanes = Square::lanes, parts = Square::parts;
  for (int64_t j = 0; j < n; ++j)
    if (is_zero(a[j * lda + j])) return j + 1;
  Square x(a, lda);
#pragma GCC unroll 10
  for (int j = 0; j < n; ++j) {
    const V inverse = splat<V>(Rounding::reciprocal(a[j * (lda + 1)]));
#pragma GCC unroll 10
    for (int k = 0; k < j; ++k) {
      const V factor = splat<V>(x(k, j));
#pragma GCC unroll 4
      for (int p = 0; p <= k / lanes; ++p)
        x[j][p] = select(x.before(k, p), Rounding::add(x[j][p], factor, x[k][p]),
                         select(x.before(k + 1, p), Rounding::product(factor, x[k][p]), x[j][p]));
    }
#pragma GCC unroll 4
    for (int p = 0; p < parts; ++p)
      x[j][p] = select(x.before(j, p), Rounding::negated_product(x[j][p], inverse),
                       select(x.before(j + 1, p), inverse, V{}));
  }
#pragma GCC unroll 10
  for (int j = n - 2; j >= 0; --j)
#pragma GCC unroll 10
    for (int k = j + 1; k < n; ++k)
#pragma GCC unroll 4
      for (int p = 0; p < parts; ++p)
        x[j][p] = Rounding::subtract(x[j][p], splat<V>(a[j * lda + k]), x[k][p]);
  x.store_to(a, lda);
  exchange_columns(n, a, lda, ipiv);
  return 0;
}

}  // namespace qel::lapack
