#pragma once

// The real Schur form of a Hessenberg matrix by the implicit double-shift QR iteration.

#include "blas/level1/rotation.hpp"
#include "lapack/eigen/geev_hessenberg.hpp"
#include "simd/transpose.hpp"

namespace qel::lapack::dgeev_small {

inline constexpr double ulp = 0x1p-52;

// A 2 x 2 diagonal block [a b; c d] and the rotation that brought it to its standard form: c is 0,
// or a = d and b * c < 0.
struct Block {
  double a, b, c, d;
  double cs = 1, sn = 0;

  double imaginary_part() const {
    return c == 0 ? 0 : std::sqrt(std::abs(b)) * std::sqrt(std::abs(c));
  }
};

inline Block lanv2(double a, double b, double c, double d) {
  const auto signs_differ = [&] { return (b < 0) != (c < 0); };
  if (c == 0) return {a, b, c, d};
  if (b == 0) return {d, -c, 0, a, 0, 1};
  if (a - d == 0 && signs_differ()) return {a, b, c, d};

  const double difference = a - d, p = difference / 2;
  const double larger = std::max(std::abs(b), std::abs(c));
  const double smaller = std::min(std::abs(b), std::abs(c)) * (signs_differ() ? -1 : 1);
  const double scale = std::max(std::abs(p), larger);
  double z = p / scale * p + smaller / scale * larger;
  if (z >= 4 * ulp) {  // two real eigenvalues
    z = p + std::copysign(std::sqrt(scale) * std::sqrt(z), p);
    const double tau = lapy2(c, z);
    return {d + z, b - c, 0, d - larger / z * smaller, z / tau, c / tau};
  }

  // Complex or almost equal eigenvalues: the diagonal is made equal first.
  const double sigma = b + c, tau = lapy2(sigma, difference);
  double cs = std::sqrt((std::abs(sigma) / tau + 1) / 2);
  double sn = (sigma < 0 ? p : -p) / (cs * tau);
  const double aa = a * cs + b * sn, bb = b * cs - a * sn;
  const double cc = c * cs + d * sn, dd = d * cs - c * sn;
  b = bb * cs + dd * sn;
  c = cc * cs - aa * sn;
  const double mean = (cs * (aa + dd) + sn * (cc - bb)) / 2;
  if (c == 0 || (b != 0 && signs_differ())) return {mean, b, c, mean, cs, sn};
  if (b == 0) return {mean, -c, 0, mean, -sn, cs};
  const double root_b = std::sqrt(std::abs(b)), root_c = std::sqrt(std::abs(c));
  const double split = std::copysign(root_b * root_c, c), size = 1 / std::sqrt(std::abs(b + c));
  const double cs1 = root_b * size, sn1 = root_c * size;
  return {mean + split, b - c, 0, mean - split, cs * cs1 - sn * sn1, cs * sn1 + sn * cs1};
}

// I - t * u^T, where t = tau * u and u begins with 1.
template <int order>
class Reflector {
 public:
  // The one that takes x to (beta, 0, ...); beta is left in x[0].
  explicit Reflector(double* x) {
    const double tau = make_reflector(x[0], order - 1, x + 1, [=] {
      double squares = x[0] * x[0];
      for (int i = 1; i < order; ++i) squares = fma(x[i], x[i], squares);
      if (0x1p-900 < squares && squares < 0x1p900) return std::sqrt(squares);
      return lapy2(x[0], order == 3 ? lapy2(x[1], x[order - 1]) : x[1]);
    });
    u_[0] = 1, t_[0] = tau;
    for (int i = 1; i < order; ++i) u_[i] = x[i], t_[i] = tau * x[i];
  }
  double tau() const { return t_[0]; }

  // To rows k, k + 1, ... of the columns from `begin` to before `end`; a has `rows` rows.
  void from_left(Matrix a, int64_t rows, int64_t k, int64_t begin, int64_t end) const {
    using V = Vec<double>;
    int64_t j = begin;
    if (k + V::lanes <= rows)
      for (; j + V::lanes <= end; j += V::lanes) {
        V x[V::lanes];
        EACH(c, V::lanes) x[c] = load<V>(a[j + c] + k);
        transpose(x);
        apply(x);
        transpose(x);
        EACH(c, V::lanes) store(a[j + c] + k, x[c]);
      }
    for (; j < end; ++j) apply_at<double>(a[j] + k, 1);
  }
  // To columns k, k + 1, ... likewise.
  void from_right(Matrix a, int64_t k, int64_t begin, int64_t end) const {
    int64_t i = begin;
    for (; i + Vec<double>::lanes <= end; i += Vec<double>::lanes)
      apply_at<Vec<double>>(a[k] + i, a.ld);
    if ((end - i) & 2) apply_at<Vec<double, 2>>(a[k] + i, a.ld), i += 2;
    if (i < end) apply_at<double>(a[k] + i, a.ld);
  }

