#pragma once

// y := alpha * op(A) * x + beta * y, where x is one vector or the sum of two. One loop nest serves
// general, band, symmetric and Hermitian matrices in every precision; what differs is in Matrix,
// Finish and the arithmetic.

#include <algorithm>
#include <array>

#include "xblas/arithmetic.hpp"

namespace qel::xblas {

// Element (i, j) of op(A) lies at a[i * out + j * in], with one pair of strides left of the
// diagonal and one from there on. Terms that a band has not lie outside first(i) <= j < last(i).
template <class T>
struct Matrix {
  struct Side {
    int64_t out, in;
    bool conjugate;
    bool operator==(const Side&) const = default;
  };
  const T* a;
  int64_t outputs, terms;
  Side before, from_diagonal;  // j < i, j >= i
  bool real_diagonal = false;
  int64_t below = 0, above = 0;  // of a band: terms i - below to i + above

  const T* at(const Side& side, int64_t i, int64_t j) const {
    return a + i * side.out + j * side.in;
  }
};

template <class T>
struct Vectors {
  std::array<const T*, 2> x;  // first logical elements
  int64_t incx;
  T alpha, beta;
  T* y;
  int64_t incy;
};

// Which steps follow the sums.
struct Finish {
  bool sums, scaled, old;  // form the sums; multiply them by alpha; add beta * y
  bool join_first;         // the sums over both x vectors are added before they are scaled
};

template <class P, class T, int vectors, bool band>
class Product {
  using V = typename P::Value;
  using R = typename V::Element;
  static constexpr int parts = Complex<T> ? 2 : 1;
  using Value = std::conditional_t<parts == 2, Parts<V>, V>;
  using Sum = std::conditional_t<parts == 2, Parts<typename P::Sum>, typename P::Sum>;
  // Enough sums side by side to hide the latency of one, few enough to stay in registers.
  static constexpr int words = sizeof(Sum) / sizeof(V) * vectors,
                       groups = words >= 8 ? 1 : 8 / words;
  static constexpr int tile = groups * V::lanes, most = 128;

  const Matrix<T> m;
  const Vectors<T> v;
  const Finish finish;
  // Outputs and terms that are packed at a time: many outputs where columns of A run along them and
  // must be converted, else many terms.
  const int block = !band && !std::is_same_v<T, R> && m.from_diagonal.out == 1 ? most : tile;
  const int chunk = 2048 / (block * parts), step = block * parts;
  // Terms of x by part; in a band each output begins one term after the one before it.
  static constexpr int span = 2048 / (tile * parts) + (band ? tile : 0);
  R panel[2048];  // op(A) by term, part and output
  R x[vectors][parts * span];
  Sum sums[vectors][most / V::lanes];

 public:
  Product(const Matrix<T>& m, const Vectors<T>& v, Finish finish) : m(m), v(v), finish(finish) {}

  void run() {
    for (int64_t i = 0; i < m.outputs; i += block) {
      const int count = std::min<int64_t>(block, m.outputs - i);
      for (auto& each : sums) std::fill_n(each, block / V::lanes, Sum{});
      // Of a band, those that lie in the matrix for any of these outputs.
      const int64_t begin = band ? std::max<int64_t>(0, m.below - i - count + 1) : 0;
      const int64_t end = band ? std::min(m.below + m.above + 1, m.terms + m.below - i) : m.terms;
      for (int64_t j = begin; finish.sums && j < end; j += chunk)
        add_terms(i, count, j, std::min<int64_t>(chunk, end - j));
      store_block(i, count);
    }
  }

 private:
  static void put(R* to, int64_t part_step, T value, bool conjugate = false) {
    if constexpr (parts == 2) {
      to[0] = value.re;
      to[part_step] = conjugate ? -value.im : value.im;
    } else {
      *to = value;
    }
  }
  static Value get(const R* from, int64_t part_step) {
    if constexpr (parts == 2)
      return {load<V>(from), load<V>(from + part_step)};
    else
      return load<V>(from);
  }
  static Value same(const R* from, int64_t part_step) {
    if constexpr (parts == 2)
      return {splat<V>(from[0]), splat<V>(from[part_step])};
    else
      return splat<V>(*from);
  }
  static Value same(T value) {
    R each[parts];
    put(each, 1, value);
    return same(each, 1);
  }

