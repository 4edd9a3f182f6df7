#pragma once

// Solutions from the factors of P * L * U.

#include <algorithm>

#include "lapack/common.hpp"
#include "simd/lane_sum.hpp"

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

// b - sum of op(a[k]) * x[k]: whole groups are summed first, the rest is subtracted one by one.
template <int partial, bool in_registers, bool conjugated, class T>
[[gnu::always_inline]] inline T subtract_product(int64_t n, T b, const T* a, const T* x) {
  const auto factor = [](auto v) { return conjugated ? conj(v) : v; };
  const int64_t whole = partial > 1 ? n / partial * partial : 0;
  if (whole > 0) {
    if constexpr (in_registers) {
      T sums[partial] = {};
#pragma GCC unroll 8
      for (int64_t k = 0; k < whole; ++k)
        sums[k % partial] = add_product<true>(sums[k % partial], factor(a[k]), x[k]);
#pragma GCC unroll 4
      for (int half = partial / 2; half > 0; half /= 2)
#pragma GCC unroll 4
        for (int l = 0; l < half; ++l) sums[l] = sums[l] + sums[l + half];
      b = b - sums[0];
    } else {
      constexpr int lanes = std::min<int>(partial, Vec<T>::lanes);
      b = b - lane_sum<plan({partial / lanes, lanes, partial, fused})>(
                  whole, T{}, [&]<class V>(int64_t i) {
                    return Factors<V>{factor(load<V>(a + i)), load<V>(x + i)};
                  });
    }
  }
#pragma GCC unroll 8
  for (int64_t k = whole; k < n; ++k) b = add_product<true>(b, -factor(a[k]), x[k]);
  return b;
}

template <class T>
[[gnu::always_inline]] inline void exchange(int64_t i, int64_t p, T* x) {
  if (p != i) std::swap(x[i], x[p]);
}

// Calls work with a column of B; for a fixed order, with a copy that lives in registers.
template <class T, class Order, class Work>
[[gnu::always_inline]] inline void with_column(Order, T* b, Work work) {
  constexpr int64_t fixed = constant_size<Order>;
  if constexpr (fixed > 0) {
    T x[fixed];
#pragma GCC unroll 8
    for (int64_t i = 0; i < fixed; ++i) one_by_one(), x[i] = b[i];
    work(x);
#pragma GCC unroll 8
    for (int64_t i = 0; i < fixed; ++i) one_by_one(), b[i] = x[i];
  } else {
    work(b);
  }
}

// B = inv(A) * B.
template <class T, class Order>
void solve(Order order, int64_t columns, const T* a, int64_t lda, const int64_t* ipiv, T* b,
           int64_t ldb) {
  constexpr bool in_registers = constant_size<Order> != 0;
  const int64_t n = order;
  for (int64_t j = 0; j < columns; ++j, b += ldb) {
#pragma GCC unroll 8
    for (int64_t i = 0; i < n; ++i) exchange(i, ipiv[i] - 1, b);
    with_column(
        order, b, [=](T * x) __attribute__((always_inline)) {
#pragma GCC unroll 8
          for (int64_t k = 0; k < n; ++k)
            subtract_scaled<in_registers>(n - k - 1, x[k], a + k * lda + k + 1, x + k + 1);
#pragma GCC unroll 8
          for (int64_t k = n - 1; k >= 0; --k) {
            x[k] = SmithDivisor<T>(a[k * lda + k], Tie::imaginary).quotient(x[k]);
            subtract_scaled<in_registers>(k, x[k], a + k * lda, x);
          }
        });
  }
}

// B = inv(A^T) * B, or inv(A^H) * B.
template <bool conjugated, class T, class Order>
void solve_transposed(Order order, int64_t columns, const T* a, int64_t lda, const int64_t* ipiv,
                      T* b, int64_t ldb) {
  constexpr bool in_registers = constant_size<Order> != 0;
  constexpr int partial = partial_sums<T>(constant_size<Order>);
  const int64_t n = order;
  for (int64_t j = 0; j < columns; ++j, b += ldb) {
    with_column(
        order, b, [=](T * x) __attribute__((always_inline)) {
#pragma GCC unroll 8
          for (int64_t i = 0; i < n; ++i) {
            const T* const u = a + i * lda;
            const T pivot = conjugated ? conj(u[i]) : u[i];
            x[i] =
                SmithDivisor<T>(pivot, Tie::imaginary)
                    .quotient(subtract_product<partial, in_registers, conjugated>(i, x[i], u, x));
          }
#pragma GCC unroll 8
          for (int64_t i = n - 1; i >= 0; --i)
            x[i] = subtract_product<partial, in_registers, conjugated>(
                n - i - 1, x[i], a + i * lda + i + 1, x + i + 1);
        });
#pragma GCC unroll 8
    for (int64_t i = n - 1; i >= 0; --i) exchange(i, ipiv[i] - 1, b);
  }
}

}  // namespace qel::lapack