 private:
  template <class V>
  [[gnu::always_inline]] void apply(V* x) const {
    V sum = x[0];
#pragma GCC unroll 3
    for (int i = 1; i < order; ++i) sum = fma(splat<V>(u_[i]), x[i], sum);
    EACH(i, order) x[i] = fma(sum, splat<V>(-t_[i]), x[i]);
  }
  template <class V>
  [[gnu::always_inline]] void apply_at(double* at, int64_t stride) const {
    V x[order];
    EACH(i, order) x[i] = load<V>(at + i * stride);
    apply(x);
    EACH(i, order) store(at + i * stride, x[i]);
  }
  double u_[order], t_[order];
};

// Finds the eigenvalues of h, which is triangular outside the window already. With `with_schur` h
// becomes its Schur form T = Q^T * h * Q, and z, unless it is null, z * Q.
class Hseqr {
 public:
  Hseqr(bool with_schur, int64_t n, Window window, Matrix h, double* wr, double* wi, Matrix z)
      : with_schur_(with_schur), n_(n), window_(window), h_(h), wr_(wr), wi_(wi), z_(z) {}

  // Returns 0, or the end of that part of the window which did not converge.
  int64_t run() {
    const auto [begin, end] = window_;
    for (int64_t i = 0; i < n_; ++i)
      if (i < begin || i >= end) wr_[i] = h_[i][i], wi_[i] = 0;
    // What the reflectors left below the subdiagonal.
    for (int64_t j = 0; j < n_; ++j) std::fill(h_[j] + std::min(j + 2, n_), h_[j] + n_, 0.0);
    int64_t unfinished = end;
    while (unfinished > begin) {
      const int64_t start = split_off(unfinished);
      if (start < 0) return unfinished;
      if (unfinished - start == 1)
        wr_[start] = h_[start][start], wi_[start] = 0;
      else
        store_pair(start);
      unfinished = start;
    }
    return 0;
  }

 private:
  double size(int64_t i, int64_t j) const { return std::abs(h_[j][i]); }

  // Iterates until one or two rows before `end` stand alone, and returns the first of them; -1 when
  // that takes too long.
  int64_t split_off(int64_t end) {
    const int64_t most = 30 * std::max<int64_t>(10, window_.end - window_.begin);
    int64_t l = window_.begin;
    for (int64_t sweeps = 0; sweeps <= most; ++sweeps) {
      int64_t k = end - 1;
      while (k > l && !is_negligible(k)) --k;
      l = k;
      if (l > window_.begin) h_[l - 1][l] = 0;
      if (l >= end - 2) return l;
      sweep(l, end, shifts(l, end - 1, sweeps));
    }
    return -1;
  }

  // Whether the subdiagonal element in row k can be dropped.
  bool is_negligible(int64_t k) const {
    const double least = static_cast<double>(window_.end - window_.begin) * 0x1p-970;
    const double below = size(k, k - 1), above = size(k - 1, k);
    if (below <= least) return true;
    double around = size(k - 1, k - 1) + size(k, k);
    if (around == 0) {
      if (k - 2 >= window_.begin) around += size(k - 1, k - 2);
      if (k + 1 < window_.end) around += size(k + 1, k);
    }
    if (!(below <= ulp * around)) return false;
    const double own = size(k, k), difference = std::abs(h_[k - 1][k - 1] - h_[k][k]);
    const double ab = std::max(below, above), ba = std::min(below, above);
    const double aa = std::max(own, difference), bb = std::min(own, difference);
    const double scale = 1 / (ab + aa);
    return ab * scale * ba <= std::max(least, aa * scale * bb * ulp);
  }

