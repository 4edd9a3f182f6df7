#pragma once

#include "core_api/function.hpp"

// Runs worker(i, n, record) for all i below n at the same time, so that they may wait for each
// other. Returns a failure of one of them, else 0; -1 when so many threads cannot be had, and
// nothing ran.
QEL_CORE_FUNCTION(int32_t, qel_serv_run_threads, int64_t n,
                  int32_t (*worker)(int64_t i, int64_t n, void* record), void* record)

// How many threads one call should use: 1 within a worker.
QEL_CORE_FUNCTION(int32_t, qel_serv_max_threads)
