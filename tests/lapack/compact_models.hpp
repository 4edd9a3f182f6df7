#pragma once

// What the compact routines compute, to the last bit, in plain loops over single numbers: the order
// of every sum, which steps are fused, and where precisions, formats, layouts, sizes and even lanes
// differ in it. Only signs of zeros and numbers near the ends of the range are left aside.

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/complex.hpp"

namespace qel::test {

template <class T>
struct Dense {
  Dense(int64_t rows, int64_t cols) : rows(rows), cols(cols), a(rows * cols) {}
  T& operator()(int64_t i, int64_t j) { return a[i * cols + j]; }
  const T& operator()(int64_t i, int64_t j) const { return a[i * cols + j]; }

  int64_t rows, cols;
  std::vector<T> a;
};

// Where a matrix lies in a batch.
struct Place {
  int32_t format;
  bool by_rows;
  int64_t lane;

  bool narrow() const { return format == 181; }  // slots of half a register
  bool native() const { return format == 182; }  // the processor's own format
};

template <class T>
inline constexpr bool is_double = std::same_as<Real<T>, double>;

// The product whose real part fuses the imaginary parts last, where mul fuses the real ones. In
// both the real part of the leading factor is fused last in the imaginary part.
template <Complex T>
T mul_crosswise(T lead, T other) {
  return {fnma(lead.im, other.im, lead.re * other.re), fma(lead.re, other.im, lead.im * other.re)};
}
template <Complex T>
T times(T x, Real<T> factor) {
  return {x.re * factor, x.im * factor};
}
// sum + x * y, with two fused steps for each part.
template <Complex T>
T add_chained(T sum, T x, T y) {
  return {fnma(x.im, y.im, fma(x.re, y.re, sum.re)), fma(x.im, y.re, fma(x.re, y.im, sum.im))};
}

// ---- products ----

// c + alpha * (x[0] * y[0] + ...), where x is from the first factor of the problem by columns: a
// batch by rows is read as its transpose, which exchanges the factors.
template <std::floating_point T>
T add_products(Place at, int32_t op_x, int32_t op_y, T alpha, const std::vector<T>& x,
               const std::vector<T>& y, T c) {
  const int64_t k = x.size();
  if (!at.narrow()) {
    for (int64_t p = 0; p < k; ++p) c = fma(x[p], alpha * y[p], c);
    return c;
  }
  // Eight terms are summed apart, as four pairs; the rest follows backwards.
  const bool both = op_x != 111 && op_y != 111;
  int64_t p = 0;
  for (; p + 8 <= k; p += 8) {
    T pair[4];
    for (int q = 0; q < 4; ++q) {
      const T u = x[p + q], v = y[p + q], u4 = x[p + q + 4], v4 = y[p + q + 4];
      const T last = both ? u4 * (alpha * v4) : alpha * u4 * v4;
      if (is_double<T>)
        pair[q] = fma(alpha * u, v, last);
      else
        pair[q] = last + (both ? u * (alpha * v) : alpha * u * v);
    }
    c += (pair[0] + pair[2]) + (pair[1] + pair[3]);
  }
  for (int64_t q = k - 1; q >= p; --q) c = fma(alpha * x[q], y[q], c);
  return c;
}

template <Complex T>
T one_product(Place at, int32_t op_x, int32_t op_y, T x, T y) {
  if (op_x == 113 && op_y == 113) return conj(mul(x, y));
  if (op_x == 113 && op_y == 112 && !at.narrow())
    return {rounded(x.re * y.re) + rounded(x.im * y.im),
            rounded(x.re * y.im) - rounded(x.im * y.re)};
  if (op_x == 113) return mul_crosswise(conj(x), y);
  if (op_y == 113) return mul_crosswise(conj(y), x);
  return mul(x, y);
}

template <Complex T>
T add_products(Place at, int32_t op_x, int32_t op_y, T alpha, const std::vector<T>& x,
               const std::vector<T>& y, T c) {
  const int64_t k = x.size();
  std::vector<T> products(k);
  for (int64_t p = 0; p < k; ++p) products[p] = one_product(at, op_x, op_y, x[p], y[p]);

  const auto add_rounded = [&](T t, T p) -> T {
    return {t.re + rounded(alpha.re * p.re) - rounded(alpha.im * p.im),
            t.im + rounded(alpha.im * p.re) + rounded(alpha.re * p.im)};
  };
  if (!at.narrow()) {  // even lanes have the other order in the imaginary part
    for (const T p : products)
      c = at.lane % 2 ? add_chained(c, p, alpha) : add_chained(c, alpha, p);
    return c;
  }
  const int ways = op_x == 113 && op_y == 113 ? 4 : op_x != 111 && op_y == 111 ? 2 : 1;
  int64_t p = 0;
  if (ways > 1) {  // every second or fourth term goes to a sum of its own
    T sums[4]{};
    for (; p < k / ways * ways; ++p) {
      T& sum = sums[p % ways];
      sum = ways == 2 && !is_double<T> ? add_chained(sum, products[p], alpha)
                                       : add_rounded(sum, products[p]);
    }
    c += ways == 2 ? sums[0] + sums[1] : (sums[0] + sums[2]) + (sums[1] + sums[3]);
    for (; p < k; ++p) c = add_rounded(c, products[p]);
    return c;
  }
  for (; p + 2 <= k; p += 2) {
    const T u = products[p], v = products[p + 1];
    c = {c.re + rounded(alpha.re * u.re) + rounded(alpha.re * v.re) -
             rounded(alpha.im * (u.im + v.im)),
         c.im + rounded(alpha.im * u.re) + rounded(alpha.re * u.im) + rounded(alpha.im * v.re) +
             rounded(alpha.re * v.im)};
  }
  return p < k ? add_chained(c, products[p], alpha) : c;
}

// beta * c + alpha * op(a) * op(b)
template <class T>
Dense<T> multiply(Place at, int32_t op_a, int32_t op_b, T alpha, const Dense<T>& a,
                  const Dense<T>& b, T beta, Dense<T> c) {
  const int64_t k = op_a == 111 ? a.cols : a.rows;
  std::vector<T> x(k), y(k);
  for (int64_t i = 0; i < c.rows; ++i)
    for (int64_t j = 0; j < c.cols; ++j) {
      for (int64_t p = 0; p < k; ++p) {
        x[p] = op_a == 111 ? a(i, p) : a(p, i);
        y[p] = op_b == 111 ? b(p, j) : b(j, p);
      }
      const T start = mul(beta, c(i, j));
      c(i, j) = at.by_rows ? add_products(at, op_b, op_a, alpha, y, x, start)
                           : add_products(at, op_a, op_b, alpha, x, y, start);
    }
  return c;
}

// ---- triangular solves ----

// What the place of the triangle means for the rounding, with the matrices read by columns.
struct Triangle {
  bool right, lower, transposed, conjugated;
  bool upper_right() const { return right && !lower && !transposed; }
  bool lower_right() const { return right && lower && !transposed; }
};

// t / pivot for unknown u of the given system.
template <std::floating_point T>
T divide(Place at, Triangle triangle, T t, T pivot, int64_t, bool odd_last_system) {
  const bool divides = !triangle.right && (!at.narrow() || odd_last_system);
  return divides ? t / pivot : t * (1 / pivot);
}
template <Complex T>
T divide(Place at, Triangle triangle, T t, T pivot, int64_t u, bool) {
  const T d = triangle.conjugated ? pivot : conj(pivot);
  const Real<T> square = fma(d.im, d.im, d.re * d.re), r = 1 / square;
  if (!triangle.right) return times(triangle.conjugated ? mul(t, d) : mul_crosswise(d, t), r);
  T inverse = times(d, r);
  if (is_double<T> && !at.narrow()) {  // some quotients in place of products with r
    const bool later = triangle.upper_right() && u > 0,
               outer = at.lane % 4 == 0 || at.lane % 4 == 3;
    if (later || outer) inverse.re = d.re / square;
    if (later) inverse.im = d.im / square;
  }
  return at.narrow() ? mul(inverse, t) : mul(t, inverse);
}

template <class T>
T subtract_source(Triangle triangle, T t, T factor, T source) {
  if constexpr (!Complex<T>)
    return fnma(factor, source, t);
  else
    return t - (triangle.conjugated ? mul_crosswise(source, conj(factor))
                                    : mul_crosswise(factor, source));
}

// The x with op(a) * x = alpha * b, or x * op(a) = alpha * b.
template <class T>
Dense<T> solve(Place at, int32_t side, int32_t uplo, int32_t op, int32_t diag, T alpha,
               const Dense<T>& a, Dense<T> b) {
  const bool right = side == 142, lower = uplo == 122, turned = (op != 111) != right;
  const Triangle triangle{right != at.by_rows, lower != at.by_rows, op != 111, op == 113};
  const int64_t n = a.rows, systems = right ? b.rows : b.cols;
  const auto index = [&](int64_t u) { return lower != turned ? u : n - 1 - u; };  // as solved
  for (int64_t s = 0; s < systems; ++s) {
    const auto x = [&](int64_t u) -> T& { return right ? b(s, index(u)) : b(index(u), s); };
    for (int64_t u = 0; u < n; ++u) {
      const auto factor = [&](int64_t p) {
        return turned ? a(index(p), index(u)) : a(index(u), index(p));
      };
      T t = mul(alpha, x(u));
      if (!Complex<T> && !at.narrow() && triangle.upper_right()) {
        for (int64_t p = 0; p < u;) {  // fours, a pair and a single one, each summed apart
          const int64_t end = p + (u - p >= 4 ? 4 : u - p >= 2 ? 2 : 1);
          T sum{};
          for (; p < end; ++p) sum = fma(factor(p), x(p), sum);
          t = t - sum;
        }
      } else {
        for (int64_t p = 0; p < u; ++p) {
          const int64_t source = triangle.lower_right() ? u - 1 - p : p;
          t = subtract_source(triangle, t, factor(source), x(source));
        }
      }
      x(u) =
          diag == 132 ? t : divide(at, triangle, t, factor(u), u, systems % 2 && s == systems - 1);
    }
  }
  return b;
}

// ---- factorisations ----

template <std::floating_point T>
T reciprocal(Place, T z) {
  return 1 / z;
}
template <Complex T>
T reciprocal(Place at, T z) {
  if (at.native()) {
    const Real<T> square = fma(z.re, z.re, z.im * z.im);
    return {z.re / square, -z.im / square};
  }
  const bool by_re = std::fabs(z.im) <= std::fabs(z.re);
  const Real<T> large = by_re ? z.re : z.im, small = by_re ? z.im : z.re, ratio = small / large;
  const Real<T> s = 1 / fma(ratio, small, large);
  return by_re ? T{s, -(ratio * s)} : T{ratio * s, -s};
}

// L without its unit diagonal, and U, in the place of a.
template <class T>
Dense<T> factor_lu(Place at, Dense<T> a) {
  const int64_t m = a.rows, n = a.cols;
  const bool first_lanes = is_double<T> && at.format == 183 && at.by_rows && at.lane < 2;
  const bool small = is_double<T> && at.native() && m == n && n >= 3 && n <= 5;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    const T r = reciprocal(at, a(k, k));
    for (int64_t i = k + 1; i < m; ++i) {
      const T l = a(i, k) = first_lanes ? mul(r, a(i, k)) : mul(a(i, k), r);
      for (int64_t j = k + 1; j < n; ++j) {
        const T u = a(k, j);
        T& t = a(i, j);
        if constexpr (!Complex<T>)
          t = fnma(l, u, t);
        else if (!at.native())
          t = t - mul_crosswise(l, u);
        else if (small && k == 0 && (i < n - 1 || j > 1))
          t = t - mul(u, l);
        else
          t = t - mul(l, u);
      }
    }
  }
  return a;
}

