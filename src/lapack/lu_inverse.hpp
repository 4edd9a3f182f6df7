#pragma once

// Inverses from the factors of P * L * U or L * U.

#include <algorithm>
#include <array>

#include "lapack/common.hpp"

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

// The first column, counted from 1, whose pivot is zero; 0 if there is none.
template <class T>
[[gnu::always_inline]] inline int64_t zero_pivot(int64_t n, const T* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j)
    if (is_zero(a[j * lda + j])) return j + 1;
  return 0;
}

// ipiv is null when there were no exchanges.
template <class T>
inline void exchange_columns(int64_t n, T* a, int64_t lda, const int64_t* ipiv) {
  if (!ipiv) return;
  for (int64_t j = n - 2; j >= 0; --j)
    if (const int64_t p = ipiv[j] - 1; p != j)
      std::swap_ranges(a + j * lda, a + j * lda + n, a + p * lda);
}

// All bits set in the first `count` lanes, by a window over ones and zeros: a comparison would cost
// more than the work it is for. -reach <= count <= reach.
template <class T, int reach>
[[gnu::always_inline]] inline auto first_rows(int64_t count) {
  using Int = detail::IntOf<T>;
  typedef Int Ints __attribute__((vector_size(32)));
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  static constexpr auto ones_and_zeros = [] {
    std::array<Int, 2 * reach * parts + Vec<T>::reals> all{};
    std::fill_n(all.begin(), reach * parts, -1);
    return all;
  }();
  Ints window;
  __builtin_memcpy(&window, ones_and_zeros.data() + (reach - count) * parts, sizeof window);
  return window;
}

// Calls work(P, at) for `rows` rows in pieces of up to four registers, of which number p begins at
// row at(p). The last one reaches back when it would leave the n rows of a column.
template <class T, class Work>
void in_pieces(int64_t rows, int64_t n, const Work& work) {
  constexpr int several = 4, step = Vec<T>::lanes;
  for (int64_t i = 0; i < rows; i += several * step)
    with_constant<1, several>(
        std::min<int64_t>(several, (rows - i + step - 1) / step),
        [&](auto P) { work(P, [=](int p) { return std::min(i + p * step, n - step); }); });
}

// Returns info: with a pivot that is zero, A stays as it is. `old` holds a column. There are at
// least as many rows as a register has lanes. A piece of a column stays in registers while the
// others join it.
template <class Rounding, class T>
[[gnu::flatten]] int64_t invert(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* old) {
  using V = Vec<T>;
  constexpr int64_t step = V::lanes;
  const auto first = [](int64_t rows) { return first_rows<T, 4 * V::lanes>(rows); };
  if (const int64_t info = zero_pivot(n, a, lda)) return info;
  // inv(U), column by column from the left.
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda;
    std::copy_n(column, j, old);
    column[j] = Rounding::reciprocal(column[j]);
    const V inverse = splat<V>(column[j]);
    in_pieces<T>(j, n, [&]<int P>(Constant<P>, auto at) {
      V sum[P] = {};
      int64_t k = at(0);
#pragma GCC unroll 5
      for (int q = 0; q <= P; ++q)  // row k is in register q, or behind all
        for (const int64_t end = q < P ? std::min(at(q) + step, j) : j; k < end; ++k) {
          const V factor = splat<V>(old[k]), diagonal = splat<V>(a[k * (lda + 1)]);
          EACH(p, P) {
            const V other = load<V>(a + k * lda + at(p));
            if (p < q) {
              sum[p] = Rounding::add(sum[p], factor, other);
            } else if (p <= q + (p == P - 1)) {  // the last one may reach back
              const auto above = first(k - at(p)), begun = first(k + 1 - at(p));
              const V x = select(begun, other, diagonal);  // rows that wait repeat the next one
              sum[p] = select(above, Rounding::add(sum[p], factor, x),
                              select(begun, Rounding::product(factor, x), sum[p]));
            }
          }
        }
      EACH(p, P)
        store_partial(column + at(p), Rounding::negated_product(sum[p], inverse), j - at(p));
    });
  }
  // inv(U) * inv(L), from the right.
  for (int64_t j = n - 2; j >= 0; --j) {
    T* const column = a + j * lda;
    std::copy_n(column, n, old);
    in_pieces<T>(n, n, [&]<int P>(Constant<P>, auto at) {
      V sum[P];
      // Only a later piece can reach back to rows that are done; the copy was just written.
      const T* const start = at(0) == 0 ? column : old;
      EACH(p, P)
        sum[p] =
            select(first(std::clamp<int64_t>(j + 1 - at(p), 0, step)), load<V>(start + at(p)), V{});
      for (int64_t k = j + 1; k < n; ++k)
        EACH(p, P)
          sum[p] = Rounding::subtract(sum[p], splat<V>(old[k]), load<V>(a + k * lda + at(p)));
      EACH(p, P) store(column + at(p), sum[p]);
    });
  }
  exchange_columns(n, a, lda, ipiv);
  return 0;
}

