/*
 * Compiles the search for kernels that turn complex floats into real ones.
 */
#include "dft/line/kernels/short_real_lines.hpp"

namespace qel::dft {
template auto ShortRealLine<ComplexFloat>::find<ComplexFloat, float>(int64_t)
    -> Kernel<ComplexFloat, float>;
}  // namespace qel::dft
