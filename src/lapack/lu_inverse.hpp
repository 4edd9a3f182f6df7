#pragma once

// Inverses from the factors of P * L * U or L * U.

#include <algorithm>
#include <array>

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

// Returns info: the first column, counted from 1, whose pivot is zero; then A stays as it is.
// `old` holds a column. There are at least as many rows as a register has lanes. A piece of a
// column stays in registers while the others join it.
template <class Rounding, class T>
[[gnu::flatten]] int64_t invert(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* old) {
  using V = Vec<T>;
  constexpr int64_t step = V::lanes;
  const auto first = [](int64_t rows) { return first_rows<T, 4 * V::lanes>(rows); };
  // A column as it was. A single piece is read before it is written.
  const auto kept = [=](int64_t rows, const T* column) {
    return n <= 4 * step ? column : std::copy_n(column, rows, old) - rows;
  };
  for (int64_t j = 0; j < n; ++j)
    if (is_zero(a[j * lda + j])) return j + 1;
  // inv(U), column by column from the left.
  for (int64_t j = 0; j < n; ++j) {
    T* const column = a + j * lda;
    const T* const factors = kept(j, column);
    column[j] = Rounding::reciprocal(column[j]);
    const V inverse = splat<V>(column[j]);
    in_pieces<T>(j, n, [&]<int P>(std::integral_constant<int, P>, auto at) {
      V sum[P] = {};
      int64_t k = at(0);
#pragma GCC unroll 5
      for (int q = 0; q <= P; ++q)  // row k is in register q, or behind all
        for (const int64_t end = q < P ? std::min(at(q) + step, j) : j; k < end; ++k) {
          const V factor = splat<V>(factors[k]), diagonal = splat<V>(a[k * (lda + 1)]);
#pragma GCC unroll 4
          for (int p = 0; p < P; ++p) {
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
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p)
        store_partial(column + at(p), Rounding::negated_product(sum[p], inverse), j - at(p));
    });
  }
  // inv(U) * inv(L), from the right.
  for (int64_t j = n - 2; j >= 0; --j) {
    T* const column = a + j * lda;
    const T* const factors = kept(n, column);
    in_pieces<T>(n, n, [&]<int P>(std::integral_constant<int, P>, auto at) {
      V sum[P];
      // Only a later piece can reach back to rows that are done; the copy was just written.
      const T* const start = at(0) == 0 ? column : factors;
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p)
        sum[p] =
            select(first(std::clamp<int64_t>(j + 1 - at(p), 0, step)), load<V>(start + at(p)), V{});
      for (int64_t k = j + 1; k < n; ++k)
#pragma GCC unroll 4
        for (int p = 0; p < P; ++p)
          sum[p] = Rounding::subtract(sum[p], splat<V>(factors[k]), load<V>(a + k * lda + at(p)));
#pragma GCC unroll 4
      for (int p = 0; p < P; ++p) store(column + at(p), sum[p]);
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
