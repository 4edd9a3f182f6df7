#pragma once

#include "kernel_api/gemm_records.hpp"

namespace qel {

// The whole operation on the operands as they are, for a call that got no panel memory.
template <class T>
int32_t fallback(const GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                 const GemmMatDesc* c);

}  // namespace qel
