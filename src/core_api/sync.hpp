#pragma once

// Locks between the threads of one call. The word lies in a record that they share, 0 when free.

#include <atomic>
#include <thread>

#include "base/types.hpp"

namespace qel::core {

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