// The inverse from L and U: first that of U, column by column, then X with X * L = inverse of U.
template <class T>
Dense<T> invert_lu(Place at, Dense<T> a) {
  const int64_t n = a.rows;
  const bool small = is_double<T> && n <= 6;  // matters in the native format
  const auto add = [&](T t, T x, T y, bool lower) {
    if constexpr (!Complex<T>)
      return fma(x, y, t);
    else if (!at.native())
      return add_chained(t, x, y);
    else if (!small)
      return t + mul(x, y);
    else
      return t + (lower ? mul_crosswise(y, x) : mul(y, x));
  };
  const auto end = [&](T t, T pivot) {
    if constexpr (!Complex<T>)
      return -pivot * t;
    else
      return -(at.native() ? mul_crosswise(pivot, t) : mul(t, pivot));
  };
  for (int64_t j = 0; j < n; ++j) {
    a(j, j) = reciprocal(at, a(j, j));
    for (int64_t i = 0; i < j; ++i) {
      T t = at.native() && !small ? mul(a(i, i), a(i, j)) : mul(a(i, j), a(i, i));
      for (int64_t k = i + 1; k < j; ++k) t = add(t, a(i, k), a(k, j), false);
      a(i, j) = end(t, a(j, j));
    }
  }
  for (int64_t j = n - 2; j >= 0; --j) {
    std::vector<T> l(n);
    for (int64_t k = j + 1; k < n; ++k) l[k] = -a(k, j), a(k, j) = T{};
    for (int64_t i = 0; i < n; ++i)
      for (int64_t k = j + 1; k < n; ++k) a(i, j) = add(a(i, j), a(i, k), l[k], true);
  }
  return a;
}

