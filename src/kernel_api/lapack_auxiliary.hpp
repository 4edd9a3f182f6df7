#pragma once

// The inner steps of the LAPACK routines. Everything goes by address; matrices are column-major.

#include "kernel_api/function.hpp"

// A := P * A for a sequence of m - 1 plane rotations. The last letters of a name are those of the
// routine's pivot and direction.
#define SEQUENCE(name, T)                                                                  \
  QEL_KERNEL_FUNCTION(void, qel_lapack_ps_avx2_##name, const int64_t* m, const int64_t* n, \
                      const qel::Real<T>* c, const qel::Real<T>* s, T* a, const int64_t* lda)
#define SEQUENCES(p, T)                                                      \
  SEQUENCE(p##lasr_lvf, T)                                                   \
  SEQUENCE(p##lasr_lvb, T) SEQUENCE(p##lasr_ltf, T) SEQUENCE(p##lasr_ltb, T) \
      SEQUENCE(p##lasr_lbf, T) SEQUENCE(p##lasr_lbb, T)
QEL_FOR_SDCZ(SEQUENCES)
#undef SEQUENCES
#undef SEQUENCE
