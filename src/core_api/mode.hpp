#pragma once

#include "core_api/function.hpp"

// The reproducibility mode. Asked with -1: the mode word. Asked with 1: 1 on the normal path, else
// 0.
QEL_CORE_FUNCTION(int32_t, qel_serv_cbwr_get, int32_t query)
// For callers: the mode from now on, one of qel::core::Mode.
QEL_CORE_FUNCTION(void, qel_core_set_mode, int32_t mode)

// Which instructions for dot products of small integers the processor has: 0 none, 1 AVX-VNNI, 2
// the 256-bit form of AVX-512 VNNI.
QEL_CORE_FUNCTION(int32_t, qel_serv_cpuhasavxvnni)

namespace qel::core {

enum Mode : int32_t { normal = 1, reproducible = 2, strict = 0x10002 };

// A routine that is strict takes no shortcut that depends on sizes.
inline bool is_strict() { return qel_serv_cbwr_get(-1) & 0x10000; }

}  // namespace qel::core
