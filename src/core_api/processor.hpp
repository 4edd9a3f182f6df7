#pragma once

#include "core_api/function.hpp"

// The class of this processor; 4 and 5 have AVX2 and FMA.
QEL_CORE_FUNCTION(int32_t, qel_serv_cpu_detect)
