#pragma once

// Declares a function of the core library, which is found by its name at the first call.

#include "base/export.hpp"
#include "frame/bind.hpp"

#define QEL_CORE_FUNCTION(result, name, ...) \
  QEL_BOUND_FUNCTION(core, "libqel_core.so.2", result, name, __VA_ARGS__)
