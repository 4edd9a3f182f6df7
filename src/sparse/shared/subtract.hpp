#pragma once

// What solves and smoothers do with a row: its products leave a sum or join one, and the diagonal
// divides it.

#include "base/divided.hpp"
#include "spblas/rows.hpp"

namespace qel::sparse {

// A product whose parts leave a sum one after the other, fused or rounded first. The imaginary part
// is formed as in mul().
template <class V>
struct Leaving {
  V lead, other;
};
template <bool fused, class V>
[[gnu::always_inline]] inline V add_term(V sum, Leaving<V> f) {
  if constexpr (requires { real_parts(sum); }) {
    const V real = real_parts(f.lead), imaginary = imaginary_parts(f.lead),
            swapped = swap_parts(f.other), crossed = multiply_parts(imaginary, swapped);
    const V left = fused ? fma(imaginary, swapped, fma(-real, f.other, sum))
                         : (sum - multiply_parts(real, f.other)) + crossed;
    return join_parts(left, sum - fma(real, f.other, crossed));
  } else {
    return fused ? fnma(f.lead, f.other, sum) : sum - f.lead * f.other;
  }
}

// By fused steps alone, two for each part. Real products are fused.
template <class V>
inline V add_fused(V sum, V a, V b) {
  if constexpr (requires { real_parts(a); })
    return fma(imaginary_parts(b), swap_parts(conj(a)), fma(real_parts(b), a, sum));
  else
    return fma(a, b, sum);
}

// A product whose parts join a sum one after the other: fused, or each of them rounded first.
template <class V>
struct Joining {
  V lead, other;
};
template <bool fused, class V>
[[gnu::always_inline]] inline V add_term(V sum, Joining<V> f) {
  if constexpr (fused)
    return add_fused(sum, f.other, f.lead);
  else if constexpr (requires { real_parts(sum); })
    return add_alternately(sum + multiply_parts(real_parts(f.lead), f.other),
                           multiply_parts(imaginary_parts(f.lead), swap_parts(f.other)));
  else
    return sum + f.lead * f.other;
}

// A lane for each of `count` terms through the whole row; the rest in turn.
template <class T>
constexpr SumPlan in_lanes(int count, uint32_t how = separate) {
  const int lanes = std::min<int>(count, 32 / sizeof(T));
  return plan({.accumulators = count / lanes, .lanes = lanes, .fused = how, .apart = true});
}

// left less the row's products with x, from its first entry on or from its last one.
template <SumPlan order, bool from_end = false, class T, class Int>
[[gnu::always_inline]] inline T subtract(const Row<T, Int>& row, const T* x, T left) {
  return lane_sum<order>(
      row.count, left, [&]<class V>(int64_t i) __attribute__((always_inline)) {
        const int64_t at = from_end ? row.count - i - lanes<V> : i;
        return Leaving<V>{load<V>(row.value + at), spblas::gather<V>(x, row.column + at)};
      });
}

// Fetches as many lines of the rows to come as this one fills. Upwards the processor does not.
template <class T, class Int>
[[gnu::always_inline]] inline void fetch_next(const Row<T, Int>& row, bool upwards) {
  const int64_t line = 64, ahead = upwards ? -2048 : 2048;
  const auto fetch = [=](const auto* from) __attribute__((always_inline)) {
    const int64_t bytes = row.count * int64_t(sizeof *from);
    for (int64_t i = 0; i + line <= bytes; i += line)
      __builtin_prefetch(reinterpret_cast<const char*>(from) + ahead + i);
  };
  fetch(row.value), fetch(row.column);
}

// x / d. In double precision the smaller part of d is divided by the larger one.
template <class T>
[[gnu::always_inline]] inline T quotient(T x, T d) {
  if constexpr (std::same_as<T, ComplexDouble>) {
    if (__builtin_fabs(d.im) >= __builtin_fabs(d.re)) {
      const double ratio = d.re / d.im, inverse = 1 / fma(ratio, d.re, d.im);
      return {fma(x.re, ratio, x.im) * inverse, fma(x.im, ratio, -x.re) * inverse};
    }
    const double ratio = d.im / d.re, inverse = 1 / fma(ratio, d.im, d.re);
    return {(x.re + rounded(ratio * x.im)) * inverse, (x.im - rounded(ratio * x.re)) * inverse};
  } else {
    return divided(x, d);
  }
}

// Stores a complex number at once. Whoever reads it whole soon after would have to wait for its
// halves to reach memory.
template <class T>
[[gnu::always_inline]] inline void store_whole(T* p, T a) {
  if constexpr (std::same_as<T, ComplexDouble>)
    _mm_storeu_pd(&p->re, _mm_set_pd(a.im, a.re));
  else if constexpr (std::same_as<T, ComplexFloat>)
    _mm_storel_epi64(reinterpret_cast<__m128i*>(p),
                     _mm_castps_si128(_mm_unpacklo_ps(_mm_set_ss(a.re), _mm_set_ss(a.im))));
  else
    *p = a;
}

}  // namespace qel::sparse
