#pragma once

// How complex products join or leave a sum, beside the finished ones of add_product(), and the
// orders in which solves, smoothers and products of slices add them up.

#include "base/divided.hpp"
#include "spblas/rows.hpp"

namespace qel::sparse {

// By fused steps alone, two for each part. Real products are fused.
template <class V>
inline V add_fused(V sum, V a, V b) {
  if constexpr (requires { real_parts(a); })
    return fma(imaginary_parts(b), swap_parts(conj(a)), fma(real_parts(b), a, sum));
  else
    return fma(a, b, sum);
}

// The real part of `lead` by a fused step, then the products with its imaginary part, rounded.
template <class V>
inline V add_half_fused(V sum, V lead, V other) {
  if constexpr (requires { real_parts(lead); })
    return add_alternately(fma(real_parts(lead), other, sum),
                           multiply_parts(imaginary_parts(lead), swap_parts(other)));
  else
    return fma(lead, other, sum);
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

// One that leaves the sum in the same way, but the imaginary part is formed as in mul().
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

// Groups of four or eight that are added up by themselves; the rest from its end.
inline constexpr SumPlan fours =
    plan({.accumulators = 1, .lanes = 4, .step = 4, .folded = true}, Rest::backwards);
template <class T>
inline constexpr SumPlan eights =
    std::same_as<T, double>
        ? plan({.accumulators = 1,
                .lanes = 4,
                .step = 8,
                .fused = fused,
                .folded = true,
                .turned = true},
               Rest::backwards)
        : plan({.accumulators = 1, .lanes = 8, .step = 8, .folded = true}, Rest::backwards);
// A lane for each of `count` terms through the whole row; the rest in turn.
template <class T>
constexpr SumPlan in_lanes(int count, uint32_t how = separate) {
  const int lanes = std::min<int>(count, 32 / sizeof(T));
  return plan(
      {.accumulators = count / lanes, .lanes = lanes, .step = count, .fused = how, .apart = true});
}

// The entries of a row within its slice.
template <class T, class Int>
constexpr SumPlan slice_row_order() {
  if (Complex<T>) return in_lanes<T>(2, std::same_as<T, ComplexFloat> ? fused : separate);
  if (sizeof(Int) == 8) return eights<T>;
  return std::same_as<T, double> ? in_lanes<T>(8) : fours;
}

// Calls take(column, value) for the entries of a row: a few at a time and then the rest, or singly.
// Where short rows differ in length, the processor guesses the end of a single loop more often.
template <class T, class Int>
struct InTurn {
  const T* value;
  const Int *column, *begin, *end;
  explicit InTurn(const Csr<T, Int>& a)
      : value(a.value - *a.origin), column(a.column - *a.origin), begin(a.begin), end(a.end) {
    asm("" : "+r"(value), "+r"(column));  // or the origin would be taken off for every row
  }
  template <bool singly = false, class Take>
  [[gnu::always_inline]] void take_row(int64_t r, const Take& take) const {
    int64_t i = begin[r];
    const int64_t last = end[r];
    for (; !singly && i + 4 <= last; i += 4)
      EACH(k, 4) take(column[i + k], value[i + k]);
#pragma GCC unroll 1
    for (; i < last; ++i) take(column[i], value[i]);
  }
};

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

// left less the row's products with x, from its first entry on or from its last one.
template <SumPlan order, bool from_end = false, class T, class Int>
[[gnu::always_inline]] inline T subtract(const Row<T, Int>& row, const T* x, T left) {
  return lane_sum<order>(
      row.count, left, [&]<class V>(int64_t i) __attribute__((always_inline)) {
        const int64_t at = from_end ? row.count - i - lanes<V> : i;
        return Leaving<V>{load<V>(row.value + at), spblas::gather<V>(x, row.column + at)};
      });
}

// Rows are short: their products reach the sum sooner as single numbers than through a register,
// and the last three without a loop.
template <bool backwards, class Take>
[[gnu::always_inline]] inline void take_few(int64_t count, const Take& take) {
  if (backwards && count > 2) take(2);
  if (backwards && count > 1) take(1);
  if (count > 0) take(0);
  if (!backwards && count > 1) take(1);
  if (!backwards && count > 2) take(2);
}
// This is `fours`, or the same with the rest forwards.
template <bool backwards, std::floating_point T, class Int>
[[gnu::always_inline]] inline T subtract_fours(Row<T, Int> row, const T* x, T left) {
  const auto product = [&](int i) __attribute__((always_inline)) {
    return row.value[i] * x[row.column[i]];
  };
  for (; row.count >= 4; row.value += 4, row.column += 4, row.count -= 4)
    left -= (product(0) + product(2)) + (product(1) + product(3));
  take_few<backwards>(
      row.count, [&](int i) __attribute__((always_inline)) {
        left = fnma(row.value[i], x[row.column[i]], left);
      });
  return left;
}
// in_lanes<T>(8)
template <bool from_end, std::floating_point T, class Int>
[[gnu::always_inline]] inline T subtract_eights(Row<T, Int> row, const T* x, T left) {
  if (row.count >= 8) return subtract<in_lanes<T>(8), from_end>(row, x, left);
  const auto take = [&](int64_t i) __attribute__((always_inline)) {
    left -= row.value[i] * x[row.column[i]];
  };
  for (; row.count > 3; --row.count)
    from_end ? take(row.count - 1) : (take(0), void(++row.value), void(++row.column));
  take_few<from_end>(row.count, take);
  return left;
}

// The same as in_lanes<T>(4) for complex rows: four sums side by side, then the rest in turn.
template <Complex T, class Int>
[[gnu::always_inline]] inline T subtract_in_four(const Row<T, Int>& row, const T* x, T left) {
  const auto take = [&](T & sum, int64_t i) __attribute__((always_inline)) {
    sum = add_term<false>(sum, Leaving<T>{row.value[i], x[row.column[i]]});
  };
  int64_t i = 0;
  if (row.count >= 4) {
    T sum[4] = {};
    for (; i + 4 <= row.count; i += 4)
      EACH(k, 4) take(sum[k], i + k);
    left = left + ((sum[0] + sum[2]) + (sum[1] + sum[3]));
  }
  for (; i < row.count; ++i) take(left, i);
  return left;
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