// |x[0]|^2 + ..., subtracted from d.
template <class T>
Real<T> subtract_squares(Place at, Real<T> d, const std::vector<T>& x) {
  const int64_t n = x.size();
  if constexpr (!Complex<T>) {
    for (const T t : x) d = fnma(t, t, d);
  } else if (at.native()) {
    for (const T t : x) d = d - fma(t.re, t.re, t.im * t.im);
  } else {  // eight at a time and the rest singly, or all of them
    const int64_t block = is_double<T> && at.format == 183 ? n : 8;
    for (int64_t k = 0; k < n;) {
      Real<T> sum{};
      for (const int64_t end = k + block <= n ? k + block : k + 1; k < end; ++k)
        sum = fma(x[k].im, x[k].im, fma(x[k].re, x[k].re, sum));
      d = d - sum;
    }
  }
  return d;
}

// The factor in one triangle of a; the other one stays.
template <class T>
Dense<T> factor_cholesky(Place at, int32_t uplo, Dense<T> a) {
  const int64_t n = a.rows;
  const auto f = [&](int64_t i, int64_t j) -> T& { return uplo == 121 ? a(i, j) : a(j, i); };
  for (int64_t i = 0; i < n; ++i) {
    std::vector<T> above(i);
    for (int64_t k = 0; k < i; ++k) above[k] = f(k, i);
    for (int64_t j = i + 1; j < n; ++j)
      for (int64_t k = 0; k < i; ++k) {
        T& t = f(i, j);
        if constexpr (!Complex<T>)
          t = fnma(above[k], f(k, j), t);
        else if (!at.native())
          t = t - mul_crosswise(f(k, j), conj(above[k]));
        else
          t = t -
              (uplo == 122 && n >= 6 ? mul(f(k, j), conj(above[k])) : mul(conj(above[k]), f(k, j)));
      }
    if constexpr (!Complex<T>) {
      f(i, i) = std::sqrt(subtract_squares(at, f(i, i), above));
      for (int64_t j = i + 1; j < n; ++j) f(i, j) = f(i, j) * (1 / f(i, i));
    } else {
      const Real<T> root = std::sqrt(subtract_squares(at, f(i, i).re, above));
      f(i, i) = {root, 0};
      for (int64_t j = i + 1; j < n; ++j)
        f(i, j) = times(f(i, j), at.native() ? root / (root * root) : 1 / root);
    }
  }
  return a;
}

