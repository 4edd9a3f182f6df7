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
template <class C>
DftNode make_node(const Line<C>& line);  // of a line by itself

// Gives a descriptor quicker ways to compute, where its lines are short.
void serve_directly(Plan& plan, DftDescriptor* descriptor);

// Takes the arrays as the caller gave them, without their offsets.
int32_t run(const Plan& plan, Dir dir, void* const* arrays);

// On this thread, with another batch, other steps or offsets than the plan was made for, or only
// its first dimensions. Separate parts are given by the address of both pointers.
int32_t run_as(const Plan& plan, const DftConfig& config, Dir dir, bool in_place, void* in,
               void* out);

}  // namespace qel::dft
