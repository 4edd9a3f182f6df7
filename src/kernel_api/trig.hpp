#pragma once

// Sine and cosine transforms of one line, in place. The calls come in this order: init, commit, any
// number of forward and backward transforms, free. All state is the caller's, and serves one call
// at a time.

#include "kernel_api/function.hpp"

// The integers of a transform. Whoever fills them without init sets all but `unused`.
struct TrigParams {
  int64_t n;                 // intervals, at least 2
  int64_t errors, warnings;  // 0 silent, positive: to the screen, negative: to the log file
  int64_t unused[2];
  int64_t type;      // 0 to 5
  int64_t status;    // of the last call; after anything but 0, only init and free go on
  int64_t prepares;  // 0: commit only checks
  int64_t from_0;    // how messages count the elements of arrays; else from 1
  int64_t threads;   // above 1: calls may share the handle, each with parameters of its own
  int64_t bare;      // results are not normalised, ends not checked; type 3 begins at f[0]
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
