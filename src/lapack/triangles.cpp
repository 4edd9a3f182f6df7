// One triangle of a matrix as the target of sums.

#include "blas/level2/rank_update.hpp"
#include "kernel_api/lapack_auxiliary.hpp"

using namespace qel;

namespace {

// B := beta * B + alpha * A for one triangle of m x n matrices, or what is above the diagonal of
// wider ones. Without ldb, B has its columns one after another. A zero beta overwrites.
template <class T>
void add_triangle(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T alpha, T* b,
                  const int64_t* ldb, T beta) {
  const bool upper = same_letter(uplo, 'U');
  // Any other letter leaves B as it was.
  if (!upper && !same_letter(uplo, 'L')) return;
  // A lower triangle has no rows in columns from m on, while the upper part takes all m rows
  // there.
  for (int64_t j = 0; j < (upper ? n : std::min(m, n)); ++j) {
    // With m = 3 and n = 4, the upper columns have 1, 2, 3 and 3 rows, the lower ones 3, 2 and 1.
    const int64_t begin = upper ? 0 : j, end = upper ? std::min(m, j + 1) : m;
    T* const target = ldb ? b + j * *ldb + begin : b;
    const Strided<const T> source{a + j * lda + begin, 1};
    // The old elements of B do not enter the result here, so a NaN among them does not survive, as
    // it would in a product with zero.
    if (is_zero(beta))
      map(
          end - begin, [=]<class V>(V& b, const V& a) { b = scaled(a, splat<V>(alpha)); },
          Strided<T>{target, 1}, source);
    else
      map(
          end - begin,
          [=]<class V>(V& b, const V& a) {
            // The complex sum adds two finished products; the real one rounds alpha * a first and
            // fuses beta * b into the sum.
            if constexpr (Complex<T>)
              b = scaled(b, splat<V>(beta)) + scaled(a, splat<V>(alpha));
            else
              b = fma(splat<V>(beta), b, splat<V>(alpha) * a);
          },
          Strided<T>{target, 1}, source);
    // In packed form b itself moves on by the rows just written: for an upper triangle of order 3,
    // columns start at 0, 1 and 3. A negative m makes the upper length negative, and the maximum
    // keeps b from moving back.
    if (!ldb) b += std::max<int64_t>(end - begin, 0);
  }
}

// A := alpha * x * x' + A. A zero in x leaves its column alone.
[[gnu::flatten]] void spr(const PackedTriangle<ComplexFloat>& column, ComplexFloat alpha,
                          const ComplexFloat* x, int64_t incx) {
  if (is_zero(alpha)) return;
  const auto xs = strided(x, column.n, incx);
  const auto target = [=](int64_t j) {
    const auto [a, begin, end] = column(j);
    // Only the order of the factors depends on this, so it can affect rounding but not the exact
    // product.
    const bool x_leads = j == 0 && incx == 1 && column.uplo == Uplo::upper;
    const ComplexFloat t = x_leads ? mul(xs[j], alpha) : mul(alpha, xs[j]);
    // A zero in x gives its column an empty range, so an infinity or NaN elsewhere in x does not
    // reach that column.
    return Target<ComplexFloat, 1>{a, {begin, is_zero(xs[j]) ? begin : end}, {t}};
  };
  // Nothing is conjugated: the update is symmetric, not Hermitian, and the diagonal may have an
  // imaginary part.
  const auto add = [](auto a, const auto& t, const auto& x) { return a + mul(t[0], x[0]); };
  for_adjacent_rows(column.n, std::array{xs}, [&](Range rows, const auto& x_rows) {
    update_columns(rows, {0, column.n}, target, add, x_rows);
  });
}

}  // namespace

// The two entries differ in the storage of B: the first passes a leading dimension, the second a
// null pointer for packed columns.
#define ADD_TRIANGLE(p, T)                                                                         \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##lacpy2(                                                  \
      const char* uplo, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda,        \
      const T* alpha, T* b, const int64_t* ldb, const T* beta) {                                   \
    add_triangle(*uplo, *m, *n, a, *lda, *alpha, b, ldb, *beta);                                   \
  }                                                                                                \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##lacpy3(const char* uplo, const int64_t* m,               \
                                                 const int64_t* n, const T* a, const int64_t* lda, \
                                                 const T* alpha, T* bp, const T* beta) {           \
    add_triangle(*uplo, *m, *n, a, *lda, *alpha, bp, nullptr, *beta);                              \
  }
QEL_FOR_SDCZ(ADD_TRIANGLE)

QEL_EXPORT void qel_lapack_ps_avx2_cspr(const char* uplo, const int64_t* n,
                                        const ComplexFloat* alpha, const ComplexFloat* x,
                                        const int64_t* incx, ComplexFloat* ap) {
  // For n below 1 none of the other arguments is read.
  if (*n > 0) spr({ap, *n, decode_uplo(*uplo)}, *alpha, x, *incx);
}
