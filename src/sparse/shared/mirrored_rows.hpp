#pragma once

// Products with one triangle of a symmetric or Hermitian matrix, for the kernels and for the
// driver.

#include "sparse/shared/short_rows.hpp"

namespace qel::sparse {

// Adds value * x to many sums.
template <bool conjugated, bool fused, class T>
struct Multiples {
  T x;
  void add(T& sum, const T& value) const {
    sum = add_product<fused>(sum, conjugated ? conj(value) : value, x);
  }
};
template <bool fused>
struct Multiples<true, fused, ComplexFloat> {
  __m128d re, im;
  explicit Multiples(ComplexFloat x) : re{x.re, -double(x.re)}, im{x.im, x.im} {}
  static __m128d load(const ComplexFloat& a) {
    return _mm_cvtps_pd((__m128)_mm_load_sd((const double*)&a));
  }
  void add(ComplexFloat& sum, const ComplexFloat& value) const {
    const __m128d v = load(value);
    const __m128d product = _mm_fmadd_pd(v, re, _mm_mul_pd(_mm_shuffle_pd(v, v, 1), im));
    _mm_storel_pd((double*)&sum, (__m128d)_mm_cvtpd_ps(_mm_add_pd(load(sum), product)));
  }
};

// Real terms of scattered and mirrored rows: fused, or rounded before they are added. `other` tells
// of the mirror's value, or of the row's for the mirror.
template <class T>
constexpr bool fuses(bool conjugated, bool other, bool unit) {
  constexpr bool single = std::same_as<Real<T>, float>;
  return (single && conjugated) || (unit && !(single && other));
}

template <bool conjugated, class T>
inline T value_of(T stored) {
  return conjugated ? conj(stored) : stored;
}

// The terms of a triangle's row that join its own element of y. Those of their mirrors join y where
// the entries are; `own` is the diagonal's column, `element` the one of x.
struct Mirrored {
  bool upper, conjugated = false, mirror_conjugated = false, unit = false;
};
template <Mirrored kind, class T, class Int>
[[gnu::always_inline]] inline T mirror_row(const InTurn<T, Int>& entries, int64_t begin,
                                           int64_t end, Int own, T element, const T* x, T* y) {
  constexpr bool fuse_sum = fuses<T>(kind.conjugated, kind.mirror_conjugated, kind.unit),
                 fuse_mirror = fuses<T>(kind.mirror_conjugated, kind.conjugated, kind.unit);
  const Multiples<kind.mirror_conjugated, fuse_mirror, T> multiples(element);
  T sum{};
  entries.take_row(begin, end, [&](Int column, const T& stored) {
    const T value = value_of<kind.conjugated>(stored);
    if (kind.upper ? column > own : column < own) {
      sum = add_product<fuse_sum>(sum, value, x[column]);
      multiples.add(y[column], stored);
    } else if (!kind.unit && column == own) {
      sum = add_product<fuse_sum>(sum, value, element);
    }
  });
  return sum;
}

}  // namespace qel::sparse
