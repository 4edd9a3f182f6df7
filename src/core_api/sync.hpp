#pragma once

// How the threads of one call wait for each other.

#include <atomic>
#include <thread>

#include "base/types.hpp"

namespace qel::core {

// Returns when the word is no longer `old`. To be woken takes longer than many a task, so a thread
// looks for some 60 us before it sleeps. Others who want the processor have it meanwhile, and use
// up that time.
inline void await_change(const std::atomic<int32_t>& word, int32_t old) {
  constexpr uint64_t patience = 200'000;  // ticks
  for (const uint64_t begin = __builtin_ia32_rdtsc(); __builtin_ia32_rdtsc() - begin < patience;) {
    if (word.load(std::memory_order_acquire) != old) return;
    std::this_thread::yield();
  }
  word.wait(old, std::memory_order_acquire);
}

// Locks: the word lies in a record that the threads share, 0 when free.
inline void qel_serv_lock(int32_t* word) {
  std::atomic_ref<int32_t> state(*word);
  while (state.exchange(1, std::memory_order_acquire)) state.wait(1, std::memory_order_relaxed);
}
inline void qel_serv_unlock(int32_t* word) {
  std::atomic_ref<int32_t> state(*word);
  state.store(0);  // in the one order of all: a weaker store could come after the wake-up
  state.notify_one();
}
inline void qel_serv_thread_yield() { std::this_thread::yield(); }

}  // namespace qel::core
