// LU factorisations of small matrices, and what is solved or inverted by them. The functions here
// pick code for a fixed order or for any: from lu.hpp, lu_solve.hpp and lu_inverse.hpp.

#include "lapack/lu.hpp"

#include <cstring>

#include "base/options.hpp"
#include "core_api/errors.hpp"
#include "kernel_api/lu.hpp"
#include "lapack/lu_inverse.hpp"
#include "lapack/lu_solve.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// Small real matrices are factored in a copy whose columns lie at known distances: so the compiler
// sees that they do not overlap.
template <class T>
int64_t factor(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  // Other shapes go by the order known only at run time. With m = 5 and n = 3, lu takes min(m, n)
  // = 3 steps and writes three entries of ipiv.
  if (m != n) return lu(m, n, a, lda, ipiv);
  int64_t info = 0;
  with_size<2, 8>(n, [&](auto order) {
    // fixed is 0 when n lies outside 2 to 8. Such orders take the branch in place, where an order
    // of 0 also makes lu look for the next pivot ahead of the other updates.
    constexpr int64_t fixed = constant_size<decltype(order)>;
    if constexpr (!Complex<T> && fixed > 4) {
      // At most 8 * 8 elements, so the stack holds them. The copy has `fixed` as its leading
      // dimension, and rows of A between n and lda are neither read nor written.
      T x[fixed * fixed];
      for (int64_t k = 0; k < fixed; ++k) std::copy_n(a + k * lda, fixed, x + k * fixed);
      info = lu(order, order, x, fixed, ipiv);
      // Needed after a zero pivot too: lu goes on past it, so the factors are complete even when
      // info is not 0.
      for (int64_t k = 0; k < fixed; ++k) std::copy_n(x + k * fixed, fixed, a + k * lda);
    } else {
      info = lu(order, order, a, lda, ipiv);
    }
  });
  return info;
}

// Except for the 1 by 1 case, info is written only when a zero pivot turns up, so it has to be 0
// on entry.
template <class T>
void factor_without_pivots(int64_t m, int64_t n, T* a, int64_t lda, int64_t& info) {
  // L has a unit diagonal, so a single element is its own U and stays as it is; info becomes 1 if
  // it is zero and 0 otherwise.
  if (m == 1 && n == 1)
    info = is_zero(*a);
  else if (m != n)
    lu_without_pivots(m, n, a, lda, info);
  else
    with_size<2, 8>(n, [&](auto order) {
      constexpr int64_t fixed = constant_size<decltype(order)>;
      // Orders 2 to 5 gather their products first, 6 to 8 keep whole columns in registers. AVX2
      // has 16 of these: order 8 in double takes 8 columns of 2, which just fits, but order 6 in
      // double complex would take 6 columns of 3, or 18, and goes to the plain loops.
      if constexpr (0 < fixed && fixed <= 5)
        lu_without_pivots(order, a, lda, info);
      else if constexpr (fixed > 0 && sizeof(T) <= 8)  // else the registers do not hold it
        lu_small<fixed>(a, lda, info);
      else
        lu_without_pivots(n, n, a, lda, info);
    });
}

template <class T>
void solve_system(const char* routine, char trans, int64_t n, int64_t columns, const T* a,
                  int64_t lda, const int64_t* ipiv, T* b, int64_t ldb, int64_t* info) {
  const bool known = same_letter(trans, 'N') || same_letter(trans, 'T') || same_letter(trans, 'C');
  // At least 1, so that a leading dimension of 0 is refused even for an empty system.
  const int64_t least = std::max<int64_t>(1, n);
  // The number is the argument's place in the call, and the first wrong one wins. With n = 4, lda
  // = 3 and ldb = 2 it is 5, so info becomes -5 while the error handler gets 5.
  const int64_t wrong = !known        ? 1
                        : n < 0       ? 2
                        : columns < 0 ? 3
                        : lda < least ? 5
                        : ldb < least ? 8
                                      : 0;
  *info = -wrong;
  if (wrong) return core::qel_serv_xerbla(routine, &wrong, std::strlen(routine));
  // Comes after the checks, so an empty system with a bad argument is still reported; info is
  // already 0 here.
  if (n == 0 || columns == 0) return;
  // The flags of `solve` stand for transposed and conjugated. For real types 'C' falls through to
  // the plain transpose.
  with_size<1, 8>(n, [&](auto order) {
    if (same_letter(trans, 'N'))
      solve<false, false>(order, columns, a, lda, ipiv, b, ldb);
    else if (Complex<T> && same_letter(trans, 'C'))
      solve<true, Complex<T>>(order, columns, a, lda, ipiv, b, ldb);
    else
      solve<true, false>(order, columns, a, lda, ipiv, b, ldb);
  });
}