  // Two shifts re + i * im and re - i * im; the closer of two real ones twice.
  struct Shifts {
    double re, im;
  };
  Shifts shifts(int64_t l, int64_t i, int64_t sweeps) const {
    double h11 = h_[i - 1][i - 1], h21 = h_[i - 1][i], h12 = h_[i][i - 1], h22 = h_[i][i];
    if (sweeps == 10 || sweeps == 20) {  // a cycle needs a push from outside
      const int64_t at = sweeps == 10 ? l : i;
      h21 =
          sweeps == 10 ? size(l + 1, l) + size(l + 2, l + 1) : size(i, i - 1) + size(i - 1, i - 2);
      h11 = h22 = fma(0.75, h21, h_[at][at]);
      h12 = -0.4375 * h21;
    }
    const double s = (std::abs(h11) + std::abs(h12)) + (std::abs(h21) + std::abs(h22));
    if (s == 0) return {0, 0};
    h11 /= s, h22 /= s;
    const double mean = (h11 + h22) / 2;
    // Each factor is divided by itself: their product may be too small for a number.
    const double determinant = fma(h11 - mean, h22 - mean, -(h21 / s * (h12 / s)));
    const double root = std::sqrt(std::abs(determinant));
    if (determinant >= 0) return {mean * s, root * s};
    const double upper = mean + root, lower = mean - root;
    return {(std::abs(upper - h22) <= std::abs(lower - h22) ? upper : lower) * s, 0};
  }

  // One double-shift step on rows and columns l to before `end`. It begins as far down as two small
  // subdiagonal elements in a row allow.
  void sweep(int64_t l, int64_t end, Shifts shift) {
    double y[3];
    int64_t m = end - 3;
    for (;; --m) {
      const double h11 = h_[m][m], h21 = h_[m][m + 1], h22 = h_[m + 1][m + 1];
      const double x = h11 - shift.re;
      double inverse = 1 / (std::abs(h21) + std::abs(shift.im) + std::abs(x));
      const double h21s = h21 * inverse;
      y[0] = fma(h21s, h_[m + 1][m], x * inverse * x + shift.im * inverse * shift.im);
      y[1] = h21s * (h22 + h11 - 2 * shift.re);
      y[2] = h21s * h_[m + 1][m + 2];
      inverse = 1 / (std::abs(y[1]) + std::abs(y[2]) + std::abs(y[0]));
      for (double& part : y) part *= inverse;
      if (m == l) break;
      const double around = std::abs(h22) + std::abs(h11) + size(m - 1, m - 1);
      if ((std::abs(y[1]) + std::abs(y[2])) * size(m, m - 1) <= ulp * std::abs(y[0]) * around)
        break;
    }
    for (int64_t k = m; k < end - 2; ++k) {
      if (k > m) std::copy_n(h_[k - 1] + k, 3, y);
      reflect<3>(l, end, m, k, y);
    }
    std::copy_n(h_[end - 3] + end - 2, 2, y);
    reflect<2>(l, end, m, end - 2, y);
  }

  template <int order>
  void reflect(int64_t l, int64_t end, int64_t m, int64_t k, double* y) {
    const Reflector<order> reflector(y);
    if (k > m) {
      h_[k - 1][k] = y[0];
      std::fill_n(h_[k - 1] + k + 1, order - 1, 0.0);
    } else if (m > l) {
      h_[m - 1][m] *= 1 - reflector.tau();
    }
    reflector.from_left(h_, n_, k, k, with_schur_ ? n_ : end);
    reflector.from_right(h_, k, with_schur_ ? 0 : l, std::min(k + 4, end));
    if (z_.first) reflector.from_right(z_, k, window_.begin, window_.end);
  }

  // The rows and columns i and i + 1 stand alone.
  void store_pair(int64_t i) {
    const Block b = lanv2(h_[i][i], h_[i + 1][i], h_[i][i + 1], h_[i + 1][i + 1]);
    wr_[i] = h_[i][i] = b.a;
    h_[i + 1][i] = b.b;
    h_[i][i + 1] = b.c;
    wr_[i + 1] = h_[i + 1][i + 1] = b.d;
    wi_[i] = b.imaginary_part();
    wi_[i + 1] = -wi_[i];
    if (with_schur_) {
      rot(n_ - i - 2, h_[i + 2] + i, h_.ld, h_[i + 2] + i + 1, h_.ld, b.cs, b.sn);
      rot(i, h_[i], 1, h_[i + 1], 1, b.cs, b.sn);
    }
    if (z_.first)
      rot(window_.end - window_.begin, z_[i] + window_.begin, 1, z_[i + 1] + window_.begin, 1, b.cs,
          b.sn);
  }

  bool with_schur_;
  int64_t n_;
  Window window_;
  Matrix h_;
  double *wr_, *wi_;
  Matrix z_;
};

}  // namespace qel::lapack::dgeev_small
