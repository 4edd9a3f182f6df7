#pragma once

// Whole transforms: every rank, batch, storage and placement, as passes over lines.

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

struct Plan;

// Serves the layouts that a commit lets pass, or says `invalid` or `unsupported`.
Status make_plan(const DftConfig& config, int32_t threads, Memory& memory, Plan** plan);

// Lines and kernels for the nodes behind the descriptor's own, which lie in the plan's memory.
void fill_nodes(const Plan& plan, DftDescriptor* descriptor);

// Takes the arrays as the caller gave them, without their offsets.
int32_t run(const Plan& plan, Dir dir, void* const* arrays);

}  // namespace qel::dft
