#pragma once

// Elementary reflectors I - tau * v * conj(v)' of small orders.

#include <string_view>

#include "base/dispatch.hpp"
#include "blas/rows.hpp"
#include "core_api/blas.hpp"
#include "lapack/common.hpp"
#include "simd/columns.hpp"

namespace qel::lapack {

// (x, y, ...) := (x, y, ...) * H for adjacent columns and v = (1, u...). Real x is fused with
// tau * sum in full registers, the rest subtracts the rounded product.
template <class T, int others>
void reflect_columns(int64_t n, T* x, T tau, const T (&u)[others], T* const (&y)[others]) {
  in_rows(x, 0, n, [&]<class V>(int64_t i) {
    const V a = load<V>(x + i), factor = splat<V>(tau);
    V b[others], sum = a;
    for (int k = 0; k < others; ++k) {
      b[k] = load<V>(y[k] + i);
      if constexpr (Complex<T>)
        sum = sum + scaled(b[k], splat<V>(u[k]));
      else
        sum = fma(splat<V>(u[k]), b[k], sum);
    }
    const V t = scaled(sum, factor);
    store(x + i, !Complex<T> && lanes<V> == Vec<T>::lanes ? fma(-factor, sum, a) : a - t);
    for (int k = 0; k < others; ++k)
      if constexpr (Complex<T>)
        store(y[k] + i, b[k] - scaled(t, splat<V>(conj(u[k]))));
      else
        store(y[k] + i, fma(splat<V>(-u[k]), t, b[k]));
  });
}

// ---- a reflector of its full vector, from the left or the right ----

namespace detail {

// The orders in which the products of a real reflector are summed: a capital letter is the rounded
// product of that element, a small one is fused onto the sum before it, and + adds the last two
// sums.
constexpr std::string_view sum_in_registers[] = {
    "",       "A",         "Ba",          "Bac",          "Bacd",          "Bacde",
    "Bacdef", "FdGe+Cba+", "GeHf+CaDb++", "DaEc+bHfIg++", "IgJh+EcFd++Ba+"};
constexpr std::string_view sum_of_one[] = {
    "",        "A",         "Ba",          "Bac",          "CbDa+",         "Bacde",
    "EcbFda+", "EgDf+Bac+", "FhEg+AdBc++", "CeAd+bGiFh++", "HjGi+DfCe++Ba+"};

// How many sums wait before the given step.
constexpr int sums_before(std::string_view steps, size_t position) {
  int count = 0;
  for (char step : steps.substr(0, position)) count += step == '+' ? -1 : step < 'a' ? 1 : 0;
  return count;
}

template <class T, int order, class V>
inline V sum_of_products(const V (&v)[order], const V (&c)[order]) {
  if constexpr (Complex<T>) {
    V sum = mul(v[0], c[0]);
    for (int l = 1; l < order; ++l) sum = sum + mul(v[l], c[l]);
    return sum;
  } else {
    static constexpr auto steps = lanes<V> > 1 ? sum_in_registers[order] : sum_of_one[order];
    V sums[3];
    const auto take = [&](auto step, auto count) {
      if constexpr (step == '+')
        sums[count - 2] = sums[count - 2] + sums[count - 1];
      else if constexpr (step < 'a')
        sums[count] = v[step - 'A'] * c[step - 'A'];
      else
        sums[count - 1] = fma(v[step - 'a'], c[step - 'a'], sums[count - 1]);
    };
    [&]<size_t... i>(std::index_sequence<i...>) {
      (take(Constant<steps[i]>{}, Constant<sums_before(steps, i)>{}), ...);
    }
    (std::make_index_sequence<steps.size()>{});
    return sums[0];
  }
}

// A reflector of a fixed order: what elements are multiplied by for the sum, and the sum for what
// is added to each of them. Order 1 is one factor.
template <class T, int order>
struct Reflector {
  T v[order], t[order];

  Reflector(Side side, const T* from, T tau) {
    if constexpr (order == 1 && Complex<T>) {
      t[0] = T{1} - mul(conj(*from), mul(*from, tau));
    } else if constexpr (order == 1) {
      t[0] = fma(-*from, *from * tau, T{1});
    } else {
      for (int l = 0; l < order; ++l) {
        const T x = side == Side::left ? from[l] : conj(from[l]);
        v[l] = conj(x);
        t[l] = -(side == Side::left || l > 0 ? mul(tau, x) : mul(x, tau));
      }
    }
  }
};

// C := H * C for lanes<V> columns at a time of `count`, or C := C * H for as many rows, while there
// are enough. Gives how many that were.
template <class V, Side side, int order, class T>
int64_t reflect(const Reflector<T, order>& h, T* c, int64_t ldc, int64_t count) {
  V v[order], t[order];
  for (int l = 0; l < order; ++l) v[l] = splat<V>(h.v[l]), t[l] = splat<V>(h.t[l]);
  int64_t i = 0;
  for (; count - i >= lanes<V>; i += lanes<V>) {
    V x[order];
    if constexpr (side == Side::left)
      load_columns(c + i * ldc, ldc, x);
    else
      EACH(l, order) x[l] = load<V>(c + l * ldc + i);

    if constexpr (order == 1) {
      x[0] = mul(t[0], x[0]);
    } else {
      const V sum = sum_of_products<T>(v, x);
      EACH(l, order) x[l] = add_product<true>(x[l], t[l], sum);
    }

    if constexpr (side == Side::left)
      store_columns(c + i * ldc, ldc, x);
    else
      EACH(l, order) store(c + l * ldc + i, x[l]);
  }
  return i;
}
template <Side side, int order, class T>
void reflect(const T* v, T tau, T* c, int64_t ldc, int64_t count) {
  const Reflector<T, order> h(side, v, tau);
  if constexpr (order == 1 && Complex<T> && side == Side::left)
    if (count > 0 && count % 2) {  // the one column that leads the product itself
      --count;
      c[count * ldc] = mul(c[count * ldc], h.t[0]);
    }
  const int64_t done = reflect<Vec<T>, side>(h, c, ldc, count);
  reflect<T, side>(h, c + done * (side == Side::left ? ldc : 1), ldc, count - done);
}

}  // namespace detail

// C := H * C or C * H. Orders without code of their own are left to two routines of the core
// library, which alone need the work array.
template <class T, class Gemv, class Ger>
void apply_reflector(Side side, int64_t m, int64_t n, const T* v, T tau, T* c, int64_t ldc, T* work,
                     const Gemv& gemv, const Ger& ger) {
  if (is_zero(tau)) return;
  constexpr int largest_left = Complex<T> ? 10 : 8, largest_right = Complex<T> ? 2 : 10;
  const bool left = side == Side::left;
  const int64_t order = left ? m : n;
  if (order < 1 || order > (left ? largest_left : largest_right)) {
    const T one{1}, zero{}, factor = -tau;
    const int64_t adjacent = 1;
    const char* const op = !left        ? "No transpose"
                           : Complex<T> ? "Conjugate transpose"
                                        : "Transpose";
    gemv(op, &m, &n, &one, c, &ldc, v, &adjacent, &zero, work, &adjacent);
    ger(&m, &n, &factor, left ? v : work, &adjacent, left ? work : v, &adjacent, c, &ldc);
  } else if (left) {
    with_constant<1, largest_left>(
        order, [=]<int k>(Constant<k>) { detail::reflect<Side::left, k>(v, tau, c, ldc, n); });
  } else {
    with_constant<1, largest_right>(
        order, [=]<int k>(Constant<k>) { detail::reflect<Side::right, k>(v, tau, c, ldc, m); });
  }
}

}  // namespace qel::lapack
