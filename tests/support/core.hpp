#pragma once

// What a test sets in the core library, and what it reads from it.

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "core/control.hpp"

namespace qel::test {

// While it lives, the n-th allocation from its start is refused, or all from the n-th on.
class RefuseAllocation {
 public:
  explicit RefuseAllocation(int64_t n, bool and_after = false) {
    qel_core_refuse_allocation(n, and_after);
  }
  ~RefuseAllocation() { qel_core_refuse_allocation(0, 0); }
};

// While it lives, the reproducibility mode is another one.
class WithMode {
 public:
  explicit WithMode(int32_t mode) { qel_core_set_mode(mode); }
  ~WithMode() { qel_core_set_mode(1); }
};

// While it lives, an operation may use so many threads.
class WithThreads {
 public:
  explicit WithThreads(int32_t count) { qel_core_set_threads(count); }
  ~WithThreads() { qel_core_set_threads(0); }
};

// What the work writes to the error stream: the warnings of the core library.
template <class Work>
std::string warnings_of(Work work) {
  const int stream = STDERR_FILENO, before = dup(stream), text = memfd_create("warnings", 0);
  std::fflush(stderr);
  dup2(text, stream);
  work();
  std::fflush(stderr);
  dup2(before, stream);
  std::string written(lseek(text, 0, SEEK_END), 0);
  written.resize(pread(text, written.data(), written.size(), 0));
  close(text);
  close(before);
  return written;
}
// warnings_of(RefuseAllocation(1), work): without the memory that it asks for.
template <class Work>
std::string warnings_of(const RefuseAllocation&, Work work) {
  return warnings_of(work);
}

}  // namespace qel::test
