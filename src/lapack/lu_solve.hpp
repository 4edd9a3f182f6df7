#pragma once

// Solutions from the factors of P * L * U.

#include <algorithm>

#include "lapack/common.hpp"
#include "simd/columns.hpp"

namespace qel::lapack {

// Partial sums of the inner products for a system of a given order, 0 for a large one, combined
// half onto half. Only single complex precision has to have them in small systems, where they do
// not pay.
template <class T>
constexpr int partial_sums(int64_t order) {
  if (order == 0 || order > 7) return 8;
  if (!std::same_as<T, ComplexFloat>) return 1;
  return order > 4 ? 4 : order > 2 ? 2 : 1;
}

// b - sum of op(a[k]) * x[k]: whole groups are summed first, the rest is subtracted one by one. E
// is T, or a register with elements of several columns.
template <int partial, bool in_registers, bool conjugated, class T, class E>
[[gnu::always_inline]] inline E subtract_product(int64_t n, E b, const T* a, const E* x) {
  const auto factor = [](auto v) { return conjugated ? conj(v) : v; };
  const int64_t whole = partial > 1 ? n / partial * partial : 0;
  if (whole > 0) {
    if constexpr (in_registers || !std::same_as<E, T>) {
      E sums[partial] = {};
      for (int64_t k = 0; k < whole; k += partial)
        EACH(l, partial) sums[l] = add_product<true>(sums[l], splat<E>(factor(a[k + l])), x[k + l]);
      // One column has the sums in registers, which are added as neighbours: (0+1)+(2+3).
      constexpr bool in_pairs = std::same_as<T, ComplexDouble> && !in_registers;
#pragma GCC unroll 3
      for (int gap : {in_pairs ? 2 : partial / 2, in_pairs ? 4 : partial / 4, partial / 8})
#pragma GCC unroll 8
        for (int l = 0; l + gap < partial; ++l)
          if (gap > 0 && !(l & gap)) sums[l] = sums[l] + sums[l + gap];
      b = b - sums[0];
    } else {
      constexpr int lanes = std::min<int>(partial, Vec<T>::lanes);
      b = b - lane_sum<plan({.accumulators = partial / lanes, .lanes = lanes, .fused = fused})>(
                  whole, T{}, [&]<class V>(int64_t i) {
                    return Factors<V>{factor(load<V>(a + i)), load<V>(x + i)};
                  });
    }
  }
#pragma GCC unroll 8
  for (int64_t k = whole; k < n; ++k) b = add_product<true>(b, splat<E>(-factor(a[k])), x[k]);
  return b;
}

// x = inv(L * U) * x of a fixed order.
template <class Order, class T, class E>
[[gnu::always_inline]] inline void substitute(Order order, const T* a, int64_t lda, E* x) {
  const int64_t n = order;
#pragma GCC unroll 8
  for (int64_t k = 0; k < n; ++k)
    subtract_scaled<true>(n - k - 1, x[k], a + k * lda + k + 1, x + k + 1);
#pragma GCC unroll 8
  for (int64_t k = n - 1; k >= 0; --k) {
    x[k] = SmithDivisor<T>(a[k * lda + k], Tie::imaginary).quotient(x[k]);
    subtract_scaled<true>(k, x[k], a + k * lda, x);
  }
}

// y -= sum of a[s * lda] * x[s], in that order.
template <int count, class T, class E>
[[gnu::always_inline]] inline void subtract_columns(int64_t n, const E* x, const T* a, int64_t lda,
                                                    E* y) {
  using V = Vec<T>;
  E factor[count];
  EACH(s, count) factor[s] = -x[s];
  int64_t i = 0;
  if constexpr (std::same_as<E, T>) {
    V factors[count];
    EACH(s, count) factors[s] = splat<V>(factor[s]);
    for (; i + V::lanes <= n; i += V::lanes) {
      V sum = load<V>(y + i);
      EACH(s, count) sum = add_product<true>(sum, factors[s], load<V>(a + s * lda + i));
      store(y + i, sum);
    }
  }
  for (; i < n; ++i) {
    E sum = y[i];
    EACH(s, count) sum = add_product<true>(sum, factor[s], splat<E>(a[s * lda + i]));
    y[i] = sum;
  }
}

// x = inv(L * U) * x of any order. Four unknowns at a time leave the others, which are read and
// written less often so.
template <class T, class E>
[[gnu::always_inline]] inline void substitute(int64_t n, const T* a, int64_t lda, E* x) {
  const auto forwards = [&]<int count>(Constant<count>, int64_t k) {
    const T* const l = a + k * (lda + 1);
    EACH(s, count)
      subtract_scaled<true>(count - s - 1, x[k + s], l + s * lda + s + 1, x + k + s + 1);
    subtract_columns<count>(n - k - count, x + k, l + count, lda, x + k + count);
  };
  const auto backwards = [&]<int count>(Constant<count>, int64_t end) {
    const int64_t first = end - count;
    E done[count];
    EACH(s, count) {
      const int64_t k = end - 1 - s;
      x[k] = SmithDivisor<T>(a[k * lda + k], Tie::imaginary).quotient(x[k]);
      subtract_scaled<true>(k - first, x[k], a + k * lda + first, x + first);
      done[s] = x[k];
    }
    subtract_columns<count>(first, done, a + (end - 1) * lda, -lda, x);
  };
  constexpr Constant<4> several;
  constexpr Constant<1> one;
  int64_t k = 0;
  for (; k + several <= n; k += several) forwards(several, k);
  for (; k < n; ++k) forwards(one, k);
  for (; k >= several; k -= several) backwards(several, k);
  for (; k > 0; --k) backwards(one, k);
}

// x = inv((L * U)^T) * x, or inv((L * U)^H) * x
template <bool conjugated, class Order, class T, class E>
[[gnu::always_inline]] inline void substitute_transposed(Order order, const T* a, int64_t lda,
                                                         E* x) {
  constexpr bool in_registers = constant_size<Order> != 0;
  constexpr int partial = partial_sums<T>(constant_size<Order>);
  const int64_t n = order;
#pragma GCC unroll 8
  for (int64_t i = 0; i < n; ++i) {
    const T* const u = a + i * lda;
    const T pivot = conjugated ? conj(u[i]) : u[i];
    x[i] = SmithDivisor<T>(pivot, Tie::imaginary)
               .quotient(subtract_product<partial, in_registers, conjugated>(i, x[i], u, x));
  }
#pragma GCC unroll 8
  for (int64_t i = n - 1; i >= 0; --i)
    x[i] = subtract_product<partial, in_registers, conjugated>(n - i - 1, x[i], a + i * lda + i + 1,
                                                               x + i + 1);
}

// Calls work with x; for a fixed order, with a copy that lives in registers.
template <class E, class Order, class Work>
[[gnu::always_inline]] inline void with_copy(Order, E* x, const Work& work) {
  constexpr int64_t fixed = constant_size<Order>;
  if constexpr (fixed > 0) {
    E copy[fixed];
#pragma GCC unroll 8
    for (int64_t i = 0; i < fixed; ++i) one_by_one(), copy[i] = x[i];
    work(copy);
#pragma GCC unroll 8
    for (int64_t i = 0; i < fixed; ++i) one_by_one(), x[i] = copy[i];
  } else {
    work(x);
  }
}

// B = inv(A) * B, or the same with the transpose of A.
template <bool transposed, bool conjugated, class T, class Order>
void solve(Order order, int64_t columns, const T* a, int64_t lda, const int64_t* ipiv, T* b,
           int64_t ldb) {
  const int64_t n = order;
  const auto exchange = [=](int64_t i, auto* x) {
    if (const int64_t p = ipiv[i] - 1; p != i) std::swap(x[i], x[p]);
  };
  const auto solve_columns = [=](auto* x) {
    if (!transposed)
#pragma GCC unroll 8
      for (int64_t i = 0; i < n; ++i) exchange(i, x);
    with_copy(
        order, x, [=](auto* x) __attribute__((always_inline)) {
          if constexpr (transposed)
            substitute_transposed<conjugated>(order, a, lda, x);
          else
            substitute(order, a, lda, x);
        });
    if (transposed)
#pragma GCC unroll 8
      for (int64_t i = n - 1; i >= 0; --i) exchange(i, x);
  };
  // Several columns share registers if an array holds their rows. A few long ones are faster alone.
  using V = Vec<T>;
  constexpr int64_t fixed = constant_size<Order>, most = fixed > 0 ? fixed : 1024;
  constexpr bool pays = fixed == 0 || fixed >= (Complex<T> ? 2 : 5);
  const int64_t few = transposed || n <= 256 ? 1 : V::lanes / 2;
  if (pays && n <= most)
    for (; columns > few; columns -= V::lanes, b += V::lanes * ldb) {
      const int together = std::min<int64_t>(columns, V::lanes);
      V x[most];
      load_columns(int(n), b, ldb, together, x);
      solve_columns(x);
      store_columns(int(n), b, ldb, together, x);
    }
  for (; columns > 0; --columns, b += ldb) solve_columns(b);
}

}  // namespace qel::lapack
