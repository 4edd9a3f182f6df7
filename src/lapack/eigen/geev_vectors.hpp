#pragma once

// Eigenvectors from the real Schur form. Real vectors have one column, those of a complex pair two,
// the real and the imaginary parts of the first one.

#include "lapack/eigen/geev_schur.hpp"

namespace qel::lapack::dgeev_small {

// a / b without overflow or underflow on the way. Real operands take a real division.
inline ComplexDouble ladiv(ComplexDouble a, ComplexDouble b) {
  if (a.im == 0 && b.im == 0) return {a.re / b.re, 0};
  double scale = 1;
  const auto bring_into_range = [](ComplexDouble& x) {
    const double size = std::max(std::abs(x.re), std::abs(x.im));
    const double factor = size >= 0x1p1023 ? 0.5 : size <= 0x1p-143 ? 0x1p107 : 1;
    x = scaled_by(x, factor);
    return factor;
  };
  const bool by_real = std::abs(b.im) <= std::abs(b.re);
  scale /= bring_into_range(a);
  scale *= bring_into_range(b);
  if (!by_real) std::swap(a.re, a.im), std::swap(b.re, b.im);
  const double r = b.im / b.re, t = 1 / fma(b.im, r, b.re);
  const auto part = [&](double x, double y) {
    if (r == 0) return (x + b.im * y / b.re) * t;
    return y * r != 0 ? (x + y * r) * t : x * t + y * t * r;
  };
  const double re = part(a.re, a.im) * scale, im = part(a.im, -a.re) * scale;
  return {re, by_real ? im : -im};
}

// Solves (A - w * I) * x = scale * b, or with A^T, for a diagonal block A of order 1 or 2. A pivot
// below `least` is raised to it, and scale <= 1 keeps x in range.
struct Laln2 {
  ComplexDouble x[2];
  double scale = 1, norm = 0;  // the norm of x by |re| + |im|

  Laln2(Op op, int64_t order, double least, const Matrix& a, const ComplexDouble* b,
        ComplexDouble w) {
    least = std::max(least, 0x1p-1021);
    if (order == 1)
      solve_one(least, {a[0][0] - w.re, -w.im}, b[0]);
    else
      solve_two(least, a, op == Op::none ? a[0][1] : a[1][0], op == Op::none ? a[1][0] : a[0][1], b,
                w);
  }

 private:
  static constexpr double most = 0x1p1021;

  // For a right-hand side of that size over a pivot of that size.
  void limit(double right, double pivot) {
    if (pivot < 1 && right > 1 && right > most * pivot) scale = 1 / right;
  }

  void solve_one(double least, ComplexDouble pivot, ComplexDouble b) {
    if (magnitude(pivot) < least) pivot = {least, 0};
    limit(magnitude(b), magnitude(pivot));
    x[0] = ladiv(scaled_by(b, scale), pivot);
    norm = magnitude(x[0]);
  }

  void solve_two(double least, const Matrix& a, double c21, double c12, const ComplexDouble* b,
                 ComplexDouble w) {
    const ComplexDouble c[2][2] = {{{a[0][0] - w.re, -w.im}, {c21, 0}},
                                   {{c12, 0}, {a[1][1] - w.re, -w.im}}};  // by columns
    int row = 0, column = 0;
    double largest = 0;
    for (int j = 0; j < 2; ++j)
      for (int i = 0; i < 2; ++i)
        if (magnitude(c[j][i]) > largest) largest = magnitude(c[j][i]), row = i, column = j;
    if (largest < least) {
      const double size = std::max(magnitude(b[0]), magnitude(b[1]));
      limit(size, least);
      for (int i = 0; i < 2; ++i) x[i] = scaled_by(b[i], scale / least);
      norm = scale / least * size;
      return;
    }
    // Eliminate with the largest element as the pivot.
    const ComplexDouble inverse = ladiv({1, 0}, c[column][row]);
    const ComplexDouble lower = mul(inverse, c[column][!row]), right = c[!column][row];
    ComplexDouble left_over = c[!column][!row] - mul(right, lower);
    if (magnitude(left_over) < least) left_over = {least, 0};
    ComplexDouble b1 = b[row], b2 = b[!row] - mul(lower, b[row]);
    const double size =
        std::max(magnitude(left_over) * magnitude(inverse) * magnitude(b1), magnitude(b2));
    limit(size, magnitude(left_over));
    b1 = scaled_by(b1, scale), b2 = scaled_by(b2, scale);
    const ComplexDouble x2 = ladiv(b2, left_over);
    x[!column] = x2;
    x[column] = mul(inverse, b1) - mul(mul(inverse, right), x2);
    norm = std::max(magnitude(x[0]), magnitude(x[1]));
    if (norm > 1 && largest > 1 && norm > most / largest) {
      const double less = largest / most;
      for (ComplexDouble& part : x) part = scaled_by(part, less);
      norm *= less;
      scale *= less;
    }
  }
};

// Replaces the Schur vectors in v by the eigenvectors of the matrix that they belong to.
class Trevc {
 public:
  // `work` takes 3 * n elements.
  Trevc(int64_t n, Matrix t, double* work) : n_(n), t_(t), sums_(work), x_{work + n, work + 2 * n} {
    for (int64_t j = 0; j < n; ++j)
      sums_[j] = lane_sum<by_fours>(j, 0.0, [&]<class V>(int64_t i) {
        return Factors{magnitude(load<V>(t[j] + i)), splat<V>(1.0)};
      });
  }

