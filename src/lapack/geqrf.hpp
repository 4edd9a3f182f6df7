#pragma once

// QR factorisations of small matrices by elementary reflectors H = I - tau * v * v^H, v(0) = 1, one
// column at a time.

#include <algorithm>
#include <cmath>
#include <tuple>

#include "lapack/common.hpp"
#include "simd/lane_sum.hpp"
#include "simd/transpose.hpp"

namespace qel::lapack {

// The norm of alpha and the n elements of x behind it.
template <class T>
inline Real<T> column_norm(T alpha, int64_t n, const T* x) {
  using R = Real<T>;
  constexpr bool fused = !std::same_as<T, float>;
  constexpr int parts = sizeof(T) / sizeof(R);
  const R rest = scaled_norm<fused>(n * parts, reinterpret_cast<const R*>(x));
  if constexpr (Complex<T>) {
    const R large = std::max({std::fabs(alpha.re), std::fabs(alpha.im), rest});
    const auto square = [&](R part) { return part / large * (part / large); };
    return large * std::sqrt(square(alpha.re) + square(alpha.im) + square(rest));
  } else {
    return lapy2<fused>(alpha, rest);
  }
}

// How the real part of conj(b) * v enters its sum: both products fused with it, one fused with the
// other and then added, or both rounded and added in turn.
enum class Fusion { full, half, none };

template <Fusion fusion, class V>
struct ConjugateTerm {
  V v, b;
};
template <bool, Fusion fusion, class V>
inline V add_term(V sum, ConjugateTerm<fusion, V> f) {
  const V re = real_parts(f.b), im = imaginary_parts(f.b), v = swap_parts(f.v);
  const V by_im = multiply_parts(im, v), imaginary = sum + fma(re, f.v, -by_im);
  if constexpr (fusion == Fusion::full)
    return join_parts(fma(im, v, fma(re, f.v, sum)), imaginary);
  else if constexpr (fusion == Fusion::half)
    return join_parts(sum + fma(re, f.v, by_im), imaginary);
  else
    return join_parts(sum + multiply_parts(re, f.v) + by_im, imaginary);
}

// Adds multiples of v to a few columns of n rows.
template <int columns, class T>
inline void add_multiples(int64_t n, const T* v, const T* factor, T* b, int64_t lda) {
  in_rows(b, 0, n, [&]<class V>(int64_t i) {
    const V x = load<V>(v + i);
    EACH(c, columns) {
      T* const target = b + c * lda + i;
      const V y = load<V>(target), t = splat<V>(factor[c]);
      if constexpr (Complex<T>)
        store(target, fma(imaginary_parts(x), splat<V>(T{-factor[c].im, factor[c].re}),
                          fma(real_parts(x), t, y)));
      else
        store(target, add_product<std::same_as<T, double>>(y, x, t));
    }
  });
}

// B = H^H * B for a few columns. All of v is in memory here, its first element too.
template <int columns, bool fixed, Fusion whole, Fusion rest, class T>
inline void apply_reflector(int64_t n, const T* v, T tau, T* b, int64_t lda) {
  constexpr int lanes = Vec<T>::lanes, groups = Complex<T> && !fixed ? 2 : 1;
  constexpr SumPlan order = plan(
      {.accumulators = groups, .lanes = lanes, .fused = whole == Fusion::full ? fused : separate});
  const bool fused_last = !Complex<T> && rest == Fusion::full;
  T factor[columns] = {};
  lane_sums<order>(n - fused_last, factor, [&]<class V>(int64_t i, int c) {
    constexpr Fusion fusion = qel::lanes<V> == 1 ? rest : whole;
    const V x = load<V>(v + i), y = load<V>(b + c * lda + i);
    if constexpr (Complex<T>)
      return ConjugateTerm<fusion, V>{x, y};
    else
      return Factors<V>{x, y};
  });
  for (int c = 0; c < columns; ++c)
    if constexpr (Complex<T>) {
      const T w = factor[c];
      factor[c] = {fma(w.im, tau.im, -(tau.re * w.re)), fma(tau.re, w.im, tau.im * w.re)};
    } else {
      if (fused_last) factor[c] = fma(v[n - 1], b[c * lda + n - 1], factor[c]);
      factor[c] = -(tau * factor[c]);
    }
  add_multiples<columns>(n, v, factor, b, lda);
}

// Single precision adds up the rows in their order, for as many columns as a vector has lanes, and
// rounds every product.
inline void apply_in_order(int64_t n, int64_t columns, const float* v, float tau, float* b,
                           int64_t lda) {
  using V = Vec<float>;
  constexpr int lanes = V::lanes;
  const float* column[lanes];  // the last one stands in for those that are missing
  for (int l = 0; l < lanes; ++l) column[l] = b + std::min<int64_t>(l, columns - 1) * lda;
  V sum{};
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes) {
    V x[lanes];
    for (int l = 0; l < lanes; ++l) x[l] = load<V>(column[l] + i);
    transpose(x);
    for (int l = 0; l < lanes; ++l) sum += splat<V>(v[i + l]) * x[l];
  }
  for (; i < n; ++i) {
    V x;
    for (int l = 0; l < lanes; ++l) x.v[l] = column[l][i];
    sum += splat<V>(v[i]) * x;
  }
  float factor[lanes];
  store(factor, -(splat<V>(tau) * sum));
  if (columns >= lanes) return add_multiples<lanes>(n, v, factor, b, lda);
  for (int l = 0; l < columns; ++l) add_multiples<1>(n, v, factor + l, b + l * lda, lda);
}

