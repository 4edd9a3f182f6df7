#include "base/export.hpp"
#include "blas/level3/scale.hpp"
#include "blas/level3/unpacked.hpp"
#include "blas/level3/unpacked_rows.hpp"

namespace qel {
namespace {

// step(i) for 0 to n - 1 in either direction.
template <class Step>
void each_index(int64_t n, bool ascending, const Step& step) {
  for (int64_t i = 0; i < n; ++i) step(ascending ? i : n - 1 - i);
}

// start plus or minus the products b[i] * a[i].
template <bool subtract, class T>
T add_dot(int64_t n, T start, const T* b, Line<T> a) {
  constexpr SumPlan order = std::same_as<T, float>    ? plan({2, 8, 16, fused})
                            : std::same_as<T, double> ? plan({4, 4, 16, fused}, {1, 4, 4, separate})
                            : std::same_as<T, ComplexFloat> ? plan({1, 4, 8})
                                                            : plan({2, 2, 4});
  return lane_sum<order>(n, start, [&]<class V>(int64_t i) {
    const V lead = load<V>(b + i);
    return Factors<V>{subtract ? -lead : lead, a.template get<V>(i)};
  });
}

// a / b. The wider type keeps the squares of b from overflow and underflow.
template <class T>
T quotient(T a, T b) {
  if constexpr (Complex<T>) {
    using Wide = std::conditional_t<std::same_as<T, ComplexFloat>, double, long double>;
    const Wide re = b.re, im = b.im, size = re * re + im * im;
    return {Real<T>((a.re * re + a.im * im) / size), Real<T>((a.im * re - a.re * im) / size)};
  } else {
    return a / b;
  }
}

template <class T>
void divide(int64_t rows, T* x, T by) {
  if constexpr (Complex<T>)
    for (int64_t i = 0; i < rows; ++i) x[i] = quotient(x[i], by);
  else
    each_row<T>(0, rows, [&]<class V>(int64_t i) { store(x + i, load<V>(x + i) / splat<V>(by)); });
}

template <class T>
void multiply(int64_t rows, T factor, T* x, int64_t led) {
  each_row<T>(0, led,
              [&]<class V>(int64_t i) { store(x + i, mul(splat<V>(factor), load<V>(x + i))); });
  each_row<T>(led, rows,
              [&]<class V>(int64_t i) { store(x + i, mul(load<V>(x + i), splat<V>(factor))); });
}

template <class T, class Storage>
struct Triangular {
  Op op;
  Diag diag;
  int64_t m, n;
  T alpha;
  Storage a;
  T* b;
  int64_t ldb;

  bool upper() const { return a.uplo == Uplo::upper; }
  bool unit() const { return diag == Diag::unit; }
  Rows beside(int64_t j) const { return beside_diagonal(a.uplo, j, a.n); }
  T element(int64_t i, int64_t j) const {
    const T x = a(j).at[i];
    return is_conjugated(op) ? conj(x) : x;
  }
  // Rows of column j of A as they enter a sum.
  Line<T> column(int64_t j, int64_t from) const { return {a(j).at + from, 1, is_conjugated(op)}; }

