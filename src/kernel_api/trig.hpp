#pragma once

// Sine and cosine transforms of one line, in place. The calls come in this order: init, commit, any
// number of forward and backward transforms, free. All state is the caller's, and serves one call
// at a time.
//
// Backward transforms add up waves with amplitudes F[k] to values f[j]. Forward ones turn these
// into amplitudes again: the same sums the other way round, times 2 / n, in which f[0] and f[n] of
// types 1 to 3 count half. The array has n + 1 elements, with types 4 and 5 only n.
//   type  F[k] is multiplied by                j and k
//   0     sin(pi j k / n)                      1 to n - 1; f[0] and f[n] have to be 0
//   1     cos(pi j k / n)                      0 to n; F[0] and F[n] count half
//   2     cos(pi j (2k + 1) / 2n)              0 to n - 1; f[n] has to be 0
//   3     sin(pi j (2k - 1) / 2n)              1 to n; f[0] has to be 0
//   4     cos(pi (2j + 1) (2k + 1) / 4n)       0 to n - 1
//   5     sin(pi (2j + 1) (2k + 1) / 4n)       0 to n - 1
// `reals` has one element: what counts as 0 at an end. With more there, a commit answers 1.

#include "kernel_api/function.hpp"

// The integers of a transform. Whoever fills them without init sets all but `unused`.
struct TrigParams {
  int64_t n;                 // intervals, at least 2
  int64_t errors, warnings;  // 0 silent, positive: screen, negative: QEL_Trig_Transforms_Log.txt
  int64_t unused[2];
  int64_t type;      // 0 to 5
  int64_t status;    // of the last call; after anything but 0, only init and free go on
  int64_t prepares;  // 0: commit only checks
  int64_t from_0;    // how messages count the elements of arrays; else from 1
  int64_t threads;   // above 1: calls may share the handle, each with parameters of its own
  int64_t bare;      // forward gives n times as much, backward twice as much; ends are not
                     // checked, and type 3 begins at f[0]
};

#define QEL_TRIG_TRANSFORM(s, T, call)                                                     \
  QEL_KERNEL_FUNCTION(void, qel_pdett_avx2##s##call##_trig_transform, T* f, void** handle, \
                      TrigParams* params, T* reals, int64_t* status)
#define QEL_TRIG_TRANSFORMS(s, T)                                                         \
  QEL_KERNEL_FUNCTION(void, qel_pdett_avx2##s##init_trig_transform, const int64_t* n,     \
                      const int64_t* type, TrigParams* params, T* reals, int64_t* status) \
  QEL_TRIG_TRANSFORM(s, T, commit)                                                        \
  QEL_TRIG_TRANSFORM(s, T, forward)                                                       \
  QEL_TRIG_TRANSFORM(s, T, backward)
QEL_TRIG_TRANSFORMS(_s_, float)
QEL_TRIG_TRANSFORMS(_d_, double)
QEL_TRIG_TRANSFORMS(__s_, float)
QEL_TRIG_TRANSFORMS(__d_, double)
#define QEL_TRIG_FREE(name) \
  QEL_KERNEL_FUNCTION(void, name, void** handle, TrigParams* params, int64_t* status)
QEL_TRIG_FREE(qel_pdett_avx2_free_trig_transform)
QEL_TRIG_FREE(qel_pdett_avx2__free_trig_transform)
