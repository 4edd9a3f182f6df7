// Products in extended precision. An export collects its arguments in a Call; the routine of its
// name checks them, describes op(A) and says which steps follow the sums; the loops are in
// matvec.hpp, in one of the arithmetics of arithmetic.hpp.

#include "kernel_api/xblas.hpp"

#include <string_view>

#include "base/storage.hpp"
#include "core_api/errors.hpp"
#include "xblas/matvec.hpp"

namespace qel::xblas {
namespace {

// The values for transposition are consecutive, and gbmv relies on this when it checks a range.
enum Code : int32_t {
  no_transpose = 111,
  transpose,
  conjugate_transpose,
  upper = 121,
  lower = 122
};

// What every routine takes after its shape. Positions in reports count a storage order before the
// arguments.
template <class T, int vectors>
struct Call {
  std::string_view name;
  // Anchor for the positions of all later arguments: x takes one or two places after lda, so incx,
  // incy and precision are counted from here plus `vectors`.
  int64_t lda_position;
  T alpha;
  const T* a;
  int64_t lda;
  std::array<const T*, vectors> x;
  int64_t incx;
  T beta;
  T* y;
  int64_t incy;
  int32_t precision;

  // Returns true so that `test && wrong(p)` can stand in a chain of ||: the first failed test
  // reports, and the rest are skipped. The order of tests in a routine thus decides which error is
  // seen.
  bool wrong(int64_t position) const {
    core::qel_serv_xerbla(name.data(), &position, name.size());
    return true;
  }
  // For gemv, where lda is argument 7, precision is 7 + 1 + 5 = 13 with one x and 14 with two.
  // Double elements are computed in plain double for every accepted value but `extra`.
  bool wrong_precision() const {
    return (precision < single || precision > extra) && wrong(lda_position + vectors + 5);
  }
  bool wrong_increments() const {
    return (incx == 0 && wrong(lda_position + vectors + 1)) ||
           (incy == 0 && wrong(lda_position + vectors + 4));
  }
  bool leaves_y() const { return is_zero(alpha) && is_one(beta); }

