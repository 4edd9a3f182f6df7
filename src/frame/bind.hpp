#pragma once

// Functions of another library of the family, bound by name at their first call. The libraries are
// not linked to each other, so they build in any order and load each other only when needed.

#include <dlfcn.h>

#include <atomic>
#include <cstddef>
#include <cstdio>
#include <cstdlib>

#include "frame/companion.hpp"

namespace qel {

template <std::size_t N>
struct Text {
  char data[N]{};
  consteval Text(const char (&text)[N]) {
    for (std::size_t i = 0; i < N; ++i) data[i] = text[i];
  }
};

[[noreturn]] inline void bind_failed(const char* name) {
  std::fprintf(stderr, "qel: cannot bind %s: %s\n", name, dlerror());
  std::abort();
}

inline void* load_library(const char* file) {
  void* found = companion_load_hook(file);
  if (!found) found = dlopen(file, RTLD_NOW | RTLD_LOCAL);
  if (!found) bind_failed(file);
  return found;
}

// What find() gives, kept for later calls. Threads that look at the same time find the same; if one
// shut out the others, the child of a fork could wait for it for ever.
template <class Find>
void* found_once(std::atomic<void*>& kept, const Find& find) {
  void* found = kept.load(std::memory_order_acquire);
  if (!found) [[unlikely]]
    kept.store(found = find(), std::memory_order_release);
  return found;
}

template <Text file>
void* library() {
  static constinit std::atomic<void*> handle{nullptr};
  return found_once(handle, [] { return load_library(file.data); });
}

template <Text file, Text name>
void* function_of() {
  static constinit std::atomic<void*> function{nullptr};
  return found_once(function, [] {
    void* const found = dlsym(library<file>(), name.data);
    if (!found) bind_failed(name.data);
    return found;
  });
}

template <Text file, Text name, class Function>
struct Bound;

template <Text file, Text name, class R, class... A>
struct Bound<file, name, R(A...)> {
  R operator()(A... arguments) const {
    return reinterpret_cast<R (*)(A...)>(function_of<file, name>())(arguments...);
  }
};

}  // namespace qel

// Declares a function of a library twice: as that library defines it, and as qel::SPACE::NAME,
// which the others call.
#define QEL_BOUND_FUNCTION(space, file, result, name, ...)       \
  extern "C" result name(__VA_ARGS__);                           \
  namespace qel::space {                                         \
  inline constexpr Bound<file, #name, result(__VA_ARGS__)> name; \
  }