// Column j of inv(U), from the columns of it before. Row k ends in register `last`.
template <class Rounding, class T, int rows, int parts>
inline void invert_upper(int64_t j, const T* a, int64_t lda, Vec<T> (&x)[rows][parts]) {
  using V = Vec<T>;
  constexpr int64_t lanes = V::lanes;
  const auto before = [](int64_t row, int part) {
    return first_rows<T, parts * lanes>(row - part * lanes);
  };
  V sum[parts] = {};
  EACH(last, parts)
    for (int64_t k = last * lanes; k < std::min(j, (last + 1) * lanes); ++k) {
      const V factor = splat<V>(a[j * lda + k]);
      EACH(p, last) sum[p] = Rounding::add(sum[p], factor, x[k][p]);
      sum[last] = select(before(k, last), Rounding::add(sum[last], factor, x[k][last]),
                         select(before(k + 1, last), Rounding::product(factor, x[k][last]), V{}));
    }
  const V inverse = splat<V>(Rounding::reciprocal(a[j * (lda + 1)]));
  EACH(p, parts)
    x[j][p] = select(before(j, p), Rounding::negated_product(sum[p], inverse),
                     select(before(j + 1, p), inverse, V{}));
}

// Column j of inv(U) * inv(L), from the columns of it behind.
template <class Rounding, class T, int rows, int parts>
inline void multiply_by_inverse(int64_t j, int64_t n, T* a, int64_t lda, Vec<T> (&x)[rows][parts]) {
  using V = Vec<T>;
  V sum[parts];
  EACH(p, parts) sum[p] = x[j][p];
  for (int64_t k = j + 1; k < n; ++k)
    EACH(p, parts) sum[p] = Rounding::subtract(sum[p], splat<V>(a[j * lda + k]), x[k][p]);
  EACH(p, parts) {
    x[j][p] = sum[p];
    const int64_t first = p * V::lanes;
    if (first < n) store_partial(a + j * lda + first, sum[p], n - first);
  }
}

// The same where a few registers, `parts`, hold a column. The inverse grows beside A, in whole
// registers: so no column has to wait for parts of the one before.
template <class Rounding, int parts, class Order, class T>
[[gnu::flatten]] int64_t invert_beside(Order n, T* a, int64_t lda, const int64_t* ipiv) {
  constexpr int fixed = constant_size<Order>, lanes = Vec<T>::lanes;
  if (const int64_t info = zero_pivot(n, a, lda)) return info;
  Vec<T> x[parts * lanes][parts];
  if constexpr (fixed > 0) {
    EACH(j, fixed) invert_upper<Rounding>(j, a, lda, x);
    EACH(j, fixed) multiply_by_inverse<Rounding>(fixed - 1 - j, n, a, lda, x);
  } else {
    for (int64_t j = 0; j < n; ++j) invert_upper<Rounding>(j, a, lda, x);
    for (int64_t j = n; j-- > 0;) multiply_by_inverse<Rounding>(j, n, a, lda, x);
  }
  exchange_columns(n, a, lda, ipiv);
  return 0;
}

}  // namespace qel::lapack
