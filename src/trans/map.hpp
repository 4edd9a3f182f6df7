#pragma once

// What happens to an element on its way, for registers and single elements alike. Keep and
// Conjugate move bits; the others always multiply, also by 1.

#include "simd/vec.hpp"

namespace qel::trans {

struct Keep {
  template <class V>
  V operator()(V x) const {
    return x;
  }
};
struct Conjugate {
  template <class V>
  V operator()(V x) const {
    return conj(x);
  }
};

template <class T>
struct Scale {
  T alpha;
  template <class V>
  V operator()(V x) const {
    return mul(splat<V>(alpha), x);
  }
};

// The copy that does not transpose rounds as the level-3 routines do.
template <class T>
struct ScaleLines {
  T alpha;
  template <class V>
  V operator()(V x) const {
    return scaled(x, splat<V>(alpha));
  }
};

// alpha * conj(x): every product is rounded in single precision, one of two in double precision.
template <class T>
struct ScaleConjugate {
  T alpha;
  template <class V>
  V operator()(V x) const {
    if constexpr (Complex<T>) {
      const V factor = splat<V>(alpha), direct = multiply_parts(real_parts(factor), conj(x));
      if constexpr (std::same_as<Real<T>, float>)
        return multiply_parts(imaginary_parts(factor), swap_parts(x)) + direct;
      else
        return fma(imaginary_parts(factor), swap_parts(x), direct);
    } else {
      return mul(splat<V>(alpha), x);
    }
  }
};

}  // namespace qel::trans
