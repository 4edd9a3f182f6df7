#include "core_api/memory.hpp"

#include "dft/line/line.hpp"

namespace qel::dft {

constexpr size_t alignment = 64;

void* Memory::take(size_t bytes) {
  if (bytes > PTRDIFF_MAX - alignment) return nullptr;
  auto* const block = static_cast<char*>(core::qel_serv_malloc(bytes + alignment, alignment));
  if (!block) return nullptr;
  *reinterpret_cast<void**>(block) = last_;
  last_ = block;
  return block + alignment;
}

Memory::~Memory() {
  while (last_) {
    void* const block = last_;
    last_ = *static_cast<void**>(block);
    core::qel_serv_free(block);
  }
}

}  // namespace qel::dft