// Small orders need no more of `work` than the place for the answer. An order of 0 leaves info
// alone. Real columns of up to 16 registers are faster beside the matrix, complex ones gain little
// beyond 8.
template <class Rounding, class T>
void invert_factors(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* work, int64_t lwork,
                    int64_t* info) {
  constexpr int lanes = Vec<T>::lanes, most = Complex<T> ? 8 : 16;
  // Registers per column, rounded up: 65 rows of double make 17, more than 16, so `invert` works
  // in place with `work` as its column copy. Eleven rows make 3, which is raised to 4 below; the
  // spare register is not stored.
  const int64_t parts = (n + lanes - 1) / lanes;
  // A query with lwork = -1 only gets the size. That is written last, since `invert` overwrites
  // the start of `work`.
  if (lwork != -1 && n != 0)
    with_size<1, 10>(n, [&](auto order) {
      constexpr int fixed = constant_size<decltype(order)>;
      if constexpr (fixed > 0)
        *info = invert_beside<Rounding, (fixed + lanes - 1) / lanes>(order, a, lda, ipiv);
      else if (parts > most)
        *info = invert<Rounding>(n, a, lda, ipiv, work);
      else
        with_constant<4, most>(std::max<int64_t>(parts, 4), [&](auto parts) {
          *info = invert_beside<Rounding, parts>(n, a, lda, ipiv);
        });
    });
  *work = T{static_cast<Real<T>>(std::max<int64_t>(n, 1))};
}

}  // namespace

// The two inversions differ in rounding and in ipiv: a null one makes exchange_columns return at
// once.
#define LU(p, T, P)                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrf_small(const int64_t* m, const int64_t* n, T* a,   \
                                                      const int64_t* lda, int64_t* ipiv,          \
                                                      int64_t* info) {                            \
    *info = factor(*m, *n, a, *lda, ipiv);                                                        \
  }                                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrfnp_small(const int64_t* m, const int64_t* n, T* a, \
                                                        const int64_t* lda, int64_t* info) {      \
    factor_without_pivots(*m, *n, a, *lda, *info);                                                \
  }                                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getc2(const int64_t* n, T* a, const int64_t* lda,       \
                                                int64_t* ipiv, int64_t* jpiv, int64_t* info) {    \
    *info = lu_complete(*n, a, *lda, ipiv, jpiv);                                                 \
  }                                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrs_small(                                            \
      const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda,   \
      const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {                             \
    solve_system(P "GETRS", *trans, *n, *nrhs, a, *lda, ipiv, b, *ldb, info);                     \
  }                                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getri_small(const int64_t* n, T* a, const int64_t* lda, \
                                                      const int64_t* ipiv, T* work,               \
                                                      const int64_t* lwork, int64_t* info) {      \
    invert_factors<SeparateProducts<T>>(*n, a, *lda, ipiv, work, *lwork, info);                   \
  }                                                                                               \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##getrinp_small(                                          \
      const int64_t* n, T* a, const int64_t* lda, T* work, const int64_t* lwork, int64_t* info) { \
    invert_factors<FusedProducts<T>, T>(*n, a, *lda, nullptr, work, *lwork, info);                \
  }
// The string is joined to "GETRS" for the error handler, giving "SGETRS" here.
LU(s, float, "S")
LU(d, double, "D")
LU(c, ComplexFloat, "C")
LU(z, ComplexDouble, "Z")
