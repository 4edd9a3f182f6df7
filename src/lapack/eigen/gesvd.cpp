// Singular values of small matrices: `decompose` keeps the elements within range and leaves the
// rest to the JacobiSvd of gesvd.hpp.

#include "lapack/eigen/gesvd.hpp"

#include <limits>

#include "kernel_api/factorizations.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

template <class T>
void set_identity(char job, int64_t rows, int64_t columns, T* a, int64_t lda) {
  // Only 'Y' starts from the identity. With another job except 'N' the rotations are applied to
  // what the caller left in the array.
  for (int64_t j = 0; job == 'Y' && j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) a[i + j * lda] = T{i == j ? Real<T>{1} : Real<T>{0}};
}

// Returns info: -4 when the matrix is not square, n without an answer.
template <class T>
int64_t decompose(char jobu, char jobvt, int64_t m, int64_t n, T* a, int64_t lda, Real<T>* s,
                  int64_t ncu, T* u, int64_t ldu, int64_t nrvt, T* vt, int64_t ldvt) {
  using R = Real<T>;
  if (m != n) return -4;
  if (n < 1) return 0;
  set_identity(jobu, n, ncu, u, ldu);
  set_identity(jobvt, nrvt, n, vt, ldvt);
  // 2 for complex elements, 1 for real ones: the range check and the scaling work on plain reals.
  constexpr int parts = sizeof(T) / sizeof(R);
  const auto for_parts = [&](auto work) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n * parts; ++i) work(reinterpret_cast<R*>(a + j * lda)[i]);
  };
  R largest = 0, sum = 0;
  for_parts([&](R x) {
    largest = std::max(largest, std::fabs(x));
    sum += x * 0;  // NaN unless all are finite
  });
  // A NaN never gets into `largest`, as std::max keeps its first argument then, so `sum` has to
  // tell. Infinity * 0 is NaN as well, and NaN != 0 holds.
  if (sum != 0) {
    std::fill_n(s, n, std::numeric_limits<R>::quiet_NaN());
    return n;
  }
  // Close to the ends of the range sums overflow and small elements lose their digits.
  constexpr bool single = std::same_as<R, float>;
  constexpr R low = single ? 0x1p-96 : 0x1p-960, high = single ? 0x1p120 : 0x1p1000;
  const bool extreme = largest > high || (largest < low && largest > 0);
  // Brings the largest part into [1, 2): for float, 1.5 * 2^-100 is below 2^-96, gives -100 and
  // becomes 1.5. A zero matrix is not extreme, since ilogb(0) is no usable exponent.
  const int exponent = extreme ? std::ilogb(largest) : 0;
  if (extreme) for_parts([&](R& x) { x = std::scalbn(x, -exponent); });
  bool done = true;
  // JacobiSvd turns columns of V, so VT is transposed in place before and after. The first pass
  // matters when VT comes in with contents other than the identity.
  const auto transpose_vt = [&] {
    for (int64_t j = 1; jobvt != 'N' && j < n; ++j)
      for (int64_t i = 0; i < j; ++i) std::swap(vt[i + j * ldvt], vt[j + i * ldvt]);
  };
  transpose_vt();
  // `finish` reads just the diagonal, so it must follow `diagonalize`. It runs without convergence
  // too: s then holds the last estimates and info is n.
  with_size<1, 4>(n, [&](auto order) {
    JacobiSvd<T, decltype(order)> svd(order, {a, lda}, {jobu == 'N' ? nullptr : u, ldu},
                                      {jobvt == 'N' ? nullptr : vt, ldvt});
    done = svd.diagonalize();
    svd.finish(s);
  });
  transpose_vt();
  if (extreme) {
    // U and VT don't depend on the scale; only A and s go back.
    for_parts([&](R& x) { x = std::scalbn(x, exponent); });
    for (int64_t i = 0; i < n; ++i) s[i] = std::scalbn(s[i], exponent);
  }
  return done ? 0 : n;
}

}  // namespace

// The variadic part is the additional real workspace of the complex routines, with its trailing
// comma. All workspace arguments are unnamed because nothing uses them.
#define GESVD(p, T, ...)                                                                   \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##gesvd_square_small(                              \
      const char* jobu, const char* jobvt, const int64_t* m, const int64_t* n, T* a,       \
      const int64_t* lda, Real<T>* s, const int64_t* ncu, T* u, const int64_t* ldu,        \
      const int64_t* nrvt, T* vt, const int64_t* ldvt, T*, const int64_t*,                 \
      __VA_ARGS__ int64_t* info) {                                                         \
    *info = decompose(*jobu, *jobvt, *m, *n, a, *lda, s, *ncu, u, *ldu, *nrvt, vt, *ldvt); \
  }
GESVD(s, float)
GESVD(d, double)
GESVD(c, ComplexFloat, float*, )
GESVD(z, ComplexDouble, double*, )
