#pragma once

#include "kernel_api/compact_lapack.hpp"
#include "tests/blas/compact/batch.hpp"

namespace qel::test {

// The exports on batches; each returns info.
#define COMPACT(p, T)                                                                             \
  inline int64_t lu(Batch<T>& a) {                                                                \
    int64_t info = 1;                                                                             \
    qel_lapack_ps_avx2_##p##getrfnp_compact_ps(&a.layout, &a.rows, &a.cols, a.data(), &a.ld,      \
                                               &info, &a.format, &a.count);                       \
    return info;                                                                                  \
  }                                                                                               \
  inline int64_t invert(Batch<T>& a, Real<T>* work, int64_t lwork) {                              \
    int64_t info = 1;                                                                             \
    qel_lapack_ps_avx2_##p##getrinp_compact_ps(&a.layout, &a.rows, a.data(), &a.ld, work, &lwork, \
                                               &info, &a.format, &a.count);                       \
    return info;                                                                                  \
  }                                                                                               \
  inline int64_t cholesky(int32_t uplo, Batch<T>& a) {                                            \
    int64_t info = 1;                                                                             \
    qel_lapack_ps_avx2_##p##potrf_compact_ps(&a.layout, &uplo, &a.rows, a.data(), &a.ld, &info,   \
                                             &a.format, &a.count);                                \
    return info;                                                                                  \
  }                                                                                               \
  inline int64_t qr(Batch<T>& a, Batch<T>& tau, Real<T>* work, int64_t lwork) {                   \
    int64_t info = 1;                                                                             \
    qel_lapack_ps_avx2_##p##geqrf_compact_ps(&a.layout, &a.rows, &a.cols, a.data(), &a.ld,        \
                                             tau.data(), work, &lwork, &info, &a.format,          \
                                             &a.count);                                           \
    return info;                                                                                  \
  }
QEL_FOR_SDCZ(COMPACT)
#undef COMPACT

}  // namespace qel::test