  void right(Matrix v) const {
    for (int64_t end = n_; end > 0;) {
      const int64_t begin = end - order_at(end - 1, -1);
      const Pair p = start(begin, end - begin, Side::right);
      for (int64_t j = begin; j > 0;) j = substitute_up(j, p);
      finish(v, p, 0, begin);
      end = begin;
    }
  }

  void left(Matrix v) const {
    for (int64_t begin = 0; begin < n_;) {
      const Pair p = start(begin, order_at(begin, 1), Side::left);
      const int64_t end = begin + p.parts;
      double largest = 1;
      for (int64_t j = end; j < n_;) j = substitute_down(j, p, largest);
      finish(v, p, end, n_);
      begin = end;
    }
  }

 private:
  // The eigenvalue of the diagonal block at `begin` and the number of columns of its vector.
  struct Pair {
    int64_t begin, parts;
    ComplexDouble value;
    double least;  // pivot
  };
  static constexpr double in_range = (1 - ulp) * 0x1p970;  // divided by n

  // The order of the diagonal block that has row i as its last (towards -1) or its first one.
  int64_t order_at(int64_t i, int64_t towards) const {
    const int64_t other = i + towards;
    if (other < 0 || other >= n_) return 1;
    return t_[std::min(i, other)][std::max(i, other)] != 0 ? 2 : 1;
  }
  double limit() const { return in_range / static_cast<double>(n_); }

  void scale_vector(const Pair& p, int64_t begin, int64_t end, double factor) const {
    if (factor == 1) return;
    for (int64_t part = 0; part < p.parts; ++part) scale_by(factor, end - begin, x_[part] + begin);
  }

  // Sets the elements of the vector within its own block, and the right-hand side for the others.
  Pair start(int64_t k, int64_t parts, Side side) const {
    const bool is_right = side == Side::right;
    Pair p{k, parts, {t_[k][k], 0}, 0};
    x_[0][k] = 1;
    if (parts == 2) {
      const double upper = t_[k + 1][k], lower = t_[k][k + 1];
      p.value.im = std::sqrt(std::abs(upper)) * std::sqrt(std::abs(lower));
      const bool by_upper = std::abs(upper) >= std::abs(lower);
      double &own = x_[0][k], &other = x_[1][k + 1];
      own = other = 1;
      if (is_right)
        (by_upper ? other : own) = by_upper ? p.value.im / upper : -p.value.im / lower;
      else
        (by_upper ? own : other) = by_upper ? p.value.im / upper : -p.value.im / lower;
      x_[0][k + 1] = x_[1][k] = 0;
    }
    p.least = std::max(ulp * magnitude(p.value), static_cast<double>(n_) * 0x1p-970);
    for (int64_t part = 0; part < parts; ++part) {
      const double own = x_[part][k + part];
      if (is_right)
        for (int64_t i = 0; i < k; ++i) x_[part][i] = -own * t_[k + part][i];
      else
        for (int64_t i = k + parts; i < n_; ++i) x_[part][i] = -own * t_[i][k + part];
    }
    return p;
  }

  Laln2 solve_block(Op op, int64_t j, int64_t order, const Pair& p, ComplexDouble w) const {
    ComplexDouble b[2] = {};
    for (int64_t i = 0; i < order; ++i) b[i] = {x_[0][j + i], p.parts == 2 ? x_[1][j + i] : 0};
    return Laln2(op, order, p.least, {t_[j] + j, t_.ld}, b, w);
  }
  void store_block(const Laln2& solution, int64_t j, int64_t order, const Pair& p) const {
    for (int64_t i = 0; i < order; ++i) {
      x_[0][j + i] = solution.x[i].re;
      if (p.parts == 2) x_[1][j + i] = solution.x[i].im;
    }
  }

