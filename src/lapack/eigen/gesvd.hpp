#pragma once

// Singular values and vectors of small square matrices: A = U * diag(s) * VT, by rotations of pairs
// of rows and columns until nothing is left beside the diagonal.

#include <algorithm>
#include <cmath>

#include "lapack/common.hpp"

namespace qel::lapack {

// The rotations from the left and from the right that make a real 2 x 2 matrix diagonal. The left
// one makes it symmetric on the way.
template <class R>
struct PairRotation {
  PairRotation(R pp, R pq, R qp, R qq) {
    constexpr R tiny = lamch<R>::safmin;
    const auto length = [](R x) { return lapy2(R{1}, x); };
    const R skew = qp - pq;
    R c = 0, s = 1;
    if (!(tiny > std::fabs(skew))) {
      const R ratio = (qq + pp) / skew;
      c = 1 / length(ratio);
      s = ratio * c;
    }
    const R beside = fma(pq, s, c * qq);
    if (!(tiny > std::fabs(beside) + std::fabs(beside))) {
      const R across = fma(-s, pp, -(c * (qp + pq)));
      const R ratio = (s * qq + across) * R(0.5) / beside;
      const R tangent = (ratio > 0 ? 1 : -1) / (length(ratio) + std::fabs(ratio));
      right_c = 1 / length(tangent);
      right_s = right_c * tangent;
    }
    left_c = fma(right_s, c, right_c * s);
    left_s = fma(right_c, c, -(right_s * s));
  }
  R left_c, left_s, right_c = 1, right_s = 0;
};

template <class T, class Order>
class JacobiSvd {
  using R = Real<T>;

 public:
  // U or V is null when nobody wants it. V is the transpose of VT, whose rows would turn slowly.
  JacobiSvd(Order n, Columns<T> a, Columns<T> u, Columns<T> v) : n_(n), a_(a), u_(u), v_(v) {}

  // Returns whether all that is left beside the diagonal is rounding.
  bool diagonalize() {
    for (int64_t i = 0; i < n_; ++i) see(at(i, i));
    if (n_ == 2) return rotate(0, 1), true;
    for (int64_t sweep = 0; sweep < 5 * n_; ++sweep) {
      bool changed = false;
      for (int64_t p = 1; p < n_; ++p)
        for (int64_t q = 0; q < p; ++q) changed |= rotate(p, q);
      if (!changed) return true;
    }
    const R limit = n_ * lamch<R>::eps * largest_;
    for (int64_t j = 0; j < n_; ++j)
      for (int64_t i = 0; i < n_; ++i)
        if (i != j && !(magnitude(at(i, j)) <= limit)) return false;
    return true;
  }

  // Makes the diagonal real and positive, and sorts it.
  void finish(R* s) {
    for (int64_t i = 0; i < n_; ++i) {
      T& d = at(i, i);
      if constexpr (Complex<T>) {
        const T phase =
            std::fabs(d.im) > lamch<R>::safmin ? direction(d) : T{d.re < 0 ? R{-1} : R{1}};
        if (phase == T{1}) {
          d.im = 0;
          continue;
        }
        d = {phase.im == 0 ? -d.re : lapy2(d.re, d.im), 0};
        scale_column(u_, i, phase);
      } else if (d < 0) {
        d = -d;
        scale_column(u_, i, T{-1});
      }
    }
    for (int64_t i = 0; i < n_; ++i) {
      int64_t p = i;
      for (int64_t j = i + 1; j < n_; ++j)
        if (magnitude(at(j, j)) > magnitude(at(p, p))) p = j;
      if (p != i) {
        const auto exchange = [](auto& x, auto& y) { std::swap(x, y); };
        exchange(at(i, i), at(p, p));
        turn_columns(u_, i, p, exchange);
        turn_columns(v_, i, p, exchange);
      }
      s[i] = real_part(at(i, i));
    }
  }

 private:
  T& at(int64_t i, int64_t j) const { return a_[j][i]; }

  void see(T diagonal) {
    const R size = magnitude(diagonal);
    largest_ = largest_ > size ? largest_ : size;
  }
  R negligible() const { return static_cast<R>(double{lamch<R>::eps} * 0.1 * double{largest_}); }
  bool beside(int64_t p, int64_t q, R limit) const {
    return magnitude(at(p, q)) > limit || magnitude(at(q, p)) > limit;
  }

