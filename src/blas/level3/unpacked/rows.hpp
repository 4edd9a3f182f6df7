#pragma once

// What the unpacked operations are made of: loops over the rows of a column, and sums.

#include "base/options.hpp"
#include "blas/rows.hpp"
#include "simd/lane_sum.hpp"

namespace qel {

// step.operator()<V>(i) for all rows from begin to end, by whole vectors first; four
// single-precision rows at the end still make half a vector.
template <class T, class Step>
inline void each_row(int64_t begin, int64_t end, const Step& step) {
  using V = Vec<T>;
  int64_t i = begin;
  for (; i + V::lanes <= end; i += V::lanes) step.template operator()<V>(i);
  if constexpr (V::lanes == 8)
    if (i + 4 <= end) {
      step.template operator()<Vec<T, 4>>(i);
      i += 4;
    }
  for (; i < end; ++i) step.template operator()<T>(i);
}

// Elements that lie `step` apart, conjugated if told: a row or column of op(A).
template <class T>
struct Line {
  const T* at;
  int64_t step = 1;
  bool conjugated = false;

  template <class V>
  V get(int64_t i) const {
    V x;
    if constexpr (lanes<V> == 1) {
      x = at[i * step];
    } else if (step == 1) {
      x = load<V>(at + i);
    } else {
      constexpr int parts = V::reals / V::lanes;
      const Real<T>* const from = reinterpret_cast<const Real<T>*>(at + i * step);
      for (int r = 0; r < V::reals; ++r) x.v[r] = from[r / parts * step * parts + r % parts];
    }
    return conjugated ? conj(x) : x;
  }
  T operator[](int64_t i) const { return get<T>(i); }
  // One element in all lanes.
  template <class V>
  V repeated(int64_t i) const {
    const V x = splat<V>(at[i * step]);
    return conjugated ? conj(x) : x;
  }
};

// In complex products of a column with one factor, the factor leads in the first rows and the
// elements of the column in the others. Here: in how many whole groups of rows the factor leads.
template <class T>
constexpr int64_t led_rows(int64_t rows, int group = 1) {
  return std::same_as<T, ComplexDouble> ? 0 : rows / group * group;
}

// y += factor * x.
template <class T>
inline void update(int64_t rows, T factor, const T* x, T* y, int64_t led) {
  each_row<T>(0, led, [&]<class V>(int64_t i) {
    store(y + i, add_product<true>(load<V>(y + i), splat<V>(factor), load<V>(x + i)));
  });
  each_row<T>(led, rows, [&]<class V>(int64_t i) {
    store(y + i, add_product<true>(load<V>(y + i), load<V>(x + i), splat<V>(factor)));
  });
}

// x := factor * x.
template <class T>
inline void multiply(int64_t rows, T factor, T* x, int64_t led) {
  each_row<T>(0, led,
              [&]<class V>(int64_t i) { store(x + i, mul(splat<V>(factor), load<V>(x + i))); });
  each_row<T>(led, rows,
              [&]<class V>(int64_t i) { store(x + i, mul(load<V>(x + i), splat<V>(factor))); });
}

// The rows of column j of a triangle that lie beside the diagonal.
constexpr Range beside_diagonal(Uplo uplo, int64_t j, int64_t order) {
  return uplo == Uplo::upper ? Range{0, j} : Range{j + 1, order};
}

// A finished sum, or a register of them, goes to C. A zero beta does not read C; beta = 1 still
// multiplies.
template <class V, class T>
inline void write_sum(V sum, T alpha, T beta, V& c) {
  const V product = scaled(sum, splat<V>(alpha));
  if (is_zero(beta))
    c = product;
  else if constexpr (Complex<T>)
    c = scaled(c, splat<V>(beta)) + product;
  else
    c = fma(splat<V>(beta), c, product);
}

}  // namespace qel
