/*
 * Binds the factorisation and the solve for each element type, then offers both through Lu<T>, so
 * that templates can choose by type. Factor first: getrf overwrites a with its factors and fills
 * ipiv, and getrs needs both as they were left.
 */
#pragma once

// The core library's LU factorisation, and solutions from it. Everything goes by address.

#include "core_api/function.hpp"

// A positive info from getrf means an exactly zero pivot, so check it before solving.
#define QEL_LU(p, T)                                                                          \
  QEL_CORE_FUNCTION(void, qel_lapack_##p##getrf, const int64_t* m, const int64_t* n, T* a,    \
                    const int64_t* lda, int64_t* ipiv, int64_t* info)                         \
  QEL_CORE_FUNCTION(void, qel_lapack_##p##getrs, const char* trans, const int64_t* n,         \
                    const int64_t* nrhs, const T* a, const int64_t* lda, const int64_t* ipiv, \
                    T* b, const int64_t* ldb, int64_t* info)
QEL_FOR_SDCZ(QEL_LU)
#undef QEL_LU

namespace qel::core {
// The same by type.
template <class T>
struct Lu;
#define QEL_LU(p, T)                                      \
  template <>                                             \
  struct Lu<T> {                                          \
    static constexpr auto factor = qel_lapack_##p##getrf; \
    static constexpr auto solve = qel_lapack_##p##getrs;  \
  };
QEL_FOR_SDCZ(QEL_LU)
#undef QEL_LU
}  // namespace qel::core
