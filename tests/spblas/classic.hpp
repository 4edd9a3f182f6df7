#pragma once

// The classic kernels exist for both integer widths of each precision.

#include "kernel_api/spblas_matrices.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/memory.hpp"

namespace qel::test {

using Widths = testing::Types<int64_t, int32_t>;

// The export with that name behind the letter of its precision. Converters have `qel_` before it.
template <class T, class Int, class Function>
Function* kernel(const char* name, const char* before = "") {
  return find<Function>(std::string("qel_spblas_") + (sizeof(Int) == 4 ? "lp64_" : "") + "avx2_" +
                        before + letter<T> + name);
}

template <class Check>
void for_all_precisions(Check check) {
  check(float{});
  check(double{});
  check(ComplexFloat{});
  check(ComplexDouble{});
}

}  // namespace qel::test
