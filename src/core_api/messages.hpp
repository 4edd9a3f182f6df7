#pragma once

// The core library's catalogue of texts, and how a function with any number of values is bound.

#include "core_api/function.hpp"

namespace qel {

template <Text file, Text name, class R, class... A>
struct Bound<file, name, R(A..., ...)> {
  template <class... Rest>
  R operator()(A... arguments, Rest... rest) const {
    return reinterpret_cast<R (*)(A..., ...)>(function_of<file, name>())(arguments..., rest...);
  }
};

}  // namespace qel

// The text with this number, with `count` values filled in: integers as strings, reals as double.
// Null when there is none. It stands until the next call of this thread.
QEL_CORE_FUNCTION(const char*, qel_serv_get_msg, int32_t number, int32_t count, ...)
