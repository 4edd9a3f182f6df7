#include "core_api/memory.hpp"

#include <malloc.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "core/control.hpp"

namespace {

std::atomic<int64_t> until_refusal{0};  // 0: never; 1: the next one
std::atomic<bool> refuse_after{false};
std::atomic<int64_t> live_blocks{0};

bool refused() {
  int64_t left = until_refusal.load(std::memory_order_relaxed);
  while (left > 0) {
    const int64_t next = left == 1 && refuse_after ? 1 : left - 1;
    if (until_refusal.compare_exchange_weak(left, next)) return left == 1;
  }
  return false;
}

// Large blocks wait for the next call, which is likely to need the same: the page faults of fresh
// memory can take longer than the work on it. Under the address sanitizer every block is a new one.
#ifdef __SANITIZE_ADDRESS__
constexpr size_t smallest_kept = SIZE_MAX, largest_kept = 0;
#else
constexpr size_t smallest_kept = 1 << 20, largest_kept = 64 << 20;
#endif
std::atomic<void*> kept[8];
std::atomic<unsigned> oldest{0};

void* take_kept(size_t bytes, size_t alignment) {
  if (bytes < smallest_kept || bytes > largest_kept) return nullptr;
  for (std::atomic<void*>& place : kept) {
    void* const block = place.exchange(nullptr);
    if (!block) continue;
    const size_t size = malloc_usable_size(block);
    if (bytes <= size && size / 2 <= bytes && reinterpret_cast<uintptr_t>(block) % alignment == 0)
      return block;
    std::free(place.exchange(block));
  }
  return nullptr;
}

void release(void* block) {
  const size_t size = malloc_usable_size(block);
  const bool keep = smallest_kept <= size && size <= largest_kept;
  std::free(keep ? kept[oldest++ % std::size(kept)].exchange(block) : block);
}

}  // namespace

QEL_EXPORT void* qel_serv_allocate(size_t bytes, size_t alignment) {
  if (refused()) return nullptr;
  const size_t rounded = (bytes + !bytes + alignment - 1) / alignment * alignment;
  void* block = rounded < bytes ? nullptr : take_kept(rounded, alignment);
  if (!block && rounded >= bytes) block = std::aligned_alloc(alignment, rounded);
  live_blocks += block != nullptr;
  return block;
}

QEL_EXPORT void qel_serv_deallocate(void* block) {
  live_blocks -= block != nullptr;
  release(block);
}

QEL_EXPORT void* qel_serv_malloc(size_t bytes, size_t alignment) {
  return qel_serv_allocate(bytes, alignment);
}
QEL_EXPORT void qel_serv_free(void* block) { qel_serv_deallocate(block); }

QEL_EXPORT int32_t qel_serv_check_ptr_and_warn(const void* pointer, const char* routine) {
  if (pointer) return 0;
  std::fprintf(stderr, "qel: %s: not enough memory for a work buffer; going on without it\n",
               routine);
  return 1;
}

QEL_EXPORT void qel_core_refuse_allocation(int64_t n, int32_t and_after) {
  refuse_after = and_after != 0;
  until_refusal = n;
}
QEL_EXPORT int64_t qel_core_live_blocks() { return live_blocks; }
