// Norms of matrices: a letter picks one of those in norms.hpp.

#include "lapack/norms.hpp"

#include "kernel_api/lapack_auxiliary.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

template <class T>
Real<T> norm(char letter, const General<T>& shape, Real<T>* work) {
  if (shape.m == 0 || shape.n == 0) return 0;
  if (same_letter(letter, 'M')) return largest_element<T>(shape);
  if (same_letter(letter, 'O') || letter == '1') return one_norm(shape);
  if (same_letter(letter, 'I')) return infinity_norm(shape, work);
  if (same_letter(letter, 'F') || same_letter(letter, 'E')) return frobenius_norm<T>(shape);
  return 0;
}

// Reads one triangle and the diagonal. work needs n elements for I, O and 1, and stays untouched
// for M, F and E.
template <bool hermitian = false, class T>
Real<T> symmetric_norm(char letter, char uplo, int64_t n, const T* a, int64_t lda, Real<T>* work) {
  if (n <= 0) return 0;
  const Symmetric<T, hermitian> shape{a, n, lda, decode_uplo(uplo)};
  if (same_letter(letter, 'M')) return largest_element<T>(shape);
  // Sizes mirror across the diagonal, so row sums equal column sums and one routine answers all
  // three letters.
  if (same_letter(letter, 'I') || same_letter(letter, 'O') || letter == '1')
    return one_norm(shape, work);
  if (same_letter(letter, 'F') || same_letter(letter, 'E')) return frobenius_norm<T>(shape);
  return 0;
}

}  // namespace

// The parameter called norm hides the function template, hence the `::` in the call.
#define GENERAL(p, T)                                                                    \
  QEL_EXPORT Real<T> qel_lapack_ps_avx2_x##p##lange(const char* norm, const int64_t* m,  \
                                                    const int64_t* n, const T* a,        \
                                                    const int64_t* lda, Real<T>* work) { \
    return ::norm(*norm, General<T>{a, *m, *n, *lda}, work);                             \
  }
// With hermitian true, imaginary parts on the diagonal are ignored; T is deduced from a.
#define SYMMETRIC(name, T, hermitian)                                                             \
  QEL_EXPORT Real<T> qel_lapack_ps_avx2_x##name(const char* norm, const char* uplo,               \
                                                const int64_t* n, const T* a, const int64_t* lda, \
                                                Real<T>* work) {                                  \
    return symmetric_norm<hermitian>(*norm, *uplo, *n, a, *lda, work);                            \
  }
QEL_FOR_SDCZ(GENERAL)
SYMMETRIC(slansy, float, false)
SYMMETRIC(dlansy, double, false)
SYMMETRIC(clansy, ComplexFloat, false)
SYMMETRIC(zlansy, ComplexDouble, false)
SYMMETRIC(clanhe, ComplexFloat, true)
SYMMETRIC(zlanhe, ComplexDouble, true)
