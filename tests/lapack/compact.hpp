#pragma once

#include <array>
#include <span>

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

// Calls test(batch) for the shapes in all formats and layouts. The batches have two full groups and
// some matrices more.
template <class T, class Test>
void for_batches(std::span<const std::array<int, 2>> shapes, int more, const Test& test) {
  for (const int32_t format : {181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const auto [m, n] : shapes) {
        SCOPED_TRACE(testing::Message() << format << ' ' << layout << ' ' << m << ' ' << n);
        Batch<T> batch(layout, format, m, n, 2 * lanes<T>(format) + more);
        test(batch);
        if (testing::Test::HasFatalFailure()) return;
      }
}

}  // namespace qel::test
