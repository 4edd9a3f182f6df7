// Tridiagonal matrices with exchanges of neighbouring rows: solutions with factors P * L * U from
// elsewhere or formed on the way.

#include "base/dispatch.hpp"
#include "base/options.hpp"
#include "kernel_api/tridiagonal.hpp"
#include "lapack/tridiagonal/pivoting.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// The transposed steps, in the opposite order.
template <class Group, class Steps>
void eliminate_transposed(int64_t n, Steps steps, const Group& b) {
  using Row = typename Group::Row;
  // `last` is the row still on the move. It starts as row n - 1, each step settles one row just
  // below the row it reads, and what remains at the end belongs in row 0.
  Row last[Group::count];
  b.get(n - 1, last);
  // Without an exchange the reduced x travels on and the old `last` settles in row i + 1. With
  // one, x settles there and `last` moves up, so the exchange is undone after the subtraction.
  b.template sweep<-1, 1>(n - 2, n - 1, last, steps, [](const auto& s, Row x, Row& last) {
    x = minus_product(x, last, spread<Row>(s.factor));
    if (!s.exchanged) std::swap(x, last);
    return x;
  });
  b.set(0, last);
}

// Dividing by a pivot and multiplying with its reciprocal round differently, so the choice shows
// in the last bits of the results.
enum class Division { always, in_last_row_but_one, never };

template <class T, class Group>
void solve(Op op, int64_t n, const T* dl, const T* d, const T* du, const T* du2,
           const int64_t* ipiv, Division division, const Group& b) {
  const auto factor = [=](T x) { return op == Op::conjugate_transpose ? conj(x) : x; };
  const auto pivot = [=](int64_t i, T beside, T beyond) -> Pivot<T> {
    const bool divide =
        division == Division::always || (division == Division::in_last_row_but_one && i == n - 2);
    const T p = factor(d[i]);
    return {factor(beside), factor(beyond), divide ? p : quotient(T{1}, p), divide};
  };
  // ipiv counts from 1: ipiv[i] == i + 1 leaves row i in place, while ipiv[0] == 2 means that rows
  // 0 and 1 changed places.
  const auto step = [=](int64_t i) { return Step<T>{factor(dl[i]), ipiv[i] != i + 1}; };
  if (op == Op::none) {
    // A step is stored under the upper row of its pair, but eliminate asks with the lower one,
    // hence i - 1.
    eliminate(
        0, n - 1, [=](int64_t i) { return step(i - 1); }, b);
    // The last row has no entry in du and the last two have none in du2. Zeros stand in, so
    // nothing is read past the ends.
    substitute<-1>(
        n - 1, n,
        [=](int64_t i) { return pivot(i, i < n - 1 ? du[i] : T{}, i < n - 2 ? du2[i] : T{}); }, b);
  } else {
    // The transpose of U is lower triangular, so this runs from the top, and row i takes column i
    // of U: du[i - 1] and du2[i - 2].
    substitute<1>(
        0, n,
        [=](int64_t i) { return pivot(i, i > 0 ? du[i - 1] : T{}, i > 1 ? du2[i - 2] : T{}); }, b);
    eliminate_transposed(n, step, b);
  }
}

// Up to three columns divide by the pivots; more of them share reciprocals.
template <class T>
void solve(int64_t itrans, int64_t n, int64_t columns, const T* dl, const T* d, const T* du,
           const T* du2, const int64_t* ipiv, T* b, int64_t ldb) {
  if (n < 1 || columns < 1) return;
  const Op op = itrans == 0                  ? Op::none
                : itrans == 1 || !Complex<T> ? Op::transpose
                                             : Op::conjugate_transpose;
  // Of 7 complex columns 4 go to `many` and 3 to `few`; 7 real ones stay together.
  const int64_t few = Complex<T> ? columns % 4 : 0, many = columns - few;
  for_pivoted_columns(many, b, ldb, [=](const auto& group) {
    solve(op, n, dl, d, du, du2, ipiv, columns < 4 ? Division::always : Division::never, group);
  });
  if constexpr (Complex<T>)
    with_constant<1, 3>(few, [=](auto count) {
      const auto division = columns < 4      ? Division::always
                            : op == Op::none ? Division::in_last_row_but_one
                                             : Division::never;
      solve(op, n, dl, d, du, du2, ipiv, division,
            ColumnTiles<T, 1, count>(b + many * ldb, ldb, count));
    });
}

}  // namespace

#define PIVOTED(p, T)                                                                        \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##gtts2(                                             \
      const int64_t* itrans, const int64_t* n, const int64_t* nrhs, const T* dl, const T* d, \
      const T* du, const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb) {            \
    solve(*itrans, *n, *nrhs, dl, d, du, du2, ipiv, b, *ldb);                                \
  }
QEL_FOR_SDCZ(PIVOTED)

#define PIVOTING(p, T)                                                                             \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##gtsv_small(const int64_t* n, const int64_t* nrhs, T* dl, \
                                                     T* d, T* du, T* b, const int64_t* ldb,        \
                                                     int64_t* info) {                              \
    *info = factor_and_solve(*n, *nrhs, dl, d, du, b, *ldb);                                       \
  }
QEL_FOR_SD(PIVOTING)
