#include "blas/level2/symv.hpp"

#include "kernel_api/level2.hpp"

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
    const bool upper = decode_uplo(*uplo) == Uplo::upper;                                         \
    const int64_t begin = *first - 1, top = upper ? 0 : begin, rows = upper ? *last : *n - begin; \
    const auto add_panel =                                                                        \
        detail::from_memory<T>(rows) ? symv_panel<true, T> : symv_panel<false, T>;                \
    add_panel(decode_uplo(*uplo), rows, *last - begin, *alpha, a + top + begin * *lda, *lda,      \
              x + top, y + top, *overwrite, *overwrite);                                          \
  }
QEL_FOR_SD(SYMV)