  void solve_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      if (!is_one(alpha)) scale(m, 1, alpha, x, ldb);
      each_index(m, !upper(), [&](int64_t k) {
        if (!unit()) x[k] = quotient(x[k], element(k, k));
        const Rows rest = beside(k);
        update(rest.count(), -x[k], a(k).at + rest.begin, x + rest.begin,
               led_rows<T>(rest.count(), 8));
      });
    }
  }
  void solve_left_transposed() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      each_index(m, upper(), [&](int64_t i) {
        const Rows known = beside(i);
        const T rest = add_dot<true>(known.count(), scaled(x[i], alpha), x + known.begin,
                                     column(i, known.begin));
        x[i] = unit() ? rest : quotient(rest, element(i, i));
      });
    }
  }
  void solve_right() const {
    each_index(n, upper(), [&](int64_t j) {
      T* const x = b + j * ldb;
      if (!is_one(alpha)) scale(m, 1, alpha, x, ldb);
      const Rows known = beside(j);
      for (int64_t k = known.begin; k < known.end; ++k)
        update(m, -element(k, j), b + k * ldb, x, led_rows<T>(m));
      if (!unit()) divide(m, x, element(j, j));
    });
  }
  void solve_right_transposed() const {
    each_index(n, !upper(), [&](int64_t k) {
      T* const x = b + k * ldb;
      if (!unit()) divide(m, x, element(k, k));
      const Rows rest = beside(k);
      for (int64_t j = rest.begin; j < rest.end; ++j)
        update(m, -element(j, k), x, b + j * ldb, led_rows<T>(m, group_of(j, rest)));
      if (!is_one(alpha)) scale(m, 1, alpha, x, ldb);
    });
  }

  void multiply_left() const {
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      each_index(m, upper(), [&](int64_t k) {
        if (!Complex<T> && is_zero(x[k])) return;
        const T factor = upper() && k == 0 ? mul(x[k], alpha) : scaled(x[k], alpha);
        const Rows rest = beside(k);
        update(rest.count(), factor, a(k).at + rest.begin, x + rest.begin,
               led_rows<T>(rest.count()));
        x[k] = unit() ? factor : mul(element(k, k), factor);
      });
    }
  }
  void multiply_left_transposed() const {
    constexpr bool is_z = std::same_as<T, ComplexDouble>;
    for (int64_t j = 0; j < n; ++j) {
      T* const x = b + j * ldb;
      each_index(m, !upper(), [&](int64_t i) {
        T sum = x[i];
        if (!unit())
          sum = is_z && is_conjugated(op) ? mul(sum, element(i, i)) : mul(element(i, i), sum);
        const Rows rest = beside(i);
        sum = add_dot<false>(rest.count(), sum, x + rest.begin, column(i, rest.begin));
        x[i] = scaled(sum, alpha);
      });
    }
  }
  void multiply_right() const {
    each_index(n, !upper(), [&](int64_t j) {
      T* const x = b + j * ldb;
      multiply(m, unit() ? alpha : scaled(element(j, j), alpha), x, led_rows<T>(m, 8));
      const Rows rest = beside(j);
      for (int64_t k = rest.begin; k < rest.end; ++k)
        update(m, scaled(element(k, j), alpha), b + k * ldb, x, led_rows<T>(m));
    });
  }
  void multiply_right_transposed() const {
    // The lower triangle exchanges the factors of the diagonal.
    const bool exchanged = !upper() && (std::same_as<T, ComplexFloat> || is_conjugated(op));
    each_index(n, upper(), [&](int64_t k) {
      T* const x = b + k * ldb;
      const Rows rest = beside(k);
      for (int64_t j = rest.begin; j < rest.end; ++j)
        update(m, scaled(element(j, k), alpha), x, b + j * ldb, led_rows<T>(m, 4));
      const T factor = unit()      ? alpha
                       : exchanged ? scaled(alpha, element(k, k))
                                   : scaled(element(k, k), alpha);
      if (!is_one(factor)) multiply(m, factor, x, led_rows<T>(m, 8));
    });
  }

  // Columns are updated in pairs, a last one without a partner alone.
  static int group_of(int64_t j, Rows columns) {
    return j == columns.end - 1 && columns.count() % 2 ? 8 : 4;
  }
};

}  // namespace

template <class T>
void trsm_unpacked(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                   const T* a, int64_t lda, T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const bool left = side == Side::left;
  const Triangular<T, FullTriangle<const T>> problem{
      op, diag, m, n, alpha, {a, left ? m : n, lda, uplo}, b, ldb};
  if (is_transposed(op))
    left ? problem.solve_left_transposed() : problem.solve_right_transposed();
  else
    left ? problem.solve_left() : problem.solve_right();
}

template <class T, class Storage>
void trmm_unpacked(Side side, Op op, Diag diag, int64_t m, int64_t n, T alpha, Storage a, T* b,
                   int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const Triangular<T, Storage> problem{op, diag, m, n, alpha, a, b, ldb};
  const bool left = side == Side::left;
  if (is_transposed(op))
    left ? problem.multiply_left_transposed() : problem.multiply_right_transposed();
  else
    left ? problem.multiply_left() : problem.multiply_right();
}

#define INSTANTIATE(p, T)                                                                       \
  template void trsm_unpacked(Side, Uplo, Op, Diag, int64_t, int64_t, T, const T*, int64_t, T*, \
                              int64_t);                                                         \
  template void trmm_unpacked(Side, Op, Diag, int64_t, int64_t, T, FullTriangle<const T>, T*,   \
                              int64_t);                                                         \
  template void trmm_unpacked(Side, Op, Diag, int64_t, int64_t, T, PackedTriangle<const T>, T*, \
                              int64_t);
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