// ---- QR ----

// 1 - conj(tau) * v * v^H maps a column to a multiple of the first unit vector. v starts with one;
// its other elements are those of the column, real ones divided by `by`, complex ones times `by`.
template <class T>
struct Reflector {
  T tau, first, by;
};

template <std::floating_point T>
Reflector<T> reflector(Place at, const std::vector<T>& x) {
  T squares{};
  for (size_t i = 1; i < x.size(); ++i) squares = fma(x[i], x[i], squares);
  const T rest = std::sqrt(squares), size = std::fabs(x[0]);
  const T large = std::max(size, rest), ratio = std::min(size, rest) / large;
  if (x.size() == 1) return {0, x[0], 1};
  const T norm = std::copysign(at.native() ? std::sqrt(fma(x[0], x[0], rest * rest))
                                           : large * std::sqrt(fma(ratio, ratio, T{1})),
                               x[0]);
  return {(norm + x[0]) / norm, -norm, x[0] + norm};
}
template <Complex T>
Reflector<T> reflector(Place at, const std::vector<T>& x) {
  using R = Real<T>;
  R squares{}, norm;
  for (size_t i = 1; i < x.size(); ++i)
    squares = at.native() ? squares + fma(x[i].re, x[i].re, x[i].im * x[i].im)
                          : fma(x[i].im, x[i].im, fma(x[i].re, x[i].re, squares));
  const R rest = std::sqrt(squares), re = x[0].re, im = x[0].im;
  if (at.native()) {
    norm = std::sqrt(fma(rest, rest, fma(re, re, im * im)));
  } else {
    const R largest = std::max({std::fabs(re), std::fabs(im), rest}), scale = 1 / largest;
    const R a = re * scale, b = im * scale, c = rest * scale;
    norm = largest * std::sqrt(!is_double<T> && at.format == 183 ? fma(c, c, fma(a, a, b * b))
                                                                 : fma(b, b, a * a) + c * c);
  }
  norm = std::copysign(norm, re);
  T by{re + norm, im};
  if (at.native()) {
    const R square = fma(by.im, by.im, by.re * by.re);
    by = {by.re / square, -by.im / square};
  } else {
    by = reciprocal(at, by);
  }
  return {{(norm + re) / norm, im / norm}, {-norm, 0}, by};
}

