/*
 * Compiles find_tiny between real and complex floats, for both directions.
 */
#include "dft/line/kernels/tiny_lines.hpp"

namespace qel::dft {
template Tiny<float, ComplexFloat> find_tiny(Dir, int64_t);
template Tiny<ComplexFloat, float> find_tiny(Dir, int64_t);
}  // namespace qel::dft
