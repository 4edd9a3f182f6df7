// Inverses of batches from their LU factors: invert_batch finds a place to work in, `invert` picks
// the roundings and whether registers hold a matrix.

#include "blas/compact/tile.hpp"
#include "kernel_api/compact_lapack.hpp"
#include "lapack/compact/frame.hpp"
#include "lapack/compact/rules.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// The roundings of the sums: x is an element of the inverse of U, y one of U or L.
struct RealInverse : RealRounding {
  template <class E>
  static E add(E t, E x, E y) {
    return fma(x, y, t);
  }
  template <class E>
  static E first(E inverse, E u) {  // the product that a sum starts with
    return inverse * u;
  }
  template <class E>
  static E last(E inverse, E t) {  // the negated one that ends it
    return -inverse * t;
  }
};

struct NativeInverse : NativeRounding {
  template <class E>
  static E add(E t, E x, E y) {
    return t + product(x, y);
  }
  template <class E>
  static E first(E inverse, E u) {
    return product(inverse, u);
  }
  template <class E>
  static E last(E inverse, E t) {
    return minus_product<Re::ii, Im::ri>(inverse, t);
  }
};

// Up to order 6 in double precision.
struct SmallNativeInverse : NativeInverse {
  template <class E>
  static E add(E t, E x, E y) {
    return t + product<Re::rr, Im::ir>(x, y);
  }
  template <class E>
  static E first(E inverse, E u) {
    return product<Re::rr, Im::ir>(inverse, u);
  }
};

// Each part of a product joins its sum in two fused steps.
struct GenericInverse : GenericRounding {
  template <class E>
  static E add(E t, E x, E y) {
    return add_chained(t, x, y);
  }
  template <class E>
  static E first(E inverse, E u) {
    return product<Re::rr, Im::ir>(inverse, u);
  }
  template <class E>
  static E last(E inverse, E t) {
    return minus_product<Re::rr, Im::ir>(inverse, t);
  }
};

// t + x * y for an element y of -L.
template <class Rounding, class E>
E add_lower(E t, E x, E y) {
  if constexpr (std::same_as<Rounding, SmallNativeInverse>)
    return t + product<Re::ii, Im::ri>(y, x);
  else
    return Rounding::add(t, x, y);
}

// The method, on a matrix that registers hold: U gives way to its inverse column by column; then
// X * L = inverse of U is solved, where the columns of L give way to those of X, the last one
// first.
template <class Rounding, class E, int n>
[[gnu::always_inline]] inline void invert_registers(E (&t)[n][n]) {
  EACH(j, n) {
    t[j][j] = Rounding::reciprocal(t[j][j]);
    EACH(k, j) {
      const E u = t[k][j];
      EACH(i, k) t[i][j] = Rounding::add(t[i][j], t[i][k], u);
      t[k][j] = Rounding::first(t[k][k], u);
    }
    EACH(i, j) t[i][j] = Rounding::last(t[j][j], t[i][j]);
  }
  EACH(back, n) {
    const int j = n - 1 - back;
    E l[n];
    EACH(i, n)
      if (i > j) l[i] = -t[i][j], t[i][j] = E{};
    EACH(k, n)
      EACH(i, n)
        if (k > j) t[i][j] = add_lower<Rounding>(t[i][j], t[i][k], l[k]);
  }
}

// The same for larger ones. A tile is a piece of a column: nothing before the last column of the
// inverse of U is final, and nothing behind the first one of the inverse of A.
template <class E>
inline constexpr int piece = is_split<E> ? 4 : 8;

