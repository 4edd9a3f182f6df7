// QR factorisations of batches: `factor` picks the form of the reflectors, `qr` makes one for each
// column and applies it to those behind.

#include "blas/compact/tile.hpp"
#include "kernel_api/compact_lapack.hpp"
#include "lapack/compact/frame.hpp"
#include "lapack/compact/rules.hpp"

using namespace qel;
using namespace qel::compact;

namespace {

// A comparison with NaN is false, so the result is then a: the running maximum in reflect, passed
// as a, skips NaN elements.
template <class V>
V larger(V a, V b) {
  return select(a < b, b, a);
}
// Minus zero has only its sign bit set, which makes it the mask that takes the sign from x. The
// bit is or-ed in, so size must not be negative. Unlike in signed_norm, a negative zero in x gives
// a negative result.
template <class V>
V with_sign_of(V size, V x) {
  typedef long long Bits __attribute__((vector_size(sizeof(V))));
  const V sign = splat<V>(-RealIn<V>{0});
  return {(typename V::Native)((Bits)size.v | ((Bits)x.v & (Bits)sign.v))};
}
// The sign of the norm that is added to the diagonal element: a negative zero counts as positive.
template <class V>
V signed_norm(V norm, V diagonal) {
  const V zero{};
  return select((zero < diagonal) | (diagonal == zero), norm, -norm);
}

template <class E>
Part<E> real_part(E x) {
  if constexpr (is_split<E>)
    return x.re;
  else
    return x;
}
// For a complex element this is the larger part, not the modulus: 3 - 4i gives 4. It needs no
// squares, so it cannot overflow where they would.
template <class E>
Part<E> size(E x) {
  if constexpr (is_split<E>)
    return larger(absolute(x.re), absolute(x.im));
  else
    return absolute(x);
}
template <class E>
E scaled_by(Part<E> factor, E x) {
  if constexpr (is_split<E>)
    return {x.re * factor, x.im * factor};
  else
    return x * factor;
}

// A reflector from the diagonal element and the sum of squares below it: its scalar, the new
// diagonal element, and what the elements below are divided by or multiplied with. The scalar is
// zero in lanes that have nothing to reflect.
template <class E>
struct Reflector {
  E tau, diagonal, by;
};

// ---- real ----

template <bool native>
struct RealForm {
  // Tells reflect whether reflector squares the diagonal element as it is. If so, a large diagonal
  // must count as extreme too.
  static constexpr bool squares_diagonal = native;
  template <class V>
  static V add_square(V sum, V x) {
    return fma(x, x, sum);
  }
  // The norm takes the sign of alpha, so alpha + norm cannot cancel. Example: alpha = 3 and
  // squares = 16 give rest = 4, norm = 5, tau = -8 / -5 = 1.6, a diagonal of -5 and by = 8; an
  // element 4 below becomes 4 / 8 = 0.5.
  template <class V>
  static Reflector<V> reflector(V alpha, V squares) {
    const V zero{}, rest = sqrt(squares);
    V norm;
    if constexpr (native) {
      norm = with_sign_of(sqrt(fma(alpha, alpha, rest * rest)), alpha);
    } else {
      // With the larger size taken out, the ratio is at most 1 and alpha is never squared itself.
      // If both are zero the ratio is NaN, but q == zero then selects p.
      const V size = absolute(alpha), p = select(rest < size, size, rest),
              q = select(size < rest, size, rest), ratio = q / p;
      norm = signed_norm(select(q == zero, p, p * sqrt(fma(ratio, ratio, one<V>()))), alpha);
    }
    // With nothing below the diagonal, tau = 0 makes the reflector the identity, and dividing by
    // one leaves the elements as they are.
    const auto none = rest == zero;
    return {select(none, zero, (-norm - alpha) / -norm), select(none, alpha, -norm),
            select(none, one<V>(), alpha + norm)};
  }
  template <class V>
  static V below(V x, const Reflector<V>& h) {
    return x / h.by;
  }
  template <class V>
  static V dot(V sum, V v, V x) {
    return fma(v, x, sum);
  }
  template <class V>
  static V factor(V tau, V sum) {
    return -tau * sum;
  }
  template <class V>
  static V update(V x, V v, V factor) {
    return fma(v, factor, x);
  }
};

// ---- complex ----

struct ComplexForm {
  // Here h.by is a reciprocal, and zero in lanes without a reflection, so those must keep x. The
  // real part of tau identifies them: it is 1 + |alpha.re| / |norm| otherwise, thus at least 1.
  template <class E>
  static E below(E x, const Reflector<E>& h) {
    const auto none = h.tau.re == Part<E>{};
    const E y = product<Re::rr, Im::ir>(h.by, x);
    return {select(none, x.re, y.re), select(none, x.im, y.im)};
  }
};

struct NativeForm : ComplexForm {
  static constexpr bool squares_diagonal = true;
  bool order_two;  // fuses another product in the factor, in single precision

