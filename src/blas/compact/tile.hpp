#pragma once

// The one loop behind products, solves and factorisations: H x W elements of C stay in registers
// while the terms x(i, p) * y(p, j) reach them one after the other, in the order of p.

#include "blas/compact/products.hpp"

namespace qel::compact {

// The terms that a step takes at once.
template <class Step>
inline constexpr int terms = 1;
template <class Step>
requires requires { Step::terms; }
inline constexpr int terms<Step> = Step::terms;

// The elements of a tile: as many as registers hold beside the factors of a step.
template <class E>
inline constexpr bool is_scalar = sizeof(Part<E>) == sizeof(RealIn<E>);
template <class E, class Step>
inline constexpr bool is_large = !is_split<E> && sizeof(E) == 32 && terms<Step> == 1;
template <class E, class Step>
inline constexpr int tile_rows = is_scalar<E>        ? 1
                                 : is_large<E, Step> ? 4
                                                     : 2;
template <class E, class Step>
inline constexpr int tile_cols = is_scalar<E>        ? 1
                                 : is_large<E, Step> ? 3
                                                     : 2;

// Calls work(size, first) for runs of at most `most` of n indices, without a short one at the end
// where two even ones do.
template <int most, class Work>
[[gnu::always_inline]] inline void in_runs(int64_t n, const Work& work) {
  for (int64_t i = 0; i < n;) {
    const int64_t left = n - i,
                  size = left <= most ? left : std::min<int64_t>(most, (left + 1) / 2);
    with_constant<1, most>(size, [&](auto constant) { work(constant, i); });
    i += size;
  }
}

// The same with full runs as long as there are any.
template <int most, class Work>
[[gnu::always_inline]] inline void in_blocks(int64_t n, const Work& work) {
  for (int64_t i = 0; i < n; i += most)
    with_constant<1, most>(std::min<int64_t>(most, n - i), [&](auto size) { work(size, i); });
}

// What the elements of a tile are when their first terms arrive: zeros, as stored, or multiples of
// that. A factor of zero does not read them.
struct Zeros {
  template <class E, int H, int W>
  [[gnu::always_inline]] void operator()(E (&t)[H][W], const View<E>&, int64_t = 0) const {
    EACH(i, H)
      EACH(j, W) t[i][j] = E{};
  }
};
struct AsStored {
  template <class E, int H, int W>
  [[gnu::always_inline]] void operator()(E (&t)[H][W], const View<E>& c, int64_t = 0) const {
    EACH(i, H)
      EACH(j, W) t[i][j] = c(i, j);
  }
};
template <class E>
class Multiple {
 public:
  template <class T>
  explicit Multiple(T factor)
      : is_zero_(is_zero(factor)), is_one_(is_one(factor)), factor_(splat_lanes<E>(factor)) {}
  template <int H, int W>
  [[gnu::always_inline]] void operator()(E (&t)[H][W], const View<E>& c, int64_t = 0) const {
    if (is_zero_) return Zeros{}(t, c);
    // A real product with one is the element itself, and cheaper than the question.
    if (is_split<E> && is_one_) return AsStored{}(t, c);
    EACH(i, H)
      EACH(j, W) t[i][j] = product(factor_, c(i, j));
  }

 private:
  bool is_zero_, is_one_;
  E factor_;
};

struct Nothing {
  template <class T>
  void operator()(T&, int64_t) const {}
};
// The depth of tiles that only finish their elements, which then have all registers.
using NoTerms = Constant<int64_t{0}>;

// A factor that is loaded once, not again for each product.
template <class E>
[[gnu::always_inline]] inline E in_register(E x) {
  if constexpr (is_split<E>)
    x.re = in_register(x.re), x.im = in_register(x.im);
  else if constexpr (!is_scalar<E>)
    asm("" : "+x"(x.v));
  return x;
}

enum class Shape { full, upper };

// step(t, x, y) adds terms<Step> terms to t: one of the elements x and y, or several of the row x
// and the column y. k is a multiple of that number. finish(t, group) has the last word before t is
// stored. Of an upper triangle nothing else is used.
template <int H, int W, Shape shape = Shape::full, class Step, class E, class Depth,
          class Start = AsStored, class Finish = Nothing>
[[gnu::always_inline]] inline void tile(int64_t groups, View<E> c, View<E> x, View<E> y, Depth k,
                                        const Step& step, const Start& start = {},
                                        const Finish& finish = {}) {
  const auto is_used = [](int i, int j) { return shape == Shape::full || j >= i; };
  for (int64_t group = 0; group < groups; ++group) {
    E t[H][W];
    start(t, c, group);
    constexpr int at_once = terms<Step>;
    for (int64_t p = 0; p < k; p += at_once) {
      if constexpr (at_once > 1) {
        EACH(i, H)
          EACH(j, W) t[i][j] = step(t[i][j], x.from(i, p), y.from(p, j));
      } else if constexpr (H < W) {
        E xs[H];
        EACH(i, H) xs[i] = in_register(x(i, p));
        EACH(j, W) {
          const E yj = in_register(y(p, j));
          EACH(i, H) t[i][j] = step(t[i][j], xs[i], yj);
        }
      } else {
        E ys[W];
        EACH(j, W) ys[j] = in_register(y(p, j));
        EACH(i, H) {
          const E xi = in_register(x(i, p));
          EACH(j, W)
            if (is_used(i, j)) t[i][j] = step(t[i][j], xi, ys[j]);
        }
      }
      if constexpr (is_scalar<E>) asm("");  // nothing here for the compiler to vectorize
    }
    finish(t, group);
    EACH(i, H)
      EACH(j, W)
        if (is_used(i, j)) c.set(i, j, t[i][j]);
    c.p += c.next, x.p += x.next, y.p += y.next;
  }
}

// C += X * Y with k terms for every one of m x n elements. Inlined into the loops around it, a tile
// would run out of registers.
template <class Step, class E, class Start = AsStored>
[[gnu::noinline]] void multiply(int64_t groups, int64_t m, int64_t n, int64_t k, View<E> c,
                                View<E> x, View<E> y, const Step& step, const Start& start = {}) {
  in_runs<tile_cols<E, Step>>(n, [&](auto w, int64_t j) {
    in_runs<tile_rows<E, Step>>(m, [&](auto h, int64_t i) {
      tile<h, w>(groups, c.from(i, j), x.from(i, 0), y.from(0, j), k, step, start);
    });
  });
}

}  // namespace qel::compact