  // Solves for the block before row `end` and takes it out of the rows above. Returns its first
  // row.
  int64_t substitute_up(int64_t end, const Pair& p) const {
    const int64_t order = order_at(end - 1, -1), j = end - order;
    Laln2 s = solve_block(Op::none, j, order, p, p.value);
    if (s.norm > 1) {
      const double less = 1 / s.norm;
      if (*std::max_element(sums_ + j, sums_ + end) > limit() * less) {
        for (ComplexDouble& x : s.x) x = scaled_by(x, less);
        s.scale *= less;
      }
    }
    scale_vector(p, 0, p.begin + p.parts, s.scale);
    store_block(s, j, order, p);
    for (int64_t part = 0; part < p.parts; ++part) {
      if (order == 1)
        subtract_scaled(j, x_[part][j], t_[j], x_[part]);
      else
        subtract_two(j, x_[part] + j, t_[j], t_[j + 1], x_[part]);
    }
    return j;
  }

  // y -= x[0] * a + x[1] * b. Elements that fill no vector round both products.
  static void subtract_two(int64_t n, const double* x, const double* a, const double* b,
                           double* y) {
    using V = Vec<double>;
    int64_t i = 0;
    for (; i + V::lanes <= n; i += V::lanes)
      store(y + i, load<V>(y + i) +
                       fnma(splat<V>(x[0]), load<V>(a + i), -(splat<V>(x[1]) * load<V>(b + i))));
    for (; i < n; ++i) y[i] -= x[0] * a[i] + x[1] * b[i];
  }

  // Takes the rows above out of the block at row j and solves for it. Returns the row behind it.
  // `largest` is the greatest size in the vector so far.
  int64_t substitute_down(int64_t j, const Pair& p, double& largest) const {
    const int64_t order = order_at(j, 1), end = j + order, known = p.begin + p.parts;
    if (*std::max_element(sums_ + j, sums_ + end) > limit() / largest) {
      scale_vector(p, p.begin, n_, 1 / largest);
      largest = 1;
    }
    for (int64_t part = 0; part < p.parts; ++part)
      for (int64_t i = j; i < end; ++i)
        x_[part][i] -= lane_sum<by_fours>(j - known, 0.0, [&]<class V>(int64_t k) {
          return Factors{load<V>(t_[i] + known + k), load<V>(x_[part] + known + k)};
        });
    const Laln2 s = solve_block(Op::transpose, j, order, p, conj(p.value));
    scale_vector(p, p.begin, n_, s.scale);
    store_block(s, j, order, p);
    for (int64_t part = 0; part < p.parts; ++part)
      for (int64_t i = j; i < end; ++i) largest = std::max(largest, std::abs(x_[part][i]));
    return end;
  }

  // Multiplies by the Schur vectors, where the other elements of x stand in rows `from` to before
  // `to`, and makes the largest element of the vector 1.
  void finish(Matrix v, const Pair& p, int64_t from, int64_t to) const {
    double *const re = v[p.begin], *const im = v[p.begin + p.parts - 1];
    for (int64_t part = 0; part < p.parts; ++part) {
      scale_by(x_[part][p.begin + part], n_, v[p.begin + part]);
      add_columns(n_, to - from, {v[from], v.ld}, x_[part] + from, v[p.begin + part]);
    }
    double largest = 0;
    if (p.parts == 1)
      largest = extreme_magnitude<Extreme::largest>(n_, re);
    else
      for (int64_t i = 0; i < n_; ++i)
        largest = std::max(largest, std::abs(re[i]) + std::abs(im[i]));
    for (int64_t part = 0; part < p.parts; ++part) scale_by(1 / largest, n_, v[p.begin + part]);
  }

  int64_t n_;
  Matrix t_;
  double *sums_, *x_[2];  // the sum of each column's sizes above the diagonal; the vector
};

// Gives every eigenvector the norm 1, and makes the largest element of a complex one real. `work`
// takes n elements.
inline void normalize(int64_t n, Matrix v, const double* wi, double* work) {
  for (int64_t j = 0; j < n; ++j) {
    if (wi[j] == 0) {
      scale_by(1 / scaled_norm(n, v[j]), n, v[j]);
    } else if (wi[j] > 0) {
      double *const re = v[j], *const im = v[j + 1];
      const double factor = 1 / lapy2(scaled_norm(n, re), scaled_norm(n, im));
      scale_by(factor, n, re);
      scale_by(factor, n, im);
      for (int64_t i = 0; i < n; ++i) work[i] = fma(im[i], im[i], re[i] * re[i]);
      const int64_t largest = std::max_element(work, work + n) - work;
      const double f = re[largest], g = im[largest];
      double size = lapy2(f, g);
      if (f == 0 ? g < 0 : f < 0 && std::abs(f) >= std::abs(g)) size = -size;
      rot(n, re, 1, im, 1, f / size, g / size);
      im[largest] = 0;
    }
  }
}

}  // namespace qel::lapack::dgeev_small