  template <class E>
  static Part<E> add_square(Part<E> sum, E x) {
    return sum + fma(x.re, x.re, x.im * x.im);
  }
  template <class E>
  static Reflector<E> reflector(E alpha, Part<E> squares) {
    using V = Part<E>;
    const V zero{}, rest = sqrt(squares);
    const V norm =
        with_sign_of(sqrt(fma(rest, rest, fma(alpha.re, alpha.re, alpha.im * alpha.im))), alpha.re);
    // An imaginary part on the diagonal needs a reflector even if all below is zero, for the new
    // diagonal is real. Example: alpha = 3 + 4i with squares = 0 gives norm = 5, tau = 1.6 + 0.8i,
    // a diagonal of -5 and by = (8 - 4i) / 80.
    const auto none = (squares == zero) & (alpha.im == zero);
    const V re = alpha.re + norm, square = fma(alpha.im, alpha.im, re * re);
    return {{select(none, zero, (-norm - alpha.re) / -norm), select(none, zero, alpha.im / norm)},
            {select(none, alpha.re, -norm), select(none, alpha.im, zero)},
            {select(none, zero, re / square), select(none, zero, -alpha.im / square)}};
  }
  // Sums conj(x) * v, the conjugate of what the update needs; factor conjugates it back. The two
  // must change together.
  template <class E>
  static E dot(E sum, E v, E x) {
    return sum + product(conj(x), v);
  }
  // Negating only the real part of tau * sum gives -conj(tau * sum), so that update, which adds,
  // applies the conjugate transpose of the reflector.
  template <class E>
  E factor(E tau, E sum) const {
    const auto re = order_two ? minus_product<Re::ii>(tau, sum).re : minus_product(tau, sum).re;
    return {re, product<Re::rr, Im::ir>(tau, sum).im};
  }
  template <class E>
  static E update(E x, E v, E factor) {
    return x + product<Re::rr, Im::ir>(factor, v);
  }
};

struct GenericForm : ComplexForm {
  static constexpr bool squares_diagonal = false;
  bool sixteen;  // lanes: the norm adds its squares in another order

