#pragma once

// Norms of a matrix over the columns that its shape gives. A NaN makes every norm NaN.

#include <cmath>
#include <limits>

#include "base/storage.hpp"
#include "blas/level1/norm.hpp"
#include "lapack/common.hpp"
#include "simd/lane_sum.hpp"

namespace qel::lapack {

template <class T>
inline constexpr int parts = sizeof(T) / sizeof(Real<T>);

// ---- the size of elements ----

// Powers of two that take numbers of the given size to around 1 and back.
template <int N>
struct Balance {
  using V = Vec<double, N>;
  V there, back;
  explicit Balance(V size) {
    typedef int64_t Ints __attribute__((vector_size(sizeof(V))));
    const V low = splat<V>(0x1p-1022), high = splat<V>(0x1p1022);
    size = select(size < low, low, size);
    size = select(high < size, high, size);
    const Ints exponent = (Ints)size.v & int64_t{0x7ff} << 52;
    back.v = (typename V::Native)exponent;
    there.v = (typename V::Native)((int64_t{2046} << 52) - exponent);
  }
};

// Whether a sum of squares is good as it is.
inline bool is_within_range(double squares) {
  return 0x1p-900 < squares && squares <= std::numeric_limits<double>::max();
}

// Four elements in double; those that come in double stand in the order 0, 2, 1, 3.
struct FourElements {
  Vec<double> re, im;
};
inline FourElements four_elements(const ComplexFloat* a) {
  const auto x = load<Vec<float, 8>>(&a->re).v;
  return {widened(Vec<float, 4>{__builtin_shufflevector(x, x, 0, 2, 4, 6)}),
          widened(Vec<float, 4>{__builtin_shufflevector(x, x, 1, 3, 5, 7)})};
}
inline FourElements four_elements(const ComplexDouble* a) {
  const auto x = load<Vec<double>>(&a->re).v, y = load<Vec<double>>(&a[2].re).v;
  return {{__builtin_shufflevector(x, y, 0, 4, 2, 6)}, {__builtin_shufflevector(x, y, 1, 5, 3, 7)}};
}

// |a| squared, of one element or four.
template <class V, Complex T>
inline V squares(const T* a) {
  if constexpr (lanes<V> == 1) {
    const double re = a->re, im = a->im;
    return re * re + im * im;
  } else {
    const auto [re, im] = four_elements(a);
    return re * re + im * im;
  }
}

// |a| as it is before it is rounded to the precision of the matrix: squares of double parts are
// kept from overflow and underflow, those of single parts are formed in double.
template <int N>
inline Vec<double, N> modulus(Vec<double, N> re, Vec<double, N> im) {
  re = magnitude(re), im = magnitude(im);
  const Balance<N> balance(select(re < im, im, re));
  re = re * balance.there, im = im * balance.there;
  return sqrt(re * re + im * im) * balance.back;
}
template <std::floating_point R>
inline R modulus(R a) {
  return std::abs(a);
}
inline double modulus(ComplexFloat a) { return std::sqrt(squares<double>(&a)); }
inline double modulus(ComplexDouble a) {
  using V = Vec<double, 2>;
  return modulus(splat<V>(a.re), splat<V>(a.im))[0];
}

// The rounded |a| of lanes<V> elements from a on.
template <class V, class T>
inline V moduli(const T* a) {
  if constexpr (lanes<V> == 1) {
    return modulus(*a);
  } else if constexpr (!Complex<T>) {
    return magnitude(load<V>(a));
  } else if constexpr (lanes<V> == 8) {
    const auto low = moduli<Vec<float, 4>>(a), high = moduli<Vec<float, 4>>(a + 4);
    return {__builtin_shufflevector(low.v, high.v, 0, 1, 2, 3, 4, 5, 6, 7)};
  } else if constexpr (std::same_as<T, ComplexFloat>) {
    return narrowed(sqrt(squares<Vec<double>>(a)));
  } else {
    const auto [re, im] = four_elements(a);
    const auto crossed = modulus(re, im).v;
    return {__builtin_shufflevector(crossed, crossed, 0, 2, 1, 3)};
  }
}

// ---- shapes ----

// All elements of m x n.
template <class T>
struct General {
  static constexpr bool symmetric = false;
  const T* a;
  int64_t m, n, lda;
  Column<const T> operator()(int64_t j) const { return {a + j * lda, 0, m}; }
};

// What one triangle has beside the diagonal. Of the diagonal of a Hermitian matrix, only the real
// parts are read.
template <class T, bool hermitian>
struct Symmetric {
  static constexpr bool symmetric = true;
  const T* a;
  int64_t n, lda;
  Uplo uplo;
  Column<const T> operator()(int64_t j) const {
    const T* const column = a + j * lda;
    return uplo == Uplo::upper ? Column<const T>{column, 0, j} : Column<const T>{column, j + 1, n};
  }
  T diagonal(int64_t j) const {
    const T* const x = a + j * (lda + 1);
    if constexpr (hermitian)
      return {x->re, 0};
    else
      return *x;
  }
};

// ---- the largest element ----

// A maximum may lose a NaN, a sum of sizes does not.
template <class V>
struct Largest {
  V most{}, sum{};
  void take(V size) { join({size, size}); }
  void join(const Largest& other) {
    if constexpr (lanes<V> == 1)
      most = most < other.most ? other.most : most;
    else
      most = select(most < other.most, other.most, most);
    sum = sum + other.sum;
  }
};
template <class T, int N>
inline T largest_lane(Vec<T, N> x) {
  if constexpr (N == 2) {
    return x[0] < x[1] ? x[1] : x[0];
  } else {
    const auto low = half_of<0>(x), high = half_of<1>(x);
    return largest_lane(select(low < high, high, low));
  }
}

// Of complex elements the squares are compared, which spares the roots, unless double ones may have
// left the range.
template <class T, bool squared = Complex<T>, class Shape>
Real<T> largest_element(const Shape& shape) {
  using V = Vec<std::conditional_t<squared, double, Real<T>>>;
  using One = typename V::Element;
  constexpr int width = V::lanes;
  const auto measure = []<class W>(Largest<W>& largest, const T* a) {
    if constexpr (squared)
      largest.take(squares<W>(a));
    else
      largest.take(moduli<W>(a));
  };
  Largest<V> vectors[4];
  Largest<One> rest;
  for (int64_t j = 0; j < shape.n; ++j) {
    auto [a, i, end] = shape(j);
    for (; end - i >= 4 * width; i += 4 * width)
      EACH(v, 4) measure(vectors[v], a + i + v * width);
    for (; end - i >= width; i += width) measure(vectors[0], a + i);
    for (; i < end; ++i) measure(rest, a + i);
    if constexpr (Shape::symmetric) {
      const T diagonal = shape.diagonal(j);
      measure(rest, &diagonal);
    }
  }
#pragma GCC unroll 4
  for (int v = 1; v < 4; ++v) vectors[0].join(vectors[v]);
  rest.join({largest_lane(vectors[0].most), sum_halves(vectors[0].sum)});
  const One most = std::isnan(rest.sum) ? rest.sum : rest.most;
  if constexpr (!squared) {
    return most;
  } else {
    if constexpr (std::same_as<T, ComplexDouble>)
      if (!is_within_range(most)) return largest_element<T, false>(shape);
    return std::sqrt(most);
  }
}

// ---- sums over columns and rows ----

template <class R>
inline void raise(R& most, R sum) {
  if (sum > most || std::isnan(sum)) most = sum;
}

// ((0+1)+(2+3))+...
template <int count, class V>
inline V sum_pairs(const V* a) {
  if constexpr (count == 1)
    return *a;
  else
    return sum_pairs<count / 2>(a) + sum_pairs<count / 2>(a + count / 2);
}

// Accumulators take vectors in turn and are added pairwise; the result takes what there is of whole
// vectors. The rest has a sum of its own. ComplexDouble starts again with each stage instead.
template <class T>
Real<T> column_sum(int64_t n, const T* a) {
  using R = Real<T>;
  if constexpr (std::same_as<T, ComplexDouble>) {
    constexpr SumPlan order = plan({.accumulators = 8, .lanes = 4}, {.lanes = 4});
    return lane_sum<order>(n, R{0}, [=]<class V>(int64_t i) { return Plain<V>{moduli<V>(a + i)}; });
  } else {
    using V = Vec<R>;
    constexpr int width = V::lanes, accumulators = Complex<T> ? 4 : 8;
    V sum[accumulators] = {};
    int64_t i = 0;
    for (; n - i >= accumulators * width; i += accumulators * width)
      EACH(v, accumulators) sum[v] += moduli<V>(a + i + v * width);
    V total = sum_pairs<accumulators>(sum);
    for (; n - i >= width; i += width) total += moduli<V>(a + i);
    R rest = 0;
    for (; i < n; ++i) rest = rest + modulus(a[i]);
    return sum_halves(total) + rest;
  }
}

template <class T>
Real<T> one_norm(const General<T>& shape) {
  Real<T> most = 0;
  for (int64_t j = 0; j < shape.n; ++j) raise(most, column_sum(shape.m, shape.a + j * shape.lda));
  return most;
}

// work[i] += |a(i, j)| for some columns in turn.
template <int columns, class T>
void add_to_rows(int64_t m, const T* a, int64_t lda, Real<T>* work) {
  using V = Vec<Real<T>>;
  int64_t i = 0;
  for (; m - i >= V::lanes; i += V::lanes) {
    V sum = load<V>(work + i);
    EACH(j, columns) sum += moduli<V>(a + j * lda + i);
    store(work + i, sum);
  }
  for (; i < m; ++i)
    for (int j = 0; j < columns; ++j) work[i] = work[i] + modulus(a[j * lda + i]);
}

template <class T>
Real<T> infinity_norm(const General<T>& shape, Real<T>* work) {
  const auto [a, m, n, lda] = shape;
  std::fill_n(work, std::max<int64_t>(m, 0), Real<T>{0});
  int64_t j = 0;
  for (; n - j >= 4; j += 4) add_to_rows<4>(m, a + j * lda, lda, work);
  for (; j < n; ++j) add_to_rows<1>(m, a + j * lda, lda, work);
  Real<T> most = 0;
  for (int64_t i = 0; i < m; ++i) raise(most, work[i]);
  return most;
}

// Both norms of a symmetric matrix: each element beside the diagonal counts for its column and, by
// way of work, for its row.
template <class T, bool hermitian>
Real<T> one_norm(const Symmetric<T, hermitian>& shape, Real<T>* work) {
  using R = Real<T>;
  constexpr int width = Vec<R>::lanes;
  constexpr SumPlan order =
      std::same_as<T, ComplexDouble>
          ? plan({.lanes = width})
          : plan({.accumulators = 2, .lanes = width, .step = 16}, {.lanes = width});
  const auto sum = [&](int64_t j, R start) {
    const auto [a, begin, end] = shape(j);
    return lane_sum<order>(end - begin, start,
                           [a = a + begin, work = work + begin]<class V>(int64_t i) {
                             const V size = moduli<V>(a + i);
                             store(work + i, load<V>(work + i) + size);
                             return Plain<V>{size};
                           });
  };
  R most = 0;
  if (shape.uplo == Uplo::upper) {
    for (int64_t j = 0; j < shape.n; ++j) work[j] = sum(j, 0) + modulus(shape.diagonal(j));
    for (int64_t j = 0; j < shape.n; ++j) raise(most, work[j]);
  } else {
    std::fill_n(work, shape.n, R{0});
    for (int64_t j = 0; j < shape.n; ++j) raise(most, sum(j, work[j] + modulus(shape.diagonal(j))));
  }
  return most;
}

// ---- the Frobenius norm ----

template <std::floating_point R>
inline double scaled_squares(int64_t n, const R* a, double scale) {
  if constexpr (std::same_as<R, float>)
    return sum_of_squares(n, a);
  else
    return fold_sum<Vec<double>, 4>(n, [=]<class V>(V sum, int64_t i) {
      const V x = mul(load<V>(a + i), splat<V>(scale));
      return fma(x, x, sum);
    });
}

// Squares of doubles are summed as they are; if that has left the range, or has come near its lower
// end, once more for a matrix that is scaled by its largest element.
template <class T, class Shape>
Real<T> frobenius_norm(const Shape& shape) {
  using R = Real<T>;
  const auto total = [&](double scale) {
    double sum = 0, diagonal = 0;
    for (int64_t j = 0; j < shape.n; ++j) {
      const auto [a, begin, end] = shape(j);
      const R* const reals = reinterpret_cast<const R*>(a);
      sum += scaled_squares(parts<T> * (end - begin), reals + parts<T> * begin, scale);
      if constexpr (Shape::symmetric) {
        const T x = shape.diagonal(j);
        diagonal += scaled_squares(parts<T>, reinterpret_cast<const R*>(&x), scale);
      }
    }
    return Shape::symmetric ? 2 * sum + diagonal : sum;
  };
  const double plain = total(1);
  if (std::same_as<R, float> || is_within_range(plain)) return std::sqrt(plain);
  const R most = largest_element<T>(shape);
  if (!(0 < most && most <= std::numeric_limits<R>::max())) return most;
  const Balance<2> balance(splat<Vec<double, 2>>(double{most}));
  return std::sqrt(total(balance.there[0])) * balance.back[0];
}

}  // namespace qel::lapack
