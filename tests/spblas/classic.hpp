#pragma once

// The classic kernels exist for both integer widths of each precision.

#include "kernel_api/spblas_matrices.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/core.hpp"

namespace qel::test {

// The export with that name behind the letter of its precision. Converters have `qel_` before it.
template <class T, class Int, class Function>
Function* kernel(const char* name, const char* before = "") {
  return find<Function>(build<Int>() + before + letter<T> + name);
}

}  // namespace qel::test
