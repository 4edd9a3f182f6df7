/*
 * Hands out blocks that are released together. Each heap block starts with a header that links to
 * the one before, while arena blocks only advance a cursor.
 */
#include "core_api/memory.hpp"

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

constexpr size_t alignment = 64;

void* Memory::take(size_t bytes) {
  if (bytes > PTRDIFF_MAX - 2 * alignment) return nullptr;
  const size_t rounded = round_up(bytes, alignment);
  taken_ += rounded;
  if (arena_) {
    const uint64_t at = std::exchange(arena_->cursor, arena_->cursor + rounded);
    // Without a place the cursor and taken_ still advance, so sizes can be measured first.
    return arena_->place ? reinterpret_cast<void*>(at) : nullptr;
  }
  auto* const block = static_cast<char*>(core::qel_serv_malloc(rounded + alignment, alignment));
  if (!block) return nullptr;
  *reinterpret_cast<void**>(block) = last_;
  last_ = block;
  return block + alignment;
}

Memory::~Memory() {
  while (last_) core::qel_serv_free(std::exchange(last_, *static_cast<void**>(last_)));
}

}  // namespace qel::dft
