#pragma once

#include "base/export.hpp"
#include "frame/bind.hpp"

// The exports of this library as others see them: the core library binds them, tests and benchmarks
// link to them, and the files that define them include the declaration.
#define QEL_KERNEL_FUNCTION(result, name, ...) \
  QEL_BOUND_FUNCTION(kernel, "libqel_avx2.so.2", result, name, __VA_ARGS__)

namespace qel {

// A kernel library of another processor level would crash or mislead its callers later on.
template <>
inline void* library<"libqel_avx2.so.2">() {
  static constinit std::atomic<void*> handle{nullptr};
  return found_once(handle, [] {
    void* const found = load_library("libqel_avx2.so.2");
    const auto level = reinterpret_cast<int32_t (*)()>(dlsym(found, "dll_cpu_version"));
    if (level && level() == 5) return found;
    std::fputs("qel: libqel_avx2.so.2 serves another processor level\n", stderr);
    std::abort();
  });
}

}  // namespace qel