  void add_terms(int64_t i, int count, int64_t j, int terms) {
    const R* a = panel;
    int64_t next = step;
    if constexpr (band) {
      pack_band(i, count, j, terms);
    } else {
      for (int k = 0; k < vectors; ++k)
        for (int t = 0; t < terms; ++t) put(&x[k][t], span, v.x[k][(j + t) * v.incx]);
      const bool all_before = j + terms <= i,
                 all_from = j >= i + count - 1 || m.before == m.from_diagonal;
      const auto& side = all_before ? m.before : m.from_diagonal;
      if (std::is_same_v<T, R> && (all_before || all_from) && side.out == 1 && count == block) {
        a = reinterpret_cast<const R*>(m.at(side, i, j));  // as good as packed
        next = side.in;
      } else {
        pack(i, count, j, terms);
      }
    }
    for (int o = 0; o < count; o += tile) accumulate(a + o, next, terms, i + o - j, o);
  }

  // Walks each side of the diagonal in the direction in which it is stored.
  void pack(int64_t i, int count, int64_t j, int terms) {
    for (const bool before : {true, false}) {
      const auto& side = before ? m.before : m.from_diagonal;
      if (side.out == 1) {
        for (int t = 0; t < terms; ++t) {
          const int edge = std::clamp<int64_t>(j + t + 1 - i, 0, count);
          const int first = before ? edge : 0, last = before ? count : edge;
          const T* from = m.at(side, i, j + t);
          for (int o = first; o < last; ++o)
            put(panel + t * step + o, block, from[o], side.conjugate);
        }
      } else {
        for (int o = 0; o < count; ++o) {
          const int edge = std::clamp<int64_t>(i + o - j, 0, terms);
          const int first = before ? 0 : edge, last = before ? edge : terms;
          const T* from = m.at(side, i + o, j);
          for (int t = first; t < last; ++t)
            put(panel + t * step + o, block, from[t * side.in], side.conjugate);
        }
      }
    }
    if (parts == 2 && m.real_diagonal)
      for (int64_t d = std::max(i, j); d < std::min(i + count, j + terms); ++d)
        panel[(d - j) * step + block + d - i] = 0;
    // Idle lanes repeat a real one, which raises no exception of its own.
    if (count < block)
      for (R* row = panel; row < panel + terms * step; row += block)
        std::fill(row + count, row + block, *row);
  }

  // Terms j to j + terms of each output of the band; those outside the matrix are zeros on both
  // sides.
  void pack_band(int64_t i, int count, int64_t j, int terms) {
    const int64_t first = i - m.below + j;  // place in the matrix of the first output's first term
    const int last = count - 1 + terms;
    const int begin = std::clamp<int64_t>(-first, 0, last),
              end = std::clamp<int64_t>(m.terms - first, 0, last);
    if (count < tile || begin > 0 || end < last) {
      std::fill_n(panel, terms * step, R{});
      for (auto& each : x) std::fill(std::begin(each), std::end(each), R{});
    }
    for (int k = 0; k < vectors; ++k)
      for (int t = begin; t < end; ++t) put(&x[k][t], span, v.x[k][(first + t) * v.incx]);
    for (int o = 0; o < count; ++o) {
      const T* from = m.at(m.before, i + o, first + o);
      for (int t = std::max(begin - o, 0); t < std::min(end - o, terms); ++t)
        put(panel + t * step + o, block, from[t * m.before.in], m.before.conjugate);
    }
  }

