#pragma once

// What tests and benchmarks set in the core library.

#include <cstdint>

#include "core_api/mode.hpp"
#include "core_api/threads.hpp"

extern "C" {

// The n-th allocation from now on is refused, and all after it when `and_after` is not 0; n = 0
// ends that.
void qel_core_refuse_allocation(int64_t n, int32_t and_after);

// Blocks that are allocated and not yet released.
int64_t qel_core_live_blocks();

// The answer of qel_serv_cpuhasavxvnni; 0 when the processor does not run that form. Returns the
// old answer.
int32_t qel_core_set_vnni(int32_t form);
}