  template <class E>
  static Part<E> add_square(Part<E> sum, E x) {
    return fma(x.im, x.im, fma(x.re, x.re, sum));
  }
  template <class E>
  Reflector<E> reflector(E alpha, Part<E> squares) const {
    using V = Part<E>;
    const V zero{}, rest = sqrt(squares), re = absolute(alpha.re), im = absolute(alpha.im);
    // The largest of the three sizes becomes 1, so the sum of squares lies between 1 and 3, up to
    // rounding. In a lane of zeros the scale is infinite and the norm NaN; the selects on none
    // below drop both.
    const V largest = larger(larger(re, im), rest), scale = one<V>() / largest;
    const V a = re * scale, b = im * scale, c = rest * scale;
    const V sum = sixteen ? fma(c, c, fma(a, a, b * b)) : fma(b, b, a * a) + c * c;
    const V norm = signed_norm(largest * sqrt(sum), alpha.re);
    const auto none = (rest == zero) & (alpha.im == zero);
    const E inverse = smith_reciprocal(E{alpha.re + norm, alpha.im});
    return {{select(none, zero, (-norm - alpha.re) / -norm), select(none, zero, alpha.im / norm)},
            {select(none, alpha.re, -norm), select(none, alpha.im, zero)},
            {select(none, zero, inverse.re), select(none, zero, inverse.im)}};
  }
  // The same conj(x) * v as in NativeForm, with other roundings.
  template <class E>
  static E dot(E sum, E v, E x) {
    return {fma(x.im, v.im, fma(x.re, v.re, sum.re)), fma(v.im, x.re, -(x.im * v.re)) + sum.im};
  }
  template <class E>
  static E factor(E tau, E sum) {
    return {minus_product(tau, sum).re, product(tau, sum).im};
  }
  template <class E>
  static E update(E x, E v, E factor) {
    return add_chained(x, factor, v);
  }
};

// ---- all ----

// Columns so large or small that squares leave the range of numbers are moderated before, in the
// lanes concerned. A reflector does not depend on the scale; the diagonal gets it back.
template <class Form, class E>
Reflector<E> reflect(int64_t rows, View<E> column, const Form& form) {
  // A real column of one element has nothing to reflect. A complex one goes on, since its
  // imaginary part may have to vanish.
  if (rows == 1 && !is_split<E>) return {E{}, column(0, 0), one<E>()};
  const auto squares = [&] {
    Part<E> sum{};
    for (int64_t i = 1; i < rows; ++i) sum = form.add_square(sum, column(i, 0));
    return sum;
  };
  Part<E> sum = squares(), scale = one<Part<E>>();
  // The lines up to the test make this max(sum, min(all, 1)) for forms that do not square the
  // diagonal: a huge diagonal counts as 1, while a tiny column still shows as tiny.
  Part<E> all = form.add_square(sum, column(0, 0));
  // A large diagonal alone does no harm then, and scaled by it the others could vanish.
  if (!Form::squares_diagonal) all = larger(sum, select(all < scale, all, scale));
  const bool extreme = is_extreme(all);
  if (extreme) [[unlikely]] {
    Part<E> largest{};
    for (int64_t i = 0; i < rows; ++i) largest = larger(largest, size(column(i, 0)));
    scale = moderating_scale(all, largest, largest);
    for (int64_t i = 0; i < rows; ++i) column.set(i, 0, scaled_by(scale, column(i, 0)));
    // The first sum may have overflowed or vanished, so it is taken again from the scaled
    // elements.
    sum = squares();
  }
  const Reflector<E> h = form.reflector(column(0, 0), sum);
  column.set(0, 0, h.diagonal);
  for (int64_t i = 1; i < rows; ++i) column.set(i, 0, form.below(column(i, 0), h));
  // The elements below are ratios by now and keep their values. Only lanes without a reflector
  // still hold scaled elements there, and these are scaled back with the diagonal.
  if (extreme) [[unlikely]] {
    const Part<E> back = one<Part<E>>() / scale;
    const auto none = real_part(h.tau) == Part<E>{};
    column.set(0, 0, scaled_by(back, column(0, 0)));
    for (int64_t i = 1; i < rows; ++i)
      column.set(i, 0, scaled_by(select(none, back, one<Part<E>>()), column(i, 0)));
  }
  return h;
}

// Every reflector goes at once through the columns behind it, a few at a time.
template <class Form, class E>
void qr(int64_t groups, int64_t m, int64_t n, View<E> a, View<E> tau, const Form& form) {
  constexpr int most = is_split<E> ? 4 : 6;
  const auto dot = [&](E t, E x, E y) { return form.dot(t, x, y); };
  const auto update = [&](E t, E x, E y) { return form.update(t, x, y); };
  // One row: `most` places for the factors of a run of columns, and a last one for the diagonal
  // element while a one stands in its place.
  Scratch<E, 1, most + 1, most_groups> scratch;
  const View<E> factors = scratch.view(), diagonal = factors.from(0, most);
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    const View<E> column = a.from(j, j);
    for (int64_t group = 0; group < groups; ++group) {
      const View<E> own = column.from_group(group);
      const Reflector<E> h = reflect(m - j, own, form);
      tau.set(j, 0, h.tau, group);
      diagonal.set(0, 0, own(0, 0), group);
      own.set(0, 0, one<E>());  // the reflector's own first element
    }
    // For each run, tile first forms the factors from the unchanged columns, then multiply adds
    // column times factors. Both start at row j and rely on the stored one. Columns beyond the
    // last row are updated too when n > m.
    in_runs<most>(n - j - 1, [&]<int w>(Constant<w>, int64_t c) {
      const View<E> behind = column.from(0, 1 + c);
      tile<1, w>(groups, factors, column.turned(), behind, m - j, dot, Zeros{},
                 [&](auto& t, int64_t group) {
                   const E scalar = tau(j, 0, group);
                   EACH(i, w) t[0][i] = form.factor(scalar, t[0][i]);
                 });
      multiply(groups, m - j, w, 1, behind, column, factors, update);
    });
    // Only after all runs may the diagonal of R return, for each of them reads the one.
    for (int64_t group = 0; group < groups; ++group) column.set(0, 0, diagonal(0, 0, group), group);
  }
}

