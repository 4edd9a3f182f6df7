#pragma once

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

// A descriptor with what only this library needs.
struct Record : DftDescriptor {
  Memory own;    // the record itself
  Memory kept;   // its plan
  Memory added;  // what callers set up for themselves later, never in an arena
};

// What every class of descriptors gets.
extern const DftBackend* const backends[];

// Back to the uncommitted state.
void release(DftDescriptor* descriptor);

// Offers the descriptor to each backend of a list in turn.
int32_t commit(DftDescriptor* descriptor, const DftBackend* const* list);

// Where the memory of a descriptor comes from, and what is taken while measuring.
inline bool measures(const DftArena* arena) { return arena && arena->mode == 1; }
inline DftBumpState* place_in(const DftArena* arena) {
  return arena && !measures(arena) ? arena->states[0] : nullptr;
}
inline void measure(const DftArena* arena, const Memory& memory) {
  if (measures(arena) && arena->states[0]) arena->states[0]->cursor += memory.taken();
}

}  // namespace qel::dft
