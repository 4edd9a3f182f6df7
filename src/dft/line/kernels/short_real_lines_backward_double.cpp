/*
 * Compiles the search for kernels that turn complex doubles into real ones.
 */
#include "dft/line/kernels/short_real_lines.hpp"

namespace qel::dft {
template auto ShortRealLine<ComplexDouble>::find<ComplexDouble, double>(int64_t)
    -> Kernel<ComplexDouble, double>;
}  // namespace qel::dft