  // Works on the elements of two rows or columns in pairs.
  template <class Turn>
  void turn_rows(int64_t p, int64_t q, const Turn& turn) const {
    T *x = &at(p, 0), *y = &at(q, 0);
    const int64_t ld = a_.ld;
    for (int64_t j = 0; j < n_; ++j, x += ld, y += ld) turn(*x, *y);
  }
  template <class Turn>
  void turn_columns(Columns<T> m, int64_t p, int64_t q, const Turn& turn) const {
    if (m.first == nullptr) return;
    T *const x = m[p], *const y = m[q];
    int64_t i = 0;
    using V = Vec<T>;
    for (; i + V::lanes <= n_; i += V::lanes) {
      V a = load<V>(x + i), b = load<V>(y + i);
      turn(a, b);
      store(x + i, a);
      store(y + i, b);
    }
    for (; i < n_; ++i) turn(x[i], y[i]);
  }
  void scale_row(int64_t i, T factor) const {
    for (int64_t j = 0; j < n_; ++j) at(i, j) = mul(factor, at(i, j));
  }
  void scale_column(Columns<T> m, int64_t j, T factor) const {
    for (int64_t i = 0; m.first && i < n_; ++i) m[j][i] = mul(factor, m[j][i]);
  }

  static T direction(T x) {
    const R length = lapy2(x.re, x.im);
    return {x.re / length, x.im / length};
  }

  // Rows and columns p and q. Returns whether there was anything to do.
  bool rotate(int64_t p, int64_t q) {
    if (!beside(p, q, std::max(lamch<R>::safmin, negligible()))) return false;
    if constexpr (Complex<T>) {
      make_real(p, q);
      see(at(p, p)), see(at(q, q));
      if (!beside(p, q, negligible())) return true;
    }
    const PairRotation<R> r(real_part(at(p, p)), real_part(at(p, q)), real_part(at(q, p)),
                            real_part(at(q, q)));
    const auto left = [=]<class V>(V& x, V& y) {
      const V c = splat_parts<V, T>(r.left_c), s = splat_parts<V, T>(r.left_s), was = x;
      x = fma(y, s, multiply_parts(was, c));
      y = fma(c, y, -multiply_parts(was, s));
    };
    const auto right = [=]<class V>(V& x, V& y) {
      const V c = splat_parts<V, T>(r.right_c), s = splat_parts<V, T>(r.right_s), was = x;
      x = fma(was, c, -multiply_parts(y, s));
      y = fma(c, y, multiply_parts(was, s));
    };
    turn_rows(p, q, left);
    turn_columns(u_, p, q, left);
    turn_columns(a_, p, q, right);
    turn_columns(v_, p, q, right);
    see(at(p, p)), see(at(q, q));
    return true;
  }

  // Clears a(q, p) by a complex rotation from the left, then takes the phases of the other three.
  void make_real(int64_t p, int64_t q) const {
    const T pp = at(p, p), qp = at(q, p);
    const R length = lapy2(lapy2(pp.re, pp.im), lapy2(qp.re, qp.im));
    const bool turned = length >= lamch<R>::safmin;  // a smaller one has no exact direction
    if (turned) {
      const T c = {pp.re / length, -pp.im / length}, s = {qp.re / length, qp.im / length};
      const auto rotation = [](T by_x, T by_y) {
        return [=]<class V>(V& x, V& y) {
          const V was = x;
          x = mul(splat<V>(by_x), was) + mul(splat<V>(by_y), y);
          y = mul(splat<V>(conj(by_x)), y) - mul(splat<V>(conj(by_y)), was);
        };
      };
      turn_rows(p, q, rotation(c, conj(s)));
      turn_columns(u_, p, q, rotation(conj(c), s));
    } else {
      at(p, p) = at(q, p) = T{};
    }
    const auto has_phase = [](T x) { return std::fabs(x.im) > lamch<R>::safmin; };
    if (has_phase(at(p, q))) {
      const T phase = direction(at(p, q));
      if (turned)
        scale_column(a_, q, conj(phase)), scale_column(v_, q, phase);
      else
        scale_row(p, conj(phase)), scale_column(u_, p, phase);
    }
    if (has_phase(at(q, q))) {
      const T phase = direction(at(q, q));
      scale_row(q, conj(phase));
      scale_column(u_, q, phase);
    }
  }

  Order n_;
  Columns<T> a_, u_, v_;
  R largest_ = 0;  // on the diagonal so far
};

}  // namespace qel::lapack
