/*
 * Compiles the search for kernels that turn real floats into complex ones.
 */
#include "dft/line/kernels/short_real_lines.hpp"

namespace qel::dft {
template auto ShortRealLine<ComplexFloat>::find<float, ComplexFloat>(int64_t)
    -> Kernel<float, ComplexFloat>;
}  // namespace qel::dft
