// The product of a real symmetric matrix. symv() makes the vectors contiguous, symv_panel() takes
// the diagonal blocks of some columns, each with the rows beside it: add_symmetric_rows().

#include "blas/level2/symv.hpp"

#include "kernel_api/level2.hpp"

// Both entries take their arguments by pointer, and the first does nothing for n <= 0. The kernel
// entry handles columns `first` to `last`, counted from one and inclusive: 5 and 8 become the
// range {4, 8}. x and y must be contiguous and begin at element 0, not at the first column, since
// the panel indexes them by matrix row. There is no beta: a nonzero `overwrite` replaces y in
// `rows`, otherwise the product is added. The row count alone chooses fetching ahead, for double
// from 2049 rows on, as 2048 * 2048 * 8 bytes just equal the limit.
#define SYMV(p, T)                                                                                \
  QEL_EXPORT void qel_blas_avx2_x##p##symv(                                                       \
      const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,         \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                \
    if (*n > 0)                                                                                   \
      qel::symv(qel::decode_uplo(*uplo), *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);         \
  }                                                                                               \
  QEL_EXPORT void qel_blas_avx2_x##p##symv_kernel(const char* uplo, const int64_t* n,             \
                                                  const int64_t* first, const int64_t* last,      \
                                                  const T* alpha, const T* a, const int64_t* lda, \
                                                  const T* x, const int64_t* overwrite, T* y) {   \
    using namespace qel;                                                                          \
    const Uplo triangle = decode_uplo(*uplo);                                                     \
    const Range columns{*first - 1, *last};                                                       \
    const Range rows = triangle == Uplo::upper ? Range{0, *last} : Range{columns.begin, *n};      \
    const auto add_panel =                                                                        \
        detail::from_memory<T>(rows.size()) ? symv_panel<true, T> : symv_panel<false, T>;         \
    add_panel(triangle, {*alpha, a, *lda, x, y}, rows, columns, *overwrite, *overwrite);          \
  }
// Real types only: symv() demands std::floating_point, and mirrored elements are used without
// conjugation.
QEL_FOR_SD(SYMV)