// Column j of the inverse of U, from the columns before it. Not inline, for its tiles want the
// registers.
template <class Rounding, class E>
[[gnu::noinline]] void invert_column(int64_t groups, int64_t j, View<E> a) {
  const auto add = [](E t, E x, E y) { return Rounding::add(t, x, y); };
  for (int64_t group = 0; group < groups; ++group)
    a.set(j, j, Rounding::reciprocal(a(j, j, group)), group);
  in_runs<piece<E>>(j, [&]<int h>(Constant<h>, int64_t i) {
    const View<E> triangle = a.from(i, i);
    const auto start = [&](auto& t, const View<E>& c, int64_t group) {
      E u[piece<E>];
      EACH(p, h) u[p] = c(p, 0);
      EACH(p, h) {
        t[p][0] = Rounding::first(triangle(p, p, group), u[p]);
        EACH(q, h)
          if (q > p) t[p][0] = Rounding::add(t[p][0], triangle(p, q, group), u[q]);
      }
    };
    const auto finish = [&](auto& t, int64_t group) {
      const E inverse = a(j, j, group);
      EACH(p, h) t[p][0] = Rounding::last(inverse, t[p][0]);
    };
    tile<h, 1>(groups, a.from(i, j), a.from(i, i + h), a.from(i + h, j), j - i - h, add, start,
               finish);
  });
}

template <class Rounding, class E>
void invert(int64_t groups, int64_t n, View<E> a, View<E> column) {
  const auto add = [](E t, E x, E y) { return add_lower<Rounding>(t, x, y); };
  constexpr int small = is_split<E> ? 2 : 5;
  if (n <= small)
    return with_constant<1, small>(n, [&](auto order) {
      tile<order, order>(groups, a, a, a, NoTerms{}, add, AsStored{},
                         [](auto& t, int64_t) { invert_registers<Rounding>(t); });
    });
  for (int64_t j = 0; j < n; ++j) invert_column<Rounding>(groups, j, a);
  for (int64_t j = n - 2; j >= 0; --j) {
    for (int64_t group = 0; group < groups; ++group)
      for (int64_t i = j + 1; i < n; ++i) {
        column.set(i, 0, -a(i, j, group), group);
        a.set(i, j, E{}, group);
      }
    in_runs<piece<E>>(n, [&](auto h, int64_t i) {
      tile<h, 1>(groups, a.from(i, j), a.from(i, j + 1), column.from(j + 1, 0), n - 1 - j, add);
    });
  }
}

template <class E>
void invert(int64_t groups, int64_t n, View<E> a, View<E> column, bool native) {
  if constexpr (!is_split<E>) {
    invert<RealInverse>(groups, n, a, column);
  } else {
    if constexpr (sizeof(Part<E>) == 32) {
      if (native && n <= 6 && sizeof(RealIn<E>) == 8)
        return invert<SmallNativeInverse>(groups, n, a, column);
      if (native) return invert<NativeInverse>(groups, n, a, column);
    }
    invert<GenericInverse>(groups, n, a, column);
  }
}

template <class T>
void invert_batch(int32_t layout, int64_t n, Real<T>* a, int64_t lda, Real<T>* work, int64_t lwork,
                  int64_t* info, int32_t format, int64_t matrices) {
  constexpr int64_t parts = sizeof(T) / sizeof(Real<T>), most_local = 32;
  const int64_t w = width<T>(format), length = n * parts * (w ? w : -1);
  *info = w ? 0 : -8;
  *work = length_answer<Real<T>>(length);
  if (lwork == -1) return;
  if (w && n > most_local && lwork < length) {
    *info = -6;
    return;
  }
  for_each_matrix<T>(
      layout, n, a, lda, format, matrices,
      [&]<class E>(View<E> view, int64_t, int64_t lane, int64_t groups, bool native) {
        constexpr int64_t size = sizeof(E) / sizeof(Real<T>);
        alignas(32) Real<T> local[6144 / sizeof(Real<T>)];  // a column of each group
        const View<E> column = n <= most_local ? View<E>::of(local, size, 0, size / parts, n * size)
                                               : View<E>::of(work + lane, w * parts, 0, w, 0);
        invert(groups, n, view, column, native);
      });
}

}  // namespace

#define INVERSE(p, T)                                                                         \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrinp_compact_ps(                                 \
      const int32_t* layout, const int64_t* n, Real<T>* a, const int64_t* lda, Real<T>* work, \
      const int64_t* lwork, int64_t* info, const int32_t* format, const int64_t* matrices) {  \
    invert_batch<T>(*layout, *n, a, *lda, work, *lwork, info, *format, *matrices);            \
  }
QEL_FOR_SDCZ(INVERSE)