template <class T>
void factor(int32_t layout, int64_t m, int64_t n, Real<T>* a, int64_t lda, Real<T>* tau,
            Real<T>* work, int64_t lwork, int64_t* info, int32_t format, int64_t matrices) {
  constexpr int64_t parts = sizeof(T) / sizeof(Real<T>);
  // An unknown format has width 0: info names the tenth argument and the length turns negative.
  // Example: n = 10, complex, w = 4 answers 10 * 2 * 4 = 80.
  const int64_t w = width<T>(format);
  *info = w ? 0 : -10;
  *work = length_answer<Real<T>>(n * parts * (w ? w : -1));
  if (lwork == -1) return;
  // The scalars of a matrix are one column of min(m, n) elements in either layout; only the view
  // of the matrix is turned.
  const Batch<T> scalars{tau, std::min(m, n), 1, w};
  for_each_matrix<T>(
      layout, layout == column_major ? n : m, a, lda, format, matrices,
      [&]<class E>(View<E> view, int64_t group, int64_t lane, int64_t groups, bool native) {
        const auto run = [&](auto form) {
          qr(groups, m, n, view, scalars.template view<E>(group, lane), form);
        };
        constexpr bool whole = sizeof(Part<E>) == 32, single = std::same_as<Real<T>, float>;
        // Runs in registers narrower than 32 bytes take the generic forms, even when native is
        // true.
        if constexpr (whole)
          if (native) {
            if constexpr (Complex<T>)
              return run(NativeForm{{}, single && m == 2 && n == 2});
            else
              return run(RealForm<true>{});
          }
        if constexpr (Complex<T>)
          run(GenericForm{{}, single && format == 183});
        else
          run(RealForm<false>{});
      });
}

}  // namespace

// A workspace query returns before a or tau is touched, but work and info are written even then.
#define QR(p, T)                                                                                 \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##geqrf_compact_ps(                                      \
      const int32_t* layout, const int64_t* m, const int64_t* n, Real<T>* a, const int64_t* lda, \
      Real<T>* tau, Real<T>* work, const int64_t* lwork, int64_t* info, const int32_t* format,   \
      const int64_t* matrices) {                                                                 \
    factor<T>(*layout, *m, *n, a, *lda, tau, work, *lwork, info, *format, *matrices);            \
  }
QEL_FOR_SDCZ(QR)
