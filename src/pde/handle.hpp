#pragma once

#include <new>

#include "dft/line/line.hpp"

namespace qel::pde {

// What a handle of the caller leads to: something in the memory that belongs to it, so that it can
// be released by whoever does not know what it is.
template <class Thing>
struct Kept {
  dft::Memory memory;
  Thing thing;
};

// Makes a Thing by thing.make(arguments..., memory). Without success, the handle is null.
template <class Thing, class... Arguments>
dft::Status keep(void** handle, const Arguments&... arguments) {
  *handle = nullptr;
  dft::Memory memory;
  void* const place = memory.take(sizeof(Kept<Thing>));
  if (!place) return dft::no_memory;
  auto* const kept = new (place) Kept<Thing>;
  if (const auto status = kept->thing.make(arguments..., memory)) return status;
  kept->memory = std::move(memory);
  *handle = kept;
  return dft::ok;
}

template <class Thing>
const Thing& kept_in(const void* handle) {
  return static_cast<const Kept<Thing>*>(handle)->thing;
}

// Nothing happens to null.
inline void release(void** handle) {
  if (void* const kept = std::exchange(*handle, nullptr))
    dft::Memory(std::move(*static_cast<dft::Memory*>(kept)));
}

}  // namespace qel::pde