// Applies a reflector to the columns behind it, or to those from c to before `end`. Whole groups of
// eight are rounded in another way than the columns left over.
template <class T>
inline void reflect(int64_t rows, int64_t columns, const T* v, T tau, T* b, int64_t lda, int64_t c,
                    int64_t end) {
  using enum Fusion;
  const int64_t whole = std::min(columns / 8 * 8, end);
  for (; c + 8 <= whole; c += 8)
    apply_reflector<8, false, full, half>(rows, v, tau, b + c * lda, lda);
  for (; c + 2 <= whole; c += 2)
    apply_reflector<2, false, full, half>(rows, v, tau, b + c * lda, lda);
  for (; c < whole; ++c) apply_reflector<1, false, full, half>(rows, v, tau, b + c * lda, lda);
  for (; c + 2 <= end; c += 2)
    apply_reflector<2, false, none, none>(rows, v, tau, b + c * lda, lda);
  for (; c < end; ++c) apply_reflector<1, false, none, none>(rows, v, tau, b + c * lda, lda);
}

// Applies some reflectors in turn to a few columns of whole groups. The pass that applies one sums
// up for the next.
template <int columns>
[[gnu::flatten]] inline void reflect_in_turn(int64_t count, int64_t rows, const double* v,
                                             const double* tau, double* b, int64_t lda) {
  constexpr SumPlan order = plan({.lanes = 4, .fused = fused});
  double sum[columns] = {}, factor[columns];
  lane_sums<order>(rows, sum, [&]<class V>(int64_t i, int c) {
    return Factors<V>{load<V>(v + i), load<V>(b + c * lda + i)};
  });
  for (;; ++tau) {
    for (int c = 0; c < columns; ++c) factor[c] = -(*tau * std::exchange(sum[c], 0));
    if (--count == 0) return add_multiples<columns>(rows, v, factor, b, lda);
    for (int c = 0; c < columns; ++c) b[c * lda] = fma(*v, factor[c], b[c * lda]);
    ++b, ++v, --rows;
    const double* const next = v + lda;
    std::tuple<Vec<double>, double> now, then;  // rows of both reflectors, which the columns share
    lane_sums<order>(rows, sum, [&]<class V>(int64_t i, int c) {
      if (c == 0) std::get<V>(now) = load<V>(v + i), std::get<V>(then) = load<V>(next + i);
      double* const target = b + c * lda + i;
      const V y = fma(std::get<V>(now), splat<V>(factor[c]), load<V>(target));
      store(target, y);
      return Factors<V>{std::get<V>(then), y};
    });
    v = next;
  }
}

// Makes eight reflectors at a time and has a few columns take all of them while they are in the
// cache, as long as that pays. Returns the number of columns done.
inline int64_t qr_panels(int64_t m, int64_t n, double* a, int64_t lda, double* tau) {
  constexpr int width = 8, together = 4, worthwhile = 48;
  int64_t done = 0;
  for (; std::min(m, n) - done >= worthwhile; done += width) {
    double* const panel = a + done * (lda + 1);
    const int64_t rows = m - done, columns = n - done;
    double diagonal[width];
    // Reflector j on the columns from c on.
    const auto apply = [&](int64_t j, int64_t c, int64_t end) {
      double* const v = panel + j * (lda + 1);
      if (tau[done + j] != 0)
        reflect(rows - j, columns - j - 1, v, tau[done + j], v + lda, lda, c - j - 1, end - j - 1);
    };
    bool all = true;
    for (int64_t j = 0; j < width; ++j) {
      double* const v = panel + j * (lda + 1);
      tau[done + j] = make_reflector(v[0], rows - j - 1, v + 1,
                                     [=] { return column_norm(v[0], rows - j - 1, v + 1); });
      all &= tau[done + j] != 0;
      diagonal[j] = std::exchange(v[0], 1);
      apply(j, j + 1, width);
    }
    int64_t c = width;
    for (; all && c + together <= columns - 7; c += together)
      reflect_in_turn<together>(width, rows, panel, tau + done, panel + c * lda, lda);
    for (int64_t j = 0; j < width; ++j) {
      apply(j, c, columns);
      panel[j * (lda + 1)] = diagonal[j];
    }
  }
  return done;
}

template <class T, class Rows, class Columns>
[[gnu::always_inline]] inline void qr(Rows m, Columns n, T* a, int64_t lda, T* tau) {
  constexpr int64_t order = constant_size<Columns>;
  const int64_t steps = std::min<int64_t>(m, n);
  int64_t j = 0;
  if constexpr (std::same_as<T, double> && order == 0) j = qr_panels(m, n, a, lda, tau);
#pragma GCC unroll 5
  for (; j < steps; ++j) {
    T* const v = a + j * (lda + 1);
    const int64_t rows = m - j, columns = n - j - 1;
    tau[j] = make_reflector(
        v[0], rows - 1, v + 1, [=] { return column_norm(v[0], rows - 1, v + 1); },
        std::same_as<T, float> || (!Complex<T> && order == 2));
    if (is_zero(tau[j])) continue;
    const T diagonal = std::exchange(v[0], T{1});
    T* b = v + lda;
    int64_t c = 0;
    if constexpr (std::same_as<T, float>) {
      for (; c < columns; c += 8) apply_in_order(rows, columns - c, v, tau[j], b + c * lda, lda);
    } else if constexpr (order > 0) {
      using enum Fusion;
      const bool all = Complex<T> ? rows == order || order == 3 : rows == order && order % 2;
      for (; c < columns; ++c)
        if (all)
          apply_reflector<1, true, Complex<T> ? full : none, full>(rows, v, tau[j], b + c * lda,
                                                                   lda);
        else
          apply_reflector<1, true, none, none>(rows, v, tau[j], b + c * lda, lda);
    } else {
      reflect(rows, columns, v, tau[j], b, lda, 0, columns);
    }
    v[0] = diagonal;
  }
}

}  // namespace qel::lapack