  // Adds the terms to the sums of one tile, whose first output meets the diagonal at term
  // `diagonal`.
  [[gnu::flatten]] void accumulate(const R* a, int64_t next, int terms, int64_t diagonal,
                                   int output) {
    Sum sum[vectors][groups];
    for (int k = 0; k < vectors; ++k) std::copy_n(&sums[k][output / V::lanes], groups, sum[k]);
    for (int t = 0; t < terms; ++t, a += next) {
      const bool on_diagonal = m.real_diagonal && t >= diagonal && t < diagonal + tile;
      EACH(k, vectors) {
        EACH(g, groups) {
          const Value element = get(a + g * V::lanes, block);
          if constexpr (band)
            sum[k][g] = add<P>(sum[k][g], mul<P>(get(&x[k][t + g * V::lanes], span), element));
          else if (parts == 2 && on_diagonal)
            sum[k][g] = add<P>(sum[k][g], diagonal_term(element, same(&x[k][t], span),
                                                        t - diagonal - g * V::lanes));
          else
            sum[k][g] = add<P>(sum[k][g], mul<P>(element, same(&x[k][t], span)));
        }
      }
    }
    for (int k = 0; k < vectors; ++k) std::copy_n(sum[k], groups, &sums[k][output / V::lanes]);
  }

  // The lane on a real diagonal has no imaginary part that could spread an infinity from one part
  // of x to the other.
  static auto diagonal_term(Value element, Value x, int64_t lane) {
    if constexpr (parts == 2) {
      R keep[V::lanes];
      for (int i = 0; i < V::lanes; ++i) keep[i] = i != lane;
      const auto others = load<V>(keep) == splat<V>(R{1});
      return P::mul(element, x, {select(others, x.re, V{}), select(others, x.im, V{})});
    } else {
      return P::mul(element, x);
    }
  }

  void store_block(int64_t i, int count) {
    const Value alpha = same(v.alpha), beta = same(v.beta);
    T* const y = v.y + i * v.incy;
    R result[parts * most] = {};
    if (finish.old)
      for (int o = 0; o < count; ++o) put(result + o, block, y[o * v.incy]);
    for (int o = 0; o < count; o += V::lanes) {
      const Value old = get(result + o, block);
      const auto scaled_old = [&] { return band ? mul<P>(beta, old) : mul<P>(old, beta); };
      if (finish.sums) {
        const Sum sum = combined(o / V::lanes, alpha);
        put_heads(result + o, finish.old ? add<P>(sum, scaled_old()) : sum);
      } else if (finish.old) {
        put_heads(result + o, scaled_old());
      }
    }
    for (int o = 0; o < count; ++o) {
      if constexpr (parts == 2)
        y[o * v.incy] = {Real<T>(result[o]), Real<T>(result[block + o])};
      else
        y[o * v.incy] = T(result[o]);
    }
  }

  Sum combined(int group, Value alpha) const {
    const auto scale = [&](Sum sum) { return finish.scaled ? Sum(mul<P>(sum, alpha)) : sum; };
    const Sum first = sums[0][group], last = sums[vectors - 1][group];
    if constexpr (vectors == 1) return scale(first);
    return finish.join_first ? scale(add<P>(first, last)) : add<P>(scale(first), scale(last));
  }

  template <class N>
  void put_heads(R* to, N value) const {
    if constexpr (parts == 2) {
      store(to, P::head(value.re));
      store(to + block, P::head(value.im));
    } else {
      store(to, P::head(value));
    }
  }
};

enum Precision : int32_t { single = 211, extra = 214 };  // between them: double

template <int vectors, bool band, class T>
void multiply(const Matrix<T>& m, const Vectors<T>& v, Finish finish, int32_t precision) {
  constexpr bool narrow = std::is_same_v<Real<T>, float>;
  if (precision == extra)
    Product<Double2<narrow>, T, vectors, band>(m, v, finish).run();
  else if (narrow && precision == single)
    Product<Plain<Real<T>>, T, vectors, band>(m, v, finish).run();
  else
    Product<Plain<double>, T, vectors, band>(m, v, finish).run();
}

}  // namespace qel::xblas
