#pragma once

// Factorisations of compact batches (see kernel_api/compact.hpp). Every lane of every group is
// computed, and a bad pivot shows in its lane alone: info is 0, or the negative position of a
// format that does not exist.

#include "base/types.hpp"
#include "kernel_api/function.hpp"

#define QEL_COMPACT(p, T)                                                                         \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrfnp_compact_ps, const int32_t* layout,    \
                      const int64_t* m, const int64_t* n, qel::Real<T>* a, const int64_t* lda,    \
                      int64_t* info, const int32_t* format, const int64_t* matrices)              \
  /* The length of work in reals comes back in its first one; lwork = -1 asks for no more. */     \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##getrinp_compact_ps, const int32_t* layout,    \
                      const int64_t* n, qel::Real<T>* a, const int64_t* lda, qel::Real<T>* work,  \
                      const int64_t* lwork, int64_t* info, const int32_t* format,                 \
                      const int64_t* matrices)                                                    \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##potrf_compact_ps, const int32_t* layout,      \
                      const int32_t* uplo, const int64_t* n, qel::Real<T>* a, const int64_t* lda, \
                      int64_t* info, const int32_t* format, const int64_t* matrices)              \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##p##geqrf_compact_ps, const int32_t* layout,      \
                      const int64_t* m, const int64_t* n, qel::Real<T>* a, const int64_t* lda,    \
                      qel::Real<T>* tau, qel::Real<T>* work, const int64_t* lwork, int64_t* info, \
                      const int32_t* format, const int64_t* matrices)
QEL_FOR_SDCZ(QEL_COMPACT)
#undef QEL_COMPACT