  template <bool band = false>
  void run(const Matrix<T>& m, Finish finish) const {
    // The loops step from the first logical element by i * incx, so `start` needs the length of
    // op(A), not of A: outputs for y, terms for x. With one vector the second pointer stays null
    // and is not read.
    Vectors<T> v{{}, incx, alpha, beta, start(y, m.outputs, incy), incy};
    for (int k = 0; k < vectors; ++k) v.x[k] = start(x[k], m.terms, incx);
    multiply<vectors, band>(m, v, finish, precision);
  }
};

// Any trans but the two named values means a plain transpose. An m of zero passes: without
// transposition there are no outputs, otherwise the sums are empty and y still becomes beta * y.
template <class T, int vectors>
void gemv(const Call<T, vectors>& call, int32_t trans, int64_t m, int64_t n) {
  if (call.wrong_precision() || (m < 0 && call.wrong(3)) || (n < 1 && call.wrong(4)) ||
      call.wrong_increments() || (call.lda < m && call.wrong(call.lda_position)))
    return;
  const bool plain = trans == no_transpose;
  const typename Matrix<T>::Side side{plain ? 1 : call.lda, plain ? call.lda : 1,
                                      trans == conjugate_transpose};
  // A beta of zero keeps y from being read, so a NaN there does not spread. Multiplying by an
  // alpha of one is left out only for two vectors or a zero beta.
  const bool no_beta = is_zero(call.beta), alone = vectors == 2 || no_beta;
  call.run(
      {call.a, plain ? m : n, plain ? n : m, side, side},
      {.sums = !is_zero(call.alpha), .scaled = !(is_one(call.alpha) && alone), .old = !no_beta});
}

// Since kl must be below m and ku below n, a zero m or n is itself reported, as position 5 or 6.
// The test for an unchanged y comes last, after all reports.
template <class T, int vectors>
void gbmv(const Call<T, vectors>& call, int32_t trans, int64_t m, int64_t n, int64_t kl,
          int64_t ku) {
  if (call.wrong_precision() ||
      ((trans < no_transpose || trans > conjugate_transpose) && call.wrong(2)) ||
      (m < 0 && call.wrong(3)) || (n < 0 && call.wrong(4)) ||
      ((kl < 0 || kl >= m) && call.wrong(5)) || ((ku < 0 || ku >= n) && call.wrong(6)) ||
      (call.lda < kl + ku + 1 && call.wrong(call.lda_position)) || call.wrong_increments() ||
      call.leaves_y())
    return;
  // A column of the band is a column of the array, with the diagonal in row ku.
  const bool plain = trans == no_transpose;
  // One column further along a row of A is lda places on and one row up in the array. With ku = 1
  // and lda = 4, element (2, 1) lies at 1 + 2 + 1 * 3 = 6, which is row 2 of array column 1.
  const int64_t along = call.lda - 1;
  const typename Matrix<T>::Side side{plain ? 1 : along, plain ? along : 1,
                                      trans == conjugate_transpose};
  call.template run<true>({.a = call.a + ku,
                           .outputs = plain ? m : n,
                           .terms = plain ? n : m,
                           .before = side,
                           .from_diagonal = side,
                           .below = plain ? kl : ku,
                           .above = plain ? ku : kl},
                          {true, true, true});
}

// An empty matrix or an unchanged y returns before uplo, lda and the increments are checked, so
// errors in those go unreported then. Where uplo is not checked, anything but `upper` means lower.
template <class T, int vectors>
void triangle_mv(const Call<T, vectors>& call, int32_t uplo, int64_t n, bool hermitian) {
  if (call.wrong_precision() || n < 1 || call.leaves_y() ||
      (hermitian && vectors == 1 && uplo != upper && uplo != lower && call.wrong(2)) ||
      (call.lda < n && call.wrong(call.lda_position)) || call.wrong_increments())
    return;
  // Only one triangle is read. With `upper`, element (2, 0) is left of the diagonal and comes from
  // a[2 * lda], its mirror image, conjugated if Hermitian.
  const typename Matrix<T>::Side stored{1, call.lda, false}, mirrored{call.lda, 1, hermitian};
  const bool up = uplo == upper, one = is_one(call.alpha);
  // Here y is left unread only if alpha is one and beta zero; with another alpha, beta * y is
  // added even for a zero beta. Two vectors take every step, and their sums are joined before
  // alpha, unlike in gemv and gbmv.
  const Finish one_vector{
      .sums = !is_zero(call.alpha), .scaled = !one, .old = !(one && is_zero(call.beta))};
  call.run({call.a, n, n, up ? mirrored : stored, up ? stored : mirrored, hermitian},
           vectors == 1 ? one_vector : Finish{true, true, true, true});
}

template <class T, int vectors>
void symv(const Call<T, vectors>& call, int32_t uplo, int64_t n) {
  triangle_mv(call, uplo, n, false);
}
template <class T, int vectors>
void hemv(const Call<T, vectors>& call, int32_t uplo, int64_t n) {
  triangle_mv(call, uplo, n, true);
}

}  // namespace
}  // namespace qel::xblas

using namespace qel::xblas;

// Two names break the pattern of the texts.
#define EXPORT(p, T, name, ending, ARGUMENTS, lda_position, ...)                                 \
  QEL_EXPORT void qel_xblas_avx2_blas_##p##name##_x(ARGUMENTS(T, QEL_XBLAS_X)) {                 \
    const Call<T, 1> call("BLAS_" #p #name ending, lda_position, *alpha, a, *lda, std::array{x}, \
                          *incx, *beta, y, *incy, *prec);                                        \
    name(call, __VA_ARGS__);                                                                     \
  }                                                                                              \
  QEL_EXPORT void qel_xblas_avx2_blas_##p##name##2_x(ARGUMENTS(T, QEL_XBLAS_X2)) {               \
    const Call<T, 2> call("BLAS_" #p #name "2_x", lda_position, *alpha, a, *lda,                 \
                          std::array{head_x, tail_x}, *incx, *beta, y, *incy, *prec);            \
    name(call, __VA_ARGS__);                                                                     \
  }
// The number is the place of lda with the storage order counted: kl and ku make it 9 in gbmv where
// gemv has 7.
#define ALL(p, T)                                                       \
  EXPORT(p, T, gemv, "_x", QEL_XBLAS_GEMV, 7, *trans, *m, *n)           \
  EXPORT(p, T, gbmv, "_x", QEL_XBLAS_GBMV, 9, *trans, *m, *n, *kl, *ku) \
  EXPORT(p, T, symv, "_x", QEL_XBLAS_SYMV, 6, *uplo, *n)
#define HEMV(p, T) EXPORT(p, T, hemv, "", QEL_XBLAS_SYMV, 6, *uplo, *n)
QEL_FOR_SDCZ(ALL)
QEL_FOR_CZ(HEMV)
