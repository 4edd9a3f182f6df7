// Solutions with the factors L * D * L' or U' * D * U of a tridiagonal matrix.

#include "kernel_api/tridiagonal.hpp"
#include "lapack/tridiagonal/column_tiles.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// How x / d - g * last is rounded, with `last` the row behind.
enum class Rounding {
  quotient,  // the quotient first, and a complex product as well
  scaled,    // the same with x times the reciprocal of d
  fused      // the product first; x times the reciprocal is fused with it
};

template <class T>
struct Pivot {
  Real<T> d;
  T minus_g;
};

template <class T, class Group>
void solve(bool upper, int64_t n, const Real<T>* d, const T* e, Rounding rounding, const Group& b) {
  using Row = typename Group::Row;
  using V = typename Group::V;
  Row last[Group::count];
  b.get(0, last);
  b.template sweep<1>(
      1, n - 1, last, [=](int64_t i) { return upper ? conj(e[i - 1]) : e[i - 1]; },
      [](T f, Row x, Row& last) { return last = minus_product(x, last, spread<Row>(f)); });
  for (Row& row : last) row = Row{};
  b.template sweep<-1>(
      n - 1, n, last,
      [=](int64_t i) {
        const T g = i == n - 1 ? T{} : upper ? e[i] : conj(e[i]);
        return Pivot<T>{rounding == Rounding::quotient ? d[i] : 1 / d[i], -g};
      },
      [=](const Pivot<T>& p, Row x, Row& last) {
        const V d = splat<V>(p.d);
        const Row g = spread<Row>(p.minus_g), product = times(last, g);
        const auto add = [=](V x, V product) {
          return rounding == Rounding::fused    ? fma(x, d, product)
                 : rounding == Rounding::scaled ? x * d + product
                                                : x / d + product;
        };
        if constexpr (HasParts<Row>)
          return last = {add(x.re, product.re), add(x.im, product.im)};
        else
          return last = rounding == Rounding::quotient ? fma(last, g, x / d) : add(x, product);
      });
}

// Up to three columns divide by the pivots; more of them share reciprocals.
template <class T>
void solve(bool upper, int64_t n, int64_t columns, const Real<T>* d, const T* e, T* b,
           int64_t ldb) {
  if (n < 1 || columns < 1) return;
  const int64_t rest = Complex<T> && !upper && columns > 3 && n > 1 ? columns % 4 : 0;
  const auto solve_some = [=](int64_t columns, T* b, Rounding rounding) {
    for_columns(columns, b, ldb,
                [=](const auto& group) { solve(upper, n, d, e, rounding, group); });
  };
  solve_some(columns - rest, b, columns < 4 && n > 1 ? Rounding::quotient : Rounding::fused);
  solve_some(rest, b + (columns - rest) * ldb, Rounding::scaled);
}

}  // namespace

#define POSITIVE_DEFINITE(p, T)                                                                    \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##ptts2(const int64_t* n, const int64_t* nrhs, const T* d, \
                                                const T* e, T* b, const int64_t* ldb) {            \
    solve(false, *n, *nrhs, d, e, b, *ldb);                                                        \
  }
QEL_FOR_SD(POSITIVE_DEFINITE)
#undef POSITIVE_DEFINITE
#define POSITIVE_DEFINITE(p, T)                                                                    \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##ptts2(const int64_t* iuplo, const int64_t* n,            \
                                                const int64_t* nrhs, const Real<T>* d, const T* e, \
                                                T* b, const int64_t* ldb) {                        \
    solve(*iuplo == 1, *n, *nrhs, d, e, b, *ldb);                                                  \
  }
QEL_FOR_CZ(POSITIVE_DEFINITE)
