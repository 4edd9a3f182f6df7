/*
 * Compiles the search for kernels that turn real doubles into complex ones.
 */
#include "dft/line/kernels/short_real_lines.hpp"

namespace qel::dft {
template auto ShortRealLine<ComplexDouble>::find<double, ComplexDouble>(int64_t)
    -> Kernel<double, ComplexDouble>;
}  // namespace qel::dft