// x - conj(tau) * v * (v^H * x) for the part of a column behind a reflector.
template <std::floating_point T>
void reflect(Place, bool, T tau, const std::vector<T>& v, std::vector<T>& x) {
  T sum{};
  for (size_t i = 0; i < v.size(); ++i) sum = fma(v[i], x[i], sum);
  for (size_t i = 0; i < v.size(); ++i) x[i] = fma(v[i], -tau * sum, x[i]);
}
template <Complex T>
void reflect(Place at, bool order_two, T tau, const std::vector<T>& v, std::vector<T>& x) {
  T sum{};  // the conjugate of v^H * x
  for (size_t i = 0; i < v.size(); ++i)
    if (at.native())
      sum = sum + mul(conj(x[i]), v[i]);
    else
      sum = {fma(x[i].im, v[i].im, fma(x[i].re, v[i].re, sum.re)),
             sum.im + fma(v[i].im, x[i].re, -(x[i].im * v[i].re))};
  T factor = mul(tau, sum);
  if (at.native()) factor.im = mul(sum, tau).im;
  if (at.native() && order_two && !is_double<T>) factor.re = mul_crosswise(tau, sum).re;
  factor = -conj(factor);
  for (size_t i = 0; i < v.size(); ++i)
    x[i] = at.native() ? x[i] + mul(v[i], factor) : add_chained(x[i], factor, v[i]);
}

// R and below it the reflectors without their first elements, in the place of a; their scalars go
// to tau.
template <class T>
Dense<T> factor_qr(Place at, Dense<T> a, Dense<T>& tau) {
  const int64_t m = a.rows, n = a.cols;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    const auto column = [&](int64_t j) {
      std::vector<T> x(m - k);
      for (int64_t i = k; i < m; ++i) x[i - k] = a(i, j);
      return x;
    };
    const auto put = [&](int64_t j, const std::vector<T>& x) {
      for (int64_t i = k; i < m; ++i) a(i, j) = x[i - k];
    };
    std::vector<T> v = column(k);
    const Reflector<T> h = reflector(at, v);
    for (T& x : v)
      if constexpr (Complex<T>)
        x = mul(x, h.by);
      else
        x = x / h.by;
    v[0] = T{1};
    for (int64_t j = k + 1; j < n; ++j) {
      std::vector<T> x = column(j);
      reflect(at, m == 2 && n == 2, h.tau, v, x);
      put(j, x);
    }
    v[0] = h.first, tau(k, 0) = h.tau;
    put(k, v);
  }
  return a;
}

}  // namespace qel::test
