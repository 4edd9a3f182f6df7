#pragma once

#include "core_api/function.hpp"

// Reports that the argument at `position`, counted from 1, of the routine `name` is wrong, and
// returns.
QEL_CORE_FUNCTION(void, qel_serv_xerbla, const char* name, const int64_t* position, int64_t length)
