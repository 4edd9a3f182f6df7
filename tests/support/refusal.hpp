#pragma once

// `new` of the whole program, which has no memory for a thread that says so.

#include <cstdlib>
#include <new>

#ifndef __SANITIZE_ADDRESS__  // which has its own
static thread_local bool refuses_memory = false;
[[gnu::noinline]] void* operator new(size_t bytes) {
  void* const block = refuses_memory ? nullptr : std::malloc(bytes);
  return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
#endif
