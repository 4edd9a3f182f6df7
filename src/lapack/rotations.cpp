// Sequences of plane rotations, and vectors of them: rotate_rows and rotate_pairs in rotations.hpp.

#include "lapack/rotations.hpp"

#include "kernel_api/lapack_auxiliary.hpp"

using namespace qel;
using namespace qel::lapack;

// Applies plane rotations to matrix rows and to pairs of vectors, by exported functions that read
// their arguments through pointers and pass them to the two templates. Pivot and direction are
// template arguments, so each name has its own instantiation. The test on m matters: a sweep loads
// and stores its kept row even without rotations, and m = 0 would make their number -1.
#define SEQUENCE(name, T, pivot, direction)                                                       \
  QEL_EXPORT void qel_lapack_ps_avx2_##name(const int64_t* m, const int64_t* n, const Real<T>* c, \
                                            const Real<T>* s, T* a, const int64_t* lda) {         \
    if (*m > 1 && *n > 0) rotate_rows<Pivot::pivot, Direction::direction>(*m, *n, c, s, a, *lda); \
  }
// The last letter gives the direction, the one before it the pivot.
#define SEQUENCES(p, T)                        \
  SEQUENCE(p##lasr_lvf, T, variable, forward)  \
  SEQUENCE(p##lasr_lvb, T, variable, backward) \
  SEQUENCE(p##lasr_ltf, T, top, forward)       \
  SEQUENCE(p##lasr_ltb, T, top, backward)      \
  SEQUENCE(p##lasr_lbf, T, bottom, forward)    \
  SEQUENCE(p##lasr_lbb, T, bottom, backward)
QEL_FOR_SDCZ(SEQUENCES)

#define PAIRS(p, T)                                                                                \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##lartv(const int64_t* n, T* x, const int64_t* incx, T* y, \
                                                const int64_t* incy, const Real<T>* c, const T* s, \
                                                const int64_t* incc) {                             \
    rotate_pairs(*n, x, *incx, y, *incy, c, s, *incc);                                             \
  }
QEL_FOR_SDCZ(PAIRS)
