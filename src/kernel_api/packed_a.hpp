#pragma once

// GEMM with an op(A) that is packed once. Each phase is a call with the arguments of GEMM: `create`
// makes room for m by k, `pack` puts alpha * op(A) there, and any number of calls compute. They
// bring the same A and alpha, and see no change of its elements until it is packed again.
//
// The last arguments of the team form: team, teams, panel of B, panels of B, thread, threads of the
// team, and its barrier. Thread 0 of team 0 creates and destroys while the caller holds the others
// back; all threads pack and compute. Results: 0 when the phase is done; 1 when it is not, or when
// a product was computed without the packed A.

#include "kernel_api/function.hpp"

namespace qel {

enum class GemmInternalPhase : int32_t { create, pack, compute, invalidate, destroy, query };

// The core library has one for each team, with equal counts.
struct TeamBarrier {
  uint64_t arrived;
  char own_line[56];
  uint64_t released;
};
static_assert(offsetof(TeamBarrier, released) == 64);

}  // namespace qel

#define QEL_PACKED_A(name, T, ...)                                                             \
  QEL_KERNEL_FUNCTION(int64_t, name, const char* transa, const char* transb, const int64_t* m, \
                      const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                      const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                      const int64_t* ldc, const qel::GemmInternalPhase* phase,                 \
                      void** handle __VA_OPT__(, ) __VA_ARGS__)
#define QEL_BOTH_FORMS(p, T)                                                      \
  QEL_PACKED_A(qel_blas_avx2_x##p##gemm_internal, T)                              \
  QEL_PACKED_A(qel_blas_avx2_x##p##gemm_internal_team, T, const int64_t* team,    \
               const int64_t* teams, const int64_t* panel, const int64_t* panels, \
               const int64_t* thread, const int64_t* threads, qel::TeamBarrier* barrier)
QEL_FOR_SDCZ(QEL_BOTH_FORMS)
#undef QEL_BOTH_FORMS
#undef QEL_PACKED_A
