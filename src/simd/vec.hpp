#pragma once

// Vec<T, N>: N elements of T in a register, real or complex. The names of base/complex.hpp work on
// it, so a template over V serves registers, half registers and single elements (V = T) with the
// same roundings.

#include <immintrin.h>

#include "base/complex.hpp"

// A loop over a constant number, which the compiler takes apart.
#define EACH(i, n) _Pragma("GCC unroll 64") for (int i = 0; i < (n); ++i)

namespace qel {

template <class T, int N = 32 / sizeof(T)>
struct Vec {
  using Element = T;
  static constexpr int lanes = N;
  static constexpr int reals = N * sizeof(T) / sizeof(Real<T>);
  typedef Real<T> Native __attribute__((vector_size(N * sizeof(T))));
  Native v;

  // One element. A reference into the register would keep it in memory.
  T operator[](int lane) const {
    if constexpr (Complex<T>)
      return {v[2 * lane], v[2 * lane + 1]};
    else
      return v[lane];
  }
};

template <class V>
inline constexpr int lanes = 1;
template <class T, int N>
inline constexpr int lanes<Vec<T, N>> = N;

// N elements of T: a vector, or T itself for one.
template <class T, int N>
using Pack = std::conditional_t<N == 1, T, Vec<T, N>>;

// The lower half of the lanes (half = 0) or the upper one. Copied as bytes, a register of an array
// would go through the stack.
template <int half, class T, int N>
inline Vec<T, N / 2> half_of(Vec<T, N> a) {
  using Half = Vec<T, N / 2>;
  if constexpr (sizeof a == 32) {
    return {(typename Half::Native)_mm256_extractf128_pd((__m256d)a.v, half)};
  } else {
    Half x;
    __builtin_memcpy(&x, (const char*)&a + half * sizeof x, sizeof x);
    return x;
  }
}

// ---- moves ----

namespace detail {
template <class V>
struct Anywhere {  // in memory
  typedef typename V::Native type __attribute__((aligned(1), may_alias));
};
}  // namespace detail

// memcpy would move a vector of integers in halves, through the stack.
template <class V, class T>
inline V load(const T* p) {
  if constexpr (lanes < V >> 1 && std::integral<T>) {
    return {*reinterpret_cast<const typename detail::Anywhere<V>::type*>(p)};
  } else {
    V x;
    __builtin_memcpy(&x, p, sizeof x);
    return x;
  }
}
template <class V, class T>
inline void store(T* p, V x) {
  if constexpr (lanes < V >> 1 && std::integral<T>)
    *reinterpret_cast<typename detail::Anywhere<V>::type*>(p) = x.v;
  else
    __builtin_memcpy(p, &x, sizeof x);
}

// The elements at place(0), place(1), ... Gathered in an array, they would be loaded before they
// are stored.
template <class V, class Place>
inline V gathered(const Place& place) {
  if constexpr (lanes<V> == 1) {
    return *place(0);
  } else if constexpr (sizeof(typename V::Element) == 16) {
    return {_mm256_loadu2_m128d(&place(1)->re, &place(0)->re)};
  } else {  // a ComplexFloat moves as one number
    using Word = std::conditional_t<sizeof(typename V::Element) == 4, float, double>;
    typedef Word Words __attribute__((vector_size(sizeof(V))));
    Words picked;
    EACH(i, V::lanes) picked[i] = load<Word>(place(i));
    return {(typename V::Native)picked};
  }
}

template <class V, class T>
inline V splat(T a) {
  if constexpr (std::same_as<V, T>) {
    return a;
  } else if constexpr (std::same_as<T, ComplexFloat>) {  // as one number: a single broadcast
    typedef int64_t Wholes __attribute__((vector_size(sizeof(V))));
    return {(typename V::Native)(__builtin_bit_cast(int64_t, a) - Wholes{})};
  } else if constexpr (std::same_as<T, ComplexDouble> && sizeof(V) == 32) {
    const __m128d half = {a.re, a.im};
    return {(typename V::Native)_mm256_set_m128d(half, half)};
  } else if constexpr (Complex<T>) {
    V x;
    for (int i = 0; i < V::reals; i += 2) x.v[i] = a.re, x.v[i + 1] = a.im;
    return x;
  } else {
    return {a - typename V::Native{}};  // not +: that would turn -0 into +0
  }
}

// One element and zeros behind it.
template <class V, class T>
inline V first_lane(T a) {
  if constexpr (lanes<V> == 1)
    return a;
  else if constexpr (Complex<T>)
    return {typename V::Native{a.re, a.im}};
  else
    return {typename V::Native{a}};
}

namespace detail {
template <class T>
using IntOf = std::conditional_t<sizeof(Real<T>) == 4, int32_t, int64_t>;

// All bits set in the first `count` elements.
template <class T, int N>
inline auto first_lanes(int64_t count) {
  typedef IntOf<T> Ints __attribute__((vector_size(N * sizeof(T))));
  constexpr int parts = sizeof(T) / sizeof(Real<T>);
  Ints index;
  for (int i = 0; i < N * parts; ++i) index[i] = i;
  return index < (IntOf<T>)(count * parts);
}
}  // namespace detail

// The elements at p in the lanes of the mask, zeros in the others; nothing else is read.
template <class V, class T, class Mask>
[[gnu::always_inline]] inline V load_masked(const T* p, Mask mask) {
  using R = Real<T>;
  const R* q = reinterpret_cast<const R*>(p);
  if constexpr (sizeof(V) == 32 && sizeof(R) == 4)
    return {(typename V::Native)_mm256_maskload_ps(q, (__m256i)mask)};
  else if constexpr (sizeof(V) == 32)
    return {(typename V::Native)_mm256_maskload_pd(q, (__m256i)mask)};
  else if constexpr (sizeof(R) == 4)
    return {(typename V::Native)_mm_maskload_ps(q, (__m128i)mask)};
  else
    return {(typename V::Native)_mm_maskload_pd(q, (__m128i)mask)};
}
// The first `count` elements at p.
template <class V, class T>
inline V load_partial(const T* p, int64_t count) {
  return load_masked<V>(p, detail::first_lanes<T, V::lanes>(count));
}

// The same where the whole register is likely, or known at compile time.
template <class V, class T>
[[gnu::always_inline]] inline V load_count(const T* p, int64_t count) {
  return count >= V::lanes ? load<V>(p) : load_partial<V>(p, count);
}

// As load_partial with copies of the first element in the idle lanes: a zero there could meet an
// infinity and raise an exception that no element of the result explains. count is at least 1.
template <class V, class T>
inline V load_repeated(const T* p, int64_t count) {
  if constexpr (V::lanes == 2) {
    if (count < 2) return splat<V>(*p);
    return load<V>(p);
  }
  const auto mask = detail::first_lanes<T, V::lanes>(count);
  return {mask ? load_partial<V>(p, count).v : splat<V>(*p).v};
}

// Writes the first `count` elements, by narrower and narrower plain stores; what lies behind them
// may belong to another thread and is not touched.
template <class T, int N>
inline void store_partial(T* p, Vec<T, N> x, int64_t count) {
  if (count >= N) return store(p, x);
  if constexpr (N == 2) {
    if (count == 1) store(p, x[0]);
  } else {
    if (count < N / 2) return store_partial(p, half_of<0>(x), count);
    store(p, half_of<0>(x));
    if (count > N / 2) store_partial(p + N / 2, half_of<1>(x), count - N / 2);
  }
}

// ---- arithmetic ----

template <class T, int N>
inline Vec<T, N> operator+(Vec<T, N> a, Vec<T, N> b) {
  return {a.v + b.v};
}
template <class T, int N>
inline Vec<T, N> operator-(Vec<T, N> a, Vec<T, N> b) {
  return {a.v - b.v};
}
template <class T, int N>
inline Vec<T, N> operator-(Vec<T, N> a) {
  return {-a.v};
}
template <class T, int N>
inline Vec<T, N>& operator+=(Vec<T, N>& a, Vec<T, N> b) {
  return a = a + b;
}
template <std::floating_point T, int N>
inline Vec<T, N> operator*(Vec<T, N> a, Vec<T, N> b) {
  return {a.v * b.v};
}
template <std::floating_point T, int N>
inline Vec<T, N> operator/(Vec<T, N> a, Vec<T, N> b) {
  return {a.v / b.v};
}

// a * b + c on the real parts, one rounding each. A vector of another size than a register's or a
// half's goes element by element.
template <class T, int N>
inline Vec<T, N> fma(Vec<T, N> a, Vec<T, N> b, Vec<T, N> c) {
  using V = Vec<T, N>;
  using Native = typename V::Native;
  if constexpr (sizeof(V) == 32 && sizeof(Real<T>) == 4) {
    return {(Native)_mm256_fmadd_ps(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 32) {
    return {(Native)_mm256_fmadd_pd(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 16 && sizeof(Real<T>) == 4) {
    return {(Native)_mm_fmadd_ps(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 16) {
    return {(Native)_mm_fmadd_pd(a.v, b.v, c.v)};
  } else {
    for (int i = 0; i < V::reals; ++i) c.v[i] = fma(a.v[i], b.v[i], c.v[i]);
    return c;
  }
}

// c - a * b on the real parts, one rounding each. fma(-a, b, c) gives the same, but a splat factor
// then costs instructions of its own.
template <class T, int N>
inline Vec<T, N> fnma(Vec<T, N> a, Vec<T, N> b, Vec<T, N> c) {
  using V = Vec<T, N>;
  using Native = typename V::Native;
  if constexpr (sizeof(V) == 32 && sizeof(Real<T>) == 4)
    return {(Native)_mm256_fnmadd_ps(a.v, b.v, c.v)};
  else if constexpr (sizeof(V) == 32)
    return {(Native)_mm256_fnmadd_pd(a.v, b.v, c.v)};
  else
    return fma(-a, b, c);
}

// a * b - c in the real parts of complex elements, a * b + c in the imaginary parts.
template <Complex T, int N>
inline Vec<T, N> fmaddsub(Vec<T, N> a, Vec<T, N> b, Vec<T, N> c) {
  using V = Vec<T, N>;
  using Native = typename V::Native;
  if constexpr (sizeof(V) == 32 && sizeof(Real<T>) == 4) {
    return {(Native)_mm256_fmaddsub_ps(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 32) {
    return {(Native)_mm256_fmaddsub_pd(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 16 && sizeof(Real<T>) == 4) {
    return {(Native)_mm_fmaddsub_ps(a.v, b.v, c.v)};
  } else if constexpr (sizeof(V) == 16) {
    return {(Native)_mm_fmaddsub_pd(a.v, b.v, c.v)};
  } else {
    for (int i = 0; i < V::reals; ++i) c.v[i] = fma(a.v[i], b.v[i], i % 2 ? c.v[i] : -c.v[i]);
    return c;
  }
}

// a - b in the real parts of complex elements, a + b in the imaginary parts.
template <Complex T, int N>
inline Vec<T, N> add_alternately(Vec<T, N> a, Vec<T, N> b) {
  using V = Vec<T, N>;
  using Native = typename V::Native;
  if constexpr (sizeof(V) == 32 && sizeof(Real<T>) == 4) {
    return {(Native)_mm256_addsub_ps(a.v, b.v)};
  } else if constexpr (sizeof(V) == 32) {
    return {(Native)_mm256_addsub_pd(a.v, b.v)};
  } else if constexpr (sizeof(V) == 16 && sizeof(Real<T>) == 4) {
    return {(Native)_mm_addsub_ps(a.v, b.v)};
  } else if constexpr (sizeof(V) == 16) {
    return {(Native)_mm_addsub_pd(a.v, b.v)};
  } else {
    for (int i = 0; i < V::reals; ++i) a.v[i] += i % 2 ? b.v[i] : -b.v[i];
    return a;
  }
}

// a * b + c in the real parts of complex elements, a * b - c in the imaginary parts.
template <Complex T, int N>
inline Vec<T, N> fmsubadd(Vec<T, N> a, Vec<T, N> b, Vec<T, N> c) {
  using V = Vec<T, N>;
  using Native = typename V::Native;
  if constexpr (sizeof(V) == 32 && sizeof(Real<T>) == 4)
    return {(Native)_mm256_fmsubadd_ps(a.v, b.v, c.v)};
  else if constexpr (sizeof(V) == 32)
    return {(Native)_mm256_fmsubadd_pd(a.v, b.v, c.v)};
  else
    return fmaddsub(a, b, -c);
}

namespace detail {
template <int even, int odd, class T, int N>
inline Vec<T, N> pick_parts(Vec<T, N> a) {  // within each complex element
  if constexpr (sizeof a == sizeof(ComplexDouble) &&
                sizeof(T) == sizeof a)  // GCC 12 computes this shuffle
    return {(typename Vec<T, N>::Native)_mm_shuffle_pd(a.v, a.v, even + 2 * odd)};
  typedef IntOf<T> Ints __attribute__((vector_size(N * sizeof(T))));
  Ints from;
  for (int i = 0; i < 2 * N; i += 2) from[i] = i + even, from[i + 1] = i + odd;
  return {__builtin_shuffle(a.v, from)};
}
}  // namespace detail

template <Complex T, int N>
inline Vec<T, N> real_parts(Vec<T, N> a) {
  return detail::pick_parts<0, 0>(a);
}
template <Complex T, int N>
inline Vec<T, N> imaginary_parts(Vec<T, N> a) {
  return detail::pick_parts<1, 1>(a);
}
template <Complex T, int N>
inline Vec<T, N> swap_parts(Vec<T, N> a) {
  return detail::pick_parts<1, 0>(a);
}

// Complex elements with their parts in vectors of their own.
template <class V>
struct Parts {
  V re, im;
};

template <class T, int N>
inline Vec<T, N> multiply_parts(Vec<T, N> a, Vec<T, N> b) {
  return {a.v * b.v};
}

template <class T, int N>
inline Vec<T, N> conj(Vec<T, N> a) {
  if constexpr (Complex<T>) {
    const auto minus = splat<Vec<T, N>>(T{0, -Real<T>{0}});
    typedef detail::IntOf<T> Ints __attribute__((vector_size(N * sizeof(T))));
    return {(typename Vec<T, N>::Native)((Ints)a.v ^ (Ints)minus.v)};
  } else {
    return a;
  }
}

template <class T, int N>
inline Vec<T, N> mul(Vec<T, N> lead, Vec<T, N> other) {
  if constexpr (Complex<T>)
    return fmaddsub(real_parts(lead), other,
                    Vec<T, N>{imaginary_parts(lead).v * swap_parts(other).v});
  else
    return lead * other;
}
template <class T, int N>
inline Vec<T, N> rounded_product(Vec<T, N> a, Vec<T, N> b) {
  if constexpr (Complex<T>)
    return add_alternately(multiply_parts(a, real_parts(b)),
                           multiply_parts(swap_parts(a), imaginary_parts(b)));
  else
    return a * b;
}
template <class T, int N>
inline Vec<T, N> scaled(Vec<T, N> element, Vec<T, N> factor) {
  return std::same_as<Real<T>, float> ? mul(factor, element) : mul(element, factor);
}
template <bool fused, class T, int N>
inline Vec<T, N> add_product(Vec<T, N> sum, Vec<T, N> lead, Vec<T, N> other) {
  if constexpr (fused && !Complex<T>)
    return fma(lead, other, sum);
  else
    return sum + mul(lead, other);
}

template <std::floating_point T, int N>
inline Vec<T, N> sqrt(Vec<T, N> a) {
  using Native = typename Vec<T, N>::Native;
  if constexpr (sizeof a == 32 && sizeof(T) == 4) return {(Native)_mm256_sqrt_ps(a.v)};
  if constexpr (sizeof a == 32 && sizeof(T) == 8) return {(Native)_mm256_sqrt_pd(a.v)};
  if constexpr (sizeof a == 16 && sizeof(T) == 4) return {(Native)_mm_sqrt_ps(a.v)};
  if constexpr (sizeof a == 16 && sizeof(T) == 8) return {(Native)_mm_sqrt_pd(a.v)};
}

// ---- precisions ----

template <int N>
inline Vec<double, N> widened(Vec<float, N> x) {
  using Wide = typename Vec<double, N>::Native;
  if constexpr (N == 4)
    return {(Wide)_mm256_cvtps_pd((__m128)x.v)};
  else
    return {__builtin_convertvector(x.v, Wide)};
}
inline double widened(float x) { return x; }
inline Vec<float, 4> narrowed(Vec<double, 4> x) {
  return {(Vec<float, 4>::Native)_mm256_cvtpd_ps((__m256d)x.v)};
}

// ---- masks: what comparing two vectors gives, all bits of a lane set or clear ----

template <std::floating_point T, int N>
inline auto operator<(Vec<T, N> a, Vec<T, N> b) {
  return a.v < b.v;
}
template <std::floating_point T, int N>
inline auto operator==(Vec<T, N> a, Vec<T, N> b) {
  return a.v == b.v;
}
template <class Mask, class T, int N>
inline Vec<T, N> select(Mask mask, Vec<T, N> yes, Vec<T, N> no) {
  return {mask ? yes.v : no.v};
}
template <Complex T, int N>
inline Vec<T, N> join_parts(Vec<T, N> real, Vec<T, N> imaginary) {
  return select(splat<Vec<T, N>>(T{1, 0}).v == 1, real, imaginary);
}
template <class Mask>
inline bool any(Mask mask) {
  if constexpr (sizeof mask == 32)
    return !_mm256_testz_si256((__m256i)mask, (__m256i)mask);
  else
    return !_mm_testz_si128((__m128i)mask, (__m128i)mask);
}

// ---- sums over the lanes ----

// The upper half onto the lower half until one is left: (0+2)+(1+3).
template <class T, int N>
inline T sum_halves(Vec<T, N> a) {
  if constexpr (N == 1)
    return a[0];
  else if constexpr (sizeof a == 16 && sizeof(T) < 8)  // whole registers are quicker than halves
    return sum_halves(
        half_of<0>(a + Vec<T, N>{(typename Vec<T, N>::Native)_mm_permute_pd((__m128d)a.v, 1)}));
  else if constexpr (N == 2 && !Complex<T>)
    return a[0] + a[1];
  else
    return sum_halves(half_of<0>(a) + half_of<1>(a));
}
template <class T>
requires std::floating_point<T> || Complex<T>
inline T sum_halves(T a) { return a; }

}  // namespace qel
