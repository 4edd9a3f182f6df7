// Updates of rank 1 and 2. Each export calls the template of its name, which states what a column
// takes; update_columns() adds it to eight long columns at a time, or to one.

#include "blas/level2/rank_update.hpp"
#include "kernel_api/level2.hpp"

using namespace qel;

// An empty matrix returns before any vector or element is touched. Otherwise x supplies m
// elements, y supplies n, and column j starts at a + j * lda. Precisions differ beside a zero in
// y: with alpha = 1, x = infinity, y = 0 and an element of 1, float leaves the 1, while double
// adds 0 * infinity and stores NaN.
#define GER(name, T, conjugated)                                                        \
  QEL_EXPORT void name(const int64_t* m, const int64_t* n, const T* alpha, const T* x,  \
                       const int64_t* incx, const T* y, const int64_t* incy, T* a,      \
                       const int64_t* lda) {                                            \
    if (*m > 0 && *n > 0) ger(*m, *n, *alpha, x, *incx, y, *incy, a, *lda, conjugated); \
  }
#define REAL_GER(p, T) GER(qel_blas_avx2_x##p##ger, T, false)
// The two differ only in the factor of a column, alpha * y[j] or alpha * conj(y[j]); alpha itself
// is not conjugated in either.
#define COMPLEX_GER(p, T)                 \
  GER(qel_blas_avx2_x##p##geru, T, false) \
  GER(qel_blas_avx2_x##p##gerc, T, true)
QEL_FOR_SD(REAL_GER)
QEL_FOR_CZ(COMPLEX_GER)

namespace {

// The columns of one thread in a triangle that has `offset` more rows: above them if it is an upper
// one, where `a` is the top of the first column, and below them if it is a lower one.
template <class T>
struct Part {
  // The part is described as columns of a triangle of order n + offset, so that row and column
  // numbers also index x. With n = 3 and offset = 4, an upper part has columns 4 to 6, and the
  // base moves back by 4 * lda to let column 4 land on `a`, with rows 0 to 4. A lower part has
  // columns 0 to 2, and column 0 reaches down to row 6. Columns outside the range do not belong to
  // the thread and must not be updated.
  Part(Uplo uplo, int64_t n, T* a, int64_t lda, int64_t offset)
      : order(n + offset),
        columns(uplo == Uplo::upper ? Range{offset, order} : Range{0, n}),
        triangle{a - columns.begin * lda, order, lda, uplo} {}
  // Members are initialized in the order of their declaration: the columns need the order, and the
  // triangle needs the first column.
  int64_t order;
  Range columns;
  FullTriangle<T> triangle;
};

}  // namespace

// The exports for a thread pass the order of the part, not n, as the length of the vectors, so x
// and y must hold n + offset elements. An upper part does not skip zeros in x: such a column still
// gets multiples by zero, which turn into NaN beside an infinity, whereas the export for the whole
// triangle leaves it alone. syr2 pairs columns from the first one of the range, so where a part
// begins decides which rows take y first, and with it the rounding.
#define SYMMETRIC(p, T)                                                                          \
  QEL_EXPORT void qel_blas_avx2_x##p##syr(const char* uplo, const int64_t* n, const T* alpha,    \
                                          const T* x, const int64_t* incx, T* a,                 \
                                          const int64_t* lda) {                                  \
    if (*n <= 0) return;                                                                         \
    syr(FullTriangle<T>{a, *n, *lda, decode_uplo(*uplo)}, {0, *n}, *n, *alpha, x, *incx);        \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_x##p##syr_in_thread(                                             \
      const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, \
      const int64_t* lda, const int64_t* offset) {                                               \
    if (*n <= 0) return;                                                                         \
    const Part<T> part(decode_uplo(*uplo), *n, a, *lda, *offset);                                \
    const bool skip_zeros = part.triangle.uplo == Uplo::lower;                                   \
    syr(part.triangle, part.columns, part.order, *alpha, x, *incx, skip_zeros);                  \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_x##p##syr2(const char* uplo, const int64_t* n, const T* alpha,   \
                                           const T* x, const int64_t* incx, const T* y,          \
                                           const int64_t* incy, T* a, const int64_t* lda) {      \
    if (*n <= 0) return;                                                                         \
    syr2(FullTriangle<T>{a, *n, *lda, decode_uplo(*uplo)}, {0, *n}, *n, *alpha, x, *incx, y,     \
         *incy);                                                                                 \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_x##p##syr2_in_thread(                                            \
      const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,       \
      const T* y, const int64_t* incy, T* a, const int64_t* lda, const int64_t* offset) {        \
    if (*n <= 0) return;                                                                         \
    const Part<T> part(decode_uplo(*uplo), *n, a, *lda, *offset);                                \
    syr2(part.triangle, part.columns, part.order, *alpha, x, *incx, y, *incy);                   \
  }
// Only real elements get exports for a thread's part; the Hermitian ones below work on the whole
// triangle and set the imaginary parts of its diagonal to zero.
QEL_FOR_SD(SYMMETRIC)

#define HERMITIAN(p, T)                                                                            \
  QEL_EXPORT void qel_blas_avx2_##p##her(const char* uplo, const int64_t* n, const Real<T>* alpha, \
                                         const T* x, const int64_t* incx, T* a,                    \
                                         const int64_t* lda) {                                     \
    if (*n <= 0) return;                                                                           \
    her(FullTriangle<T>{a, *n, *lda, decode_uplo(*uplo)}, *n, *alpha, x, *incx);                   \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##p##her2(const char* uplo, const int64_t* n, const T* alpha,      \
                                          const T* x, const int64_t* incx, const T* y,             \
                                          const int64_t* incy, T* a, const int64_t* lda) {         \
    if (*n <= 0) return;                                                                           \
    her2(FullTriangle<T>{a, *n, *lda, decode_uplo(*uplo)}, *n, *alpha, x, *incx, y, *incy);        \
  }
QEL_FOR_CZ(HERMITIAN)
