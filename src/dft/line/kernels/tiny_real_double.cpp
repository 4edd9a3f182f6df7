/*
 * Compiles find_tiny between real and complex doubles, for both directions.
 */
#include "dft/line/kernels/tiny_lines.hpp"

namespace qel::dft {
template Tiny<double, ComplexDouble> find_tiny(Dir, int64_t);
template Tiny<ComplexDouble, double> find_tiny(Dir, int64_t);
}  // namespace qel::dft
