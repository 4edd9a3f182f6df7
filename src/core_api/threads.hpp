#pragma once

#include "core_api/function.hpp"

// For callers: how many threads a call may use from now on. 0, as at first, for as many as there
// are processors that the process may use, which `get` answers then. Calls at the same time share
// the processors. A committed transform without a limit of its own and a solver that is set up take
// no more than they could have had then.
QEL_CORE_FUNCTION(void, qel_core_set_threads, int32_t count)
QEL_CORE_FUNCTION(int32_t, qel_core_get_threads)

// Runs worker(i, n, record) for all i below n at the same time, so that they may wait for each
// other. Returns a failure of one of them, else 0; -1 when so many threads cannot be had, and
// nothing ran.
QEL_CORE_FUNCTION(int32_t, qel_serv_run_threads, int64_t n,
                  int32_t (*worker)(int64_t i, int64_t n, void* record), void* record)

// How many threads a call should use now, as others want their share: 1 within a worker.
QEL_CORE_FUNCTION(int32_t, qel_serv_max_threads)

// How many a Poisson solver may use, which keeps it; `status` becomes 0.
QEL_CORE_FUNCTION(void, qel_pdepl_pl_get_max_thread, int64_t* count, int64_t* status)

// Runs worker(i, n, record) for all i below n, at once where there are threads; n is the core's
// choice.
QEL_CORE_FUNCTION(void, qel_conv_do_parallel, void (*worker)(int32_t i, int32_t n, void* record),
                  void* record)

// For the libraries alone: programs do not link with what is in this namespace.
namespace qel::core {

// part(i, n) for all i below n.
template <class Part>
void parallel(const Part& part) {
  qel_conv_do_parallel(
      [](int32_t i, int32_t n, void* record) { (*static_cast<const Part*>(record))(i, n); },
      const_cast<Part*>(&part));
}

// part(j) for every j below `parts`.
template <class Part>
void each_part(int64_t parts, const Part& part) {
  if (parts == 1) return part(0);
  parallel([&](int64_t i, int64_t n) {
    for (int64_t j = i; j < parts; j += n) part(j);
  });
}

}  // namespace qel::core
