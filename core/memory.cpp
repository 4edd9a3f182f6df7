// Work memory, and the switch by which tests have it refused.

#include "core_api/memory.hpp"

#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>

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

// Blocks from the size on that the system would map afresh wait for the next call, which is likely
// to need the same: the page faults can take longer than the work. Under the address sanitizer
// every block is a new one.
#ifdef __SANITIZE_ADDRESS__
constexpr size_t smallest_kept = SIZE_MAX, most_kept = 0;
#else
constexpr size_t smallest_kept = 64 << 10, most_kept = 64 << 20;  // one block, all together
#endif

class Drawer {
 public:
  void* take(size_t bytes, size_t alignment) {
    const std::lock_guard lock(mutex_);
    for (size_t i = 0; i < count_; ++i) {
      const auto [block, size] = kept_[i];
      const bool fits = bytes <= size && size / 2 <= bytes;
      if (!fits || reinterpret_cast<uintptr_t>(block) % alignment != 0) continue;
      std::copy(kept_ + i + 1, kept_ + count_--, kept_ + i);
      total_ -= size;
      return block;
    }
    return nullptr;
  }
  // The oldest ones make room.
  void put(void* block, size_t size) {
    const std::lock_guard lock(mutex_);
    while (count_ == std::size(kept_) || total_ + size > most_kept) drop_oldest();
    std::copy_backward(kept_, kept_ + count_, kept_ + count_ + 1);
    kept_[0] = {block, size};
    ++count_;
    total_ += size;
  }
  void clear() {
    const std::lock_guard lock(mutex_);
    while (count_ > 0) drop_oldest();
  }
  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }

 private:
  struct Kept {
    void* block;
    size_t size;
  };
  void drop_oldest() {
    const auto [block, size] = kept_[--count_];
    total_ -= size;
    std::free(block);
  }

  std::mutex mutex_;
  Kept kept_[8] = {};  // the newest first
  size_t count_ = 0, total_ = 0;
};
constinit Drawer drawer;
// A fork waits until no other thread has a hand in the drawer: the child would find it locked.
void unlock_drawer() { drawer.unlock(); }
const int forks = pthread_atfork([] { drawer.lock(); }, unlock_drawer, unlock_drawer);

// Large blocks ask for pages of 2 MiB, which are mapped much faster.
void* allocate_afresh(size_t bytes, size_t alignment) {
  constexpr size_t page = 2 << 20, large = 4 << 20;
  if (bytes <= large || bytes > PTRDIFF_MAX) return std::aligned_alloc(alignment, bytes);
  const size_t whole = qel::round_up(bytes, page);
  void* const block = std::aligned_alloc(std::max(alignment, page), whole);
  if (block) madvise(block, whole, MADV_HUGEPAGE);
  return block;
}

void* allocate(size_t bytes, size_t alignment) {
  if (bytes >= smallest_kept && bytes <= most_kept)
    if (void* const block = drawer.take(bytes, alignment)) return block;
  if (void* const block = allocate_afresh(bytes, alignment)) return block;
  drawer.clear();
  return allocate_afresh(bytes, alignment);
}

void release(void* block) {
  const size_t size = malloc_usable_size(block);
  if (size >= smallest_kept && size <= most_kept)
    drawer.put(block, size);
  else
    std::free(block);
}

}  // namespace

// No bytes, no block: callers must not take that for a refusal.
QEL_EXPORT void* qel_serv_allocate(size_t bytes, size_t alignment) {
  if (refused() || !bytes) return nullptr;
  const size_t rounded = qel::round_up(bytes, alignment);
  void* const block = rounded < bytes ? nullptr : allocate(rounded, alignment);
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
