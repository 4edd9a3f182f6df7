/*
 * Multiplies rows of a matrix by two overlapping reflectors while going over the columns twice,
 * once for sums and once for the update. reflect_pairwise builds one ReflectorPair, including the
 * coupling of both vectors, and passes it to reflect_rows for batches of vectors and to
 * reflect_row for the rows left. Both take their two sums from the untouched row, turn them into
 * two weights and only then write. The second reflector must act on what the first leaves; the
 * coupling term accounts for that without a pass in between. The kernels round differently, so the
 * batch a row falls into can change its last bits.
 */
#pragma once

// Two elementary reflectors of order n on the rows of n + 1 columns, in one sweep: the first acts
// on columns 1 to n, the second, after it, on columns 0 to n - 1. Their vectors begin with a one,
// in whose place the factor tau is stored.

#include "lapack/common.hpp"

namespace qel::lapack {

template <class T>
struct ReflectorPair {
  // At least 2: second[1] is read, and columns 0, 1 and n are handled outside the loops over
  // columns 2 to n - 1.
  int64_t n;
  // Not owned. Element 0 of each holds tau, so the column that meets the one is added without a
  // product.
  const T *first, *second;  // what column k meets: first[k - 1] and second[k]
  // The vectors overlap in columns 1 to n - 1. For n = 3 and real elements this is second[1] +
  // first[1] * second[2].
  T coupling;               // conj(first)' * second
};

namespace detail {

template <class V>
inline V add_plain(V sum, V x, V y) {
  // Real elements are rounded once, complex ones after the product and again after the sum.
  if constexpr (V::lanes == V::reals)
    return fma(x, y, sum);
  else
    return sum + rounded_product(x, y);
}

// What couples the reflectors in the update of a row: -conj(tau2) * coupling.
inline double coupling_factor(const ReflectorPair<double>& h, bool) {
  return -(h.second[0] * h.coupling);
}
inline ComplexDouble coupling_factor(const ReflectorPair<ComplexDouble>& h, bool fused) {
  const ComplexDouble tau = h.second[0], d = h.coupling;
  // The flag changes only the rounding of the imaginary part: fused, one of its two products
  // enters exactly.
  return {fma(-d.re, tau.re, -(d.im * tau.im)),
          fused ? fma(tau.im, d.re, -(tau.re * d.im)) : tau.im * d.re - tau.re * d.im};
}

// Rows enough for some vectors: their products with both reflectors, then the update.
template <int vectors, class T>
void reflect_rows(const ReflectorPair<T>& h, T* a, int64_t lda) {
  using V = Vec<T>;
  const T *const first = h.first, *const second = h.second;
  const auto row = [=](int64_t column, int v) { return a + column * lda + v * V::lanes; };
  const auto each = [](auto work) {
    EACH(v, vectors) work(v);
  };

  V sum1[vectors], sum2[vectors];
  // Column 1 meets the one of the first reflector and column 0 that of the second, so both start
  // the sums as they are.
  each([&](int v) {
    sum1[v] = load<V>(row(1, v));
    sum2[v] = add_plain(load<V>(row(0, v)), sum1[v], splat<V>(second[1]));
  });
  for (int64_t k = 2; k < h.n; ++k) {
    const V y1 = splat<V>(first[k - 1]), y2 = splat<V>(second[k]);
    each([&](int v) {
      const V x = load<V>(row(k, v));
      sum1[v] = add_plain(sum1[v], x, y1);
      sum2[v] = add_plain(sum2[v], x, y2);
    });
  }
  const V last = splat<V>(first[h.n - 1]);
  const V tau1 = splat<V>(-conj(first[0])), tau2 = splat<V>(-conj(second[0]));
  // Batches of four or more vectors take the factor with both products rounded, smaller ones the
  // fused form; real elements ignore the flag.
  const V factor = splat<V>(coupling_factor(h, vectors < 4));
  // From here on sum1 and sum2 hold the weights of the update, w1 = -conj(tau1) * sum1 and w2 =
  // -conj(tau2) * (sum2 + w1 * coupling). Hence sum1 has to be finished first.
  each([&](int v) {
    sum1[v] = rounded_product(tau1, add_plain(sum1[v], load<V>(row(h.n, v)), last));
    sum2[v] = add_plain(rounded_product(tau2, sum2[v]), sum1[v], factor);
  });

  // Nothing is stored before this point, as both sums need the old elements. Column 0 takes only
  // w2 and column n only w1.
  each([&](int v) {
    store(row(0, v), load<V>(row(0, v)) + sum2[v]);
    store(row(1, v), add_plain(load<V>(row(1, v)) + sum1[v], sum2[v], splat<V>(conj(second[1]))));
    store(row(h.n, v), add_plain(load<V>(row(h.n, v)), sum1[v], conj(last)));
  });
  for (int64_t k = 2; k < h.n; ++k) {
    const V y1 = splat<V>(conj(first[k - 1])), y2 = splat<V>(conj(second[k]));
    each([&](int v) {
      store(row(k, v), add_plain(add_plain(load<V>(row(k, v)), sum1[v], y1), sum2[v], y2));
    });
  }
}

// ---- a row that is left over has roundings of its own ----

inline void reflect_row(const ReflectorPair<double>& h, double* a, int64_t lda) {
  using V = Vec<double>;
  const auto [n, first, second, coupling] = h;
  double sum1 = a[lda], sum2 = fma(sum1, second[1], a[0]);
  int64_t k = 2;
  // For n = 8, columns 2 to 5 form a group, then 7 and 6 follow one by one, from the last back.
  for (; n - k >= 4; k += 4) {
    const V x{V::Native{a[k * lda], a[(k + 1) * lda], a[(k + 2) * lda], a[(k + 3) * lda]}};
    sum1 += sum_halves(x * load<V>(first + k - 1));
    sum2 += sum_halves(x * load<V>(second + k));
  }
  for (int64_t rest = n - 1; rest >= k; --rest) {
    sum1 = fma(a[rest * lda], first[rest - 1], sum1);
    sum2 = fma(a[rest * lda], second[rest], sum2);
  }
  sum1 = fma(first[n - 1], a[n * lda], sum1);

  const double w1 = -(first[0] * sum1);
  const double w2 = fma(w1, coupling_factor(h, true), -(second[0] * sum2));
  a[0] += w2;
  a[lda] = fma(w2, second[1], a[lda] + w1);
  // From order 67 on, the product with w1 is rounded by itself and x is added last, three
  // roundings instead of two.
  const bool separately = n >= 67;
  for (k = 2; k < n; ++k) {
    double& x = a[k * lda];
    x = separately ? fma(w2, second[k], w1 * first[k - 1]) + x
                   : fma(w2, second[k], fma(w1, first[k - 1], x));
  }
  a[n * lda] = fma(w1, first[n - 1], a[n * lda]);
}

// sum + x * y, product by product.
inline void add_products(ComplexDouble& sum, ComplexDouble x, ComplexDouble y) {
  sum = {sum.re + x.re * y.re - x.im * y.im, sum.im + x.re * y.im + x.im * y.re};
}
inline ComplexDouble sum_halves(const ComplexDouble (&lane)[4]) {
  return (lane[0] + lane[2]) + (lane[1] + lane[3]);
}

inline void reflect_row(const ReflectorPair<ComplexDouble>& h, ComplexDouble* a, int64_t lda) {
  using T = ComplexDouble;
  const auto [n, first, second, coupling] = h;
  const T tau1 = first[0], tau2 = second[0], b = second[1], last = first[n - 1];
  T &x0 = a[0], &x1 = a[lda], &xn = a[n * lda];

  T sum1 = x1;
  T sum2{fma(-x1.im, b.im, fma(x1.re, b.re, x0.re)), fma(x1.im, b.re, fma(x1.re, b.im, x0.im))};
  T lanes1[4] = {}, lanes2[4] = {};
  int64_t k = 2;
  // Term k + lane stays in its lane across groups, and sum_halves fixes the order in which the
  // lanes meet.
  for (; n - k >= 4; k += 4)
    for (int lane = 0; lane < 4; ++lane) {
      add_products(lanes1[lane], a[(k + lane) * lda], first[k + lane - 1]);
      add_products(lanes2[lane], a[(k + lane) * lda], second[k + lane]);
    }
  sum1 += sum_halves(lanes1), sum2 += sum_halves(lanes2);
  for (; k < n; ++k) {
    add_products(sum1, a[k * lda], first[k - 1]);
    add_products(sum2, a[k * lda], second[k]);
  }
  sum1 = {sum1.re + fma(last.re, xn.re, -(last.im * xn.im)),
          fma(last.im, xn.re, fma(last.re, xn.im, sum1.im))};

  const T factor = coupling_factor(h, true);
  const T w1{fma(-sum1.re, tau1.re, -(sum1.im * tau1.im)),
             fma(sum1.re, tau1.im, -(sum1.im * tau1.re))};
  // The second reflector's share, -conj(tau2) * sum2, before the coupling with w1 is added.
  const T own{fma(-sum2.re, tau2.re, -(sum2.im * tau2.im)),
              -fma(-tau2.im, sum2.re, sum2.im * tau2.re)};
  const T w2{fma(factor.re, w1.re, -(factor.im * w1.im)) + own.re,
             fma(w1.re, factor.im, fma(w1.im, factor.re, own.im))};

  x0 += w2;
  x1 = {fma(w2.re, b.re, fma(w2.im, b.im, w1.re + x1.re)),
        fma(-b.im, w2.re, fma(w2.im, b.re, w1.im + x1.im))};
  for (k = 2; k < n; ++k) {
    const T p = first[k - 1], q = second[k];
    T& x = a[k * lda];
    // x + w1 * conj(p) + w2 * conj(q). The nesting of the fused steps sets the rounding, so
    // regrouping them changes results.
    x = {fma(q.im, w2.im, fma(q.re, w2.re, fma(w1.im, p.im, fma(p.re, w1.re, x.re)))),
         fma(-w2.re, q.im, -(p.im * w1.re)) + fma(w2.im, q.re, fma(p.re, w1.im, x.im))};
  }
  xn = {fma(w1.re, last.re, fma(w1.im, last.im, xn.re)),
        fma(w1.im, last.re, -(last.im * w1.re)) + xn.im};
}

// conj(first)' * second: whole groups of four terms in lanes, then what the one meets, then the
// rest.
inline double coupling(int64_t n, const double* first, const double* second) {
  using V = Vec<double>;
  V lanes{};
  int64_t k = 1;
  // Stops at first[n - 2] and second[n - 1]: for n = 8, terms 1 to 4 go in lanes, 5 and 6 singly.
  for (; n - 1 - k >= 4; k += 4) lanes += load<V>(first + k) * load<V>(second + k + 1);
  double sum = sum_halves(lanes) + second[1];
  for (; k < n - 1; ++k) sum += first[k] * second[k + 1];
  return sum;
}
inline ComplexDouble coupling(int64_t n, const ComplexDouble* first, const ComplexDouble* second) {
  ComplexDouble lanes[4] = {};
  int64_t k = 1;
  for (; n - 1 - k >= 4; k += 4)
    for (int lane = 0; lane < 4; ++lane) {
      const ComplexDouble p = first[k + lane], q = second[k + lane + 1];
      lanes[lane] = {lanes[lane].re + p.re * q.re + p.im * q.im,
                     lanes[lane].im + p.re * q.im - p.im * q.re};
    }
  ComplexDouble sum = sum_halves(lanes) + second[1];
  for (; k < n - 1; ++k) {
    const ComplexDouble p = first[k], q = second[k + 1];
    sum = {fma(p.re, q.re, sum.re) + p.im * q.im, fma(p.re, q.im, sum.im) - p.im * q.re};
  }
  return sum;
}

}  // namespace detail

// A := A * conj(H1)' * conj(H2)' for m rows. Reflectors of an order below 2 have no columns to
// meet.
template <class T>
void reflect_pairwise(int64_t m, int64_t n, const T* v, int64_t ldv, T* a, int64_t lda) {
  if (n < 2) return;
  const T* const second = v + ldv;
  const ReflectorPair<T> h{n, v, second, detail::coupling(n, v, second)};
  constexpr int64_t width = Vec<T>::lanes;
  int64_t i = 0;
  // Each size runs until too few rows remain. With four doubles to a vector, m = 47 gives 24, 16
  // and 4 rows, and three go singly.
  const auto take = [&]<int vectors>(Constant<vectors>) {
    for (; m - i >= vectors * width; i += vectors * width)
      detail::reflect_rows<vectors>(h, a + i, lda);
  };
  if constexpr (Complex<T>) {
    take(Constant<4>{});
    take(Constant<2>{});
  } else {
    take(Constant<6>{});
    take(Constant<4>{});
    take(Constant<1>{});
  }
  for (; i < m; ++i) detail::reflect_row(h, a + i, lda);
}

}  // namespace qel::lapack
