#pragma once

// Threads that share the work of one call.

#include <algorithm>
#include <cmath>

#include "base/options.hpp"
#include "core_api/sync.hpp"
#include "kernel_api/packed_a.hpp"

namespace qel {

struct Share {
  int64_t first, count;
};

// The share of a thread in n items, which are handed out in whole blocks; the last thread also gets
// what is left of one.
inline Share partition_blocks(int64_t thread, int64_t threads, int64_t n, int64_t block) {
  if (thread < 0 || thread >= std::max<int64_t>(threads, 1)) return {0, 0};
  if (threads <= 1) return {0, n};
  const int64_t blocks = n / block, each = blocks / threads, more = blocks % threads;
  const int64_t first = (each * thread + std::min(thread, more)) * block;
  return {first, thread == threads - 1 ? n - first : (each + (thread < more)) * block};
}
inline Share partition_range(int64_t thread, int64_t threads, int64_t n) {
  return partition_blocks(thread, threads, n, 1);
}

// The share of a thread in the n columns of a triangle: all shares have about the same area.
inline Share partition_triangle(int64_t thread, int64_t threads, int64_t n, Uplo uplo) {
  if (threads < 2 || thread < 0 || thread >= threads) return partition_range(thread, threads, n);
  const int64_t each = n * (n + 1) / 2 / threads;
  // As many columns as some shares fill, from the narrow end of the triangle.
  const auto columns = [=](int64_t shares) {
    return shares == threads ? n
                             : static_cast<int64_t>((std::sqrt(8.0 * shares * each + 1) - 1) / 2);
  };
  const bool upper = uplo == Uplo::upper;
  const int64_t first = upper ? columns(thread) : n - columns(threads - thread);
  const int64_t end = upper ? columns(thread + 1) : n - columns(threads - thread - 1);
  return {first, end - first};
}

// Others who want the processor have it meanwhile.
template <class Ready>
void wait_until(const Ready& ready) {
  while (!ready()) core::qel_serv_thread_yield();
}

// Returns when all threads of the team have come here. Thread 0 lets the others go.
inline void team_barrier(TeamBarrier* barrier, int64_t thread, int64_t threads) {
  if (threads == 1) return;
  const std::atomic_ref<uint64_t> arrived(barrier->arrived), released(barrier->released);
  const uint64_t target = released.load(std::memory_order_acquire) + threads - 1;
  if (thread) {
    arrived.fetch_add(1);
    wait_until([&] { return released.load(std::memory_order_acquire) >= target; });
  } else {
    wait_until([&] { return arrived.load(std::memory_order_acquire) >= target; });
    released.store(target, std::memory_order_release);
  }
}

}  // namespace qel
